// Tells the user when the core is missing or has ended. Without it there are no turns and no history; the rest works.
import type { StartingCore } from '../entrances/core-start.ts'
import { messageOf } from '../foundation/base/unknown-value.ts'
import type { CoreBridge } from '../foundation/core-client/core-bridge.ts'
import { reportInEnglish } from '../foundation/english/in-english.ts'
import type { Log } from '../foundation/logs/log.ts'
import type { LocalGateway } from '../gateway/local-gateway.ts'
import type { AppWindow, BoxText } from '../services/shell/shell.ts'
import type { QuitSequence } from './quit.ts'

const TEXTS = {
  missing: ['未找到 zolvar-core', 'zolvar-core was not found'],
  missingHint: [
    '请重新运行 npm start，或检查 ZOLVAR_CORE 与 ZOLVAR_CORE_BIN。',
    'Run npm start again, or check ZOLVAR_CORE and ZOLVAR_CORE_BIN.',
  ],
  failed: ['zolvar-core 启动失败', 'zolvar-core did not start'],
  unopened: ['会话账本打不开', 'The store of conversations can’t be opened'],
  ended: ['zolvar-core 已退出', 'zolvar-core has ended'],
  consequence: [
    '对话与历史记录暂不可用，其余功能不受影响。',
    'Conversations and their history are unavailable for now. Everything else works.',
  ],
  understood: ['知道了', 'OK'],
  restart: ['重新启动 zolvar-core', 'Restart zolvar-core'],
  close: ['关闭', 'Close'],
} as const

export interface CoreWatchDeps {
  log: Pick<Log, 'info' | 'warn'>
  quit: Pick<QuitSequence, 'hasBegun'>
  getMainWindow(): Pick<AppWindow, 'ask' | 'state' | 'on' | 'reload'> | null
}

/** Null when there is none. One that does not come up is waited for here, and offered again by the watch. */
export async function awaitCore(core: StartingCore | null, deps: CoreWatchDeps): Promise<CoreBridge | null> {
  if (!core) {
    void tell(deps, TEXTS.missing, TEXTS.missingHint, [TEXTS.understood])
    return null
  }
  try {
    await core.started
    deps.log.info(`zolvar-core 已启动: ${core.binaryPath}`)
    core.opened.catch((error) => tell(deps, TEXTS.unopened, messageOf(error), [TEXTS.understood]))
  } catch (error) {
    if (!deps.quit.hasBegun())
      deps.log.warn(`zolvar-core 启动失败，Agent 与计划无法运行（没有回退方案）: ${messageOf(error)}`)
  }
  return core.bridge
}

/** A core that ends is started again only at the user's word: one that keeps crashing would else do so for ever. */
export function watchCore(
  { bridge: core, started }: StartingCore,
  deps: CoreWatchDeps & { gateway: Pick<LocalGateway, 'setCore'> },
) {
  async function offerRestart(reason: string, title: BoxText = TEXTS.ended) {
    const choice = await tell(deps, title, reason, [TEXTS.restart, TEXTS.close])
    if (deps.quit.hasBegun()) return
    if (choice !== 0) return offerWithNextPage(reason, title)
    try {
      await core.start()
      deps.gateway.setCore(core) // sends it its configuration
      if (title === TEXTS.failed) await deps.getMainWindow()?.reload() // the page has never seen a conversation
    } catch (error) {
      await offerRestart(messageOf(error), title)
    }
  }

  /** A page that crashed along with the core has taken the question with it. */
  function offerWithNextPage(reason: string, title: BoxText) {
    const stop = deps.getMainWindow()?.on('loaded', () => {
      stop?.()
      if (!core.isReady()) void offerRestart(reason, title)
    })
  }

  started.catch((error) => offerRestart(messageOf(error), TEXTS.failed))
  core.onExit((lastWords) => void offerRestart(lastWords))
}

async function tell({ quit, getMainWindow }: CoreWatchDeps, text: BoxText, reason: BoxText, buttons: BoxText[]) {
  const window = getMainWindow()
  if (!window || quit.hasBegun()) return undefined // Ctrl-C reaches the core too
  if (window.state.loading) await new Promise<void>((resolve) => window.on('loaded', resolve))
  const reasons = typeof reason === 'string' ? [reason, reportInEnglish(reason)] : reason
  const [chinese = '', english = ''] = reasons.map((words, i) => `${TEXTS.consequence[i]}\n\n${words}`)
  return window.ask({ title: 'Zolvar Agent', text, detail: [chinese, english], buttons, cancel: buttons.length - 1 })
}
