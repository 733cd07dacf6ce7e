// The table of the functions that run inside a page, and how a call of one becomes the text that an engine evaluates.
// Each text carries the whole bundle of scripts.page.ts: nothing is installed, so it works in any fresh document.
import { readInjectedScript } from '../../shell/page-files.ts'
import type { ContentSignals } from '../render-health.ts'
import type { A11yScan } from '../shared/a11y-snapshot.ts'
import type { Assertion, ExpectReport } from './assertions.ts'
import type { EvaluationReport, ProbeReport } from './evaluation.ts'
import type { FrameSpec } from './frame-spec.ts'
import type * as Report from './reports.ts'
import type { BrowserSnapshot, SnapshotPlan } from './snapshot.ts'

export interface PageScripts {
  snapshot(plan: SnapshotPlan): Promise<BrowserSnapshot>
  expect(assertions: Assertion[], frame: FrameSpec): ExpectReport
  evaluate(run: () => Promise<unknown>, maxChars: number): Promise<EvaluationReport>
  probe(run: () => Promise<unknown>): Promise<ProbeReport>
  waitCondition(condition: Report.WaitCondition): Report.WaitReport

  checkNamed(target: Report.Target): Report.Attempt
  /** `aim`: where the mouse will press, if nobody else sees to it that this hits the element. */
  beginClick(target: Report.Target, aim?: Report.Point): { ok: true }
  endClick(): Report.Attempt
  clickCoords(target: Report.Target): Report.Attempt<Report.ClickPoint>
  dragCoords(from: Report.Target, to: Report.Target | Report.Offset): Report.Attempt<Report.DragPoints>
  elementBounds(target: Report.Target): Report.Attempt<Report.ElementBounds>
  targetDiagnostics(target: Report.Target): Report.TargetDiagnostics

  readField(target: Report.Target): Report.Attempt<Report.Field>
  selectField(target: Report.Target, clear: boolean): Report.Attempt<{ focus: Report.FieldFocus }>
  typePrepare(target: Report.Target, text: string, clear: boolean): Report.Attempt<Report.Field>
  selectOption(target: Report.Target, value: string, label: string): Report.Attempt<Report.Choice>
  uploadFile(target: Report.Target, file: Report.UploadedFile): Report.Attempt<Report.Upload>
  focusField(): { ok: true }
  scrollTarget(target: Report.Target, by: Report.Offset): Report.Attempt<{ framePath: string; tag: string }>
  scrollPage(by: Report.Offset): { ok: true }

  annotate(options: Report.AnnotateOptions): { ok: true; drawn: number; total: number; absolute: boolean }
  clearAnnotation(): { ok: true; removed: number }
  importLocalStorage(entries: unknown): Report.Attempt<{ applied: number; origin: string }>
  readLocalStorage(): Report.Attempt<{ origin: string; count: number; items: Record<string, string> }>

  consoleErrorHook(): 'installed' | 'already'
  timelineRecorder(): 'installed' | 'already'
  postKeeper(): 'installed' | 'already'
  contentSignals(): ContentSignals
  elementCount(): number
  pdfFile(): Promise<Report.PdfFile | null>
  a11yDomScan(maxNodes: number): A11yScan
}

/** The text of one expression, and the type of what the page answers to it. */
export type PageScript<Answer> = string & { readonly answer?: Answer }
type ScriptOf<Name extends keyof PageScripts> = PageScript<Awaited<ReturnType<PageScripts[Name]>>>

let bundle: string | undefined

/** The arguments are source text, and see none of the bundle's names. */
export function callInPage<Name extends keyof PageScripts>(name: Name, argumentsText: string): ScriptOf<Name> {
  bundle ??= readInjectedScript('page-scripts').trim()
  return `(() => { ${bundle} return __zv.scripts })().${name}(${argumentsText})`
}

export const builderOf =
  <Name extends keyof PageScripts>(name: Name) =>
  (...values: Parameters<PageScripts[Name]>) =>
    callInPage(name, JSON.stringify(values).slice(1, -1))
