// The labels of the thinking area.
import type { Labels } from '../ui/i18n.ts'

export const TRACE_LABELS = {} satisfies Labels
