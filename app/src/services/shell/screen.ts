// The displays of this computer and what they show. It needs no window, so it stands beside the shell's object.
import type { Rect } from './shell.ts'

/** In physical pixels of the whole desktop, whatever the display's scale. */
export interface Monitor extends Rect {
  primary: boolean
}

export interface SystemScreen {
  monitors(): Promise<Monitor[]>
  /** Rows from the top; four bytes a pixel: blue, green, red and one that means nothing. */
  grab(rect: Rect): Promise<Uint8Array>
}

export async function loadSystemScreen(): Promise<SystemScreen> {
  if (process.platform === 'win32') return (await import('./windows/screen.ts')).WINDOWS_SCREEN
  return (await import('./linux/screen.ts')).X11_SCREEN
}
