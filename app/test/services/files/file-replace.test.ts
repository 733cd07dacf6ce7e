/*
 * Checks that replacing a file's content leaves the rest of it as it was: links, mode, owner and
 * its neighbours in the folder. One set of expectations runs against the local function and
 * against the SFTP write of a session. Where a file can be swapped for a new one its inode
 * changes, and where it must be written in place the inode stays, which is how the tests tell the
 * two apart. Failures are provoked in child processes that run under a size limit, get killed or
 * give up their rights.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, chownSync, linkSync, readdirSync, readFileSync, statSync, symlinkSync, watch } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { replaceFileContent } from '../../../src/services/files/file-replace.ts'
import { createSshSessionManager } from '../../../src/services/ssh/ssh-session-manager.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { connectTrusting, type SshServer, startSshServer, testSsh } from '../../fixtures/ssh/ssh-server.ts'

const isRoot = process.getuid?.() === 0

/**
 * `isSwapped` is false for a host on which renaming is refused and every file has to be written in
 * place.
 */
async function expectFilesToStayWhatTheyAre(replace: (path: string, bytes: Buffer) => Promise<void>, isSwapped = true) {
  const dir = tempDir()
  const at = (name: string) => join(dir, name)
  // The two compose files mount single files into containers. The first path contains a variable,
  // so only its end can be matched, and it fits `web/nginx.conf`. The `nginx.conf` in
  // `web/repository` lies in a repository of its own, marked by `.git`, and does not count as
  // mounted. `app.conf` is found through a relative path from a folder with spaces in its name.
  writeFiles(dir, {
    'run.sh': 'old',
    'real/target': 'old',
    twin: 'the old text',
    fresh: '',
    'docker-compose.local.yml': 'volumes: ["$CONF/nginx.conf:/etc/nginx/nginx.conf"]',
    'web/nginx.conf': 'the old text',
    'web/repository/.git': '',
    'web/repository/nginx.conf': 'the old text',
    'web/repository/app.conf': 'the old text',
    'web/repository/the docker files/compose.yaml': 'volumes: [../app.conf:/etc/app.conf]',
  })
  if (isRoot) chownSync(at('run.sh'), 1234, 5678)
  // The mode comes after the owner, because changing the owner can clear the set-user-ID bit.
  chmodSync(at('run.sh'), 0o4751)
  symlinkSync('real/target', at('link'))
  // This link's target does not exist yet. Writing through the link must create it and not replace
  // the link.
  symlinkSync('real/later', at('dangling'))
  linkSync(at('twin'), at('other-twin'))
  const { mode, uid, gid } = statSync(at('run.sh'))
  const inodes = () =>
    ['run.sh', 'web/nginx.conf', 'web/repository/nginx.conf', 'web/repository/app.conf'].map(
      (name) => statSync(at(name)).ino,
    )
  const before = inodes()

  // Each row is written under the first name and read under the second. The twin goes from 12
  // characters to 5 and then to more than before, so a write in place has to cut off the old end
  // as well as grow.
  for (const [written, read, text] of [
    ['run.sh', 'run.sh', 'new'],
    ['link', 'real/target', 'new'],
    ['dangling', 'real/later', 'new'],
    ['twin', 'other-twin', 'short'],
    ['twin', 'other-twin', 'longer than it ever was'],
    ['new', 'new', ''],
    ['web/nginx.conf', 'web/nginx.conf', 'short'],
    ['web/repository/nginx.conf', 'web/repository/nginx.conf', 'short'],
    ['web/repository/app.conf', 'web/repository/app.conf', 'short'],
  ] as const) {
    await replace(at(written), Buffer.from(text))
    expect(readFileSync(at(read), 'utf8'), written).toBe(text)
  }
  const after = statSync(at('run.sh'))
  // The mode is compared only after a swap, since a write in place can make the system drop the
  // set-user-ID bit.
  expect(after).toMatchObject({ uid, gid, ...(isSwapped && { mode }) })
  const areNew = inodes().map((inode, i) => inode !== before[i])
  // A bind mount of a single file holds on to its inode. The two mounted files must therefore keep
  // theirs even where swapping is possible.
  expect(areNew, 'a container goes on with the old file').toEqual([isSwapped, false, isSwapped, false])
  // `fresh` was created in the plain way and shows which mode a new file gets under the current
  // umask.
  expect(statSync(at('new')).mode).toBe(statSync(at('fresh')).mode)
  // The full list would also reveal a temporary file left behind.
  expect(readdirSync(dir).sort().join(' ')).toBe(
    'dangling docker-compose.local.yml fresh link new other-twin real run.sh twin web',
  )
  expect(readdirSync(at('web')).sort()).toEqual(['nginx.conf', 'repository'])
}

async function writerOn({ login }: SshServer) {
  const ssh = createSshSessionManager()
  onTestFinished(async () => void (await ssh.disconnect()))
  await connectTrusting(ssh.connect, login)
  return ssh.sftpWriteFile
}

test('a file keeps its links, mode and owner', () => expectFilesToStayWhatTheyAre(replaceFileContent))

testSsh.for([
  ['that can swap files', [], true],
  ['that cannot', ['Subsystem sftp internal-sftp -P posix-rename,rename'], false],
] as const)('so it does on a host %s', async ([, config, isSwapped]) => {
  // The `-P` option makes the SFTP server refuse the listed requests, both kinds of renaming, so
  // there is no way to swap a file.
  await using server = await startSshServer({ config: [...config] })
  await expectFilesToStayWhatTheyAre(await writerOn(server), isSwapped)
})

