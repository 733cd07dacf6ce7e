// The tray icon's menu, in the form in which a panel fetches it over the bus.

import type { TrayMenuItem } from '../shell.ts'
import type { SessionBus } from './session-bus.ts'

/**
 * Items count from 1, which leaves 0 for the menu itself.
 */
const ROOT_ID = 0

/** An item's id is its place in the menu, counted from 1. */
export function defineMenu({ dbus }: SessionBus, getItems: () => TrayMenuItem[]) {
  let revision = 1

  function propertiesOf(id: number) {
    // The items are fetched anew at each request, so a replaced menu needs no new definition. For
    // the root the index is -1, which finds nothing and leads to the submenu's properties.
    const item = getItems()[id - 1]
    if (!item) return { 'children-display': 'submenu' }
    // An item without an action is shown, but greyed out.
    return item === 'separator' ? { type: 'separator' } : { label: item.label, enabled: Boolean(item.run) }
  }

  const itemIds = () => getItems().map((_, index) => index + 1)

  // Only the root has children, so the recursion ends one level down. A menu of two items gives
  // the root with two variants, whose ids are 1 and 2 and whose own lists are empty.
  function layoutOf(id: number): unknown[] {
    const children = id === ROOT_ID ? itemIds() : []
    return [id, propertiesOf(id), children.map((child) => new dbus.Variant('(ia{sv}av)', layoutOf(child)))]
  }

  // The id is looked up in the menu as it is at the click. Separators, unknown ids and items
  // without an action are passed over.
  function takeEvent(id: number, event: string) {
    const item = getItems()[id - 1]
    if (event === 'clicked' && item !== 'separator') item?.run?.()
  }

  const definition = dbus.defineInterface({
    name: 'com.canonical.dbusmenu',
    properties: {
      Version: { type: 'u', access: 'read', value: 3 },
      Status: { type: 's', access: 'read', value: 'normal' },
      TextDirection: { type: 's', access: 'read', value: 'ltr' },
    },
    methods: {
      GetLayout: {
        in: { parentId: 'i', recursionDepth: 'i', propertyNames: 'as' },
        out: { revision: 'u', layout: '(ia{sv}av)' },
        // The whole layout is sent whatever depth or properties were asked for.
        handler: ({ parentId }: { parentId: number }) => ({ revision, layout: layoutOf(parentId) }),
      },
      GetGroupProperties: {
        in: { ids: 'ai', propertyNames: 'as' },
        out: { properties: 'a(ia{sv})' },
        // An empty list of ids asks for all items; the root is not among them.
        handler: ({ ids }: { ids: number[] }) => (ids.length ? ids : itemIds()).map((id) => [id, propertiesOf(id)]),
      },
      Event: {
        in: { id: 'i', eventId: 's', data: 'v', timestamp: 'u' },
        handler: ({ id, eventId }: { id: number; eventId: string }) => takeEvent(id, eventId),
      },
      EventGroup: {
        in: { events: 'a(isvu)' },
        out: { idErrors: 'ai' },
        handler({ events }: { events: [number, string][] }) {
          for (const [id, event] of events) takeEvent(id, event)
          return []
        },
      },
      AboutToShow: { in: { id: 'i' }, out: { needUpdate: 'b' }, handler: () => false },
      AboutToShowGroup: {
        in: { ids: 'ai' },
        out: { updatesNeeded: 'ai', idErrors: 'ai' },
        handler: () => ({ updatesNeeded: [], idErrors: [] }),
      },
    },
    signals: { LayoutUpdated: { args: { revision: 'u', parent: 'i' } } },
  })

  // Raised before it is sent: the first change announces 2, and the layout fetched after it
  // carries 2 as well. Naming the root makes the panel fetch the whole menu again.
  return { definition, changed: () => definition.emit.LayoutUpdated?.(++revision, ROOT_ID) }
}
