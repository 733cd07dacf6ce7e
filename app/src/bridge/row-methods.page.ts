// The rows of a table of channels as the methods of a bridge object.
import type { HostLink } from '../services/shell/in-page/host-link.page.ts'
import type { AnyRow, Area, Shaped } from './channel.ts'

export const methodEntries = (link: HostLink, rows: Area) =>
  Object.entries(rows).map(([name, row]) => [name, methodOf(link, row)])

function methodOf(link: HostLink, { kind, channel, shape }: AnyRow & Partial<Shaped<never[], unknown>>) {
  if (kind === 'push') return (listener: (payload: unknown) => void) => link.listen(channel, listener)
  return (...given: never[]) => link[kind](channel, shape ? shape(...given) : given[0])
}
