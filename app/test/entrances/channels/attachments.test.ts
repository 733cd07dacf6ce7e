/*
 * Covers the way of an attachment from its address to a file in the inbox and a note for the
 * conversation. The first test compares decryption with the service's SDK; the second fetches a
 * batch from a simulated internet and checks the notes, the stored files, the hosts contacted and
 * the clearing of old files. Failures become notes too, so each attachment keeps its place in the
 * result.
 */
import { existsSync, readFileSync, utimesSync } from 'node:fs'
import { basename, join } from 'node:path'
import { decryptFile } from '@wecom/aibot-node-sdk'
import { expect, test } from 'vitest'
import { fetchAttachments, prepareAttachments } from '../../../src/entrances/channels/attachments.ts'
import type { ChannelAttachment } from '../../../src/entrances/channels/wecom/frames.ts'
import { decryptMedia, MAX_MEDIA_BYTES } from '../../../src/entrances/channels/wecom/media.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { startInternet } from '../../fixtures/network/internet.ts'
import { encryptMedia, MEDIA_KEY } from '../../fixtures/servers/wecom-service.ts'

test("media is decrypted as by the service's own client, with each form of its key", () => {
  const hello = Buffer.from('cb81c1c41559addf91999d53bc4dc3956c54acd53515bfecf6cf89e716ecbc7d', 'hex')
  const rawKey = String(Buffer.from(MEDIA_KEY, 'base64'))
  // The key is accepted as base64 with or without its padding, URI-encoded, or as the raw
  // characters.
  for (const key of [MEDIA_KEY, MEDIA_KEY.slice(0, -1), encodeURIComponent(MEDIA_KEY), rawKey])
    expect(String(decryptMedia(hello, key))).toBe('hello')
  // Covers lengths on both sides of each block boundary. Each byte equals the length, so the
  // content itself can look like padding: sixteen bytes of value 16, for instance.
  for (let length = 0; length <= 64; length++) {
    const encrypted = encryptMedia(Buffer.alloc(length, length))
    expect(decryptMedia(encrypted, MEDIA_KEY)).toEqual(decryptFile(encrypted, MEDIA_KEY))
  }
  expect(() => decryptMedia(hello, 'a'.repeat(40))).toThrow('长度 40')
  expect(() => decryptMedia(hello.subarray(1), MEDIA_KEY)).toThrow('不是 16 的倍数')
  // This key has a valid length, so the mistake shows only after decryption.
  expect(() => decryptMedia(hello, 'b'.repeat(32))).toThrow('密钥可能不对')
})

test('each attachment is stored or explained, and none reaches a local address', async () => {
  // A numeric path answers with that many zero bytes, and the file name comes from the header.
  const internet = await startInternet(({ pathname }, response) => {
    if (pathname === '/hop') return response.writeHead(302, { Location: 'http://127.0.0.1/secret' }).end()
    if (pathname === '/gone') return response.writeHead(404).end()
    response.setHeader('Content-Disposition', `attachment; filename*=UTF-8''${encodeURIComponent('报告.pdf')}`)
    response.write(Buffer.alloc(Number(pathname.slice(1)))) // without a declared length
    response.end()
  })
  const userDataPath = tempDir()
  const inbox = join(userDataPath, 'channels-inbox', 'ch')
  const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000)
  const cameAs = (name: string, days: number) => `${daysAgo(days).toISOString().replace(/[:.]/g, '-')}-${name}`
  // Only a file that carries an old arrival time in its name and was not changed later is removed.
  // 'corrected' came nine days ago but was edited a day after, and 'translated' has no time in its
  // name, so both stay.
  const earlier = [
    { name: cameAs('new', 6), changed: 6, stays: true },
    { name: cameAs('old', 8), changed: 8, stays: false },
    { name: cameAs('corrected', 9), changed: 8, stays: true },
    { name: 'translated', changed: 8, stays: true },
  ]
  for (const { name, changed } of earlier) {
    writeFiles(inbox, { [name]: '' })
    utimesSync(join(inbox, name), 0, daysAgo(changed))
  }

  // The size limit is inclusive: one byte more fails. The long name is cut to 65 characters of
  // three bytes, which with '.docx' makes 200 bytes, and the extension survives. Three bytes are
  // not a whole cipher block, so that decryption fails.
  const cases: [path: string, more: Partial<ChannelAttachment>, note: RegExp][] = [
    [`/${MAX_MEDIA_BYTES}`, {}, /Z-报告\.pdf$/],
    ['/1', { name: '../a:b\0.txt' }, /\/ch\/[^/]*Z-\.\._a_b_\.txt$/],
    ['/1', { name: `${'长'.repeat(120)}.docx` }, /Z-长{65}\.docx$/],
    [`/${MAX_MEDIA_BYTES + 1}`, {}, /^\[附件\] 下载失败：附件超过 16MB/],
    ['/gone', {}, /HTTP 404/],
    ['/hop', {}, /附件地址不允许访问/],
    ['', { url: 'http://192.168.1.1/' }, /附件地址不允许访问/],
    ['/3', { aeskey: MEDIA_KEY }, /^\[附件\] 解密失败/],
    ['/9', { kind: 'image' }, /^\[图片\] 解密后不是可识别的图片（9 字节）/],
  ]
  const inTurn = async (attachments: ChannelAttachment[], workspacePath = '') => {
    const inbox = { userDataPath, channelId: 'ch', signal: new AbortController().signal, log() {} }
    return prepareAttachments(await fetchAttachments(attachments, inbox), { userDataPath, workspacePath })
  }
  // The overrides come last, which lets one case replace the whole address. All cases go in as one
  // batch, so the notes also prove that the order is kept.
  const { ledgerNotes, ledgerAttachments, imageParts } = await inTurn(
    cases.map(([path, more]) => ({ kind: 'file', url: `http://media.example${path}`, name: '', aeskey: '', ...more })),
  )
  expect(ledgerNotes).toEqual(cases.map(([, , note]) => expect.stringMatching(note)))
  // Only the first three cases leave a file; the others leave just their note.
  expect(ledgerAttachments.map(({ path }) => readFileSync(join(inbox, basename(path!))).length)).toEqual([
    MAX_MEDIA_BYTES,
    1,
    1,
  ])
  expect(imageParts).toEqual([])
  // Neither the redirect nor the direct local address led to a request.
  expect(new Set(internet.requests.map(({ url }) => url.host))).toEqual(new Set(['media.example']))
  for (const { name, stays } of earlier) expect(existsSync(join(inbox, name)), name).toBe(stays)

  // The tools of a conversation on an SSH host look there, unless a path says otherwise.
  const file: ChannelAttachment = { kind: 'file', url: 'http://media.example/1', name: 'a.txt', aeskey: '' }
  const onHost = await inTurn([file], 'ssh://ann@build/srv')
  expect(onHost.ledgerNotes).toEqual([expect.stringContaining(`[附件] local:${inbox}`)])
})
