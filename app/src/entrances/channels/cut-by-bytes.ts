// Cuts a text for a limit that counts bytes of UTF-8, and never inside a character.

export function headByBytes(text: string, maxBytes: number) {
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(maxBytes)).read)
}
