// Which database holds the shared memory. The password is stored encrypted and leaves this process for the server only.
import { fieldsOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { createSecretStore, type SecretEncryptor } from '../../foundation/home/secret-store.ts'

export const SHARED_MEMORY_FILE = 'shared-memory.json'
const DEFAULTS = { port: 5432, database: 'zolvar_memory', user: 'role_mem' }

export interface SharedMemoryConnection {
  enabled: boolean
  host: string
  port: number
  database: string
  user: string
  ssl: boolean
  password: string
}

/** As a form gives it. Without `password` the stored one stays; an empty one removes it. */
export type SharedMemoryPatch = Partial<Omit<SharedMemoryConnection, 'port'> & { port: number | string }>

/** Of a pasted connection address only the host is kept, never its password. */
export function normalizeHost(text: unknown): string {
  const address = trimmed(text).replace(/^postgres(ql)?:\/\//i, '')
  return address
    .slice(address.lastIndexOf('@') + 1)
    .replace(/[/:].*/s, '')
    .trim()
}

export function clampPort(value: unknown): number {
  const port = Number(value)
  return port >= 1 && port <= 65_535 ? Math.trunc(port) : DEFAULTS.port
}

export const isComplete = ({ host, database, user, password }: SharedMemoryConnection) =>
  Boolean(host && database && user && password)

function normalize(raw: unknown) {
  const { enabled, host, port, database, user, ssl, passwordEnc } = fieldsOf(raw)
  return {
    enabled: enabled !== false,
    host: normalizeHost(host),
    port: clampPort(port),
    database: trimmed(database) || DEFAULTS.database,
    user: trimmed(user) || DEFAULTS.user,
    ssl: ssl !== false,
    passwordEnc: textOf(passwordEnc),
  }
}

export function createSharedMemoryStore(userDataPath: string, encryptor: SecretEncryptor, log: (line: string) => void) {
  const secrets = createSecretStore({
    userDataPath,
    encryptor,
    log,
    fileName: SHARED_MEMORY_FILE,
    label: 'shared-memory',
    encryptUnavailableMessage: '当前系统无法加密存储凭据，无法保存共享记忆的数据库口令',
  })

  function getConnection(): SharedMemoryConnection {
    const { passwordEnc, ...server } = normalize(secrets.readJson())
    return { ...server, password: secrets.decryptSecret(passwordEnc) }
  }

  function getSettings() {
    const { passwordEnc, ...server } = normalize(secrets.readJson())
    const configured = isComplete({ ...server, password: secrets.decryptSecret(passwordEnc) })
    return { ...server, hasPassword: passwordEnc !== '', configured, canEncrypt: secrets.canEncrypt() }
  }

  function saveSettings({ password, ...server }: SharedMemoryPatch) {
    const stored = normalize(secrets.readJson())
    if (secrets.getHealth().corrupt) secrets.resetCorruptFile() // it held one record, and the user has just typed it anew
    const passwordEnc = password === undefined ? stored.passwordEnc : secrets.encryptSecret(password)
    secrets.writeJson({ version: 1, ...normalize({ ...stored, ...server, passwordEnc }) })
  }

  return { getConnection, getSettings, saveSettings }
}
