// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from 'vitest'
import type { TraceEntry, TraceTool } from '../../../../src/foundation/messages/run-events.ts'
import { productDisplayPath, productsPanelItems } from '../../../../src/renderer/panes/artifacts/product-items.ts'
import {
  isMonacoPathDirty,
  restoreDraft,
  unsavedDocumentsOfWorkspace,
} from '../../../../src/renderer/panes/files/editor/documents.ts'
import { drawnRange } from '../../../../src/renderer/panes/files/list/virtual-rows.ts'
import { getContextFilePathsForAgent } from '../../../../src/renderer/panes/files/store/change-rows.ts'
import {
  getArtifactBucket,
  getSelectedArtifactPath,
  setSelectedArtifactPath,
  trackArtifact,
} from '../../../../src/renderer/panes/files/store/session-artifacts.ts'
import { trackArtifactsFromTrace } from '../../../../src/renderer/panes/files/store/trace-artifacts.ts'
import {
  artifactPathsMatch,
  resolveArtifactPathInWorkspace,
  workspacePlaceOf,
} from '../../../../src/renderer/panes/files/workspace-mapping.ts'
import { currentSessionId } from '../../../../src/renderer/sessions/chat-state.ts'
import { rememberSessionWorkspacePath } from '../../../../src/renderer/sessions/session-workspace.ts'

// Hoisted code runs before the imports, so the global `zolvia` is there when the renderer's
// modules are loaded.
vi.hoisted(() => Object.assign(globalThis, { zolvia: {} }))

const REMOTE = 'ssh://dev@box/home/dev/proj'

// `C:a.txt` has no slash after the colon and counts as a relative name, while `C:\Users\a.txt` is
// a local path and is refused. `/home/dev/projects/x` starts with the same letters as the root but
// lies outside it, so whole folder names must be compared. A path with another user and host is
// still taken by its path part, and a `local:` path comes back unchanged.
test.each([
  ['src\\app.py', true, '/home/dev/proj/src/app.py'],
  ['C:a.txt', true, '/home/dev/proj/C:a.txt'],
  ['/home/dev/proj/src/', true, '/home/dev/proj/src'],
  ['ssh://other@host/home/dev/proj/a.md', true, '/home/dev/proj/a.md'],
  ['local:/home/dev/proj/a.md', true, 'local:/home/dev/proj/a.md'],
  ['/home/dev/projects/x', false, '该路径不在当前远程工作区内（/home/dev/proj）'],
  ['ssh://dev@box', false, '该远程路径不在当前工作区内（/home/dev/proj）'],
  ['C:\\Users\\a.txt', false, '这是本地路径，而当前工作区在远程主机上：请从左侧文件列表中选择对应文件'],
  [' ', false, '路径为空'],
])('in an SSH workspace %j maps: %s', (input, ok, text) => {
  expect(resolveArtifactPathInWorkspace(input, workspacePlaceOf(REMOTE))).toMatchObject(
    ok ? { ok, path: text } : { ok, reason: text },
  )
})

// With a workspace, a relative name stands for one place only: `a.md` in `/w` is `/w/a.md`, not
// `/w/docs/a.md`. Without one, a relative name matches by the end of the other path, but two
// absolute paths must be equal. Windows paths match whatever their case and slashes, and an SSH
// workspace without a path has `/` as its root.
test.each([
  ['./src/a.py', 'c:/W/src/a.py', 'C:\\w', true],
  ['a.md', '/w/docs/a.md', '/w', false],
  ['a.md', '/w/docs/a.md', null, true],
  ['/w/a.md', '/copy/w/a.md', null, false],
  ['local:/w/a.md', 'a.md', '/w', true],
  ['etc/hosts', '/etc/hosts', 'ssh://dev@box', true],
])('%s and %s are one file in %s: %s', (a, b, workspace, same) => {
  expect(artifactPathsMatch(a, b, workspacePlaceOf(workspace))).toBe(same)
})

