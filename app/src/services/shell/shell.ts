// What the program asks of the desktop: windows that show its pages, the channels to them, and what lies around them.

import type { RequestChannelRegistry, RequestingPage } from '../../foundation/llm/llm-ipc.ts'
import type { KeyInput, MouseInput } from './browser/view-protocol.ts'
import type { OpenFloating } from './floating/floating.ts'
import type { Partition, PartitionOptions } from './views/partition.ts'

export type Off = () => void

export interface Size {
  width: number
  height: number
}

export interface Rect extends Size {
  x: number
  y: number
}

/** One load of a window's page. A reload or a crash ends it, and the window then has another. */
export interface Page extends RequestingPage {
  /** Pushes an event. Never throws; false when the page is gone. */
  send(channel: string, payload?: unknown): boolean
  /** Aborted when the page goes away. */
  readonly gone: AbortSignal
}

/**
 * The payload is undefined when the page gave none. A failure reaches the page with its `name`, `code` and `message`.
 * A one-way message has a handler like a request; its answer is dropped.
 */
export type ChannelHandler = (page: Page, payload: unknown) => unknown

export interface ChannelRegistry extends RequestChannelRegistry {
  /** Throws when the channel has a handler already. */
  handle(channel: string, handler: ChannelHandler): void
  /** Until then a call that finds no handler waits for it: the window opens while the services still load. */
  holdUntil(registered: Promise<unknown>): void
}

export interface ContentRequest {
  url: string
  method: string
  /** The Range header. */
  range?: string
}

export interface ContentResponse {
  status: number
  headers: Record<string, string>
  body?: Uint8Array | string
}

export type ContentHandler = (request: ContentRequest) => ContentResponse | Promise<ContentResponse>

export type EditAction = 'cut' | 'copy' | 'paste' | 'selectAll'
export type EditMenuItem = { label: string; action: EditAction; enabled: boolean } | 'separator'

/** What lies under a right-click. */
export interface EditTarget {
  isEditable: boolean
  selectionText: string
  /** Of the page, as its `lang` attribute has it. */
  language: string
  editFlags: { canCut?: boolean; canCopy?: boolean; canPaste?: boolean; canSelectAll?: boolean }
}

export interface WindowOptions {
  /** The path of the page among the shell's content. */
  path: string
  /** The text of the script that runs before the page's own; it reaches the host through `connectToHost`. */
  bridgeScript: string
  minSize: Size
  shown: boolean
  /** No items: no menu. */
  editMenu(target: EditTarget): EditMenuItem[]
}

export interface WindowState {
  /** False while it is hidden; a minimised window counts as shown. */
  shown: boolean
  minimised: boolean
  maximised: boolean
  /** Where the system does not tell, a window in view counts as having it. */
  focused: boolean
  loading: boolean
}

/** What an embedded view shows: a JPEG picture as Base64 text, and the size of its page in CSS pixels. */
export interface ViewPicture extends Size {
  data: string
}

/** What the user does on it. */
export type ViewInput =
  | { mouse: MouseInput }
  | { key: KeyInput; copies: boolean }
  | { text: string }
  /** The unfinished word of an input method. */
  | { composing: string }

/** The place in a window where one embedded view is seen. While the window has no page, nothing happens. */
export interface ViewScreen {
  place(at: Rect | null): void
  /** Settles when the picture is drawn. */
  paint(picture: ViewPicture): Promise<void>
  setCursor(cursor: string): void
  writeClipboard(text: string): void
}

export interface WindowEvents {
  /** The page has finished loading: the first time, and after every reload. */
  loaded: []
  shown: []
  maximisedChanged: [maximised: boolean]
  /** The user wants it closed. It stays open unless the listener does something about it. */
  closing: []
  crashed: [details: { reason: string; exitCode: number }]
  hung: []
  viewInput: [input: ViewInput]
}

/** Of two texts, the one in the page's language is shown. */
export type BoxText = string | readonly [chinese: string, english: string]

export interface MessageBox {
  title: BoxText
  text: BoxText
  detail?: BoxText
  buttons: BoxText[]
  /** The button that has the focus, and that every other way of ending the box counts as. */
  cancel: number
}

