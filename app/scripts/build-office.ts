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

const sourceOf = (name: string) => JSON.stringify(path.join(APP_ROOT, 'src/services/office/excel', name))

const MAX_CALCULATION_MS = 15_000

/** What the engine is to do otherwise, in which of its files: a text there, and what replaces it. */
const ENGINE_CHANGES: Record<string, [text: string, replacement: string][]> = {
  // It takes no text for a time, a date or an amount, and 0.1+0.2 for more than 0.3: Excel has 15 digits. To whoever asks
  // about a table, a cell is the text that it shows: LEFT(A2,7) of a date is its month, and `3503` is found as a number.
  'runtime/values.js': [
    ['export var RVKind;', `import { readCellText } from ${sourceOf('cell-text.ts')};\n$&`],
    ['raw.trim()', 'String(readCellText(raw).value).trim()'],
    ['function toStringRV(v) {', '$& if (v.text) return v.text;'],
    ['return String(v.value)', 'return String(Number(v.value.toPrecision(15)))'],
    [
      'function scalarEquals(a, b) {',
      '$& if (a.text && a.kind === 1 && b.kind === 2) return a.text === b.value || a.value === Number(b.value);',
    ],
    ['a.value - b.value', 'a.value.toPrecision(15) - b.value.toPrecision(15)'],
  ],
  'runtime/evaluator.js': [
    [
      'function compareScalars(left, right, op) {',
      `import { haveOrder } from ${sourceOf('functions.ts')};
      $& if (op !== '=' && op !== '<>' && !haveOrder(left, right)) return false;`,
    ],
    // It reads each cell of a range anew for each formula, and 8000 lookups in as many rows would take minutes. What it
    // knows of names is forgotten wherever results change, and with that the ranges. In a circle, nothing is known yet.
    [
      'const rows = new Array(height);\n    // Lazily',
      `const columns = \`\${canonicalSheet}!\${left}:\${right}\`;
      const known = session.nameCache.get(columns) ?? [];
      session.nameCache.set(columns, known);
      const { range } = known;
      if (range?.originRow === top && range.height === height) return range;
      const circlesBefore = session.circles;
      $&`,
    ],
    [
      'const ri = r - top;',
      `$&
      if (known[r]) {
        rows[ri] = known[r];
        continue;
      }
      const { circles } = session;`,
    ],
    [
      'rows[ri] = row;\n    }\n    return rvArrayRect(rows, height, width, top, left, subtotalMask, hiddenRowMask);',
      `rows[ri] = row;
        if (circles === session.circles && !hiddenRowMask?.[ri] && !subtotalMask?.[ri].includes(true)) known[r] = row;
      }
      const values = rvArrayRect(rows, height, width, top, left, subtotalMask, hiddenRowMask);
      if (circlesBefore === session.circles) known.range = values;
      return values;`,
    ],
    ['session.liveSpills.set(targetKey', 'session.nameCache.clear();\n$&'],
    ['const fallback = session.circularFallback.get(key);', 'session.circles = (session.circles ?? 0) + 1;\n$&'],
    // Each formula waits for those that it names, until the stack would be full: long formulas fill it sooner. Then it takes
    // what is known so far.
    ['if (session.evaluating.has(key)) {', 'if (session.evaluating.has(key) || session.waiting > 10_000) {'],
    ['session.evaluating.delete(key);', '$& session.waiting -= 100 + inst.sourceText.length;'],
    ['session.recordingKey = key;', ''], // what it asks for is calculated then
    ['const spill = session.liveSpills.get(key);', 'session.fill(key);\n$&'],
    // Nobody waits for minutes.
    ['this.evaluating = new Set();', `$& this.waiting = 0; this.deadline = Date.now() + ${MAX_CALCULATION_MS};`],
    [
      'session.evaluating.add(key);',
      `if (Date.now() > session.deadline) throw new Error('late');
      session.waiting += 100 + inst.sourceText.length;
      $&`,
    ],
    // Where it can't tell, it says what the formula looks at: once that changes, the old result is wrong.
    ['import { parseDefinedNameRange', 'import { hash } from "node:crypto";\n$&'],
    [
      'function evaluateFormulaInner',
      `function unknownResult({ staticDeps: { cells, areas } }, ctx, session) {
        const read = ({ sheet, row, col, top = row, left = col, bottom = row, right = col }) => {
          const last = ctx.snapshot.worksheetsByName.get(sheet.toLowerCase())?.dimensions ?? { bottom: top, right: left };
          const range = rvRef(sheet, top, left, Math.min(bottom, last.bottom), Math.min(right, last.right));
          return dereferenceValue(range, ctx, session).rows;
        };
        const error = { ...ERRORS.NAME, inputs: hash('md5', JSON.stringify([...cells, ...areas].map(read))) };
        return { scalar: error, raw: error };
      }
      $&`,
    ],
    [
      'const entry = { scalar, raw };',
      `const entry = scalar.code === '#NAME?' ? unknownResult(compiled, ctx, session) : { scalar, raw };`,
    ],
    // What files have for @A2:A9 and A2#.
    [
      'if (canonical === "AREAS" &&',
      `if (canonical === 'SINGLE') return evaluateUnaryOp('@', expr.args[0], ctx, session);
      if (canonical === 'ANCHORARRAY') {
        const [{ sheet, top, left }] = evaluate(expr.args[0], ctx, session).areas;
        return evaluateFormulaRaw(ctx.compiledFormulas.get(formulaCellKey(sheet, top, left)), ctx, session);
      }
      $&`,
    ],
  ],
  'integration/calculate-formulas-impl.js': [
    // It forgets formulas beyond this number, and the sums over them would be wrong.
    ['AST_CACHE_MAX_ENTRIES = 10000', 'AST_CACHE_MAX_ENTRIES = Infinity'],
    // It lists each cell of each range to find an order, and 3000 rows that are each compared with all would take gigabytes.
    // Here, formulas calculate each other, those that look at the fewest rows first, and arrays when somebody looks at what
    // they fill.
    [
      'buildDependencyGraphFromDeps(compiledMap, producerMap)',
      '{ formulaKeys: [...compiledMap.keys()], dependsOn: new Map(), dependedBy: new Map(), circularKeys: new Set() }',
    ],
    ['if (inst.kind === "cse" && inst.targetRef) {', 'if (inst.targetRef) {'],
    [
      'let evalOrder = topologicalSort(graph);',
      `const reachOf = ({ staticDeps }) => Math.max(0, ...staticDeps.areas.map(({ top, bottom }) => bottom - top));
      const reaches = new Map([...compiledMap].map(([key, compiled]) => [key, reachOf(compiled)]));
      const byReach = (one, other) => reaches.get(one) - reaches.get(other);
      let evalOrder = topologicalSort(graph).sort(byReach);`,
    ],
    [
      '// Evaluate in topological order',
      `session.fill = (key) => {
        const array = producerMap.get(key) ?? session.liveSpills.get(key)?.masterKey;
        if (array && !session.evaluating.has(array)) evaluateFormula(compiledMap.get(array), ctx, session);
      };`,
    ],
    // Where some have taken what was known so far, all are calculated again, from the other end, until nothing changes: a
    // lookup in whole columns that also hold a total of its results only looks like a circle. What never rests is one.
    [
      'const iterateEnabled = snapshot.calcProperties.iterate === true;',
      `const { iterate, iterateCount = 100, iterateDelta = 0.001 } = snapshot.calcProperties;
      const isSame = (one, other) =>
        one.kind === other.kind && (one.value === other.value || (iterate && Math.abs(one.value - other.value) <= iterateDelta));
      let changed = session.circles ? evalOrder : [];
      let open = [];
      for (let pass = 0; changed.length && pass < (iterate ? iterateCount : 5); pass++) {
        const before = session.resultCache;
        for (const [key, { scalar }] of before)
          session.circularFallback.set(key, scalar.kind === RVKind.Error ? rvNumber(0) : scalar);
        session.resultCache = new Map();
        session.nameCache.clear();
        for (const key of evalOrder) results.delete(key);
        if (!iterate) evalOrder.reverse().sort(byReach);
        open = changed;
        evaluateInOrder(evalOrder, compiledMap, results, ctx, session);
        changed = evalOrder.filter((key) => !isSame(before.get(key).scalar, session.resultCache.get(key).scalar));
      }
      if (!iterate && changed.length) for (const key of [...open, ...changed]) results.set(key, ERRORS.CALC);
      const iterateEnabled = false;`,
    ],
    [
      'const previousGhosts = getGhostSnapshots(workbook);\n    const',
      'if (Date.now() > session.deadline) throw new Error("late");\n$&',
    ],
  ],
  'materialize/build-writeback-plan.js': [
    ['return { error: v.code };', 'return { error: v.code, inputs: v.inputs };'],
    ['computed.kind !== RVKind.Error ||', 'true ||'], // else it keeps an old result that it can't tell
  ],
  // Arrays fill as many cells as they have values, also those from before formulas did so by themselves.
  'integration/workbook-adapter.js': [
    ['isDynamicArray: model.isDynamicArray ?? undefined', 'isDynamicArray: fillsOthers(model)'],
    ['if (model.isDynamicArray) {', 'if (fillsOthers(model)) {'],
    [
      'function classifyFormulaKind',
      `const fillsOthers = ({ isDynamicArray, shareType, ref }) =>
        isDynamicArray || (shareType === 'array' && /^(.+):(?!\\1$)/.test(ref));
      $&`,
    ],
  ],
  // Where a cell shows `8*5`, that is no pattern.
  'functions/lookup.js': [
    ['hasUnescapedWildcard(lookupStr)', '$& && !args[1].rows.flat().some(({ text }) => text === lookupStr)'],
  ],
  // Headings of a table may differ by their blanks alone.
  'syntax/tokenizer.js': [['value: result.trim()', 'value: result']],
}

const engineAsExcel: Plugin = {
  name: 'engine-as-excel',
  setup({ onLoad }) {
    for (const [file, changes] of Object.entries(ENGINE_CHANGES))
      onLoad({ filter: new RegExp(`formula/${file}$`.replaceAll('/', String.raw`[\\/]`)) }, ({ path }) => ({
        contents: changes.reduce(
          (source, [text, replacement]) => {
            if (!source.includes(text)) throw new Error(`${path} no longer has: ${text}`)
            return source.replaceAll(text, replacement)
          },
          readFileSync(path, 'utf8'),
        ),
      }))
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
