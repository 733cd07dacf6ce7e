/*
 * Checks that a large tool result is moved to a file while the model gets a short preview, the
 * path and a note. spillToolOutputIfLarge picks the bulky text by tool and payload shape, writes
 * it below the root that resolveSpillRoot chooses, and returns the remaining fields. Small, failed
 * or read-back results come back as the very same object. The last tests follow the returned path
 * through the resolvers that later read it, for SSH workspaces and for workers with a copy. If
 * writing fails, the payload keeps its full text.
 */
import { existsSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createCallPaths } from '../../../src/agent/tool-calls/worker-write-scope.ts'
import {
  resolveSpillRoot,
  SPILL_CHAR_THRESHOLD,
  spillToolOutputIfLarge,
} from '../../../src/agent/tool-results/tool-output-spill.ts'
import { resolveHostSidecarLocalPath } from '../../../src/foundation/home/host-sidecar.ts'
import { gitRepo, runScript } from '../../fixtures/files/git-repo.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

/**
 * This shape holds for results that were written to a file; small and failed ones lack these
 * fields, so the cast in the helper below is a convenience of the tests.
 */
type Spilled = Record<string, unknown> & { outputFile: string; preview: string }

const spill = (name: string, payload: unknown, opts?: Parameters<typeof spillToolOutputIfLarge>[2]) =>
  spillToolOutputIfLarge(name, payload, opts) as Spilled
/**
 * Each line has 97 to 99 characters, so 100 lines come to nearly 10,000, enough to be written out.
 */
const numbered = (count: number, eol = '\n') =>
  Array.from({ length: count }, (_, n) => `line ${n + 1} ${'.'.repeat(90)}`).join(eol)

test('a command with large output leaves its last lines and the file, which git does not see', () => {
  const workspacePath = gitRepo().root
  // Windows line ends show the difference between the two outputs: the file keeps them, the
  // preview does not.
  const stdout = numbered(200, '\r\n')
  const result = spill(
    'host_exec',
    { code: 0, stdout, stderr: 'warned\n' },
    { workspacePath, runId: 'run-1', spillSeq: 3 },
  )
  const { preview, ...rest } = result
  // The extra 7 are the joining newline and the six letters of `warned`; the newline that ended
  // stderr is trimmed. All text is ASCII, so characters and bytes agree.
  expect(rest).toEqual({
    code: 0,
    outputFile: join('.zolvar', 'tool-output', 'run-1', 'host_exec-3.log'),
    outputBytes: stdout.length + 7,
    note: expect.stringContaining('fs_read_file'),
  })
  expect(preview.split('\n')).toHaveLength(40)
  expect(preview).toMatch(/^line 162 [^\r]+\nwarned$/)
  expect(readFileSync(join(workspacePath, result.outputFile), 'utf8')).toBe(`${stdout}\nwarned`)
  // The output lies inside the repository, yet it must not turn up as an untracked file.
  expect(runScript(workspacePath, 'git status --porcelain')).toBe('')
})

test('the file has the whole of a long output, or the note says what it lacks', () => {
  const workspacePath = tempDir()
  const outputPath = join(workspacePath, 'whole.log')
  writeFileSync(outputPath, `first\n${numbered(200)}`)
  // The 6 dropped characters are `first` and its newline, which the file at outputPath has and
  // this stdout lacks.
  const payload = { code: 0, stdout: numbered(200), stderr: '', truncated: true, droppedChars: 6 }
  const whole = spill('host_exec', { ...payload, outputPath }, { workspacePath })
  // With the whole text at hand nothing is missing any more, so the flag has to go.
  expect(whole).not.toHaveProperty('truncated')
  expect(readFileSync(join(workspacePath, whole.outputFile), 'utf8')).toMatch(/^first\n/)
  // The source file is gone once its text has been taken over.
  expect(existsSync(outputPath)).toBe(false)
  // Without outputPath the beginning cannot be recovered, so the note gives the number of lost
  // characters. The different spillSeq gives this output a file name of its own.
  expect(spill('host_exec', payload, { workspacePath, spillSeq: 2 }).note).toMatch(/最前面的 6 字符没有保留/)
})

test('only successful output from the threshold on is written', () => {
  const workspacePath = tempDir()
  const half = 'x'.repeat(SPILL_CHAR_THRESHOLD / 2)
  // After trimming, the parts have half and half minus 2 characters. With the newline that joins
  // them that is one below the threshold, although the raw text is above it.
  const below = { stdout: ` ${half}`, stderr: `${half.slice(2)}\n` }
  expect(spill('host_exec', below, { workspacePath })).toBe(below)
  // Half, a newline and half minus 1 make exactly the threshold, which already counts as large.
  expect(spill('host_exec', { stdout: half, stderr: half.slice(1) }, { workspacePath })).toHaveProperty('outputFile')
  const failed = { error: 'no', stdout: half.repeat(9) }
  expect(spill('host_exec', failed, { workspacePath })).toBe(failed)
  // Reading a file back is exempt; otherwise each read of a written output would produce another
  // file to read.
  const readBack = { data: half.repeat(9) }
  expect(spill('fs_read_file', readBack, { workspacePath })).toBe(readBack)
  expect(spill('host_exec', null)).toBeNull()
})

