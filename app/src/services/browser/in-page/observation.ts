// The host's half of the scripts that only watch or measure a page.
import { builderOf } from './scripts.ts'

export const buildConsoleErrorHookScript = builderOf('consoleErrorHook')
export const buildTimelineRecorderScript = builderOf('timelineRecorder')
export const buildContentSignalsScript = builderOf('contentSignals')
export const buildElementCountScript = builderOf('elementCount')
export const buildPdfFileScript = builderOf('pdfFile')
export const buildA11yDomScanScript = builderOf('a11yDomScan')
