// The labels of the session list, and of the chat while a session loads.
import type { Labels } from '../ui/i18n.ts'

/**
 * Each key holds one text in two languages, Chinese first and English second, so swapping a pair
 * would show the wrong language. The values passed to t() after the key fill %s and %d: with the
 * title “Plan”, handoff_taken_from reads “Continuing from “Plan””, and handoff_taken stands in
 * when the title is blank. Both texts of a pair need the same placeholders in the same order, as
 * in remove_folder_confirm, where the text comes before the number. delete_unapplied opens with a
 * blank line because it reads as a further paragraph of another text. With satisfies the entries
 * are checked against Labels while the exact keys stay in the type.
 */
export const SESSIONS_LABELS = {
  history_title: ['历史对话', 'Conversations'],
  history_empty: ['暂无历史', 'No conversations yet'],
  history_load_failed: ['历史对话加载失败（%s）', 'Could not load the conversations (%s)'],
  history_stale: ['列表刷新较慢，显示上次结果', 'The list is slow to refresh; showing the last result'],
  history_untitled: ['对话', 'Conversation'],
  history_folder_unbound: ['未绑定工作区', 'No workspace'],
  history_thinking: ['思考中', 'Thinking'],
  history_background_run: ['后台运行中', 'Running in the background'],
  history_handoff: ['生成交接（供新会话继续）', 'Write a handoff (for a new conversation to continue)'],
  history_archive: [
    '归档（数据一字不动，可在 设置 → 会话 里找回）',
    'Archive (nothing is lost; find it again in Settings → Sessions)',
  ],
  history_delete: ['删除', 'Delete'],
  delete_chat_confirm: [
    '确定删除这条对话？消息、折叠归档与运行记录都会一并删掉，不可恢复。\n\n' +
      '只想让它从列表里消失、以后还能找回：点「归档」（数据一字不动，设置 →「会话」里可以恢复）。',
    'Delete this conversation? Its messages, folded archives and run records go with it. This can’t be undone.\n\n' +
      'To only take it off the list, choose “Archive”: nothing is lost, and Settings → Sessions restores it.',
  ],
  delete_unapplied: [
    '\n\n有 %d 个文件的改动还没有应用到项目。',
    '\n\nChanges to %d files have not been applied to the project.',
  ],
  delete_chat_failed: ['删除对话失败', 'Could not delete the conversation'],
  remove_folder: ['移除此工作空间', 'Remove this workspace'],
  remove_folder_confirm: [
    '确定移除「%s」及其下的 %d 条对话？此操作不可恢复。',
    'Remove “%s” and its %d conversations? This cannot be undone.',
  ],
  new_chat: ['新对话', 'New conversation'],
  new_chat_in_folder: ['在此工作空间新建对话', 'New chat in this workspace'],
  new_chat_menu_title: [
    '新对话（不绑工作空间；有交接时可继续上次）',
    'New conversation (no workspace; or continue from a handoff)',
  ],
  continue_last: ['继续上次（交接）', 'Continue from a handoff'],
  continue_last_from: ['来自「%s」', 'From “%s”'],
  handoff_unsupported: ['当前版本不支持会话交接', 'This version does not support handoffs'],
  handoff_failed: ['交接生成失败：%s', 'Could not write the handoff: %s'],
  handoff_none: [
    '没有可用的会话交接（先在历史记录里对某个会话点 ⇄ 生成交接）',
    'There is no handoff (press ⇄ on a conversation in the list to write one)',
  ],

  switching_chat: ['正在切换对话', 'Switching the conversation'],
  chat_load_failed: ['对话加载失败', 'Could not load the conversation'],
  chat_load_failed_retry: ['对话加载失败，请重试', 'Could not load the conversation; please try again'],
  chat_render_failed: ['对话渲染失败，请重试', 'Could not draw the conversation; please try again'],
  chat_no_messages: ['该对话暂无消息', 'This conversation has no messages yet'],
  chat_history_load_older: ['加载更早', 'Load earlier'],
  chat_history_loading_older: ['正在加载…', 'Loading…'],
  chat_history_retry_older: ['重新加载', 'Retry'],
  chat_history_start: ['已到会话开头', 'Start of the conversation'],
  chat_history_load_failed: ['历史加载失败，点此重试', 'Could not load earlier history — click to retry'],

  handoff_gone: ['这份交接已经不在了', 'This handoff is gone'],
  handoff_gone_body: [
    '可能已被别的窗口领走；刷新后点「+」看还有没有可继续的交接。',
    'Another window may have taken it. Press “+” to see whether there is another one.',
  ],
  handoff_take_failed: ['接手失败', 'Could not continue'],
  handoff_take_failed_body: [
    '新会话没建起来，交接已放回；可再试一次或看主进程日志。',
    'No new conversation could be made, and the handoff was put back. Try again, or see the log.',
  ],
  handoff_taken_from: ['已接手「%s」', 'Continuing from “%s”'],
  handoff_taken: ['已接手上一份交接', 'Continuing from the last handoff'],
  handoff_taken_body: [
    '这一轮发出去的第一条会自动带上交接（一次性，用过即删）。',
    'Your first message carries the handoff, once.',
  ],

  chat_taken: [
    '此对话正由另一个窗口或其他入口使用，请等它结束',
    'Another window, a phone or a channel is using this conversation. Wait until it has ended',
  ],
  archive_chat_failed: ['归档失败', 'Could not archive'],
  restore_chat_failed: ['恢复失败', 'Could not restore'],
  switch_chat_failed: ['切换对话失败', 'Could not switch the conversation'],
} satisfies Labels
