// What is taken from the syntax tree of each language. The captures:
//   @function, @class, …   a definition of that kind, called @name; @owner if it is written outside of its type
//   @scope                 gives its @name to the definitions inside, and is none itself
//   @call                  a called name, with the @receiver before it
//   @import                what a file takes from elsewhere; with @member, one thing in there
//   @alias                 the local name of an imported @original
import type { SourceLanguage } from '../../../foundation/workspace/source-files.ts'

/**
 * Holds the tree-sitter queries as text, one for each source language, put together from shared
 * fragments. Capture names are the same across languages, so that results can be handled alike,
 * while node and field names belong to each grammar and must exist there, or the query does not
 * compile. The script patterns serve JavaScript, TypeScript and TSX. Order within a query matters
 * where a specific pattern and a general one match the same definition.
 */
const FUNCTION_VALUE = '[(arrow_function) (function_expression) (generator_function)]'
/**
 * The definition is the declarator and not the statement, so `const a = 1, b = 2` gives two. A
 * declaration without a value, or one that destructures, gives none. The patterns that use this
 * add the place, which keeps local variables out.
 */
const VARIABLE = '(variable_declarator name: (identifier) @name value: (_) @value) @variable'

const SCRIPT = `
  (function_declaration name: (_) @name) @function
  (generator_function_declaration name: (_) @name) @function
  (function_expression name: (_) @name) @function
  (class_declaration name: (_) @name) @class
  (class name: (_) @name) @class
  (method_definition name: (_) @name) @method
  (variable_declarator name: (identifier) @name value: ${FUNCTION_VALUE}) @function
  (pair key: [(property_identifier) (string)] @name value: ${FUNCTION_VALUE}) @method
  (assignment_expression left: (member_expression property: (_) @name) right: ${FUNCTION_VALUE}) @function
  (program [(lexical_declaration ${VARIABLE}) (variable_declaration ${VARIABLE})])
  (export_statement (lexical_declaration ${VARIABLE}))
  (call_expression function: (identifier) @call)
  (call_expression function: (member_expression object: (_) @receiver property: (_) @call))
  (new_expression constructor: (identifier) @call)
  (new_expression constructor: (member_expression object: (_) @receiver property: (_) @call))
  (import_statement source: (_) @import)
  (export_statement source: (_) @import)
  (call_expression function: (import) arguments: (arguments . (string) @import))
  (call_expression function: (identifier) @loader arguments: (arguments . (string) @import) (#eq? @loader "require"))
  (import_specifier name: (_) @original alias: (_) @alias)
`

/**
 * Using a component counts as calling it: `<Button />` calls `Button`. The capital letter keeps
 * out plain elements such as `div`. The `typescript` entry goes without these patterns.
 */
const JSX = `
  (jsx_opening_element name: (identifier) @call (#match? @call "^[A-Z]"))
  (jsx_self_closing_element name: (identifier) @call (#match? @call "^[A-Z]"))
`

/**
 * A class field that holds a function counts as a method; JavaScript has the same rule under
 * another node name, in its own entry below. A bare function signature is taken only inside
 * `declare`, so the overloads of an ordinary function do not become further definitions.
 */
const TYPESCRIPT = `${SCRIPT}
  (abstract_class_declaration name: (_) @name) @class
  (interface_declaration name: (_) @name) @interface
  (type_alias_declaration name: (_) @name) @type
  (enum_declaration name: (_) @name) @enum
  (internal_module name: (_) @name) @namespace
  (public_field_definition name: (_) @name value: ${FUNCTION_VALUE}) @method
  (ambient_declaration (function_signature name: (_) @name) @function)
  (import_require_clause source: (_) @import)
`

/**
 * Only assignments directly in the module are variables. `from a import b, c as d` matches once
 * for each name, with `a` as the import and `b` or `c` as the member; the last pattern adds that
 * `d` stands for `c`. A method is captured as a function, like any other `def`.
 */
const PYTHON = `
  (function_definition name: (_) @name) @function
  (class_definition name: (_) @name) @class
  (module (expression_statement (assignment left: (identifier) @name) @variable))
  (call function: (identifier) @call)
  (call function: (attribute object: (_) @receiver attribute: (_) @call))
  (import_statement name: [(dotted_name) @import (aliased_import name: (_) @import)])
  (import_from_statement module_name: (_) @import name: [(dotted_name) @member (aliased_import name: (_) @member)])
  (import_from_statement module_name: (_) @import (wildcard_import))
  (import_from_statement (aliased_import name: (_) @original alias: (_) @alias))
`

/**
 * A method stands outside its type, so the receiver's type is captured as owner: for `func (s
 * *Server) Run()` that is `*Server`, with the star. `type A struct{}` also matches the general
 * `type_spec` pattern, which therefore comes after those for structs and interfaces.
 */
