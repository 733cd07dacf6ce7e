// The labels of the dialogs that connect to an SSH host and pick a folder there.
import type { Labels } from '../../ui/i18n.ts'

export const SSH_DIALOG_LABELS = {
  ssh_connect_title: ['SSH 远程连接', 'Connect over SSH'],
  ssh_host: ['主机', 'Host'],
  ssh_host_placeholder: ['ssh config 别名或 IP，如 192.0.2.10', 'ssh config alias or address, such as 192.0.2.10'],
  ssh_port: ['端口', 'Port'],
  ssh_username: ['用户名', 'User name'],
  ssh_username_placeholder: ['留空则取 ssh config 的 User', 'Empty: the User of ssh config'],
  ssh_password: ['密码', 'Password'],
  ssh_key_file: ['私钥文件', 'Private key file'],
  ssh_key_placeholder: [
    '可选，留空则用 ssh-agent / config 的 IdentityFile',
    'Optional; else ssh-agent or the IdentityFile of ssh config',
  ],
  ssh_key_browse: ['浏览…', 'Browse…'],
  ssh_passphrase: ['私钥口令', 'Key passphrase'],
  ssh_optional: ['可选', 'Optional'],
  ssh_use_agent: [
    '使用 ssh-agent 免密登录（不填密码与私钥时默认尝试）',
    'Log in with ssh-agent (tried anyway without a password or key)',
  ],
  ssh_remember: ['记住登录信息', 'Remember this login'],
  ssh_connect: ['连接', 'Connect'],
  ssh_connecting: ['连接中…', 'Connecting…'],
  ssh_not_ready: ['SSH 连接未就绪，请重试', 'The SSH connection is not ready. Try again'],
  ssh_needs_desktop: [
    '这个界面不能连 SSH：浏览器版没有主进程通道，请用桌面客户端',
    'This window can’t connect over SSH. Use the desktop program',
  ],

  ssh_saved_corrupt: [
    '已保存的登录信息读不出来（SSH 凭据文件损坏），请重新填写；现在保存会被拦下，以免覆盖其余主机',
    'The saved logins can’t be read (their file is damaged). Type this one again; saving is refused for now, to protect those of other hosts',
  ],
  ssh_saved_no_encryption: [
    '当前系统无法加密存储凭据，记住登录可能不可用',
    'This system can’t store secrets encrypted, so the login may not be remembered',
  ],
  ssh_saved_key: ['已保存私钥登录信息，连接时将自动填充', 'A key login is saved and will be used'],
  ssh_saved_password: ['已保存登录信息，连接时将自动填充密码', 'A login is saved; its password will be used'],
  ssh_reset_store: ['备份损坏的凭据文件并重建', 'Back up the damaged file and start anew'],
  ssh_reset_question: [
    '把无法解析的 SSH 凭据文件改名备份，并按空态重建？重建后需要重新填写各主机的登录信息。',
    'Keep the unreadable file of SSH logins under another name and start an empty one? Each host’s login must then be typed again.',
  ],
  ssh_reset_done: ['SSH 凭据文件已重建', 'The file of SSH logins was started anew'],
  ssh_reset_moved: ['原文件已备份为 %s，请重新填写登录信息', 'The old file is kept as %s. Type your logins again'],
  ssh_reset_absent: ['凭据文件本来就不存在，已按空态重建', 'There was no such file; an empty one is used'],
  ssh_reset_failed: ['重建失败', 'Could not start it anew'],

  ssh_key_unknown: [
    '首次连接此主机，请核对指纹后再继续。确认后会保存该指纹；若服务器密钥日后变更，将阻止连接。',
    'This is the first connection to this host. Check its fingerprint before you go on. It will be saved, and a different key will be refused later.',
  ],
  ssh_key_changed: [
    '警告：该主机密钥与上次保存的不一致。可能是服务器重装了系统，也可能是中间人攻击。仅在确认服务器身份后再继续。',
    'Warning: this host’s key differs from the saved one. The server may have been reinstalled, or somebody may be intercepting the connection. Go on only if you are sure of the server.',
  ],
  ssh_fingerprint: ['主机指纹', 'Host fingerprint'],
  ssh_fingerprint_saved: ['已保存指纹', 'Saved fingerprint'],
  ssh_fingerprint_current: ['当前指纹', 'Present fingerprint'],
  ssh_trust: ['信任并连接', 'Trust and connect'],
  ssh_trust_changed: ['确认并更新指纹', 'Confirm and replace the fingerprint'],
  ssh_trust_back: ['返回', 'Back'],
  ssh_trust_failed: ['主机指纹确认失败，请重试', 'The fingerprint could not be confirmed. Try again'],

  ssh_resolved: ['已按 ~/.ssh/config 连接', 'Connected as ~/.ssh/config says'],
  ssh_via_jump: ['经跳板 %s', 'through %s'],
  ssh_via_agent: ['ssh-agent 认证', 'logged in with ssh-agent'],

  ssh_step_connecting: ['正在连接…', 'Connecting…'],
  ssh_step_connected: ['已连通…', 'Connected…'],
  ssh_step_pick: ['已连通，选择工作目录…', 'Connected; pick a folder…'],
  ssh_step_bind: ['绑定工作目录…', 'Opening the folder…'],
  ssh_phase_prepare: ['准备注入…', 'Preparing the agent…'],
  ssh_phase_upload: ['上传…', 'Uploading…'],
  ssh_phase_verify: ['校验 sha256…', 'Checking the upload…'],
  ssh_phase_extract: ['解压…', 'Unpacking…'],
  ssh_phase_link: ['创建链接…', 'Linking…'],
  ssh_phase_runtime: ['检测 Node.js…', 'Checking Node.js…'],
  ssh_phase_start: ['启动 Agent…', 'Starting the agent…'],
  ssh_phase_done: ['完成', 'Done'],
  ssh_phase_error: ['失败', 'Failed'],

  ssh_dir_title: ['选择远程工作目录', 'Pick a folder on the host'],
  ssh_dir_path: ['路径', 'Path'],
  ssh_dir_use: ['使用此目录', 'Use this folder'],
  ssh_dir_loading: ['加载中…', 'Loading…'],
  ssh_dir_empty: ['没有子目录', 'No folders here'],
  ssh_dir_failed: ['加载失败', 'Could not load'],
  ssh_dir_retry: ['重试', 'Try again'],
  ssh_bind_failed: ['工作空间绑定失败', 'The folder could not be made the workspace'],

  ssh_agent_ready: ['远程索引 Agent 已就绪', 'The remote agent is ready'],
  ssh_agent_ready_body: [
    '索引隧道 socket:%s · 工具经 Local Gateway',
    'Index socket: %s · tools go through the local gateway',
  ],
  ssh_sftp_mode: ['SSH 远程模式', 'Working over SSH'],
  ssh_sftp_no_pack: [
    '本机还没有远程 Agent 包：请运行 npm run pack:remote，或从源码启动',
    'This machine has no pack of the remote agent. Run npm run pack:remote, or start from the sources',
  ],
  ssh_sftp_skipped: ['远程 Agent 未部署，已使用 SFTP 模式', 'The remote agent was not deployed; SFTP is used'],
  ssh_agent_failed: ['远程 Agent 未启动', 'The remote agent did not start'],
  ssh_sftp_still_works: ['文件操作仍可通过 SFTP 使用', 'Files can still be used over SFTP'],
} satisfies Labels
