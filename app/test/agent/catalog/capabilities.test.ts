/*
 * Holds the block of text about capabilities to its exact lines, along with the sandbox state, the
 * switches and the request kinds. Permissions go in as they are, while a sandbox state first
 * passes through `projectSandboxState`, for which `project` fills in a mode. Because the expected
 * lines are whole sentences, a change of wording in the sources fails here as well.
 */
import { expect, test } from 'vitest'
import {
  enabledCapabilities,
  formatCapabilityBlock,
  projectSandboxState,
  resolveRequestKind,
} from '../../../src/agent/catalog/capabilities.ts'
import { DEFAULTS } from '../../../src/gateway/sandbox/host-permissions.ts'
import { SANDBOX_MODE_META } from '../../../src/gateway/sandbox/sandbox-policy.ts'

const project = (state: object) => projectSandboxState({ mode: 'workspace-write', ...state }, SANDBOX_MODE_META)

test('the prompt tells what is on, what is off and where writing is possible', () => {
  const sandbox = project({ workspaceRoots: ['/w'], grantedPaths: [], internalRoots: ['/a', '/b'] })
  expect(formatCapabilityBlock({ permissions: DEFAULTS, sandbox }).split('\n')).toEqual([
    '【本轮能力事实】',
    '沙箱：工作区内可写（默认）（工作区里随便改；写工作区之外、装到系统目录这类动作会先问你一次。）',
    '可写根：/w，另含应用内部目录（账本/日志/技能，任何档位都可写）',
    '已开：读文件、写文件、执行 Shell、浏览器自动化、联网抓取、电脑控制（截屏/键鼠）',
    '关着（这些能力现在用不了，需要用户去设置里打开）：手机摄像头、本机摄像头',
    '工具名与参数见 schema。Windows 的 host_exec 是 cmd，不是 PowerShell；`;` 在 cmd 里不是命令分隔符（只有 & && || 是），分号可以照写；临时设环境变量写成 set "K=V" & cmd。失败看 errorCode/suggestedFix；大输出看 outputFile。',
  ])
  expect(formatCapabilityBlock({ permissions: null, sandbox })).toBe('')
  // Without a projected sandbox the line shows the bare mode from the permissions.
  expect(formatCapabilityBlock({ permissions: { sandboxMode: 'read-only' } })).toContain('\n沙箱：read-only\n')
})

test('only the roots that count are listed', () => {
  const block = (state: object) => formatCapabilityBlock({ permissions: DEFAULTS, sandbox: project(state) })
  // Six roots: the first four are named, granted ones after the workspace's, and `/5` and `/6` are
  // only counted.
  const roots = { workspaceRoots: ['/1', '/2', '/3'], grantedPaths: ['/4', '/5', '/6'] }
  expect(block(roots)).toContain('\n可写根：/1、/2、/3、/4（另 2 处）\n')
  expect(block({ internalRoots: ['/a'] })).not.toContain('可写根')
  const remote = block({ ...roots, remoteGoverned: true })
  expect(remote).not.toContain('可写根')
  expect(remote).toContain('当前工作空间在远端主机')
  expect(projectSandboxState({ unavailable: true })).toBeNull()
})

test('switches decide, and a request finds its place in the settings', () => {
  expect(enabledCapabilities({ hostControl: false }).on).toEqual(['webFetch'])
  // `browser` is on without a switch of its own but goes off with `hostControl`; `webFetch` stays
  // on either way.
  expect(enabledCapabilities({ hostControl: true }).on).toEqual(['browser', 'webFetch'])
  expect(enabledCapabilities(null).on).toEqual([])
  expect(resolveRequestKind(' camera ')).toMatchObject({
    key: 'camera',
    guide: { page: 'perms', anchor: 'perm-camera' },
  })
  expect(resolveRequestKind('mcpCredential')?.guide.page).toBe('skills')
  // Case counts, though blanks around the word do not, and `constructor`, which plain objects
  // inherit, must not pass for a kind.
  for (const kind of ['Camera', 'constructor', null]) expect(resolveRequestKind(kind)).toBeNull()
})
