// The user's rules for all projects, `zolvar.md`.
import type { ZolvarBlockOptions } from '../../foundation/home/zolvar-md.ts'
import { request } from '../channel.ts'

export const RULES_CHANNELS = {
  getZolvarMd: request<void, { content: string; path: string; exists: boolean }>()('workspace:get-zolvar-md'),
  openZolvarMd: request<void, { ok: true; path: string }>()('workspace:open-zolvar-md'),
  formatZolvarMdBlock: request<ZolvarBlockOptions, string>()('workspace:format-zolvar-md'),
}
