// Bundles the command for documents with its libraries, so that it runs wherever the program does, and offline.
import { copyFileSync, readFileSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Plugin } from 'esbuild'
import { APP_ROOT } from '../src/foundation/base/app-root.ts'
import { isUnchangedSince, rememberSources, sourcesIn } from './build-stamp.ts'

const folder = path.join(APP_ROOT, 'build/office')
const stamp = path.join(APP_ROOT, 'build/office.json')

const inEngine = (file: string) => fileURLToPath(new URL(file, import.meta.resolve('@cj-tech-master/excelts/formula')))

const enginePart = path.join(APP_ROOT, 'src/services/office/excel/engine.ts')
const importOurs = `import * as ours from ${JSON.stringify(enginePart)};\n`

/** What the engine is to do otherwise, in which of its files: a text there, and what replaces it. */
const ENGINE_CHANGES: Record<string, [text: string, replacement: string][]> = {
  // It takes no text for a time, a date or an amount, and 0.1+0.2 for more than 0.3: Excel has 15 digits. To whoever asks
  // about a table, a cell is the text that it shows: LEFT(A2,7) of a date is its month, and `3503` is found as a number.
  'runtime/values.js': [
    ['raw.trim()', 'String(ours.readCellText(raw, ours.firstDay()).value).trim()'],
    ['function toStringRV(v) {', '$& if (v.text) return v.text;'],
    ['return String(v.value)', 'return String(Number(v.value.toPrecision(15)))'],
    [
      'function scalarEquals(a, b) {',
      '$& if (a.text && a.kind === 1 && b.kind === 2) return a.text === b.value || a.value === Number(b.value);',
    ],
    ['a.value - b.value', 'Math.abs($&) > 1 ? $& : a.value.toPrecision(15) - b.value.toPrecision(15)'],
  ],
  'runtime/evaluator.js': [
    [
      'function compareScalars(left, right, op) {',
      `$& if (op !== '=' && op !== '<>' && !ours.haveOrder(left, right)) return false;`,
    ],
    // It reads a range anew for each formula, and calculates all that stands there, also what waits for this formula.
    [
      'function buildRangeArray(ctx, session, sheet, top, left, bottom, right) {',
      `$& const readRows = (last) => readRange(ctx, session, sheet, 1, left, last, right);
        return ours.rangeOf(session, \`\${sheet}!\${left}:\${right}\`, top, bottom, readRows);
      }
      function readRange(ctx, session, sheet, top, left, bottom, right) {`,
    ],
    ['topLeft(evaluateFormula(compiled, ctx, session))', 'ours.later(() => $&)'],
    ['session.liveSpills.set(targetKey', 'session.nameCache.clear();\n$&'],
    // Of a circle nothing is known, unless the workbook lets it go round until it rests.
    ['fallback : rvNumber(0)', 'fallback : ctx.snapshot.calcProperties.iterate ? rvNumber(0) : ERRORS.CALC'],
    ['session.evaluating.has(key)', '$& || session.evaluating.size > 250'], // before the stack is full
    ['throw err;', 'return fallback;'], // or a function takes it for a mistake in what it was given
    // Where it can't tell, it says what the formula looks at: once that changes, the old result is wrong.
    [
      'const entry = { scalar, raw };',
      `const rangeAt = ({ sheet, row, col, top = row, left = col, bottom = row, right = col }) => {
        const { bottom: last } = ctx.snapshot.worksheetsByName.get(sheet.toLowerCase()).dimensions;
        return buildRangeArray(ctx, session, sheet, top, left, Math.min(bottom, last), right);
      };
      const { instance: { stored }, staticDeps: { cells, areas } } = compiled;
      const entry = ours.resultOf({ scalar, raw }, stored, [...cells, ...areas], rangeAt, session.nameCache);`,
    ],
    [
      'expr.args.map(arg => dereferenceValue(evaluate(arg, ctx, session), ctx, session))',
      `ours.argumentsOf(canonical, expr.args.map(arg => evaluate(arg, ctx, session)))
        .map(arg => dereferenceValue(arg, ctx, session))`,
    ],
    // F6:OFFSET(F6,0,2) needs the place, and not what stands there. What else stands behind a colon, it doesn't know.
    ['getCellValue(baseSheet, top, left, ctx, session)', 'rvCellRef(baseSheet, top, left)'],
    ['buildRangeArray(ctx, session, baseSheet,', 'rvRef(baseSheet,'],
    ['right.kind !== RVKind.Reference) {', '$& return ERRORS.NAME;'],
    // Whole columns and rows begin with the first, also where that is empty.
    ['ws.dimensions.top', '1'],
    ['ws.dimensions.left', '1'],
    // What files have for A2#.
    [
      'if (canonical === "AREAS" &&',
      `if (canonical === 'ANCHORARRAY') {
        const [{ sheet, top, left }] = evaluate(expr.args[0], ctx, session).areas;
        return evaluateFormulaRaw(ctx.compiledFormulas.get(formulaCellKey(sheet, top, left)), ctx, session);
      }
      $&`,
    ],
  ],
  // Whoever looks at many formulas waits for the first of them alone, or a list of all would take gigabytes.
  'compile/dependency-analysis.js': [
    ['rangeSize <= 10000', 'rangeSize <= 20'],
    ['keys.add(fKey);', 'if (keys.add(fKey).size > 100) break;'],
  ],
  'integration/calculate-formulas-impl.js': [
    // It forgets formulas beyond this number, and the sums over them would be wrong.
    ['AST_CACHE_MAX_ENTRIES = 10000', 'AST_CACHE_MAX_ENTRIES = Infinity'],
    ['tokenize(formula)', 'tokenize(ours.knownFormula(formula))'],
    ['let evalOrder = topologicalSort(graph);', '$& evalOrder = ours.arraysFirst(evalOrder, compiledMap);'],
    // What formulas hang on is asked in their order, or a long chain would fill the stack.
    ['const previousGhosts', 'for (const key of evalOrder) session.resultCache.get(key)?.scalar.inputs?.();\n$&'],
    ['const plan = buildWritebackPlan(snapshot, [...compiledMap', 'ours.checkWork(session);\n$&'],
  ],
  'materialize/build-writeback-plan.js': [
    ['return { error: v.code };', 'return { error: v.code, inputs: v.inputs?.() };'],
    ['computed.kind !== RVKind.Error ||', 'true ||'], // else it keeps an old result that it can't tell
  ],
  // It fills no other cells with an array from before formulas did so by themselves.
  'integration/workbook-adapter.js': [['model.isDynamicArray', `($& || model.shareType === 'array')`]],
  'integration/formula-instance.js': [['sourceText: formula,', '$& stored: cell.value,']],
  'functions/date.js': [
    ['excelToDate(serial, isDate1904())', 'ours.dayOf(serial, $&)'],
    ['dateToExcel(d, isDate1904())', 'ours.numberOfDay($&)'],
  ],
  // 4.35*100 is 434.99999999999994, and Excel rounds 435.
  'functions/math.js': [['digits, round) {', '$& const plain = round; round = (n) => plain(+n.toPrecision(15));']],
  // Where a cell shows `8*5`, that is no pattern.
  'functions/lookup.js': [
    ['hasUnescapedWildcard(lookupStr)', '$& && !args[1].rows.flat().some(({ text }) => text === lookupStr)'],
  ],
  // Headings of a table may differ by their blanks alone.
  'syntax/tokenizer.js': [['.trim()', '']],
}