// Each row has the fields that must remain beside the path, size, preview and note. Lists keep
// their first entries, 8 of 500 for grep, and a separate flag tells this cut from the tool's own
// `truncated`. Text that moved to the file leaves the result, and so do the empty `text` and the
// `raw` that came with it. When `data` is what was moved, `content` stays.
test.each<[tool: string, payload: object, kept: object]>([
  [
    'grep',
    { matches: Array.from({ length: 500 }, (_, line) => ({ line })), truncated: false },
    { matches: Array.from({ length: 8 }, (_, line) => ({ line })), truncated: false, matchesTruncated: true },
  ],
  ['codebase_search', { results: ['x'.repeat(9000)] }, { results: ['x'.repeat(9000)], resultsTruncated: false }],
  ['web_fetch', { text: '', content: 'x'.repeat(9000), url: 'u' }, { url: 'u' }],
  ['mcp_files__read', { ok: true, content: 'x'.repeat(9000), raw: {} }, { ok: true }],
  ['mcp_manage', { data: 'x'.repeat(9000), content: 'c' }, { content: 'c' }],
])('%s: what stays in the result', (tool, payload, kept) => {
  const workspacePath = tempDir()
  const { outputFile, outputBytes, preview, note, ...rest } = spill(tool, payload, { workspacePath })
  expect(rest).toEqual(kept)
  const text = readFileSync(join(workspacePath, outputFile), 'utf8')
  expect(text).toHaveLength(outputBytes as number)
  // The file has all 500 matches as valid JSON, not just the 8 that were kept.
  if (tool === 'grep') expect(JSON.parse(text)).toHaveLength(500)
  if (tool === 'web_fetch') expect(preview).toBe(text) // bounded by lines, not by characters
})

test('a symbol keeps its head, which holds the signature', () => {
  const code = numbered(100)
  // Command output keeps its last 40 lines, whereas code keeps its first 40, in the field itself
  // as well as in the preview.
  const head = code.split('\n').slice(0, 40).join('\n')
  expect(spill('read_symbol', { code }, { workspacePath: tempDir() })).toMatchObject({
    code: head,
    preview: head,
    codeTruncated: true,
  })
})

test('output of an SSH workspace stays here, under a path that is read back from here', () => {
  const userDataPath = tempDir()
  const workspacePath = 'ssh://ann@box/srv'
  const result = spill('模型 tool!', { data: 'x'.repeat(9000) }, { workspacePath, userDataPath, runId: '运行' })
  // Characters outside the allowed set become underscores, and a run of them becomes a single one:
  // the two Chinese characters and the space before `tool` give one `_`, and the exclamation mark
  // another.
  expect(result.outputFile).toBe('.zolvar/tool-output/_/_tool_-0.log')
  // The returned path is relative and looks the same as for a local workspace; the actual file is
  // found through the user data directory.
  const local = resolveHostSidecarLocalPath(result.outputFile, { userDataPath, workspacePath })!
  expect(readFileSync(local, 'utf8')).toHaveLength(9000)

  // Without a workspace the path is absolute. A run id of `..` becomes `_`, so it cannot lead out
  // of the tool-output directory.
  expect(spill('x', { data: 'x'.repeat(9000) }, { userDataPath, runId: '..' }).outputFile).toBe(
    join(userDataPath, 'tool-output', '_', 'x-0.log'),
  )
  expect(resolveSpillRoot(' ', userDataPath)).toBe(join(userDataPath, 'tool-output'))

  const project = tempDir()
  // The link points to the parent of the project, so output written through it would land outside
  // the project. The user data directory is used instead.
  symlinkSync('..', join(project, '.zolvar'))
  expect(resolveSpillRoot(project, userDataPath), 'a link that came with it').toBe(join(userDataPath, 'tool-output'))
})

test('a worker with a copy of its own reads the output where it is', () => {
  const workspacePath = tempDir()
  const worktreePath = join(workspacePath, '.zolvar/worktrees/r/A')
  const { outputFile } = spill('x', { data: 'x'.repeat(9000) }, { workspacePath })
  // A relative path would normally be read in the copy, but the output was written in the
  // workspace, so this directory needs an exception.
  const path = createCallPaths({ workspacePath, worktreePath }).resolveReadTarget(outputFile)!
  expect(readFileSync(path, 'utf8')).toHaveLength(9000)
  const remote = { workspacePath: 'ssh://ann@box/srv', worktreePath: '/srv/.zolvar/worktrees/r/A' }
  // For SSH the path stays relative and unmapped, because the output is kept on this machine and
  // not in the copy on the host.
  expect(createCallPaths(remote).resolveReadTarget('.zolvar/tool-output/r/x-1.log')).toBe(
    '.zolvar/tool-output/r/x-1.log',
  )
})

test('when the file cannot be written, nothing is lost', () => {
  // A plain file stands where the workspace directory should be, so no directory can be made in
  // it.
  const workspacePath = join(tempDir(), 'file')
  writeFileSync(workspacePath, '')
  const payload = { code: 0, stdout: numbered(100) }
  // The full stdout stays in the result next to the preview, and the note ends its opening words
  // with the system's error code.
  expect(spill('host_exec', payload, { workspacePath })).toMatchObject({
    ...payload,
    spillFailed: true,
    bytes: payload.stdout.length,
    preview: payload.stdout.split('\n').slice(-40).join('\n'),
    note: expect.stringMatching(/^输出过大但写入文件失败：E/),
  })
})
