// What the agent has learned about one project: a Markdown file inside it, one entry a line, the newest first.

/** Relative to the project's root. */
export const PROJECT_MEMORY_REL_PATH = '.zolvar/memory.md'
const ENTRY_MAX_CHARS = 300

/** People edit the file too: every other line is theirs and no entry. */
export function parseProjectMemoryEntries(text: string): string[] {
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line.startsWith('- '))
    .map((line) => line.slice(2).replace(/\s+/g, ' ').trim().slice(0, ENTRY_MAX_CHARS))
    .filter(Boolean)
}
