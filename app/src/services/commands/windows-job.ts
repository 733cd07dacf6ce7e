// A background job on Windows. The runtime would start it without any console, and each console program that the job
// starts would then open a window and lose the logs. So Windows is asked directly, for a console that is not seen.
import { EventEmitter } from 'node:events'
import { devNull } from 'node:os'
import { codedError } from '../../foundation/base/coded-error.ts'
import { bindLibrary, lazily } from '../shell/windows/native.ts'
import type { OwnProcess } from './process-handles.ts'

const CREATE_NEW_PROCESS_GROUP = 0x200
const CREATE_NO_WINDOW = 0x8000000
const STARTF_USESTDHANDLES = 0x100
const ACCESS = { read: 0x80000000, write: 0x40000000 }
const SHARE_ALL = 7
const OPEN_ALWAYS = 4
const NO_HANDLE = -1
const STILL_RUNS = 0x102
const END_POLL_MS = 200
const ERROR_NAMES: Record<number, string> = { 2: 'ENOENT', 3: 'ENOENT', 5: 'EACCES' }
/** SECURITY_ATTRIBUTES of a handle that a child inherits. */
const INHERITED = BigUint64Array.of(24n, 0n, 1n)
/** STARTUPINFOW: where its members begin. */
const STARTUP = { bytes: 104, flags: 60, streams: 80 }

type StartArguments = [inherit: 1, flags: number, env: null, cwd: string, startup: Buffer, made: Buffer]

const kernel32 = lazily(() =>
  bindLibrary<{
    CreateFileW(
      path: string,
      access: number,
      share: number,
      rights: BigUint64Array,
      how: number,
      flags: 0,
      like: 0,
    ): number
    CreateProcessW(
      program: null,
      line: Buffer,
      processRights: null,
      threadRights: null,
      ...rest: StartArguments
    ): number
    WaitForSingleObject(handle: number, ms: 0): number
    GetExitCodeProcess(handle: number, code: Uint32Array): number
    CloseHandle(handle: number): number
    GetLastError(): number
  }>('kernel32.dll', {
    CreateFileW: 'intptr_t $(str16, uint32, uint32, void*, uint32, uint32, intptr_t)',
    CreateProcessW: 'int $(void*, void*, void*, void*, int, uint32, void*, str16, void*, void*)',
    WaitForSingleObject: 'uint32 $(intptr_t, uint32)',
    GetExitCodeProcess: 'int $(intptr_t, void*)',
    CloseHandle: 'int $(intptr_t)',
    GetLastError: 'uint32 $()',
  }),
)

/** A log that can't be opened is no reason not to start: its stream is discarded. */
function openStream(path: string, access: number): number {
  const handle = kernel32().CreateFileW(path, access, SHARE_ALL, INHERITED, OPEN_ALWAYS, 0, 0)
  return handle === NO_HANDLE && path !== devNull ? openStream(devNull, access) : handle
}

export function startWindowsJob(line: string, cwd: string, logs: [out: string, err: string]): OwnProcess {
  const { CreateProcessW, GetLastError, CloseHandle } = kernel32()
  const streams = [openStream(devNull, ACCESS.read), ...logs.map((log) => openStream(log, ACCESS.write))]
  const startup = Buffer.alloc(STARTUP.bytes)
  startup.writeUInt32LE(STARTUP.bytes)
  startup.writeUInt32LE(STARTF_USESTDHANDLES, STARTUP.flags)
  for (const [at, handle] of streams.entries()) startup.writeBigInt64LE(BigInt(handle), STARTUP.streams + 8 * at)

  // PROCESS_INFORMATION: the handles of the process and of its thread, then their numbers.
  const made = Buffer.alloc(24)
  const flags = CREATE_NO_WINDOW | CREATE_NEW_PROCESS_GROUP
  const started = CreateProcessW(
    null,
    Buffer.from(`${line}\0`, 'utf16le'),
    null,
    null,
    1,
    flags,
    null,
    cwd,
    startup,
    made,
  )
  const error = GetLastError()
  for (const handle of streams) CloseHandle(handle)
  if (!started) {
    const code = ERROR_NAMES[error] ?? 'UNKNOWN'
    throw codedError(code, `detached 启动失败 (code ${error}): ${code} ${line}`)
  }
  CloseHandle(made.readInt32LE(8))
  return follow(made.readInt32LE(0), made.readUInt32LE(16))
}

function follow(handle: number, pid: number): OwnProcess {
  const { WaitForSingleObject, GetExitCodeProcess, CloseHandle } = kernel32()
  const state: Pick<OwnProcess, 'pid' | 'signalCode'> & { exitCode: number | null } = {
    pid,
    exitCode: null,
    signalCode: null,
  }
  const job = Object.assign(new EventEmitter(), state)
  const polling = setInterval(() => {
    if (WaitForSingleObject(handle, 0) === STILL_RUNS) return
    const code = new Uint32Array(1)
    GetExitCodeProcess(handle, code)
    CloseHandle(handle)
    clearInterval(polling)
    job.exitCode = code[0] ?? 1
    job.emit('exit', job.exitCode)
  }, END_POLL_MS).unref()
  return job
}
