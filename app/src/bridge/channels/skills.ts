// The skills on this machine, and the marketplace.
import type { SkillCatalogPage, SkillCatalogPreview, SkillInstall } from '../../services/skills/catalog.ts'
import type { SkillContent, SkillEntry, SkillScan } from '../../services/skills/scanner.ts'
import type { SkillEnabledMap } from '../../services/skills/taxonomy.ts'
import type { SkillUsage } from '../../services/skills/usage-ledger.ts'
import type { CreatedSkill, SkillChange, SkillFields } from '../../services/skills/user-skills.ts'
import { push, request } from '../channel.ts'
import type { CatalogListRequest } from './mcp.ts'

export type ListedSkill = SkillEntry & SkillUsage

export const SKILL_CHANNELS = {
  scanSkills: request<void, Omit<SkillScan, 'skills'> & { skills: ListedSkill[] }>()('skills:scan'),
  getSkillsEnabled: request<void, { enabled: SkillEnabledMap; exists: boolean }>()('skills:enabled-get'),
  setSkillEnabled: request<{ id: string; enabled?: boolean }, { enabled: SkillEnabledMap }>()('skills:set-enabled'),
  readSkill: request<string, SkillContent>()('skills:read'),
  createSkill: request<SkillFields, CreatedSkill>()('skills:create'),
  deleteSkill: request<{ dir: string }, { ok: true }>()('skills:delete'),
  onSkillsChanged: push<SkillChange>()('zolvar:skills-changed'),

  skillCatalogList: request<CatalogListRequest, SkillCatalogPage>()('skills:catalog-list'),
  skillCatalogPreview: request<{ id: string }, SkillCatalogPreview>()('skills:catalog-preview'),
  skillCatalogInstall: request<{ id: string }, SkillInstall>()('skills:catalog-install'),
}
