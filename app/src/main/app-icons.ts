// The program's icons.
import { join } from 'node:path'
import { APP_ROOT } from '../foundation/base/app-root.ts'
import type { TrayOptions } from '../services/shell/shell.ts'

export const APP_ICON_PATH = join(APP_ROOT, 'assets', 'icon.png')
const TRAY_ICON_PATH = join(APP_ROOT, 'assets', 'icon-tray.png')
const TRAY_SLOT = 16

function trayPixelSizeFor(scaleFactor: number): number {
  return Math.max(TRAY_SLOT, Math.round(TRAY_SLOT * (scaleFactor > 0 ? scaleFactor : 1)))
}

/** Never fails: without a tray icon a hidden window would be out of reach. */
export async function loadTrayIcon(scaleFactor: number): Promise<TrayOptions['icon']> {
  const size = trayPixelSizeFor(scaleFactor)
  for (const file of [TRAY_ICON_PATH, APP_ICON_PATH]) {
    try {
      const { default: sharp } = await import('sharp')
      return { size, rgba: await sharp(file).resize(size, size).ensureAlpha().raw().toBuffer() }
    } catch {
      // The next one serves.
    }
  }
  return { size, rgba: Buffer.alloc(size * size * 4, Uint8Array.of(128, 128, 128, 255)) }
}
