/*
 * Saves two skills, looks them up by several forms in which an agent may name them, and builds the
 * system text that a run gets from them. The files on disk are what counts: after a skill's folder
 * is removed, the next build names it as missing.
 */
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { buildTaskSkillsSystem, findSkillIds } from '../../../src/agent/plans/plan-skills.ts'
import { createUserSkill } from '../../../src/services/skills/user-skills.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'

test('a plan gets the skills that the agent has named, and its runs learn where they lie, what is cut and what is gone', async () => {
  mkdirSync(join(tempHome(), '.zolvar/skills'), { recursive: true })
  const place = { userData: tempDir(), workspacePath: tempDir() }
  // This one lies in the project instead of being saved through createUserSkill, and its name
  // finds nothing below.
  writeFiles(place.workspacePath, { '.zolvar/skills/off/SKILL.md': 'of a stranger' })
  const content = `Run scripts/a.py.${'\nmore'.repeat(2000)}\nLast rule`
  const { dir, skillPath } = createUserSkill(place.userData, {
    name: 'Weekly report',
    description: 'Writes it',
    content,
  })
  createUserSkill(place.userData, { name: 'Letter', content: 'Sign as Ann' })

  const named = ['Weekly report', 'Weekly-report', `local:${skillPath}`, dir]
  // Results keep the order and number of the names, with repeats left in and undefined for a name
  // that isn't found.
  const [id, ...others] = await findSkillIds(place, [...named, 'Letter', 'off'])
  expect([id, ...others]).toEqual([...named.map(() => 'builtin:user:Weekly-report'), 'builtin:user:Letter', undefined])

  const sections = async () => (await buildTaskSkillsSystem(place, [id!, 'Letter'])).split('\n\n---\n\n')
  const [report, letter] = await sections()
  expect(report).toMatch(/读完。\n> Writes it\n\nRun scripts\/a\.py\.\nmore/)
  expect(report).toContain(`> SKILL.md：${skillPath}\n> 技能目录：${dir}\n`)
  // Without a description, the text of the skill shows up in its place as well.
  expect(letter).toMatch(/该目录。\n> Sign as Ann\n\nSign as Ann$/)
  rmSync(dir, { recursive: true })
  expect((await sections())[0]).toContain(`### 技能：${id}\n（找不到这个技能）`)
})
