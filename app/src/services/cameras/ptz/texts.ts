// What the model is told about the camera's head.
import { codeOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import { cameraFailure } from '../photo.ts'
import { type Axis, type AxisRange, axisEntries, type ByAxis } from './transport.ts'

const POSITION_TEXTS: Record<Axis, (value: number) => string> = {
  pan: (value) => `水平 ${value}°`,
  tilt: (value) => `俯仰 ${value}°`,
  zoom: (value) => `变焦 ${value}`,
}

export interface Movement {
  device: string
  before: ByAxis<number>
  target: ByAxis<number>
  after: ByAxis<number>
  settled: boolean
  reached: boolean
  miss: number
}

export const oneDecimal = (value: number) => Math.round(value * 10) / 10

const listed = (values: ByAxis<number>, say: (axis: Axis, value: number) => string) =>
  axisEntries(values)
    .map(([axis, value]) => say(axis, oneDecimal(value)))
    .join('，')

export const positionText = (position: ByAxis<number>) =>
  listed(position, (axis, value) => POSITION_TEXTS[axis](value)) || '位置不可读'

export function settleText({ device, before, target, after, settled, reached, miss }: Movement, elapsedMs: number) {
  const plain = (values: ByAxis<number>) => listed(values, (axis, value) => `${axis} ${value}`)
  const gap = miss > 0 ? `（离目标还差 ${miss}）` : ''
  const head = `${device}：下达 ${plain(target)}；读回 ${plain(after)}${gap}（下达前 ${positionText(before)}）`
  if (!settled)
    return `${head}。**动作结束时它还在动**（${elapsedMs}ms 内没停稳）：可能转得远、被挡住，或 AI 追踪在抢。拍之前再读一次位置（action=status），或稍等再拍。`
  if (!reached)
    return `${head}。**停住了但没到位**（机械限位 / 精度 / AI 追踪都会这样）。画面要按**读回的位置**理解，不要按你要的角度理解。`
  return `${head}。已停稳。要画面就再调 \`desktop_camera_look\` 拍一张 —— 那一帧才是转过去之后的。`
}

export const PTZ_FAILURES = {
  unsupported: (platform: string) =>
    cameraFailure(
      'DESKTOP_CAMERA_PTZ_UNSUPPORTED',
      platform === 'darwin'
        ? 'macOS 上的本机云台还没接入（那边没有 v4l2-ctl，也没做 AVFoundation 的 PTZ 通道）。可以在手机端连电脑后用 camera_look 让用户把手机转过去看。'
        : `这个平台（${platform}）还没有接入本机云台。可以改用手机摄像头（camera_look）或 computer 看屏幕。`,
    ),
  noTarget: cameraFailure(
    'DESKTOP_CAMERA_PTZ_NO_TARGET',
    '这次没有给要转到哪里：给绝对角度（pan / tilt / zoom）或相对步进（pan_delta / tilt_delta）都行；想回中就用 center。',
  ),
  badArgument: (axis: Axis) => cameraFailure('DESKTOP_CAMERA_PTZ_BAD_ARG', `${axis} 不是数字。`),
  busy: cameraFailure(
    'DESKTOP_CAMERA_PTZ_BUSY',
    '上一次云台动作还没结束（正在等它停稳），这次没有执行。等它返回后再决定要不要继续转。',
    true,
  ),
  noDevice: cameraFailure(
    'DESKTOP_CAMERA_PTZ_NO_DEVICE',
    '这台机器上没找到摄像头（可能没插、被禁用，或驱动没装）。可以改用手机摄像头或 computer 看屏幕。',
  ),
  noMotors: (names: string[]) =>
    cameraFailure(
      'DESKTOP_CAMERA_PTZ_NO_PTZ',
      `找到了摄像头（${names.join('、')}），但它们都没有云台电机（没有 pan/tilt 控制）。\`desktop_camera_ptz\` 只能转有电机的机型（如 OBSBOT Tiny 2）；看画面仍然用 \`desktop_camera_look\`。`,
    ),
  noControl: (axis: Axis, supported: string[]) =>
    cameraFailure(
      'DESKTOP_CAMERA_PTZ_NO_CONTROL',
      `这台摄像头不支持 ${axis} 控制（支持的：${supported.join(' / ') || '无'}）。不要重复试同一个参数。`,
    ),
  outOfRange: (axis: Axis, { min, max }: AxisRange, value: number) =>
    cameraFailure(
      'DESKTOP_CAMERA_PTZ_OUT_OF_RANGE',
      `${axis} 只能到 ${min}..${max}（单位：${axis === 'zoom' ? '设备刻度' : '度'}），这次要的是 ${oneDecimal(value)}。请按设备的真实范围重给一个值。`,
    ),
}

export function transportFailure(what: string, error: unknown, retryable = true) {
  if (codeOf(error) === 'NO_DEVICE') return cameraFailure('DESKTOP_CAMERA_PTZ_NO_DEVICE', messageOf(error))
  if (codeOf(error) === 'NO_PTZ')
    return cameraFailure(
      'DESKTOP_CAMERA_PTZ_NO_PTZ',
      '这台摄像头没有云台控制（没有电机，或驱动没暴露 pan/tilt）。看画面仍然用 `desktop_camera_look`。',
    )
  return cameraFailure('DESKTOP_CAMERA_PTZ_FAILED', `${what}失败：${messageOf(error)}`, retryable)
}
