// The step of the boot that `--web` asks for: the phone bridge's server, and on it the window's pages for a browser.
import { MobileBridge } from '../../entrances/mobile/mobile-bridge.ts'
import { codedError } from '../../foundation/base/coded-error.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { createDesktopTurn, type DesktopTurnDeps } from './desktop-turn.ts'
import { APP_PATH, createDesktopUi } from './desktop-ui.ts'

/** Listening outside the machine must be asked for. */
const DEFAULT_HOST = '127.0.0.1'
const ANY_ADDRESSES = ['0.0.0.0', '::']

export type WebUi = Awaited<ReturnType<typeof startWebUi>>
export type WebUiDeps = Omit<DesktopTurnDeps, 'mobileBridge'>

async function listen(bridge: MobileBridge) {
  try {
    return await bridge.start()
  } catch (cause) {
    const message = `Web 界面启动失败（${bridge.host}:${bridge.port} 无法监听）：${messageOf(cause)}`
    throw codedError('WEB_LISTEN_FAILED', message, { userSafe: true, cause })
  }
}

function readShimInputs({ gateway }: WebUiDeps) {
  const { kind, workspacePath } = gateway.getWorkspace()
  return {
    workspacePath: (kind === 'local' && workspacePath) || '',
    permissions: gateway.getPermissions(),
  }
}

export async function startWebUi(deps: WebUiDeps, wanted: { host?: string; port?: number }) {
  const { gateway, agentService, userData, log } = deps
  // The bridge reads both as it is built.
  process.env.ZOLVAR_MOBILE_HOST = wanted.host?.trim() || process.env.ZOLVAR_MOBILE_HOST?.trim() || DEFAULT_HOST
  if (wanted.port) process.env.ZOLVAR_MOBILE_PORT = String(wanted.port)
  const mobileBridge = new MobileBridge({ agentService, userDataPath: userData, log: log.info })
  mobileBridge.desktopTurn = createDesktopTurn({ ...deps, mobileBridge })
  const { host, port, token, urls } = await listen(mobileBridge)

  const pages = createDesktopUi({
    gateway,
    token,
    admit: (connection) => mobileBridge.admit(connection),
    getShimInputs: () => readShimInputs(deps),
    log: log.info,
  })
  mobileBridge.extraHttp = pages.handleHttp
  mobileBridge.upgradeHook = pages.handleUpgrade
  deps.toolServices.getMobileBridge = () => mobileBridge
  agentService.on('event', (event) => mobileBridge.broadcast(event))
  deps.peer?.onEvent((event) => mobileBridge.broadcast({ channel: 'peer', event }))

  const [phonePage = `http://${DEFAULT_HOST}:${port}/#token=${token}`] = urls // there is none without a network
  const { origin } = new URL(phonePage)
  log.info(`Web 界面：${phonePage}`)
  if (ANY_ADDRESSES.includes(host))
    log.warn('Web 监听在所有网卡上：访问控制只有 URL 里的 token，请自行在反代上加认证/TLS')
  log.info(`桌面界面（浏览器版）：${origin}${APP_PATH}?token=${token}`)

  function stop() {
    pages.close()
    mobileBridge.stop()
  }
  return { mobileBridge, stop }
}
