// Text of others inside a Markdown code block that it cannot end.

/** The fence is longer than any run of backticks in the text. */
export function fenced(text: string, language = ''): string {
  const longestRun = Math.max(0, ...(text.match(/`{3,}/g) ?? []).map((run) => run.length))
  const fence = '`'.repeat(Math.max(3, longestRun + 1))
  return `${fence}${language}\n${text}\n${fence}`
}
