// Serves the window's pages to an ordinary browser, with what they lack there: a bridge object, a road to the gateway
// and one to the models. It has no listener: its two handlers are hooks of the phone bridge's server.
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer } from 'ws'
import { GATEWAY_SOCKET_PATH, LLM_PATH, type ShimInputs } from '../../bridge/web/web-protocol.ts'
import { isOwnOrigin, refuseUpgrade } from '../../entrances/web-guards.ts'
import { stackOf } from '../../foundation/base/unknown-value.ts'
import { PREVIEW_FRAME_PATH, readInjectedScript, servePageFile } from '../../services/shell/page-files.ts'
import { type BridgedGateway, createGatewaySockets } from './gateway-socket.ts'
import { handleLlmProxy } from './llm-proxy.ts'
import { answerText, OWN_ORIGIN_ONLY, pageCookie, tokenAccepted } from './page-access.ts'

/**
 * The slash at the end counts: links relative to the page resolve inside this folder, and a prefix
 * check does not take `/apple` for it.
 */
export const APP_PATH = '/app/'
/**
 * Lies below `APP_PATH`, so `mountOf` counts it among the pages and it needs the token as they do.
 */
const SHIM_PATH = `${APP_PATH}__desktop-shim.js`
const FAVICON_PATH = '/favicon.ico'

/**
 * A request names only a path, and `URL.parse` needs a base. Nothing reads the origin back from
 * the result.
 */
const DUMMY_ORIGIN = 'http://localhost'
const NEEDS_TOKEN = '需要 token：<本页地址>?token=<mobile-bridge-token.txt 内容>'
/**
 * The script has neither `async` nor `defer` and goes in right after the opening head tag, so the
 * bridge object exists before the page's own scripts run.
 */
const HEAD_ELEMENTS = [
  `<link rel="icon" type="image/png" href="${FAVICON_PATH}">`,
  `<link rel="apple-touch-icon" href="${FAVICON_PATH}">`,
  `<script src="${SHIM_PATH}"></script>`,
].map((element) => `\n    ${element}`)

export interface DesktopUiOptions {
  gateway: BridgedGateway
  token: string
  /** Told of each connection that has shown the token. */
  admit(connection: Duplex): void
  /** Read for each load of the page. */
  getShimInputs(): Omit<ShimInputs, 'token'>
  log(line: string): void
}

/**
 * The added slash lets `/app` in as well as `/app/x`, while `/apple` becomes `/apple/` and stays
 * out. Null leaves the request to the phone bridge.
 */
function mountOf(pathname: string) {
  if (`${pathname}/`.startsWith(APP_PATH)) return 'pages'
  if (pathname === LLM_PATH) return 'llm'
  return pathname === FAVICON_PATH ? 'icon' : null
}

/** The inputs hold the token: they stay inside the function, where no other script of the page can read them. */
const buildShim = (inputs: ShimInputs) =>
  `((SHIM_INPUTS) => {\n${readInjectedScript('web-shim')}})(${JSON.stringify(inputs)})\n`

/**
 * Null for an address that cannot be parsed, which both hooks treat as not theirs.
 */
const urlOf = (request: IncomingMessage) => URL.parse(request.url ?? '', DUMMY_ORIGIN)
const pageFile = (path: string) => servePageFile({ url: DUMMY_ORIGIN + path })

/**
 * A missing icon gives an empty 204 instead of an error. Either answer may be cached for 86400
 * seconds, one day.
 */
async function sendFavicon(response: ServerResponse) {
  const { status, body } = await pageFile('/icon.png')
  const headers = { 'Cache-Control': 'public, max-age=86400' }
  if (status === 200) response.writeHead(200, { ...headers, 'Content-Type': 'image/png' }).end(body)
  else response.writeHead(204, headers).end()
}

