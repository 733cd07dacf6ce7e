// The list in which the user walks to the folder that becomes the session's workspace: on the SSH host or, in a
// browser, on the server.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { DirEntry } from '../../../foundation/core-client/core-protocol.ts'
import { normalizeRemotePath } from '../../../foundation/workspace/target.ts'
import { bridge } from '../../core/bridge.ts'
import { bindArrowKeys } from '../../ui/arrow-keys.ts'
import { $ } from '../../ui/dom.ts'
import { parentRemotePath } from '../../ui/format.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { type IconName, icon } from '../../ui/icons.ts'
import { type HtmlValue, html, setHtml } from '../../ui/markup.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { applyLocalWorkspacePath } from '../local-switch.ts'
import { bindSshRemotePath } from './bind-remote.ts'
import { bindSshCard, setSshError } from './ssh-card.ts'

const card = () => $<HTMLDialogElement>('remote-dir-overlay')
const list = () => $('remote-dir-list')
const confirmButton = () => $<HTMLButtonElement>('remote-dir-confirm')
const pathField = () => $<HTMLInputElement>('remote-dir-path')
const showError = (message = '') => setSshError($('remote-dir-error'), message)

interface DirPickerMode {
  title: LabelKey
  typedPath(text: string): string
  /** Without a parent at the top. */
  list(path: string): Promise<{ parent: string; entries: PickerEntry[] }>
  use(path: string): Promise<unknown>
}

type PickerEntry = Pick<DirEntry, 'name' | 'isDirectory'> & { path: string }

const SSH_FOLDERS: DirPickerMode = {
  title: 'ssh_dir_title',
  typedPath: (text) => normalizeRemotePath(text),
  async list(path) {
    const found = (await bridge.sshBrowse?.(path))?.entries ?? []
    const entries = found.map((entry) => ({ ...entry, path: normalizeRemotePath(`${path}/${entry.name}`) }))
    return { parent: path === '/' ? '' : parentRemotePath(path), entries }
  },
  async use(path) {
    await bridge.sshBrowse?.(path) // a session can be bound to a folder that is not there
    await bindSshRemotePath(path)
  },
}

const SERVER_FOLDERS: DirPickerMode = {
  title: 'workspace_dir_title',
  typedPath: (text) => (/^([/~]|[a-z]:)/i.test(text) ? text : `/${text}`),
  async list(path) {
    const { parent = '', entries = [] } = (await bridge.browseServerDir?.(path)) ?? {}
    return { parent, entries: entries.map((entry) => ({ ...entry, isDirectory: true })) }
  },
  async use(path) {
    const result = await applyLocalWorkspacePath(path)
    if (!result.ok) throw new Error(result.error)
    showAgentToast(t('workspace_switched'), result.workspacePath)
  },
}

let mode = SSH_FOLDERS
/** The folder that was listed last, also when that has failed. */
let remoteDirPath = '/'
let lastListing = 0

export async function resolveSshPickerStartPath(preferred: string): Promise<string> {
  if (preferred !== '/') return preferred
  return (await bridge.sshHome?.().catch(() => null))?.home || '/'
}

function openDirPicker(wanted: DirPickerMode, startPath: string) {
  mode = wanted
  $('remote-dir-title').textContent = t(mode.title)
  card().showModal()
  void renderRemoteDirList(startPath)
}

export const openRemoteDirPicker = (startPath: string) => openDirPicker(SSH_FOLDERS, startPath)
export const openServerDirPicker = (startPath: string) => openDirPicker(SERVER_FOLDERS, startPath)

const note = (label: LabelKey) => html`<p class="remote-dir-row">${t(label)}</p>`

const folderRow = (path: string, name: string, sign: IconName) =>
  html`<button type="button" class="remote-dir-row" data-path="${path}">${icon(sign)}${name}</button>`

function entryRow({ name, path, isDirectory }: PickerEntry) {
  if (isDirectory) return folderRow(path, name, 'folder')
  return html`<button type="button" class="remote-dir-row is-file">${icon('file')}${name}</button>`
}

/** The rows are one stop for the Tab key, and whoever walks by keyboard stays among them. */
function showRows(rows: HtmlValue, takeFocus: boolean) {
  setHtml(list(), rows)
  for (const [at, row] of list().querySelectorAll('button').entries()) row.tabIndex = at ? -1 : 0
  if (takeFocus) list().querySelector('button')?.focus()
}

async function renderRemoteDirList(path: string, { skipHomeFallback = false } = {}) {
  const listing = ++lastListing
  const hadFocus = list().contains(document.activeElement)
  confirmButton().disabled = false // the folder before may still wait for its host's agent
  remoteDirPath = pathField().value = path
  setHtml(list(), note('ssh_dir_loading'))
  showError()
  try {
    const { parent, entries } = await mode.list(path)
    if (listing !== lastListing) return
    const up = !!parent && folderRow(parent, '..', 'up')
    showRows([up, entries.length ? entries.map(entryRow) : note('ssh_dir_empty')], hadFocus)
  } catch (error) {
    const instead = skipHomeFallback ? path : await resolveSshPickerStartPath(path)
    if (listing !== lastListing) return
    if (instead !== path) return renderRemoteDirList(instead, { skipHomeFallback: true })
    const retry = html`<button type="button" class="remote-dir-row" data-retry>${t('ssh_dir_retry')}</button>`
    showRows([note('ssh_dir_failed'), retry], hadFocus)
    showError(messageOf(error))
  }
}

function onRowClick({ target, detail }: MouseEvent) {
  const row = target instanceof Element ? target.closest('button') : null
  if (!row || detail > 1) return // the second click of a double click would hit a row of the next folder
  const { path, retry } = row.dataset
  if (path) void renderRemoteDirList(path)
  else if (retry !== undefined) void renderRemoteDirList(remoteDirPath, { skipHomeFallback: true })
  else for (const other of list().children) other.classList.toggle('selected', other === row)
}

async function confirmRemoteDir() {
  const listing = lastListing
  const typed = pathField().value.trim()
  showError()
  confirmButton().disabled = true
  try {
    await mode.use(typed ? mode.typedPath(typed) : remoteDirPath)
    if (listing === lastListing) card().close() // else the user has gone on to pick another folder
  } catch (error) {
    showError(messageOf(error))
  } finally {
    if (listing === lastListing) confirmButton().disabled = false
  }
}

export function initRemoteDirPicker() {
  bindSshCard(card(), () => card().close())
  bindArrowKeys(list())
  list().addEventListener('click', onRowClick)
  confirmButton().addEventListener('click', () => void confirmRemoteDir())
  pathField().addEventListener('keydown', ({ key, isComposing }) => {
    if (key === 'Enter' && !isComposing) void renderRemoteDirList(mode.typedPath(pathField().value.trim()))
  })
}
