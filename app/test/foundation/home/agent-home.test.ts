import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  describeAgentHome,
  ensureAgentHomeDirs,
  evaluateSkillDeletable,
  filterAccessibleSkillRoots,
  getScanRoots,
} from '../../../src/foundation/home/agent-home.ts'
import { PROJECT_MARKERS } from '../../../src/foundation/home/default-workspace-gc.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'

test('prepares the home and never rewrites a README', () => {
  const home = join(tempHome(), '.zolvar')
  const { dirs } = ensureAgentHomeDirs('/data')
  expect(dirs).toEqual([join(home, 'skills'), join(home, 'memory'), join(home, 'workspace')])
  const [skills, memory, workspace] = dirs.map((dir) => join(dir, 'README.md')) as [string, string, string]
  const text = readFileSync(workspace, 'utf8')
  expect(text).toMatch(/^# 默认工作目录\n\n[^\n]+\n[^\n]+\n[^\n]+\n\n(?:[^\n]+\n){6}$/)
  for (const marker of PROJECT_MARKERS) expect(text).toContain(marker)

  writeFileSync(skills, 'mine')
  rmSync(join(home, 'memory'), { recursive: true })
  expect(describeAgentHome('/data', tempDir())).toEqual({
    zolvarHome: home,
    zolvarSkills: dirs[0],
    zolvarMemory: dirs[1],
    zolvarWorkspace: dirs[2],
    legacyAgentsSkills: join(home, '../.agents/skills'),
    userSkills: '/data/skills/user',
    workspaceSkills: null,
  })
  expect(readFileSync(skills, 'utf8')).toBe('mine')
  expect(existsSync(memory)).toBe(true)
})

test('tells which skill folders belong to the user', () => {
  const skills = join(tempHome(), '.zolvar', 'skills')
  const userData = tempDir()
  const workspace = tempDir()
  const ofWorkspace = join(workspace, '.zolvar', 'skills')
  expect(getScanRoots(userData, workspace)).toEqual([skills, join(userData, 'skills/user')])
  mkdirSync(ofWorkspace, { recursive: true })
  const roots = getScanRoots(userData, workspace)
  expect(roots).toEqual([skills, join(userData, 'skills/user'), ofWorkspace])
  expect(filterAccessibleSkillRoots([...roots, '', null])).toEqual([ofWorkspace])

  const nested = join(skills, 'mine', 'nested')
  for (const [dir, reason, root] of [
    ['', 'INVALID_DIR', ''],
    [join(skills, '..'), 'OUTSIDE_ROOTS', ''],
    [`${skills}-other/x`, 'OUTSIDE_ROOTS', ''],
    [`${skills}/`, 'ROOT_DIR', skills],
    [join(skills, 'ravoror'), 'SEEDED', skills],
    [join(skills, 'weather', 'deep', 'er'), 'SEEDED', skills],
    [join(skills, 'mine'), '', skills],
    [nested, 'ROOT_DIR', nested],
    [join(userData, 'skills/user/ravoror'), '', join(userData, 'skills/user')],
    [join(ofWorkspace, 'x'), '', ofWorkspace],
  ] as const) {
    expect(evaluateSkillDeletable(dir, [...roots, nested])).toEqual({ deletable: reason === '', reason, root })
  }
})
