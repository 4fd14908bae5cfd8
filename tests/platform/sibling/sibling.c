/* Exports one function from a shared library, even where symbols are hidden by default. */
int Answer(void);
__attribute__((visibility("default"))) int Answer(void) { return 42; }
