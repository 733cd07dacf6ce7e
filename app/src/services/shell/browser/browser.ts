// The browser of the program's window. It opens that window as it starts, and ends with it.

import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import type { Session } from './link.ts'
import { launchBrowser } from './process.ts'
import { browserFlags, type ProfileOptions, prepareProfile } from './profile.ts'

const OPEN_WAIT_MS = 30_000
const PAGES = [{ type: 'page' }]
/** A window without tabs and address bar is had only from the command line, and not for `about:blank`. */
const FIRST_PAGE = '--app=data:text/html,<title>Zolvar Agent</title><body bgcolor=black>'

/** The page of the browser's window. */
export interface Target {
  id: string
  session: Session
}

export type Browser = ReturnType<typeof startBrowser>

export function startBrowser(options: ProfileOptions) {
  const profileDir = prepareProfile(options.profileDir)
  const launched = launchBrowser(profileDir, [...browserFlags({ ...options, profileDir }), FIRST_PAGE])
  const { root, ended } = launched
  const firstPage = Promise.withResolvers<Target>()
  let hasPage = false

  root.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, type } }) => {
    if (type !== 'page') return // a hidden one, which we have asked for
    const session = launched.session(sessionId)
    session.tell('Runtime.runIfWaitingForDebugger') // closed while it waits, it would hang the page that opened it
    if (hasPage) root.tell('Target.closeTarget', { targetId })
    else firstPage.resolve({ id: targetId, session })
    hasPage = true
  })
  root.tell('Target.setDiscoverTargets', { discover: true, filter: PAGES })
  root.tell('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: PAGES,
  })

  function page(): Promise<Target> {
    const lost = ended.then((reason) => Promise.reject(new Error(reason)))
    return withTimeout(Promise.race([firstPage.promise, lost]), OPEN_WAIT_MS)
  }

  /** A blank page without a window. It gets no animation frames and no input. */
  async function hiddenPage(): Promise<Target> {
    const { targetId } = await root.send('Target.createTarget', { url: 'about:blank', hidden: true, background: true })
    const { sessionId } = await root.send('Target.attachToTarget', { targetId, flatten: true })
    return { id: targetId, session: launched.session(sessionId) }
  }

  return { ...launched, page, hiddenPage }
}
