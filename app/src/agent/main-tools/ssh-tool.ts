// The `ssh` tool: what the window's connection panel does, for the model. No password or key ever passes through it.

import { codeOf, messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import type { HostKeyQuestion, SshActions } from '../../gateway/ssh/ssh-actions.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import type { ToolCallContext } from '../tool-calls/tool-call.ts'
import type { MainToolHandlers, ToolServices } from './main-tool.ts'
import { refusal } from './refusal.ts'

type Action = (ssh: SshActions, args: ToolArgs, ctx: ToolCallContext) => object | Promise<object>

const ACTIONS = new Map<string, Action>([
  ['list', (ssh, _args, { sessionId }) => ssh.listTargets(sessionId)],
  ['status', (ssh, _args, { sessionId }) => ({ status: ssh.status(sessionId) })],
  ['home', (ssh, _args, { sessionId }) => ssh.home(sessionId)],
  ['browse', browse],
  ['use_workspace', useWorkspace],
  ['connect', connect],
  ['disconnect', (ssh, { force }, { sessionId }) => ssh.disconnect({ force: force === true }, sessionId)],
  ['port_forward', portForward],
])

export function createSshToolHandlers({ sshActions }: ToolServices): MainToolHandlers {
  return {
    async ssh(args, ctx) {
      if (!sshActions) return refusal('SSH_UNAVAILABLE', 'SSH 不可用（未装配）')
      const action = trimmed(args.action) || 'status'
      const run = ACTIONS.get(action)
      if (!run) return refusal('INVALID_ARG', `ssh 的 action 不支持「${action}」`)
      try {
        return { ok: true, action, ...(await run(sshActions, args, ctx)) }
      } catch (error) {
        return { action, ...refusal(codeOf(error) || 'SSH_FAILED', messageOf(error) || 'SSH 操作失败') }
      }
    },
  }
}

async function browse(ssh: SshActions, args: ToolArgs, { sessionId }: ToolCallContext) {
  const path = trimmed(args.path) || '/'
  return { path, listing: await ssh.browse(path, sessionId) }
}

async function useWorkspace(ssh: SshActions, args: ToolArgs, ctx: ToolCallContext) {
  const remotePath = trimmed(args.remotePath)
  if (!remotePath) return refusal('MISSING_ARG', 'use_workspace 需要 remotePath')
  return switchWorkspace(ssh, remotePath, ctx, '工作空间已切到远端')
}

/** A turn that began in a workspace stays there: the model must not take its commands for commands on the new host. */
async function switchWorkspace(ssh: SshActions, remotePath: string, ctx: ToolCallContext, done: string) {
  const workspace = await ssh.useWorkspaceInSession(remotePath, ctx.sessionId)
  const staysIn = ctx.workspacePath !== workspace.workspacePath && ctx.workspacePath
  const where = staysIn
    ? `从用户的下一条消息起生效。本轮的 fs_* 与 host_exec 仍作用在原工作空间（${staysIn}），要在新目录干活请先结束本轮。`
    : 'fs_* 与 host_exec 现在作用在这台服务器上（要操作本机文件/命令用 local: 前缀或 local=true）'
  return { workspace, note: `${done}：${where}` }
}

async function connect(ssh: SshActions, args: ToolArgs, ctx: ToolCallContext) {
  const [profile, host] = [trimmed(args.profile), trimmed(args.host)]
  const intent = {
    host: profile || host,
    hostname: profile ? '' : host,
    port: trimmed(args.port),
    username: trimmed(args.username),
    authType: trimmed(args.authType),
    privateKeyPath: trimmed(args.privateKeyPath),
    remember: true, // otherwise a saved login would be removed
    useSaved: true,
    acceptNewHostKey: args.acceptNewHostKey === true,
    unattended: true,
  }
  const answer = await ssh.connect(intent, ctx.sessionId)
  if ('needHostKeyTrust' in answer) return untrustedHost(answer)
  const connected = { connected: true, resolved: answer.resolved, credentialsWarning: answer.credentialsWarning }
  const remotePath = trimmed(args.remotePath)
  if (!remotePath) return { ...connected, note: '已连上。要把工作空间切过去就再调 action=use_workspace + remotePath。' }
  return { ...connected, ...(await switchWorkspace(ssh, remotePath, ctx, '已连上并切到远端工作空间')) }
}

/** Of a failure the model sees only the error and the suggested fix, so those carry the fingerprint and the next step. */
function untrustedHost({ host, username, hostKeyMismatch, ...keys }: HostKeyQuestion) {
  const fingerprint = keys.fingerprint || '未知'
  const facts = { connected: false, fingerprint: keys.fingerprint, hostKeyMismatch, host, username }
  if (hostKeyMismatch)
    return {
      ...facts,
      ...refusal(
        'SSH_HOST_KEY_MISMATCH',
        `主机 ${host} 的指纹与已保存的不一致（现在：${fingerprint}，已存：${keys.savedFingerprint || '未知'}）。` +
          '可能是换了机器，也可能是中间人 —— 不要自己继续。',
      ),
      suggestedFix:
        '把这个不一致告诉用户并停下：只有用户确认那台机器被重装/换过之后，才由用户在连接面板处理，不要带 acceptNewHostKey 重试。',
    }
  return {
    ...facts,
    ...refusal('SSH_HOST_KEY_UNTRUSTED', `主机 ${host} 的指纹还没被信任过：${fingerprint}`),
    suggestedFix:
      `把指纹念给用户核对（例如：「${host} 的主机指纹是 ${fingerprint}，是这台机器吗？」）；` +
      '只有用户明确同意之后，才带 acceptNewHostKey=true 重试同一次 connect。',
  }
}

async function portForward(ssh: SshActions, args: ToolArgs, { sessionId }: ToolCallContext) {
  const forwardAction = trimmed(args.forwardAction)
  if (forwardAction === 'remove') return { forwardAction, ...(await ssh.portForwardRemove({ id: trimmed(args.id) })) }
  if (forwardAction !== 'add') return { forwardAction: 'list', ...ssh.portForwardList() }
  const forward = {
    localPort: Number(args.localPort) || 0,
    remoteHost: trimmed(args.remoteHost) || '127.0.0.1',
    remotePort: Number(args.remotePort),
  }
  return { forwardAction, ...(await ssh.portForwardAdd(forward, sessionId)) }
}
