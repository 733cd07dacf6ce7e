// One SSH session to one endpoint: connecting, its state, and the operations that run over it.

export interface SshStatus {
  connected: boolean
  host?: string
  hostname?: string
  port?: number
  username?: string
  authType?: string
  viaJump?: string | null
}

export interface SshExecResult {
  code: number | null
  stdout: string
  stderr: string
  settledBy: string
  truncated: boolean
  droppedChars: number
}

export interface SftpAttrs {
  mode: number
  size: number
  /** Seconds since the epoch. */
  mtime: number
}

export interface SftpEntry {
  filename: string
  longname: string
  attrs: SftpAttrs
}

/** What the rest of the system uses of a connected (or once connected) session. */
export interface SshSession {
  status(): SshStatus
  /** The remote user's home directory once known, else empty text; never `/`. */
  getHomeDir(): string
  exec(
    command: string,
    cwd?: string | null,
    timeoutMs?: number,
    options?: { bashScript?: boolean; signal?: AbortSignal },
  ): Promise<SshExecResult>
  sftpStat(path: string): Promise<SftpAttrs>
  sftpReadFile(
    path: string,
    maxBytes?: number,
    offset?: number,
  ): Promise<{ buf: Buffer; truncated: boolean; size: number }>
  sftpWriteFile(path: string, data: Uint8Array): Promise<void>
  sftpMkdirp(path: string): Promise<void>
  sftpReaddir(path: string): Promise<SftpEntry[]>
  sftpRename(from: string, to: string): Promise<void>
  sftpUnlink(path: string): Promise<void>
}
