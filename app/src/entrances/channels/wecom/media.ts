// Fetches and decrypts what a message carries. Whoever is in the chat controls its address.
import { createDecipheriv } from 'node:crypto'
import { codeOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import { connectionFailureText } from '../../../foundation/llm/llm-request.ts'
import { guardedFetch } from '../../../services/web/guarded-fetch.ts'

/**
 * Checked twice in downloadMedia: against the announced length, and as the cap on what is really
 * read.
 */
export const MAX_MEDIA_BYTES = 16 * 1024 * 1024
const DOWNLOAD_TIMEOUT_MS = 20_000
const KEY_BYTES = 32
const BLOCK_BYTES = 16
/** Twice the cipher's block, which is why its own removal of the padding is off. */
const MAX_PAD_BYTES = 32

/**
 * Malformed escapes make decodeURIComponent throw; a name such as "100%" is then kept as it
 * stands.
 */
function urlDecoded(text: string) {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/**
 * The encoded form wins when both are present, as it can carry names outside ASCII. No header
 * gives an empty name.
 */
function fileNameOf(disposition: string) {
  const [, encoded] = /filename\*=utf-8''([^;]+)/i.exec(disposition) ?? []
  const [, quoted, bare] = /filename=(?:"([^"]*)"|([^;]+))/i.exec(disposition) ?? []
  return urlDecoded(encoded ?? quoted ?? bare ?? '').trim()
}

/** The service names a file in its download rather than in the message. */
export async function downloadMedia(url: string, stopped: AbortSignal) {
  const over = new AbortController()
  // Whichever comes first ends the request: the caller's stop, the end of this function or the 20
  // seconds.
  const signal = AbortSignal.any([stopped, over.signal, AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS)])
  const tooLarge = () => new Error('附件超过 16MB，未下载')
  try {
    const { status, headers, read } = await guardedFetch(url, { signal })
    if (status > 299) throw new Error(`附件下载失败（HTTP ${status}）`)
    // A missing length counts as 0 and passes, so the capped read below has to catch a large body.
    if (Number(headers.get('content-length')) > MAX_MEDIA_BYTES) throw tooLarge()
    const { bytes, isCut } = await read(MAX_MEDIA_BYTES)
    if (isCut) throw tooLarge()
    return { bytes, name: fileNameOf(headers.get('content-disposition') ?? '') }
  } catch (cause) {
    const isRefused = ['INVALID_URL', 'URL_NOT_ALLOWED'].includes(codeOf(cause))
    throw new Error(isRefused ? `附件地址不允许访问（${messageOf(cause)}）` : connectionFailureText(cause), { cause })
  } finally {
    over.abort() // lets go of a body that was not read
  }
}

function decodeMediaKey(aeskey: string) {
  const field = urlDecoded(aeskey)
  // 32 characters are the key itself. Anything else is read as base64, where 32 bytes take 43
  // characters, or 44 with the "=".
  const key = Buffer.from(field, field.length === KEY_BYTES ? 'utf8' : 'base64')
  if (key.length === KEY_BYTES) return key
  throw new Error(`aeskey 形状不认识（长度 ${field.length}，应为 32 字符或 43~44 字符 base64）`)
}

export function decryptMedia(bytes: Buffer, aeskey: string) {
  if (!aeskey || !bytes.length) return bytes
  const key = decodeMediaKey(aeskey)
  if (bytes.length % BLOCK_BYTES) throw new Error(`解密失败（密文长度 ${bytes.length} 不是 16 的倍数）`)
  // The key's first 16 bytes serve as the initialization vector.
  const cipher = createDecipheriv('aes-256-cbc', key, key.subarray(0, BLOCK_BYTES)).setAutoPadding(false)
  const padded = Buffer.concat([cipher.update(bytes), cipher.final()])
  const pad = padded.at(-1)!
  // A pad of 0 must fail here, since subarray(0, -0) below would return nothing. Ten bytes padded
  // to 32 end in 22 bytes of value 22, which passes.
  if (!pad || pad > Math.min(MAX_PAD_BYTES, padded.length)) throw new Error('解密失败（填充长度不合法，密钥可能不对）')
  if (padded.subarray(-pad).some((byte) => byte !== pad)) throw new Error('解密失败（填充字节不一致，密钥可能不对）')
  return padded.subarray(0, -pad)
}