test("a background run fills its own session's record, mapped into its own workspace", () => {
  // Only `far` is bound to the remote folder. The session in view has no part in the mapping.
  rememberSessionWorkspacePath('far', REMOTE)
  const row = (name: string, filePath: string, more: Partial<TraceTool> = {}, args = {}): TraceTool => ({
    name,
    toolArgs: { filePath, ...args },
    ...more,
  })
  // `a.md` gains one line and then three, which makes 4 added. `doomed.md` is gone after its
  // deletion, while the failed deletion leaves `a.md` in place. The failed edit and the local
  // `C:\b.md` leave no row. An image that was read counts only with the base64 encoding, in any
  // case of letters. The pending write shows up just among the changes of the last round, and the
  // empty round after it does not clear those.
  const rounds = [
    [row('fs_write_file', 'a.md', {}, { content: 'one' }), row('fs_write_file', 'doomed.md', {}, { content: 'x' })],
    [row('fs_edit', 'a.md', { summary: 'a.md · +3 -1' }), row('fs_edit', 'failed.md', { failed: true })],
    [row('fs_delete_file', 'doomed.md'), row('fs_delete_file', 'a.md', { failed: true }), row('fs_edit', 'C:\\b.md')],
    [row('fs_read_file', 'shot.PNG', {}, { encoding: 'BASE64' }), row('fs_read_file', 'unseen.png')],
    [row('fs_write_file', 'local:/etc/own.md', { result: { path: '/etc/own.md' } }, { content: 'x' })],
    [row('fs_write_file', 'next.md', { pending: true }, { content: 'x' })],
    [],
  ]
  const trace = rounds.map((tools, at): TraceEntry => ({ round: at + 1, thought: '', fullThought: '', tools }))
  // Reads the trace again after each round, as it grows. The first round is thus read seven times,
  // yet its line may be counted only once.
  for (const at of trace.keys()) trackArtifactsFromTrace(trace.slice(0, at + 1), { sessionId: 'far' })

  expect(getArtifactBucket('far')).toMatchObject({
    sessionArtifacts: [
      { path: '/home/dev/proj/a.md', diff: { added: 4, lines: ['+one'] } },
      { path: '/home/dev/proj/shot.PNG', diff: null },
      { path: 'local:/etc/own.md' },
    ],
    lastRoundFileChanges: [{ path: '/home/dev/proj/next.md', pending: true }],
  })
  // Without an argument the bucket is that of the current session, which must stay empty.
  expect(getArtifactBucket().sessionArtifacts).toEqual([])
})

test('a session keeps its last 200 files, each with all its edits in whatever order they are read', () => {
  const sessionId = 'busy'
  // These are 201 files, from 0 to 200, so `/w/0.md` has to give way.
  for (let at = 0; at <= 200; at++) trackArtifact(`/w/${at}.md`, { sessionId, ts: 10, diff: { added: 1, removed: 0 } })
  // The edit at 10 is known already and adds nothing, the one at 5 is new: 1 + 9 = 10 added. The
  // row keeps the later time although the older edit is read last.
  for (const ts of [5, 10]) trackArtifact('/w/1.md', { sessionId, ts, diff: { added: ts === 5 ? 9 : 1, removed: 0 } })
  const rows = getArtifactBucket(sessionId).sessionArtifacts
  expect(rows).toHaveLength(200)
  expect(rows[0]).toMatchObject({ path: '/w/1.md', ts: 10, diff: { added: 10, removed: 0 } })
  // The agent gets at most 12 paths, the newest first: from `200.md` down to `189.md`, although
  // the rows begin with `1.md`.
  expect(getContextFilePathsForAgent(sessionId)).toEqual(Array.from({ length: 12 }, (_, at) => `/w/${200 - at}.md`))
})

test('what the user has changed in a file between two turns is no edit of the session', () => {
  const texts = ['before', 'first turn', 'user', 'second turn'].map((mark) => `${mark}\n2\n3\n4\n5\n6\n7\n8\n`)
  // The last two texts are built anew from the one before, so each step changes a single line: the
  // mark, then 5, then 8.
  texts[2] = texts[1]!.replace('5', 'typed')
  texts[3] = texts[2].replace('8', 'eight')
  // Covers the steps 0 to 1 and 2 to 3. The user's step from 1 to 2 is in neither diff, so the sum
  // is 2 lines. A comparison of the first text with the last would find 3.
  for (const at of [0, 2]) {
    const diff = { added: 1, removed: 1, created: false, beforeText: texts[at]!, afterText: texts[at + 1]! }
    trackArtifact('/w/a.md', { sessionId: 'shared', ts: at, runId: `run ${at}`, diff })
  }
  const [row] = getArtifactBucket('shared').sessionArtifacts
  expect(row!.diff).toMatchObject({ added: 2, removed: 2, lines: expect.not.arrayContaining(['+typed']) })
})

