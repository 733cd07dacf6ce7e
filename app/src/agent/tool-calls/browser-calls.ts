// What each browser tool asks of the gateway: `browser_<x>` calls `browser.<x>`.
import { isGiven } from '../../foundation/base/unknown-value.ts'
import type { GatewayMethod } from '../../gateway/methods.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import { type CallParts, firstFilled, pick, type Row } from './delegation.ts'

type ActionOf<Method> = Method extends `browser.${infer Action}` ? Action : never
type BrowserAction = ActionOf<GatewayMethod>

interface BrowserCall {
  /** The arguments that pass unchanged. */
  passes: string[]
  /** Acts on an element of a frame, and takes what all such actions take. */
  onElement?: true
  /** Writes a file where `filePath` says. */
  writesFile?: true
  /** What is more than a copy of the arguments. */
  adds?: (call: CallParts) => ToolArgs
}

const BROWSER_CALLS: Partial<Record<BrowserAction, BrowserCall>> = {
  navigate: { passes: ['url', 'engine', 'waitUntil'] },
  reload: { passes: ['engine', 'waitUntil', 'timeoutMs'] },
  back: { passes: ['engine', 'waitUntil', 'timeoutMs'] },
  forward: { passes: ['engine', 'waitUntil', 'timeoutMs'] },
  import_storage: { passes: ['cookies', 'localStorage', 'engine'] },
  snapshot: {
    passes: ['engine', 'delayMs', 'mode', 'maxElements', 'frame'],
    adds: ({ args }) => ({ interactive: args.interactive !== false }),
  },
  frames: { passes: ['engine'] },
  timeline: {
    passes: ['action', 'limit', 'sinceMs', 'types', 'type', 'source', 'frame', 'urlPattern', 'includeInput', 'engine'],
  },
  a11y_snapshot: { passes: ['maxNodes', 'delayMs', 'engine', 'frame'] },
  network: { passes: ['action', 'limit', 'urlPattern', 'errorsOnly', 'sinceMs', 'engine'] },
  console: { passes: ['action', 'limit', 'level', 'errorsOnly', 'urlPattern', 'sinceMs', 'engine'] },
  click: { passes: ['ref', 'selector', 'button', 'clickCount', 'engine'], onElement: true },
  type: { passes: ['ref', 'selector', 'text', 'clear', 'engine'], onElement: true },
  fill: { passes: ['ref', 'selector', 'text', 'engine'], onElement: true },
  select_option: { passes: ['ref', 'selector', 'value', 'label', 'engine'], onElement: true },
  hover: { passes: ['ref', 'selector', 'engine'], onElement: true },
  drag: { passes: ['ref', 'selector', 'toRef', 'toSelector', 'dx', 'dy', 'engine'], onElement: true },
  scroll: { passes: ['direction', 'amount', 'ref', 'selector', 'engine'], onElement: true },
  press_key: { passes: ['key', 'modifiers', 'engine'], onElement: true },
  screenshot: { passes: ['ref', 'selector', 'fullPage', 'engine', 'frame', 'annotate'], writesFile: true },
  viewport: { passes: ['width', 'height', 'deviceScaleFactor', 'mobile', 'reset', 'engine'] },
  wait_for: {
    passes: ['value', 'selector', 'text', 'url', 'expression', 'state', 'engine', 'timeoutMs', 'intervalMs', 'frame'],
    adds: ({ args }) => ({ kind: firstFilled(args, 'kind', 'type') }),
  },
  tabs: { passes: ['action', 'tabId', 'url', 'engine', 'waitUntil', 'timeoutMs'] },
  downloads: { passes: ['action', 'engine', 'timeoutMs'] },
  upload_file: {
    passes: ['ref', 'selector', 'mime', 'engine', 'timeoutMs', 'frame'],
    adds: ({ args, paths }) => ({ filePath: paths.resolvePath(args.filePath) }),
  },
  evaluate: { passes: ['script', 'maxChars', 'timeoutMs', 'engine', 'frame'] },
  visual_diff: {
    passes: ['ref', 'selector', 'threshold', 'fullPage', 'reset', 'engine'],
    writesFile: true,
    adds: ({ args, paths }) => (args.baselinePath ? { baselinePath: paths.resolvePath(args.baselinePath) } : {}),
  },
  expect: { passes: ['assertions', 'timeoutMs', 'engine', 'frame'] },
  pdf: { passes: ['format', 'landscape', 'printBackground', 'engine'], writesFile: true },
  export_storage: { passes: ['cookies', 'localStorage', 'url', 'engine'] },
  cookies: {
    passes: ['action', 'url', 'name', 'value', 'domain', 'path', 'secure', 'httpOnly', 'sameSite', 'cookies', 'engine'],
  },
  dialog: { passes: ['action', 'accept', 'promptText', 'policy', 'engine'] },
  route: {
    passes: ['action', 'urlPattern', 'type', 'status', 'body', 'headers', 'contentType', 'errorReason', 'id', 'engine'],
  },
  emulate: { passes: ['action', 'geolocation', 'timezone', 'locale', 'permissions', 'engine'] },
  har_export: { passes: ['engine'], writesFile: true },
  observe: {
    passes: ['maxElements', 'delayMs', 'fullPage', 'mode', 'annotate', 'frame', 'engine'],
    adds: ({ args }) => ({ interactive: args.interactive !== false, screenshot: args.screenshot !== false }),
  },
  status: { passes: [] },
  close: { passes: [] },
}

const elementParams = (args: ToolArgs): ToolArgs => ({
  frame: args.frame,
  ...(args.force === true && { force: true }),
  ...(args.mode ? { mode: args.mode } : {}),
  ...(isGiven(args.annotate) && { annotate: args.annotate }),
})

function browserRow(action: BrowserAction, { passes, onElement, writesFile, adds }: BrowserCall): Row {
  const method = `browser.${action}` as const
  return (call) => {
    const { args, paths } = call
    const params = { ...pick(args, passes), ...(onElement && elementParams(args)), ...adds?.(call) }
    if (!writesFile) return { method, params }
    const file = paths.writeFileArg(args.filePath)
    if (file.denied) return { answer: file.denied }
    return { method, params: { ...params, ...(file.path && { filePath: file.path }) } }
  }
}

const clickWith = (fixed: ToolArgs) =>
  browserRow('click', { passes: ['ref', 'selector', 'engine'], onElement: true, adds: () => fixed })

export const BROWSER_ROWS: [string, Row][] = [
  ...Object.entries(BROWSER_CALLS).map(([action, call]): [string, Row] => [
    `browser_${action}`,
    browserRow(action as BrowserAction, call),
  ]),
  ['browser_double_click', clickWith({ clickCount: 2 })],
  ['browser_right_click', clickWith({ button: 'right' })],
]
