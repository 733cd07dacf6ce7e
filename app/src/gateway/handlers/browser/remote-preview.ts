// The browser runs on this machine, so in an SSH workspace it reaches the host's loopback through a port forward.
import { codeOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import { sshTargetKey } from '../../../foundation/workspace/target.ts'
import { parseRemotePreviewTarget } from '../../../services/browser/url-policy.ts'
import type { FoundForward, HttpProbeResult } from '../../../services/ssh/port-forwards.ts'
import type { RpcHandlerDeps } from '../../handler-deps.ts'

/**
 * The part of a forward that a failed load still needs: `id` to look up its health again, the
 * local pair to probe, and the rest for the message.
 */
export type PreviewForward = Pick<
  FoundForward,
  'id' | 'remoteHost' | 'remotePort' | 'localHost' | 'localPort' | 'reused'
>

interface RemotePreview {
  /** What the browser loads. */
  url: string
  /**
   * Set only when `url` was rewritten. Without it augmentPreviewFailure hands the browser's error
   * back untouched.
   */
  forward?: PreviewForward
  note?: string
  /** Why an address of the host has no forward. */
  error?: string
}

/**
 * Warns when the local port differs from the remote one: if remote 3000 is mapped to local 41000,
 * a page that hard-codes `localhost:3000` misses the forward.
 */
function previewNote({ remoteHost, remotePort, localHost, localPort, localPortFallback }: FoundForward) {
  const note = `SSH 工作空间：远端 ${remoteHost}:${remotePort} 已通过端口转发映射到本机 ${localHost}:${localPort} 后在内置浏览器打开。`
  return localPortFallback
    ? `${note}（本机 ${remotePort} 被占用，已改用随机端口；页面内硬编码 localhost:${remotePort} 的绝对地址可能失效）`
    : note
}

/**
 * Turns one probe result into advice. `ok` is tested first, because a working probe moves the
 * suspicion from the tunnel to the browser.
 */
function describePreviewProbe({ ok, status, error }: HttpProbeResult): string {
  if (ok)
    return `本地探针已拿到 HTTP ${status ?? '响应'}，说明转发与远端服务都正常，失败更可能出在浏览器侧（引擎异常或系统代理），可改用 engine=browserview 复测`
  if (error === 'empty_response' || error === 'ECONNRESET')
    return '本地探针：连接被对端直接关闭且无任何数据——远端该端口没有服务监听，或该端口不是 HTTP 服务（HTTPS dev server 需用 https:// 打开），或服务只在容器/其它地址上监听'
  if (error === 'ECONNREFUSED') return '本地探针被拒绝连接——转发未生效（可能已随 SSH 断开被回收）'
  return error === 'timeout' ? '本地探针超时——远端无响应（服务卡住或链路被丢弃）' : `本地探针：${error}`
}

export function createRemotePreview({ ctx, resolveCallWorkspaceTarget, resolveSshManager }: RpcHandlerDeps) {
  /** Never fails: without a forward the address stays as it is. */
  async function rewriteForRemotePreview(url: string): Promise<RemotePreview> {
    const wanted = parseRemotePreviewTarget(url)
    const workspace = resolveCallWorkspaceTarget()
    const forwards = ctx.getPortForwards()
    // These cases are no failure, so they carry no `error`. A missing SSH connection counts as one
    // only below, once the address is known to need a forward.
    if (!forwards || !wanted || workspace?.kind !== 'ssh') return { url }
    const ssh = resolveSshManager()
    if (!ssh?.status().connected) {
      const error = `远端预览候选 ${wanted.remoteHost}:${wanted.remotePort}，但 SSH 未连接，无法建立端口转发；请先在工作空间菜单重连远程主机。`
      return { url, error }
    }
    try {
      const found = await forwards.findOrAddForward(ssh, { ...wanted, hostKey: sshTargetKey(workspace) })
      const { id, remoteHost, remotePort, localHost, localPort, reused } = found
      const { href } = Object.assign(new URL(url), { hostname: localHost, port: localPort })
      return {
        url: href,
        forward: { id, remoteHost, remotePort, localHost, localPort, reused },
        note: previewNote(found),
      }
    } catch (error) {
      // A forward that can't be made is reported beside the original address, so the caller can
      // still try to load it.
      return { url, error: messageOf(error) }
    }
  }

  /** The browser's own message can't tell whether the forward or the service behind it has failed. */
  async function augmentPreviewFailure(error: unknown, { forward }: RemotePreview): Promise<unknown> {
    const forwards = ctx.getPortForwards()
    if (!forward || !forwards) return error
    const { id, remoteHost, remotePort, localHost, localPort, reused } = forward
    const probe = await forwards.probeHttp({ host: localHost, port: localPort })
    // Read after the probe has ended, so the health is not older than the probe's result. A
    // forward that is no longer found counts as dead below.
    const health = forwards.getForward(id)
    const findings = [
      `已建立 SSH 端口转发：远端 ${remoteHost}:${remotePort} → 本机 ${localHost}:${localPort}${reused ? '（复用已有转发）' : ''}`,
      describePreviewProbe(probe),
      health?.alive
        ? health.lastChannelError && `SSH 通道错误：${health.lastChannelError}`
        : '该转发已失效（SSH 已断开），下次导航会自动重建',
    ]
    // The browser's own message stays the first line. filter(Boolean) drops the channel finding of
    // a live forward that has no error.
    const lines = [messageOf(error), ...findings.filter(Boolean).map((finding) => `[远端预览] ${finding}`)]
    // The new error takes over the old `code`, so callers that branch on it still can; an empty
    // code becomes undefined.
    return Object.assign(new Error(lines.join('\n')), { code: codeOf(error) || undefined })
  }

  return { rewriteForRemotePreview, augmentPreviewFailure }
}
