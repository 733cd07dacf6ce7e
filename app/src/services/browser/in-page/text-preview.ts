// The text by which a snapshot lets the model read a page.

export const TEXT_PREVIEW_LENGTH = 6000
/** Beside a text that fills the preview by itself, as a full inbox does beside the opened mail. */
const FRAMES_LENGTH = 2000
export const WHOLE_PREVIEW_LENGTH = TEXT_PREVIEW_LENGTH + FRAMES_LENGTH

/** With what its frames show: the text of a mail often lies in one, and the mail would pass for empty. */
export function previewOf(text: string, frames: { path: string; text: string }[]) {
  const own = text.slice(0, TEXT_PREVIEW_LENGTH)
  const shown = frames
    .filter((frame) => frame.text.trim())
    .map((frame) => `\n[frame ${frame.path}]\n${frame.text.trim()}`)
    .join('')
  const room = Math.max(TEXT_PREVIEW_LENGTH - own.length, FRAMES_LENGTH)
  return own + shown.slice(0, room)
}
