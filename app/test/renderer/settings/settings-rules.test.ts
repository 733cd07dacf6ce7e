/*
 * Tests the plain rules behind the settings without opening a window. Tables pair an input with
 * its expected result for key combinations, endpoint errors, project labels and the choice of user
 * rules. The last test reads the program's own sources instead, and ties the schema of limits to
 * the code that uses them.
 */
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { APP_ROOT } from '../../../src/foundation/base/app-root.ts'
import { AGENT_LIMITS_SCHEMA } from '../../../src/foundation/settings/agent-limits.ts'
import { LIMITS_NOT_IN_EFFECT } from '../../../src/renderer/dialogs/help/limits/limit-texts.ts'
import { blameField } from '../../../src/renderer/settings/models/endpoint-test.ts'
import { sessionWorkspaceProjectLabel } from '../../../src/renderer/settings/sessions/archived-sessions.ts'
import { comboFromShortcutEvent, isSameCombo } from '../../../src/renderer/settings/shortcuts/key-combos.ts'
import { trimZolvarMdForInject } from '../../../src/renderer/turn/prepare/user-rules.ts'

// The letter comes from the physical key, so KeyA gives A even where the layout types q. Meta
// counts as Ctrl, and "+" is spelled Plus because it also separates the parts. A function key may
// stand alone; a bare letter, a lone modifier and a dead key give an empty string.
test.each([
  [{ code: 'KeyA', key: 'q', shiftKey: true }, 'Shift+A'],
  [{ code: 'Digit1', key: '!', shiftKey: true, altKey: true, metaKey: true }, 'Ctrl+Alt+Shift+1'],
  [{ code: 'F5', key: 'F5' }, 'F5'],
  [{ code: 'Equal', key: '+', ctrlKey: true }, 'Ctrl+Plus'],
  [{ code: 'Space', key: ' ', altKey: true }, 'Alt+Space'],
  [{ code: 'KeyA', key: 'a' }, ''],
  [{ code: 'ControlLeft', key: 'Control', ctrlKey: true }, ''],
  [{ code: 'Quote', key: 'Dead', altKey: true }, ''],
])('the press %j is the combination "%s"', (press, combo) => {
  const none = { ctrlKey: false, metaKey: false, altKey: false, shiftKey: false }
  expect(comboFromShortcutEvent({ ...none, ...press })).toBe(combo)
})

// Order, case and spaces do not matter, and cmd equals Ctrl. A combination that lacks its key
// matches nothing, not even itself.
test.each([
  [' shift + cmd + arrowup ', 'Ctrl+Shift+ArrowUp', true],
  ['Ctrl+Shift+M', 'Ctrl+M', false],
  ['Ctrl+', 'Ctrl+', false],
])('"%s" and "%s" are the same combination: %s', (a, b, same) => expect(isSameCombo(a, b)).toBe(same))

// The words decide as well as the status. Rate limits and overload blame no field, even though
// their texts mention the model.
test.each([
  [404, 'Not Found', 'baseUrl'],
  [400, 'API key not valid', 'apiKey'],
  [403, 'no access to model x', 'name'],
  [429, 'rate limit for model x', undefined],
  [503, 'the model is overloaded', undefined],
])('%i "%s" points at the field %s', (status, words, field) => expect(blameField(status, words)).toBe(field))

// Inside a worktree the project is the folder before .zolvar, in any case and with either slash.
// Otherwise it is the last part, percent-decoded, or left as it is when it cannot be decoded.
test.each([
  ['D:\\Work\\Proj\\.zolvar\\worktrees\\sess-1\\main', 'Proj'],
  ['/home/u/.ZOLVAR/Worktrees/x/main', 'u'],
  ['/srv/a%20b/', 'a b'],
  ['bad%E0', 'bad%E0'],
])('the workspace %s is the project %s', (path, label) => expect(sessionWorkspaceProjectLabel(path)).toBe(label))

const RULES = [
  'intro lint',
  '## A\r\nlint',
  '## B\nlint\n### deep\ntest',
  '## C\nlint',
  '## D\nlint',
  '## 提交\n用中文写',
  '## School\n9b: Zoë is away',
].join('\n')

// B matches both words and comes first; the others match one and keep their order. D matches too
// but is the fifth, and four are the most that go along. A single letter such as "B" finds
// nothing. In manual mode, naming the file sends the whole text unchanged.
test.each([
  ['lint and test', 'auto', '## B\n\nlint\n### deep\ntest\n\nintro lint\n\n## A\n\nlint\n\n## C\n\nlint'],
  ['用中文，好吗', 'auto', '## 提交\n\n用中文写'],
  ['帮我写一段提交说明', 'auto', '## 提交\n\n用中文写'],
  ['今天天气如何', 'auto', ''],
  ['9b?', 'auto', '## School\n\n9b: Zoë is away'],
  ['Zoë?', 'auto', '## School\n\n9b: Zoë is away'],
  ['a2 or B', 'auto', ''],
  ['lint', 'manual', ''],
  ['see @ZOLVAR.md', 'manual', RULES],
] as const)('the rules for "%s" in the mode %s', (query, mode, body) =>
  expect(trimZolvarMdForInject(RULES, query, mode)).toBe(body),
)

test('a limit that no code names is marked as having no effect', () => {
  const code = globSync('src/**/*.ts', { cwd: APP_ROOT })
    .filter((name) => !/agent-limits-schema|limit-texts/.test(name))
    .map((name) => readFileSync(join(APP_ROOT, name), 'utf8'))
    .join()
  const keys = AGENT_LIMITS_SCHEMA.flatMap(({ items }) => items.map(({ key }) => key))
  // A new limit must either occur in the sources read above or be listed as not in effect;
  // otherwise its key turns up here.
  expect(keys.filter((key) => !code.includes(key) && !LIMITS_NOT_IN_EFFECT.has(key))).toEqual([])
})
