// Turns what the model or the user typed into an address that can be loaded: of the web, or of an allowed file.
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { trimmed } from '../../../foundation/base/unknown-value.ts'
import { normalizeFilePathInput } from '../../../foundation/workspace/host-local.ts'
import { assertAllowedPath } from '../../../foundation/workspace/path-policy.ts'
import { isPrivateIpv4 } from '../../web/url-guard.ts'
import { parseUrl } from '../url-policy.ts'

/** A name that ends like this is a file's, though some of these are top-level domains too. */
const LOCAL_FILE_EXTENSIONS = new Set(
  `html htm xhtml js mjs cjs jsx ts tsx vue css scss less json jsonc xml yaml yml toml md markdown txt csv tsv log png
  jpg jpeg gif webp svg ico bmp avif pdf mp4 webm mp3 wav woff woff2 ttf otf map sh bash bat cmd ps1 py rb go rs java c
  h cpp exe dll so zip tar gz rar lock`.split(/\s+/),
)

const NAME_AND_PORT = /^([^\s/?#:]+)(?::\d{1,5})?(?:[/?#]\S*)?$/
const DOTTED_NAME = /^(?:[\w\u4e00-\u9fa5-]+\.)+([a-z\u4e00-\u9fa5]{2,})$/

/** The host of an address that was typed without its scheme; null for anything else. */
function bareHostOf(input: string): string | null {
  const name = NAME_AND_PORT.exec(input)?.[1]?.toLowerCase() ?? ''
  if (name === 'localhost') return name
  if (/^\d{1,3}(\.\d{1,3}){3}$/.test(name)) return name.split('.').every((part) => Number(part) <= 255) ? name : null
  const ending = DOTTED_NAME.exec(name)?.[1]
  return ending && !LOCAL_FILE_EXTENSIONS.has(ending) ? name : null
}

/** Servers of the local network seldom have a certificate. */
const isLocalLikeHost = (name: string) => name === 'localhost' || isPrivateIpv4(name)

export function pathOfFileUrl(url: string): string {
  try {
    return fileURLToPath(url)
  } catch (cause) {
    throw codedError('INVALID_URL', '无效的 file:// URL', { cause })
  }
}

/** The file itself, or a folder's start page. */
async function pageFileAt(path: string): Promise<string> {
  const found = await stat(path).catch(() => null)
  if (!found)
    throw codedError('FILE_NOT_FOUND', '文件不存在；若要打开网址，请输入域名（如 example.com）或完整 http(s):// 地址')
  if (found.isFile()) return path
  if (!found.isDirectory()) throw codedError('INVALID_URL', '不是有效文件')
  const index = join(path, 'index.html')
  if ((await stat(index).catch(() => null))?.isFile()) return index
  throw codedError('FILE_NOT_FOUND', '目录内未找到 index.html')
}

export async function resolveBrowserNavigateUrl(
  raw: unknown,
  { allowedRoots, defaultCwd }: { allowedRoots: readonly string[]; defaultCwd: string | null },
): Promise<string> {
  const input = trimmed(raw)
  if (!input) throw codedError('INVALID_URL', 'URL 必填')
  const host = bareHostOf(input)
  if (host) return parseUrl(`${isLocalLikeHost(host) ? 'http' : 'https'}://${input}`).href
  if (/^https?:\/\//i.test(input)) return parseUrl(input).href

  if (!allowedRoots.length) throw codedError('PATH_NOT_ALLOWED', '本地文件预览需要配置工作目录')
  const isFileUrl = /^file:\/\//i.test(input)
  const path = isFileUrl ? pathOfFileUrl(input) : normalizeFilePathInput(input, defaultCwd)
  const { href } = pathToFileURL(await pageFileAt(assertAllowedPath(path, allowedRoots)))
  if (!isFileUrl) return href
  const { search, hash } = parseUrl(input) // a page of one file keeps its route there
  return href + search + hash
}
