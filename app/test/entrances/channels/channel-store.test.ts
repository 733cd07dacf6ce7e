/*
 * Runs the channel store against a real channels.json in a temporary directory. openStore builds
 * the store around a keyring that a test can switch off, and hands back the file's path so that a
 * test can read or plant JSON on disk. Each test then compares the file, or what the store
 * answers, with what was there before.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { CONVERSATION_LIMIT, createChannelStore } from '../../../src/entrances/channels/channel-store.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { BOT } from '../../fixtures/servers/wecom-service.ts'

function openStore() {
  const userData = tempDir()
  const keyring = { available: true }
  const secretStorage = {
    isEncryptionAvailable: () => keyring.available,
    // Reversing the bytes keeps the stored form apart from the plain text, and a second reversal
    // restores it: 's1' becomes '1s' and back.
    encryptString: (text: string) => Buffer.from(text).reverse(),
    decryptString: (bytes: Buffer) => String(bytes.reverse()),
  }
  return {
    store: createChannelStore({ userData, secretStorage, log() {} }),
    file: join(userData, 'channels.json'),
    keyring,
  }
}

test('a change that is refused leaves the file as it was', () => {
  const { store, file, keyring } = openStore()
  const first = store.createChannel({ ...BOT, enabled: false })
  const { id } = store.createChannel({ botId: 'other', secret: 's', name: 'Team' })
  expect(first).toMatchObject({ name: '企业微信 456789', enabled: false, hasSecret: true, workspacePath: null })
  // The channel's own botId is no duplicate, and a blank name leaves 'Team' standing.
  expect(store.updateChannel(id, { botId: 'other', name: ' ', welcomeText: ' hi ' })).toMatchObject({
    name: 'Team',
    welcomeText: 'hi',
  })
  expect(store.getChannelSecrets(id)?.secret).toBe('s')
  store.setConversationSession(id, 'single:ann', 's1')
  // The calls run in order on one channel: the same botId keeps its conversation, a different one
  // drops it.
  const chatsOf = (botId: string) => store.updateChannel(id, { botId }).conversationCount
  expect([chatsOf('other'), chatsOf('of-another-company')], 'whose Ann is somebody else').toEqual([1, 0])
  expect(statSync(file).mode & 0o777).toBe(0o600)

  // Taken after the last successful change, so the refusals below must leave exactly these bytes.
  const before = readFileSync(file, 'utf8')
  expect(() => store.createChannel(BOT)).toThrow('已存在于其他频道')
  expect(() => store.createChannel({ botId: 'third' })).toThrow('Secret 必填')
  expect(() => store.updateChannel(id, { name: 'x', botId: BOT.botId })).toThrow('已存在于其他频道')
  expect(() => store.updateChannel(id, { secret: ' ' })).toThrow('Secret 不能为空')
  expect(() => store.updateChannel(id, { workspacePath: 'ssh://' })).toThrow('工作空间路径无法识别')
  expect(() => store.deleteChannel('none')).toThrow('频道不存在')
  keyring.available = false
  expect(() => store.updateChannel(id, { secret: 'new' })).toThrow('无法保存频道 Secret')
  // Without the keyring the secret counts as absent, although the file still has it.
  expect(store.getChannel(id)?.hasSecret).toBe(false)
  expect(readFileSync(file, 'utf8')).toBe(before)
})

test.each(['{"channels": [', '{"channels": {}}', '[]'])('a damaged file is never written over: %s', (text) => {
  const { store, file } = openStore()
  writeFileSync(file, text)
  expect(() => store.createChannel(BOT)).toThrow(expect.objectContaining({ code: 'CHANNEL_STORE_CORRUPT' }))
  expect(readFileSync(file, 'utf8')).toBe(text)
})

test('the conversation that was used longest ago loses its session', () => {
  const { store, file } = openStore()
  const entries = Array.from({ length: CONVERSATION_LIMIT }, (_, age) => [
    `c${age}`,
    { sessionId: 's', updatedAt: age + 1 },
  ])
  // The channel starts full, with ages from 1 for c0 upwards. Using c0 makes c1, at 2, the oldest,
  // so it gives way when '__proto__' is one entry too many. Touching an unknown key adds nothing,
  // and 'constructor' must not find an inherited property.
  writeFileSync(file, JSON.stringify({ channels: [{ id: 'ch', conversations: Object.fromEntries(entries) }] }))
  store.setConversationWorkspace('ch', 'c0', '/project')
  store.setConversationSession('ch', 'c0', 'replaced')
  store.setConversationSession('ch', '__proto__', 'new')
  store.touchConversation('ch', 'unknown')
  expect(
    ['c0', 'c1', 'c2', '__proto__', 'unknown', 'constructor'].map((key) => store.getConversation('ch', key)),
  ).toMatchObject([
    { sessionId: 'replaced', workspacePath: '/project' },
    null,
    { sessionId: 's' },
    { sessionId: 'new' },
    null,
    null,
  ])
})
