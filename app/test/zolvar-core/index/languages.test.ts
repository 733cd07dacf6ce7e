// One small project in every language, through a build and the questions of the graph.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { startIndexCore } from './indexed-folder.ts'

/**
 * Expected values below hold line numbers of these texts, so a line added here moves them. The
 * imports are resolved in different ways: './cart.js' means cart.ts, './lib' means lib/index.js,
 * the Go path starts with the module name of go.mod, and the Rust one is nested and has an alias.
 * py/shop/json.py is a trap: 'import json' in py/main.py must not lead to it. The emoji and the
 * Chinese text stand before jsTotal, where offsets in bytes and in characters differ.
 */
const FILES = {
  'ts/cart.ts': `export class Cart {\n  tsTotal() {\n    return 1\n  }\n}\nexport const round = (n: number) => n\n`,
  'ts/other.ts': `export function round() {}\nround()\n`,
  'ts/shop.ts': `import { Cart, round as rounded } from './cart.js'\nexport function buy() {\n  return rounded(new Cart().tsTotal())\n}\n`,
  'ts/app.ts': `import { buy } from './shop.ts'\nbuy()\n`,
  'tsx/button.tsx': `export function Button() {\n  return <b />\n}\n`,
  'tsx/page.tsx': `import { Button } from './button'\nconst Page = () => <Button />\n`,
  'js/lib/index.js': `// 😀 中文\nexports.jsTotal = function () {}\n`,
  'js/main.js': `const lib = require('./lib')\nfunction run() {\n  lib.jsTotal()\n}\n`,
  'py/shop/__init__.py': '',
  'py/shop/json.py': 'def dumps(): pass\n',
  'py/shop/cart.py': `class Cart:\n    def py_total(self):\n        return 1\n`,
  'py/main.py': `import json\nfrom shop import cart\ndef run():\n    cart.Cart().py_total()\n`,
  'go/go.mod': 'module example.test/shop\n',
  'go/cart/cart.go': `package cart\ntype Cart struct{}\nfunc (c *Cart) GoTotal() int {\n\treturn 1\n}\n`,
  'go/main.go': `package main\nimport "example.test/shop/cart"\nfunc run(c cart.Cart) {\n\tc.GoTotal()\n}\n`,
  'rs/src/lib.rs': 'mod cart;\nmod shop;\n',
  'rs/src/cart.rs': `pub struct Cart;\nimpl Cart {\n    pub fn rs_total() -> u8 { 1 }\n}\n`,
  'rs/src/shop.rs': `use crate::{cart::{Cart as Cart}};\nfn run() {\n    Cart::rs_total();\n}\n`,
  'java/a/Cart.java': `package a;\npublic class Cart {\n  int javaTotal() { return 1; }\n}\n`,
  'java/b/Shop.java': `package b;\nimport a.Cart;\nclass Shop {\n  void run() { new Cart().javaTotal(); }\n}\n`,
  'c/sum.h': 'char *c_total(void);\n',
  'c/sum.c': `#include "sum.h"\nchar *c_total(void) {\n  return 0;\n}\n`,
  'c/main.c': `#include <stdio.h>\n#include "sum.h"\nint main(void) {\n  c_total();\n}\n`,
  'cpp/include/cart.hpp': 'class Cart { int cppTotal(); };\n',
  'cpp/cart.cpp': `int Cart::cppTotal() {\n  return 1;\n}\n`,
  'cpp/main.cpp': `#include <cart.hpp>\nvoid run(Cart &c) {\n  c.cppTotal();\n}\n`,
}

/**
 * One core and one build serve every test here; the last test adds callers to that shared index.
 */
let core: Awaited<ReturnType<typeof startIndexCore>>

beforeAll(async () => {
  const root = mkdtempSync(join(tmpdir(), 'zolvar-test-'))
  writeFiles(root, FILES)
  core = await startIndexCore(root)
  expect(await core.ask('graph.index')).toMatchObject({ lastError: '', callsBuilt: true, skipped: {} })
})
afterAll(async () => {
  // The core stops first, so that it no longer works in the folder when that is deleted.
  await core.stop()
  rmSync(core.root, { recursive: true })
})

/**
 * A call outside a function has an empty callerSymbol, so its text ends in a space, as
 * 'ts/other.ts:2 ' does below.
 */
const callersOf = async (wanted: { name?: string; path?: string; symbolId?: number }) =>
  (await core.ask('graph.callers', wanted)).sites.map((site) => `${site.callerPath}:${site.line} ${site.callerSymbol}`)

