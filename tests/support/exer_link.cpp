// The handlers that generated code assigns for E-XER.
#include "support/control_table.h"

namespace qorvun::test {

void Exer::operator()(ZeqGlobal* record) const {
    zeqLink_EExer(record, &Table::of(record).exer().root(), 0, nullptr, nullptr, 0, nullptr, nullptr);
    zeqLink_ExerReal(record);
}

}  // namespace qorvun::test
