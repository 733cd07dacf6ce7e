// The labels of the workspace menu.
import type { Labels } from '../ui/i18n.ts'

export const WORKSPACE_LABELS = {} satisfies Labels
