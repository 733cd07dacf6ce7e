// The sidebar's "+": a new chat at once, or a menu when there is a handoff to continue from.

let newChatMenuHandoff: HandoffRow | null = null
let newChatMenuBusy = false

export function initNewChatMenu() {
  const menu = attachMenu($('chat-new'), $('history-new-menu'), { onTrigger: openNewChatMenu })
  $('history-new-menu').addEventListener('click', ({ target }) => {
    const item = target instanceof Element && target.closest<HTMLElement>('[data-history-new]')
    if (!item) return
    menu.setOpen(false)
    if (item.dataset.historyNew === 'continue' && newChatMenuHandoff) void continueFromHandoff(newChatMenuHandoff)
    else void startUnboundNewChat()
  })

  async function openNewChatMenu() {
    if (!gwState.authed || newChatMenuBusy) return
    newChatMenuBusy = true
    newChatMenuHandoff = await fetchLatestHandoff()
    if (newChatMenuHandoff) {
      renderNewChatHandoffItem(newChatMenuHandoff)
      menu.setOpen(true)
    } else await startUnboundNewChat()
    newChatMenuBusy = false
  }
}

function renderNewChatHandoffItem({ title, createdAt }: HandoffRow) {
  const item = $('history-continue-item')
  const from = title.trim() && t('continue_last_from', title.trim())
  item.querySelector('.history-continue-sub')!.textContent = [from, fmtRelShort(createdAt)].filter(Boolean).join(' · ')
  item.hidden = false
}
