// Closing a window that has no tray to go to ends the program. The user is asked first when work would be lost.
import { isAnyTurnUnderWay } from '../agent/turn/session-turns.ts'
import { activeShellChildren } from '../services/commands/process-handles.ts'
import type { AppWindow, Page } from '../services/shell/shell.ts'
import type { TerminalPool } from '../services/terminal/terminal-pool.ts'

const TEXTS = {
  title: ['退出 Zolvar Agent？', 'Quit Zolvar Agent?'],
  turn: ['有任务正在运行，退出会将其停止。', 'A task is running. Quitting stops it.'],
  command: [
    '智能体启动的命令仍在后台运行，退出会将其停止。',
    'A command of the agent is still running in the background. Quitting stops it.',
  ],
  terminal: ['终端里有程序正在运行，退出会将其停止。', 'A program is running in a terminal. Quitting stops it.'],
  edits: ['编辑器中有未保存的修改，退出后会丢失。', 'The editor holds unsaved changes. Quitting loses them.'],
  quit: ['退出', 'Quit'],
  cancel: ['取消', 'Cancel'],
} as const

const joined = (texts: (readonly [string, string])[], language: 0 | 1) => texts.map((text) => text[language]).join('\n')

export function createQuitQuestion() {
  let pageWithEdits: Page | null = null
  let runsPrograms = () => false
  let asking = false

  function noteUnsavedEdits(page: Page, unsaved: boolean) {
    pageWithEdits = unsaved ? page : null
  }

  async function mayQuit(window: Pick<AppWindow, 'ask' | 'show'>): Promise<boolean> {
    if (asking) return false
    const hasEdits = pageWithEdits && !pageWithEdits.gone.aborted
    const work = isAnyTurnUnderWay() ? TEXTS.turn : activeShellChildren.size > 0 && TEXTS.command // one may outlast its turn by hours
    const losses = [work, runsPrograms() && TEXTS.terminal, hasEdits && TEXTS.edits]
    const [text, ...others] = losses.filter((loss) => loss !== false && loss !== null)
    if (!text) return true
    asking = true
    window.show() // it may have been closed from the task bar
    const choice = await window.ask({
      title: TEXTS.title,
      text,
      detail: others.length ? [joined(others, 0), joined(others, 1)] : undefined,
      buttons: [TEXTS.quit, TEXTS.cancel],
      cancel: 1,
    })
    asking = false
    return choice === 0
  }

  return {
    noteUnsavedEdits,
    mayQuit,
    watchTerminals(terminals: Pick<TerminalPool, 'runsPrograms'>) {
      runsPrograms = terminals.runsPrograms
    },
  }
}
