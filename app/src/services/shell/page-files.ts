// The built pages as they are served: from a path to its bytes, its type and the policy under which it runs.

import { readFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { APP_ROOT } from '../../foundation/base/app-root.ts'
import type { ContentResponse } from './shell.ts'

export const PAGE_DIR = join(APP_ROOT, 'build', 'renderer')
export const PHONE_PAGE_DIR = join(APP_ROOT, 'build', 'phone')
/** Scripts that are put into a page and never served. */
export const INJECTED_DIR = join(APP_ROOT, 'build', 'injected')

export const PREVIEW_FRAME_PATH = '/preview-frame.html'

const PAGE_POLICY =
  "default-src 'none'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; " +
  "media-src 'self' blob: zolvar-media:; font-src 'self' data:; connect-src 'self'; worker-src 'self' blob:; " +
  "frame-src 'self' blob:; base-uri 'none'; form-action 'none'"
/** A model's HTML runs its own scripts, under no origin and without any network. */
const PREVIEW_POLICY =
  "sandbox allow-scripts; default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; " +
  "img-src data: blob:; media-src data: blob:; font-src data:; base-uri 'none'; form-action 'none'"

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.png': 'image/png',
  '.ttf': 'font/ttf',
}

const fileAt = (path: string) => (path === '/icon.png' ? join(APP_ROOT, 'assets', path) : join(PAGE_DIR, path))

export async function servePageFile({ url }: { url: string }): Promise<ContentResponse> {
  // Parsing has resolved every "..", and what is escaped stays so: the path can't leave the folder.
  const { pathname } = new URL(url)
  const path = pathname === '/' ? '/index.html' : pathname
  const type = TYPES[extname(path)]
  const body = type && (await readFile(fileAt(path)).catch(() => null))
  if (!type || !body) return { status: 404, headers: { 'Content-Type': 'text/plain' }, body: 'not found' }
  const headers = {
    'Content-Type': type,
    'Content-Security-Policy': path === PREVIEW_FRAME_PATH ? PREVIEW_POLICY : PAGE_POLICY,
    'X-Content-Type-Options': 'nosniff',
    'Cache-Control': 'no-cache',
  }
  return { status: 200, headers, body }
}

export const readInjectedScript = (
  name: 'bridge' | 'pet-bridge' | 'web-shim' | 'shell-world' | 'view-world' | 'page-scripts',
) => readFileSync(join(INJECTED_DIR, `${name}.js`), 'utf8')
