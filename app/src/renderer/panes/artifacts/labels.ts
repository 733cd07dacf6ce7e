// The labels of the products pane.
import type { Labels } from '../../ui/i18n.ts'

/**
 * Gives the products pane its texts as pairs, Chinese first and English second. The pane builds
 * some keys from a group's name, so each product group needs a label here.
 */
export const PRODUCTS_LABELS = {
  products_title: ['产物', 'Artifacts'],
  products_count: ['%d 项', '%d items'],
  products_count_one: ['1 项', '1 item'],
  products_none: ['本会话还没有产物', 'This conversation has produced nothing yet'],
  products_none_hint: ['Agent 生成或修改的文件会自动出现在这里', 'Files that the agent makes or changes appear here'],
  products_doc: ['文档', 'Documents'],
  products_data: ['表格', 'Data'],
  products_image: ['图片', 'Media'],
  products_image_short: ['图', 'Media'],
  products_code: ['代码', 'Code'],
  products_other: ['其他', 'Other'],
} satisfies Labels
