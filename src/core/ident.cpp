// The text by which the library can be told apart in a file, kept though nothing refers to it.
[[gnu::used, gnu::retain]] static const char kIdent[] = "@(#)libqorvun.so\t10.7\tDec 14 2018\tZEQ";
