// The entry of the bundle that every page script carries.
import { a11yDomScan } from './a11y-scan.page.ts'
import { expect, waitCondition } from './checks.page.ts'
import { contentSignals } from './content-signals.page.ts'
import { evaluate, probe } from './evaluation.page.ts'
import { focusField, readField, selectField, selectOption, typePrepare, uploadFile } from './fields.page.ts'
import { postKeeper } from './forms.page.ts'
import { annotate, clearAnnotation } from './overlay.page.ts'
import { pdfFile } from './pdf-file.page.ts'
import {
  beginClick,
  clickCoords,
  dragCoords,
  elementBounds,
  endClick,
  scrollPage,
  scrollTarget,
} from './pointer.page.ts'
import type { PageScripts } from './scripts.ts'
import { snapshot } from './snapshot.page.ts'
import { importLocalStorage, readLocalStorage } from './storage.page.ts'
import { checkNamed, targetDiagnostics } from './targets.page.ts'
import { consoleErrorHook, timelineRecorder } from './watchers.page.ts'

/**
 * Gathers the functions of the page modules into one object whose type makes the compiler refuse a
 * missing or misshapen entry. callInPage puts the bundle's text in front of an expression that
 * picks an entry by its key and calls it, so the keys here are the names that callers pass. The
 * entries come from their modules unchanged, except elementCount, which is written in place.
 */
export const scripts: PageScripts = {
  snapshot,
  expect,
  evaluate,
  probe,
  waitCondition,
  checkNamed,
  beginClick,
  endClick,
  clickCoords,
  dragCoords,
  elementBounds,
  targetDiagnostics,
  readField,
  selectField,
  typePrepare,
  selectOption,
  uploadFile,
  focusField,
  scrollTarget,
  scrollPage,
  annotate,
  clearAnnotation,
  importLocalStorage,
  readLocalStorage,
  consoleErrorHook,
  timelineRecorder,
  postKeeper,
  contentSignals,
  // Elements inside shadow roots and frames are not in this count.
  elementCount: () => document.getElementsByTagName('*').length,
  a11yDomScan,
  pdfFile,
}
