/*
 * Runs the file handlers of the gateway on temporary folders, many of the tests twice: on this
 * machine and through an SSH session that a local folder plays. openWorkspace wires the handlers
 * to small substitutes that record which paths needed permission and what was handed to undo. The
 * tests change files on disk with `put`, as a user or another program would, and read the exact
 * bytes back with `get`, past the handlers. The order of calls matters in many of them, because
 * what a conversation has read, written or been refused before decides whether its next write goes
 * through.
 */
import { chmodSync, mkdirSync, readdirSync, readFileSync, renameSync, statSync, symlinkSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { capToolResultValue } from '../../../src/agent/tool-results/tool-result-cap.ts'
import { parseWorkspaceInput } from '../../../src/foundation/workspace/target.ts'
import { createAllowedFileRead } from '../../../src/gateway/allowed-file-read.ts'
import { createCallScope } from '../../../src/gateway/call-scope.ts'
import type { RpcHandlerDeps } from '../../../src/gateway/handler-deps.ts'
import { createFsHandlers } from '../../../src/gateway/handlers/fs.ts'
import { DEFAULTS } from '../../../src/gateway/sandbox/host-permissions.ts'
import { createPermissionGates } from '../../../src/gateway/sandbox/permission-gates.ts'
import { statesKnownTo } from '../../../src/services/files/known-files.ts'
import { noteShownToAgent } from '../../../src/services/files/seen-parts.ts'
import { noteTurnBegun } from '../../../src/services/files/session-turn.ts'
import type { SshSession } from '../../../src/services/ssh/ssh-session-manager.ts'
import type { UndoWrite } from '../../../src/services/undo/undo-capture.ts'
import { type HandlerContextFacts, handlerContext } from '../../fixtures/agent/handler-context.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { folderHost } from '../../fixtures/ssh/folder-host.ts'

type Place = 'here' | 'on a host'
const places: Place[] = ['here', 'on a host']

/** A workspace in a folder, worked on directly or as the folder of an SSH host. */
function openWorkspace(place: Place, more: HandlerContextFacts = {}, ssh: Partial<SshSession> = {}) {
  const dir = tempDir()
  const root = join(dir, 'ws')
  mkdirSync(root)
  // The host's file system starts at `/` of this machine, so a path means the same file in both
  // places and `put` and `get` serve both. Only the home folder differs.
  const session = { ...folderHost('/', join(dir, 'home')), ...ssh }
  const captured: UndoWrite[] = []
  const asked: string[] = []
  const context = handlerContext({
    permissions: { ...DEFAULTS, hostControl: true, fsRead: true, fsWrite: true, shellExec: true },
    defaultCwd: dir,
    userDataPath: join(dir, 'data'),
    ssh: session,
    // `root` begins with a slash, so it directly follows the host in the address.
    getWorkspaceTarget: () => parseWorkspaceInput(place === 'here' ? root : `ssh://ann@box${root}`),
    getSshManagerForTarget: () => session,
    ...more,
  })
  const scope = createCallScope(context)
  // Besides the workspace, `own` and `data` may be read and written. `own` stands for an allowed
  // folder outside the workspace; a path such as `/etc/hostname` is in none of the three.
  const readRootsForCall = () => [root, join(dir, 'own'), join(dir, 'data')]
  const deps = {
    ...scope,
    ctx: context,
    turnUndo: context.turnUndo,
    readRootsForCall,
    writeRootsForCall: readRootsForCall,
    ...createPermissionGates(context),
    // Notes the path before it decides, so refused paths are in `asked` too. A test gets a refusal
    // by putting `secret` into the path.
    async assertSandboxWritable(path: string) {
      asked.push(path)
      if (path.includes('secret')) throw Object.assign(new Error('no'), { code: 'SANDBOX_DECLINED' })
    },
    invokeCore: async () => null,
    readAllowedTextFile: createAllowedFileRead({ ...scope, readRootsForCall }),
    // Hands path and place straight back, so an entry of `captured` shows what the handler itself
    // worked out.
    locateUndoWrite: async (_ids: object, filePath: string, remote: boolean) => ({ filePath, remote }),
    captureUndoWrite: (write: UndoWrite) => void captured.push(write),
  } as unknown as RpcHandlerDeps
  const put = (name: string, content: string | Buffer) => writeFiles(root, { [name]: content })
  const get = (name: string) => readFileSync(join(root, name))
  return { dir, root, fs: createFsHandlers(deps), put, get, captured, asked, runAs: scope.runWithCallContext }
}

/**
 * Spread into a call, this makes it part of an agent's turn that can be undone. Some tests pass
 * the session id alone, for an agent whose writes cannot be taken back.
 */
const turn = { undoSessionId: 's', undoTurnId: 't' }
/**
 * Not valid UTF-8: after 0xd6 a continuation byte from 0x80 to 0xbf would have to follow, and 0xd0
 * is none.
 */
const gbk = Buffer.from([0xd6, 0xd0, 0xce, 0xc4, 0x20, 0x78, 0x0a]) // 中文 x

test.each(places)('a file is read in windows of bytes, %s', async (place) => {
  const { fs, put } = openWorkspace(place)
  put('a.txt', '0123456789')
  // Offsets and lengths count bytes of the file, and `size` is that of the whole file. Three bytes
  // from 2 leave a rest, so the answer is truncated; three from 7 end exactly at 10, so it is not.
  // An offset past the end gives empty data, not an error. With base64 the limit still counts the
  // bytes of the file: `MDEy` is `012`.
  for (const [params, data, truncated] of [
    [{}, '0123456789', false],
    [{ offset: 2, maxBytes: 3 }, '234', true],
    [{ offset: 7, maxBytes: 3 }, '789', false],
    [{ offset: 99 }, '', false],
    [{ maxBytes: 3, encoding: 'base64' }, 'MDEy', true],
  ] as const)
    expect(await fs['fs.read_file']({ filePath: 'a.txt', ...params })).toMatchObject({ data, truncated, size: 10 })
  await expect(fs['fs.read_file']({ filePath: 'b.txt' })).rejects.toMatchObject({ code: 'FILE_NOT_FOUND' })
  await expect(fs['fs.read_file']({ filePath: '/etc/hostname' })).rejects.toMatchObject({ code: 'PATH_NOT_ALLOWED' })
})

test.each(places)('of a document an agent learns the command that reads it, %s', async (place) => {
  const { fs, put } = openWorkspace(place)
  // Begins with the signature of a ZIP archive, the container of the newer Office formats.
  const document = Buffer.from('PK\x03\x04\x14\0\0')
  put('年报 2026.docx', document)
  const read = await fs['fs.read_file']({ filePath: '年报 2026.docx' })
  expect(read).toMatchObject({ data: '', about: expect.stringContaining('office.mjs') })
  // Takes the path out of the suggested command. If the text does not have this form, the path is
  // empty and reading it fails the test.
  const [, input = ''] = /--input "(.*年报 2026\.docx)"$/.exec((read as { about?: string }).about!) ?? []
  expect(readFileSync(input)).toEqual(document) // what lies on a host was brought here
  put('宏.xlsm', document)
  expect(await fs['fs.read_file']({ filePath: '宏.xlsm' })).toMatchObject({ data: '' })
  // Named like a workbook, but really an HTML table, as some exports are. What is in the file
  // decides, so it is returned as text.
  put('导出.xls', '<table><tr><td>1</td></tr></table>')
  expect(await fs['fs.read_file']({ filePath: '导出.xls' })).toMatchObject({ data: expect.stringContaining('<td>') })
})

test.each(places)('folders are listed, made and examined, %s', async (place) => {
  const { fs, root, put, asked } = openWorkspace(place)
  put('a.txt', 'abc')
  await fs['fs.mkdir']({ dirPath: 'new/deep' })
  // Making a folder that exists is no error, but permission is asked for each time.
  await fs['fs.mkdir']({ dirPath: 'new/deep' })
  expect(asked).toEqual([join(root, 'new/deep'), join(root, 'new/deep')])
  const rows = await fs['fs.list_dir']({ dirPath: '.' })
  expect(rows.map(({ name, isDirectory }) => [name, isDirectory]).sort()).toEqual([
    ['a.txt', false],
    ['new', true],
  ])
  expect(await fs['fs.list_dir']({ dirPath: 'new/deep' })).toEqual([])
  expect(await fs['fs.stat']({ filePath: 'a.txt' })).toMatchObject({ isFile: true, isDirectory: false, size: 3 })
  await expect(fs['fs.mkdir']({ dirPath: 'secret/a' })).rejects.toMatchObject({ code: 'SANDBOX_DECLINED' })
  // The refused call wanted `secret/a`. Not even the parent may have been left behind.
  await expect(fs['fs.stat']({ filePath: 'secret' })).rejects.toMatchObject({ code: 'ENOENT' })
})

test('a missing folder of this machine is never an empty one', async () => {
  const { fs, put } = openWorkspace('here')
  put('a.txt', '')
  // Each case must fail with its own reason: no such folder, a file in place of a folder, and an
  // empty path. An empty list would tell the caller that the folder exists.
  for (const [dirPath, refusal] of [
    ['none', { code: 'FS_LIST_FAILED', message: /^目录不存在或无法访问: .*none$/ }],
    ['a.txt', { code: 'FS_LIST_FAILED', message: /^不是目录（是文件）: / }],
    ['', { code: 'INVALID_PATH', message: /./ }],
  ] as const)
    await expect(fs['fs.list_dir']({ dirPath })).rejects.toMatchObject({
      code: refusal.code,
      message: expect.stringMatching(refusal.message),
    })
})

// The first pair differs in how ü is stored: as one character, or as `u` plus a combining mark.
// The second has typographic quotes and a narrow no-break space before `AM` on disk, where the
// request has the plain characters.
test.each([
  ['F\u00fcr 9b/\u00dcbung.txt', 'Fu\u0308r 9b/U\u0308bung.txt'],
  [`Mum's/The "big" one at 10.15 AM.txt`, 'Mum\u2019s/The \u201cbig\u201d one at 10.15\u202fAM.txt'],
])('%s means the same file where a Mac or a phone has spelled its name', async (filePath, onDisk) => {
  const { root, fs, put } = openWorkspace('here')
  put(onDisk, 'old\n')
  expect(await fs['fs.read_file']({ filePath })).toMatchObject({ data: 'old\n' })
  await fs['fs.write_file']({ filePath, data: 'new\n' })
  // Names a new file in the folder as the request spells it. The folder has to be matched to the
  // one on disk even though the file does not exist yet.
  const beside = (path: string) => join(dirname(path), 'Test 2.txt')
  await fs['fs.write_file']({ filePath: beside(filePath), data: '' })
  // Exactly three entries: the folder, the old file and the new one. A folder or file created
  // under the other spelling would be a fourth.
  expect(readdirSync(root, { recursive: true }).sort()).toEqual([dirname(onDisk), onDisk, beside(onDisk)].sort())
  expect(readFileSync(join(root, onDisk), 'utf8')).toBe('new\n')
})

test('what a stored message names in an earlier data folder is read from that of today', async () => {
  const { dir, fs } = openWorkspace('here')
  const name = '1798402978491-k682bf-bill.txt'
  writeFiles(join(dir, 'data/gateway-readable/attachments'), { [name]: 'bill' })
  // The folder in front is not the present data folder, and just the part from `gateway-readable`
  // on fits. The request with `.gone` shows that a name not stored there still fails.
  const filePath = `/home/ann/old data/gateway-readable/attachments/${name}`
  expect(await fs['fs.read_file']({ filePath })).toMatchObject({ data: 'bill' })
  expect(await fs['fs.stat']({ filePath })).toMatchObject({ size: 4 })
  await expect(fs['fs.read_file']({ filePath: `${filePath}.gone` })).rejects.toThrow()
})

test('on an SSH host the marker and the kept folders still mean this machine', async () => {
  const { dir, fs, get } = openWorkspace('on a host')
  writeFiles(dir, { 'data/tool-output/run/1.log': 'spilled' })
  // The path looks as if it were inside the workspace on the host, but names the output kept in
  // the data folder of this machine. `sidecar` in the answer says so.
  const kept = { filePath: '.zolvar/tool-output/run/1.log' }
  expect(await fs['fs.read_file'](kept)).toMatchObject({ data: 'spilled', sidecar: true })

  // The `local:` marker sends the path to this machine although the workspace is on the host. The
  // answers for it lack `remote`, which those of the host carry.
  const filePath = `local:${join(dir, 'own/a.txt')}`
  expect(await fs['fs.write_file']({ filePath, data: 'mine' })).toMatchObject({ diff: { created: true } })
  expect(await fs['fs.read_file']({ filePath })).not.toHaveProperty('remote')
  // Two lines are added: the last one counts even without a newline at its end.
  expect(await fs['fs.write_file']({ filePath: 'a.txt', data: 'x\ny' })).toMatchObject({
    remote: true,
    diff: { added: 2, removed: 0 },
  })
  expect(get('a.txt').toString()).toBe('x\ny')
  // A Windows path cannot be a file of this host, so the error suggests the same path with the
  // marker in front.
  await expect(fs['fs.read_file']({ filePath: 'C:\\ws\\a.txt' })).rejects.toMatchObject({
    code: 'FILE_NOT_FOUND',
    suggestedFix: expect.stringContaining('local:C:\\ws\\a.txt'),
  })
})

test.each(places)('undo gets what stood in the file, exact to the byte, %s', async (place) => {
  const { fs, put, get, captured } = openWorkspace(place)
  const marked = '\uFEFFa\r\nb\r\n'
  // `null` means that there was no file and `''` that there was an empty one; undo must delete in
  // the first case and restore in the second. Text keeps its byte order mark and CRLF. What is not
  // UTF-8, or is overwritten with base64 data, is kept as base64: `old` becomes `b2xk`.
  for (const [name, before, params, text, encoding] of [
    ['new/a.txt', null, { data: 'x' }, null, 'utf8'],
    ['marked.txt', marked, { data: 'x' }, marked, 'utf8'],
    ['empty.txt', '', { data: 'x' }, '', 'utf8'],
    ['gbk.c', gbk, { data: 'x' }, gbk.toString('base64'), 'base64'],
    ['image.png', 'old', { data: gbk.toString('base64'), encoding: 'base64' }, 'b2xk', 'base64'],
    ['new.png', null, { data: gbk.toString('base64'), encoding: 'base64' }, null, 'base64'],
  ] as const) {
    if (before !== null) put(name, before)
    // Emptied in place, because the handlers hold this same array.
    captured.length = 0
    await fs['fs.write_file']({ filePath: name, ...params, ...turn })
    expect(captured, name).toMatchObject([{ ...turn, beforeText: text, encoding, remote: place !== 'here' }])
    expect(get(name), name).toEqual('encoding' in params ? gbk : Buffer.from('x'))
  }
})

test.each(places)('an edit keeps every byte that it was not asked to change, %s', async (place) => {
  const { fs, put, get, captured } = openWorkspace(place)
  put('a.c', '\uFEFF中文 x\r\nend\r\n')
  // The agent writes `\n` where the file has `\r\n`, and still the passage is found. The
  // replacement gets the line ends of the file, and the byte order mark stays. This call names the
  // file with `path`, which is accepted like `filePath`.
  const done = await fs['fs.edit_file']({ path: 'a.c', oldString: 'x\nend', newString: 'y\nend', ...turn })
  const texts = { beforeText: '\uFEFF中文 x\r\nend\r\n', afterText: '\uFEFF中文 y\r\nend\r\n' } // or nobody sees the change
  expect(done).toMatchObject({ ok: true, replacements: 1, diff: { added: 1, removed: 1, created: false, ...texts } })
  expect(get('a.c').toString()).toBe('\uFEFF中文 y\r\nend\r\n')
  expect(captured).toMatchObject([{ beforeText: '\uFEFF中文 x\r\nend\r\n', encoding: 'utf8' }])

  // Valid UTF-8 apart from one stray byte at the end. Decoding turns 0xff into a replacement
  // character, and saving that text would lose the byte for good.
  const stray = Buffer.concat([Buffer.from('日志 x\n'), Buffer.of(0xff)])
  put('log.txt', stray)
  const refused = await fs['fs.edit_file']({ filePath: 'log.txt', oldString: '日志 x', newString: 'y' })
  expect(refused).toMatchObject({ ok: false, errorCode: 'FS_EDIT_NOT_UTF8', suggestedFix: expect.any(String) })
  // Simulates an agent that read the damaged text and sends it back with one change. It must be
  // refused as the edit was, only here the promise rejects instead of returning `ok: false`.
  const rewritten = fs['fs.write_file']({ filePath: 'log.txt', data: stray.toString().replace('x', 'y') })
  await expect(rewritten).rejects.toMatchObject({ code: 'FS_WRITE_NOT_UTF8' })
  expect(get('log.txt')).toEqual(stray)

  // A file that is not there gives a normal answer with `ok: false`, but a call that names no path
  // at all rejects.
  const missing = await fs['fs.edit_file']({ filePath: 'none.c', oldString: 'x', newString: 'y' })
  expect(missing).toMatchObject({ ok: false, errorCode: 'FILE_NOT_FOUND' })
  await expect(fs['fs.edit_file']({ oldString: 'x' })).rejects.toMatchObject({ code: 'FS_EDIT_MISSING_PATH' })
})

test.each(places)('a text that is not UTF-8 stays what it is, %s', async (place) => {
  const { fs, put, get, captured } = openWorkspace(place)
  // Latin-1 turns each character up to 0xff into the byte of the same number, so the strings below
  // spell out raw bytes.
  const ansi = (text: string) => Buffer.from(text, 'latin1')
  // Every file has a port number in ASCII digits to change, so the other bytes must come back
  // unaltered. The Big5 text is there twice with the same bytes: once without a named encoding,
  // where it is read as GBK and shows wrong characters but still survives, and once with the right
  // one.
  for (const [filePath, bytes, encoding] of [
    ['GBK', (port: string) => ansi(`[\xb7\xfe\xce\xf1\xc6\xf7]\r\nport=${port}\r\n`)], // 服务器
    ['Windows-1252', (port: string) => ansi(`city=K\xf6ln\nport=${port} \x80\n`)],
    ['UTF-16', (port: string) => Buffer.from(`\ufeff端口=${port}\r\n`, 'utf16le')],
    ['Big5, taken for GBK', (port: string) => ansi(`\xa4\x51\xa4\xa4\xa4\xe5\xb6\x7d\xa9\x6c\n${port}`)], // 十中文開始
    ['Big5', (port: string) => ansi(`\xa4\x51\xa4\xa4\xa4\xe5\xb6\x7d\xa9\x6c\n${port}`), 'big5'],
    ['Shift-JIS', (port: string) => ansi(`\xfb\xfc\x8b\xb4 \xb6\xc5\n${port}`), 'shift_jis'], // 髙橋 ｶﾅ
  ] as const) {
    put(filePath, bytes('8080'))
    const { data } = await fs['fs.read_file']({ filePath, encoding })
    captured.length = 0
    const edit = { filePath, oldString: '8080', newString: '9090', ...turn }
    // The edit must have worked on the same text that the read has shown.
    expect(await fs['fs.edit_file'](edit), filePath).toMatchObject({ diff: { beforeText: data } })
    expect(get(filePath), filePath).toEqual(bytes('9090'))
    // Undo gets the old bytes as base64, since they are not UTF-8, together with the bytes that
    // were written.
    expect(captured).toMatchObject([
      { beforeText: bytes('8080').toString('base64'), encoding: 'base64', written: bytes('9090') },
    ])
    // Replacing the whole text from what was read must keep the encoding as well, without naming
    // it again.
    await fs['fs.write_file']({ filePath, data: data.replace('8080', '1') })
    expect(get(filePath), filePath).toEqual(bytes('1'))
  }

  put('notes.txt', 'plain\n')
  await fs['fs.read_file']({ filePath: 'notes.txt', encoding: 'utf8' })
  await fs['fs.read_file']({ filePath: 'Shift-JIS', encoding: 'utf8', offset: 10 }) // has no such letters
  // The last write left 9 bytes in `Shift-JIS`: eight up to the newline, and the `1`. A read from
  // offset 10 therefore returned nothing, and the `utf8` named with it must not displace the
  // encoding known for the file.
  const known = statesKnownTo('').map(([fileKey, , encoding]) => [basename(fileKey), encoding])
  expect(known, 'after a restart').toEqual(
    expect.arrayContaining([
      ['notes.txt', undefined],
      ['Shift-JIS', 'shift_jis'],
    ]),
  )

  put('a.txt', gbk)
  const write = (data: string) => fs['fs.write_file']({ filePath: 'a.txt', data })
  // GBK has no emoji, so the write is refused with the encoding and the character in the message,
  // and the file keeps its bytes. A byte order mark in front of the new text asks for UTF-8, and
  // with it the same text is accepted.
  const refusal = { code: 'FS_WRITE_NOT_IN_ENCODING', message: expect.stringMatching(/gbk.*：😀$/) }
  await expect(write('中文 😀')).rejects.toMatchObject(refusal)
  expect(get('a.txt')).toEqual(gbk)
  await write('\ufeff中文 😀')
  expect(get('a.txt').toString()).toBe('\ufeff中文 😀')
})

test.each(places)('a text becomes UTF-8 when it newly says so, or the agent does, %s', async (place) => {
  const { fs, put, get } = openWorkspace(place)
  // Replaces the one Chinese word by its GBK bytes and leaves the rest ASCII. A text with other
  // Chinese characters would come out wrong here.
  const inGbk = (text: string) => Buffer.from(text.replaceAll('中文', '\xd6\xd0\xce\xc4'), 'latin1')
  const inUtf16 = (text: string) => Buffer.from(`\ufeff${text}`, 'utf16le')
  const page = (charset: string) => `<!DOCTYPE html>\n<meta charset="${charset}">\n<body>中文`
  const jsp = (encoding: string, charset: string) =>
    `<%@ page contentType="text/html; charset=${charset}" pageEncoding="${encoding}" %>\n中文`
  // The fourth value says whether the file ends up in UTF-8. It does when a declaration changes to
  // UTF-8, or when one is removed whose absence means UTF-8, as in `a.xml` and `a.py`. It does not
  // when the label said UTF-8 all along, when `pageEncoding` of a JSP stays, or when the word
  // merely occurs among the settings, as in `config.ini`.
  for (const [filePath, before, after, isUtf8, encode = inGbk] of [
    ['page.html', page('gb2312'), page('UTF-8'), true],
    ['old.htm', '<meta http-equiv="Content-Type" content="text/html; charset=GBK">中文', page('utf-8'), true],
    ['labelled-wrongly.html', page('UTF-8'), page('utf-8'), false],
    ['unicode.html', page('unicode'), page('utf-8'), true, inUtf16],
    ['view.jsp', jsp('GBK', 'GBK'), jsp('UTF-8', 'UTF-8'), true],
    ['sent-in-utf-8.jsp', jsp('GBK', 'GBK'), jsp('GBK', 'UTF-8'), false],
    ['a.xml', '<?xml version="1.0" encoding="GBK"?><a>中文</a>', '<?xml version="1.0"?><a>中文</a>', true],
    ['task.xml', '<?xml version="1.0"?><a>中文</a>', '<?xml version="1.0"?><b>中文</b>', false, inUtf16],
    ['old.xhtml', `<?xml version="1.0"?>${page('gb2312')}`, `<?xml version="1.0"?>${page('utf-8')}`, true],
    ['a.css', '@charset "gbk";\n/* 中文 */', '@charset "utf-8";\n/* 中文 */', true],
    ['a.py', '#!/usr/bin/python2\n# coding: gbk\nprint "中文"', 'print("中文")', true],
    ['port.py', '# -*- coding: cp936 -*-\nport = 80 # 中文', '# -*- coding: cp936 -*-\nport = 81 # 中文', false],
    ['config.ini', '; 中文\nport=80', '; 中文\nport=81\ncharset=utf8', false],
    ['site.conf', '<VirtualHost *>\n# 中文', '# port\n<VirtualHost *>\n# 中文', false],
  ] as const) {
    // The edit replaces the entire old text, so both ways lead to the same new content and must
    // come to the same decision.
    for (const change of ['edit', 'write']) {
      put(filePath, encode(before))
      if (change === 'edit') await fs['fs.edit_file']({ filePath, oldString: before, newString: after, ...turn })
      else await fs['fs.write_file']({ filePath, data: after })
      // A mark at the start is accepted either way, so it is removed before the comparison.
      const text = get(filePath).toString().replace('\ufeff', '')
      if (isUtf8) expect(text, `${filePath}, ${change}`).toBe(after)
      else expect(get(filePath), `${filePath}, ${change}`).toEqual(encode(after))
    }
  }
  // This kind of file has no place to declare an encoding. The answer to the read therefore
  // mentions `toUtf8=true`, the explicit way to convert it.
  for (const encode of [inGbk, inUtf16]) {
    put('.gitignore', encode('中文\n'))
    const { about } = (await fs['fs.read_file']({ filePath: '.gitignore' })) as { about?: string }
    expect(about).toContain('toUtf8=true')
    await fs['fs.write_file']({ filePath: '.gitignore', data: '中文\ndist\n', toUtf8: true })
    expect(get('.gitignore').toString()).toBe('中文\ndist\n')
  }
})

test.each(places)('a new text is stored as it says itself, and edited in that, %s', async (place) => {
  const { fs, put, get } = openWorkspace(place)
  const page = (charset: string) => `<!DOCTYPE html>\n<meta charset="${charset}">\n<body>十中文開始`
  // The third value is the encoding expected on disk. `gb2312` is stored as GBK, and the Korean
  // label of Outlook as EUC-KR. A template placeholder or an unknown name falls back to UTF-8, and
  // so does the YAML file, where such a comment does not bind anyone, unlike in Python.
  for (const [filePath, text, encoding] of [
    ['new.html', page('gb2312'), 'gbk'],
    ['neu.htm', page('Shift_JIS').replace('開始', 'ひらがな'), 'shift_jis'],
    ['big5.html', page('big5'), 'big5'],
    ['list.asp', `<%@LANGUAGE="VBSCRIPT" CODEPAGE="936"%>\n${page('gb2312')}`, 'gbk'],
    ['a.py', '# -*- coding: latin-1 -*-\nprint "Größe"', 'latin1'],
    ['task.xml', '<?xml version="1.0" encoding="UTF-16"?>\n<a>中文</a>', 'utf-16le'],
    ['template.html', page('{{charset}}'), 'utf-8'],
    ['unknown.html', page('x-none'), 'utf-8'],
    ['outlook.htm', page('ks_c_5601-1987').replace('開始', '한글'), 'euc-kr'],
    ['import.yaml', '# source encoding: gbk\nname: 中文', 'utf-8'],
  ] as const) {
    // `fatal` makes bytes that do not fit the encoding throw instead of turning into replacement
    // characters. The decoder also drops a byte order mark, so the comparison holds with or
    // without one.
    const stored = () => new TextDecoder(encoding, { fatal: true }).decode(get(filePath))
    // An empty file that already exists has no encoding of its own, so the new text decides as if
    // the file were new.
    if (filePath === 'big5.html') put(filePath, '')
    await fs['fs.write_file']({ filePath, data: text })
    expect(stored(), filePath).toBe(text)
    // The edit names no encoding. It has to find the last four characters in the stored text and
    // write the result back in the same encoding.
    await fs['fs.edit_file']({ filePath, oldString: text.slice(-4), newString: `${text.slice(-4)}!` })
    expect(stored(), filePath).toBe(`${text}!`)
  }
})

test.each(places)('the encoding that an agent names for a file counts for it alone, and lasts, %s', async (place) => {
  const { fs, put, get, runAs } = openWorkspace(place)
  const big5 = (port: string) => Buffer.from(`\xa4\x51\xa4\xa4\xa4\xe5\xb6\x7d\xa9\x6c\n${port}`, 'latin1') // 十中文開始
  const filePath = 'big5.txt'
  put(filePath, big5('8080'))
  // The third argument of `runAs` marks the work as done by the user and not by an agent.
  const byUser = <T>(work: () => Promise<T>) => runAs({}, work, true)
  await fs['fs.read_file']({ filePath, encoding: 'big5' })
  // No encoding is named any more, yet this read and the write after it go on using Big5.
  const quoted = { filePath, shownChars: 100 }
  expect(await fs['fs.read_file'](quoted)).toMatchObject({ data: '十中文開始\n8080', encoding: 'big5' })
  await fs['fs.write_file']({ filePath, data: '十中文開始\n9090' })
  expect(get(filePath)).toEqual(big5('9090'))

  // The choice of the agent does not reach the user, for whom the same bytes are still recognised
  // as GBK.
  expect(await byUser(() => fs['fs.read_file']({ filePath }))).toMatchObject({ encoding: 'gbk' })
  // Typed before the file came to be in Big5.
  await byUser(() => fs['fs.write_file']({ filePath, data: '十中文開始 ✓', encoding: 'utf8' }))
  expect(get(filePath).toString()).toBe('十中文開始 ✓')
})

test.each(places)('a table in another encoding is read in it, or in the one that was asked for, %s', async (place) => {
  const { fs, put } = openWorkspace(place)
  const row = Buffer.from('\xd0\xd5\xc3\xfb,1\r\n', 'latin1') // 姓名,1
  put('表.csv', Buffer.concat(Array(5).fill(row)))
  for (const encoding of [undefined, 'gbk', 'none'])
    expect(await fs['fs.read_file']({ filePath: '表.csv', encoding, offset: 8, maxBytes: 11 })).toMatchObject({
      ...{ data: '姓名,1\r\n姓\ufffd', encoding: 'gbk', offset: 8 },
      about: expect.stringContaining('写入时也按它存'),
    })
  const fromWithinName = await fs['fs.read_file']({ filePath: '表.csv', offset: 9 })
  expect(fromWithinName.data).toMatch(/^\ufffd名,1\r\n姓名/)
  put('big5.txt', Buffer.from('\xa4\xa4\xa4\xe5\xa4\xa4\xa4\xe5\n', 'latin1'))
  expect(await fs['fs.read_file']({ filePath: 'big5.txt', encoding: 'big5' })).toMatchObject({ data: '中文中文\n' })
  put('kunden.csv', Buffer.from('Name;Ort\r\nM\xfcller;K\xf6ln\r\nJo\xe3o;Fun\xe7\xe3o\r\n', 'latin1'))
  put('ficha.txt', Buffer.from('Tradu\xe7\xe3o\n', 'latin1'))
  expect(await fs['fs.read_file']({ filePath: 'ficha.txt' })).toMatchObject({ data: 'Tradução\n' })
  const western = { data: 'Name;Ort\r\nMüller;Köln\r\nJoão;Função\r\n', encoding: 'windows-1252' }
  expect(await fs['fs.read_file']({ filePath: 'kunden.csv' })).toMatchObject(western)
  put('unicode.txt', Buffer.from('\ufeffname\t1\r\n', 'utf16le'))
  // 12 bytes of UTF-16 are the mark (2), the four letters (8) and the tab (2).
  expect(await fs['fs.read_file']({ filePath: 'unicode.txt', maxBytes: 12 })).toMatchObject({
    ...{ data: '\ufeffname\t', encoding: 'utf16le' },
    about: expect.stringContaining('写入时也按它存'),
  })
  // None of these may be taken for another encoding: two are UTF-8 with a single damaged byte, and
  // the third has a zero byte as binary data does. They are shown as UTF-8 with replacement
  // characters.
  for (const bytes of [
    Buffer.concat([Buffer.from('日志\n'), Buffer.from([0xff]), Buffer.from('一行\n中文\n')]),
    Buffer.concat([Buffer.from('Köln '), Buffer.from([0xff])]),
    Buffer.from('PK\0\xd0\xd5\xd0\xd5\xd0\xd5', 'latin1'),
  ]) {
    put('other', bytes)
    expect(await fs['fs.read_file']({ filePath: 'other' })).toMatchObject({ data: bytes.toString(), encoding: 'utf8' })
  }
})

test.each(places)('a table or script that would be garbled is written with a word on that, %s', async (place) => {
  const { fs } = openWorkspace(place)
  const aboutWriting = async (filePath: string, data: string) => {
    const { about } = (await fs['fs.write_file']({ filePath, data, ...turn })) as { about?: string }
    return about
  }
  // Windows programs may read these files in the local code page. Tables and PowerShell scripts
  // get the advice to add a byte order mark, batch files to switch the code page first. The
  // extension `.BAT` counts in capitals as well.
  expect(await aboutWriting('名单.csv', '姓名\n张三\n')).toContain('BOM')
  expect(await aboutWriting('run.ps1', 'mkdir 桌面\n')).toContain('BOM')
  expect(await aboutWriting('run.BAT', '@echo off\nmkdir 桌面\n')).toContain('@chcp 65001')
  // No remark is due where the mark or the `chcp` line is already there, where the text is plain
  // ASCII, or where the kind of file is not concerned.
  for (const [path, data] of [
    ['名单.csv', '\ufeff姓名\n'],
    ['a.csv', 'name\n'],
    ['run.bat', '@echo off\r\nchcp 65001 >nul\r\nmkdir 桌面\r\n'],
    ['名单.txt', '姓名\n'],
  ] as const)
    expect(await aboutWriting(path, data), path).toBeUndefined()

  await aboutWriting('edited.bat', 'mkdir a\n')
  const edit = (oldString: string, newString: string) =>
    fs['fs.edit_file']({ filePath: 'edited.bat', oldString, newString, ...turn })
  // This edit brings the first non-ASCII characters into the script, so it is the one that gets
  // the remark. The next edit merely exchanges such characters and is left without.
  expect(await edit('a', '桌面')).toMatchObject({ about: expect.stringContaining('@chcp 65001') })
  expect(await edit('桌面', '文档')).not.toHaveProperty('about')
})

test.each(places)('no edit leaves a notebook that does not open, %s', async (place) => {
  const { fs, put, get } = openWorkspace(place)
  const notebook = '{"cells": [{"source": ["load(1)"]}]}'
  put('a.ipynb', notebook)
  const edit = (newString: string, filePath = 'a.ipynb') =>
    fs['fs.edit_file']({ filePath, oldString: 'load(1)', newString, ...turn })
  const broken = { code: 'FS_WRITE_BROKEN_NOTEBOOK' }
  // The passage sits inside a JSON string, so bare quotes would end that string early and break
  // the file. With the quotes escaped the same change is accepted.
  await expect(edit('load("x")')).rejects.toMatchObject(broken)
  await expect(fs['fs.write_file']({ filePath: 'b.ipynb', data: 'load("x")', ...turn })).rejects.toMatchObject(broken)
  expect(get('a.ipynb').toString()).toBe(notebook)
  expect(await edit('load(\\"x\\")')).toMatchObject({ ok: true })
  // This notebook is invalid before the edit: a comma and the closing brackets are missing.
  // Refusing edits here would make it impossible to mend.
  put('torn.ipynb', '{"cells": ["load(1)" "b"')
  expect(await edit('load(2)', 'torn.ipynb')).toMatchObject({ ok: true })
})

test.each(places)('edits of one file at the same time all arrive, %s', async (place) => {
  const { fs, put, get, root } = openWorkspace(place)
  // The dot ends each name, so `item1.` does not also match the start of `item10.`.
  const names = Array.from({ length: 20 }, (_, i) => `item${i}.`)
  put('a.txt', names.join('\n'))
  symlinkSync('a.txt', join(root, 'link.txt'))
  // All edits start at once, and one that overlooked another's result would bring back a
  // lower-case name. The first edit fails, and that must not hold up those behind it. On this
  // machine every second edit goes through the symlink, so taking turns by path alone would not be
  // enough.
  await Promise.all([
    fs['fs.edit_file']({ filePath: 'a.txt', oldString: 'no such text', newString: '' }),
    ...names.map((name, i) => {
      const filePath = place === 'here' && i % 2 ? 'link.txt' : 'a.txt'
      return fs['fs.edit_file']({ filePath, oldString: name, newString: name.toUpperCase() })
    }),
  ])
  expect(get('a.txt').toString()).toBe(names.join('\n').toUpperCase())
})

test.each(places)('what others put into a file since the agent saw it is not replaced unseen, %s', async (place) => {
  // The start of the turn, which the test moves by hand instead of waiting.
  let createdAt = 0
  const turnUndo = { getRecord: () => ({ createdAt }) } as unknown as HandlerContextFacts['turnUndo']
  const { fs, put, get } = openWorkspace(place, { turnUndo })
  const write = (data: string) => fs['fs.write_file']({ filePath: 'a.txt', data, ...turn })
  const edit = (oldString: string, newString: string) =>
    fs['fs.edit_file']({ filePath: 'a.txt', oldString, newString, ...turn })
  put('a.txt', 'old')
  await fs['fs.read_file']({ filePath: 'a.txt' })
  // The first write after a change from outside is refused; the same write repeated goes through,
  // now that the agent has been told. This holds for one change only: the second round starts with
  // a new one and is refused again.
  for (const text of ['typed elsewhere', 'typed there again']) {
    put('a.txt', text)
    await expect(write('new')).rejects.toMatchObject({ code: 'FILE_NOT_SEEN' })
    expect(get('a.txt').toString()).toBe(text)
    await write('new') // knowingly
  }
  expect(await edit('new', 'newer')).toMatchObject({ ok: true })
  await write('one\ntwo')
  // An edit changes its own place in the newest text, and shows the agent nothing of the rest.
  put('a.txt', 'one\ntwo\ntyped elsewhere')
  // The edit is accepted although the file has changed since, because it touches its own passage
  // only. It does not count as having seen the third line, so replacing the whole file is refused
  // right after it.
  expect(await edit('one', '1')).toMatchObject({ ok: true })
  await expect(write('1\n2')).rejects.toMatchObject({ code: 'FILE_NOT_SEEN' })
  expect(get('a.txt').toString()).toBe('1\ntwo\ntyped elsewhere')

  // The next turn may still have its own text before it, in an answer.
  createdAt = Date.now() + 1000
  await write('a letter')
  put('a.txt', 'a letter, mended by hand')
  // Puts the start of a later turn after everything that was done so far.
  createdAt += 1000
  await expect(write('a letter, and a greeting')).rejects.toMatchObject({ code: 'FILE_NOT_SEEN' })
})

test('what the user saves while an agent is at work is not replaced unseen, also after an edit of it', async () => {
  // The save by the user calls `noteUserWrite`, so the record needs it here, even if it does
  // nothing.
  const turnUndo = {
    getRecord: () => ({ createdAt: 0 }),
    noteUserWrite() {},
  } as unknown as HandlerContextFacts['turnUndo']
  const { fs, root, runAs } = openWorkspace('here', { turnUndo })
  const [filePath, scope] = ['plan.md', { runWorkspaceRoot: root }]
  await runAs(scope, () => fs['fs.write_file']({ filePath, data: 'Monday: Porto' }), true)
  // The edit succeeds on the text that the user saved but does not reveal it. Without the refusal
  // below, `Porto` would be lost and the agent would never have read it.
  await fs['fs.edit_file']({ filePath, oldString: 'Monday', newString: 'Tuesday', ...turn })
  const write = fs['fs.write_file']({ filePath, data: 'Tuesday', ...turn })
  await expect(write).rejects.toMatchObject({ code: 'FILE_NOT_SEEN' })
})

test.each(places)('a file that the agent has read in part is not replaced by that part, %s', async (place) => {
  const { fs, put, get } = openWorkspace(place)
  const chapter = Array.from({ length: 1500 }, (_, i) => `第${i}段：大海是灰色的。\n`).join('')
  const write = (data: string) => fs['fs.write_file']({ filePath: 'ch7.md', data })
  // Reads from an offset, shortens the result as the agent would get it, and records that
  // shortened part as shown. The returned offset says where to read on and is undefined once the
  // end is reached.
  const readOn = async (runId: string, offset: number) => {
    const shown = capToolResultValue(await fs['fs.read_file']({ filePath: 'ch7.md', offset })) as {
      nextOffset?: number
    }
    noteShownToAgent('', runId, shown)
    return shown.nextOffset
  }
  put('ch7.md', chapter)
  // The chapter is too long to be shown at once, so this is the offset of the second part, which
  // is needed again further down.
  const next = await readOn('first', 0)
  await expect(write('the beginning')).rejects.toMatchObject({ code: 'FILE_SEEN_IN_PART' })
  expect(get('ch7.md').toString()).toBe(chapter)
  expect(await write('knowingly')).toMatchObject({ ok: true })

  put('ch7.md', chapter)
  // Reads part after part to the end. What another run is shown of another file in between must
  // not interrupt this count.
  for (let at: number | undefined = 0; at !== undefined; ) {
    at = await readOn('second', at)
    // Another worker of the same plan reads its own chapter meanwhile.
    noteShownToAgent('', 'beside', { path: '/ch8.md', data: 'half', encoding: 'utf8', offset: 0, size: 8 })
  }
  // Looks at one part again after the whole file has been seen. That must not turn it back into a
  // file seen in part.
  await readOn('second', next!)
  expect(await write('all of it, revised')).toMatchObject({ ok: true })

  // The answer to the last question has the revised beginning, and the next one is to save it.
  put('ch7.md', chapter)
  await readOn('third', 0)
  // A new run begins with another file. What the run before it saw of the chapter still counts as
  // a part, so the write is refused.
  noteShownToAgent('', 'fourth', { path: '/notes.md', data: 'n', encoding: 'utf8', offset: 0, size: 1 })
  await expect(write('the beginning, revised')).rejects.toMatchObject({ code: 'FILE_SEEN_IN_PART' })
})

test.each(places)('a remark in place of the rest replaces it only at the second attempt, %s', async (place) => {
  const { fs, put, get } = openWorkspace(place)
  const code = 'export const a = 1\n'.repeat(20)
  const cut = 'export const a = 2\n  // ... rest of the code unchanged\n'
  const write = (data: string) => fs['fs.write_file']({ filePath: 'a.ts', data })
  put('a.ts', code)
  // Nothing of the old code is in the new text except for the promise that it is unchanged. Taken
  // literally, the write would delete 19 of the 20 lines.
  await expect(write(cut)).rejects.toMatchObject({ code: 'REST_LEFT_OUT', retryable: false })
  const edit = { filePath: 'a.ts', oldString: code, newString: '[其余内容保持不变]\n' }
  // A new turn forgets the refusal, so the edit with the same kind of remark is refused as a first
  // attempt. The write after it, in the same turn, counts as the second one and passes.
  noteTurnBegun('')
  await expect(fs['fs.edit_file'](edit)).rejects.toMatchObject({ code: 'REST_LEFT_OUT' })
  expect(get('a.ts').toString()).toBe(code)
  expect(await write(cut)).toMatchObject({ ok: true })
  // The new turn makes the next write a first attempt again, so it passes because the file already
  // contains the remark and not because of an earlier refusal.
  noteTurnBegun('')
  expect(await write('// ... rest of the code unchanged\n'), 'it was there before').toMatchObject({ ok: true })
  // Remarks in several languages and comment styles, with and without dots, long ones, and two
  // from prose without any comment sign. The old file and a new turn before each make every one of
  // them a first attempt.
  for (const text of [
    '// 以下代码保持不变',
    '# 其余代码同上',
    '  /* ……（省略未修改的部分）…… */',
    '{/* ... */}',
    '<!-- existing code -->',
    '# everything else stays the same',
    '// Resto del código...',
    '{/* Остальное без изменений… */}',
    '（以下章节省略）',
    '... rest of the chapter ...',
    '// All other functions (f2 through f150) remain exactly as they were before, so they are not repeated in this file',
    '// 其余函数（f2 到 f150）与原文件完全相同，这里为了节省篇幅没有重复列出，请保留它们原来的内容',
  ]) {
    put('a.ts', code)
    noteTurnBegun('')
    await expect(write(`a\r\n${text}\r\n`), text).rejects.toMatchObject({ code: 'REST_LEFT_OUT' })
  }
  // Lines that resemble such a remark but are ordinary content: spread syntax, quoted dots,
  // progress messages, headings, and sentences that merely contain the words.
  for (const text of [
    'const rest = [...existing]',
    '  ...unchanged,',
    '// ...args are passed on',
    '// define("...", ...)',
    '# Loading the data...\nload()',
    '# Remaining work',
    '## 剩余任务',
    '// 超出时显示省略号',
    'The rest of it is unchanged ...',
    '// Whoever has read the rest of the book knows that the ending was changed',
  ]) {
    put('a.ts', code)
    expect(await write(`${text}\n`), text).toMatchObject({ ok: true })
  }

  // Much shorter than the text it replaces, and with dots at the end of a heading, yet it is a
  // real text and no remark on missing parts.
  put('novel.md', '大海是灰色的。\n'.repeat(20))
  const shorter = { filePath: 'novel.md', data: '## 他终于回来了……\n天亮了。\n' }
  expect(await fs['fs.write_file'](shorter), 'a heading').toMatchObject({ ok: true })

  const functions = Array.from({ length: 9 }, (_, i) => `function f${i}() {\n  return ${i}\n}\n`)
  const put9 = () => put('a.ts', functions.join('\n'))
  put9()
  noteTurnBegun('')
  // Length is no excuse: the nine functions have 269 characters and the added lines alone 693, but
  // eight of the functions are gone and the remark stands in their place.
  const grown = `${functions[0]}// ... existing code ...\n\n${'more()\n'.repeat(99)}`
  await expect(write(grown), 'what is new is longer').rejects.toMatchObject({ code: 'REST_LEFT_OUT' })
  // Here the remark is true of what follows: seven or eight of the nine functions are still in the
  // text, in one case with another indentation. What was removed is not what the remark stands
  // for.
  for (const [change, text] of [
    ['code is removed elsewhere', ['// The remaining functions are unchanged since 2019', ...functions.slice(0, 7)]],
    [
      'code is indented anew',
      ['if (on) {\n  // 原有逻辑不变', ...functions.slice(0, 7).map((each) => each.replace(/^/gm, '  '))],
    ],
    ['it stands beside new code', [...functions.slice(0, 8), '// 其余情况保持不变\nelse keep()\nend()\n']],
  ] as const) {
    put9()
    noteTurnBegun('')
    expect(await write(text.join('\n')), change).toMatchObject({ ok: true })
  }
})

test('no conversation replaces what it has never seen, only what the commands of its turn have made', async () => {
  // One object that the handlers look at on each call, so changing its fields below changes the
  // turn that is under way.
  const record = { createdAt: 0, shellMutated: true }
  const turnUndo = { getRecord: () => record } as unknown as HandlerContextFacts['turnUndo']
  const { fs, root, put, get } = openWorkspace('here', { turnUndo })
  const write = (filePath: string) => fs['fs.write_file']({ filePath, data: 'Tuesday', ...turn })
  const names = ['notes.md', 'unseen.md', 'moved.md', 'quoted.md']
  for (const name of names) put(name, 'Monday')
  put('empty.md', '')
  // The agent has not read this file, but it was modified after the start of the turn, and
  // commands have run in it. It is therefore taken for their result.
  expect(await write('notes.md'), 'by a command of this turn').toMatchObject({ ok: true })

  // The file was read before it changed, so the change is known to have come later. That commands
  // ran in the turn does not excuse overwriting it.
  await fs['fs.read_file']({ filePath: 'quoted.md', shownChars: 100 })
  put('quoted.md', 'Monday, mended by hand')
  await expect(write('quoted.md')).rejects.toMatchObject({ code: 'FILE_NOT_SEEN' })

  // Without a command in this turn, the recent change must have come from somebody else.
  record.shellMutated = false
  await expect(write('unseen.md'), 'saved by the user meanwhile').rejects.toMatchObject({ code: 'FILE_NOT_SEEN' })
  record.shellMutated = true
  const moved = join(root, 'moved.md')
  // Puts the start of the turn just after the last change of the content. The file is then older
  // than the turn.
  record.createdAt = statSync(moved).mtimeMs + 1
  // Changing the mode renews ctime and leaves mtime alone, as moving a file does. The loop runs
  // until ctime has reached the start of the turn, so a check by ctime alone would take the file
  // for new.
  while (statSync(moved).ctimeMs < record.createdAt) chmodSync(moved, 0o600)
  await expect(write('moved.md')).rejects.toMatchObject({ code: 'FILE_NOT_SEEN' })

  expect(names.map((name) => get(name).toString())).toEqual(['Tuesday', 'Monday', 'Monday', 'Monday, mended by hand'])
  // Each refused write passes when it is repeated. `empty.md` was not tried before and passes at
  // once, as an empty file has nothing to lose.
  for (const name of [...names, 'empty.md']) expect(await write(name)).toMatchObject({ ok: true })
})

test.each(places)(
  'of two conversations at work at once, neither replaces the result of the other unseen, %s',
  async (place) => {
    const turnUndo = { getRecord: () => ({ createdAt: 0 }) } as unknown as HandlerContextFacts['turnUndo']
    const { fs, get, root, runAs } = openWorkspace(place, { turnUndo })
    // Runs the write within the named conversation, and the text says which one it came from.
    const write = (sessionId: string) =>
      runAs({ sessionId, runWorkspaceRoot: place === 'here' ? root : `ssh://ann@box${root}` }, () =>
        fs['fs.write_file']({ filePath: 'report.md', data: `by ${sessionId}`, ...turn }),
      )
    await write('Porto')
    // The first conversation has created the file, and the second has not read it. Having written
    // last, the first may then write again without reading.
    await expect(write('Lisbon')).rejects.toMatchObject({ code: 'FILE_NOT_SEEN' })
    expect(get('report.md').toString()).toBe('by Porto')
    expect(await write('Porto')).toMatchObject({ ok: true })
  },
)

test.each(places)('where nothing can be taken back, no agent replaces a file unseen, %s', async (place) => {
  const { fs, put, get } = openWorkspace(place)
  // There is a session but no turn id, so there is no record to restore the old text from.
  const write = (data: string) => fs['fs.write_file']({ filePath: 'orders.txt', data, undoSessionId: 's' })
  put('orders.txt', "Ann's order")
  // This refusal is followed by a read and by another change from outside, so the next write is
  // refused anew. The one after that repeats the attempt with nothing changed in between and
  // passes.
  await expect(write("Bob's order")).rejects.toMatchObject({ code: 'FILE_NOT_SEEN' })
  await fs['fs.read_file']({ filePath: 'orders.txt' })
  put('orders.txt', "Ann's order, mended by hand")
  await expect(write("Ann's order and Bob's")).rejects.toMatchObject({ code: 'FILE_NOT_SEEN' })
  expect(get('orders.txt').toString()).toBe("Ann's order, mended by hand")
  expect(await write('both'), 'knowingly').toMatchObject({ ok: true })
  expect(await write('both, later')).toMatchObject({ ok: true })

  // An edit shows its agent nothing of the rest.
  put('letter.txt', 'Dear Mr Smith, by hand')
  const letter = { filePath: 'letter.txt', undoSessionId: 's' }
  await fs['fs.edit_file']({ ...letter, oldString: 'Smith', newString: 'Smyth' })
  await expect(fs['fs.write_file']({ ...letter, data: 'Dear Mr Smyth' })).rejects.toMatchObject({
    code: 'FILE_NOT_SEEN',
  })
})

test.each(places)('a write that must not be leaves the file alone, %s', async (place) => {
  const { dir, fs, put, get, captured, asked } = openWorkspace(place)
  // Attachments lie in the data folder of this machine, or in the home folder of the host, so the
  // same rule is tried at both places.
  const library = join(dir, place === 'here' ? 'data/gateway-readable/attachments' : 'home/.zolvar/attachments')
  put('secret.txt', 'old')
  put('folder/a.txt', 'old')
  writeFiles(library, { '1-report.md': 'old' })
  // Each call must fail with the code for its own reason: a declined permission, a folder as the
  // target, text for a document format (capitals included), missing data in either encoding, a
  // path outside the roots, and a stored attachment.
  for (const [params, code] of [
    [{ filePath: 'secret.txt', data: 'x' }, 'SANDBOX_DECLINED'],
    [{ filePath: 'folder', data: 'x' }, 'UNDO_SNAPSHOT_UNAVAILABLE'],
    [{ filePath: '总结.docx', data: '一、工作' }, 'FS_WRITE_NOT_TEXT'],
    [{ filePath: 'Report.PDF', data: '# Report' }, 'FS_WRITE_NOT_TEXT'],
    [{ filePath: 'folder/a.txt' }, 'FS_WRITE_INVALID_DATA'],
    [{ filePath: 'folder/a.txt', encoding: 'base64' }, 'FS_WRITE_INVALID_DATA'],
    [{ filePath: '/etc/zolvar-test', data: 'x' }, 'PATH_NOT_ALLOWED'],
    [{ filePath: join(library, '1-report.md'), data: 'x' }, 'ATTACHMENT_IS_A_COPY'],
  ] as const)
    await expect(fs['fs.write_file']({ ...params, ...turn }), params.filePath).rejects.toMatchObject({ code })
  expect([get('secret.txt'), get('folder/a.txt')].join()).toBe('old,old')
  // Undo must not get an entry for a write that did not take place.
  expect(captured).toEqual([])
  const attachment = await fs['fs.read_file']({ filePath: join(library, '1-report.md') })
  expect(attachment).toMatchObject({ data: 'old', about: expect.stringContaining('副本') })
  // A folder of this machine can still become a root; on a host the roots stand.
  expect(asked.includes('/etc/zolvar-test')).toBe(place === 'here')
})

test('a project that is moved while a turn works in it is not made anew; the default workspace is', async () => {
  // Filled in only after `openWorkspace` has returned, since the root is not known before. The
  // function passed in reads it on each call.
  let workspace = ''
  const { dir, root, fs } = openWorkspace('here', { getWorkspaceTarget: () => parseWorkspaceInput(workspace) })
  workspace = root
  renameSync(root, join(dir, 'moved'))
  const missing = { code: 'WORKSPACE_MISSING', message: expect.stringContaining(root) }
  // A write normally creates the folders that lead to its file. Without this refusal it would
  // build an empty project at the old place, while the real one is in `moved`.
  await expect(fs['fs.write_file']({ filePath: 'new/a.txt', data: 'x', ...turn })).rejects.toMatchObject(missing)
  await expect(fs['fs.mkdir']({ dirPath: 'new' })).rejects.toMatchObject(missing)
  // A path outside the workspace does not depend on it, and there the missing folders are still
  // created. The listing below shows that `ws` has not come back.
  await fs['fs.write_file']({ filePath: join(dir, 'own/elsewhere/a.txt'), data: 'x', ...turn })
  expect(readdirSync(dir).sort()).toEqual(['moved', 'own'])

  // The default workspace lies in the home folder, so the home is moved into `own`, where writing
  // is allowed. Its folder does not exist yet and is created by the write.
  vi.stubEnv('HOME', join(dir, 'own'))
  workspace = join(dir, 'own/.zolvar/workspace')
  expect(await fs['fs.write_file']({ filePath: 'a.txt', data: 'x', ...turn })).toMatchObject({ ok: true })
})

test('a write is told to whoever keeps an index or diagnostics', async () => {
  const told: unknown[] = []
  // Records the name of the service and all arguments, so the list also shows the order in which
  // they were told.
  const tell = (who: string) => ({ notifyFileSaved: (...args: unknown[]) => void told.push([who, ...args]) })
  const lspDiagnostics = {
    // Throws after it has recorded the call: a failing diagnostics service must not make the write
    // fail, nor keep the others from being told. Of the SSH access just its presence is recorded.
    async scheduleFileDiagnosticsRefresh(root: string, path: string, sshExec?: unknown) {
      told.push(['lsp', path, root, sshExec && 'ssh'])
      throw new Error('no server')
    },
    invalidateCacheForPath: (path: string) => void told.push(['lsp cache', path]),
  }
  const services = {
    graphIncremental: tell('graph'),
    codebaseIncremental: tell('codebase'),
    lspDiagnostics,
    lspDiagnosticsOf: () => lspDiagnostics,
  } as unknown as HandlerContextFacts

  const here = openWorkspace('here', services)
  const path = join(here.root, 'a.ts')
  await here.fs['fs.write_file']({ filePath: 'a.ts', data: 'x' })
  const own = join(here.dir, 'own/b.ts')
  // This file is on this machine but outside the workspace. Diagnostics then merely drop what they
  // have cached for it, and the two indexes are told without a root.
  await here.fs['fs.write_file']({ filePath: `local:${own}`, data: 'x' })
  expect(told).toEqual([
    ['lsp', path, here.root, undefined],
    ['graph', path, here.root],
    ['codebase', path, here.root],
    ['lsp cache', own],
    ['graph', own, undefined],
    ['codebase', own, undefined],
  ])

  // Emptied in place, as the services hold this same array.
  told.length = 0
  const host = openWorkspace('on a host', services)
  await host.fs['fs.write_file']({ filePath: 'a.ts', data: 'x' })
  // For a file on a host only the diagnostics are told, with the means to run commands there. The
  // two indexes hear nothing of it.
  expect(told).toEqual([['lsp', join(host.root, 'a.ts'), host.root, 'ssh']])
})