const engineAsExcel: Plugin = {
  name: 'engine-as-excel',
  setup({ onLoad }) {
    for (const [file, changes] of Object.entries(ENGINE_CHANGES)) {
      const original = importOurs + readFileSync(inEngine(file), 'utf8')
      const contents = changes.reduce((source, [text, replacement]) => {
        if (!source.includes(text)) throw new Error(`${file} no longer has: ${text}`)
        return source.replaceAll(text, replacement)
      }, original)
      onLoad({ filter: new RegExp(`formula/${file}$`.replaceAll('/', String.raw`[\\/]`)) }, () => ({ contents }))
    }
  },
}

/** Whose licences travel along. By their folders below `node_modules`. */
export const packagesInOffice = () =>
  sourcesIn(stamp).flatMap((file) => /node_modules\/((?:.*node_modules\/)?(?:@[^/]+\/)?[^/]+)/.exec(file)?.[1] ?? [])

export async function buildOffice() {
  if (isUnchangedSince(stamp)) return
  const { build } = await import('esbuild')
  rmSync(folder, { recursive: true, force: true })
  const { metafile } = await build({
    absWorkingDir: APP_ROOT,
    entryPoints: { office: 'src/services/office/main.ts' },
    outdir: folder,
    outExtension: { '.js': '.mjs' },
    bundle: true,
    splitting: true, // reading a table must not load what makes slides
    format: 'esm',
    platform: 'node',
    alias: {
      '@cj-tech-master/excelts/functions': inEngine('runtime/function-registry.js'),
      '@cj-tech-master/excelts/spills': inEngine('materialize/spill-engine.js'),
    },
    plugins: [engineAsExcel],
    external: ['sharp', 'playwright-core'], // the program itself has them
    banner: { js: "const require = process.getBuiltinModule('node:module').createRequire(import.meta.url)" },
    minify: true,
    lineLimit: 120,
    legalComments: 'none', // the licences are shipped as files
    metafile: true,
    logLevel: 'warning',
  })
  // PDFs are read with the one and printed with the other.
  for (const file of ['@embedpdf/pdfium/pdfium.wasm', 'temml/dist/Temml-Local.css'])
    copyFileSync(createRequire(import.meta.url).resolve(file), path.join(folder, path.basename(file)))
  rememberSources(stamp, metafile, import.meta.filename)
}
