// The pages of the settings, in the order of the navigation.
import { initModelPages, renderModelLists } from './models/model-pages.ts'
import type { SettingsPage } from './settings-shell.ts'

const models = { group: 'settings_group_models', page: 'settings', onShown: renderModelLists } as const

export const SETTINGS_PAGES: SettingsPage[] = [
  { ...models, modelTab: 'defined', label: 'model_defined', init: initModelPages },
  { ...models, modelTab: 'embedding', label: 'model_embedding' },
  { ...models, modelTab: 'builtin', label: 'model_builtin' },
]
