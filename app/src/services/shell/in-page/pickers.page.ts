// Choosing files, with the system's dialog, and a folder, with one of our own: the browser tells no folder's path.

import type { PickOptions } from '../shell.ts'
import type { FolderListing } from '../wire.ts'
import { askHost, pathsOf } from './ask-host.page.ts'
import { button, element, inPageLanguage, showModal } from './layer.page.ts'

/**
 * The order within each pair is the one `inPageLanguage` expects: Chinese first, English second.
 */
const LABELS = {
  title: ['选择文件夹', 'Choose a folder'],
  path: ['路径', 'Path'],
  up: ['上一级', 'Up'],
  create: ['新建文件夹', 'New folder'],
  name: ['文件夹名称，按 Enter 创建', 'Folder name, then Enter'],
  cancel: ['取消', 'Cancel'],
  choose: ['选择', 'Choose'],
} as const

const label = (key: keyof typeof LABELS) => inPageLanguage(LABELS[key])

/**
 * Where the next folder dialog starts. Only a confirmed choice changes it; cancelling after some
 * browsing leaves it as it was.
 */
let lastFolder = ''

/**
 * With `folder` set, `many` and `extensions` have no effect.
 */
export const pick = (options: PickOptions) => (options.folder ? pickFolder() : pickFiles(options))

function pickFiles({ many = false, extensions = [] }: PickOptions): Promise<string[]> {
  return new Promise((resolve) => {
    // The extensions come without their dot: `png` and `jpg` become `.png,.jpg`.
    const accept = extensions.map((extension) => `.${extension}`).join(',')
    const input = element('input', { type: 'file', multiple: many, accept })
    // Resolving with the promise of `pathsOf` hands on its outcome, also a failure of the host.
    input.onchange = () => resolve(pathsOf([...(input.files ?? [])]))
    // Without this a dismissed dialog would leave the caller waiting; it gets an empty list
    // instead.
    input.oncancel = () => resolve([])
    input.click()
  })
}

function field(properties: Partial<HTMLInputElement>, onEnter: (text: string) => void) {
  const input = element('input', { spellcheck: false, ...properties })
  // An Enter that only confirms a word in the input method doesn't count. The `void` matters: for
  // every other key the expression is false, and a handler that returns false cancels the event,
  // so nothing could be typed.
  input.onkeydown = (event) => void (event.key === 'Enter' && !event.isComposing && onEnter(input.value.trim()))
  return input
}

function pickFolder(): Promise<string[]> {
  return showModal<string[]>([], (answer) => {
    // The last listing that arrived. The buttons read it when pressed, so they act on the folder
    // in view and do nothing before the first one is there.
    let shown: FolderListing | undefined
    const open = (path: string) => void show(askHost('listFolder', path))
    const pathField = field({ ariaLabel: label('path'), autofocus: true }, open)
    const nameField = field({ placeholder: label('name'), hidden: true }, (name) => {
      if (shown && name) void show(askHost('makeFolder', shown.path, name))
    })
    const up = button(label('up'), () => shown?.parent && open(shown.parent))
    const folders = element('div', { className: 'folders', onkeydown: walkWithArrows })
    const problem = element('p', { className: 'problem', role: 'alert' })

    async function show(listing: Promise<FolderListing>): Promise<FolderListing | null> {
      try {
        // When this fails, `shown` and the rows stay as they were and only the message appears. Of
        // two requests under way, the one answered last is shown.
        shown = await listing
      } catch (error) {
        problem.textContent = (error as Error).message
        return null
      }
      // Has to be asked before the changes below: replacing the rows, hiding the name field or
      // disabling `up` would each drop the focus.
      const hadFocus = folders.matches(':focus-within') || !nameField.hidden || (up.matches(':focus') && !shown.parent)
      pathField.value = shown.path
      up.disabled = !shown.parent
      nameField.hidden = true
      problem.textContent = nameField.value = ''
      // The second click of a double click would hit a row of the next folder.
      const rows = shown.folders.map(({ name, path }) => button(name, (clicks) => clicks < 2 && open(path)))
      folders.replaceChildren(...rows)
      folders.scrollTop = 0
      // An empty folder has no row to focus, so the path field takes it.
      if (hadFocus) (rows[0] ?? pathField).focus()
      return shown
    }

    /** What was typed counts, also without Enter. */
    async function choose() {
      // The path goes through the host once more, so the answer is the path as the host reports
      // it. If it can't be listed, the dialog stays open with the message.
      const chosen = await show(askHost('listFolder', pathField.value.trim()))
      if (!chosen) return
      lastFolder = chosen.path
      answer([chosen.path])
    }

    function askForName() {
      nameField.hidden = false
      nameField.focus()
    }

    // The folder of last time may be gone by now; then a second request is made, and only if that
    // fails too is the error shown.
    const listing = askHost('listFolder', lastFolder).catch(() => askHost('listFolder', ''))
    void show(listing).then(() => pathField.matches(':focus') && pathField.select()) // which would take the focus back
    return element(
      'dialog',
      { className: 'picker', ariaLabel: label('title') },
      element('h2', {}, label('title')),
      element('div', { className: 'row' }, pathField, up),
      folders,
      problem,
      element(
        'div',
        { className: 'row' },
        button(label('create'), askForName, 'apart'),
        nameField,
        button(label('cancel'), () => answer([])),
        button(label('choose'), () => void choose(), 'primary'),
      ),
    )
  })
}

function walkWithArrows(event: KeyboardEvent) {
  if (!(event.target instanceof Element)) return
  // At either end the sibling is null, and for other keys there is no entry; both fall out at the
  // next check and keep their usual effect.
  const next = { ArrowDown: event.target.nextElementSibling, ArrowUp: event.target.previousElementSibling }[event.key]
  if (!(next instanceof HTMLElement)) return
  // The arrow would also scroll the list.
  event.preventDefault()
  next.focus()
}
