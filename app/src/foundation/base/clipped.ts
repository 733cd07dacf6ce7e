// Shortens a text for a label, and marks the cut.

export const clipped = (text: string, maxChars: number) =>
  text.length > maxChars ? `${text.slice(0, maxChars).toWellFormed()}…` : text