const GO = `
  (function_declaration name: (_) @name) @function
  (method_declaration receiver: (parameter_list (parameter_declaration type: (_) @owner)) name: (_) @name) @method
  (type_spec name: (_) @name type: (struct_type)) @struct
  (type_spec name: (_) @name type: (interface_type)) @interface
  (type_spec name: (_) @name) @type
  (source_file (const_declaration (const_spec name: (identifier) @name) @constant))
  (source_file (var_declaration (var_spec name: (identifier) @name) @variable))
  (call_expression function: (identifier) @call)
  (call_expression function: (selector_expression operand: (_) @receiver field: (_) @call))
  (import_spec path: (_) @import)
`

/**
 * Shared by two patterns, because in `parse::<u8>()` a `generic_function` node stands between the
 * call and the name. `Vec::new()` gives the receiver `Vec` and the call `new`.
 */
const RUST_CALLEE = `[
  (identifier) @call
  (field_expression value: (_) @receiver field: (_) @call)
  (scoped_identifier path: (_) @receiver name: (_) @call)
]`

/**
 * `impl Display for Point` gives its functions the scope `Point`, not the trait, and `impl
 * Stack<T>` gives `Stack` without its parameter. `mod a { }` defines a module here, whereas `mod
 * a;` has no body and leads to another file, so it counts as an import.
 */
const RUST = `
  (function_item name: (_) @name) @function
  (function_signature_item name: (_) @name) @function
  (struct_item name: (_) @name) @struct
  (enum_item name: (_) @name) @enum
  (trait_item name: (_) @name) @interface
  (type_item name: (_) @name) @type
  (const_item name: (_) @name) @constant
  (static_item name: (_) @name) @constant
  (macro_definition name: (_) @name) @macro
  (mod_item name: (_) @name body: (_)) @module
  (impl_item type: [(type_identifier) @name (generic_type type: (_) @name)]) @scope
  (call_expression function: ${RUST_CALLEE})
  (generic_function function: ${RUST_CALLEE})
  (macro_invocation macro: (identifier) @call)
  (mod_item name: (_) @import !body)
  (use_declaration argument: (_) @import)
`

/**
 * Without `!object`, the first invocation pattern would match `a.run()` too, and the call would be
 * found a second time without its receiver. `new Box<String>()` is a call of `Box`.
 */
const JAVA = `
  (class_declaration name: (_) @name) @class
  (record_declaration name: (_) @name) @class
  (interface_declaration name: (_) @name) @interface
  (annotation_type_declaration name: (_) @name) @interface
  (enum_declaration name: (_) @name) @enum
  (method_declaration name: (_) @name) @method
  (constructor_declaration name: (_) @name) @constructor
  (method_invocation !object name: (_) @call)
  (method_invocation object: (_) @receiver name: (_) @call)
  (object_creation_expression type: [(type_identifier) @call (generic_type (type_identifier) @call)])
  (import_declaration (scoped_identifier) @import)
`

/**
 * The name may be any declarator, so a member defined outside its class keeps its qualifier, as in
 * `Box::open`.
 */
const DECLARED_FUNCTION = '(function_declarator declarator: (_) @name)'

/**
 * A returned pointer wraps the function's declarator once for each star, and up to two are
 * followed: `char **f()` is found. Types need a body, so the forward declaration `class A;`
 * defines nothing. A macro needs a value, which leaves out include guards such as `#define A_H`.
 */
const CPP = `
  (function_definition declarator: [
    ${DECLARED_FUNCTION}
    (pointer_declarator declarator: [${DECLARED_FUNCTION} (pointer_declarator declarator: ${DECLARED_FUNCTION})])
    (reference_declarator ${DECLARED_FUNCTION})
  ]) @function
  (class_specifier name: (_) @name body: (_)) @class
  (struct_specifier name: (_) @name body: (_)) @struct
  (union_specifier name: (_) @name body: (_)) @struct
  (enum_specifier name: (_) @name body: (_)) @enum
  (namespace_definition name: (_) @name) @namespace
  (type_definition declarator: (type_identifier) @name) @type
  (alias_declaration name: (_) @name) @type
  (preproc_function_def name: (_) @name) @macro
  (preproc_def name: (_) @name value: (_)) @macro
  (call_expression function: [
    (identifier) @call
    (qualified_identifier) @call
    (template_function name: (_) @call)
    (field_expression argument: (_) @receiver field: (_) @call)
  ])
  (new_expression type: (type_identifier) @call)
  (preproc_include path: (_) @import)
`

/** Where two patterns take one definition, the earlier one names its kind. */
export const SYNTAX_QUERIES: Record<SourceLanguage, string> = {
  javascript: `${SCRIPT}${JSX} (field_definition property: (_) @name value: ${FUNCTION_VALUE}) @method`,
  typescript: TYPESCRIPT,
  tsx: TYPESCRIPT + JSX,
  python: PYTHON,
  go: GO,
  rust: RUST,
  java: JAVA,
  cpp: CPP,
}
