// The chat channels on disk: each bot's credentials, and which session each of its conversations has.
// Every operation reads the file anew and every change is one synchronous write, so two never interleave.
import { codedError } from '../../foundation/base/coded-error.ts'
import { randomSuffix } from '../../foundation/base/random-suffix.ts'
import { fieldsOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { createSecretStore, type SecretEncryptor } from '../../foundation/home/secret-store.ts'
import { CHANNELS_FILE } from '../../foundation/home/user-data-dir.ts'
import { normalizeWorkspacePath } from '../../foundation/workspace/target.ts'

export const CONVERSATION_LIMIT = 500
const CORRUPT = 'CHANNEL_STORE_CORRUPT'

export interface ConversationEntry {
  sessionId: string
  /** Where the conversation has switched to. Empty: the channel's default. */
  workspacePath: string
  updatedAt: number
}

interface ChannelRecord {
  id: string
  kind: 'wecom'
  name: string
  enabled: boolean
  botId: string
  secretEnc: string
  workspacePath: string | null
  welcomeText: string
  createdAt: number
  updatedAt: number
  conversations: Map<string, ConversationEntry>
}

export interface ChannelView extends Omit<ChannelRecord, 'secretEnc' | 'conversations'> {
  hasSecret: boolean
  conversationCount: number
}

/** What is left out stays as it is. */
export interface ChannelPatch {
  name?: string
  botId?: string
  secret?: string
  workspacePath?: string | null
  welcomeText?: string
  enabled?: boolean
}

export interface ChannelStoreOptions {
  userData: string
  secretStorage: SecretEncryptor
  log(line: string): void
}

export type ChannelStore = ReturnType<typeof createChannelStore>

export const channelNotFound = () => codedError('CHANNEL_NOT_FOUND', '频道不存在')

const timeOf = (value: unknown) => Number(value) || 0

function required(value: string | undefined, complaint: string) {
  if (!trimmed(value)) throw codedError('INVALID_PARAMS', complaint)
  return trimmed(value)
}

function conversationsOf(stored: unknown) {
  const entries = Object.entries(fieldsOf(stored)).map(([key, value]): [string, ConversationEntry] => {
    const { sessionId, workspacePath, updatedAt } = fieldsOf(value)
    return [key, { sessionId: textOf(sessionId), workspacePath: textOf(workspacePath), updatedAt: timeOf(updatedAt) }]
  })
  return new Map(entries.filter(([key, { sessionId }]) => key && sessionId))
}

const recordOf = (stored: Record<string, unknown>): ChannelRecord => ({
  id: textOf(stored.id),
  kind: 'wecom',
  name: textOf(stored.name),
  enabled: stored.enabled !== false,
  botId: textOf(stored.botId),
  secretEnc: textOf(stored.secretEnc),
  workspacePath: textOf(stored.workspacePath) || null,
  welcomeText: textOf(stored.welcomeText),
  createdAt: timeOf(stored.createdAt),
  updatedAt: timeOf(stored.updatedAt),
  conversations: conversationsOf(stored.conversations),
})

/** A conversation that is pushed out starts a new session with its next message. */
function storedFormOf(record: ChannelRecord) {
  const newestFirst = [...record.conversations].sort(([, a], [, b]) => b.updatedAt - a.updatedAt)
  return {
    ...record,
    createdAt: record.createdAt || Date.now(),
    updatedAt: record.updatedAt || Date.now(),
    conversations: Object.fromEntries(newestFirst.slice(0, CONVERSATION_LIMIT)),
  }
}

export function createChannelStore({ userData, secretStorage, log }: ChannelStoreOptions) {
  const file = createSecretStore({
    userDataPath: userData,
    fileName: CHANNELS_FILE,
    encryptor: secretStorage,
    log,
    label: 'channels',
    encryptUnavailableMessage: '当前系统无法加密存储凭据，无法保存频道 Secret',
    onCorrupt: 'throw', // read as empty, it would lose every other channel at the next save
    corruptCode: CORRUPT,
  })

  function read() {
    const { channels } = fieldsOf(file.readJson() ?? { channels: [] })
    if (Array.isArray(channels)) return channels.map((stored) => recordOf(fieldsOf(stored))).filter(({ id }) => id)
    const message = `频道配置文件结构不对（${file.filePath}）：缺少 channels 数组`
    log(`[channels] ${message}`)
    throw codedError(CORRUPT, message)
  }

  const write = (records: ChannelRecord[]) => file.writeJson({ version: 1, channels: records.map(storedFormOf) })
  const find = (id: string, records = read()) => records.find((record) => record.id === id)

  const viewOf = ({ secretEnc, conversations, ...shown }: ChannelRecord): ChannelView => ({
    ...shown,
    hasSecret: secretEnc !== '' && file.canEncrypt(),
    conversationCount: conversations.size,
  })

  function save(records: ChannelRecord[], record: ChannelRecord, patch: ChannelPatch) {
    if (patch.botId !== undefined) {
      const botId = required(patch.botId, 'Bot ID 必填')
      // The same names are other people where another company's bot is: none of them may go on with a stranger's chat.
      if (botId !== record.botId) Object.assign(record, { botId, conversations: new Map() })
      if (records.some((other) => other !== record && other.botId === record.botId))
        throw codedError('CHANNEL_DUPLICATE', '该 Bot ID 已存在于其他频道')
    }
    if (patch.secret !== undefined) record.secretEnc = file.encryptSecret(required(patch.secret, 'Secret 不能为空'))
    if (patch.workspacePath !== undefined) record.workspacePath = normalizeWorkspacePath(patch.workspacePath)
    record.name = trimmed(patch.name) || record.name
    record.welcomeText = trimmed(patch.welcomeText ?? record.welcomeText)
    record.enabled = patch.enabled ?? record.enabled
    record.updatedAt = Date.now()
    write(records)
    return viewOf(record)
  }

  /** Counts as activity: the oldest conversations are the first to go. Nothing is kept of one without a session. */
  function changeConversation(id: string, key: string, change: Partial<ConversationEntry>) {
    const records = read()
    const conversations = find(id, records)?.conversations
    const entry = { sessionId: '', workspacePath: '', ...conversations?.get(key), ...change, updatedAt: Date.now() }
    if (!conversations || !entry.sessionId) return
    conversations.set(key, entry)
    write(records)
  }

  return {
    canEncrypt: file.canEncrypt,
    listChannels: () => read().map(viewOf),

    getChannel(id: string) {
      const record = find(id)
      return record ? viewOf(record) : null
    },

    /** The only way on which a secret leaves the store. It is empty when it can't be decrypted. */
    getChannelSecrets(id: string) {
      const record = find(id)
      return record
        ? { botId: record.botId, secret: file.decryptSecret(record.secretEnc), enabled: record.enabled }
        : null
    },

    createChannel(input: ChannelPatch) {
      const botId = required(input.botId, 'Bot ID 必填')
      required(input.secret, 'Secret 必填')
      const createdAt = Date.now()
      const id = `ch_${createdAt.toString(36)}_${randomSuffix()}`
      const record = recordOf({ id, name: `企业微信 ${botId.slice(-6)}`, createdAt })
      return save([...read(), record], record, input)
    },

    updateChannel(id: string, patch: ChannelPatch) {
      const records = read()
      const record = find(id, records)
      if (!record) throw channelNotFound()
      return save(records, record, patch)
    },

    deleteChannel(id: string) {
      const records = read()
      if (!find(id, records)) throw channelNotFound()
      write(records.filter((record) => record.id !== id))
    },

    getConversation: (id: string, key: string) => find(id)?.conversations.get(key) ?? null,
    setConversationSession: (id: string, key: string, sessionId: string) => changeConversation(id, key, { sessionId }),
    touchConversation: (id: string, key: string) => changeConversation(id, key, {}),
    setConversationWorkspace: (id: string, key: string, workspacePath: string) =>
      changeConversation(id, key, { workspacePath }),
  }
}
