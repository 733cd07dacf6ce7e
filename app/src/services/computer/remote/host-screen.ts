// One SSH host's screen as pictures. Pixels come through the file channel: a command's output is too short for them.

import { ABSOLUTE_READ_MAX_BYTES } from '../../../foundation/settings/read-limits.ts'
import { REMOTE_SHARED_TMP_ROOT } from '../../../foundation/workspace/path-policy.ts'
import { shellQuoteSingle as quote } from '../../../foundation/workspace/remote-path.ts'
import { type BudgetedImage, encodeWithinBudget, type VisionBudget } from '../../files/image-codec.ts'
import type { RemoteFs } from '../../files/remote-fs.ts'
import { decodeWithSharp } from '../../files/sharp-codec.ts'
import type { Rect, Size } from '../../shell/shell.ts'
import type { SshExecResult } from '../../ssh/ssh-exec.ts'
import { computerError } from '../call.ts'
import { buildCaptureCommand, pngSignature, pngSize } from './capture-command.ts'
import { PROBE_END, PROBE_SCRIPT, parseProbeOutput, type RemoteScreenCaps } from './probe.ts'

const SHOWN_OUTPUT_CHARS = 200

/** The connection of one call. */
export interface ScreenHost {
  /** Names the host and the session. */
  key: string
  /** `extraMs` is for a command that takes its time on purpose. */
  exec(command: string, extraMs?: number): Promise<SshExecResult>
  files: Pick<RemoteFs, 'readFile'>
  /** Its one mouse and keyboard: what another session types would else go where this one clicks. */
  withHands<T>(task: () => Promise<T>): Promise<T>
}

export interface HostCapture extends Size {
  png: Buffer
  signature: string
}

export const outputOf = ({ stderr, stdout, code }: SshExecResult) =>
  (stderr || stdout).trim().slice(0, SHOWN_OUTPUT_CHARS) || `exit ${code}`

export async function probeHost(host: ScreenHost): Promise<RemoteScreenCaps> {
  const { stdout, stderr } = await host.exec(PROBE_SCRIPT)
  if (stdout.includes(PROBE_END)) return parseProbeOutput(stdout)
  throw computerError(
    'REMOTE_SCREEN_PROBE_FAILED',
    '远端屏幕能力探测失败（远端没跑通探测脚本，可能不是 POSIX shell）',
    `远端输出：${(stdout || stderr || '(空)').slice(0, SHOWN_OUTPUT_CHARS)}。Windows 远端暂未接入，请用 VNC/RDP 或 target=local。`,
  )
}

async function fetchCapture(host: ScreenHost, command: string, path: string): Promise<Buffer> {
  // The folder is everybody's; the picture is not.
  const result = await host.exec(`mkdir -p ${quote(REMOTE_SHARED_TMP_ROOT)}; umask 077; ${command}`)
  if (result.code !== 0)
    throw computerError(
      'REMOTE_SCREEN_CAPTURE_FAILED',
      `远端截图失败：${outputOf(result)}`,
      '确认远端当前有活动的图形会话（X/Wayland），并且 DISPLAY 可用；详细能力见 action=screenshot 的首个错误。',
    )
  const { data, truncated } = await host.files.readFile(path, 'base64', { maxBytes: ABSOLUTE_READ_MAX_BYTES })
  if (!truncated) return Buffer.from(data, 'base64')
  throw computerError(
    'REMOTE_SCREEN_TOO_LARGE',
    `远端截图超过 ${ABSOLUTE_READ_MAX_BYTES} 字节上限，读回来的副本不完整`,
    '远端分辨率/缩放太大：先用 region 只截一块，或把远端显示缩放调小；不要原样重试。',
  )
}

export async function captureHost(host: ScreenHost, caps: RemoteScreenCaps, region?: Rect): Promise<HostCapture> {
  const path = `${REMOTE_SHARED_TMP_ROOT}/.zolvar-screen-${host.key.replace(/[^A-Za-z0-9]+/g, '_')}.png`
  // The connection runs its commands in order, so the next capture comes after the removal.
  const remove = () => void host.exec(`rm -f ${quote(path)}`).catch(() => {})
  const png = await fetchCapture(host, buildCaptureCommand(caps, path, region), path).finally(remove)
  const size = pngSize(png)
  if (size) return { ...size, png, signature: pngSignature(png) }
  throw computerError(
    'REMOTE_SCREEN_CAPTURE_FAILED',
    `远端截图读回来不是 PNG（${png.length} 字节）`,
    '换一个截图工具试试（scrot / import / grim），或检查远端磁盘剩余空间。',
  )
}

/** What can't be brought within the budget stays as it is: the vision channel then says that it did not fit. */
export async function fitToVisionBudget({ png, width, height }: HostCapture, budget: VisionBudget) {
  const asItIs: BudgetedImage = { mime: 'image/png', base64: png.toString('base64'), width, height }
  if (Math.max(width, height) <= budget.maxEdge && asItIs.base64.length <= budget.maxBase64Chars) return asItIs
  const encoded = await decodeWithSharp(png)
    .then((image) => image && encodeWithinBudget(image, budget))
    .catch(() => null)
  return encoded && !encoded.overBudget ? encoded : asItIs
}