// Columns are the query, its one definition, its one caller and the file that the caller imports.
// In C and C++ the last is the header, while the definition is in the source file.
test.each([
  ['tsTotal', 'method Cart.tsTotal ts/cart.ts:2-4', 'ts/shop.ts:3 buy', 'ts/cart.ts'],
  ['Button', 'function Button tsx/button.tsx:1-3', 'tsx/page.tsx:2 Page', 'tsx/button.tsx'],
  ['jsTotal', 'function jsTotal js/lib/index.js:2-2', 'js/main.js:3 run', 'js/lib/index.js'],
  ['py_total', 'method Cart.py_total py/shop/cart.py:2-3', 'py/main.py:4 run', 'py/shop/cart.py'],
  ['GoTotal', 'method Cart.GoTotal go/cart/cart.go:3-5', 'go/main.go:4 run', 'go/cart/cart.go'],
  ['rs_total', 'method Cart.rs_total rs/src/cart.rs:3-3', 'rs/src/shop.rs:3 run', 'rs/src/cart.rs'],
  ['javaTotal', 'method Cart.javaTotal java/a/Cart.java:3-3', 'java/b/Shop.java:4 run', 'java/a/Cart.java'],
  ['c_total', 'function c_total c/sum.c:2-4', 'c/main.c:4 main', 'c/sum.h'],
  ['cppTotal', 'method Cart.cppTotal cpp/cart.cpp:1-3', 'cpp/main.cpp:3 run', 'cpp/include/cart.hpp'],
])('%s is found with its caller and the import between them', async (query, definition, caller, imported) => {
  const { results } = await core.ask('graph.symbol_search', { query })
  const places = results.map((s) => `${s.kind} ${s.qualifiedName} ${s.path}:${s.startLine}-${s.endLine}`)
  expect(places).toEqual([definition])
  expect(await callersOf({ symbolId: results[0]!.id })).toEqual([caller])
  // 'py/main.py:4 run' gives 'py/main.py' here. System imports such as stdio.h and json may add no
  // edge.
  const { edges } = await core.ask('graph.module_deps', { path: caller.split(':')[0] })
  expect(edges.map(({ to }) => to)).toEqual([imported])
})

test('two functions of one name keep their callers apart, also under an alias', async () => {
  // shop.ts calls it as rounded, yet the call counts for round in cart.ts. A path may be relative
  // with './' or absolute.
  expect(await callersOf({ name: 'round', path: './ts/cart.ts' })).toEqual(['ts/shop.ts:3 buy'])
  expect(await callersOf({ name: 'round', path: join(core.root, 'ts/other.ts') })).toEqual(['ts/other.ts:2 '])
  expect(await callersOf({ name: 'round' })).toHaveLength(2)
  const { sites } = await core.ask('graph.callees', { name: 'buy' })
  // new Cart() counts as a call too, and the alias is reported under its real name. Sorting takes
  // the order out of the comparison.
  expect(sites.map((site) => `${site.calleeName} ${site.calleePath}`).sort()).toEqual([
    'Cart ts/cart.ts',
    'round ts/cart.ts',
    'tsTotal ts/cart.ts',
  ])
})

test('impact follows imports backwards, and the map leads with what is imported', async () => {
  // app.ts doesn't import cart.ts itself; it is reached through shop.ts, hence depth 2.
  expect((await core.ask('graph.impact', { path: 'ts/cart.ts', depth: 3 })).affected).toEqual([
    { path: 'ts/shop.ts', depth: 1 },
    { path: 'ts/app.ts', depth: 2 },
  ])
  expect((await core.ask('graph.impact', { path: 'ts/none.ts' })).note).toContain('没有这个文件')
  // The first entry stands on the third line. lib.rs and shop.rs both refer to cart.rs, which
  // agrees with the 2.
  expect((await core.ask('graph.repo_map', { limit: 5 })).markdown.split('\n')[2]).toBe('- rs/src/cart.rs（2）：Cart')
})

test('symbols are found by kind and by the name of their file', async () => {
  const names = async (query: string, kind?: string) =>
    (await core.ask('graph.symbol_search', { query, kind })).results.map(({ name }) => name)
  // A full file name brings the symbols of that file, in the order of its lines.
  expect(await names('cart.ts')).toEqual(['Cart', 'tsTotal', 'round'])
  expect(await names('shop', 'class')).toEqual(['Shop'])
  // ts/shop.ts has the function buy, but 'shop' without the ending doesn't bring it up.
  expect(await names('shop', 'function')).toEqual([])
})

test('callers from a language server count once, confirm known ones and add the others', async () => {
  const [buy] = (await core.ask('graph.symbol_search', { query: 'buy' })).results
  const sites = [2, 2].map((line) => ({ callerPath: 'ts/app.ts', line })).concat({ callerPath: 'ts/other.ts', line: 1 })
  const ingest = () => core.ask('graph.ingest_lsp_callers', { calleeSymbolId: buy!.id, calleeName: 'buy', sites })
  // The first round takes 2 of the 3 sites, as the double falls away; the same sites again add
  // nothing.
  expect([await ingest(), await ingest()]).toEqual([{ ingested: 2 }, { ingested: 0 }])
  expect((await core.ask('graph.callers', { name: 'buy' })).sites).toMatchObject([
    { callerPath: 'ts/other.ts', confidence: 1 },
    { callerPath: 'ts/app.ts', confidence: 1 },
  ])
})