test('a drive that cannot flush gets the file all the same, and one that is full only then gets none', async () => {
  const dir = tempDir()
  // The handle is opened only to get at the prototype that all file handles share. A spy set there
  // also catches those opened inside `replaceFileContent`.
  await using handle = await open(dir)
  const flush = vi.spyOn(Object.getPrototypeOf(handle), 'datasync')
  onTestFinished(() => flush.mockRestore())
  flush.mockRejectedValueOnce(Object.assign(new Error('no flush'), { code: 'EINVAL' }))
  await replaceFileContent(join(dir, 'letter'), Buffer.from('text'))
  // EINVAL above means that flushing is not supported, and is passed over. ENOSPC means that the
  // data may not have been stored, so the write has to fail.
  flush.mockRejectedValueOnce(Object.assign(new Error('full'), { code: 'ENOSPC' }))
  await expect(replaceFileContent(join(dir, 'another'), Buffer.from('text'))).rejects.toThrow('full')
  expect(readdirSync(dir)).toEqual(['letter'])
})

/** A program that gives the files in its folder new content, and prints how each one went. */
const writerOf = (names: string[], size: number, prelude = '', state = '') => [
  '--input-type=module',
  '-e',
  `import { replaceFileContent } from '${new URL('../../../src/services/files/file-replace.ts', import.meta.url)}'
  ${prelude}
  for (const name of ${JSON.stringify(names)})
    console.log(await replaceFileContent(name, Buffer.alloc(${size}, 'n')${state}).then(() => 'ok', (error) => error.code))`,
]

test('a write that finds no room leaves the old content, and no new file', () => {
  const cwd = tempDir()
  writeFiles(cwd, { plain: 'old', twin: 'old' })
  // With a second name a file cannot be swapped without parting the two, so `twin` tests the write
  // in place.
  linkSync(join(cwd, 'twin'), join(cwd, 'other-twin'))
  const limited = [
    '-c',
    'ulimit -f 8; exec "$@"',
    'sh',
    process.execPath,
    ...writerOf(['plain', 'twin', 'new'], 100_000),
  ]
  expect(spawnSync('sh', limited, { cwd, encoding: 'utf8' }).stdout).toBe('EFBIG\nEFBIG\nEFBIG\n')
  // The three files are `other-twin`, `plain` and `twin`. The missing fourth shows that `new` was
  // not left half written.
  expect(readdirSync(cwd).map((name) => readFileSync(join(cwd, name), 'utf8'))).toEqual(['old', 'old', 'old'])
})

test('a kill as the write begins leaves a whole file', async () => {
  const cwd = tempDir()
  writeFiles(cwd, { file: 'old' })
  const size = 50_000_000
  const child = spawn(process.execPath, writerOf(['file'], size), { cwd })
  // The first change in the folder triggers the kill, while most of the 50 MB is probably still to
  // be written.
  const watcher = watch(cwd, () => child.kill('SIGKILL'))
  await once(child, 'exit')
  watcher.close()
  // Three bytes are the whole old text. Any size between the two would be a torn file.
  expect([3, size]).toContain(statSync(join(cwd, 'file')).size)
})

test.skipIf(!isRoot)('without the right to swap it a file is written in place, and a protected one not at all', () => {
  const cwd = tempDir()
  // User 1234 may write to the first two files but cannot create anything in `closed`, and a swap
  // would make `foreign` its own. `protected` belongs to that user and lies in a folder open to
  // all, so a swap would be possible, yet its read-only mode has to be respected.
  const modes = { 'closed/file': 0o666, foreign: 0o666, protected: 0o444 }
  writeFiles(cwd, { 'closed/file': 'old', foreign: 'old', protected: 'old' })
  for (const [name, mode] of Object.entries({ ...modes, '.': 0o777, '..': 0o755 })) chmodSync(join(cwd, name), mode)
  chownSync(join(cwd, 'protected'), 1234, 1234)
  // The group is changed first, because after `setuid` the process no longer has the right to do
  // so.
  const args = writerOf(Object.keys(modes), 1, 'process.setgid(1234); process.setuid(1234)')
  expect(spawnSync(process.execPath, args, { cwd, encoding: 'utf8' }).stdout).toBe('ok\nok\nEACCES\n')
  expect(Object.keys(modes).map((name) => readFileSync(join(cwd, name), 'utf8'))).toEqual(['n', 'n', 'old'])
  // The owner is still root, so the file was written in place.
  expect(statSync(join(cwd, 'foreign')).uid).toBe(0)
  expect(readdirSync(cwd)).toHaveLength(3)

  // What it is based on has been replaced meanwhile.
  const late = writerOf(['closed/file'], 2, 'process.setgid(1234); process.setuid(1234)', ", 'another state'")
  // The state passed along does not match the file's, so the write is refused before the two new
  // bytes replace the single `n`.
  expect(spawnSync(process.execPath, late, { cwd, encoding: 'utf8' }).stdout).toBe('FILE_CHANGED_MEANWHILE\n')
  expect(readFileSync(join(cwd, 'closed/file'), 'utf8')).toBe('n')
})
