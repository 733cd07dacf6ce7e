// The labels of the settings overlay and of its pages, except the model editors.
import type { Labels } from '../ui/i18n.ts'

export const SETTINGS_LABELS = {
  back_to_list: ['返回列表', 'Back to list'],
  settings_group_models: ['模型设置', 'Models'],
  settings_group_basics: ['基础设置', 'General'],
  model_defined: ['定义模型', 'Custom models'],
  model_embedding: ['向量索引', 'Vector index'],
  model_builtin: ['供应商', 'Suppliers'],
  settings_edit: ['编辑', 'Edit'],
  settings_delete: ['删除', 'Delete'],
  settings_actions: ['操作', 'Actions'],
  settings_save_failed: ['保存失败：%s', 'Not saved: %s'],
  not_in_effect: ['尚未生效', 'No effect yet'],
  not_in_effect_why: [
    '设置会保存，但这个版本里还没有用到它的功能。',
    'It is saved, but nothing in this version uses it.',
  ],
} satisfies Labels
