// The English for failures with SSH hosts and the agent on them.
import type { Phrases } from './translate.ts'

export const REMOTE_PHRASES: Phrases = {
  '有执行器的改动没能并入会话副本，仍在它们自己的副本里，可以让我去合并：{}':
    'Some workers’ changes could not be merged into this conversation’s copy. They are still in the workers’ own copies, which you can ask me to merge: {}',
  '执行器写到 git 忽略位置的文件不随「应用改动」进入项目，它们现在在：{}':
    '“Apply” does not bring the workers’ files that git ignores to the project. They are now in: {}',
  '副本里还有程序在运行，已保留': 'A program still runs in the copy, so it was kept',
  '副本里有 git 忽略的结果，已保留': 'The copy holds results that git ignores, so it was kept',
  主机与用户名必填: 'Enter a host and a user name',
  '用户名必填（也可以在 ~/.ssh/config 里为该主机配置 User）':
    'Enter a user name, or set User for this host in ~/.ssh/config',
  密码必填: 'Enter the password',
  '请选择私钥文件（或改用 ssh-agent）': 'Choose a private key file, or use ssh-agent',
  '没有可用的认证方式：未检测到 ssh-agent、没有可用的私钥文件、也没有密码。请启动 ssh-agent、在 ~/.ssh/config 为该主机配置 IdentityFile，或填写密码。':
    'There is no way to log in. Start ssh-agent, set an IdentityFile for this host in ~/.ssh/config, or enter a password.',
  '未检测到 ssh-agent（SSH_AUTH_SOCK / Windows OpenSSH 命名管道）。请先启动 ssh-agent 并 ssh-add，或改用私钥 / 密码登录。':
    'No ssh-agent was found. Start it and run ssh-add, or log in with a key or a password.',
  '打不开私钥文件 {}：{}': 'The key file {} could not be opened: {}',
  '~/.ssh/config 里的 ProxyCommand 未支持（不会执行本地命令），已忽略；请改用 ProxyJump':
    'The ProxyCommand in ~/.ssh/config was ignored, since this program runs none. Use ProxyJump',
  不是私钥文件: 'Not a private key file',
  无法读取私钥文件: 'The private key file can’t be read',
  '跳板机 {} 没有可用认证：请在 ~/.ssh/config 为它配置 IdentityFile，或先启动 ssh-agent（不支持用密码登录跳板机）':
    'There is no way to log in to the jump host {}: set its IdentityFile in ~/.ssh/config, or start ssh-agent',
  '服务器要求交互式认证（{}）。本客户端无法代答验证码或多次提问，请改用 ssh-agent 或公钥免密登录。':
    'The server asks questions at login ({}), which this program can’t answer. Use ssh-agent or a key.',
  'SSH 登录被服务器拒绝，请检查用户名、密码或私钥，然后手动连接':
    'The server refused the login. Check the user name, the password or the key, then connect by hand',
  '服务器要求以 {} 方式登录，但没有适用的密钥或密码。本客户端无法代答验证码':
    'The server wants a login by {}, and no key or password at hand fits. A one-time code can’t be entered here',
  '登录成功，但主机没有打开文件传输（SFTP）：{}。在终端里用 ssh 登录这台主机，就能看到原因':
    'The login succeeded, but the host opened no file transfer (SFTP): {}. Log in with ssh in a terminal to see why',
  'SSH 主机密钥已变更，请确认服务器身份后重连':
    'The host’s key has changed. Make sure that it is the right server before you connect',
  '首次连接该 SSH 主机，请确认主机指纹': 'This host is new: confirm its fingerprint',
  'SSH 连接超时，请检查网络或主机是否可达': 'The connection timed out. Check the network and the host',
  'SSH 连接被拒绝，请确认端口与 sshd 服务': 'The connection was refused. Check the port, and that sshd runs',
  '无法解析主机地址，请检查主机名或 DNS': 'The host was not found. Check its name',
  '网络不可达，请检查路由或 VPN': 'The network can’t be reached. Check your routes or VPN',
  'SSH 握手失败：服务器在建立连接前断开了。请检查主机地址、端口、防火墙及 sshd 服务是否正常。':
    'The server hung up before the connection was made. Check the host, port, firewall and sshd.',
  跳板转发失败: 'The jump host could not forward the connection',
  'SSH 连接已取消': 'Connecting was cancelled',
  'SSH 连接已关闭': 'The SSH connection was closed',
  'SSH 未连接': 'SSH is not connected',
  'SSH 未连接，请在工作空间菜单中连接远程主机': 'SSH is not connected. Connect from the workspace menu',
  'SSH 未连接，请在工作空间菜单中重新连接远程主机': 'SSH is not connected. Connect again from the workspace menu',
  'SSH 未连接，无法{}': 'SSH is not connected',
  '这一轮开始时主机不在线，会话刚刚才有了自己的副本：请重新发送消息':
    'The host was away when this turn began, and the conversation has only now got its own copy: send the message again',
  '{} [未连接]': '{} [not connected]',
  '命令行里没有文件夹 {}：这台主机的 SFTP 显示另一套路径，命令、搜索、git 和撤回在那里都不能用。请选择命令行里也有的文件夹':
    'The host’s shell has no folder {}: its SFTP shows other paths, where no command, search, git or undo would work. Choose a folder that the shell has too',
  远程目录不存在: 'The remote folder does not exist',
  远程文件不存在: 'The remote file does not exist',
  '没有权限列出目录：{}。可手动输入家目录路径后回车':
    'You may not list {}. Type the path of your home folder and press Enter',
  '无法列出 {}：{}': 'Could not list {}: {}',
  路径不在远端允许范围内: 'The path lies outside the allowed remote folders',
  '远程命令通道已关闭，但没有收到 exit-status（无法判断是否执行成功）{}':
    'The connection closed before the remote command reported its end; it may have run',
  远程命令超时: 'The remote command timed out',
  '已停止等待，但主机没有确认命令已结束：它可能仍在运行':
    'Stopped waiting, but the host has not confirmed that the command ended: it may still run',
  '主机没有执行命令：登录 shell 提前结束了{}': 'The host did not run the command: its login shell ended early{}',

  'Remote Agent 未就绪，请连接 SSH 并等待远程 Agent 启动':
    'The remote agent is not ready. Connect, and wait for it to start',
  'Remote Agent 未就绪': 'The remote agent is not ready',
  'Remote Agent 已断开': 'The connection to the remote agent is lost',
  'Remote Agent 连接已关闭': 'The connection to the remote agent was closed',
  'Remote Agent 无响应': 'The remote agent does not answer',
  '远程 Agent 启动命令失败': 'The remote agent could not be started',
  '远程 Agent socket 未就绪。服务器可能禁止转发；文件和命令仍可使用':
    'The remote agent can’t be reached. The server may forbid forwarding; files and commands still work',
  '远程 Agent 上传失败 ({}): {}': 'The remote agent could not be uploaded ({}): {}',
  '远程服务器缺少 {}，无法注入远程 Agent': 'The host lacks {}, so the remote agent can’t be installed',
  '远程 Agent 部署包缺失：请先执行 {}（npm start 会自动打包）': 'The remote agent’s package is missing: run {}',
  '内置 {} 未就绪（将自动注入到 ~/.zolvar/remote-agent/）。若仍失败，请确认服务器为 linux-x64 且磁盘与内存充足。':
    'The bundled {} does not run on the host, which must be linux-x64 and have enough disk space and memory.',
  '远程 zolvar-core 未就绪': 'zolvar-core is not ready on the host',
}
