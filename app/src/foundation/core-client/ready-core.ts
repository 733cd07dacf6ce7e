// What needs the core fails in one way while there is none.
import { codedError } from '../base/coded-error.ts'
import type { CoreBridge } from './core-bridge.ts'

export function requireReady<Core extends Pick<CoreBridge, 'isReady'>>(core: Core | null | undefined): Core {
  if (!core?.isReady()) throw codedError('RUST_CORE_UNAVAILABLE', 'zolvar-core 未就绪')
  return core
}
