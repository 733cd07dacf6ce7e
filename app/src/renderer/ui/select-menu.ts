// The page's dropdown. The focus stays on its trigger, so that Tab never lands in the list: the active item is only marked.
import { t } from './i18n.ts'
import { elementOf, html, setHtml } from './markup.ts'
import { floatList } from './select-menu-layer.ts'

export interface SelectMenuOption {
  key: string
  label: string
  title?: string
  disabled?: boolean
}

export interface SelectMenuConfig<Option extends SelectMenuOption = SelectMenuOption> {
  /** The base of the ids of trigger, label and list; by default the container's id. */
  baseId?: string
  options?: readonly Option[]
  value?: string
  placeholder?: string
  emptyText?: string
  title?: string
  /** By default the `.field-label` of the `.field` around the container. */
  fieldLabelEl?: Element | null
  ariaLabel?: string
  /** Only for the user's own picks. */
  onPick?: (key: string, option: Option) => void
}

export type SelectMenuInstance<Option extends SelectMenuOption = SelectMenuOption> = ReturnType<
  typeof mountSelectMenu<Option>
>

const mounted = new WeakMap<Element, unknown>()

/** Closes the one list that is open in the page. */
let closeOpenMenu: (() => void) | undefined

function buildParts(wrap: HTMLElement, config: Omit<SelectMenuConfig, 'onPick'>) {
  const { baseId = wrap.id, fieldLabelEl = wrap.closest('.field')?.querySelector('.field-label') } = config
  const trigger = elementOf<HTMLButtonElement>(
    html`<button type="button" class="select-menu-trigger" aria-haspopup="listbox"></button>`,
  )
  const label = elementOf(html`<span class="select-menu-trigger-label"></span>`)
  const list = elementOf(html`<div class="select-menu-list" role="listbox" tabindex="-1" hidden></div>`)
  trigger.append(label)
  wrap.classList.add('select-menu')
  wrap.replaceChildren(trigger, list)
  if (config.title) trigger.title = config.title
  if (baseId) {
    wrap.id = baseId
    trigger.id = `${baseId}-trigger`
    label.id = `${baseId}-label`
    list.id = `${baseId}-menu`
    trigger.setAttribute('aria-controls', list.id)
    if (fieldLabelEl) fieldLabelEl.id ||= `${baseId}-field-label`
  }
  if (fieldLabelEl) trigger.setAttribute('aria-labelledby', `${fieldLabelEl.id} ${label.id}`)
  else if (config.ariaLabel) trigger.ariaLabel = config.ariaLabel
  return { trigger, label, list }
}

/** The next enabled item in that direction, around the ends; from no item (-1) the first or the last. */
function steppedIndex(items: readonly SelectMenuOption[], from: number, step: 1 | -1) {
  let index = from < 0 && step < 0 ? 0 : from
  for (let tries = 0; tries < items.length; tries++) {
    index = (index + step + items.length) % items.length
    if (!items[index]!.disabled) break
  }
  return index
}

export function mountSelectMenu<Option extends SelectMenuOption>(
  config: SelectMenuConfig<Option> & { wrap: HTMLElement },
) {
  const { trigger, label, list } = buildParts(config.wrap, config)
  let items = config.options ?? []
  let value = config.value ?? ''
  let activeIndex = -1
  let floating: ReturnType<typeof floatList> | undefined

  const getItem = () => items.find((item) => item.key === value) ?? null
  const selectedIndex = () => items.findIndex((item) => item.key === value && !item.disabled)

  function updateTrigger() {
    label.textContent = getItem()?.label ?? config.placeholder ?? ''
    trigger.ariaExpanded = String(Boolean(floating))
    trigger.disabled = !items.length
  }

  function markActive(index: number) {
    list.children[activeIndex]?.classList.remove('active')
    activeIndex = index
    list.children[index]?.classList.add('active')
    list.children[index]?.scrollIntoView({ block: 'nearest' })
  }

  function redraw(active: number) {
    updateTrigger()
    if (!floating) return
    const rows = items.map(
      (item) => html`<button type="button" class="select-menu-item" role="option" tabindex="-1"
        aria-selected="${String(item.key === value)}" title="${item.title}" ${item.disabled && 'disabled'}>${item.label}</button>`,
    )
    const note = html`<div class="select-menu-empty">${config.emptyText ?? t('select_menu_empty')}</div>`
    setHtml(list, rows.length ? rows : note)
    floating.place()
    markActive(active)
  }

  function close() {
    if (!floating) return
    floating.putBack()
    floating = closeOpenMenu = undefined
    updateTrigger()
  }

  function open() {
    if (!items.length) return
    closeOpenMenu?.()
    closeOpenMenu = close
    floating = floatList({ wrap: config.wrap, trigger, list, onDismiss: close })
    redraw(selectedIndex())
  }

  function pick(item: Option | undefined) {
    if (!item || item.disabled) return
    value = item.key
    close()
    trigger.focus()
    config.onPick?.(item.key, item)
  }

  const closedKeys: Record<string, () => void> = { ArrowDown: open, ArrowUp: open, Enter: open, ' ': open }
  const openKeys: Record<string, () => void> = {
    ArrowDown: () => markActive(steppedIndex(items, activeIndex, 1)),
    ArrowUp: () => markActive(steppedIndex(items, activeIndex, -1)),
    Home: () => markActive(0),
    End: () => markActive(items.length - 1),
    Escape: close,
    Enter: () => pick(items[activeIndex]),
    ' ': () => pick(items[activeIndex]),
  }

  trigger.addEventListener('keydown', (event) => {
    if (event.key === 'Tab') close()
    const action = (floating ? openKeys : closedKeys)[event.key]
    if (!action) return
    event.preventDefault() // the button's own click would close the list that has just opened
    event.stopPropagation() // Escape closes the list only, not the dialog around it
    action()
  })
  trigger.addEventListener('click', (event) => {
    event.preventDefault()
    event.stopPropagation()
    if (floating) close()
    else open()
  })
  list.addEventListener('click', ({ target }) => pick(items[[...list.children].indexOf(target as Element)]))
  updateTrigger()

  return {
    root: config.wrap,
    list,
    isOpen: () => Boolean(floating),
    close,
    getValue: () => value,
    getItem,
    setOptions(options: readonly Option[]) {
      items = options
      redraw(-1)
    },
    setValue(key: string | null | undefined) {
      value = key ?? ''
      redraw(selectedIndex())
    },
  }
}

/** The dropdown in the container with that id, mounted at the first call; null when the page has no such element. */
export function ensureSelectMenu<Option extends SelectMenuOption>(
  baseId: string,
  config: SelectMenuConfig<Option> = {},
) {
  const wrap = document.getElementById(baseId)
  if (!wrap) return null
  if (!mounted.has(wrap)) mounted.set(wrap, mountSelectMenu({ ...config, wrap, baseId }))
  return mounted.get(wrap) as SelectMenuInstance<Option>
}
