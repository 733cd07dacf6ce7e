// The text by which a snapshot lets the model read a page.

export const TEXT_PREVIEW_LENGTH = 6000
/** Beside a text that fills the preview by itself, as a full inbox does beside the opened mail. */
const FRAMES_LENGTH = 2000
export const WHOLE_PREVIEW_LENGTH = TEXT_PREVIEW_LENGTH + FRAMES_LENGTH
const FRAMES_GO_ON = 'frame 里的文字没有全部列出：用 browser_snapshot 的 frame 参数逐个读取'

/** With what its frames show: the text of a mail often lies in one, and the mail would pass for empty. */
export function previewOf(text: string, textRest: string | undefined, frames: { path: string; text: string }[]) {
  const own = text.slice(0, TEXT_PREVIEW_LENGTH)
  const shown = frames
    .filter((frame) => frame.text.trim())
    .map((frame) => `\n[frame ${frame.path}]\n${frame.text.trim()}`)
    .join('')
  const room = Math.max(TEXT_PREVIEW_LENGTH - own.length, FRAMES_LENGTH)
  const rests = [textRest, shown.length > room && FRAMES_GO_ON].filter(Boolean)
  return { textPreview: own + shown.slice(0, room), textRest: rests.join('；') || undefined }
}
