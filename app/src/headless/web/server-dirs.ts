// The server's folders, as a browser walks them in place of the system's dialog.
import type { Dirent } from 'node:fs'
import { opendir, readdir, stat } from 'node:fs/promises'
import { homedir, userInfo } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import type { ServerDirListing } from '../../bridge/channels/workspace.ts'
import { codeOf, messageOf, trimmed } from '../../foundation/base/unknown-value.ts'

const ENTRIES_MAX = 500

function serviceUser(): string {
  try {
    return userInfo().username
  } catch {
    return 'zolvar' // an account without a name, as in a container
  }
}

/** Empty stays empty. */
export function resolveDirInput(input: unknown): string {
  const text = trimmed(input)
  return text && resolve(text.replace(/^~(?=\/|$)/, homedir))
}

function whyUnreachable(path: string, code: string): string {
  if (code === 'EACCES')
    return `${path} 的上级目录没有给服务账号通行权（需要 x）：sudo setfacl -m u:${serviceUser()}:x <上级目录>（逐层，见 docs/HEADLESS.md §3.3）`
  return code === 'ENOTDIR' ? `路径中间有一段不是目录: ${path}` : `目录不存在或无法访问: ${path}`
}

function whyUnreadable(path: string, error: unknown): string {
  if (codeOf(error) !== 'EACCES') return `无法读取目录: ${path}（${messageOf(error)}）`
  const user = serviceUser()
  const quoted = `'${path.replaceAll("'", `'\\''`)}'` // the user will paste it into a root shell
  return `目录存在，但服务账号 ${user} 没有读权限: ${path}（sudo setfacl -m u:${user}:rx ${quoted}；上级目录只需 x）`
}

/** A folder that may only be passed has a status too, and would fail later, in the file tree and the index. */
export async function assertUsableDir(path: string) {
  const status = await stat(path).catch((cause) => {
    throw new Error(whyUnreachable(path, codeOf(cause)), { cause })
  })
  if (!status.isDirectory()) throw new Error(`不是目录（是文件）: ${path}`)
  const listing = await opendir(path).catch((cause) => {
    throw new Error(whyUnreadable(path, cause), { cause })
  })
  await listing.close()
}

async function leadsToFolder(entry: Dirent): Promise<boolean> {
  if (!entry.isSymbolicLink()) return entry.isDirectory()
  return (await stat(join(entry.parentPath, entry.name)).catch(() => null))?.isDirectory() ?? false
}

export async function listServerDirs(input: unknown): Promise<ServerDirListing> {
  const path = resolveDirInput(input) || homedir()
  await assertUsableDir(path)
  const all = await readdir(path, { withFileTypes: true })
  const isFolder = await Promise.all(all.map(leadsToFolder))
  const names = all.filter((_, at) => isFolder[at]).map(({ name }) => name)
  const shown = names.filter((name) => !name.startsWith('.')).sort(new Intl.Collator().compare)
  return {
    path,
    parent: dirname(path) === path ? '' : dirname(path),
    entries: shown.slice(0, ENTRIES_MAX).map((name) => ({ name, path: join(path, name) })),
    hiddenCount: names.length - shown.length,
    truncated: shown.length > ENTRIES_MAX,
  }
}
