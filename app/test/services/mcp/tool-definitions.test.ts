import { expect, test } from 'vitest'
import { mcpAgentTool, mcpCandidate, mcpToolDescription } from '../../../src/services/mcp/schema-slim.ts'
import {
  encodeMcpToolName,
  encodeMcpToolNames,
  isMcpServerToolName,
  mcpToolNamePrefix,
  simpleHash,
} from '../../../src/services/mcp/tool-name.ts'
import { isRemoteTransport, normalizeRemoteTransport } from '../../../src/services/mcp/vocabulary.ts'

test('server tools get names that the model interface takes', () => {
  expect(encodeMcpToolName('my.server', 'get data')).toBe('mcp_my_server__get_data')
  expect(encodeMcpToolName('x', '查询')).toBe('mcp_x____')
  expect(encodeMcpToolName('files', 'a'.repeat(53))).toHaveLength(64)
  const long = encodeMcpToolName('files', 'a'.repeat(54))
  expect(long).toMatch(/^mcp_files_[0-9a-z]{1,7}$/)
  expect(long.startsWith(mcpToolNamePrefix('files'))).toBe(false)
  expect(isMcpServerToolName(long)).toBe(true)
  const names = encodeMcpToolNames('x', ['查询', '删除', 'list', '查询'])
  expect([...names.values()]).toEqual([expect.stringMatching(/^mcp_x_\w+$/), expect.any(String), 'mcp_x__list'])
  expect(new Set(names.values()).size).toBe(3)
  expect([simpleHash('abc'), simpleHash('')]).toEqual(['7aigaz', 'ztntfp'])
  expect([mcpToolNamePrefix('i'.repeat(58)).length, mcpToolNamePrefix('i'.repeat(59)), mcpToolNamePrefix('')]).toEqual([
    64,
    '',
    '',
  ])
  for (const name of ['mcp_manage', 'mcp_tool_schema', 'MCP_x', '', undefined]) {
    expect(isMcpServerToolName(name)).toBe(false)
  }
})

test('the model sees a small schema, the same from the page and the main process', () => {
  const deep = { type: 'object', properties: { x: { type: 'string' } } }
  const item = {
    agentName: 'mcp_pg__query',
    serverId: 'pg',
    toolName: 'query',
    description: 'Run a\n read-only   query',
    inputSchema: {
      type: 'object',
      properties: {
        query: { type: 'string', description: 'the  \n text', default: 'x' },
        options: { type: 'object', properties: { limit: { type: 'integer' }, filter: deep }, required: ['limit'] },
        tags: { type: 'array', items: deep },
        kind: { enum: Array.from({ length: 17 }, (_, i) => i) },
      },
      required: ['query'],
    },
  }
  const folded = { type: 'object', description: '对象（嵌套字段见 mcp_tool_schema）' }
  const tool = mcpAgentTool(item)
  expect(tool?.function).toEqual({
    name: 'mcp_pg__query',
    description: '[MCP · pg] Run a read-only query',
    parameters: {
      type: 'object',
      properties: {
        query: { type: 'string', description: 'the text' },
        options: { type: 'object', properties: { limit: { type: 'integer' }, filter: folded }, required: ['limit'] },
        tags: { type: 'array', items: folded },
        kind: {},
      },
      required: ['query'],
    },
  })
  expect(mcpCandidate(item)).toMatchObject({ id: item.agentName, description: mcpToolDescription(item), source: 'mcp' })
  const list = (items: object) => ({ type: 'array', items })
  const grid = list(list(list({})))
  const flawed = {
    type: 'string',
    properties: { a: { type: 'int' }, b: { type: ['text', 'null'] }, c: { type: ['array', 'null'] }, d: grid },
    required: ['a', 'x'],
  }
  expect(mcpAgentTool({ ...item, inputSchema: flawed })?.function.parameters, 'no service refuses it').toEqual({
    type: 'object',
    properties: { a: {}, b: { type: ['null'] }, c: { type: ['array', 'null'], items: {} }, d: grid },
    required: ['a'],
  })
  expect(mcpAgentTool({ ...item, inputSchema: undefined })?.function.description).toContain(
    '（无列出参数时用 mcp_tool_schema）',
  )
  const rule = 'Remove a contact by its address. Before using this tool, you MUST double-check with the user.'
  const id = { type: 'string', description: rule.repeat(2) }
  const cut = mcpAgentTool({ ...item, description: rule, inputSchema: { properties: { id } } })!.function
  expect(cut.description, 'half a rule says that there is more').toBe(
    `${`[MCP · pg] ${rule}`.slice(0, 96)}…（全文见 mcp_tool_schema）`,
  )
  expect(cut.parameters!.properties).toEqual({ id: { ...id, description: `${id.description.slice(0, 120)}…` } })
})

test('a server is remote by its transport, else by its URL', () => {
  expect(isRemoteTransport('http', '')).toBe(true)
  expect(isRemoteTransport('SSE', 'http://x')).toBe(false)
  expect(isRemoteTransport(undefined, '  ')).toBe(false)
  expect(isRemoteTransport('', 'http://x')).toBe(true)
  expect(['SSE ', 'http', ''].map(normalizeRemoteTransport)).toEqual(['sse', 'streamable-http', 'streamable-http'])
})
