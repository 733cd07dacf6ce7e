/*
 * Checks how updates to the project map are applied, from the text functions up to the tool that
 * writes files. The first tests pass strings to applySectionUpdates, parseMaintainerJson and
 * mergeProjectMemoryEntries, two of them with random documents from a seeded generator and a
 * comparison of bytes. The later ones go through executeAgentsMdProposeMain with a gateway and
 * read the resulting files under .zolvar straight from disk. There workspaceOn binds a folder, a
 * workspace path and a preferences folder together, so proposals made in one test build on what
 * the earlier ones left behind.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { fetchAgentsMdBlock } from '../../../src/agent/context/agents-md-block.ts'
import { parseSections } from '../../../src/agent/knowledge/map/agents-md.ts'
import { writeAgentsMdPrefs } from '../../../src/agent/knowledge/map/prefs.ts'
import { executeAgentsMdProposeMain } from '../../../src/agent/knowledge/map/propose-tool.ts'
import { applySectionUpdates, parseMaintainerJson } from '../../../src/agent/knowledge/map/section-updates.ts'
import { loadBundledTemplate } from '../../../src/agent/knowledge/map/template.ts'
import { mergeProjectMemoryEntries } from '../../../src/agent/knowledge/project-memory.ts'
import { workspacePathForSession } from '../../../src/foundation/workspace/target.ts'
import type { GatewayCaller, InvokeRpc } from '../../../src/gateway/methods.ts'
import { startCoreGateway } from '../../fixtures/agent/core-gateway.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { startSshGateway } from '../../fixtures/ssh/ssh-gateway.ts'
import { startSshServer, testSsh } from '../../fixtures/ssh/ssh-server.ts'

const marker = (id: string, status = 'stable') => `<!-- zolvar:section:${id} status=${status} -->`
/**
 * One section holds entries and the other a bracketed hint, so an append can be checked against
 * both: the list grows, while the hint gives way to the first entry.
 */
const MAP = `# Mine\n\n${marker('commands')}\n## Commands\n- make all\n- make test\n\n${marker('gotchas', 'empty')}\n## Gotchas\n\n（待补充：…）\n`

// A row holds a name, the update, the expected section body and the number of lines lost. A
// pattern in place of the body is the reason for which the update must be skipped. In the merge
// row the anchor "- make a" finds "- make all" by its beginning. In the new order row the one lost
// line is the heading, since both entries are still there, merely swapped.
test.for([
  ['an append', { content: 'make clean' }, '## Commands\n- make all\n- make test\n- make clean', 0],
  ['a first entry', { section: 'gotchas', content: '- mind it' }, '## Gotchas\n- mind it', 0],
  ['a merge', { action: 'MERGE', anchor: '- make a', content: 'make -j' }, '## Commands\n- make -j\n- make test', 1],
  ['a new order', { action: 'replace', content: '- make test\n- make all' }, '- make test\n- make all', 1],
  ['a known text', { content: 'make all' }, undefined],
  ['a doubt', { content: 'make clean', confidence: 0.5 }, undefined],
  ['a merge without anchor', { action: 'merge', anchor: '- ', content: 'make -j' }, /需要 anchor/],
  ['an unknown anchor', { action: 'merge', anchor: 'npm', content: 'make -j' }, /未找到以「npm」/],
  ['a smuggled marker', { content: `x\n${marker('overview')}` }, /分段标记/],
] as const)('%s', ([, given, body, lost]) => {
  const update = { section: 'commands', ...given }
  const result = applySectionUpdates(MAP, [update])
  if (typeof body !== 'string') {
    expect(result).toMatchObject({ content: MAP, applied: [] })
    // For the rows with undefined this expects no reason at all: a text already in the map and a
    // doubtful one are passed over silently.
    return expect(result.skipped[0]?.reason).toEqual(body && expect.stringMatching(body))
  }
  expect(parseSections(result.content).find(({ id }) => id === update.section)?.body).toBe(body)
  // A backup path has to be given exactly when lines were lost, so plain appends must leave it
  // empty.
  expect([result.removedLines, result.backupPath !== '']).toEqual([lost, lost !== 0])
})

