// Schemas of the tools that look at the real world: the phone's camera, this computer's camera and its pan-tilt head.
import { number, string, tool } from './params.ts'

export const CAMERA_TOOL = tool(
  'camera_look',
  { offered: 'camera', changes: 'nothing', permission: 'camera' },
  [
    '用用户的手机摄像头拍一张现实世界的照片，照片作为视觉输入附到下一次模型请求，之后你就能直接看到。',
    '只有它能看到现实世界：屏幕上的东西用 computer 或浏览器截图看；桌上的物品、用户本人、房间和现场用它看。',
    'focus 选镜头：face = 前置，看用户（表情、在不在、手里拿着什么）；desk 和 scene = 后置，看桌面和周围（默认）。',
    '一次调用只拍一张，不常开，也没有视频流；每次拍照手机上都会有明显提示，所以真正需要看的时候才调用。',
    '以返回结果为准：ok=false 就是没拍到，不要编造看到了什么。CAMERA_NO_DEVICE = 手机没连上（请用户把手机连到电脑）；CAMERA_NO_BRIDGE = 手机连着，但它打开的页面用不了摄像头（请用户照手机上的提示打开加密页面，再拍一次）；CAMERA_DENIED = 用户在手机上拒绝了摄像头权限（重试没用，请用户到手机浏览器的网站设置里允许）；CAMERA_TIMEOUT = 手机在，但没拍成（可以重试一次，连续两次失败就改用文字问用户）。',
    '照片是刚才那一刻的画面：不要把以前的照片当成现在，想再看就重新拍。',
  ].join('\n'),
  { focus: string('face = 前置看人 | desk = 后置看桌面/手上的东西（默认）| scene = 后置看周围环境') },
)

export const DESKTOP_CAMERA_TOOL = tool(
  'desktop_camera_look',
  { offered: 'desktopCamera', changes: 'nothing', permission: 'desktopCamera' },
  [
    '从接在这台电脑上的摄像头（如 OBSBOT Tiny 2 或其它 USB 摄像头）抓一帧现实画面，作为视觉输入附到下一次模型请求。',
    '和 camera_look 的区别：那个是手机（要用户连上，可以指向别处）；这个是电脑上固定的摄像头（不需要手机）。',
    '适合看用户的桌面、用户现在的状态、某件实物长什么样；屏幕上的东西仍用 computer 或浏览器截图看。',
    '一次调用只抓一帧，不常开，没有视频流。以返回结果为准：ok=false 就是没拍到，不要编造。DESKTOP_CAMERA_NO_DEVICE = 没找到摄像头（请用户检查是否插好、是否被禁用）；DESKTOP_CAMERA_NO_FFMPEG = 本机没有 ffmpeg（请用户安装，或改用 camera_look / computer）；DESKTOP_CAMERA_BUSY / TIMEOUT = 摄像头被别的程序占用（可以重试一次，不要连发）。',
    '画面是刚才那一刻的：不要把以前的画面当成现在。',
  ].join('\n'),
  {},
)

export const DESKTOP_CAMERA_PTZ_TOOL = tool(
  'desktop_camera_ptz',
  { offered: 'desktopCamera', changes: 'computer', permission: 'desktopCamera' },
  [
    '转动接在这台电脑上的云台摄像头（如 OBSBOT Tiny 2），或读取它当前的朝向。',
    '和 desktop_camera_look 的分工：那个负责拍，这个只改朝向。想看那边，就先调用它再调用 desktop_camera_look；只转不拍，你什么也看不到。',
    'action：status 只读当前水平角和俯仰角（不动）；move 转到绝对角度；step 相对当前朝向转一点；center 回中（水平 0°、俯仰 0°）。',
    '角度单位是度，范围以设备为准：第一次用先调 status 拿 ranges（Tiny 2 实测水平 ±130°、俯仰 ±90°、变焦 0–100）。超出范围会返回 DESKTOP_CAMERA_PTZ_OUT_OF_RANGE 和真实范围，不要硬试。',
    '结果里有 before 和 after（都是实测读数）、settled（结束时是否已停稳）、reached（是否到达目标）；朝向只看 after，不要看你发出去的目标值。',
    '一次只做一个动作，不要连发：等结果回来再决定下一步。',
    '错误码：DESKTOP_CAMERA_PTZ_NO_PTZ = 这个摄像头没有云台（普通 USB 摄像头都这样）；DESKTOP_CAMERA_PTZ_UNSUPPORTED = 当前平台还不支持；DESKTOP_CAMERA_PTZ_BUSY / FAILED = 设备忙或驱动报错（可以重试一次，不要反复试）。',
  ].join('\n'),
  {
    action: string('status = 只读朝向 | move = 转到绝对角度 | step = 相对转一点 | center = 回中', {
      enum: ['status', 'move', 'step', 'center'],
    }),
    pan: number('水平角（度，正=向右）。action=move 时用。'),
    tilt: number('俯仰角（度，负=向下）。action=move 时用。'),
    zoom: number('变焦（设备刻度，Tiny 2 是 0–100）。action=move 时用。'),
    pan_delta: number('水平相对转多少度（正=向右）。action=step 时用。'),
    tilt_delta: number('俯仰相对转多少度（负=向下）。action=step 时用。'),
  },
  { required: ['action'] },
)
