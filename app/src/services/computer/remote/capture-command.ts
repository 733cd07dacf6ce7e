// The command line that writes a host's screen into a PNG, and what is read from that file.
import { createHash } from 'node:crypto'
import { shellQuoteSingle as quote } from '../../../foundation/workspace/remote-path.ts'
import type { Rect } from '../../shell/shell.ts'
import { computerError } from '../call.ts'
import type { RemoteScreenCaps } from './probe.ts'

/**
 * The first four bytes of a PNG file, read as one big-endian number.
 */
const PNG_MAGIC = 0x89504e47

/**
 * The value ends in a space so that it can be put straight before a command, and it is empty when
 * no display is known. Input commands use it too, once as an argument of `export`.
 */
export const displayPrefix = ({ display }: RemoteScreenCaps) => (display ? `DISPLAY=${quote(display)} ` : '')

export function buildCaptureCommand(caps: RemoteScreenCaps, outPath: string, region?: Rect): string {
  const out = quote(outPath)
  if (caps.capture === 'screencapture')
    return `screencapture -x${region ? ` -R ${region.x},${region.y},${region.width},${region.height}` : ''} ${out}`
  if (caps.capture === 'grim') {
    const socket = caps.wayland ? `WAYLAND_DISPLAY=${quote(caps.wayland)} ` : ''
    return `${socket}grim${region ? ` -g "${region.x},${region.y} ${region.width}x${region.height}"` : ''} ${out}`
  }
  const capture = displayPrefix(caps) + (caps.capture === 'import' ? 'import -window root -silent' : 'scrot -o')
  if (!region) return `${capture} ${out}`
  if (!caps.convert)
    throw computerError(
      'REMOTE_SCREEN_REGION_UNSUPPORTED',
      '远端不支持指定区域截图（缺 ImageMagick 的 convert）',
      '装 imagemagick（`sudo apt install imagemagick`）后可用 region；或直接截整屏（不传 region）。',
    )
  // These X tools are asked for the whole screen, so a region is cut out of a second file beside
  // the wanted one. A region of 300 by 200 at (10, 20) becomes `-crop 300x200+10+20`.
  const whole = quote(`${outPath}.raw.png`)
  const crop = `convert ${whole} -crop ${region.width}x${region.height}+${region.x}+${region.y} +repage ${out}`
  // The status is saved before `rm`, whose own success would otherwise hide a failed capture or
  // crop from the caller, which goes by the exit code.
  return `${capture} ${whole} && ${crop}; code=$?; rm -f ${whole}; exit $code`
}

export function pngSize(bytes: Buffer) {
  // Width and height are the big-endian numbers at bytes 16 and 20, so anything under 24 bytes
  // can't hold both.
  if (bytes.length < 24 || bytes.readUInt32BE(0) !== PNG_MAGIC) return null
  const size = { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) }
  return size.width && size.height ? size : null
}

/** Of the pixels and their palette only: some tools write the time of day into the file. */
export function pngSignature(png: Buffer): string {
  const hash = createHash('sha256')
  for (let at = 8; at + 8 <= png.length; ) {
    // A chunk is a 4-byte length, a 4-byte type, the data and a 4-byte checksum, hence 12 plus the
    // length. A header chunk with 13 bytes of data starts at 8 and ends at 33. In a cut-off file
    // the end lies past the buffer: `subarray` stops at the last byte and the loop ends.
    const end = at + 12 + png.readUInt32BE(at)
    if (['PLTE', 'IDAT'].includes(png.toString('latin1', at + 4, at + 8))) hash.update(png.subarray(at, end))
    at = end
  }
  return hash.digest('hex')
}
