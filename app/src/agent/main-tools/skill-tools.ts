// The tools with which the model makes, changes and removes skills. Each leaves a receipt and tells the turn's window.

import { messageOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { changeReceipt, fingerprintText } from '../../foundation/home/change-receipt.ts'
import { localNameIn, splitHostLocalRef } from '../../foundation/workspace/host-local.ts'
import { createUserSkill, deleteUserSkill, updateUserSkill } from '../../services/skills/user-skills.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import { type ToolCallContext, workspaceOf } from '../tool-calls/tool-call.ts'
import type { MainToolDeps, MainToolHandlers } from './main-tool.ts'
import { refusal } from './refusal.ts'

export function createSkillsHandlers({
  userDataPath: userData,
  onSkillsChanged,
}: Pick<MainToolDeps, 'userDataPath' | 'onSkillsChanged'>) {
  const placeOf = (ctx: ToolCallContext) => ({ userData, workspacePath: workspaceOf(ctx) })

  /** Skills lie on this machine, whichever the turn works on. */
  const folderIn = ({ dir }: ToolArgs) => splitHostLocalRef(dir).path

  const answerToWrite = (
    ctx: ToolCallContext,
    { dir, skillPath }: { dir: string; skillPath: string },
    before: string | null,
    after: string,
  ) => {
    const named = { dir: localNameIn(workspaceOf(ctx), dir), skillPath: localNameIn(workspaceOf(ctx), skillPath) }
    const change = changeReceipt(userData, {
      target: `skill:${dir}`,
      before: fingerprintText(before),
      after: fingerprintText(after),
      effectiveFrom: 'next-round',
      verifyWith: `fs_read_file(${named.skillPath})`,
    })
    return { ...named, change }
  }

  return {
    async skill_create(args, ctx) {
      const created = createUserSkill(userData, args)
      onSkillsChanged?.(created)
      const { name } = created
      const answer = answerToWrite(ctx, created, null, textOf(args.content))
      return { ok: true, name, message: `技能「${name}」已创建`, ...answer }
    },

    async skill_update(args, ctx) {
      try {
        const { before, after, ...skill } = await updateUserSkill(placeOf(ctx), { ...args, dir: folderIn(args) })
        onSkillsChanged?.({ updated: skill.dir, kept: skill.kept })
        const kept = localNameIn(workspaceOf(ctx), skill.kept)
        return {
          ok: true,
          kept,
          message: `技能正文已更新（目录与启用状态都没变），原文保留在 ${kept}`,
          ...answerToWrite(ctx, skill, before, after),
        }
      } catch (error) {
        return refusal('SKILL_UPDATE_FAILED', messageOf(error))
      }
    },

    async skill_delete(args, ctx) {
      if (!trimmed(args.dir)) return refusal('MISSING_ARG', 'skill_delete 需要 dir')
      try {
        const { dir, kept } = await deleteUserSkill(placeOf(ctx), folderIn(args).trim(), { keepsCopy: true })
        onSkillsChanged?.({ deleted: dir, kept })
        const change = changeReceipt(userData, { target: `skill:${dir}`, verifyWith: 'skill 列表（设置 → 技能）' })
        const copy = localNameIn(workspaceOf(ctx), kept)
        return { ok: true, dir, message: `技能目录已删除，原来的内容保留在 ${copy}`, change }
      } catch (error) {
        return refusal('SKILL_DELETE_FAILED', messageOf(error))
      }
    },
  } satisfies MainToolHandlers
}
