// Whether a skill from the marketplace still says what it said when it was installed. The answer is shown; it blocks nothing.
import { createHash } from 'node:crypto'
import { fieldsOf, textOf } from '../../foundation/base/unknown-value.ts'

/** In the skill's own folder, so it goes with it. */
export const INSTALL_MARKER_FILE = '.zolvar-install.json'

const sha256Text = (text: string) => createHash('sha256').update(text).digest('hex')

export function installMarkerOf(skillText: string, source: string, files: number): string {
  const marker = { version: 1, source, sha256: sha256Text(skillText), installedAt: Date.now(), files }
  return `${JSON.stringify(marker, null, 2)}\n`
}

export function verifySkillContent(marker: unknown, skillText: string) {
  const { sha256, source } = fieldsOf(marker)
  if (!sha256) return { integrity: 'untracked', installSource: '' } as const
  return { integrity: sha256 === sha256Text(skillText) ? 'ok' : 'changed', installSource: textOf(source) } as const
}
