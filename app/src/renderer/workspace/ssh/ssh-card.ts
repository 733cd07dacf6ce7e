// What the two SSH dialogs share: their line of errors, and how they are closed.
import { shownReport } from '../../ui/i18n.ts'
import { hideSshProgress } from './deploy-progress.ts'

/** The empty text hides the line. */
export function setSshError(line: HTMLElement, message = '') {
  line.textContent = shownReport(message)
  line.hidden = !message
  line.scrollIntoView({ block: 'nearest' }) // a low window shows the form's upper part only
}

/** Closing a card cancels nothing that is under way. */
export function bindSshCard(card: HTMLDialogElement, close: () => void) {
  function dismiss() {
    close()
    hideSshProgress()
  }
  for (const button of card.querySelectorAll('[data-ssh-close]')) button.addEventListener('click', dismiss)
  card.addEventListener('cancel', dismiss)
  card.addEventListener('keydown', (event) => event.stopPropagation()) // Escape must not stop a running turn
}
