// The page's entry, and the only module that imports its tables: one read inside a circle of imports would fail to load.
import { runDomains } from './core/bootstrap.ts'
import { leaveOutWhatHostLacks } from './core/bridge.ts'
import { pageDomains } from './core/domain-bootstrap.ts'
import { startRendererFreezeWatch } from './core/freeze-watch.ts'
import { showGatewayFailure } from './core/gateway.ts'
import { initPageErrorDisplay } from './core/page-error.ts'
import { runStartup } from './core/startup.ts'
import { initStatusDisplay } from './frame/status-display.ts'
import { initModels } from './models/init-models.ts'
import { PANES } from './panes/panes.ts'
import { SETTINGS_PAGES } from './settings/pages.ts'
import { initLanguage } from './ui/i18n.ts'
import { initIcons } from './ui/icons.ts'

async function initRendererApp() {
  initPageErrorDisplay()
  leaveOutWhatHostLacks()
  initIcons()
  initLanguage()
  initStatusDisplay()
  await initModels() // every domain may read the settings and limits
  runDomains(pageDomains({ panes: PANES, settingsPages: SETTINGS_PAGES }))
  startRendererFreezeWatch()
  // Not awaited: the page answers input while it connects and loads.
  runStartup().catch((error: unknown) => {
    console.warn(error)
    showGatewayFailure(error)
  })
}

initRendererApp().catch(reportError)
