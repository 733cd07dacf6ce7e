// On which tab a skill is filed, and whether it is on before the user has said anything. Tables, never guesses from its text.

export const USER_CATEGORY = '用户添加'
/**
 * For a skill that neither its own words, nor the table, nor a `user:` key can place.
 */
const DEFAULT_SKILL_DOMAIN = 'efficiency'

export const SKILL_DOMAINS = [
  { id: 'efficiency', label: '效率工具' },
  { id: 'office', label: '办公协同' },
  { id: 'dev', label: '开发工具' },
  { id: 'content', label: '内容创作' },
  { id: 'business', label: '商业运营' },
  { id: 'edu', label: '教育学习' },
  { id: 'life', label: '生活服务' },
  { id: 'user', label: USER_CATEGORY },
] as const

type SkillDomain = (typeof SKILL_DOMAINS)[number]['id']

/** By skill key. */
const BUNDLED_SKILL_DOMAINS = new Map<string, SkillDomain>([
  ['curated:baidu-search', 'efficiency'],
  ['curated:multi-search-engine', 'efficiency'],
  ['curated:skill-creator', 'efficiency'],
  ['curated:skill-vetter', 'efficiency'],
  ['curated:weather-china', 'life'],
  ['ravoror:ravoror-docx', 'office'],
  ['ravoror:ravoror-pdf', 'office'],
  ['ravoror:ravoror-xlsx', 'office'],
  ['ravoror:pptx-generator', 'office'],
  ['ravoror:ravoror-multimodal-toolkit', 'efficiency'],
  ['ravoror:frontend-dev', 'dev'],
  ['ravoror:fullstack-dev', 'dev'],
  ['ravoror:vision-analysis', 'content'],
  ['weather', 'life'],
])

/**
 * An id matches in any case, a label only as written, both without outer spaces: ` Dev ` gives
 * `dev`. Nothing declared becomes an empty string, which matches no tab.
 */
const normalizeDomain = (declared = '') =>
  SKILL_DOMAINS.find(({ id, label }) => id === declared.trim().toLowerCase() || label === declared.trim())?.id

/**
 * The skill's own domain wins, then its category, then the table. `builtin:ravoror:ravoror-pdf`
 * with no domain and an unknown category is looked up as `ravoror:ravoror-pdf` and lands in
 * `office`. A created skill is filed by its category label, and by its `user:` key once that label
 * is changed.
 */
export function resolveSkillDomain({ id, domain, category }: { id: string; domain?: string; category: string }) {
  const key = id.replace(/^builtin:/, '')
  const filed = normalizeDomain(domain) ?? normalizeDomain(category) ?? BUNDLED_SKILL_DOMAINS.get(key)
  return filed ?? (key.startsWith('user:') ? 'user' : DEFAULT_SKILL_DOMAIN)
}

/**
 * The `$` binds to `weather` alone: `builtin:weather` is on and `builtin:weather-china` is not,
 * while `builtin:curated:weather-china` is on by its prefix. An id that is a folder path never
 * matches.
 */
export const isDefaultEnabledSkillId = (id: string) => /^builtin:(weather$|ravoror:|curated:)/.test(id)

/** The user's own choices, by skill id. */
export type SkillEnabledMap = Readonly<Record<string, boolean>>

/**
 * A stored false beats a default of true, so the test is for the key and not for its value.
 * Without either, the skill is off.
 */
export const isSkillEnabled = (
  map: SkillEnabledMap,
  { id, defaultEnabled }: { id: string; defaultEnabled?: boolean },
) => Boolean(Object.hasOwn(map, id) ? map[id] : defaultEnabled)
