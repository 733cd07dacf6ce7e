// A connection to the X server, with the few requests that the shell makes. The package brings no types of its own.

import type { EventEmitter } from 'node:events'
import { createRequire } from 'node:module'
import type { Size } from '../shell.ts'
import type { OverlayRequests } from './x11-overlay.ts'

export interface Rect extends Size {
  x: number
  y: number
}

/**
 * Which of the optional fields are filled depends on the kind of event, so a listener looks at the
 * name or tests the field first.
 */
export interface DisplayEvent {
  name: string
  wid: number
  atom?: number
  overrideRedirect?: boolean
  /** Of the pointer: its place on the screen, the button that has changed, and the mask of those that were down. */
  rootx?: number
  rooty?: number
  keycode?: number
  buttons?: number
}

/** True says that the error is dealt with. */
export type Reply<T> = (error: Error | null, value: T) => boolean

interface Xinerama {
  QueryScreens(reply: Reply<Rect[]>): void
}

type Bounds = [x: number, y: number, width: number, height: number]

export interface Client extends EventEmitter, OverlayRequests {
  InternAtom(onlyIfExists: boolean, name: string, reply: Reply<number>): void
  /**
   * Here `words` counts units of four bytes, and the zeros for `remove` and `type` mean that the
   * property stays in place and may be of any type.
   */
  GetProperty(
    remove: 0,
    window: number,
    name: number,
    type: 0,
    from: 0,
    words: number,
    reply: Reply<{ data: Buffer }>,
  ): void
  ChangeProperty(mode: 0, window: number, name: number, type: number, format: 32, values: number[]): void
  ChangeProperty(mode: 0, window: number, name: number, type: number, format: 8, text: string): void
  ChangeWindowAttributes(window: number, values: { eventMask?: number; cursor?: number }): void
  GetSelectionOwner(selection: number, reply: Reply<number>): void
  ConfigureWindow(window: number, place: Partial<Rect>): void
  QueryTree(window: number, reply: Reply<{ children: number[] }>): void
  GetWindowAttributes(window: number, reply: Reply<{ mapState: number }>): void
  GetGeometry(window: number, reply: Reply<Size>): void
  TranslateCoordinates(from: number, to: number, x: 0, y: 0, reply: Reply<{ destX: number; destY: number }>): void
  QueryPointer(window: number, reply: Reply<{ rootX: number; rootY: number; keyMask: number }>): void
  GetImage(format: 2, window: number, ...rest: [...Bounds, planes: number, reply: Reply<{ data: Buffer }>]): void
  require: OverlayRequests['require'] & ((name: 'xinerama', reply: Reply<Xinerama>) => void)
  MapWindow(window: number): void
  UnmapWindow(window: number): void
  SendEvent(to: number, propagate: boolean, mask: number, event: object): void
  SendClientMessage(to: number, about: number, type: number, format: 32, values: number[], mask: number): void
  terminate(): void
}

interface Connection {
  client: Client
  screen: [{ root: number; depths: Partial<Record<number, object>> }]
}

interface X11Package {
  createClient(reply: Reply<Connection>): EventEmitter
}

/**
 * A name added here gets its type and its number by itself, as both are derived from this list.
 */
const ATOM_NAMES = [
  'ATOM',
  'CARDINAL',
  'STRING',
  'WM_CLASS',
  'WM_NAME',
  'WM_CHANGE_STATE',
  'WM_NORMAL_HINTS',
  'WM_SIZE_HINTS',
  '_MOTIF_WM_HINTS',
  '_NET_ACTIVE_WINDOW',
  '_NET_CLIENT_LIST',
  '_NET_CLIENT_LIST_STACKING',
  '_NET_WORKAREA',
  '_NET_WM_CM_S0',
  '_NET_WM_PID',
  '_NET_WM_STATE',
  '_NET_WM_STATE_HIDDEN',
  '_NET_WM_STATE_MAXIMIZED_HORZ',
  '_NET_WM_STATE_MAXIMIZED_VERT',
  '_NET_WM_WINDOW_OPACITY',
  '_NET_WM_WINDOW_TYPE',
  '_NET_WM_WINDOW_TYPE_NORMAL',
] as const
export type AtomName = (typeof ATOM_NAMES)[number]

