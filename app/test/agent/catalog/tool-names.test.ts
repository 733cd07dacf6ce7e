/*
 * Checks the helpers that interpret a tool call before and after it runs. Calls are first brought
 * to catalog names and argument keys, then sorted into classes such as mutating or validating. The
 * repeat guard works on fingerprints kept in a history array that the caller owns, so refusing and
 * recording are two separate steps. The remaining tests cover the removal of completion notes from
 * stored replies and the running time of the text patterns on hostile-looking repetition.
 */
import { expect, test } from 'vitest'
import {
  fsEditArgsPresent,
  hostExecLooksValidation,
  isMutatingAgentTool,
  normalizeAgentToolName,
} from '../../../src/agent/catalog/tool-names.ts'
import {
  createGuardrailApi,
  stripReadinessNotes,
  toolCallFingerprint,
} from '../../../src/agent/tool-calls/tool-guardrails.ts'
import { processorTimeOf } from '../../fixtures/processor-time.ts'

// Each row lists only the keys that are added, because the keys given by the model stay beside
// them. A key already in catalog form wins, so character 0 is kept although column says 5, and an
// explicit op beats the operation implied by graph_callers. A name without an alias keeps its
// spelling, as Fs_Read_File does.
test('calls are normalised to the name and keys of the catalog', () => {
  for (const [name, args, wanted, added] of [
    ['Bash', {}, 'host_exec', {}],
    [' EXEC ', {}, 'host_exec', {}],
    ['Fs_Read_File', { path: 'a' }, 'Fs_Read_File', {}],
    ['constructor', {}, 'constructor', {}],
    ['rg', { query: 'foo' }, 'grep', { pattern: 'foo' }],
    ['glob', { q: 'x'.repeat(600) }, 'glob', { pattern: 'x'.repeat(500) }],
    ['grep', { query: { toString: 1 } }, 'grep', { pattern: '' }],
    ['codebase_search', {}, 'codebase_search', { query: 'codebase_search' }],
    ['lsp', { op: 'workspaceSymbol', path: '/w', column: 0 }, 'lsp', { operation: 'workspaceSymbol', character: 0 }],
    [
      'lsp',
      { method: 'hover', path: 'a.ts', character: 0, column: 5 },
      'lsp',
      { operation: 'hover', filePath: 'a.ts' },
    ],
    ['GRAPH_CALLERS', { name: 'x' }, 'graph', { operation: 'callers' }],
    ['graph_callers', { op: 'impact' }, 'graph', { operation: 'impact' }],
    [
      'str_replace',
      { path: 'a', old_string: 'b', new_string: '' },
      'fs_edit',
      { filePath: 'a', oldString: 'b', newString: '' },
    ],
  ] as const) {
    const call = normalizeAgentToolName(name, args)
    expect(call, name).toEqual({ name: wanted, args: { ...args, ...added } })
    // Normalising must be stable, so a call that passes through twice comes out the same.
    expect(normalizeAgentToolName(call.name, call.args), `${name} again`).toEqual(call)
  }
})

// An empty old text names no place to edit, whereas an empty new text is a valid deletion. An
// edits list counts as present even when it holds nothing, so its content has to be judged
// elsewhere.
test('an edit needs an old text with a new one, or a list', () => {
  expect(fsEditArgsPresent({ oldString: '', newString: 'x' }).ok).toBe(false)
  expect(fsEditArgsPresent({ oldString: 'a', newString: '' })).toMatchObject({ ok: true, hasLegacy: true })
  expect(fsEditArgsPresent({ edits: [] })).toMatchObject({ ok: true, hasLegacy: false, hasEdits: true })
})

test('tools and commands fall into their classes', () => {
  for (const name of ['host_exec', 'computer', 'browser_fill', 'browser_tabs', 'browser_upload_file', 'plan_run']) {
    expect(isMutatingAgentTool(name), name).toBe(true)
  }
  // Matching is exact here: the leading space makes " host_exec" an unknown name, so names need
  // normalising first. An MCP tool called write is not classed as mutating either.
  for (const name of ['browser_snapshot', 'plan_cancel', 'peer_send', 'mcp_x__write', ' host_exec']) {
    expect(isMutatingAgentTool(name), name).toBe(false)
  }
  for (const [command, checks] of [
    ['npm test 2>&1', true],
    ['git status', false],
    ['pnpm install', false],
    ['npm run test:unit', true],
    ['npm run testing', false],
    ['npx tsc --noEmit', true],
    ['cargo clippy', false],
  ] as const)
    expect(hostExecLooksValidation({ command }), command).toBe(checks)
  // An explicit verify flag overrides what the command text suggests, in both directions.
  expect(hostExecLooksValidation({ command: 'npm test', verify: false })).toBe(false)
  expect(hostExecLooksValidation({ command: 'make all', verify: true })).toBe(true)
})

