/*
 * Takes one skill through its whole life in a conversation whose workspace is an SSH address:
 * created, offered in the system prompt, updated and deleted. The paths from the first answer feed
 * the prompt check and both later calls, so the steps depend on their order. The skill's files lie
 * on this machine all the while, which its paths say with the prefix local:.
 */
import { existsSync } from 'node:fs'
import { expect, test } from 'vitest'
import { validateToolArgs } from '../../../src/agent/catalog/tool-args.ts'
import { buildPrepSystemPromptDeps } from '../../../src/agent/context/system-prompt-prep-main.ts'
import { createSkillsHandlers } from '../../../src/agent/main-tools/skill-tools.ts'
import { startCoreGateway } from '../../fixtures/agent/core-gateway.ts'
import { turnServices } from '../../fixtures/agent/turn-services.ts'
import { tempHome } from '../../fixtures/files/temp-dir.ts'

test('a conversation on an SSH host is told that skills lie on this machine, and can change them', async () => {
  tempHome()
  await using core = await startCoreGateway()
  const { gateway, dataDir: userDataPath } = core
  const workspacePath = 'ssh://ann@box/srv/shop'
  const tools = createSkillsHandlers({ userDataPath })
  // Arguments are held against the catalog first, so the test cannot pass with a call that the
  // tool's own schema would refuse.
  const call = async (name: keyof typeof tools, args: Record<string, string>) => {
    expect(validateToolArgs(name, args)).toEqual({ ok: true })
    return (await tools[name](args, { workspacePath })) as unknown as { dir: string; skillPath: string; change: object }
  }

  const { dir, skillPath, change } = await call('skill_create', { name: 'Tea', description: 'Brews' })
  expect(skillPath).toMatch(/^local:\/.*\/Tea\/SKILL\.md$/)
  expect(change).toMatchObject({ verifyWith: `fs_read_file(${skillPath})` })
  const snapshot = { userQuery: 'tea', workspaceInfo: { kind: 'ssh' as const, workspacePath } }
  const prep = buildPrepSystemPromptDeps({ ...turnServices(gateway, core.bridge), snapshot })
  // The skill that matches the query belongs to the part for this turn, while the root folder of
  // skills stands in the stable part.
  const { stable, turnRide } = await prep.prepSystemPrompt(snapshot, prep.deps)
  expect(turnRide).toContain(`> SKILL.md：${skillPath}\n> 技能目录：${dir}\n`)
  expect(stable).toContain('技能根目录：local:/')

  expect(await call('skill_update', { dir, content: 'Steep' })).toMatchObject({ ok: true, skillPath })
  expect(await call('skill_delete', { dir })).toMatchObject({ ok: true })
  // The prefix is no part of a file name, so it has to go before the disk is asked.
  expect(existsSync(dir.replace('local:', ''))).toBe(false)
})
