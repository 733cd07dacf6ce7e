// The labels of a running turn.
import type { Labels } from '../ui/i18n.ts'

export const TURN_LABELS = {} satisfies Labels
