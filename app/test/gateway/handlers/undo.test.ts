/*
 * Plays whole turns of an agent on real folders and repositories and checks that taking them back
 * restores the old state without losing anything the user did meanwhile. `openWorkspace` creates
 * the folder, and its `start` opens a gateway on it; a second `start` acts as a restart. A turn is
 * begun, tools write through the gateway, commands change the disk behind its back after a full
 * checkpoint, then the turn is finalized and rolled back. The order matters, as a checkpoint can
 * only keep what it finds before the change. Most tests compare a look at the folder before and
 * after.
 */
import { execFileSync } from 'node:child_process'
import {
  appendFileSync,
  chmodSync,
  chownSync,
  existsSync,
  globSync,
  linkSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { describe, expect, test, vi } from 'vitest'
import { zolvarMdPath } from '../../../src/foundation/home/zolvar-md.ts'
import type { GatewaySsh } from '../../../src/gateway/ssh/workspace-ssh.ts'
import {
  HEAD_MOVED_WARNING,
  LATER_COMMITS_WARNING,
  OUTSIDE_WARNING,
  SHELL_UNCOVERED_WARNING,
} from '../../../src/services/undo/rollback-report.ts'
import { lookAside, type Rollback, undoGateway } from '../../fixtures/agent/undo-gateway.ts'
import { runScript } from '../../fixtures/files/git-repo.ts'
import { lookAtFolder } from '../../fixtures/files/look-at-folder.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { shellHost } from '../../fixtures/ssh/shell-host.ts'
import { waitUntil } from '../../fixtures/waiting.ts'

/**
 * The wording of the names is evaluated: the beginning tells a repository and the ending a host. A
 * new place has to keep to that pattern.
 */
type Place = 'a folder' | 'a repository' | 'a folder on a host' | 'a repository on a host'
const places: Place[] = ['a folder', 'a repository', 'a folder on a host', 'a repository on a host']
const repositories = places.filter((place) => place.startsWith('a repository'))

/**
 * The workspace is the subfolder ws, so that a test can put siblings beside it, such as a
 * worktree, a signal file or a folder that the turn should not touch. They disappear from `look`,
 * which sees only the workspace.
 */
function openWorkspace(place: Place) {
  const dir = tempDir()
  const root = join(dir, 'ws')
  mkdirSync(root)
  const start = undoGateway(root, { isRemote: place.endsWith('host') })
  // The identity is passed for this one process and is not stored in the repository. Tests in
  // which the gateway itself commits therefore have to set user.name and user.email first.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=t', '-c', 'user.email=t@localhost', ...args], { cwd: root, encoding: 'utf8' })
  const put = (name: string, content: string | Buffer) => writeFiles(root, { [name]: content })
  const get = (name: string) => readFileSync(join(root, name), 'utf8')

  /** Commits files that say "start". */
  const commit = (...names: string[]) => {
    // Adds whatever lies in the folder, not just the named files. Because empty commits are
    // allowed, a call without names is useful too: it gives the repository a HEAD.
    for (const name of names) put(name, 'start\n')
    git('add', '.')
    git('commit', '-q', '--allow-empty', '-m', 'start')
  }

  if (repositories.includes(place)) git('init', '-q', '-b', 'main')
  return { dir, root, git, put, get, commit, start, look: () => lookAtFolder(root) }
}

/**
 * Each entry is something that a careless round trip would change: a byte order mark with CRLF, a
 * last line without a break, bytes that are not text, an empty file, and a name with quotes and a
 * line break. The .env is ignored in repositories, so git can not give it back.
 */
const contents: Record<string, string | Buffer> = {
  'unix.txt': 'a\nb',
  'dos 中文.txt': '\uFEFFeins\r\nzwei\r\n',
  'gbk.txt': Buffer.from([0xd6, 0xd0, 0xce, 0xc4, 0x0a]),
  'image.bin': Buffer.from([0, 1, 2, 255, 0]),
  'empty.txt': '',
  'it\'s "one" of\nthem.txt': 'odd name',
  '.env': 'KEY=1', // ignored
  'run.sh': 'echo',
}

test.each(places)('a turn leaves every file as it found it: %s', async (place) => {
  const { root, git, put, start, look } = openWorkspace(place)
  writeFiles(root, contents)
  put('real/target.txt', 'behind a link')
  symlinkSync('real/target.txt', join(root, 'link.txt'))
  chmodSync(join(root, 'run.sh'), 0o755)
  const isRepository = repositories.includes(place)
  // Leaves the files in different states: some committed, one committed and then changed, the rest
  // untracked or ignored. Taking the old text from the last commit would be wrong for unix.txt,
  // which has to come back with the user's change.
  if (isRepository) {
    put('.gitignore', '.env\n')
    git('add', 'unix.txt', 'gbk.txt', 'image.bin', 'link.txt', 'real', '.gitignore')
    git('commit', '-qm', 'start')
    put('unix.txt', 'changed by the user\n')
  }
  // By its group a service reads what only its owner may write.
  const ofService = ['run.sh', 'gbk.txt', 'real/target.txt'].map((name) => join(root, name))
  // Only root may give files away, so elsewhere the comparison of groups holds trivially. A file
  // that is replaced instead of rewritten would lose its group here.
  if (process.getuid?.() === 0) for (const path of ofService) chownSync(path, 0, 5678)
  const groups = () => ofService.map((path) => statSync(path).gid)
  const groupsBefore = groups()
  const before = look()

  const { begin, write, call, rollback } = start()
  expect(await begin()).toMatchObject({ ok: true, strategy: isRepository ? 'git' : 'snapshot' })
  // Writing twice checks that the content from before the first write is kept and not the
  // intermediate one. The name link.txt leads to real/target.txt, and new/deep/file.txt does not
  // exist yet, so it has to vanish again.
  for (const name of [...Object.keys(contents), 'link.txt', 'new/deep/file.txt']) {
    await write(name, `${name} changed`)
    await write(name, `${name} changed again`)
  }
  await write('bytes.bin', 'AAEC', { encoding: 'base64' })
  expect(await call('undo.can_rollback')).toMatchObject({ can: false, reason: 'not-finalized' })
  await call('undo.turn_finalize')
  expect(look()).not.toEqual(before)
  expect(await rollback()).toMatchObject({ ok: true, errors: [], warning: '', committed: true })
  expect(look()).toEqual(before)
  expect(groups()).toEqual(groupsBefore)
  // The first rollback used the turn up. Asking again is an error, not a second success that does
  // nothing.
  await expect(rollback()).rejects.toMatchObject({ code: 'UNDO_FAILED', message: '只能按倒序撤回最近一轮' })
})

test.each(repositories)(
  'what shell commands changed and committed is taken back after a restart: %s',
  async (place) => {
    const { root, git, put, commit, start, look } = openWorkspace(place)
    commit('a.txt', 'b.txt', 'gone 中.txt', 'same.txt')
    put('mine.txt', 'not committed')
    const head = git('rev-parse', 'HEAD')
    const before = look()

    const first = start()
    // The two commands' texts are on disk before the full checkpoint, and the tools write over
    // them after it. So a.txt has three contents in one turn, and the rollback must reach back to
    // the first one, the committed text.
    await first.begin()
    put('a.txt', 'by a command\n') // and then by a tool, which meets that
    put('same.txt', 'by a command\n')
    await first.checkpoint({ fullSnapshot: true })
    await first.write('a.txt', 'by a tool\n')
    // This write brings back the committed text, so at the end same.txt looks untouched. It is
    // still listed in `setAside`, because the command's text that lay in between would otherwise
    // be gone.
    await first.write('same.txt', 'start\n')
    renameSync(join(root, 'b.txt'), join(root, 'moved.txt'))
    rmSync(join(root, 'gone 中.txt'))
    put('made/by command.txt', 'x')
    git('add', 'a.txt', 'made')
    git('commit', '-qm', 'the agent commits')
    const committed = git('rev-parse', 'HEAD')
    await first.call('undo.turn_finalize')
    // Waits until the records are on disk. The next gateway knows the turn only from there.
    await first.gateway.turnUndo.flush()

    const result = await start().rollback()
    expect(result).toMatchObject({ ok: true, strategy: 'git', errors: [], leftAlone: [], committed: true })
    // What a command has made, and what a tool has written over after it.
    expect(result.setAside.toSorted()).toEqual(['a.txt', 'made/by command.txt', 'same.txt'])
    expect(result.notice).toBe(
      `本轮提交过 1 个提交，已从「main」分支退回到 ${head.slice(0, 8)}（原在 ${committed.slice(0, 8)}）`,
    )
    // The files, HEAD and the index are compared separately. The status shows just the user's
    // untracked file, so neither a staged change nor a deletion of the turn has stayed behind.
    expect(look()).toEqual(before)
    expect(git('rev-parse', 'HEAD')).toBe(head)
    expect(git('status', '--porcelain')).toBe('?? mine.txt\n')
  },
)

test('a turn that was recorded before the writes of others were told apart is taken back whole', async () => {
  const { git, put, commit, start, look } = openWorkspace('a repository')
  commit('a.txt')
  const before = look()
  const { begin, checkpoint, call, gateway } = start()
  await begin()
  await checkpoint({ fullSnapshot: true })
  put('a.txt', 'by a command\n')
  git('commit', '-qam', 'the agent commits')
  await call('undo.turn_finalize')
  await gateway.turnUndo.flush()

  // Removes one field from the stored record, so that it looks like one that was written without
  // it. The new gateway has to read this record and still take back the command's commit in full.
  const file = join(gateway.turnUndo.dataFolder, 'undo-sessions/s.json')
  const stored = JSON.parse(readFileSync(file, 'utf8'))
  delete stored.records.t.gitEnd.foreign
  writeFileSync(file, JSON.stringify(stored))
  expect(await start().rollback()).toMatchObject({ ok: true, errors: [], leftAlone: [], committed: true })
  expect(look()).toEqual(before)
  expect(git('status', '--porcelain')).toBe('')
})

test.each(repositories)('a name is taken letter by letter: %s', async (place) => {
  const { put, commit, start, look } = openWorkspace(place)
  // Names that mean something else to a shell, to git or to an object: patterns, a colon as in
  // git's special paths, a dash as in an option, blanks at the ends, a backslash, and the key
  // __proto__.
  const names = [
    '[id].tsx',
    ' lead.txt',
    'trail .txt ',
    '"q".txt"',
    'a*b',
    ':colon',
    '-dash',
    'back\\slash',
    '新/文 件',
    '__proto__',
  ]
  commit()
  // The file i.tsx is the control for [id].tsx, which matches it when read as a pattern. No
  // command changes it, and the look at the end would show if it had been taken along.
  for (const name of [...names, 'i.tsx']) put(name, 'start')
  const before = look()
  const { begin, checkpoint, call, rollback } = start()
  await begin()
  // The same changes are taken back twice, first to the checkpoint while the turn is still open,
  // then made again and undone with the whole turn. Both ways must handle the names literally.
  const batchId = await checkpoint({ fullSnapshot: true })
  for (const name of names) put(name, 'by a command')
  expect(await call('undo.rollback_batch', { batchId })).toMatchObject({
    ok: true,
    warning: expect.stringContaining(SHELL_UNCOVERED_WARNING),
    setAside: expect.arrayContaining(names),
  })
  expect(look()).toEqual(before)
  for (const name of names) put(name, 'by a command')
  await call('undo.turn_finalize')
  expect(await rollback()).toMatchObject({ ok: true, errors: [], setAside: expect.arrayContaining(names) })
  expect(look()).toEqual(before)
})

test('a file that was too large to keep is named when a command has changed it', async () => {
  const { put, commit, start } = openWorkspace('a repository')
  commit()
  // One byte above 4 MiB, so neither content is kept. Only changed.csv may be named in the
  // warning; same.csv is as large but nobody has touched it.
  for (const name of ['changed.csv', 'same.csv']) put(name, Buffer.alloc(4 * 1024 * 1024 + 1))
  const { begin, checkpoint, call, rollback } = start()
  await begin()
  await checkpoint({ fullSnapshot: true })
  put('changed.csv', 'by a command')
  await call('undo.turn_finalize')
  expect(await rollback()).toMatchObject({
    ok: true,
    warning: '这些文件没有可用的改前内容，保持现状：changed.csv。',
  })
})

test('of a deleted file nobody reads that it stays as it is, also where a tool had written into a command’s work', async () => {
  const { root, put, commit, start } = openWorkspace('a repository')
  put('.gitignore', 'build/\n')
  commit()
  put('build/out.js', 'start')
  const { begin, checkpoint, write, call, rollback } = start()
  await begin()
  await checkpoint({ fullSnapshot: true })
  put('build/out.js', 'by a command')
  await checkpoint()
  await write('build/out.js', 'by a tool')
  // At this checkpoint the ignored file holds a tool's text on top of a command's text, and its
  // original was never in git. Afterwards the whole folder is removed, so there is nothing left of
  // which one could say that it stays as it is; the warning has to call folder and file lost
  // instead.
  await checkpoint({ fullSnapshot: true })
  rmSync(join(root, 'build'), { recursive: true })
  await call('undo.turn_finalize')
  const { warning } = await rollback()
  expect(warning).toContain('无法恢复：build/、build/out.js。')
  expect(warning).not.toContain('保持现状')
})

test('what an ignore file hid is still there after a turn that deleted the ignore file', async () => {
  const { root, put, commit, start, look } = openWorkspace('a repository')
  commit()
  put('.gitignore', '.env\n')
  put('.env', 'KEY=1')
  const before = look()
  const { begin, checkpoint, call, rollback } = start()
  await begin()
  await checkpoint({ fullSnapshot: true })
  // Without the ignore file git lists .env as untracked, just like new.txt. A rollback that
  // removed whatever is newly listed would delete the user's keys.
  rmSync(join(root, '.gitignore'))
  put('new.txt', 'by a command')
  await call('undo.turn_finalize')
  expect(await rollback()).toMatchObject({ ok: true, errors: [] })
  expect(look()).toEqual(before)
})

test('a commit that went into another branch is reverted there, and one that can not be undone is told', async () => {
  const { dir, git, get, commit, start } = openWorkspace('a repository')
  commit('a.txt')
  // The second worktree has the branch release checked out, and the bare repository hub serves as
  // the remote. They are the two places a commit can get to where resetting main does not reach
  // it.
  const release = join(dir, 'release')
  git('worktree', 'add', '-q', '-b', 'release', release)
  git('init', '-q', '--bare', `${dir}/hub`)
  git('remote', 'add', 'hub', `${dir}/hub`)
  const { begin, write, checkpoint, call } = start()
  // Each turn is rolled back before the next one begins, so all three start from the same a.txt.
  // The id of the turn also selects what happens to its commit: a push, a merge, or just the
  // commit itself.
  const runTurn = async (turnId: string, ...commit: string[]) => {
    await begin(turnId)
    await checkpoint({ turnId, fullSnapshot: true })
    await write('a.txt', `${turnId}\n`, { undoTurnId: turnId })
    git('commit', '-qa', ...commit)
    if (turnId === 'pushed') git('push', '-q', 'hub', 'main')
    if (turnId === 'merged') git('-C', release, 'merge', '-q', '--no-ff', '-m', 'merge', 'main')
    await call('undo.turn_finalize', { turnId })
    return call<Rollback>('undo.rollback', { turnId })
  }

  const merged = await runTurn('merged', '-m', 'by the agent')
  expect(merged).toMatchObject({ ok: true, errors: [], warning: '', committed: true })
  // On release the merge is not removed but answered by a further commit, so HEAD there is the
  // revert. On main the branch itself went back, and @{1} names where it stood before, the agent's
  // commit.
  const revert = git('-C', release, 'rev-parse', 'HEAD').slice(0, 8)
  expect(merged.notice.split('；')).toEqual([
    `本轮提交过 1 个提交，已从「main」分支退回到 ${git('rev-parse', 'HEAD').slice(0, 8)}（原在 ${git('rev-parse', '@{1}').slice(0, 8)}）`,
    `已在「release」（${release}）上用 ${revert} revert 掉本轮提交`,
    '已构建/部署出去的产物不会一起回退：要让页面跟着变，需要重新构建并重启对应服务',
  ])
  expect(readFileSync(join(release, 'a.txt'), 'utf8')).toBe('start\n')

  // A pushed commit can not be called back, so the rollback only says where it is. After the
  // amended one HEAD has been replaced instead of advanced; that is told as well, and the text of
  // a.txt returns all the same.
  const { warning } = await runTurn('pushed', '-m', 'for all')
  expect(warning).toBe('本轮的提交已经推送出去，那里没有撤回，请自行处理：hub/main。')
  expect(await runTurn('amended', '--amend', '--no-edit')).toMatchObject({ ok: true, warning: HEAD_MOVED_WARNING })
  expect(get('a.txt')).toBe('start\n')
})

test('a file whose committed text lacks what the user had in it is not called restored without a word', async () => {
  const { root, git, put, commit, start } = openWorkspace('a repository')
  // The filter drops the line with output on the way into git. The commit then holds only the
  // code, while the user's file has both lines, so restoring from git can not give back
  // everything. The remark is what this test wants to see.
  git('config', 'filter.strip.clean', 'grep -v output')
  put('.gitattributes', '*.ipynb filter=strip\n')
  put('a.ipynb', 'code\noutput\n')
  // An old time makes git take the file for unchanged since it was added. With a time as recent as
  // the index, git would compare the contents again.
  utimesSync(join(root, 'a.ipynb'), 1, 1)
  commit()
  const { begin, checkpoint, call, rollback } = start()
  await begin()
  await checkpoint({ fullSnapshot: true })
  put('a.ipynb', 'changed by a command')
  await call('undo.turn_finalize')
  expect((await rollback()).remarks).toContain('由 git 过滤器改写的内容可能与原来不同：a.ipynb')
})

test.each(repositories)('what the user did after a turn is not taken back with it: %s', async (place) => {
  const { git, put, commit, look, start } = openWorkspace(place)
  commit('turn.txt', 'both.txt', 'user.txt', 'staged.txt')
  put('notes.txt', 'untracked\n')
  const runTurn = async (turnId: string) => {
    const { begin, write, checkpoint, call } = start()
    await begin(turnId)
    await checkpoint({ turnId, fullSnapshot: true })
    for (const name of ['turn.txt', 'new.txt']) await write(name, 'by the turn\n', { undoTurnId: turnId })
    put('both.txt', 'by a command\n')
    if (turnId === 'committed') git('commit', '-qam', 'by the turn')
    await call('undo.turn_finalize', { turnId })
    // Returns the rollback as a function instead of running it, so that the test can let the user
    // work between the end of the turn and its undoing.
    return () => call<Rollback>('undo.rollback', { turnId })
  }

  const rollback = await runTurn('uncommitted')
  for (const name of ['both.txt', 'user.txt', 'notes.txt', 'mine.txt']) put(name, 'by the user\n')
  const result = await rollback()
  expect(result).toMatchObject({ ok: true, errors: [], setAside: ['both.txt'], leftAlone: [] })
  // The file both.txt was changed by the command and then by the user. It goes back to the start,
  // and the user's version survives in the folder for things set aside; the digits in front are
  // the permissions.
  expect(lookAside(result)).toEqual({ 'both.txt': '644 by the user\n' })
  const ofUser = {
    'user.txt': '644 by the user\n',
    'notes.txt': '644 by the user\n',
    'mine.txt': '644 by the user\n',
  }
  const asAtStart = { 'turn.txt': '644 start\n', 'both.txt': '644 start\n', 'staged.txt': '644 start\n' }
  expect(look()).toEqual({ ...asAtStart, ...ofUser })

  const rollbackCommitted = await runTurn('committed')
  put('staged.txt', 'by the user\n')
  git('add', '.')
  git('commit', '-qm', 'by the user')
  // The user's commit lies on top of the turn's commit, so moving the branch back would drop his
  // work. HEAD has to stay where it is, and only the files of the turn return to their old text,
  // as changes that are not staged.
  const head = git('rev-parse', 'HEAD')
  expect(await rollbackCommitted()).toMatchObject({ ok: true, errors: [], warning: LATER_COMMITS_WARNING })
  expect(git('rev-parse', 'HEAD')).toBe(head)
  expect(look()).toEqual({ ...asAtStart, ...ofUser, 'staged.txt': '644 by the user\n' })
  // Unstaged, so that it does not go along with his next commit unasked.
  expect(git('status', '--porcelain')).toBe(' M both.txt\n D new.txt\n M turn.txt\n')
})

/**
 * One row of the table below. Whatever is not mentioned in an expectation is asserted to be
 * absent, and a row without expectations means a complete and silent restoration.
 */
interface Case {
  /** Besides the committed a.txt, b.txt and app/main.js, the ignored .env and the untracked u.txt. */
  setUp?: string
  /** Commands, and the paths that a tool writes. */
  turn: (string | { write: string })[]
  /**
   * Shell commands that run after the turn is finalized and before it is rolled back, so they
   * count as the user's work.
   */
  later?: string
  /** What the rollback moves away, and what it names and leaves; all else is as before the turn. */
  setAside?: string[]
  /**
   * In the order in which the rollback reports them, whereas `setAside` is compared after sorting.
   */
  leftAlone?: string[]
  /** What stays as the rollback found it, besides what is left alone. */
  stays?: string[]
  /**
   * A piece of text that the warning has to contain. If it is missing and nothing is set aside or
   * left alone either, the warning must be empty.
   */
  warning?: string
}

/**
 * Creates a branch one commit ahead, with a new file and a changed one, and returns to main. The
 * turn can then bring in content that is committed already.
 */
const FEATURE =
  'git checkout -qb feature; echo f > f.txt; echo f >> a.txt; git add f.txt; git commit -qam f; git checkout -q main'
/**
 * Work of the user after the turn: a committed file changed and a new one made. Spread into a row,
 * it checks that both outlast a rollback that has to clean up a conflict or a flood of files.
 */
const LATER = { later: 'echo user >> b.txt; echo user > mine.txt', stays: ['b.txt', 'mine.txt'] }
/**
 * The numbers start at 1001 so that the names have equal length and sort by number, which
 * `numbered` and `lastPhotos` rely on.
 */
const MANY = (folder: string, count: number) =>
  `mkdir -p ${folder}; for i in {1001..${1000 + count}}; do echo $i > ${folder}/$i; done`
const numbered = (folder: string, count: number) => Array.from({ length: count }, (_, i) => `${folder}/${1001 + i}`)
/**
 * Of the 130 photos 1001 to 1130 these are the last 11, from 1120 on. The first 119 come back by
 * themselves; for these the moved file is the only copy left, so it is set aside and the old path
 * is reported as not restored.
 */
const lastPhotos = (folder: string) => Array.from({ length: 11 }, (_, i) => `${folder}/${1120 + i}`)

/**
 * The rows share one pattern. What git or a checkpoint holds is expected back; what neither holds,
 * such as an ignored .env that a command removed, is named in `leftAlone`; and a file holding
 * content that would be lost with the rollback goes to `setAside`. A moved .env shows both at
 * once: .env.bak is the last copy and is kept, while .env stays missing.
 */
const cases: Record<string, Case> = {
  'an ignored file is added by force': { turn: ['git add -f .env'] },
  '.gitignore is emptied, and all is added': { turn: [': > .gitignore; git add -A'] },
  'the list of exclusions is emptied, and all is added': {
    setUp: 'echo own > own.txt; echo own.txt > .git/info/exclude',
    turn: [': > .git/info/exclude; git add -A'],
  },
  'a folder that ignored itself is added': {
    setUp: "mkdir .venv; echo lib > .venv/lib.py; echo '*' > .venv/.gitignore",
    turn: [': > .venv/.gitignore; git add -A'],
    leftAlone: ['.venv/.gitignore'],
  },
  'the user had added a name only': {
    setUp: 'git add -N u.txt',
    turn: ['echo x >> a.txt', 'git add -A'],
    setAside: ['a.txt'],
  },
  'all that git does not have is deleted, and the project’s memory with it': {
    setUp:
      'mkdir -p .zolvar/backup; for f in memory.md backup/{1..30}; do echo > .zolvar/$f; done; echo .zolvar/ >> .gitignore; git commit -qam own',
    turn: ['git clean -qfdx'],
    leftAlone: ['.zolvar/memory.md', '.zolvar/backup', '.env'],
    warning: '无法恢复：.zolvar/memory.md、.zolvar/backup、.env。',
  },
  'an ignored file is moved': { turn: ['mv .env .env.bak'], setAside: ['.env.bak'], leftAlone: ['.env'] },
  'an ignored file is copied and removed': {
    turn: ['cat .env > copy; rm .env'],
    setAside: ['copy'],
    leftAlone: ['.env'],
  },
  'a file from elsewhere is moved in': { setUp: 'echo far > ../far', turn: ['mv ../far .'], setAside: ['far'] },
  'a folder with an ignored file is moved': {
    setUp: 'echo KEY=2 > app/.env',
    turn: ['git mv app server'],
    setAside: ['server/.env'],
    leftAlone: ['app/.env'],
  },
  'a file too large to keep is moved': {
    setUp: 'head -c 4194305 /dev/zero > data',
    turn: ['mv data moved'],
    setAside: ['moved'],
    leftAlone: ['data'],
  },
  'more files are moved than are kept': {
    setUp: MANY('photos', 130),
    turn: ['mv photos images'],
    setAside: lastPhotos('images'),
    leftAlone: lastPhotos('photos'),
  },
  'a branch that is ahead is checked out': { setUp: FEATURE, turn: ['git checkout -q feature'] },
  'a branch that is ahead is merged': {
    setUp: `${FEATURE}; git worktree add -q ../other feature`,
    turn: ['git merge -q feature'],
  },
  'a branch is begun': { turn: ['git checkout -qb mine'], warning: '分支保持现状：mine。' },
  'a merge ends in a conflict': {
    setUp: `${FEATURE}; echo main >> a.txt; git commit -qam main`,
    turn: ['git merge feature || true'],
    setAside: ['a.txt'],
    ...LATER,
  },
  'the stash comes back with a conflict': {
    setUp: 'echo stashed >> a.txt; git stash -q; echo main >> a.txt; git commit -qam main',
    turn: ['git stash pop || true'],
    setAside: ['a.txt'],
    ...LATER,
  },
  'the stash comes back and is dropped': {
    setUp: 'echo stashed >> a.txt; git stash -q',
    turn: ['git stash pop -q'],
    setAside: ['a.txt'],
    warning: 'stash',
  },
  'over 2,000 entries are dirty in the end': { turn: [MANY('app', 2001)], ...LATER, setAside: numbered('app', 2001) },
  'over 5,000 files are new': { turn: [MANY('out', 5001)], leftAlone: ['out/'] },
  'the user goes on in files that git does not have': {
    turn: [{ write: 'u.txt' }, { write: 'new.txt' }, 'echo x > made.txt'],
    later: 'for f in u.txt new.txt made.txt; do echo user >> $f; done',
    setAside: ['made.txt', 'new.txt', 'u.txt'],
  },
  'the user goes on without git': {
    setUp: 'rm -rf .git',
    turn: [{ write: 'u.txt' }, { write: 'new.txt' }, { write: 'a.txt' }],
    later: 'echo user >> u.txt; echo user >> new.txt',
    setAside: ['new.txt', 'u.txt'],
  },
  'an untracked file becomes a link': { turn: ['ln -sf b.txt u.txt'], setAside: ['u.txt'] },
  'a tool writes through a dangling link': { setUp: 'ln -s nowhere link', turn: [{ write: 'link' }] },
  'a tool writes through a tracked link to an ignored file': {
    setUp: 'ln -s .env link; git add link; git commit -qm link',
    turn: ['true', { write: 'link' }],
  },
  'files change that git does not watch': {
    setUp: 'git update-index --assume-unchanged a.txt; git update-index --skip-worktree b.txt; echo own >> a.txt',
    turn: [{ write: 'a.txt' }, 'echo x >> b.txt'],
    leftAlone: ['b.txt'],
  },
  'files are written that a sparse checkout has left out': {
    setUp: "git sparse-checkout set --no-cone '/*' '!/app/' '!/[ab].txt'",
    // One byte longer, as if it had had other line ends.
    turn: [
      { write: 'a.txt' },
      'mkdir -p app; echo app/main.js. > app/main.js',
      { write: 'b.txt' },
      'git add -A --sparse',
    ],
    setAside: ['app/main.js'],
  },
  'a submodule changes': {
    setUp: `git init -q ../lib; (cd ../lib; echo 1 > f; git add f; git commit -qm lib)
      git -c protocol.file.allow=always submodule add -q ../lib sub; git commit -qm sub`,
    turn: ['echo x >> sub/f; git -C sub commit -qam x; git add sub'],
    leftAlone: ['sub'],
  },
  'git would write other line ends': {
    setUp: 'git config core.autocrlf true',
    turn: [{ write: 'a.txt' }, 'echo x >> b.txt; rm app/main.js; git add -u'],
    setAside: ['b.txt'],
  },
  'git keeps other line ends': {
    setUp:
      "echo '* text=auto' > .gitattributes; printf 'a\\r\\n' > a.txt; git add a.txt .gitattributes; git commit -qm dos",
    turn: ['echo x > a.txt'],
    setAside: ['a.txt'],
  },
  'tracked files are private': {
    setUp: 'chmod 600 a.txt b.txt app/*',
    turn: [{ write: 'a.txt' }, 'echo x >> b.txt; rm app/*'],
    setAside: ['b.txt'],
  },
  'git does not watch permissions': {
    setUp: 'git config core.filemode false; chmod 755 a.txt b.txt',
    turn: ['echo x >> a.txt; rm b.txt'],
    setAside: ['a.txt'],
  },
  'repositories are made in subfolders': {
    turn: ['git clone -q . clone; git init -q fresh'],
    setAside: ['clone', 'fresh'],
  },
  'an untracked text with a NUL byte is not the turn’s': {
    setUp: "printf 'a\\0b' > nul.txt",
    turn: ['true'],
    later: 'echo user >> nul.txt',
    stays: ['nul.txt'],
  },
}

const onlyWhere = (files: Record<string, string>, isWanted: (path: string) => boolean) =>
  Object.fromEntries(Object.entries(files).filter(([path]) => isWanted(path)))
/**
 * Both sides get a closing slash, so only whole parts of a path match: app covers app/main.js but
 * not apple.txt, and a.txt covers itself. A name that ends in a slash already, like out/, does not
 * get a second one.
 */
const isIn = (names: string[]) => (path: string) =>
  names.some((name) => `${path}/`.startsWith(name.replace(/\/?$/, '/')))

describe.each(repositories)('nothing is lost in %s', (place) => {
  // `test.for` hands over the row as one array, hence the destructuring. What is left in
  // `expected` are the assertions, all of them optional.
  test.for(Object.entries(cases))('%s', async ([, { setUp = '', turn, later = '', ...expected }]) => {
    const { setAside = [], leftAlone = [], stays = [], warning } = expected
    const { root, start, look } = openWorkspace(place)
    // The common start of all rows: three committed files, an ignored one and an untracked one.
    // The commands of the row's own `setUp` follow in the same script and so find these in place.
    runScript(
      root,
      `mkdir app; for f in a.txt b.txt app/main.js; do echo $f > $f; done; echo .env > .gitignore
       git add -A; git commit -qm start; echo KEY=1 > .env; echo u > u.txt\n${setUp}`,
    )
    // Beyond the files, the rollback has to leave git's own state alone: the index, deletions, the
    // current branch, both branch tips and an unfinished merge. The first command covers the row
    // that deletes .git, for which there is nothing to compare.
    const lookAtGit = () =>
      runScript(
        root,
        '[ -e .git ] || exit 0; git ls-files -s; git ls-files -d; git symbolic-ref HEAD; git branch -v --list main feature; ls .git/MERGE_HEAD || true',
      )
    const [before, gitBefore] = [look(), lookAtGit()]

    const { begin, write, checkpoint, call, rollback } = start()
    await begin()
    for (const step of turn) {
      // Each step gets a checkpoint of its own. A command needs the full one since nobody knows
      // which files it will touch, whereas the path of a tool's write is known.
      await checkpoint({ fullSnapshot: typeof step === 'string' })
      if (typeof step === 'string') runScript(root, step)
      else await write(step.write, 'by a tool\n')
    }
    await call('undo.turn_finalize')
    runScript(root, later)
    // Taken after the user's work and directly before the rollback. From here come the expected
    // contents of whatever is set aside, left alone or meant to stay.
    const found = look()

    const result = await rollback()
    expect(result).toMatchObject({ ok: true, errors: [], leftAlone })
    expect(result.setAside.toSorted()).toEqual(setAside)
    // Long lists are not spelled out in the warning. For the 2,001 files in app it has to give the
    // number instead of the names.
    const named = setAside.length > 20 ? [`等 ${setAside.length} 个`] : setAside
    for (const text of [...named, ...leftAlone, warning ?? '']) expect(result.warning).toContain(text)
    if (!setAside.length && !leftAlone.length && !warning) expect(result.warning).toBe('')
    expect(lookAside(result)).toEqual(onlyWhere(found, isIn(setAside)))
    const isKept = isIn([...leftAlone, ...stays])
    // Puts the expected folder together from two looks: kept paths as the rollback found them, all
    // others as before the turn. A file that is in neither part fails the comparison, so leftovers
    // are noticed as well.
    expect(look()).toEqual({ ...onlyWhere(before, (path) => !isKept(path)), ...onlyWhere(found, isKept) })
    expect(lookAtGit()).toBe(gitBefore)
  })
})

test.each(places)(
  'after a crash only what the tools wrote is taken back, and what is set aside outlives the session: %s',
  async (place) => {
    const { root, put, get, commit, start } = openWorkspace(place)
    writeFiles(root, { 'a.txt': 'start\n', 'b.txt': 'start\n' })
    if (repositories.includes(place)) commit()
    const first = start()
    await first.begin()
    await first.write('a.txt', 'by a tool')
    await first.checkpoint({ fullSnapshot: true })
    // The records reach the disk but the turn is not finalized, which is how a crash leaves it.
    // The gateway that starts next can not tell which later changes came from commands.
    await first.gateway.turnUndo.flush()
    for (const name of ['a.txt', 'b.txt', 'mine.txt']) put(name, 'by the user')

    const { gateway, call, rollback } = start()
    await call('undo.turn_finalize')
    const result = await rollback()
    // In a repository the changes to b.txt and mine.txt are seen, and they are named and left. In
    // a plain folder only the tool's own file is known, so there is nothing to name.
    expect(result).toMatchObject({ ok: true, leftAlone: repositories.includes(place) ? ['b.txt', 'mine.txt'] : [] })
    expect(['a.txt', 'b.txt', 'mine.txt'].map(get)).toEqual(['start\n', 'by the user', 'by the user'])
    expect(lookAside(result)).toEqual({ 'a.txt': '644 by the user' })
    // Clearing the session drops its records, but the user's version of a.txt in there may be the
    // only one. It has to be readable before and after.
    await call('undo.session_clear')
    await gateway.turnUndo.flush()
    expect(lookAside(result)).toEqual({ 'a.txt': '644 by the user' })
  },
)

test.each(places)(
  'who has renamed a folder since is told that its files are still as the turn left them: %s',
  async (place) => {
    const { root, get, commit, start } = openWorkspace(place)
    writeFiles(root, { '9b/plan.txt': 'start\n' })
    if (repositories.includes(place)) commit()
    const { begin, write, call, rollback } = start()
    await begin()
    await write('9b/plan.txt', 'by a tool')
    await call('undo.turn_finalize')
    // The renaming happens after the turn, so the rollback finds nothing at the recorded path. It
    // writes the old text there anew and does not touch the file in 10b, which still has the
    // turn's text; the user would otherwise wonder about two versions, so the warning mentions it.
    renameSync(join(root, '9b'), join(root, '10b'))
    const result = await rollback()
    expect(result).toMatchObject({ ok: true, restored: 1, leftAlone: [] })
    expect(result.warning).toContain('移走的那份没有改动：9b/plan.txt')
    expect(['9b/plan.txt', '10b/plan.txt'].map(get)).toEqual(['start\n', 'by a tool'])
  },
)

test('what a turn has had noted for all conversations goes with it, but not what another one has noted since', async () => {
  const { begin, write, call } = openWorkspace('a folder').start()
  const notes = zolvarMdPath()
  writeFiles(dirname(notes), { 'zolvar.md': 'old\n' })
  // The second turn begins with old again, since the first was taken back. In the first row
  // nothing is appended, so the file is still as the turn left it and can be reset. In the second,
  // resetting would delete the line of another conversation, so the file is left alone and named.
  for (const [turnId, since, left] of [
    ['alone', '', 'old\n'],
    ['with another', 'of another\n', 'old\nof this turn\nof another\n'],
  ] as const) {
    await begin(turnId)
    await write(notes, 'old\nof this turn\n', { undoTurnId: turnId })
    await call('undo.turn_finalize', { turnId })
    appendFileSync(notes, since)
    expect(await call('undo.rollback', { turnId })).toMatchObject({ ok: true, leftAlone: since ? [notes] : [] })
    expect(readFileSync(notes, 'utf8')).toBe(left)
  }
})

test('what the user writes while a turn waits is not taken for the work of its commands', async () => {
  const { root, put, commit, start } = openWorkspace('a repository')
  commit()
  const { gateway, begin, call, rollback } = start()
  gateway.setPermissions({ shellExec: true })
  await begin()
  await call('host.exec', { command: 'echo x > made.txt' })
  put('mine.txt', 'by the user')
  const inAMinute = new Date(Date.now() + 60_000)
  // A file that is saved right after the command has almost the same time as the command's own
  // files. Moving it a minute ahead puts it clearly behind the end of the command, so the test
  // does not depend on how fast it runs.
  utimesSync(join(root, 'mine.txt'), inAMinute, inAMinute)
  await call('undo.turn_finalize')
  expect(await rollback()).toMatchObject({ ok: true, restored: 1, setAside: ['made.txt'], leftAlone: ['mine.txt'] })
})

test.each(repositories)('a command that takes long is still at work in the background: %s', async (place) => {
  const { root, put, get, commit, start } = openWorkspace(place)
  commit('kept.txt')
  const { gateway, begin, call, rollback } = start()
  gateway.setPermissions({ shellExec: true })
  await begin()
  // The command waits for a file beside the workspace and reports its end in the same way. So the
  // test decides when the changes happen, which is long after the call has returned with
  // `stillRunning`.
  const command = 'until [ -e ../go ]; do sleep 0.1; done; echo new > kept.txt; echo x > made.txt; echo > ../done'
  expect(await call('host.exec', { command, waitMs: 1 })).toMatchObject({ stillRunning: true })
  await sleep(1500) // more than the clock of a host may be off
  put('../go', '')
  await waitUntil(() => existsSync(join(root, '../done')))
  await call('undo.turn_finalize')
  expect(await rollback()).toMatchObject({ ok: true, leftAlone: [] })
  expect([get('kept.txt'), existsSync(join(root, 'made.txt'))]).toEqual(['start\n', false])
})

// Both commands end with a commit in the background. In the first it stands in the command itself,
// so it is taken back with the file. In the second it hides in a script, and it can not be told
// from a commit of the user; it stays, and the text new stays with it.
test.for([
  { command: 'sleep 2; echo new > kept.txt; git commit -qam turn', isTurns: true },
  { command: 'git status; sleep 2; echo new > kept.txt; sh save.sh', isTurns: false },
])('a commit in the background is the turn’s own where the command ends with it: $command', async (one) => {
  const { git, put, get, commit, start } = openWorkspace('a repository')
  git('config', 'user.name', 't')
  git('config', 'user.email', 't@localhost')
  put('save.sh', 'git commit -qam other')
  commit('kept.txt')
  const { gateway, call, rollback } = start()
  gateway.setPermissions({ shellExec: true })
  const head = () => git('rev-parse', 'HEAD')
  const before = head()
  expect(await call('undo.turn_begin'), 'also in the default folder').toMatchObject({ strategy: 'git' })
  expect(await call('host.exec', { command: one.command, waitMs: 1 })).toMatchObject({ stillRunning: true })
  // The call has returned long before, so the moved HEAD is the only sign that the commit is made.
  // Finalizing earlier would test another case.
  await waitUntil(() => head() !== before)
  await call('undo.turn_finalize')
  expect(await rollback()).toMatchObject({ ok: true })
  expect([head() === before, get('kept.txt')]).toEqual([one.isTurns, one.isTurns ? 'start\n' : 'new\n'])
})

test('a command is told of although its checkpoint has failed', async () => {
  const { root, start } = openWorkspace('a folder')
  const { begin, checkpoint, write, call, rollback } = start()
  await begin()
  await write('x', 'new')
  // The file that the tool wrote is now a folder, so the checkpoint can not read it and fails. The
  // turn goes on without it, and the user must still hear that a command may have left changes.
  runScript(root, 'rm x; mkdir x')
  await expect(checkpoint({ fullSnapshot: true })).rejects.toMatchObject({ code: 'UNDO_SNAPSHOT_UNAVAILABLE' })
  await call('undo.turn_finalize')
  expect(await rollback()).toMatchObject({ ok: true, warning: SHELL_UNCOVERED_WARNING })
})

test('without git the user learns that the changes of shell commands stay', async () => {
  const { root, put, get, start } = openWorkspace('a folder')
  put('a.txt', 'start')
  put('run.sh', 'start')
  chmodSync(join(root, 'run.sh'), 0o755)
  const { begin, checkpoint, write, call, rollback } = start()
  await begin()
  await checkpoint({ fullSnapshot: true })
  put('b.txt', 'by a command')
  await write('a.txt', 'by a tool')
  await write('run.sh', 'by a tool')
  // The file is gone and with it its permissions, so 755 can only come from what was recorded
  // before the tool's write. The file b.txt stays, because no tool wrote it and there is no git to
  // compare with.
  rmSync(join(root, 'run.sh'))
  await call('undo.turn_finalize')
  expect(await rollback()).toMatchObject({ ok: true, restored: 2, warning: SHELL_UNCOVERED_WARNING })
  expect([get('a.txt'), get('b.txt'), get('run.sh')]).toEqual(['start', 'by a command', 'start'])
  expect(statSync(join(root, 'run.sh')).mode & 0o777).toBe(0o755)
})

test.each(['a folder', 'a folder on a host'] as const)(
  'nor is he warned of a command that changed nothing: %s',
  async (place) => {
    const { root, put, start } = openWorkspace(place)
    put('deep/a.txt', 'start')
    put('deep/b.txt', 'start')
    // The commands run one after the other in the same folder, and without git none of their
    // changes is undone, so each row builds on the one before. They cover a new file, a grown one,
    // a renamed one and a deleted one; only ls leaves everything as it was and must not cause a
    // warning.
    const changes = {
      ls: '',
      'echo > deep/new.txt': SHELL_UNCOVERED_WARNING,
      'echo >> deep/a.txt': SHELL_UNCOVERED_WARNING,
      'mv deep/a.txt deep/c.txt': SHELL_UNCOVERED_WARNING,
      'rm deep/b.txt': SHELL_UNCOVERED_WARNING,
    }
    for (const [command, warning] of Object.entries(changes)) {
      await sleep(20) // the times of files lag behind the clock
      const { begin, checkpoint, call, rollback } = start()
      await begin()
      await checkpoint({ fullSnapshot: true })
      runScript(root, command)
      await call('undo.turn_finalize')
      expect(await rollback(), command).toMatchObject({ ok: true, warning })
    }
  },
)

test.each(['a folder', 'a repository'] as const)(
  'what a command was to write outside the workspace is told of, and nothing else: %s',
  async (place) => {
    const { dir, put, start } = openWorkspace(place)
    writeFiles(dir, { 'photos/1.jpg': '', 'photos/2.jpg': '', 'tmp/log': '' })
    put('a.txt', 'start')
    vi.stubEnv('TMPDIR', join(dir, 'tmp')) // the sandbox leaves it open
    // Moving files outside is told, whether the sandbox was open or the user agreed to it. Writing
    // into the temporary folder is not worth a word, and a command that was declined has not run
    // at all.
    const turns = [
      { mode: 'workspace-write', command: 'mv ../photos/1.jpg ../photos/day.jpg', isTold: true },
      { mode: 'danger-full-access', command: 'mv ../photos/2.jpg ../photos/night.jpg', isTold: true },
      { mode: 'danger-full-access', command: 'ls ..; cat a.txt > ../tmp/log', isTold: false },
      { mode: 'workspace-write', command: 'echo > ../photos/declined', isTold: false },
    ] as const
    for (const { mode, command, isTold } of turns) {
      // The declined row is the one without a user to agree, so its call fails; the catch below
      // swallows that and the turn goes on to its end.
      const first = start({ isUserThere: !command.includes('declined') })
      first.gateway.setPermissions({ shellExec: true, sandboxMode: mode })
      await first.begin()
      await first.call('host.exec', { command }).catch(() => {}) // declined
      await first.call('undo.turn_finalize')
      await first.gateway.turnUndo.flush()
      expect(await start().rollback(), command).toMatchObject({ ok: true, warning: isTold ? OUTSIDE_WARNING : '' })
    }
  },
)

const batchCases = places.flatMap((place) => [
  { place, announced: true },
  { place, announced: false },
])
test.each(batchCases)('a turn goes back to the start of any of its tool batches: %o', async ({ place, announced }) => {
  const { root, put, get, start } = openWorkspace(place)
  put('a.txt', 'a0')
  put('b.txt', 'b0')
  put('mine.txt', 'begun')
  const { gateway, begin, checkpoint, write, call } = start()
  await begin()
  const checkpoints: string[] = []
  /** The window asks for the checkpoint when it hears of the batch, and nobody waits for that. */
  async function batch(changes: Record<string, string>) {
    // The paths are passed along so that the checkpoint can keep the files which this batch is
    // about to write. The round counts from 1, while the array of checkpoints counts from 0.
    const ask = () => checkpoint({ round: checkpoints.length + 1, touchPaths: Object.keys(changes) })
    const writeAll = async () => {
      for (const [name, data] of Object.entries(changes)) await write(name, data)
    }
    // Two ways for the checkpoint to come too late. Once the gateway hears of the batch directly
    // and the checkpoint is asked for after all writes; once both are sent together and race. In
    // either case the checkpoint must show the state before the batch.
    if (announced) {
      gateway.turnUndo.beginToolBatch({ sessionId: 's', turnId: 't' })
      await writeAll()
      checkpoints.push(await ask())
    } else {
      const [id] = await Promise.all([ask(), writeAll()])
      checkpoints.push(id)
    }
  }
  await batch({ 'a.txt': 'a1', 'new.txt': 'n1', 'early.txt': 'by a tool' })
  await batch({ 'a.txt': 'a2', 'b.txt': 'b2' })
  await batch({ 'b.txt': 'b3' })
  await batch({ 'a.txt': 'a4', 'new.txt': 'n4' })
  // The steps that are taken back have nothing to do with these.
  for (const name of ['mine.txt', 'early.txt']) put(name, 'by the user')

  const now = () => [get('a.txt'), get('b.txt'), existsSync(join(root, 'new.txt')) ? get('new.txt') : null]
  // The checkpoint with index i holds the state before batch i. Before the fourth batch, index 3,
  // a is a2, b is b3 and the new file n1; before the first, a0, b0 and no file. The last row goes
  // from the start forward to index 3 again, so going back must not discard later checkpoints.
  for (const [index, expected] of [
    [3, ['a2', 'b3', 'n1']],
    [2, ['a2', 'b2', 'n1']],
    [1, ['a1', 'b0', 'n1']],
    [0, ['a0', 'b0', null]],
    [3, ['a2', 'b3', 'n1']],
  ] as const) {
    if (!index) expect(['mine.txt', 'early.txt'].map(get)).toEqual(['by the user', 'by the user'])
    const result = await call<Rollback>('undo.rollback_batch', { batchId: checkpoints[index] })
    // Only the first batch wrote early.txt, so only going back to index 0 concerns it, and the
    // user's text in it is then set aside. The check before the call makes sure that the earlier
    // rounds did not touch it.
    expect(result).toMatchObject({ ok: true, committed: false, setAside: index ? [] : ['early.txt'] })
    expect(now()).toEqual(expected)
  }
  expect(get('mine.txt')).toBe('by the user')
  await expect(call('undo.rollback_batch', { batchId: 'b99' })).rejects.toMatchObject({ code: 'UNDO_FAILED' })
})

test.each(repositories)('only what the user has deleted passes for deleted: %s', async (place) => {
  const { root, git, commit, start } = openWorkspace(place)
  commit('deleted.txt', 'left-out.txt')
  // Both files are missing from the disk but for different reasons: one because the sparse
  // checkout excludes it, the other because the user deletes it. Git lists only the second as
  // deleted, and this has to be so again after each way back.
  git('sparse-checkout', 'set', '--no-cone', '/*', '!/left-out.txt')
  rmSync(join(root, 'deleted.txt'))
  const { begin, write, checkpoint, call, rollback } = start()
  await begin()
  const batchId = await checkpoint()
  for (const goBack of [
    () => call('undo.rollback_batch', { batchId }),
    () => call('undo.turn_finalize').then(rollback),
  ]) {
    for (const name of ['deleted.txt', 'left-out.txt']) await write(name, 'by a tool')
    // Has git write its index while both files exist on disk. Going back then has to cope with
    // what git has noted about left-out.txt in the meantime.
    git('update-index', '--force-write-index')
    await goBack()
    expect(git('ls-files', '--deleted')).toBe('deleted.txt\n')
  }
})

test.each(places)('a file of somebody else gets its text back, and what was in it is set aside: %s', async (place) => {
  const { root, put, commit, start, look } = openWorkspace(place)
  const isRepository = repositories.includes(place)
  if (isRepository) commit('command.txt')
  put('tool.txt', 'start\n')
  const names = ['tool.txt', ...(isRepository ? ['command.txt'] : [])]
  const ownerOf = (name: string) => statSync(join(root, name)).uid
  // Takes effect only as root; otherwise the owners compared at the end are the same anyway. A
  // file that is replaced by a new one would belong to whoever runs the gateway.
  if (process.getuid?.() === 0) for (const name of names) chownSync(join(root, name), 1234, 1234)
  const [before, owners] = [look(), names.map(ownerOf)]
  const { begin, write, checkpoint, call, rollback } = start()
  await begin()
  await write('tool.txt', 'by a tool')
  await checkpoint({ fullSnapshot: true })
  // The appended text lands in the same files after the turn wrote them, so tool.txt holds both
  // texts in a row, as the last assertion shows. Without git the second file is left out, since a
  // command's change can not be found there.
  for (const name of names) appendFileSync(join(root, name), 'by the user')
  await call('undo.turn_finalize')
  const result = await rollback()
  expect(result).toMatchObject({ ok: true, errors: [] })
  expect(look()).toEqual(before)
  expect(names.map(ownerOf)).toEqual(owners)
  expect(lookAside(result)).toMatchObject({ 'tool.txt': '644 by a toolby the user' })
})

test.each(['a folder', 'a folder on a host'] as const)(
  'a file that has become a folder since comes back, though a tool has written in both: %s',
  async (place) => {
    const { root, put, start, look } = openWorkspace(place)
    put('notes', 'by the user\n')
    const before = look()
    const { begin, write, call, rollback } = start()
    await begin()
    await write('notes', 'by a tool')
    // The user's text between two writes of the tool exists nowhere else once the tool has written
    // again. The same happens inside the folder further down, and both texts must turn up in what
    // is set aside.
    put('notes', 'by the user again\n')
    await write('notes', 'by a tool')
    rmSync(join(root, 'notes'))
    put('notes/inside', 'in the folder\n')
    await write('notes/inside', 'by a tool')
    put('notes/inside', 'in it again\n')
    await write('notes/inside', 'by a tool')
    await call('undo.turn_finalize')
    const { places, ...result } = await rollback()
    expect(result).toMatchObject({ ok: true, errors: [] })
    expect(look()).toEqual(before)
    // Several folders can hold things set aside here, because notes was a file at one time and a
    // folder at another. The test only asks that both texts are in one of them.
    const kept = places.map(({ folder }) => JSON.stringify(lookAtFolder(folder))).join('')
    for (const text of ['by the user again', 'in it again']) expect(kept).toContain(text)
  },
)

test('a file that was written under two names gets back its oldest content', async () => {
  const { root, put, get, start } = openWorkspace('a folder')
  put('file.txt', 'as the turn found it')
  symlinkSync('file.txt', join(root, 'link.txt'))
  linkSync(join(root, 'file.txt'), join(root, 'other.txt'))
  const { begin, write, call, rollback } = start()
  await begin()
  // One file under three names, by a symbolic and by a hard link. The first write sees the
  // original; each later one finds the text of the write before under a name that looks new.
  // Restoring name by name could end with such an intermediate text, so the oldest must win.
  for (const name of ['link.txt', 'file.txt', 'other.txt']) await write(name, `by the name of ${name}`)
  await call('undo.turn_finalize')
  expect(await rollback()).toMatchObject({ ok: true, errors: [] })
  expect(get('file.txt')).toBe('as the turn found it')
})

test('a checkpoint that can not be complete is none, and a file too large to keep is never deleted', async () => {
  const { root, put, start } = openWorkspace('a folder')
  const { begin, checkpoint, write, call } = start()
  await begin()
  await write('log.txt', 'new')
  // The file did not exist before the turn, so going back would normally delete it. The checkpoint
  // finds content it can not keep, one byte above 4 MiB, and then leaving the file is the only
  // choice that loses nothing.
  put('log.txt', Buffer.alloc(4 * 1024 * 1024 + 1))
  const batchId = await checkpoint()
  expect(await call('undo.rollback_batch', { batchId })).toMatchObject({
    files: [],
    warning: '这些文件没有可用的改前内容，保持现状：log.txt。',
  })
  expect(existsSync(join(root, 'log.txt'))).toBe(true)
  rmSync(join(root, 'log.txt'))
  // A folder in place of the file is another matter than a large file: the checkpoint can not say
  // what was there, so it is refused as a whole and gives no id to go back to.
  mkdirSync(join(root, 'log.txt'))
  await expect(checkpoint()).rejects.toMatchObject({
    code: 'UNDO_SNAPSHOT_UNAVAILABLE',
    message: `检查点快照读取失败，已放弃本批快照（${join(root, 'log.txt')}）：不是普通文件`,
  })
})

test('what the user saves while a command is at work stays when the turn is taken back', async () => {
  const { root, commit, put, get, start } = openWorkspace('a repository')
  commit('a.txt', 'b.txt')
  const { gateway, begin, call, rollback } = start()
  await begin()
  // The callback is what happens while the command runs. One change is made on disk as the command
  // would do it, the other comes through the gateway marked as the user's, and by this mark b.txt
  // is kept although both fall into the same time.
  await gateway.runAsCommandOfTurn('s', async () => {
    put('a.txt', 'by the command')
    const save = { sessionId: 's', filePath: join(root, 'b.txt'), data: 'by the user' }
    await gateway.invokeRpc('fs.write_file', save, { byUser: true })
  })
  await call('undo.turn_finalize')
  expect(await rollback()).toMatchObject({ ok: true })
  expect([get('a.txt'), get('b.txt')]).toEqual(['start\n', 'by the user'])
})

test.each(repositories)('what the user commits while a command uses git stays committed: %s', async (place) => {
  const { git, commit, put, get, start } = openWorkspace(place)
  for (const key of ['user.name', 'user.email']) git('config', key, 'ann@localhost')
  commit('a.txt', 'b.txt')
  put('a.txt', 'by the user')
  // Staged before the turn begins, so the user's commit holds exactly a.txt. The file b.txt
  // changes at the same time but is not staged, and it must go back without the commit being
  // undone.
  git('add', 'a.txt')
  const { gateway, begin, call, rollback } = start()
  await begin()
  await gateway.runAsCommandOfTurn('s', async () => {
    put('b.txt', 'by the command')
    expect(await call('scm.commit', { message: 'of the user' })).toMatchObject({ ok: true })
  })
  await call('undo.turn_finalize')
  expect(await rollback()).toMatchObject({ ok: true })
  expect([git('log', '-1', '--format=%s'), get('a.txt'), get('b.txt')]).toEqual([
    'of the user\n',
    'by the user',
    'start\n',
  ])
})

test.each(['a folder of the project', 'a link to it'])(
  'what another conversation does beside a command stays, where that works in %s',
  async (other) => {
    const { dir, root, git, commit, get, start } = openWorkspace('a repository')
    for (const key of ['user.name', 'user.email']) git('config', key, 'ann@localhost')
    commit('sub/a.txt', 'sub/b.txt')
    symlinkSync(root, join(dir, 'link'))
    // The second conversation names the same files differently, once from a subfolder and once
    // through a link. The gateway has to see that these are paths in the project of the first one,
    // or it would take the changes for the command's.
    const workspaceRoot = other === 'a link to it' ? join(dir, 'link') : join(root, 'sub')
    const sub = other === 'a link to it' ? join(workspaceRoot, 'sub') : workspaceRoot
    const { gateway, begin, call, rollback } = start()
    gateway.setSessionWorkspaceContext('s2', workspaceRoot)
    // The turn has the same id as that of the first conversation, so only the session tells them
    // apart.
    const ids = { sessionId: 's2', undoSessionId: 's2', undoTurnId: 't' }
    await begin()
    await gateway.runAsCommandOfTurn('s', async () => {
      await call('undo.turn_begin', { ...ids, workspaceRoot, runWorkspaceRoot: workspaceRoot })
      await call('fs.read_file', { filePath: join(sub, 'a.txt'), ...ids })
      for (const name of ['a.txt', 'new.txt'])
        await call('fs.write_file', { filePath: join(sub, name), data: 'by another\n', ...ids })
      await call('undo.turn_finalize', ids)
      // This change goes straight to disk and is then committed through the gateway. What protects
      // it is thus the commit made for the other conversation and not a recorded write.
      writeFileSync(join(sub, 'b.txt'), 'of the user\n')
      git('add', 'sub/b.txt')
      expect(await call('scm.commit', { ...ids, message: 'of the user' })).toMatchObject({ ok: true })
    })
    await call('undo.turn_finalize')
    expect(await rollback()).toMatchObject({ ok: true })
    expect([get('sub/a.txt'), get('sub/new.txt')]).toEqual(['by another\n', 'by another\n'])
    expect([git('log', '-1', '--format=%s'), get('sub/b.txt')]).toEqual(['of the user\n', 'of the user\n'])
  },
)

test('a commit beside a command that has nothing to do with git is not the command’s', async () => {
  const { dir, root, git, commit, put, get, start } = openWorkspace('a repository')
  commit('a.txt', 'b.txt', 'gone.txt')
  runScript(root, `${MANY('photos', 130)}; git add photos`)
  const { begin, call, rollback } = start()
  await begin()
  // The command signals that its changes are made and then waits, so the user's commit surely
  // happens while it runs. It deletes 130 staged photos, which have never been committed.
  const command = 'echo built > b.txt; rm -r photos; touch ../begun; until [ -e ../go-on ]; do sleep 0.05; done'
  const running = call('host.exec', { command })
  await waitUntil(() => existsSync(join(dir, 'begun')))
  put('a.txt', 'by the user')
  put('new.txt', 'by the user')
  git('add', 'a.txt', 'new.txt')
  git('rm', '-q', 'gone.txt')
  // With paths given, git commits just those files, so the photos stay staged. The commit must not
  // pass for the command's because it falls into its time.
  git('commit', '-qm', 'of the user', 'a.txt', 'new.txt', 'gone.txt')
  writeFileSync(join(dir, 'go-on'), '')
  await running
  await call('undo.turn_finalize')
  await rollback()
  expect([git('log', '-1', '--format=%s'), get('a.txt'), get('b.txt')]).toEqual([
    'of the user\n',
    'by the user',
    'start\n',
  ])
  // A blank in the second column means that the file on disk equals the staged one, so the photos
  // are back in both places. The message names the danger: an index left at an older state would
  // make the next commit undo the user's.
  const photos = numbered('photos', 130).map((path) => `A  ${path}\n`)
  expect(git('status', '--porcelain'), 'the next commit takes nothing of that back').toBe(photos.join(''))
})

test('the user takes back what he once allowed elsewhere, without allowing it again', async () => {
  const { dir, start } = openWorkspace('a folder')
  const { gateway, begin, call, rollback } = start()
  const elsewhere = join(dir, 'elsewhere.txt')
  gateway.setPermissions({ sandboxMode: 'danger-full-access' })
  await begin()
  await call('fs.write_file', { filePath: elsewhere, data: 'new', undoSessionId: 's', undoTurnId: 't' })
  await call('undo.turn_finalize')
  // The permission that the turn was written under is withdrawn before it is undone. A rollback
  // for the agent then fails with an error for that path, while the same request marked as the
  // user's goes through and removes the file that the turn had made.
  gateway.setPermissions({ sandboxMode: 'read-only' })
  expect(await rollback()).toMatchObject({ ok: false, errors: [{ path: elsewhere }] })
  const byUser = gateway.invokeRpc('undo.rollback', { sessionId: 's', turnId: 't' }, { byUser: true })
  expect(await byUser).toMatchObject({ ok: true, restored: 1 })
  expect(existsSync(elsewhere)).toBe(false)
})

test.each(places)(
  'what a turn has written does not come back with a later one of another conversation: %s',
  async (place) => {
    const { put, commit, start, get, look } = openWorkspace(place)
    if (repositories.includes(place)) commit('a.txt')
    else put('a.txt', 'start\n')
    const before = look()
    const { gateway, call, write } = start()
    const workspaceRoot = gateway.getSessionWorkspacePath('s')
    // Three conversations extend the same file in turn, so each has recorded the text of the one
    // before as its old state: s2 has one, s3 has one and two.
    for (const [sessionId, text] of Object.entries({ s: 'one\n', s2: 'one\ntwo\n', s3: 'one\ntwo\nthree\n' })) {
      gateway.setSessionWorkspaceContext(sessionId, workspaceRoot)
      const ids = { sessionId, undoSessionId: sessionId }
      await call('undo.turn_begin', { ...ids, workspaceRoot, runWorkspaceRoot: workspaceRoot })
      await write('a.txt', text, ids)
      if (sessionId !== 's2') await write(`${sessionId}.txt`, text, ids)
      await call('undo.turn_finalize', ids)
    }
    expect(get('a.txt')).toBe('one\ntwo\nthree\n')
    // The oldest is undone first. When s3 is undone as the last, its recorded old state contains
    // lines of turns that are already taken back, and writing it as it is would bring them to life
    // again. The folder has to end as it began.
    for (const sessionId of ['s', 's2', 's3'])
      expect(await call('undo.rollback', { sessionId })).toMatchObject({ ok: true, errors: [] })
    expect(look()).toEqual(before)

    // A later turn of the same conversation has put the first text back by itself.
    for (const [turnId, text] of Object.entries({ t4: 'four\n', t5: 'start\n' })) {
      await call('undo.turn_begin', { turnId, workspaceRoot, runWorkspaceRoot: workspaceRoot })
      await write('a.txt', text, { undoTurnId: turnId })
      await call('undo.turn_finalize', { turnId })
    }
    for (const turnId of ['t5', 't4']) await call('undo.rollback', { turnId })
    expect(look()).toEqual(before)
  },
)

test.each(places)(
  'a turn whose folder has been moved is taken back once that is in its place again: %s',
  async (place) => {
    const { dir, root, commit, put, start, look } = openWorkspace(place)
    if (repositories.includes(place)) commit('a.txt')
    else put('a.txt', 'start')
    const before = look()
    const { begin, write, call, rollback } = start()
    await begin()
    await write('a.txt', 'changed')
    await call('undo.turn_finalize')
    const changed = look()
    // The workspace is missing as a whole, which must not be taken for files that were deleted one
    // by one. The refusal creates nothing at the old path and leaves the turn usable, so the
    // rollback succeeds once the folder is back.
    renameSync(root, join(dir, 'moved'))
    await expect(rollback()).rejects.toMatchObject({ code: 'WORKSPACE_MISSING' })
    expect(existsSync(root)).toBe(false)
    renameSync(join(dir, 'moved'), root)
    expect(look()).toEqual(changed)
    expect(await rollback()).toMatchObject({ ok: true, restored: 1 })
    expect(look()).toEqual(before)
  },
)

test.each([
  ['breaks', Infinity],
  ['is slow for a while', 2],
])('where a host has put files as its line %s is told at once, and when the turn is taken back', async (_, count) => {
  const { put, start } = openWorkspace('a folder on a host')
  const { gateway, begin, write, call, rollback } = start()
  await begin()
  await write('a.txt', 'by the turn')
  await call('undo.turn_finalize')
  put('a.txt', 'by the user')

  const home = tempDir()
  const { session } = shellHost({ home })
  const status = () => ({ connected: true, host: 'box', port: 22, username: 'ann' })
  const asideFolder = join(home, '.zolvar/undo-sessions/s.aside')
  let unheard = count
  // The command is carried out first and only its answer is lost, so the host has done work that
  // the gateway can not be sure of. This begins as soon as the folder for things set aside exists;
  // with 2 the third answer gets through again, with Infinity none does.
  async function exec(...call: Parameters<typeof session.exec>) {
    const answer = await session.exec(...call)
    if (existsSync(asideFolder) && unheard-- > 0) throw new Error('the line is broken')
    return answer
  }
  gateway.setSshManager({ ...session, exec, status, disconnect: async () => {} } as unknown as GatewaySsh)
  const told = { warning: expect.stringContaining(asideFolder), setAside: [] }
  // The first rollback fails in both rows, but its warning already names the folder on the host
  // where the user's file may lie. Nothing is listed in `setAside`, since the move was not
  // confirmed.
  expect(await rollback()).toMatchObject({ ok: false, ...told })
  unheard = 0
  expect(await rollback()).toMatchObject({ ok: true, ...told })
  // The folder between has a name that the test does not know, hence the pattern. The text is read
  // from disk, because the message alone would not prove that the file survived.
  expect(readFileSync(globSync(`${asideFolder}/*/files/a.txt`)[0]!, 'utf8')).toBe('by the user')
})

test('a path that can not be restored is named, and the rollback can be repeated', async () => {
  const { dir, root, put, get, start } = openWorkspace('a folder')
  for (const name of ['a.txt', 'b.txt', 'sub/c.txt']) put(name, 'start')
  const { gateway, begin, write, call, rollback } = start()
  await begin()
  for (const name of ['a.txt', 'b.txt', 'sub/c.txt', 'sub/new.txt']) await write(name, 'changed')
  await call('undo.turn_finalize')

  // The user may take back what the agent may not change any more, but not through a link to elsewhere.
  gateway.setPermissions({ sandboxMode: 'read-only' })
  mkdirSync(join(dir, 'outside'))
  for (const name of ['c.txt', 'new.txt']) writeFileSync(join(dir, 'outside', name), 'of somebody else')
  // The folder sub is replaced by a link that leads out of the workspace, to files with the very
  // names the turn wrote. Following the link would overwrite one of them and delete the other.
  renameSync(join(root, 'sub'), join(root, 'kept'))
  symlinkSync(join(dir, 'outside'), join(root, 'sub'))
  rmSync(join(root, 'b.txt'))
  // A folder now stands where b.txt was. That does not stop the rollback: the file inside is set
  // aside and b.txt comes back, so together with a.txt 2 files are restored and only the 2 below
  // sub fail.
  put('b.txt/full.txt', 'x')
  const { errors, ...result } = await rollback()
  expect(result).toMatchObject({ ok: false, restored: 2, committed: false })
  expect(errors.map(({ path }) => path).sort()).toEqual(['sub/c.txt', 'sub/new.txt'])
  expect(lookAside(result)).toEqual({ 'b.txt/full.txt': '644 x' })
  expect(get('a.txt')).toBe('start')
  for (const name of ['c.txt', 'new.txt'])
    expect(readFileSync(join(dir, 'outside', name), 'utf8')).toBe('of somebody else')

  rmSync(join(root, 'sub'))
  renameSync(join(root, 'kept'), join(root, 'sub'))
  // The failed attempt did not use the turn up, as `committed` was false. With the real folder
  // back in place the second one counts all 4 files, including those that were restored the first
  // time.
  expect(await rollback()).toMatchObject({ ok: true, restored: 4, warning: '', committed: true })
  expect([get('b.txt'), get('sub/c.txt'), existsSync(join(root, 'sub/new.txt'))]).toEqual(['start', 'start', false])
})
