/*
 * Puts update states through the two functions that word them, one for the title bar and one for
 * the About tab, and compares both texts. An expected `undefined` means that the title bar has
 * nothing to show.
 */
import { expect, test } from 'vitest'
import type { UpdateUiState } from '../../../src/bridge/channels/updates.ts'
import { aboutUpdateLabel, titlebarUpdateTexts } from '../../../src/renderer/frame/update/update-texts.ts'

const MIB = 1024 ** 2

// With 42.4 percent the text says 42%, and 0.424 × 14 blocks = 5.9 fills 6 of them. A null percent
// leaves the bar empty.
test.for<[UpdateUiState, string | undefined, string]>([
  [{}, undefined, '未检查'],
  [{ phase: 'idle' }, undefined, '已是最新版本'],
  [{ phase: 'checking' }, undefined, '正在检查更新…'],
  [{ phase: 'downloading', version: '1.2.3', total: MIB }, 'update: ▒▒▒▒▒▒▒▒▒▒▒▒▒▒ 0% · v1.2.3', '正在下载 v1.2.3…'],
  [
    { phase: 'downloading', version: '1.2.3', percent: 42.4, transferred: 10 * MIB, total: 50 * MIB },
    'update: ██████▒▒▒▒▒▒▒▒ 42% · 10.0 MB / 50.0 MB',
    '正在下载 v1.2.3… 42%（10.0 MB / 50.0 MB）',
  ],
  [
    { phase: 'installing', percent: null, transferred: MIB, total: MIB, message: '正在启动安装程序…' },
    'update: ▒▒▒▒▒▒▒▒▒▒▒▒▒▒ … · 正在启动安装程序…',
    '正在启动安装程序…（可能要求输入管理员密码）',
  ],
  [{ phase: 'error' }, 'update: 失败', '失败：未知错误'],
])('%j in the title bar and in the About tab', ([state, titlebar, about]) => {
  expect([titlebarUpdateTexts(state)?.text, aboutUpdateLabel(state)]).toEqual([titlebar, about])
})
