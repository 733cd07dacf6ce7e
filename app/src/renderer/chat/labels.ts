// The labels of the conversation.
import type { Labels } from '../ui/i18n.ts'

export const CHAT_LABELS = {} satisfies Labels
