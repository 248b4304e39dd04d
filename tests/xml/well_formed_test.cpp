/*
 * Runs zeqIsWellFormedXml over a table of short texts and compares its answers under three flag
 * settings with a string of three digits. The rows cover nesting, quoting, comments, instructions,
 * CDATA sections and UTF-8.
 */
#include <gtest/gtest.h>

#include "qorvun/xml.h"

namespace {

// By the table, flag 1 admits comments, instructions, CDATA sections and a bare ">" in content,
// and 3 then refuses anything beside the root element, even a blank. Broken nesting and broken
// UTF-8 fail under each setting, and the empty text passes.
TEST(WellFormedXml, AnswersByItsFlags) {
    // The answers with the flags 0, 1 and 3.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", "111"},
        {"<a/>", "111"},
        {"<a/> ", "110"},
        {" <a>x/-]<b/></a>", "110"},
        {"<a/><b/>", "000"},
        {"x<a/>", "000"},
        {"<a>", "000"},
        {"<a", "000"},
        {"<a><", "000"},
        {"</a><a>", "000"},
        {"<a><a></a/>", "000"},
        {"<a b=\"1>2\" c='/>\"'/>", "111"},
        {"<a b=\"<\"/>", "000"},
        {"<a>1>2</a>", "011"},
        {"<!--c--><a/>", "010"},
        {"<a><!-- <b> - --></a>", "011"},
        {"<a><!-- -- --></a>", "000"},
        {"<?xml version=\"1.0\"?><a/>", "010"},
        {"<a><?p <b> ?></a>", "011"},
        {"<a><![CDATA[ <b> <!-- ] ]]></a>", "011"},
        {"<a><![CDATA[ </a>", "000"},
        {"<a><![CDATA[<![CDATA[]]></a>", "011"},
        {"<a><!-- <![CDATA[ --></a>", "011"},
        {"<a><?p <? ?></a>", "011"},
        {"<a><!-- <![CDATA[ --></a><b/><a><!-- ]]> --></a>", "000"},
        {"<a><?p <![CDATA[ ?></a><b/><a><?p ]]> ?></a>", "000"},
        {"<a><?></a><b/><a>?></a>", "011"},
        {"<?p?></v>", "000"},
        {"<!--></x>", "000"},
        {"<a><!X></a></a>", "000"},
        {"<!--c-->", "010"},
        {"<a>\xC3\xA9</a>", "111"},
        {"<\xC3\xA9/>", "011"},
        {"\xC3\xA9<a/>", "000"},
        {"<a>\xC3</a>", "000"},
        {"<a>\xE2\x82", "000"},
        {"<a>\xA9</a>", "000"},
        {"<a>\xFF</a>", "000"},
        {"<a>\x01</a>", "000"},
    };
    for (const auto& [text, expected] : cases) {
        std::string answers;
        // The order of the flags gives the order of the digits: "110" means accepted with 0 and 1
        // but refused with 3.
        for (const uint32_t flags : {0, 1, 3})
            answers += std::to_string(zeqIsWellFormedXml(text.data(), text.size(), flags));
        EXPECT_EQ(answers, expected) << text;
    }
}

}  // namespace
