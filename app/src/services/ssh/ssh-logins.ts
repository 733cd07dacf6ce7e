// The SSH logins that the user asked to remember: passwords and key passphrases, encrypted, in one file.

import { codedError } from '../../foundation/base/coded-error.ts'
import { trimmed } from '../../foundation/base/unknown-value.ts'
import { createSecretStore, type SecretEncryptor, type SecretStoreHealth } from '../../foundation/home/secret-store.ts'

type LoginKind = 'key' | 'password'

interface SshProfileRow {
  host: string
  port: number
  username: string
  authType: LoginKind
  /** Rows without a true value don't count. */
  remember: true
  privateKeyPath: string
  secretEnc: string
  updatedAt: number
}
/** Other versions and people write this file too. */
type StoredRow = { [F in keyof SshProfileRow]?: unknown }

export interface SshProfileSummary {
  authType: LoginKind
  privateKeyPath: string
  remember: true
  hasSecret: boolean
}

export interface SshSavedSecrets {
  username: string
  authType: LoginKind
  password: string
  privateKeyPath: string
  passphrase: string
}

export interface SshLoginToSave {
  host: string
  port?: number
  username: string
  authType: string
  remember?: boolean
  password?: string
  privateKeyPath?: string
  passphrase?: string
}

export interface SshCredentialsStoreDeps {
  /** The encryption of small secrets; nothing is saved without it. */
  encryptor: SecretEncryptor | null
  userDataPath: string
  log?: (line: string) => void
}
export type SshCredentialsStore = ReturnType<typeof createSshCredentialsStore>

export const SSH_LOGINS_FILE = 'ssh-profiles.json'
const ENCRYPT_UNAVAILABLE = '当前系统无法加密存储凭据，无法保存记住的登录信息'

const portOf = (value: unknown) => Number(value) || 22

export function createSshCredentialsStore({ encryptor, userDataPath, log }: SshCredentialsStoreDeps) {
  const store = createSecretStore({
    userDataPath,
    fileName: SSH_LOGINS_FILE,
    encryptor,
    log,
    encryptUnavailableMessage: ENCRYPT_UNAVAILABLE,
    onCorrupt: 'empty', // a login can be typed again
  })

  /** Every operation reads afresh. */
  const readRows = () => ({ ...store.readJson() }) as Record<string, StoredRow | null>

  function profileKey(host: unknown, port: unknown, username: unknown): string {
    return `${trimmed(host)}:${portOf(port)}:${trimmed(username)}`
  }

  function findRow(host: unknown, port: unknown, username: unknown): StoredRow | null {
    const key = profileKey(host, port, username)
    const rows = readRows()
    const row = Object.hasOwn(rows, key) ? rows[key] : null
    return row?.remember === true ? row : null
  }

  function secretsOf(row: StoredRow, askedUsername = ''): SshSavedSecrets {
    const secret = store.decryptSecret(trimmed(row.secretEnc))
    return {
      username: trimmed(row.username) || trimmed(askedUsername),
      authType: kindOf(row),
      password: row.authType === 'password' ? secret : '',
      privateKeyPath: trimmed(row.privateKeyPath),
      passphrase: row.authType === 'key' ? secret : '',
    }
  }

  return {
    canEncrypt: store.canEncrypt,

    getProfile(host: string, port: number | undefined, username: string): SshProfileSummary | null {
      const row = findRow(host, port, username)
      return (
        row && {
          authType: kindOf(row),
          privateKeyPath: trimmed(row.privateKeyPath),
          remember: true,
          hasSecret: Boolean(row.secretEnc) && store.canEncrypt(),
        }
      )
    },

    loadConnectSecrets(host: string, port: number | undefined, username: string): SshSavedSecrets | null {
      const row = findRow(host, port, username)
      return row && secretsOf(row, username)
    },

    /** The login saved last for this host and port, whoever its user is. */
    findSavedProfileForHost(host: string, port?: number): SshSavedSecrets | null {
      const wanted = trimmed(host)
      if (!wanted) return null
      let newest: StoredRow | null = null
      for (const [key, row] of Object.entries(readRows())) {
        if (row?.remember !== true) continue
        const [keyHost, keyPort] = key.split(':')
        if ((trimmed(row.host) || keyHost) !== wanted || portOf(row.port || keyPort) !== portOf(port)) continue
        if ((Number(row.updatedAt) || 0) >= (Number(newest?.updatedAt) || 0)) newest = row
      }
      return newest && secretsOf(newest)
    },

    /** Saves what the user asked to remember of a login; without such a wish it does nothing. */
    saveProfile(login: SshLoginToSave): void {
      if (!login.remember) return
      const isKey = login.authType === 'key'
      const privateKeyPath = isKey ? trimmed(login.privateKeyPath) : ''
      const secret = isKey ? login.passphrase : login.password
      if (!secret && !privateKeyPath) throw codedError('CREDENTIALS_EMPTY', '无有效凭据可保存')
      if (secret && !store.canEncrypt()) throw codedError('CREDENTIALS_ENCRYPT_UNAVAILABLE', ENCRYPT_UNAVAILABLE)
      const row: SshProfileRow = {
        host: trimmed(login.host),
        port: portOf(login.port),
        username: trimmed(login.username),
        authType: isKey ? 'key' : 'password',
        remember: true,
        privateKeyPath,
        secretEnc: secret ? store.encryptSecret(secret) : '',
        updatedAt: Date.now(),
      }
      store.writeJson({ ...readRows(), [profileKey(row.host, row.port, row.username)]: row })
    },

    clearProfile(host: string, port: number | undefined, username: string): void {
      const key = profileKey(host, port, username)
      const { [key]: gone, ...others } = readRows()
      if (gone !== undefined) store.writeJson(others)
    },

    readStoreHealth(): SecretStoreHealth {
      store.readJson() // damage that nobody has met yet shows now
      return store.getHealth()
    },

    resetStore: store.resetCorruptFile,
  }
}

/** A row of an unknown kind counts as a password login, without a secret. */
const kindOf = (row: StoredRow): LoginKind => (row.authType === 'key' ? 'key' : 'password')
