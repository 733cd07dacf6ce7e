// Closing a window that has no tray to go to ends the program. The user is asked first when work would be lost.
import { isAnyTurnUnderWay } from '../agent/turn/session-turns.ts'
import { activeShellChildren } from '../services/commands/process-handles.ts'
import type { AppWindow, Page } from '../services/shell/shell.ts'
import type { TerminalPool } from '../services/terminal/terminal-pool.ts'

const TEXTS = {
  title: ['退出 Zolvar Agent？', 'Quit Zolvar Agent?'],
  work: ['有任务或程序正在运行，退出会将其停止。', 'A task or a program is running. Quitting stops it.'],
  edits: ['编辑器中有未保存的修改，退出后会丢失。', 'The editor holds unsaved changes. Quitting loses them.'],
  quit: ['退出', 'Quit'],
  cancel: ['取消', 'Cancel'],
} as const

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
    const isAtWork = isAnyTurnUnderWay() || activeShellChildren.size > 0 || runsPrograms() // a command may outlast its turn
    if (!isAtWork && !hasEdits) return true
    asking = true
    window.show() // it may have been closed from the task bar
    const choice = await window.ask({
      title: TEXTS.title,
      text: isAtWork ? TEXTS.work : TEXTS.edits,
      detail: isAtWork && hasEdits ? TEXTS.edits : undefined,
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
