// How a host is asked whether a pack lies there whole, and how its answers are read. Only whole lines count: diagnostic
// output may mention any marker.
import { shellQuoteSingle } from '../../../foundation/workspace/remote-path.ts'

/** Written last, and the only ground for skipping an upload. */
export const REMOTE_PACK_MARKER_REL = '.pack-ok'

/** Empty texts for what is missing or malformed. */
export interface PackMarker {
  version: string
  contentHash: string
}

export const formatRemotePackMarker = ({ version, contentHash }: PackMarker) =>
  `VERSION=${version}\nCONTENT_HASH=${contentHash}\n`

export function parseRemotePackMarker(text: string): PackMarker {
  return {
    version: /^VERSION=(.*)$/m.exec(text)?.[1]?.trim() ?? '',
    contentHash: /^CONTENT_HASH=([0-9a-f]{64})$/m.exec(text)?.[1] ?? '',
  }
}

/** Shell lines that leave in `$MISSING`, and print, which of the files `$DIR` lacks. */
export const requiredFileCheckLines = (required: string[]) => [
  'MISSING=',
  `for f in ${required.map(shellQuoteSingle).join(' ')}; do test -f "$DIR/$f" || MISSING="$MISSING $f"; done`,
  'echo "MISSING=$MISSING"',
]

export const hasLine = (output: string, line: string) => output.split('\n').some((text) => text.trim() === line)

/** The exit code decides nothing. */
export function evaluateRemotePackPreflight(stdout: string, exitCode: number) {
  const missing = /^MISSING=(.*)$/m.exec(stdout)?.[1]?.match(/\S+/g) ?? []
  const ok = hasLine(stdout, 'PACK_OK') && !missing.length
  return { ok, missing: [...missing], detail: ok ? '' : `exit=${exitCode}\n${stdout.trim()}`.trim().slice(0, 1200) }
}
