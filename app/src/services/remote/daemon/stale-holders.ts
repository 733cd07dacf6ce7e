// Ends the cores that a killed daemon left on an index database. Whatever else holds the file is somebody's: a database
// tool, a backup, or the core of another running program.
import { execFile } from 'node:child_process'
import { readFileSync } from 'node:fs'

const FUSER_TIMEOUT_MS = 4000

export interface ProcInfo {
  cmdline: string
  ppid: number
}

export async function killStaleIndexHolders(dbPath: string, log: (line: string) => void) {
  const { kill, skip } = selectStaleCoreHolders(await listFileHolders(dbPath), process.pid, readProcInfo)
  for (const pid of kill) {
    try {
      process.kill(pid, 'SIGTERM')
    } catch {
      // it has ended meanwhile
    }
  }
  if (kill.length) log(`remote index: 已清理占库孤儿 core pid=${kill.join(',')}`)
  if (skip.length) log(`remote index: 占库进程未清理 ${skip.map(({ pid, reason }) => `${pid}(${reason})`).join(',')}`)
}

/** None on a host without `fuser`. */
function listFileHolders(path: string): Promise<number[]> {
  return new Promise((resolve) => {
    execFile('fuser', [path], { timeout: FUSER_TIMEOUT_MS }, (_error, stdout) =>
      resolve((stdout.match(/\d+/g) ?? []).map(Number)),
    )
  })
}

export function selectStaleCoreHolders(pids: number[], ownPid: number, probe: (pid: number) => ProcInfo | null) {
  function reasonToSpare(pid: number) {
    if (pid === ownPid) return 'self'
    const info = probe(pid)
    if (!info) return 'unknown_pid'
    if (!info.cmdline.includes('zolvar-core')) return 'not_zolvar_core'
    return info.ppid <= 1 ? null : 'supervised'
  }
  const judged = [...new Set(pids)].filter((pid) => pid > 0).map((pid) => ({ pid, reason: reasonToSpare(pid) }))
  return {
    kill: judged.filter(({ reason }) => !reason).map(({ pid }) => pid),
    skip: judged.filter(({ reason }) => reason),
  }
}

function readProcInfo(pid: number): ProcInfo | null {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
    // The command's name, in parentheses, may hold blanks and parentheses itself.
    const [_state, ppid] = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
    return { cmdline: readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').trim(), ppid: Number(ppid) }
  } catch {
    return null
  }
}
