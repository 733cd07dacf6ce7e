// The English for the sandbox's questions, and for failures with files, git, undo, worktrees and the indexes.
import type { Phrases } from './translate.ts'

/**
 * Maps Chinese message texts, as keys, to the English that stands for them, so a key has to keep
 * the exact wording and punctuation of its message. `{}` and `{n}` mark the places of variable
 * parts. English sentences keep the `{}` in the order of the key and leave out only trailing ones:
 * the text on installing outside a folder has three in its key and two in English, without the
 * mode. Reordering them would put a value in the wrong place. Lower-case entries such as `the
 * workspace` are worded as fragments to stand inside a sentence, so they take no capital or full
 * stop.
 */
export const WORKSPACE_PHRASES: Phrases = {
  '当前档位「{}」默认不出网；这条命令会联网。':
    'This command uses the network, which this mode does not allow unasked.',
  '当前档位「{}」不写文件；这条命令会落盘。': 'This command writes files, which this mode does not allow unasked.',
  '当前档位「{}」不写文件。': 'This mode writes no files unasked.',
  '这条命令会写{}之外的路径；当前档位「{}」需要你同意一次。':
    'This command writes outside {}, so it needs your consent.',
  '这条命令会装到{}之外（{}）；当前档位「{}」需要你同意一次。':
    'This command installs outside {} ({}), so it needs your consent.',
  'Agent 想接入或启用一个 MCP 服务。它在沙箱之外运行，以后每次启动也会运行，需要你同意一次。':
    'The agent wants to add or enable an MCP server. It runs outside the sandbox, now and at every later start, so it needs your consent.',
  '发来这条消息的人想看你的屏幕或摄像头的画面，需要你同意一次。':
    'Whoever sent this message wants to see your screen or through your camera, which needs your consent.',
  '发来这条消息的人想用这个对话的浏览器，你在其中登录过的网站也会打开，需要你同意一次。':
    'Whoever sent this message wants to use the browser of this conversation, with the sites that you have logged in to there. That needs your consent.',
  '发来这条消息的人想改动你的 MCP 服务，需要你同意一次。':
    'Whoever sent this message wants your MCP servers changed, which needs your consent.',
  'git 以后会运行写在这里的命令，你自己用 git 时也会；需要你同意一次。':
    'Git runs what is written here, also when you use it yourself, so it needs your consent.',
  '目标不在{}内；当前档位「{}」需要你同意一次。': 'The target lies outside {}, so it needs your consent.',
  '当前档位「{}」下，操作{}鼠标/键盘需要你同意一次（本会话有效）。':
    'In the mode “{}”, using the mouse and keyboard of {} needs your consent, once for this conversation.',
  本机: 'this computer',
  远端主机: 'the remote host',
  只读: 'Read-only',
  '工作区内可写（默认）': 'Write in the workspace',
  工作区: 'the workspace',
  远端工作区: 'the remote workspace',
  'npm/pnpm/yarn 全局安装': 'a global npm, pnpm or yarn install',
  'pip --user 安装': 'pip install --user',
  系统包管理器安装: 'the system’s package manager',
  改动系统本身: 'a change to the system itself',
  '该确认已过期（超过有效时间），请重新让 Agent 执行': 'This question has expired; ask the agent to try again',
  '用户拒绝了一次越界操作。{}': 'You did not allow this.',
  '等待用户确认超时，按拒绝处理。{}': 'The question was not answered in time, which counts as a refusal.',
  '命令被安全策略拒绝：命中高危规则 {}。{}': 'The command is refused in every mode as dangerous: {}',
  '该路径保存着密钥或登录凭据，文件工具不读取、不搜索':
    'This path holds keys or logins, which the file tools don’t read',
  '路径不在白名单内：先在输入框下方把它所在的文件夹选为工作空间':
    'The path lies outside the allowed folders: choose its folder as the workspace below the message box',
  '文件夹不能作为附件，请在输入框下方把它选为工作空间：{}':
    'A folder can’t be attached; choose it as the workspace below the message box: {}',
  本机控制未启用: '“Control of this computer” is off in the permissions',
  文件读取未授权: 'Reading files is off in the permissions',
  文件写入未授权: 'Writing files is off in the permissions',
  联网抓取未授权: 'Fetching from the web is off in the permissions',
  浏览器自动化未授权: 'The browser is off in the permissions',

  '找不到工作空间文件夹 {}。请把它放回原处或重新挂载，或另选工作空间':
    'The workspace folder {} is not there. Put it back or mount it again, or choose another workspace',
  未设置工作空间: 'No workspace is set',
  未选择工作空间: 'No workspace is set',
  未设置工作区: 'No workspace is set',
  请先选择工作空间: 'Choose a workspace first',
  设置工作空间失败: 'The workspace could not be set',
  '当前工作区不可用：未选择工作区，或 SSH 未连接': 'no workspace is set, or SSH is not connected',
  '当前对话的计划正在执行，它的改动要在这个工作空间里审核：等它结束再切换':
    'The plan of this conversation is running, and its changes are reviewed in this workspace: switch when it has ended',
  '当前对话有远程任务正在运行，等它结束再切本地目录':
    'A remote task is running in this conversation; switch to a local folder when it has ended',
  目录不存在或无法访问: 'The folder does not exist or can’t be read',
  '这个目录还没有在电脑上用过，请先在电脑端打开它：{}':
    'This folder has never been opened on the computer; open it there first: {}',
  '仓库的 .git/config 里有无法停用的程序设置，已拒绝在其中运行 git':
    'The repository’s .git/config names programs in a way that can’t be switched off, so git was not run there',
  '不是普通文件，或文件过大：{}': 'Not a regular file, or too large: {}',
  文件不存在或无法读取: 'The file does not exist or can’t be read',
  不是普通文件: 'Not a regular file',
  文件超过可读取大小上限: 'The file is too large to read',
  文件超过可编辑大小上限: 'The file is too large to edit',
  '本机找不到该文件（远端工作区的文件请先下载到本地）':
    'The file is not on this computer; download a remote file first',
  '{} 不是 UTF-8 文本，未改写：请先另存为 UTF-8': '{} is not UTF-8 text and was left alone: save it as UTF-8 first',
  'Shell 不存在': 'The shell does not exist',
  'LSP 未启用': 'Language servers are off',
  '{} 执行失败（退出码 {n}）': '{} failed (exit code {n})',
  诊断未跑起来: 'The checks did not run',
  '{}的构建中断了': 'The build of {} was interrupted',
  '片段已建，向量未建': 'the snippets are built, their vectors are not',
  代码库索引: 'the code index',
  结构索引: 'the structure index',

  'git {} 失败': 'git {} failed',
  'git {} 未在 {n}ms 内完成': 'git {} did not finish within {n} ms',
  'git 未配置提交身份，请先执行：git config user.name / user.email':
    'Git does not know who you are: set user.name and user.email with git config',
  '提交未能签名：请先在终端里解锁签名密钥，再回来提交':
    'The commit could not be signed: unlock your signing key in a terminal, then commit again',
  提交信息不能为空: 'The commit needs a message',
  没有可提交的改动: 'There is nothing to commit',
  '暂存的内容或分支刚刚变了：请核对后再提交':
    'What is staged, or the branch, has just changed: check it, then commit again',
  取消暂存失败: 'Unstaging failed',
  还原失败: 'Discarding failed',
  无法读取提交历史: 'The history could not be read',
  无法读取提交内容: 'The commit could not be read',
  '不是 git 仓库': 'Not a git repository',
  '工作区不是 git 仓库': 'The workspace is not a git repository',
  仓库还没有任何提交: 'The repository has no commits yet',

  撤回失败: 'The turn could not be taken back',
  文件恢复正在进行中: 'Files are being restored already',
  只能按倒序撤回最近一轮: 'Only the latest turn can be taken back',
  '未找到 turn 记录': 'There is no record of this turn',
  '该回合的改前内容已按体积预算丢弃，无法整轮撤回':
    'The earlier contents were dropped to save space, so this turn can’t be taken back',
  '该检查点已被合并（单轮最多 32 个），请用整轮撤回或较新的检查点':
    'This checkpoint was merged with others: use a later one, or take back the whole turn',
  '该检查点的内容已按体积预算丢弃，请用整轮撤回或较新的检查点':
    'This checkpoint was dropped to save space: use a later one, or take back the whole turn',
  '远程工作区未连接，无法撤回文件': 'The remote workspace is not connected, so its files can’t be restored',
  '本轮有 shell 命令（host_exec）改过文件，撤回快照逐文件记不到它们，只能靠回合开始时的 git 树撤回。这次工作区不是 git 仓库（或拿不到回合开始树），这些改动没有还原':
    'What this turn’s commands changed was not restored: only taking back the whole turn does that, in a git repository',
  '本轮的命令可能改过工作区之外的内容，那里没有还原':
    'This turn’s commands may have changed things outside the workspace, which were not restored',
  '本轮之后 HEAD 又变过（有新的提交或换了分支），所有提交都保持不动：本轮改动只在工作区里撤回，请检查后自行提交':
    'HEAD has moved since this turn, so all commits stay. The changes were undone in the files only: check and commit them yourself',
  '本轮开始后 HEAD 变过，为了不丢掉别的提交，分支和提交都保持不动，请在仓库里自行处理':
    'HEAD has moved since this turn began. So that no other commit is lost, branches and commits stay as they are',
  '有一次撤回没有做完（程序退出或断线），中途移走的内容（如有）在 {}':
    'An attempt was cut, since the program ended or the connection was lost; anything it had moved by then lies in {}',
  撤回只在会话的副本里生效: 'Undone in the conversation’s copy only',
  '这些文件的改动已应用到项目目录，仍在那里，再点一次「应用改动」才会一并撤回（请先看差异，之后提交到这些文件里的改动可能会一起退回）':
    'Apply once more to undo it in the project too, but look at the differences first: what was committed to these files since may go as well. The project still has, as applied',
  '这些文件不是本轮写的（由你、别的对话或后台程序改动），保持现状':
    'These were not written by this turn (but by you, another conversation or a program in the background), and stay as they are',
  '「{}」占着这个文件的位置，还原会把它删掉：请先移走它':
    '“{}” stands where this file belongs, and restoring would delete it: move it away first',
  '「{}」刚刚又有改动，没有丢弃：请先查看新的内容':
    '“{}” has changed meanwhile, so it was not discarded: look at what it holds now',
  '这些文件在工作空间之外（同一仓库），本轮开始后变过，没有撤回，请自行检查':
    'These files of the same repository lie outside the workspace and have changed since the turn began. They were not restored, please check them',
  '本轮改过 stash 列表，它没有被还原': 'This turn changed the stash, which was not restored',
  '这些内容无法确认只是本轮的改动，没有删除，已移到 {}':
    'These may not be this turn’s work alone, so they were moved to {}',
  '这些文件在本轮之后被移动、改名或删除，已在原处恢复；移走的那份没有改动':
    'These files have been moved, renamed or deleted since this turn, and were restored in their old place; where they have gone, they still hold the turn’s changes',
  '这些文件已被删除或移走，没有可用的改前内容，无法恢复':
    'These files were deleted or moved away, and there is no copy of them to bring back',
  '这些文件没有可用的改前内容，保持现状': 'These files have no earlier contents on record, and stay as they are',
  '这些路径无法安全撤回，保持现状': 'These paths can’t be restored safely, and stay as they are',
  '这些文件已按 git 里的内容还原，换行符或由 git 过滤器改写的内容可能与原来不同':
    'These files were restored from git; their line endings, or what a git filter changes in them, may differ',
  '本轮新建、移动或删除的分支保持现状': 'Branches that this turn made, moved or deleted stay as they are',
  '撤回后仍与回合开始不一致（未能还原）': 'These could not be restored',
  '本轮 HEAD 变过且退不回去（回合开始提交已不在当前历史里）：工作区已回到回合开始的样子，但提交里的改动没有被撤回，要彻底退回请在仓库里自行处理':
    'The history was rewritten since this turn began. The files are as before, but commits still hold its changes: undo those in the repository yourself',
  '该回合的部分「改前内容」已按体积预算丢弃：已跟踪文件按回合开始树还原了，但未跟踪文件的原文无法还原（已被修改的会保持现状）':
    'Some earlier contents were dropped to save space: files that git tracks are restored, others stay as they are',
  '命令执行前没能记下文件的权限和换行符：它们以及子模块里的改动可能没有还原':
    'Permissions, line endings and submodules could not be noted in time, and may not be restored',
  '本轮提交过 {n} 个提交，已从{}退回到 {}（原在 {}）':
    '{n} commit(s) of this turn were taken off {}, which is back at {} (it was at {})',
  '「{}」分支': '“{}”',
  当前分支: 'the current branch',
  '已在「{}」上用 {} revert 掉本轮提交': 'The turn’s commits on “{}” were reverted with {}',
  '已在「{}」（{}）上用 {} revert 掉本轮提交': 'The turn’s commits on “{}” ({}) were reverted with {}',
  '已构建/部署出去的产物不会一起回退：要让页面跟着变，需要重新构建并重启对应服务':
    'What was built or deployed from them stays as it is: build it again and restart its services',
  '本轮只有合并提交（没有可反做的普通提交）：分支已退回，但被合进别处的改动没法自动撤销，请自行确认':
    'This turn only merged. Its branch is back, but what went into others can’t be reverted by itself: please check',
  '本轮的提交已经推送出去，那里没有撤回，请自行处理：{}':
    'This turn’s commits have been pushed. They are still there, for you to deal with: {}',
  '本轮改动曾被提交，退回分支失败：{}': 'The turn’s commits could not be taken off their branch: {}',
  '「{}」上还留着本轮改动（{}），撤回未完成': '“{}” still holds changes of this turn ({})',
  '找不到这一轮所在的文件夹 {}。请把它放回原处或重新挂载；如果它已被删除，请先建一个同名的空文件夹':
    'The folder {} in which this turn worked is missing. Put it back or mount it again; if it was deleted, make an empty folder of that name first',
  不能撤回工作区目录本身: 'The workspace folder itself can’t be taken back',
  '这个文件的编码是 {}，存不了这些字符，没有写入：{}':
    'This file is in {}, which has no such characters, so it was left alone: {}',
  '文件正被别的程序改写，没有覆盖它：{}': 'Another program is writing this file, so it was left alone: {}',
  'git 脚本失败': 'Git failed',
  '拿不到该回合的工作区根，无法按回合开始树撤回': 'The turn’s workspace is unknown, so git can’t restore its files',
  远程文件操作失败: 'The files on the host could not be changed',
  '远程主机上无法运行 stat': 'The host can’t run “stat”',

  '该 run 仍在执行，请先停止它': 'This run is still working; stop it first',
  'worktree 仍有 {n} 个未提交变更，已阻止删除以免丢失产出':
    'The worktree has {n} uncommitted change(s), so it was kept',
  'worktree 里有不在任何分支上的提交，已阻止删除以免丢失产出':
    'The worktree has commits that are on no branch, so it was kept',
  '主工作区该文件已有未提交改动或新的提交，应用会覆盖它；需显式允许覆盖':
    'This file has changed in your workspace, and applying would overwrite it',
  '这个任务是在另一个工作空间里开始的，请先切回去再点「继续」：{}':
    'This task began in another workspace. Take the chat back there, then continue: {}',
  '有 {n} 个 worktree 未被清理': '{n} worktree(s) were kept',
  '归档失败，已保留: {}': 'Its work could not be archived, so it was kept: {}',
  '多路 worktree 同时修改': 'Changed in several worktrees',
  '同一文件选择了多个 worker 版本，请只保留一个': 'Several versions of one file are selected; keep one',
  '副本里的文件刚刚又有变化，没有应用：请等任务结束，核对后再应用':
    'Files in the copy have just changed, so nothing was applied: wait for the task to end, then check and apply again',
  '主目录与副本冲突，已自动回滚主目录（副本提交保留）':
    'The copy conflicts with the main folder, which was rolled back; the copy’s commits are kept',
  '主目录里有尚未完成的合并或变基，未做任何改动；请先完成或放弃它':
    'The main folder has an unfinished merge or rebase. Nothing was changed; finish or abort it first',
  '主目录不在任何分支上（detached HEAD），无法合并':
    'The main folder is on no branch (detached HEAD), so nothing can be merged',
}