test('what was on disk when a session moved into its worktree is no product of the session', () => {
  const now = vi.spyOn(Date, 'now').mockReturnValue(1000)
  // Restores the clock even when an expectation fails.
  onTestFinished(() => now.mockRestore())
  const sinceAfterMove = (workspacePath: string) => {
    rememberSessionWorkspacePath('mover', workspacePath)
    return getArtifactBucket('mover').sinceTs
  }
  trackArtifact('/w/a.md', { sessionId: 'mover', ts: 1 })
  now.mockReturnValue(2000)
  // The record began at 1000. Binding the session to its folder, once or twice, leaves that start
  // alone, and only the move into the worktree sets it to 2000.
  expect([REMOTE, REMOTE, `${REMOTE}/.zolvar/worktrees/sess/main`].map(sinceAfterMove)).toEqual([1000, 1000, 2000])
})

test('a session that moves into its worktree finds there the file that it shows, and its unsaved text', () => {
  const [worktree, file] = ['/.zolvar/worktrees/sess/main', '/docs/a.md']
  rememberSessionWorkspacePath(currentSessionId, REMOTE)
  setSelectedArtifactPath(`/home/dev/proj${file}`)
  const texts = { fileText: 'a', text: 'ab' }
  // The text differs from the text of the file, which makes the draft unsaved. It has to follow
  // the selection into the worktree.
  restoreDraft({ path: `/home/dev/proj${file}`, host: 'dev@box:22', workspace: REMOTE, ...texts })

  rememberSessionWorkspacePath(currentSessionId, REMOTE + worktree)
  const path = `/home/dev/proj${worktree}${file}`
  expect(getSelectedArtifactPath()).toBe(path)
  expect(unsavedDocumentsOfWorkspace()).toMatchObject([{ path, fileText: 'a', plainText: 'ab' }])
  expect(isMonacoPathDirty(path)).toBe(true)

  // `/srv` is not a worktree of the old folder, so nothing is mapped: the selection keeps its path
  // and no unsaved text is listed for the new workspace.
  rememberSessionWorkspacePath(currentSessionId, 'ssh://dev@box/srv')
  expect([getSelectedArtifactPath(), unsavedDocumentsOfWorkspace()]).toEqual([path, []])
})

// Up to 119 rows are all drawn, from 120 on only a window of them. The numbers fit rows of 26 px
// with 8 spare ones on either side: 2600 px is row 100, the view holds 10, so 100 - 8 = 92 and 110
// + 8 = 118.
test.each([
  [119, 0, 0, 119],
  [120, 0, 0, 18],
  [10_000, 2600, 92, 118],
])('of %i rows scrolled by %i px, those from %i to %i exist', (count, top, start, end) => {
  expect(drawnRange(count, top, 260)).toEqual({ start, end })
})

test('products are one row for each file, typed by their name', () => {
  const place = workspacePlaceOf('C:\\W')
  const diff = { added: 2, removed: 1 }
  const others = ['.env', 'archive.tar.gz', 'notes.markdown', 'clip.mp4', 'D:\\far.py']
  const items = productsPanelItems(
    [
      { path: 'A.md', ts: 1, diff },
      ...others.map((path) => ({ path, ts: 2, diff: null })),
      { path: 'c:/w/a.md', ts: 3, diff: null },
    ],
    place,
  )
  // `A.md` and `c:/w/a.md` are one file. The row keeps the first spelling, takes the later time,
  // and a later entry without a diff does not wipe the earlier one.
  expect(items[0]).toMatchObject({ path: 'C:\\W\\A.md', ts: 3, diff })
  // The label is the last extension, cut to four letters, so `markdown` gives MARK and `tar.gz`
  // gives GZ. A name like `.env` has none and gives FILE. A path outside the workspace is shown in
  // full.
  expect(items.map(({ path, label, group }) => `${productDisplayPath(path, place)} ${label} ${group}`)).toEqual([
    'A.md MD doc',
    '.env FILE other',
    'archive.tar.gz GZ other',
    'notes.markdown MARK doc',
    'clip.mp4 MP4 image',
    'D:\\far.py PY code',
  ])
})
