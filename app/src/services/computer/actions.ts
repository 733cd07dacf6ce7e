// The actions of the `computer` tool and their traits: the one list that schema, checks, sandbox and service read.

export interface ComputerActionMeta {
  /** Changes something; the others pass the sandbox without a question. */
  mutates: boolean
  coordinate: 'required' | 'optional' | 'none'
  click?: true
  /** Fixed mouse button, whatever the call says. */
  button?: 'right' | 'middle'
  /** May hold modifier keys while it runs. */
  modifiers?: true
  /** Takes a crop, which becomes the coordinate space of the next actions. */
  region?: true
}

const ACTION_TABLE: ReadonlyMap<string, Readonly<ComputerActionMeta>> = new Map<string, ComputerActionMeta>([
  ['screenshot', { mutates: false, coordinate: 'none', region: true }],
  ['click', { mutates: true, coordinate: 'optional', click: true, modifiers: true }],
  ['double_click', { mutates: true, coordinate: 'optional', click: true, modifiers: true }],
  ['right_click', { mutates: true, coordinate: 'optional', click: true, button: 'right', modifiers: true }],
  ['middle_click', { mutates: true, coordinate: 'optional', click: true, button: 'middle', modifiers: true }],
  ['move', { mutates: true, coordinate: 'required' }],
  ['drag', { mutates: true, coordinate: 'required', modifiers: true }],
  ['type', { mutates: true, coordinate: 'none' }],
  ['key', { mutates: true, coordinate: 'none' }],
  ['scroll', { mutates: true, coordinate: 'optional' }],
  ['wait', { mutates: false, coordinate: 'none' }],
  ['wait_until', { mutates: false, coordinate: 'none' }],
  ['list_windows', { mutates: false, coordinate: 'none' }],
  ['activate_window', { mutates: true, coordinate: 'none' }],
])

const COMPUTER_ACTIONS: readonly string[] = Object.freeze([...ACTION_TABLE.keys()])
export const COMPUTER_ACTIONS_TEXT = COMPUTER_ACTIONS.join(' | ')

function actionsWith(test: (meta: ComputerActionMeta) => boolean | undefined): ReadonlySet<string> {
  return new Set(COMPUTER_ACTIONS.filter((name) => test(ACTION_TABLE.get(name)!)))
}
export const CLICK_ACTIONS = actionsWith((meta) => meta.click)
export const READ_ONLY_ACTIONS = actionsWith((meta) => !meta.mutates)
export const MODIFIER_ACTIONS = actionsWith((meta) => meta.modifiers)
export const REGION_ACTIONS = actionsWith((meta) => meta.region)

/** In the order in which they are pressed. */
export const MODIFIER_NAMES: readonly string[] = Object.freeze(['win', 'ctrl', 'alt', 'shift'])

export function actionMeta(name: unknown): Readonly<ComputerActionMeta> | null {
  return (typeof name === 'string' && ACTION_TABLE.get(name)) || null
}

export function isComputerAction(name: unknown): boolean {
  return actionMeta(name) !== null
}
