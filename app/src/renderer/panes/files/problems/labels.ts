// The labels of the problems list.
import type { Labels } from '../../../ui/i18n.ts'

/**
 * Pairs each label with its Chinese and its English text, in that order. The %s marks are filled
 * by position, so both texts must expect the same arguments: problems_counts gets errors, then
 * warnings.
 */
export const PROBLEMS_LABELS = {
  problems_error: ['错误', 'Error'],
  problems_warning: ['警告', 'Warning'],
  problems_none: ['当前文件无诊断', 'No diagnostics for this file'],
  problems_checking: ['诊断中…', 'Checking…'],
  problems_unchecked: ['诊断未完成：%s', 'Not checked: %s'],
  problems_off: ['LSP 未启用', 'Diagnostics are switched off'],
  problems_no_workspace: ['未绑定工作区', 'No workspace is bound'],
  problems_load_failed: ['加载失败', 'Could not load'],
  problems_workspace: ['工作区', 'Workspace'],
  problems_scanning: ['扫描中…', 'scanning…'],
  problems_counts: ['%s 错误 / %s 警告', 'errors %s / warnings %s'],
} satisfies Labels
