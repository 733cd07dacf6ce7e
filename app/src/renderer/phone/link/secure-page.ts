// The same page over https: browsers lend their microphone and camera to no other. The code that pairs a phone leads to the
// plain one, where no browser warns.
import { $ } from '../../ui/dom.ts'
import { shareDraft } from '../conversation/composer.ts'
import { packed } from '../stored.ts'

/** To the browser it is another site's page, so what this one keeps comes along. */
export function offerSecurePage() {
  const dialog = $<HTMLDialogElement>('secure-page')
  if (dialog.open) return
  shareDraft()
  $<HTMLAnchorElement>('secure-page-open').href = `https://${location.host}/#${packed()}`
  dialog.showModal()
}