/**
 * Bits of the X protocol's event masks, to be joined with `|` when a window is to report several
 * kinds.
 */
export const EVENTS = { structure: 1 << 17, children: 1 << 19, redirected: 1 << 20, properties: 1 << 22 }
/**
 * What is sent to the root window with this mask reaches the client that has selected these events
 * there, which is the window manager.
 */
const TO_WINDOW_MANAGER = EVENTS.children | EVENTS.redirected
/**
 * Bit 8 of the pointer's state: a mask of 0x110 contains 0x100 and counts as pressed, 0x010 does
 * not.
 */
const LEFT_BUTTON = 1 << 8

/**
 * Makes a promise of one request with a callback. A rejected promise is the only trace of an
 * error, so callers for whom a vanished window is normal must catch it.
 */
export function replyTo<T>(request: (reply: Reply<T>) => void): Promise<T> {
  return new Promise((resolve, reject) =>
    request((error, value) => {
      if (error) reject(error)
      else resolve(value)
      return true
    }),
  )
}

export type Display = Awaited<ReturnType<typeof openDisplay>>

export async function openDisplay() {
  // Loaded at the call, so that importing this module does not yet load the package.
  const x11: X11Package = createRequire(import.meta.url)('x11')
  // The same callback serves the connection and its later 'error' events. A settled promise
  // ignores further calls, and an emitter without an 'error' listener would throw.
  const { client, screen } = await replyTo<Connection>((reply) =>
    // Later errors are about windows that have just gone.
    x11.createClient(reply).on('error', reply),
  )
  const [{ root, depths }] = screen
  // With `false` the server creates an atom that it does not know yet, so each name gets a usable
  // number.
  const intern = async (name: AtomName) => [name, await replyTo<number>((to) => client.InternAtom(false, name, to))]
  // The requests go out together instead of each waiting for the last. They are awaited before the
  // display is handed out, so its methods can look atoms up without waiting.
  const atoms: Record<AtomName, number> = Object.fromEntries(await Promise.all(ATOM_NAMES.map(intern)))

  /** Empty when the window lacks it, or has gone. */
  async function readBytes(window: number, name: AtomName): Promise<Buffer> {
    // At most 1024 words, that is 4096 bytes, are read; what lies beyond is left out.
    const property = replyTo<{ data: Buffer }>((reply) => client.GetProperty(0, window, atoms[name], 0, 0, 1024, reply))
    return (await property.catch(() => null))?.data ?? Buffer.alloc(0)
  }

  async function read(window: number, name: AtomName): Promise<number[]> {
    const bytes = await readBytes(window, name)
    // Four bytes make one number: 8 bytes give two, and a rest of fewer than four is dropped. A
    // missing property gives an empty list, so destructured first values can be undefined.
    return Array.from({ length: bytes.length >> 2 }, (_, index) => bytes.readUInt32LE(index * 4))
  }

  // The position is found by translating the window's own corner to the root, since its geometry
  // is relative to its parent, which may be the window manager's frame. Unlike the property reads,
  // this rejects when the window has gone.
  async function boundsOf(window: number): Promise<Rect> {
    const [{ width, height }, { destX: x, destY: y }] = await Promise.all([
      replyTo<Size>((reply) => client.GetGeometry(window, reply)),
      replyTo<{ destX: number; destY: number }>((reply) => client.TranslateCoordinates(window, root, 0, 0, reply)),
    ])
    return { x, y, width, height }
  }

  /** Those that the window manager has taken over, and those that it has not. */
  async function topWindows(): Promise<number[]> {
    const { children } = await replyTo<{ children: number[] }>((reply) => client.QueryTree(root, reply))
    // A window manager that puts no frame around windows leaves them children of the root, so one
    // can be in both lists. Callers must bear duplicates.
    return [...children, ...(await read(root, '_NET_CLIENT_LIST'))]
  }

  // A window that has gone counts as not mapped instead of causing an error.
  async function isMapped(window: number): Promise<boolean> {
    const attributes = replyTo<{ mapState: number }>((reply) => client.GetWindowAttributes(window, reply))
    return Boolean((await attributes.catch(() => null))?.mapState)
  }

  async function pointer() {
    const state = await replyTo<{ rootX: number; rootY: number; keyMask: number }>((to) =>
      client.QueryPointer(root, to),
    )
    return { x: state.rootX, y: state.rootY, pressed: Boolean(state.keyMask & LEFT_BUTTON) }
  }

  /** The primary first. A server that does not tell has one. */
  async function monitors(): Promise<Rect[]> {
    // A missing extension, a failed query and an empty list all end in the same way, with the root
    // window's bounds as the single monitor.
    const screens = await replyTo<Xinerama>((to) => client.require('xinerama', to))
      .then((xinerama) => replyTo<Rect[]>((reply) => xinerama.QueryScreens(reply)))
      .catch(() => [])
    return screens.length ? screens : [await boundsOf(root)]
  }

  async function pixelsOf({ x, y, width, height }: Rect): Promise<Buffer> {
    // Read from the root window, so the rectangle is in screen coordinates. The mask 0xffffff asks
    // for the lower 24 bits of a pixel.
    const image = replyTo<{ data: Buffer }>((reply) => client.GetImage(2, root, x, y, width, height, 0xffffff, reply))
    return (await image).data
  }

  /** A minimised window is unmapped already, so the window manager is also told in so many words. */
  function withdraw(window: number) {
    client.UnmapWindow(window)
    const notice = { name: 'UnmapNotify', event: root, wid: window, fromConfigure: false }
    client.SendEvent(root, false, TO_WINDOW_MANAGER, notice)
  }

  // Listeners hear the events of the whole connection, not of one window, and must filter by `wid`
  // themselves. The returned function ends the listening.
  function onEvent(listener: (event: DisplayEvent) => void) {
    client.on('event', listener)
    return () => void client.off('event', listener)
  }

  return {
    client,
    root,
    /** The visuals of each depth, by their ids. */
    depths,
    atoms,
    read,
    readBytes,
    // Replaces the whole property; nothing is added to the old values.
    write: (window: number, name: AtomName, type: AtomName, values: number[]) =>
      client.ChangeProperty(0, window, atoms[name], atoms[type], 32, values),
    // The message goes to the root window and names the window that it is about. It is a request:
    // whether it was granted shows only in later property changes.
    askWindowManager: (window: number, request: AtomName, values: number[]) =>
      client.SendClientMessage(root, window, atoms[request], 32, values, TO_WINDOW_MANAGER),
    // A new mask replaces the one that this connection had on the window, and 0 ends its events.
    // To keep the earlier kinds, they must be named again.
    select: (window: number, eventMask: number) => client.ChangeWindowAttributes(window, { eventMask }),
    onEvent,
    topWindows,
    isMapped,
    // A compositor owns this selection while it runs; without an owner the answer is 0, hence
    // false.
    hasCompositor: () => replyTo<number>((to) => client.GetSelectionOwner(atoms._NET_WM_CM_S0, to)).then(Boolean),
    boundsOf,
    // Only the fields that are given change, so a move can leave the size alone.
    place: (window: number, bounds: Partial<Rect>) => client.ConfigureWindow(window, bounds),
    pointer,
    monitors,
    pixelsOf,
    map: (window: number) => client.MapWindow(window),
    withdraw,
    close: () => client.terminate(),
  }
}
