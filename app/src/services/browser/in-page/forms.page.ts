// Forms that a page posts into a window of its own. The view has no such windows: it would open the bare address, and
// the order or payment would never be sent. So they are sent from the tab in which they stand.
import { attributeOf } from './elements.page.ts'
import type { PageScripts } from './scripts.ts'

const KEEPER_FLAG = '__zolvarPostsKept'
const OWN_TARGETS = ['', '_self', '_parent', '_top']

/** When it can't be known, it is one: a set of frames must go on working. */
function isFrameName(name: string, within: Window): boolean {
  try {
    const named = [...within.document.querySelectorAll('iframe, frame')]
    const frames = Array.from({ length: within.length }, (_, index) => within[index])
    return (
      within.name === name ||
      named.some((frame) => attributeOf(frame, 'name') === name) ||
      frames.some((frame) => frame && isFrameName(name, frame))
    )
  } catch {
    return within === top // below it, another site's frame holds no target of this page
  }
}

/** The target that each form or button had of its own. */
const moved = new WeakMap<Element, string>()

function keep(form: HTMLFormElement, submitter?: Element | null) {
  const said = (name: string) => (submitter && attributeOf(submitter, `form${name}`)) || attributeOf(form, name)
  const named = said('target') || document.querySelector('base[target]')?.getAttribute('target') || ''
  const [holder, attribute] = submitter?.hasAttribute('formtarget') ? [submitter, 'formtarget'] : [form, 'target']
  const target = (named === '_top' && moved.get(holder)) || named
  const isSentThere =
    said('method').toLowerCase() !== 'post' ||
    OWN_TARGETS.includes(target.toLowerCase()) ||
    (target.toLowerCase() !== '_blank' && isFrameName(target, top ?? window))
  if (!isSentThere) moved.set(holder, target)
  if (!isSentThere || target !== named) holder.setAttribute(attribute, isSentThere ? target : '_top')
}

export const postKeeper: PageScripts['postKeeper'] = () => {
  if (Reflect.get(window, KEEPER_FLAG)) return 'already'
  Reflect.set(window, KEEPER_FLAG, true)
  function onSubmit({ target, submitter }: SubmitEvent) {
    if (target instanceof HTMLFormElement) keep(target, submitter)
  }
  // Before the page's own listeners, one of which may end the event, and after them: one may set the target, or add the
  // frame that it names.
  for (const capture of [true, false]) window.addEventListener('submit', onSubmit, capture)
  const { submit } = HTMLFormElement.prototype
  HTMLFormElement.prototype.submit = function () {
    keep(this)
    submit.call(this)
  }
  return 'installed'
}
