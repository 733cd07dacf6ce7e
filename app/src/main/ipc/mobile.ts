// Opens the door for phones, and gives the page the address and the code that pair one.
import type { Handlers } from '../../bridge/channel.ts'
import type { MOBILE_CHANNELS } from '../../bridge/channels/mobile.ts'
import type { AgentService } from '../../entrances/agent-service.ts'
import { MobileBridge } from '../../entrances/mobile/mobile-bridge.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { Log } from '../../foundation/logs/log.ts'
import type { MainServices } from '../main-services.ts'

/** The window does not wait for it, and works without it. */
export function startMobileBridge(agentService: AgentService, userDataPath: string, log: Log): MobileBridge {
  const bridge = new MobileBridge({ agentService, userDataPath, log: log.info })
  agentService.on('event', (event) => bridge.broadcast(event))
  void bridge.startOnceFree((error) => log.error(`手机端桥接启动失败: ${messageOf(error)}`))
  return bridge
}

async function drawQrCode(url: string, log: Log): Promise<string> {
  try {
    const { renderSVG } = await import('uqr')
    const picture = renderSVG(url, { ecc: 'M', border: 1, blackColor: '#111111', whiteColor: '#ffffff' })
    return `data:image/svg+xml;base64,${btoa(picture)}`
  } catch (error) {
    log.warn(`生成手机连接二维码失败: ${messageOf(error)}`)
    return ''
  }
}

export function createMobileHandlers({ mobileBridge, log }: MainServices) {
  return {
    /** A bridge that found its port taken tries again, and the page hears why it still can't listen. */
    async 'mobile:get-info'() {
      const info = await mobileBridge.start()
      const [primaryUrl = ''] = info.urls
      return { ...info, primaryUrl, qrDataUrl: primaryUrl && (await drawQrCode(primaryUrl, log)) }
    },
    'mobile:is-paired': () => mobileBridge.hasClient(''),
  } satisfies Handlers<typeof MOBILE_CHANNELS>
}
