// All rounds of one sub-agent in a box that scrolls: in its card in the chat, and in the trace pane.
import type { CardRound, IsolatedCard } from '../../../foundation/messages/run-events.ts'
import { t } from '../../ui/i18n.ts'
import { lineWith, newElement, placeChildren } from '../elements.ts'
import { createToolList } from '../tools/tool-list.ts'
import { reasoningOf } from '../trace-view.ts'
import { createCardFollow } from './card-follow.ts'

interface CardBodyOptions {
  running: boolean
  showReasoning: boolean
}

function createSubround() {
  const element = newElement('div', 'msg-thinking-subround')
  const thought = newElement('div', 'msg-thinking-thought')
  const tools = createToolList(null)

  function fill(round: CardRound, isLive: boolean, showReasoning: boolean) {
    const said = round.placeholder ? '' : reasoningOf(round)
    const text = showReasoning ? said || (isLive && !round.tools.length ? t('thinking_waiting') : '') : ''
    element.dataset.subround = String(round.round)
    placeChildren(element, [lineWith(thought, text), tools.draw(round.tools, null, !isLive)])
    element.classList.toggle('is-empty', !element.firstChild)
    return element
  }

  return { fill }
}

export type CardBody = ReturnType<typeof createCardBody>

export function createCardBody() {
  const element = newElement('div', 'msg-thinking-round msg-thinking-subagent-body')
  const subrounds: ReturnType<typeof createSubround>[] = []
  const follow = createCardFollow(element)
  let wasRunning = false
  element.tabIndex = 0

  function fillIsolatedCardBody({ rounds }: IsolatedCard, { running, showReasoning }: CardBodyOptions) {
    const blocks = rounds.map((round, at) =>
      (subrounds[at] ??= createSubround()).fill(round, running && at === rounds.length - 1, showReasoning),
    )
    placeChildren(element, blocks)
    element.classList.toggle('is-empty', !blocks.some((block) => block.firstChild))
    // Once more at its end, so that the last lines are not left below. A stored card stays where it is.
    if (running || wasRunning) follow()
    wasRunning = running
  }

  return { element, fill: fillIsolatedCardBody }
}
