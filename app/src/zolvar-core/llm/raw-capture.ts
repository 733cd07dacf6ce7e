// Keeps the raw body of one response for the caller and for the capture file that a user may have switched on.

export async function openRawCapture(url: string, mode: string, tag: object) {
  // Almost never asked for, so its modules are loaded only now.
  const { captureLlmRaw, createRawAccumulator } = await import('../../foundation/llm/llm-raw-tap.ts')
  const { push, text, droppedChars } = createRawAccumulator()
  return {
    push,
    text,
    /** Does nothing while the capture file is off. */
    save() {
      const omitted = droppedChars()
      captureLlmRaw({ url, mode, tag, raw: text(), ...(omitted && { note: `${omitted} characters left out` }) })
    },
  }
}