export interface PickOptions {
  folder?: boolean
  many?: boolean
  /** Offered first, without their dots; any file can still be chosen. */
  extensions?: string[]
}

export interface ProcessFigures {
  pid: number
  cpuPercent: number
  workingSetKB: number
  privateKB: number
}

/** Usable at once, and for as long as the shell runs: a window that was lost with its browser comes back. */
export interface AppWindow {
  readonly state: Readonly<WindowState>
  /** Null before the first load and after a crash. */
  readonly page: Page | null
  readonly viewScreen: ViewScreen
  on<E extends keyof WindowEvents>(event: E, listener: (...details: WindowEvents[E]) => void): Off
  /** Also restores it and gives it the focus. */
  show(): void
  /** Only minimises where it can't be hidden. */
  hide(): void
  minimise(): void
  setMaximised(maximised: boolean): void
  setOpacity(opacity: number): void
  setZoom(factor: number): Promise<void>
  reload(): Promise<void>
  /** False when the page is still busy after this time. */
  answers(waitMs: number): Promise<boolean>
  /** For a page that no longer answers: it can't even be closed or reloaded. It ends as in a crash. */
  endPage(): void
  repaint(): Promise<void>
  /** Answers the index of the chosen button. */
  /** `stop` takes the box away, which counts as `cancel`. */
  ask(box: MessageBox, stop?: AbortSignal): Promise<number>
  /** Empty when the user cancels. */
  pick(options: PickOptions): Promise<string[]>
  /** The items on the clipboard, each with its bytes by MIME type. */
  readClipboard(): Promise<Record<string, Uint8Array>[]>
  /** What the page keeps under this key of its local storage. */
  readStored(key: string): Promise<string | null>
  /** Of the primary display. Known once the window has opened. */
  scaleFactor(): Promise<number>
  /** Of the page's process. Never waits for the page, which may hang; null when they can't be had. */
  processFigures(): ProcessFigures | null
}

export type TrayMenuItem = { label: string; run?: () => void } | 'separator'

export interface TrayOptions {
  /** A square of RGBA pixels. */
  icon: { size: number; rgba: Uint8Array }
  tooltip: string
  /** An item that runs nothing is disabled. */
  menu: TrayMenuItem[]
  onActivate(): void
  /** The user logs off. Only on a system that sends no signal for that. */
  onSessionEnd?(): void
}

export interface Tray {
  /** False while the desktop has no place that shows the icon. */
  readonly visible: boolean
  setTooltip(text: string): void
  setMenu(menu: TrayMenuItem[]): void
  destroy(): void
}

export interface Notice {
  title: string
  body: string
  iconPath: string
  onClick(): void
}

/** The commands that start the program when the user logs in. */
export interface LoginItem {
  isSet(): boolean
  /** Null removes it. */
  set(command: string[] | null): void
}

/** What lies around the windows. Each system has an adapter of its own. */
export interface Desktop {
  createTray(options: TrayOptions): Tray
  /** False where nothing shows notices. */
  notify(notice: Notice): Promise<boolean>
  readonly loginItem: LoginItem
}

export interface ShellOptions {
  /** The browser's profile lies in it. */
  userData: string
  /** Answers every request to the pages' own origin. */
  content: ContentHandler
  /** Of a new window: the browser takes it only as it starts. */
  windowSize: Size
  disableGpu?: boolean
  log: { info(line: string): void; warn(line: string): void; error(line: string): void }
  /** The browser can't be started, or keeps ending: no window can be shown. */
  onFailure(error: Error): void
}

/** Without a display its windows are not seen, and work all the same. */
export interface Shell {
  readonly channels: ChannelRegistry
  readonly desktop: Desktop
  /** Once: the browser's window, which it has opened as it started, gets its page. */
  openWindow(options: WindowOptions): AppWindow
  /** Absent on a desktop where no window can float above the others. */
  readonly openFloating?: OpenFloating
  /** Lets the pages load addresses of a scheme of our own, in ranges. */
  serveScheme(scheme: string, handler: ContentHandler): void
  /** The lasting cookies and storage of that name, in which embedded views are opened. The first options hold. */
  partition(name: string, options: PartitionOptions): Partition
  /** Ends the browsers and waits for their end. Harmless when called twice. */
  quit(): Promise<void>
}
