// The labels of the skills page and of what its grids share.
import type { Labels } from '../../ui/i18n.ts'

/**
 * Pairs each label's Chinese text with its English one, the placeholders being filled in order:
 * `grid_position` on the second page of 40 items reads "2 / 3 (40 in all)".
 */
export const SKILLS_PAGE_LABELS = {
  grid_add: ['添加', 'Add'],
  grid_market: ['市场', 'Marketplace'],
  grid_all: ['全部', 'All'],
  grid_loading: ['加载中…', 'Loading…'],
  grid_load_failed: ['加载失败：%s', 'Could not load: %s'],
  grid_no_description: ['暂无简介', 'No description'],
  grid_previous: ['上一页', 'Previous'],
  grid_next: ['下一页', 'Next'],
  grid_position: ['%d / %d（%s）', '%d / %d (%s)'],
  grid_total: ['共 %d 项', '%d in all'],
  grid_enable: ['启用', 'Enable'],
  grid_enabled: ['已启用', 'Enabled'],
  grid_delete_failed: ['删除失败：%s', 'Could not delete: %s'],
} satisfies Labels
