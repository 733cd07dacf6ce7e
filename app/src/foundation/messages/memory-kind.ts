// The kinds of a memory, and which of them may be seen by others.
import type { MemoryKind } from '../core-client/core-protocol.ts'

export const MEMORY_KINDS: readonly MemoryKind[] = ['normal', 'private', 'secret']

/** What is marked as secret or private never enters a prompt or a file by itself, and never leaves the machine. */
export function isShareableKind(kind?: string | null): boolean {
  return !['secret', 'private'].includes((kind ?? '').toLowerCase())
}
