// The search among entries that are loaded already. The page searches by it too.
import type { McpCatalogEntry } from './catalog-entries.ts'

export function filterEntriesLocal<Entry extends Omit<McpCatalogEntry, 'installSpec'>>(
  entries: Entry[],
  query: string,
) {
  const wanted = query.trim().toLowerCase()
  return entries.filter(({ id, name, description, category, envHint }) =>
    [id, name, description, category, envHint].filter(Boolean).join(' ').toLowerCase().includes(wanted),
  )
}
