// What travels between the main process and a page.
// The page calls the binding with "<number> <channel> <JSON>": 0 asks for no answer, and a missing payload has no JSON.
// The host calls the page's function with the JSON text of a delivery.

import type {
  EditAction,
  EditMenuItem,
  EditTarget,
  MessageBox,
  PickOptions,
  Rect,
  ViewInput,
  ViewPicture,
} from './shell.ts'

/** No server has it: the host answers every request itself. */
export const ORIGIN = 'https://app.zolvar.invalid'

export const CALL_BINDING = 'hostCall'
export const DELIVER_FUNCTION = 'hostDeliver'
export const PATHS_EVENT = 'host-file-paths'

export interface WireError {
  name: string
  message: string
  code?: unknown
}

export type Delivery = { id: number; value?: unknown; error?: WireError } | { channel: string; payload?: unknown }

// The shell's own code runs in a second world of the page: it shares the document, and none of the page's names.

export const WORLD_NAME = 'shell'
export const WORLD_BINDING = 'shellCall'
export const WORLD_OBJECT = 'shellWorld'

// In the pages of an embedded view it has a world too, which tells what the protocol does not.

export const VIEW_BINDING = 'viewCall'
export type ViewNews = { title: string } | { cursor: string }

/** The sides of the window that follow the pointer; with none, the whole window does. */
export interface Edges {
  left?: boolean
  right?: boolean
  top?: boolean
  bottom?: boolean
}

/** Where the window was taken hold of, in the display's pixels from its upper left corner. */
export interface Grasp {
  x: number
  y: number
  edges: Edges
}

export interface FolderListing {
  path: string
  parent: string | null
  folders: { name: string; path: string }[]
}

export interface WorldSetup {
  /** The shell moves and resizes the window itself. */
  frameless: boolean
  maximised: boolean
  /** The page itself always believes that it has the focus. */
  focused: boolean
  /** A request to close the window is held up, so that the host hears of it. */
  guardClose: boolean
  zoom: number
}

/** What the host asks of that world. */
export interface WorldMethods {
  setUp(setup: WorldSetup): void
  ask(box: MessageBox, id: number): Promise<number>
  withdraw(id: number): void
  pick(options: PickOptions): Promise<string[]>
  /** The bytes as Base64 text. */
  readClipboard(): Promise<Record<string, string>[]>
  writeClipboard(text: string): Promise<void>
  readStored(key: string): string | null
  repaint(): void
  /** Null takes the view away. */
  placeView(at: Rect | null): void
  paintView(picture: ViewPicture): Promise<void>
  setViewCursor(cursor: string): void
  /** Hands over the next of the files whose paths were asked for. */
  takeFile(): unknown
  settle(id: number, outcome: { value?: unknown; error?: string }): void
}

/** What that world asks of the host. */
export interface HostMethods {
  editMenu(target: EditTarget): EditMenuItem[]
  edit(action: EditAction): void
  drag(grasp: Grasp): void
  resized(): void
  openLink(url: string): void
  viewInput(input: ViewInput): void
  pathsOfFiles(count: number): Promise<string[]>
  /** An empty path means the home folder. */
  listFolder(path: string): Promise<FolderListing>
  makeFolder(parent: string, name: string): Promise<FolderListing>
}
