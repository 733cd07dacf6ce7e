// The tray icon: a status notifier item, which a panel finds through the watcher on the bus.

import type { PropertyDefinition } from 'dbus-native'
import { WINDOW_CLASS } from '../browser/profile.ts'
import type { Tray, TrayOptions } from '../shell.ts'
import { escapeMarkup } from './notices.ts'
import { onSignal, openSessionBus, type SessionBus } from './session-bus.ts'
import { defineMenu } from './tray-menu.ts'

const WATCHER = 'org.kde.StatusNotifierWatcher'
const ITEM_PATH = '/StatusNotifierItem'
const MENU_PATH = '/StatusNotifierMenu'
/** Most panels send each click of a double click, some only the pair. */
const DOUBLE_CLICK_MS = 400

/** It has a connection of its own: a panel drops the icon only when that ends. */
export function createTray(given: TrayOptions, onError: (error: unknown) => void): Tray {
  // A copy, so that later changes do not reach the caller's object. The item and the menu read
  // from it at each request, which is why the setters only assign and then signal.
  const options = { ...given }
  // True only while a watcher has accepted the icon and the connection stands.
  let visible = false
  let destroyed = false

  async function publish() {
    const session = await openSessionBus()
    if (!session) return null
    const { bus } = session
    const item = defineItem(session, options)
    const menu = defineMenu(session, () => options.menu)
    // Both objects must be on the bus before the icon is registered, as a panel may read them at
    // once.
    await bus.export(ITEM_PATH, item)
    await bus.export(MENU_PATH, menu.definition)

    async function register() {
      const call = { destination: WATCHER, path: '/StatusNotifierWatcher', interface: WATCHER }
      // A missing watcher is no error here: the call fails, `visible` becomes false, and the next
      // change of owner brings another attempt.
      visible = await bus
        .invoke({ ...call, member: 'RegisterStatusNotifierItem', signature: 's', body: [bus.name] })
        .then(
          () => true,
          () => false,
        )
    }

    // At login the panel may come after us, and it may be started again.
    await onSignal(bus, 'org.freedesktop.DBus', 'NameOwnerChanged', ({ body }) => {
      // The signal also comes when the watcher goes away. Registering then fails, which sets
      // `visible` back to false.
      if (body?.[0] === WATCHER) void register()
    })
    bus.connection.on('close', () => {
      visible = false
    })
    // Only after the listener is in place, so a watcher that starts in between is not missed.
    await register()
    return { bus, item, menu }
  }

  const published = publish()
  published.catch(onError)
  function whenPublished(use: (parts: NonNullable<Awaited<typeof published>>) => unknown) {
    // A change made before the icon is published waits here. The options hold the new value by
    // then, so the signal always finds it.
    published.then((parts) => parts && use(parts)).catch(() => {}) // without the bus there is no icon to tell
  }

  return {
    get visible() {
      // False at once after `destroy`, although the bus may close only later.
      return visible && !destroyed
    },
    setTooltip(text) {
      options.tooltip = text
      whenPublished(({ item }) => item.emit.NewToolTip?.())
    },
    setMenu(items) {
      options.menu = items
      whenPublished(({ menu }) => menu.changed())
    },
    destroy() {
      destroyed = true
      // If publishing is still under way, the connection is closed as soon as that is done.
      whenPublished(({ bus }) => bus.close())
    },
  }
}

function defineItem({ dbus }: SessionBus, options: TrayOptions) {
  const { size, rgba } = options.icon
  // Moves each pixel's alpha from last to first, as the bus wants ARGB: the bytes 10, 20, 30, 255
  // become 255, 10, 20, 30. Index 0 takes from 3, and the others take from the one before.
  const argb = Buffer.from(rgba.map((_, index) => rgba[index % 4 ? index - 1 : index + 3] ?? 0))
  const readOnly = (type: string, get: () => unknown): PropertyDefinition => ({ type, access: 'read', get })
  const position = { x: 'i', y: 'i' }
  // Makes the first click count, however early it comes.
  let activatedAt = Number.NEGATIVE_INFINITY

  function activate() {
    // Measured from the last click that took effect. Of clicks at 0, 150 and 500 ms the second is
    // dropped, and the third acts, being 500 ms after the first.
    if (performance.now() - activatedAt < DOUBLE_CLICK_MS) return
    activatedAt = performance.now()
    options.onActivate()
  }

  function tooltip() {
    // The first line is the title and the rest the text. Only the text is escaped, since that is
    // the part a panel may read as markup.
    const [title, ...lines] = options.tooltip.split('\n')
    return ['', [], title, escapeMarkup(lines.join('\n'))]
  }

  return dbus.defineInterface({
    name: 'org.kde.StatusNotifierItem',
    properties: {
      Category: readOnly('s', () => 'ApplicationStatus'),
      Id: readOnly('s', () => WINDOW_CLASS),
      Title: readOnly('s', () => 'Zolvar Agent'),
      Status: readOnly('s', () => 'Active'),
      IconName: readOnly('s', () => ''),
      IconPixmap: readOnly('a(iiay)', () => [[size, size, argb]]),
      ToolTip: readOnly('(sa(iiay)ss)', tooltip),
      ItemIsMenu: readOnly('b', () => false),
      Menu: readOnly('o', () => MENU_PATH),
    },
    methods: { Activate: { in: position, handler: activate } },
    signals: { NewToolTip: {} },
  })
}
