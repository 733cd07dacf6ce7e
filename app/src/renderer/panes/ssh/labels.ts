// The labels of the SSH pane, and of the agent's row on the page of statistics.
import type { Labels } from '../../ui/i18n.ts'

/**
 * Each entry holds the Chinese text first and the English second; swapping them would show the
 * wrong language. The `%s` and `%d` places are filled from the values handed to `t`, so both texts
 * need the same places in the same order: `ssh_agent_progress` takes the bar and then the hint in
 * either language. A `\n` splits a tooltip into two lines. `satisfies` checks the shape against
 * `Labels` but keeps the exact keys in the type. Keys starting with `stat_` belong to the
 * statistics row, which words the same agent states differently from the pane's `ssh_agent_` keys.
 */
export const SSH_PANE_LABELS = {
  ssh_title: ['SSH 远程', 'SSH host'],
  ssh_reconnect: ['重连', 'Reconnect'],
  ssh_reconnect_tooltip: ['重新连接（沿用已保存的连接参数）', 'Connect again with the saved login'],
  ssh_refresh: ['刷新', 'Refresh'],
  ssh_refresh_tooltip: ['刷新远程状态', 'Read the state of the host again'],
  ssh_connection: ['连接', 'Connection'],
  ssh_state: ['状态', 'State'],
  ssh_remote_folder: ['远程目录', 'Folder'],
  ssh_state_none: ['未连接', 'Not connected'],
  ssh_state_on: ['已连接', 'Connected'],
  ssh_state_off: ['已断开', 'Disconnected'],

  ssh_copy: ['会话副本', 'The conversation’s copy'],
  ssh_copy_place: ['位置', 'Place'],
  ssh_copy_pending: ['未应用', 'To apply'],
  ssh_copy_reading: ['读取中…', 'Reading…'],
  ssh_copy_read_failed: ['读取失败', 'Could not be read'],
  ssh_copy_files: ['%d 个文件', '%d file(s)'],
  ssh_copy_no_files: ['无', 'Nothing'],
  ssh_copy_apply: ['应用改动到主目录', 'Apply to the project'],
  ssh_copy_preview_failed: ['读取副本改动失败', 'The copy’s changes could not be read'],
  ssh_copy_cannot_apply: ['无法应用', 'Can’t be applied'],
  ssh_copy_nothing: ['没有需要应用的改动', 'There is nothing to apply'],
  ssh_copy_confirm: ['把 %d 个文件的改动应用到主目录？', 'Apply the changes of %d file(s) to the project?'],
  ssh_copy_more: ['…还有 %d 个文件', '…and %d more'],
  ssh_copy_applied: ['已应用到主目录', 'Applied to the project'],
  ssh_copy_applied_body: ['%d 个文件已合并', '%d file(s) merged'],

  ssh_agent: ['远程索引 Agent', 'Remote agent'],
  ssh_agent_start: ['启动远程 Agent', 'Start the remote agent'],
  ssh_agent_unlinked: ['连接已断开', 'The connection is down'],
  ssh_agent_not_remote: ['当前工作空间非远程', 'The workspace is not on a host'],
  ssh_agent_sftp: ['未启用 · SFTP 模式可用', 'Not running · SFTP is used'],
  ssh_agent_sftp_tooltip: [
    '内置 Node.js 会自动注入到远端；注入失败时使用 SFTP',
    'The bundled Node.js is put on the host automatically; SFTP is used when that fails',
  ],
  ssh_agent_deploying: ['注入中…', 'Deploying…'],
  ssh_agent_progress: ['注入 Agent %s · %s', 'Deploying %s · %s'],
  ssh_agent_active: ['已启动 · 索引 Agent socket:%s', 'Running · socket: %s'],
  ssh_agent_active_tooltip: [
    '远程索引 Agent %s\n经 SSH 连接的 stream-local 转发直达，本机没有隧道',
    'Remote agent %s\nReached through the SSH connection’s stream-local forwarding, without a local tunnel',
  ],
  ssh_agent_unknown: ['状态未知', 'State unknown'],
  ssh_log_reading: ['读取中…', 'Reading…'],
  ssh_log_empty: ['(暂无日志)', '(no log yet)'],

  ssh_reconnected: ['SSH 已重连', 'SSH reconnected'],
  ssh_still_connected: ['SSH 已连接', 'SSH is connected'],
  ssh_no_saved_login: [
    '没有可用的已保存登录凭据，请在此填写密码（或选择私钥）后连接',
    'No saved login can be used. Type the password or choose a key, then connect',
  ],
  ssh_reconnect_failed: ['重连失败，请确认主机与凭据后重试', 'Could not reconnect. Check the host and the login'],

  stat_remote_agent: ['远程 Agent', 'Remote agent'],
  stat_remote_local: ['本地工作空间', 'Local workspace'],
  stat_remote_local_tooltip: [
    '远程工具经 Local Gateway（SSH 适配）',
    'Tools reach SSH hosts through the local gateway',
  ],
  stat_remote_deploying: ['正在注入远程 Agent（索引）…', 'Deploying the remote agent…'],
  stat_remote_deploying_tooltip: [
    'Main 进程索引加速；文件/命令走 Local Gateway',
    'It speeds up the index; files and commands go through the local gateway',
  ],
  stat_remote_active: ['远程索引 Agent socket:%s', 'Remote agent socket: %s'],
  stat_remote_active_tooltip: [
    '工作目录: %s\n工具 RPC 经 Local Gateway + runWorkspaceRoot',
    'Folder: %s\nTools go through the local gateway',
  ],
  stat_remote_sftp: ['SFTP 模式', 'SFTP'],
  stat_remote_sftp_tooltip: [
    '未注入 Remote Agent；索引与 grep 回退可用',
    'The remote agent is not deployed; searches fall back to grep',
  ],
  stat_remote_none: ['索引 Agent 未启动', 'Not running'],
  stat_remote_none_tooltip: [
    '连接远程工作空间后会自动尝试注入（可选加速）',
    'It is deployed automatically once the host is connected, to speed up the index',
  ],
} satisfies Labels
