// Puts the skills that come with the program into the agent home, where they are found like all others.
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { APP_ROOT } from '../../foundation/base/app-root.ts'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { zolvarSkillsDir } from '../../foundation/home/agent-home.ts'
import { officeCommand, officeTempDir, runtimeCommand } from '../office/command.ts'
import { SKILL_FILE } from './scanner.ts'

/** A file without this line is the user's. */
const FOLLOWS_PROGRAM = '<!-- 这份技能随 Zolvar Agent 更新。想自己改，就删掉这一行：以后不再覆盖。 -->'

/** At each start, since the paths in them and the texts may be those of another version. */
export function placePreinstalledSkills() {
  const source = join(APP_ROOT, 'assets/skills')
  const places: Record<string, string> = {
    office: officeCommand(),
    node: runtimeCommand(),
    temp: officeTempDir(),
    sharp: import.meta.resolve('sharp'),
  }
  const files = readdirSync(source, { recursive: true, encoding: 'utf8' })
  for (const file of files.filter((name) => name.endsWith(SKILL_FILE))) {
    const text = readFileSync(join(source, file), 'utf8').replace(/\{\{(\w+)\}\}/g, (all, name) => places[name] ?? all)
    const [target, wanted] = [join(zolvarSkillsDir(), file), `${text}\n${FOLLOWS_PROGRAM}\n`]
    const present = existsSync(target) ? readFileSync(target, 'utf8') : FOLLOWS_PROGRAM
    if (present !== wanted && present.includes(FOLLOWS_PROGRAM)) atomicWriteFileSync(target, wanted)
  }
}
