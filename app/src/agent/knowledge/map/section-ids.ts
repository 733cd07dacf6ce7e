// The sections of a project's AGENTS.md that tools and upkeep may write; the changelog section is the system's own.

export const EDITABLE_SECTION_IDS: readonly string[] = Object.freeze([
  'overview',
  'structure',
  'commands',
  'conventions',
  'testing',
  'architecture',
  'gotchas',
])
