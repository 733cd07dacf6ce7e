// The labels of the session list.
import type { Labels } from '../ui/i18n.ts'

export const SESSIONS_LABELS = {} satisfies Labels
