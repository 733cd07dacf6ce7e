// The map that a workspace without one is given.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { APP_ROOT } from '../../../foundation/base/app-root.ts'

const FALLBACK_TEMPLATE = '# AGENTS.md\n\n<!-- zolvar:section:overview status=empty -->\n## 项目概览\n\n（待补充）\n'

export function loadBundledTemplate(): string {
  try {
    return readFileSync(join(APP_ROOT, 'assets', 'AGENTS.md.template'), 'utf8')
  } catch {
    return FALLBACK_TEMPLATE
  }
}
