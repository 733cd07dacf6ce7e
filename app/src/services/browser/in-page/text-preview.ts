// The text by which a snapshot lets the model read a page.

export const TEXT_PREVIEW_LENGTH = 6000
const FRAMES_GO_ON = 'frame 里的文字没有全部列出：用 browser_snapshot 的 frame 参数逐个读取'

/** With what its frames show: the text of a mail often lies in one, and the mail would pass for empty. */
export function previewOf(text: string, frames: { path: string; text: string }[]) {
  const shown = frames
    .filter((frame) => frame.text.trim())
    .map((frame) => `[frame ${frame.path}]\n${frame.text.trim()}`)
  const whole = [text, ...shown].join('\n')
  return {
    textPreview: whole.slice(0, TEXT_PREVIEW_LENGTH),
    textRest: whole.length > TEXT_PREVIEW_LENGTH ? FRAMES_GO_ON : undefined,
  }
}
