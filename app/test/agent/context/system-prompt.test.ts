/*
 * Pins the text that the system prompt builders produce: the order of the chunks, the length
 * limits, the local clock and the description of the workspace. assembleSystemPrompt returns a
 * stable part, a part for the turn, and content, which joins the two with a blank line; the chunk
 * formatters are also called directly. The tests share no state, except that the time test stubs
 * TZ and has to restore it.
 */
import { expect, test, vi } from 'vitest'
import {
  assembleSystemPrompt,
  buildCoreAgentRules,
  capUserSystemText,
  formatAgentHomeChunk,
  formatSystemTimeChunk,
  formatWorkspaceChunk,
} from '../../../src/agent/context/system-prompt.ts'

test('the chunks stand in their order, empty ones leave no gap', () => {
  const bare = assembleSystemPrompt()
  expect(bare.stable).toBe(`${buildCoreAgentRules()}\n\n${formatAgentHomeChunk()}`)
  expect(bare.turnRide).toMatch(/^【系统时间】[^\n]+$/)
  expect(bare.content).toBe(`${bare.stable}\n\n${bare.turnRide}`)

  const { stable, turnRide } = assembleSystemPrompt({
    languagePrompt: ' 用中文回答 ',
    userSystem: 'be brief',
    stableDataChunks: ['  ', 'mcp'],
    agentHome: { zolvarSkills: '/h/skills' },
    workspaceInfo: { kind: 'local', workspacePath: '/w' },
    permissions: { hostControl: true, fsRead: true },
    turnDataChunks: ['', 'one\n\ntwo', 'three'],
  })
  const marks = [
    '用中文回答\n\nbe brief\n\n【工作准则】',
    '\n\nmcp\n\n【技能/计划】',
    '技能根目录：/h/skills\n\n【当前工作空间】\n/w\n',
    '\n\n【本轮能力事实】',
  ]
  // indexOf gives -1 for a missing mark, and a leading -1 would still pass as sorted, so absence
  // is ruled out before the order is compared.
  const places = marks.map((mark) => stable.indexOf(mark))
  expect(places).not.toContain(-1)
  expect(places).toEqual(places.toSorted((a, b) => a - b))
  expect(turnRide).toMatch(/）\n\none\n\ntwo\n\nthree$/)
})

test('long texts are cut at their limits, never inside a character', () => {
  expect(capUserSystemText('a'.repeat(8000))).toHaveLength(8000)
  expect(capUserSystemText('a'.repeat(8001))).toBe(`${'a'.repeat(8000)}\n…（用户系统提示已截断）`)
  const limits = { userSystemMaxChars: 5, systemStableMaxChars: 8 }
  // The text has 6 UTF-16 units, as each emoji takes two. The limit of 5 splits the second emoji,
  // and its lone half becomes U+FFFD. Those 5 units and the first 3 of the user notice fill the
  // stable limit of 8; the stable notice then comes on top of it.
  const { stable, content } = assembleSystemPrompt({ userSystem: 'a😀b😀', limits })
  expect(stable).toBe('a😀b\ufffd\n…（\n…（稳定系统提示已截断）')
  expect(content.startsWith(stable)).toBe(true)
})

test('the time is that of this machine', () => {
  for (const [zone, text] of [
    ['Asia/Shanghai', '2026年12月22日星期二 01:30（Asia/Shanghai，ISO 2026-12-22）'],
    ['America/New_York', '2026年12月21日星期一 12:30（America/New_York，ISO 2026-12-21）'],
  ] as const) {
    // One instant falls on two dates: 17:30 UTC is 01:30 of the next day in Shanghai and 12:30 of
    // the same day in New York.
    vi.stubEnv('TZ', zone)
    expect(formatSystemTimeChunk(new Date('2026-12-21T17:30:00Z'))).toBe(`【系统时间】${text}`)
  }
  vi.unstubAllEnvs()
  const today = formatSystemTimeChunk()
  // A clock far in the past and an invalid date both fall back to the present. Sixteen characters
  // cover the heading and the date but end before the time of day, so a passing minute changes
  // nothing.
  for (const noDate of ['2020-01-01T00:00:00Z', new Date('x')])
    expect(formatSystemTimeChunk(noDate).slice(0, 16)).toBe(today.slice(0, 16))
})

test('the workspace chunk says where the session works', () => {
  const agentHome = { zolvarWorkspace: 'c:/users/a/.zolvar/workspace' }
  const local = (workspacePath: string) => formatWorkspaceChunk({ kind: 'local', workspacePath }, agentHome)
  // This is the default folder in other letter case, with backslashes and a trailing one, so it
  // must not be listed a second time.
  expect(local('C:\\Users\\A\\.zolvar\\workspace\\')).not.toContain('默认工作目录')
  expect(local('D:\\x')).toContain('\n默认工作目录（始终可读写）：c:/users/a/.zolvar/workspace\n')
  expect(formatWorkspaceChunk(null, agentHome)).toBe(
    '【默认工作目录】\nc:/users/a/.zolvar/workspace\n相对路径默认以此目录为根。',
  )
  expect(formatWorkspaceChunk()).toBe('')
  const onLinux = (workspacePath: string) =>
    formatWorkspaceChunk({ kind: 'local', workspacePath }, { zolvarWorkspace: '/home/a/.zolvar/workspace' })
  for (const path of ['', '/home/a/.zolvar/workspace']) expect(onLinux(path)).toContain('网页服务')
  expect(onLinux('/home/a/site')).not.toContain('网页服务')
  const remote = {
    kind: 'ssh',
    workspacePath: 'ssh://a@b/srv/.zolvar/worktrees/1/main',
    displayPath: 'a@b:/srv',
  } as const
  const chunk = formatWorkspaceChunk({ ...remote, sshConnected: true }, agentHome)
  expect(chunk).toMatch(/^【当前工作空间 · SSH】\na@b:\/srv\nSSH 已连接\n远程可读写范围：/)
  expect(chunk, 'a mail server saves an attachment on this machine').toContain('MCP 服务默认仍作用于本机')
  expect(chunk).not.toContain('默认工作目录')
  // The path lies under .zolvar/worktrees, so the project is what stands before that, /srv, and
  // the memory file belongs there and not in the copy.
  expect(chunk).toContain('\n会话在项目 /srv 的独立副本里工作')
  expect(chunk, 'what it is to remember, every conversation is to know').toContain('写进 /srv/.zolvar/memory.md')
  expect(formatWorkspaceChunk({ ...remote, workspacePath: 'ssh://a@b/srv' })).not.toContain('副本')
  expect(formatWorkspaceChunk(remote)).toContain('\nSSH 未连接（请先重连）\n')
})
