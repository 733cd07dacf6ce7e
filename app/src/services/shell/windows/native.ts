// The way into the libraries of the system, nearly all of them those of Windows. Nothing is loaded before its first use.
import { createRequire } from 'node:module'
import type Koffi from 'koffi'
import type { Size } from '../shell.ts'

const PER_MONITOR_AWARE_V2 = -4

export const loadKoffi = (): typeof Koffi => createRequire(import.meta.url)('koffi')

/** Made at the first call that succeeds, and kept. */
export function lazily<T>(make: () => T): () => T {
  let made: T | undefined
  return () => (made ??= make())
}

/** `Api` states the functions for the compiler; the table has the C declaration of each, with `$` for its name. */
export function bindLibrary<Api>(file: string, declarations: Record<keyof Api, string>): Api {
  const library = loadKoffi().load(file)
  const bound = Object.entries<string>(declarations).map(([name, declaration]) => [
    name,
    library.func(declaration.replace('$', `__stdcall ${name}`)),
  ])
  return Object.fromEntries(bound)
}

/** Without it Windows reports and takes scaled coordinates. It holds for the calling thread. */
export function usePhysicalPixels() {
  loadKoffi().load('user32.dll').func('intptr_t __stdcall SetThreadDpiAwarenessContext(intptr_t)')(PER_MONITOR_AWARE_V2)
}

/** A RECT is four numbers: left, top, right, bottom. */
export function rectOf([x = 0, y = 0, right = 0, bottom = 0]: Int32Array) {
  return { x, y, width: right - x, height: bottom - y }
}

/** BITMAPINFOHEADER for one plane of 32 bits; a negative height asks for the top row first. */
export const bitmapHeader = ({ width, height }: Size) =>
  Int32Array.of(40, width, -height, 1 | (32 << 16), 0, 0, 0, 0, 0, 0)
