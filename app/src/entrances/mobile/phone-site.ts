// What the bridge answers over HTTP, to anyone: the phone page's files and two facts. None of it is the user's.
import { readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname, join } from 'node:path'
import { APP_VERSION } from '../../foundation/base/app-version.ts'
import { PHONE_PAGE_DIR } from '../../services/shell/page-files.ts'

const JSON_TYPE = 'application/json; charset=utf-8'
const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': JSON_TYPE,
  '.svg': 'image/svg+xml',
}

/** Some phones' browsers do not count a socket to the page's own host as 'self'. */
const POLICY =
  "default-src 'self'; connect-src 'self' ws: wss:; media-src blob: data:; " +
  "base-uri 'none'; form-action 'none'; frame-ancestors 'none'"

/** Null for an address that can't be read. Dot segments are resolved, and what is escaped stays so. */
export const pathOf = ({ url = '', headers }: IncomingMessage) =>
  URL.parse(url, `http://${headers.host ?? '127.0.0.1'}`)?.pathname ?? null

export async function answerPhoneSite(request: IncomingMessage, response: ServerResponse, port: number) {
  const refuse = (status: number, text: string) => void response.writeHead(status).end(text)
  function answer(type: string, body: string | Buffer) {
    response.writeHead(200, { 'Content-Type': type, 'Cache-Control': 'no-store', 'Content-Security-Policy': POLICY })
    response.end(body)
  }

  const path = pathOf(request)
  if (path === null) return refuse(404, 'not found')
  if (path === '/api/info') return answer(JSON_TYPE, JSON.stringify({ ok: true, mode: 'lan', port }))
  if (path === '/api/version') return answer(JSON_TYPE, JSON.stringify({ ok: true, version: APP_VERSION }))
  if (path.includes('..')) return refuse(403, 'forbidden')

  const file = join(PHONE_PAGE_DIR, path === '/' ? 'index.html' : path)
  const body = await readFile(file).catch(() => null)
  if (!body) return refuse(404, 'not found')
  answer(TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream', body)
}
