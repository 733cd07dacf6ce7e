// The one writer of the clipboard. Callers decide what to tell the user.

/** Whether the text reached the clipboard; never rejects. */
export async function writeClipboardText(text: string) {
  if (!text) return false
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    return copyByCommand(text) // a page served over plain HTTP has no clipboard interface
  }
}

function copyByCommand(text: string) {
  const focused = document.activeElement
  const field = Object.assign(document.createElement('textarea'), { value: text, readOnly: true })
  Object.assign(field.style, { position: 'fixed', left: '-9999px' })
  document.body.append(field)
  try {
    field.focus()
    field.select()
    return document.execCommand('copy')
  } catch {
    return false
  } finally {
    field.remove()
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  }
}
