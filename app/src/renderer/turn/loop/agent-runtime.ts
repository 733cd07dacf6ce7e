// The one check that every way into a turn makes: the page has no loop of its own, so without the core there is no agent.

import { codedError } from '../../../foundation/base/coded-error.ts'
import { gwState } from '../../core/gateway.ts'

export const AGENT_RUNTIME_UNAVAILABLE =
  'Agent 不可用：zolvar-core 未就绪（请重启程序；若设置了 ZOLVAR_CORE=0，请先取消）。'

export const isZolvarCoreReady = () => gwState.rustCore?.enabled === true

export function requireAgentRuntime() {
  if (!isZolvarCoreReady()) throw codedError('CORE_UNAVAILABLE', AGENT_RUNTIME_UNAVAILABLE, { userSafe: true })
}
