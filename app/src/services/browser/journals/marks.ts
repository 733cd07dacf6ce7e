// How the watchers inside a page mark what they tell the host.

/** Uncaught errors are written to the console behind these. */
export const PAGE_ERROR_MARKER = '[zolvar-pageerror]'
export const UNHANDLED_REJECTION_MARKER = '[zolvar-unhandledrejection]'

/** The page function through which the recorder sends its rows, and the tag that each of them carries. */
export const TIMELINE_BINDING = '__zolvarEmit'
export const TIMELINE_CHANNEL = 'timeline'
