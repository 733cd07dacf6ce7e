// Installs `petHost` before the pet's page runs. It gets nothing of the window's bridge.
import { PET_HOST_CHANNELS } from '../../bridge/channels/pet.ts'
import { methodEntries } from '../../bridge/row-methods.page.ts'
import { floatPage } from '../../services/shell/floating/float.page.ts'
import { connectToHost } from '../../services/shell/in-page/host-link.page.ts'

const link = connectToHost()
if (link) {
  floatPage(link)
  Object.defineProperty(globalThis, 'petHost', {
    value: Object.freeze(Object.fromEntries(methodEntries(link, PET_HOST_CHANNELS))),
  })
}
