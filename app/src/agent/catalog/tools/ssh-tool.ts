// Schema of the tool that connects to SSH hosts and works on them. No parameter takes a password or a key.
import { boolean, number, string, tool } from './params.ts'

/**
 * One flat parameter list serves all the actions, and each text says which action reads the field.
 * `connect` takes either `profile` or `host` with `username`. Note the two remote paths: `path`
 * belongs to `browse`, `remotePath` to `connect` and `use_workspace`. After `use_workspace`, file
 * tools and `host_exec` act on the remote host. An unknown host takes two calls: the first fails
 * and returns the fingerprint, and only after the user agrees does a second carry
 * `acceptNewHostKey: true`.
 */
export const SSH_TOOL = tool(
  'ssh',
  { offered: 'ssh', changes: 'computer' },
  [
    'SSH 远端主机：连接、查看连接状态、端口转发、把当前工作空间切到远端目录。',
    '动作：list 看 ~/.ssh/config 里可用的别名和当前连接状态；connect 连接（profile 填别名，或给 host + username）；disconnect 断开；port_forward 管理本地端口转发；use_workspace 把工作空间切到远端路径，之后 fs_* 工具和 host_exec 都作用在远端主机上；browse 列远端目录；home 取远端主目录。',
    '密码和私钥必须是本机已经保存好的；没有任何参数接受明文密钥。',
  ].join('\n'),
  {
    action: string('要做的操作，默认 status', {
      enum: ['list', 'status', 'connect', 'disconnect', 'port_forward', 'use_workspace', 'browse', 'home'],
    }),
    profile: string('connect 时用：~/.ssh/config 里的 Host 别名（推荐，私钥/跳板自动带上）'),
    host: string('connect 时用：主机名或 IP（没有别名时给这个）'),
    port: number('connect 时用：端口，默认 22'),
    username: string('connect 时用：登录用户'),
    authType: string('认证方式，默认 auto（agent → 私钥 → 密码）', {
      enum: ['auto', 'key', 'password', 'agent', 'keyboard-interactive'],
    }),
    privateKeyPath: string('key 认证时可指定私钥路径；省略则用别名/已存凭据里的'),
    remotePath: string('connect 后顺手切到的工作空间路径，或 use_workspace 的目标远端目录'),
    force: boolean('disconnect 时用：连有会话租约的连接也强制断开'),
    forwardAction: string('port_forward 的子操作，默认 list', { enum: ['list', 'add', 'remove'] }),
    id: string('port_forward remove 时用：转发条目 id'),
    localPort: number('port_forward add 时用：本地端口（0 = 自动分配）'),
    remoteHost: string('port_forward add 时用：远端目标地址，默认 127.0.0.1'),
    remotePort: number('port_forward add 时用：远端目标端口'),
    path: string('browse 时用：远端目录，默认 /'),
    acceptNewHostKey: boolean(
      'connect 时用：首次连接时信任这台主机的指纹。**只有问过用户、用户明确同意后**才设为 true：指纹第一次出现时连接会失败，并把指纹交给你，是让你去问人，不是让你自己决定',
    ),
  },
  { required: ['action'] },
)
