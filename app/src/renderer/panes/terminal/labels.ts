// The labels of the terminal pane, and the notices that it writes between a shell's lines.
import type { Labels } from '../../ui/i18n.ts'

/**
 * Holds the texts of the terminal pane as pairs, Chinese first and English second. Where a text
 * has `%s`, the caller passes one value for it, such as a folder, an exit code or an error
 * message. Being built with `satisfies`, the table is checked against `Labels` yet keeps its exact
 * keys, so a mistyped key can still be caught.
 */
export const TERMINAL_LABELS = {
  terminal_title: ['终端', 'Terminal'],
  terminal_restart: ['重启', 'Restart'],
  terminal_idle: ['未连接', 'Not connected'],
  terminal_starting: ['启动中…', 'Starting…'],
  terminal_connected: ['本机 · 已连接', 'Local · connected'],
  terminal_disconnected: ['已断开', 'Disconnected'],
  terminal_failed: ['启动失败', 'Could not start'],
  terminal_remote_folder: ['远程 %s', 'Remote %s'],
  terminal_start_failed: ['启动失败: %s', 'Could not start: %s'],
  terminal_exited: ['进程已退出 code=%s', 'The process has ended, code=%s'],
  terminal_outlives_move: [
    '这里有程序还在运行，终端留在 %s；点「重启」结束它，并在当前文件夹打开终端',
    'A program still runs here, so this terminal stays in %s. “Restart” ends it and opens one in the present folder',
  ],
  terminal_write_refused: [
    '会话已失效（%s），输入未转发；点「重启」重建',
    'The shell is gone (%s) and got no input. Click “Restart” for a new one',
  ],
  terminal_torn_line: [
    '输入这一行时终端断开过，整行没有执行，请重新输入',
    'The shell was lost while this line was typed, so it was not run. Please type it again',
  ],
  terminal_write_failed: ['终端写入失败: %s', 'Could not write to the terminal: %s'],
} satisfies Labels
