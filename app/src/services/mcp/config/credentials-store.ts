// The tokens and environment values of servers, each encrypted by itself. Every operation reads the file anew.
import { fieldsOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { createSecretStore, type SecretEncryptor } from '../../../foundation/home/secret-store.ts'

export const MCP_SECRETS_FILE = 'mcp-secrets.json'

export interface McpSecrets {
  token: string
  env: Record<string, string>
}

/** What does not decrypt counts as missing, and is named in `undecryptable`. */
export interface McpSecretMeta {
  hasToken: boolean
  envKeys: string[]
  hasEnv: boolean
  undecryptable: string[]
}

export interface McpCredentialsDeps {
  userDataPath: string
  encryptor: SecretEncryptor
  warn(line: string): void
}

export type McpCredentialsStore = ReturnType<typeof createMcpCredentialsStore>

export function createMcpCredentialsStore({ userDataPath, encryptor, warn }: McpCredentialsDeps) {
  const file = createSecretStore({
    userDataPath,
    encryptor,
    fileName: MCP_SECRETS_FILE,
    encryptUnavailableMessage: '当前系统无法加密存储 MCP 凭据',
  })
  // Holds whole lines, so a server is warned about again once the list of names or the reason
  // differs. It lasts as long as this store object.
  const warnings = new Set<string>()

  const readRows = () => new Map(Object.entries(fieldsOf(file.readJson())))

  function warnOnce(serverId: string, names: string[]) {
    const why = file.canEncrypt()
      ? '加密密钥与写入时不同（数据目录或启动方式变了），请在 MCP 设置页重新填写并保存'
      : '当前系统加密不可用'
    const line = `[zolvar:mcp] ${serverId} 已保存的 ${names.join('、')} 无法解密：${why}`
    if (!warnings.has(line)) warn(line)
    warnings.add(line)
  }

  // Decrypts a whole row for both getSecretMeta and loadSecrets. With A readable and B not, `env`
  // holds only A and `undecryptable` is ['B'].
  function readRow(serverId: string) {
    const { tokenEnc, envEnc } = fieldsOf(readRows().get(serverId))
    const decrypt = (encoded: unknown) => file.decryptSecret(textOf(encoded))
    const values = Object.entries(fieldsOf(envEnc)).map(([name, encoded]) => [name, decrypt(encoded)] as const)
    const token = decrypt(tokenEnc)
    // An empty result is the sign of failure here, which works because saveSecrets deletes an
    // emptied variable instead of storing it.
    const undecryptable = values.flatMap(([name, value]) => (value ? [] : name))
    // A token that was never saved is no failure, hence the check that something is stored.
    if (tokenEnc && !token) undecryptable.push('token')
    if (undecryptable.length) warnOnce(serverId, undecryptable)
    return { token, env: Object.fromEntries(values.filter(([, value]) => value)), undecryptable }
  }

  // Decrypts the values to learn which are usable, but passes on only names and flags.
  function getSecretMeta(serverId: string): McpSecretMeta {
    const { token, env, undecryptable } = readRow(serverId)
    const envKeys = Object.keys(env)
    return { hasToken: token !== '', envKeys, hasEnv: envKeys.length > 0, undecryptable }
  }

  function loadSecrets(serverId: string): McpSecrets {
    const { token, env } = readRow(serverId)
    return { token, env }
  }

  /** What is not given stays; an empty text removes. */
  function saveSecrets(serverId: string, { token, env = {} }: Partial<McpSecrets>) {
    // Starts from the stored row and carries over what is not given in its encrypted form, so a
    // value that can't be decrypted now survives the saving of another.
    const rows = readRows()
    const row = fieldsOf(rows.get(serverId))
    // Undefined keeps the old token. An empty one also goes through encryptSecret, so its removal
    // depends on a falsy result there.
    const tokenEnc = token === undefined ? row.tokenEnc : file.encryptSecret(token)
    const envEnc = new Map(Object.entries(fieldsOf(row.envEnc)))
    for (const [name, value] of Object.entries(env)) {
      if (value) envEnc.set(name, file.encryptSecret(value))
      else envEnc.delete(name)
    }
    // A row with neither token nor variables is dropped, leaving no bare `updatedAt` behind.
    if (tokenEnc || envEnc.size)
      rows.set(serverId, {
        tokenEnc: tokenEnc || undefined,
        envEnc: envEnc.size ? Object.fromEntries(envEnc) : undefined,
        updatedAt: Date.now(),
      })
    else rows.delete(serverId)
    file.writeJson(Object.fromEntries(rows))
  }

  function clearSecrets(serverId: string) {
    const rows = readRows()
    // Nothing is written when the server had no row.
    if (rows.delete(serverId)) file.writeJson(Object.fromEntries(rows))
  }

  // The content is read only for its effect, before the health is asked for.
  function readStoreHealth() {
    file.readJson()
    return file.getHealth()
  }

  return { getSecretMeta, loadSecrets, saveSecrets, clearSecrets, readStoreHealth, resetStore: file.resetCorruptFile }
}
