// The labels of the update display.
import type { Labels } from '../../ui/i18n.ts'

/**
 * Gives each update message as a pair, first the Chinese text and then the English one. Each `%s`
 * takes an argument by position, so both texts of a pair need the same number of them in the same
 * order. Spacing belongs partly to the arguments: `aboutUpdateLabel` passes "v1.2.0 " with its
 * blank, which is why "%sdownloaded" has none, and `downloadLabel` passes " v1.2.0" for
 * "Downloading%s…".
 */
export const UPDATE_LABELS = {
  update_check: ['检查更新', 'Check for updates'],
  update_install: ['安装并重启', 'Install and restart'],
  update_unchecked: ['未检查', 'Not checked yet'],
  update_checking: ['正在检查更新…', 'Checking for updates…'],
  update_downloading: ['正在下载%s… %s', 'Downloading%s… %s'],
  update_sizes: ['（%s）', ' (%s)'],
  update_ready: ['%s已下载，可以安装并重启', '%sdownloaded, ready to install and restart'],
  update_installing: [
    '正在启动安装程序…（可能要求输入管理员密码）',
    'Starting the installer… (it may ask for an administrator password)',
  ],
  update_failed: ['失败：%s', 'Failed: %s'],
  update_unknown_error: ['未知错误', 'unknown error'],
  update_newest: ['已是最新版本', 'Up to date'],
  update_no_result: [
    '没有收到结果：开发模式不检查更新，或更新源不可达（详见 帮助 → 日志）',
    'no result came: a run from the sources does not check for updates, or the feed is unreachable (see Help → Logs)',
  ],
  update_bar_failed: ['update: 失败', 'update: failed'],
  update_bar_error: ['更新失败', 'The update failed'],
  update_bar_see: ['（详情见 帮助 → 关于 / 日志）', '(details under Help → About / Logs)'],
  update_bar_ready: ['新版本 v%s 已下载，点击安装', 'Version %s is downloaded; click to install'],
  update_bar_ready_plain: ['更新已下载，点击安装', 'An update is downloaded; click to install'],
} satisfies Labels
