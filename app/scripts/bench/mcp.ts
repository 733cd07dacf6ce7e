// What MCP adds to a server's own time, and to the start of a turn.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/client'
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio'
import { bootMcp } from '../../src/entrances/mcp-boot.ts'
import { createSecretStorage } from '../../src/foundation/home/secret-storage.ts'
import { mcpCandidate } from '../../src/services/mcp/schema-slim.ts'
import { recallAgentTools } from '../../src/services/recall/tool-vector-index.ts'
import { REFERENCE_SERVER } from '../../test/fixtures/servers/mcp-programs.ts'
import type { BenchRow } from '../bench.ts'
import { onTopOfFloor, under } from '../bench-report.ts'
import { median, medianTime } from '../measure.ts'

/**
 * Both the runtime and the bare client start the server from this, so the same program answers on
 * either side of the comparison.
 */
const LAUNCH = { command: process.execPath, args: [REFERENCE_SERVER, 'stdio'] }
/**
 * Seven verbs and eleven things have no common factor, so a pair of them comes back only after 77
 * tools. Tool 6, for one, is 导出 with 订单.
 */
const VERBS = ['list', 'create', 'update', 'delete', 'search', '查询', '导出']
const THINGS = [
  'invoice',
  'customer',
  'ticket',
  'branch',
  'message',
  'calendar event',
  '订单',
  '库存',
  '员工',
  '合同',
  '报表',
]

/**
 * Built once when the module is loaded, so no row's time includes it. The remainder of 20 spreads
 * the thousand tools over 20 servers with 50 tools each.
 */
const CANDIDATES = Array.from({ length: 1000 }, (_, n) => {
  const [serverId, verb, thing] = [`server${n % 20}`, VERBS[n % VERBS.length], THINGS[n % THINGS.length]]
  const description = `${verb} a ${thing} of account ${n}. Takes filters and a page size, and answers the matching records with their fields. 返回匹配的记录及其全部字段。`
  return mcpCandidate({ agentName: `mcp_${serverId}__tool_${n}`, serverId, toolName: `tool_${n}`, description })
})

/**
 * The folder lives exactly as long as the promise of run, and is removed whether that succeeds or
 * fails. Whatever uses the folder must therefore be stopped before run settles.
 */
async function inDataDir<T>(run: (userData: string) => Promise<T>): Promise<T> {
  const userData = mkdtempSync(join(tmpdir(), 'zolvar-bench-'))
  return run(userData).finally(() => rmSync(userData, { recursive: true }))
}

const boot = (userData: string) =>
  bootMcp({ userData, log: console, secretStorage: createSecretStorage({}), getWorkspacePath: () => '' })

async function measureCall(userData: string) {
  const mcp = boot(userData)
  mcp.store.addMcpServer({ id: 'ref', name: 'Reference', ...LAUNCH })
  mcp.store.setMcpServerEnabled({ id: 'ref' })
  const bare = new Client({ name: 'bench', version: '0' })
  try {
    // Connecting and listing come before the timed calls, so the start of the server processes is
    // not counted as part of a call.
    await Promise.all([
      mcp.runtime.listAgentTools(),
      bare.connect(new StdioClientTransport({ ...LAUNCH, stderr: 'ignore' })),
    ])
    const [values, floors]: [number[], number[]] = [[], []]
    // Bare and managed calls take turns over nine rounds, so a machine that slows down midway
    // burdens both sides. The result is the median of nine medians, which one disturbed round
    // hardly moves.
    for (let turn = 0; turn < 9; turn++) {
      floors.push(await medianTime(200, () => bare.callTool({ name: 'echo', arguments: { message: 'hi' } })))
      values.push(await medianTime(200, () => mcp.runtime.callAgentTool('mcp_ref__echo', { message: 'hi' })))
    }
    return { value: median(values), floor: median(floors) }
  } finally {
    // Awaited here because inDataDir deletes the data folder as soon as this function settles.
    await Promise.all([mcp.stop(), bare.close()])
  }
}

const recall = (userData: string) =>
  recallAgentTools(userData, { candidates: CANDIDATES, query: '导出上个月的 invoice 报表' })

export const rows: BenchRow[] = [
  {
    name: 'a call of an MCP tool',
    unit: 'ms',
    floor: 'the bare client',
    goal: onTopOfFloor(1),
    measure: () => inDataDir(measureCall),
  },
  {
    name: 'the tools of a turn without any server',
    unit: 'ms',
    // boot is inside the timed function, so each run includes setting up a new runtime. The folder
    // is shared by the runs, and no server is ever added to it.
    measure: () =>
      inDataDir(async (userData) => ({
        value: await medianTime(50, () => boot(userData).runtime.listAgentTools({ catalogOnly: true, skipSlow: true })),
      })),
  },
  {
    name: 'recall among 1,000 tools by words',
    unit: 'ms',
    goal: under(20),
    // All runs share one folder, so what the first leaves there is found by the later ones, and
    // the median hides the cost of the first.
    measure: () => inDataDir(async (userData) => ({ value: await medianTime(30, () => recall(userData)) })),
  },
  {
    name: 'the same with an index to build first',
    unit: 'ms',
    // Here the nesting is the other way round: every run gets an empty folder, so nothing is left
    // over from the run before. Making and removing that folder is part of the time.
    measure: async () => ({ value: await medianTime(5, () => inDataDir(recall)) }),
  },
]
