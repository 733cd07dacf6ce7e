// The labels of the connect dialog and its phone tab.
import type { Labels } from '../../ui/i18n.ts'

/**
 * Holds the texts of the connect dialog, each as a pair with Chinese first and English second; the
 * order decides which language a reader gets. A text with `%s` takes a value that the caller hands
 * to `t` after the key: the phone tab passes the port for `mobile_ready`, so that port 8080 gives
 * “LAN service running · port 8080”, and an error message for `mobile_load_failed`. Both languages
 * of such a pair need the placeholder, or the value is lost in one of them. `satisfies` checks the
 * table against `Labels` and still keeps its exact keys for the type checker.
 */
export const CONNECT_LABELS = {
  menu_connect_title: ['连接（手机 / Agent 互通）', 'Connect (mobile / agent mesh)'],
  menu_connect: ['连接', 'Connect'],
  connect_title: ['连接', 'Connect'],
  connect_tabs_label: ['连接方式', 'Connection type'],
  connect_tab_peer: ['Agent 互通', 'Agent mesh'],
  connect_reading: ['正在读取连接信息…', 'Reading connection info…'],
  copy_link: ['复制', 'Copy'],
  refresh: ['刷新', 'Refresh'],
  mobile_connect_title: ['手机连接', 'Mobile connection'],
  mobile_connect_qr: ['手机连接二维码', 'QR code of the connection URL'],
  mobile_connect_browser: ['用手机浏览器扫码打开', 'Scan with your mobile browser'],
  mobile_connect_desc: [
    '手机需与电脑在同一内网。手机端只负责查看会话、同步思考过程、发送任务和停止任务，实际执行仍在电脑完成。用微信扫码时，点「继续访问」；打不开就点右上角「···」→「在浏览器打开」。连不上时，在电脑的防火墙里允许本程序。',
    'Keep your phone and computer on the same LAN. Mobile only views conversations, syncs thoughts, sends tasks, and stops tasks; execution still happens on the computer. In WeChat, tap “Continue”; if the page does not open, tap “···” and “Open in Browser”. If the phone can’t connect, allow this program in the computer’s firewall.',
  ],
  mobile_connect_url: ['连接地址', 'Connection URL'],
  mobile_api_missing: ['当前版本未提供手机连接接口', 'This build has no mobile connection API'],
  mobile_ready: ['内网服务已启动 · 端口 %s', 'LAN service running · port %s'],
  mobile_no_lan: [
    '手机连接服务已启动，但未找到可用内网地址',
    'Mobile connection is running, but no LAN address was found',
  ],
  mobile_load_failed: ['读取失败：%s', 'Read failed: %s'],
  mobile_hint_no_link: ['暂无可复制链接', 'Nothing to copy yet'],
  mobile_hint_copied: ['已复制连接地址', 'Connection URL copied'],
  mobile_hint_copy_failed: ['复制失败：%s', 'Copy failed: %s'],
  mobile_copy_failed_title: ['复制失败', 'Copy failed'],
  mobile_copy_no_link: ['没有可复制的连接地址', 'No connection URL to copy'],
  mobile_copied_title: ['已复制', 'Copied'],
  mobile_clipboard_failed: ['无法写入剪贴板', 'Could not write to the clipboard'],
} satisfies Labels