// Seven updates are made and rows 3 to 7 must survive, oldest first. A cell has to stay on one
// table row, so "rule|7\nmore" becomes "rule/7 more". The note sits right behind the table, where
// trimming old rows could easily take it along.
test('the changelog keeps five rows and every line of a person', () => {
  let content = `${loadBundledTemplate()}my own note\n`
  for (let at = 1; at <= 7; at++)
    content = applySectionUpdates(content, [{ section: 'testing', content: `rule|${at}\nmore` }], 'me').content
  const rows = [3, 4, 5, 6, 7].map((at) => `| DAY | me | rule/${at} more |\n`)
  // Dates are masked so that the result doesn't depend on the day of the run; the split leaves
  // what follows the table's separator row.
  expect(content.replace(/\d{4}-\d\d-\d\d/g, 'DAY').split('|------|------|------|\n')[1]).toBe(
    `${rows.join('')}my own note\n`,
  )
})

test('an answer is read from a fence, from between sentences, and with a fence in a value', () => {
  // The second update has no content and must be dropped, and the first gets "append" as its
  // action. The backticks inside the value would end the fence too early for a reader that stops
  // at the first closing one.
  const json = JSON.stringify({ updates: [{ section: 'commands', content: 'run ```make```' }, { section: 'x' }] })
  for (const answer of [json, `Here: ${json}.`, `\`\`\`JSON\n${json}\n\`\`\``])
    expect(parseMaintainerJson(answer).updates).toMatchObject([{ action: 'append', content: 'run ```make```' }])
  // The braces in front aren't JSON, so reading must go on to the fence. An answer that was cut
  // off gives an empty list and doesn't throw.
  expect(parseMaintainerJson('{a} ```json\n{"updates":[{"section":"a","content":"b"}]}```').updates).toHaveLength(1)
  expect(parseMaintainerJson('{"updates": [').updates).toEqual([])
})

// ---- Random documents ----

const LINES = [
  '- make all',
  '  - nested  ',
  '',
  '',
  '\t',
  '## 标题',
  '- 部署（待补充）',
  '（待补充：提示）',
  '| a | b |',
  '$& $1',
  '```',
]

/**
 * The same seed gives the same sequence, so a failure that names its seed can be replayed. The
 * calls share one state: adding, removing or reordering them in a test changes every document that
 * follows.
 */
function randomOf(seed: number) {
  let state = seed * 2_654_435_761
  // The state stays below the modulus, so the quotient is under 1 and the result runs from 0 to
  // count - 1. That makes lines(6) yield at most five lines.
  const below = (count: number) => Math.floor(((state = (state * 48_271 + 11) % 2_147_483_647) / 2_147_483_647) * count)
  const pick = <T>(choices: readonly T[]) => choices[below(choices.length)]!
  const lines = (most: number) =>
    Array.from({ length: below(most) }, () => pick(LINES) + pick(['\n', '\n', '\r\n'])).join('')
  return { below, pick, lines }
}

/**
 * Trimming makes a line count as kept when merely its indentation or line ending changed, and
 * blank lines don't count at all.
 */
const wordsOf = (text: string) => text.split('\n').flatMap((line) => line.trim() || [])

test('whatever the update: outside its section no byte changes, and no line goes without a backup', () => {
  for (let seed = 1; seed <= 3000; seed++) {
    const { below, pick, lines } = randomOf(seed)
    // Ids can repeat. The update is then expected to hit the first section of that id, which is
    // what indexOf picks below, and the later ones belong to the untouched tail.
    const ids = Array.from({ length: 1 + below(4) }, () => pick(['commands', 'gotchas', 'mine']))
    const parts = ids.map((id) => `${marker(id)}${pick(['\n', '\r\n', ' '])}${lines(6)}`)
    const header = pick(['', '\ufeff', '\n\n']) + lines(3)
    const before = header + parts.join('')
    const section = pick(ids)
    const at = ids.indexOf(section)
    const action = pick(['append', 'merge', 'replace', 'delete'])
    const update = { section, action, anchor: pick(LINES), content: `new ${lines(3)}` }

    const { content, backupPath } = applySectionUpdates(before, [update])
    const [head, tail] = [header + parts.slice(0, at).join(''), parts.slice(at + 1).join('')]
    // An applied update may add a changelog section that the input didn't have, so it is cut off
    // before the comparison.
    const [kept = ''] = content.split(/\r?\n(?=<!-- zolvar:section:changelog)/)
    expect(kept.startsWith(head) && kept.endsWith(tail), `seed ${seed}`).toBe(true)
    // The marker may have changed its status. "draft" is one character shorter than "stable", so
    // slicing by the shorter one is right for a draft marker and leaves the ">" of a stable one,
    // which the replace removes.
    const now = wordsOf(
      kept.slice(head.length + marker(section, 'draft').length, kept.length - tail.length).replace(/^>/, ''),
    )
    // Lines that begin with a full-width bracket are hints and may vanish. An entry that merely
    // contains one, such as "- 部署（待补充）", has to be accounted for.
    const lost = wordsOf(parts[at]!.slice(marker(section).length)).filter(
      (line) => line[0] !== '（' && !now.includes(line),
    )
    // Appending, and the action "delete" too, must lose nothing; a merge or replace may, provided
    // there is a backup.
    if (lost.length)
      expect([backupPath !== '', action], `seed ${seed}`).toEqual([true, expect.stringMatching(/merge|replace/)])
  }
})

