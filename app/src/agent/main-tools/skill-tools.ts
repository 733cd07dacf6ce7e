// The tools with which the model makes, changes and removes skills. Each leaves a receipt and tells the turn's window.

import { messageOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { changeReceipt, fingerprintText } from '../../foundation/home/change-receipt.ts'
import { createUserSkill, deleteUserSkill, updateUserSkill } from '../../services/skills/user-skills.ts'
import { type ToolCallContext, workspaceOf } from '../tool-calls/tool-call.ts'
import type { MainToolDeps, MainToolHandlers } from './main-tool.ts'
import { refusal } from './refusal.ts'

export function createSkillsHandlers({ userDataPath: userData, onSkillsChanged }: MainToolDeps): MainToolHandlers {
  const placeOf = (ctx: ToolCallContext) => ({ userData, workspacePath: workspaceOf(ctx) })

  const receiptOfWrite = (
    { dir, skillPath }: { dir: string; skillPath: string },
    before: string | null,
    after: string,
  ) =>
    changeReceipt(userData, {
      target: `skill:${dir}`,
      before: fingerprintText(before),
      after: fingerprintText(after),
      effectiveFrom: 'next-round',
      verifyWith: `fs_read_file(${skillPath})`,
    })

  return {
    async skill_create(args) {
      const created = createUserSkill(userData, args)
      onSkillsChanged?.(created)
      const { name, dir, skillPath } = created
      const change = receiptOfWrite(created, null, textOf(args.content))
      return { ok: true, name, dir, skillPath, message: `技能「${name}」已创建`, change }
    },

    async skill_update(args, ctx) {
      try {
        const { before, after, ...skill } = await updateUserSkill(placeOf(ctx), args)
        onSkillsChanged?.({ updated: skill.dir, kept: skill.kept })
        const change = receiptOfWrite(skill, before, after)
        return {
          ok: true,
          ...skill,
          message: `技能正文已更新（目录与启用状态都没变），原文保留在 ${skill.kept}`,
          change,
        }
      } catch (error) {
        return refusal('SKILL_UPDATE_FAILED', messageOf(error))
      }
    },

    async skill_delete(args, ctx) {
      if (!trimmed(args.dir)) return refusal('MISSING_ARG', 'skill_delete 需要 dir')
      try {
        const { dir, kept } = await deleteUserSkill(placeOf(ctx), trimmed(args.dir), { keepsCopy: true })
        onSkillsChanged?.({ deleted: dir, kept })
        const change = changeReceipt(userData, { target: `skill:${dir}`, verifyWith: 'skill 列表（设置 → 技能）' })
        return { ok: true, dir, message: `技能目录已删除，原来的内容保留在 ${kept}`, change }
      } catch (error) {
        return refusal('SKILL_DELETE_FAILED', messageOf(error))
      }
    },
  }
}