test('the repeat guard refuses the last of a row of equal calls', () => {
  const guard = createGuardrailApi(() => ({ repeatToolStreakLimit: 6, repeatHistoryMax: 48 }))
  const history: string[] = []
  // Only calls that were let through are recorded, so a refused call does not lengthen the row.
  const call = (args: object) => {
    const blocked = guard.shouldBlockRepeatToolCall('grep', args, history)
    if (!blocked) guard.recordToolCallFingerprint(history, 'grep', args)
    return blocked
  }
  // Swapping the key order makes no difference to the fingerprint. With a limit of 6, five equal
  // calls pass and the sixth is refused. One different call then ends the row, and the first call
  // is accepted again.
  for (let i = 0; i < 5; i++) expect(call(i % 2 ? { a: 1, b: { x: 1 } } : { b: { x: 1 }, a: 1 })).toBe(false)
  expect(call({ a: 1, b: { x: 1 } })).toBe(true)
  expect(call({ a: 2 })).toBe(false)
  expect(call({ a: 1, b: { x: 1 } })).toBe(false)
  for (let i = 0; i < 60; i++) call({ i })
  // Seven calls were recorded above and 60 follow, so the history has been cut to its maximum of
  // 48.
  expect(history).toHaveLength(48)

  const print = toolCallFingerprint(' grep ', { a: 1 })
  // Each pair holds a limit and the number of recorded equal calls at which the next is refused.
  // Limits 0 and 1 act like 2, because otherwise even a first call would be refused. A limit that
  // is not a number acts like 8, not like the 6 from the settings.
  for (const [limit, after] of [
    [0, 1],
    [1, 1],
    [3, 2],
    ['none', 7],
  ] as const) {
    const passed = (n: number) => !guard.shouldBlockRepeatToolCall('grep', { a: 1 }, Array(n).fill(print), limit)
    expect([passed(after - 1), passed(after)], `limit ${limit}`).toEqual([true, false])
  }
})

test('completion checks are taken out of stored replies', () => {
  const note = '\n\n---\n\n> ⚠️ **完成验收**：还没有跑测试'
  expect(stripReadinessNotes(`好了。${note}`)).toBe('好了。')
  expect(stripReadinessNotes(`一${note}\n二${note}`)).toBe('一\n二')
  // A reply without a note comes back untouched, trailing space and line break included.
  expect(stripReadinessNotes('没有提示 \n')).toBe('没有提示 \n')
  // Here a rule stands above another rule and one note follows the other, so taking out a single
  // well-formed block would leave remains behind.
  const nested = '---\n---\n> ⚠ **完成验收**：a\n> ⚠ **完成验收**：b'
  expect(stripReadinessNotes(nested)).toBe('')
})

test('no text of a model makes a pattern slow', () => {
  // Repeats the unit and cuts the result to exactly 12,000 characters, so units of different
  // length put equal load on the patterns.
  const fill = (unit: string) => unit.repeat(Math.ceil(12_000 / unit.length)).slice(0, 12_000)
  const units = [
    ' ',
    '\n',
    '-',
    'a',
    'sed -',
    'sed ',
    'git ',
    'npm ',
    'npm run ',
    '\n---',
    '\n---\n>',
    '---\n> ⚠ ',
    'go\t',
    '1 ',
    '1.',
  ]
  const spent = processorTimeOf(() => {
    for (const unit of units) {
      const text = fill(unit)
      // The prefixes get the text past the start of a command pattern, so that the long repetition
      // meets the parts behind it as well.
      for (const command of [text, `git${text}`, `npm run${text}`, `sed${text}`, `sed -${text}`]) {
        hostExecLooksValidation(command)
      }
      stripReadinessNotes(`完成验收${text}`)
    }
  })
  expect(spent).toBeLessThan(500)
})
