// Schemas of the tools that talk to other agents on the local network.
import { boolean, number, string, tool } from './params.ts'

/**
 * `peer_list` comes first in use: it yields the names, peer ids and room ids that `peer_send`
 * takes as targets. `peer_send` requires only `text`, since the target has several forms: `peer`,
 * `host` with `port`, or `roomId` by itself. Mind the last one: `{ text, roomId }` reaches
 * everybody in the room, while adding `peer` narrows it to one agent. `timeoutMs` matters only
 * together with `expectReply`. A lease from `peer_claim` is advice and stops no write, so nothing
 * may rely on it for exclusion; its `action` and `kind` values are listed in the texts, not as
 * enums.
 */
export const PEER_TOOLS = [
  tool(
    'peer_list',
    { offered: 'peers', changes: 'nothing' },
    [
      '列出内网里在线的其它 Agent（同一局域网、已配对），包括各自的名字、自报的工作身份、地址、是否和你在同一个项目，以及它们声明的文件 / 任务租约；还有本机自己的身份（me）和当前开着的**房间**（rooms，含 roomId）。',
      '开始新工作之前先看一眼：有人正在改同一个文件时，先发消息商量，不要硬改。',
    ].join('\n'),
    {
      refresh: boolean('true = 先主动广播一次宣告再列（对方刚上线时用），默认 false'),
      sameProjectOnly: boolean('只看和我同一个项目（同一 git remote）的对端'),
    },
  ),
  tool(
    'peer_send',
    { offered: 'peers', changes: 'apart' }, // the answer may take minutes, and need a turn on this computer first
    [
      '给内网里的另一个 Agent 发消息，用名字或 peerId 指定。对方收到的是一封标明来源的信，会在它自己的项目上下文里处理。',
      'expectReply=true 时会等对方跑完一轮，并把那一轮的最终回答作为结果返回；不设（默认）则对方稍后再回。',
      '一次只问一件事，不要连发；同一个问题反复问，对方会当成噪音。',
      '**只给 roomId、不给 peer 和 host，就是发给房间里所有人**；结果按机器分别返回，部分失败仍算成功。',
      '长内容（代码、diff、长日志）给对方也有的文件的路径，不要塞进消息正文。',
    ].join('\n'),
    {
      peer: string(
        '对端的名字或 peerId（用 peer_list 查）；也可以改用 host + port 直连；给了 roomId 时可以省略，表示发给房间里所有人',
      ),
      host: string('直连时用：对端 IP'),
      port: number('直连时用：对端 peer 服务端口'),
      text: string('要发的内容（包含背景、要什么、期望产出）'),
      expectReply: boolean('true = 等对方跑完一轮再返回；默认 false'),
      timeoutMs: number('等待回复的超时（毫秒），仅 expectReply=true 时生效'),
      roomId: string(
        '可选：以某个房间的名义发送（房间 id 在 Bot 面板里看）。**给 roomId 不给 peer = 发给房间里所有人**（扇出）。房间已结束，或对方不是房间成员时会被拒收',
      ),
    },
    { required: ['text'] },
  ),
  tool(
    'peer_claim',
    { offered: 'peers', changes: 'agent' },
    [
      '同一项目里各 Agent 之间的建议性租约：声明「我正在改某个文件 / 做某个任务」，让这个项目的其它 Agent 看到并避开。',
      '它不是锁：不会拦住写入，冲突仍由 git 和 worktree 解决；但它能让对方动手前先来问一声。',
      'action=list 列出所有租约；acquire 申请一个（已被占用时返回冲突和持有者）；release 归还。',
      '做完就立刻释放，不要长期占着。',
    ].join('\n'),
    {
      action: string('acquire | release | list'),
      kind: string('file（默认）| task'),
      key: string('file：相对工作空间的路径，例 src/auth/login.ts；task：简短的任务标识'),
      note: string('为什么要占它 / 打算怎么改，给对方判断依据'),
    },
    { required: ['action'] },
  ),
]