export function createDesktopUi({ gateway, token, admit, getShimInputs, log }: DesktopUiOptions) {
  // With `noServer` it opens no port and takes the sockets handed to it. It keeps them in
  // `clients`, which `close` goes through.
  const upgrades = new WebSocketServer({ noServer: true })
  const serveGateway = createGatewaySockets(gateway, log)
  // Sent with the script and the page files: a first load with the token in its address earns the
  // cookie, and later requests need only that.
  const admitted = { ...OWN_ORIGIN_ONLY, 'Set-Cookie': pageCookie(token) }

  function sendShim(response: ServerResponse) {
    // The script holds the token, hence the `no-store` below.
    const script = buildShim({ ...getShimInputs(), token })
    const type = 'application/javascript; charset=utf-8'
    response.writeHead(200, { ...admitted, 'Content-Type': type, 'Cache-Control': 'no-store' }).end(script)
  }

  async function sendPageFile(response: ServerResponse, path: string) {
    const { status, headers = {}, body = '' } = await pageFile(path)
    if (status !== 200) return answerText(response, 404, `not found: ${path}`)
    // Only the preview frame may be embedded, and only by a page of this same origin.
    const framedBy = path === PREVIEW_FRAME_PATH ? "'self'" : "'none'"
    const policy = `${headers['Content-Security-Policy']}; frame-ancestors ${framedBy}`
    // The order decides: our own headers replace those of the file, and the extended policy
    // replaces both.
    const all = { ...headers, ...admitted, 'Content-Security-Policy': policy }
    if (path !== '/' && path !== '/index.html') return void response.writeHead(200, all).end(body)
    // The pattern takes a head tag with attributes but not `<header>`. The replacement is a
    // function, so a `$` in the tag is not read as a pattern.
    const document = String(body).replace(/<head\b[^>]*>/i, (head) => head + HEAD_ELEMENTS.join(''))
    response.writeHead(200, { ...all, 'Cache-Control': 'no-store' }).end(document)
  }

  // The order matters: the icon needs no token, and nothing else is served or admitted before both
  // the token and the origin have passed. `/app?token=t` is redirected to `/app/?token=t`, so the
  // token survives the step.
  async function answer(request: IncomingMessage, response: ServerResponse, url: URL) {
    const { pathname, search } = url
    if (pathname === FAVICON_PATH) return sendFavicon(response) // asked for before the cookie has arrived
    const isProxy = pathname === LLM_PATH
    if (!tokenAccepted(request, url, token)) return answerText(response, 401, isProxy ? '需要 token' : NEEDS_TOKEN)
    if (!isOwnOrigin(request)) return answerText(response, 403, 'forbidden')
    admit(request.socket)
    if (isProxy) return handleLlmProxy(request, response, log)
    if (pathname === SHIM_PATH) return sendShim(response)
    // The page names its files from its own folder.
    if (!pathname.startsWith(APP_PATH)) return answerText(response, 302, '', { Location: APP_PATH + search })
    // Cuts `/app` but keeps the slash: `/app/index.html` becomes `/index.html`, and `/app/`
    // becomes `/`.
    return sendPageFile(response, pathname.slice(APP_PATH.length - 1))
  }

  /** False for a request that is the phone bridge's own. */
  function handleHttp(request: IncomingMessage, response: ServerResponse): boolean {
    const url = urlOf(request)
    if (!url || !mountOf(url.pathname)) return false
    // The hook has to say at once whether the request is its own, so the answer runs on unawaited
    // and its failures end here. The log names the path without the query, which may hold the
    // token.
    answer(request, response, url).catch((error) => {
      log(`desktop-ui ${url.pathname}: ${stackOf(error)}`)
      // The status is out already, so cutting the connection is the one way left to show that the
      // answer is incomplete.
      if (response.headersSent) response.destroy()
      else answerText(response, 500, 'internal error')
    })
    return true
  }

  function handleUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): boolean {
    const url = urlOf(request)
    if (url?.pathname !== GATEWAY_SOCKET_PATH) return false
    // Refused before the handshake, so a socket that reaches `serveGateway` has passed both
    // checks.
    if (!tokenAccepted(request, url, token)) refuseUpgrade(socket, '401 Unauthorized')
    else if (!isOwnOrigin(request)) refuseUpgrade(socket, '403 Forbidden')
    else {
      admit(socket)
      upgrades.handleUpgrade(request, socket, head, serveGateway)
    }
    return true
  }

  function close() {
    // `terminate` drops a socket without waiting for a closing handshake, so a silent browser
    // cannot hold up the end.
    for (const client of upgrades.clients) client.terminate()
  }

  return { handleHttp, handleUpgrade, close }
}
