// The labels of the composer.
import type { Labels } from '../ui/i18n.ts'

export const COMPOSER_LABELS = {} satisfies Labels