test('whatever is added to the project memory: taking it out again gives the same bytes', () => {
  for (let seed = 1; seed <= 1000; seed++) {
    const { pick, lines } = randomOf(seed)
    const before = `${pick(['', '\ufeff'])}${lines(8)}* mine\n${lines(8)}- Logs go to BUILD${pick(['', '\n'])}`
    // One of the four is added. The first has its whitespace collapsed to "a fresh fact"; the
    // second matches the last line of the document apart from case and the full stop; the third
    // has no words; the fourth repeats the first.
    const { text, added } = mergeProjectMemoryEntries(before, [
      'a  fresh\nfact',
      'logs go to build.',
      '!!!',
      'A fresh fact',
    ])
    // Taking the line out also exposes side effects: an extra separating newline, a dropped byte
    // order mark or converted line endings would remain as a difference.
    expect([text.replace(/- a fresh fact\r?\n/, ''), added], `seed ${seed}`).toEqual([before, 1])
  }
})

// ---- The tool ----

function workspaceOn(gateway: GatewayCaller, folder: string, workspacePath = folder) {
  // The folder is where the test looks on disk, workspacePath is what the tool is told. They
  // differ for a project copy and for an SSH host.
  const userData = tempDir()
  const path = (name: string) => join(folder, '.zolvar', name)
  return {
    path,
    read: (name: string) => readFileSync(path(name), 'utf8'),
    write(name: string, content: string | Buffer) {
      mkdirSync(dirname(path(name)), { recursive: true })
      writeFileSync(path(name), content)
    },
    propose(prefs: object, args: object = {}, through = gateway) {
      // Preferences are saved before each proposal, so a call with {} isn't governed by the mode
      // that the previous call had set.
      writeAgentsMdPrefs(userData, prefs)
      const update = { section: 'commands', content: 'make clean', ...args }
      return executeAgentsMdProposeMain(through, update, { workspacePath }, userData)
    },
  }
}

async function startWorkspace() {
  tempHome()
  const { gateway, stop } = await startCoreGateway()
  onTestFinished(stop)
  return Object.assign(workspaceOn(gateway, tempDir()), { gateway })
}

const AT_ONCE = { preview: false }

test('a proposal is refused, drafted, held or written, as the user has chosen', async () => {
  const { propose, read, path } = await startWorkspace()
  expect(await propose({ mode: 'off' })).toMatchObject({ errorCode: 'DISABLED' })
  expect(await propose({}, { section: 'changelog' })).toMatchObject({ errorCode: 'MISSING_ARG' })
  // A refused proposal mustn't even create the .zolvar folder.
  expect(existsSync(path(''))).toBe(false)

  expect(await propose({ mode: 'draft-only' })).toMatchObject({ draft: true, change: { effectiveFrom: 'user-accept' } })
  expect(read('agents-draft.md')).toContain('- make clean')
  expect(await propose({}, { reason: 'stale files' })).toMatchObject({ pending: true, ui: 'agents_md_preview' })
  // This joins the proposal still waiting for an answer. Replacing it would lose the first one,
  // and applying both must be what the preview shows.
  await propose({}, { section: 'gotchas', content: 'no spaces' }) // before the user has looked
  const waiting = JSON.parse(read('agents-pending.json'))
  expect(waiting.updates).toMatchObject([{ content: '- make clean（stale files）' }, { content: '- no spaces' }])
  expect(waiting.after).toMatch(/make clean.*no spaces/s)
  expect(read('AGENTS.md')).toBe(loadBundledTemplate())

  // Both run at the same time on the same file. If each read the map before the other had written,
  // one entry would be missing.
  await Promise.all(['make one', 'make two'].map((content) => propose(AT_ONCE, { content })))
  const before = read('AGENTS.md')
  expect(before).toContain('## 常用命令\n- make one\n- make two\n')
  expect(JSON.parse(read('agents-pending.json'))).toEqual(waiting)
  expect(JSON.parse(read('agents-meta.json')).coldStartDone).toBe(true)

  // The three lines are the heading and the two entries, since a replace covers the whole body of
  // the section.
  const replaced = await propose(AT_ONCE, { action: 'replace' })
  const [, backup = ''] =
    /覆盖\/删除了 3 行（commands 3 行），原文已备份 \.zolvar\/(\S+)$/.exec(Object(replaced).message) ?? []
  expect(read(backup)).toBe(before)
})

