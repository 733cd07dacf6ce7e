// What each browser tool asks of the gateway: `browser_<x>` calls `browser.<x>`.
import { isGiven } from '../../foundation/base/unknown-value.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import { type CallParts, firstFilled, pick, type Row } from './delegation.ts'

interface BrowserCall {
  /** The arguments that pass unchanged. */
  passes: string[]
  /** Acts on an element of a frame, and takes what all such actions take. */
  onElement?: true
  /** Writes a file where `filePath` says. */
  writesFile?: true
  /** When the method is not named like the tool. */
  action?: string
  /** What is more than a copy of the arguments. */
  adds?: (call: CallParts) => ToolArgs
}

const BROWSER_CALLS: Readonly<Record<string, BrowserCall>> = {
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
  double_click: {
    passes: ['ref', 'selector', 'engine'],
    onElement: true,
    action: 'click',
    adds: () => ({ clickCount: 2 }),
  },
  right_click: {
    passes: ['ref', 'selector', 'engine'],
    onElement: true,
    action: 'click',
    adds: () => ({ button: 'right' }),
  },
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

function browserRow(name: string, { passes, onElement, writesFile, action = name, adds }: BrowserCall): Row {
  const method = `browser.${action}`
  return (call) => {
    const { args, paths } = call
    const params = { ...pick(args, passes), ...(onElement && elementParams(args)), ...adds?.(call) }
    if (!writesFile) return { method, params }
    const file = paths.writeFileArg(args.filePath)
    if (file.denied) return { answer: file.denied }
    return { method, params: { ...params, ...(file.path && { filePath: file.path }) } }
  }
}

export const BROWSER_ROWS = Object.entries(BROWSER_CALLS).map(
  ([name, call]) => [`browser_${name}`, browserRow(name, call)] as const,
)