test('a copy of the project has no map of its own, which would be in the way when its changes are applied', async () => {
  const { gateway, path, read } = await startWorkspace()
  const copy = path('worktrees/sess-1/main')
  mkdirSync(copy, { recursive: true })
  // The tool is told the copy's path, while the reads look in the project that contains it. The
  // map has to land there, and the agent working in the copy must still be given it.
  await workspaceOn(gateway, dirname(path('')), copy).propose(AT_ONCE, { content: 'make lamps' })
  expect(read('AGENTS.md')).toContain('- make lamps')
  expect(readdirSync(copy)).toEqual([])
  const limits = { AGENTS_MD_MAX: 2000, AGENTS_MD_REPO_MAX: 2000 }
  expect(await fetchAgentsMdBlock({ runWorkspaceRoot: copy }, gateway, limits)).toContain('- make lamps')
})

test('a map that can’t be read whole or backed up stays, and so does what is saved during a write', async () => {
  const { gateway, propose, read, write, path } = await startWorkspace()
  for (const content of [
    Buffer.concat([Buffer.from(MAP), Buffer.of(0xd6, 0xd0)]),
    Buffer.from(MAP.padEnd(2_100_000)),
  ]) {
    write('AGENTS.md', content)
    await expect(propose(AT_ONCE)).rejects.toThrow('未改写')
    expect(readFileSync(path('AGENTS.md')).equals(content)).toBe(true)
  }

  write('AGENTS.md', MAP)
  const editing: InvokeRpc = (method, params) => {
    // Plays a person who saves just before the first write goes out. The check for "by hand" makes
    // it happen once, so a further attempt by the tool can succeed. The result must hold both the
    // person's line and the update.
    if (method === 'fs.write_file' && !read('AGENTS.md').includes('by hand')) write('AGENTS.md', `by hand\n${MAP}`)
    return gateway.invokeRpc(method, params)
  }
  await propose(AT_ONCE, { action: 'replace' }, { invokeRpc: editing })
  expect(read('AGENTS.md')).toMatch(/^by hand\n.*- make clean/s)

  const other = await startWorkspace()
  other.write('AGENTS.md', MAP)
  // A file of this name keeps the backup folder from being made. As the replace would lose lines,
  // it must then be given up with the map unchanged.
  other.write('backup', 'a file where the folder belongs')
  expect(await other.propose(AT_ONCE, { action: 'replace' })).toMatchObject({ errorCode: 'BACKUP_FAILED' })
  expect(other.read('AGENTS.md')).toBe(MAP)
})

testSsh('on an SSH host the folders are made too', async () => {
  await using server = await startSshServer()
  const folder = tempDir()
  const { gateway, target } = await startSshGateway(server, tempDir(), folder)
  const { propose, read } = workspaceOn(gateway, folder, workspacePathForSession(target)!)
  await propose(AT_ONCE, { content: 'make one' })
  // Two lines go this time, the heading and "- make one". Nothing made .zolvar or its backup
  // folder beforehand, so both writes depend on the tool creating them.
  expect(await propose(AT_ONCE, { action: 'replace' })).toMatchObject({ ok: true, sizeMeta: { removedLines: 2 } })
  expect(read('AGENTS.md')).toContain('-->\n- make clean\n')
})
