// What the methods of the gateway share: the scope of the call, its roots and permissions, the core, and undo.

import type { TurnUndo } from '../services/undo/turn-undo.ts'
import type { UndoCapture } from '../services/undo/undo-capture.ts'
import type { AllowedFileRead } from './allowed-file-read.ts'
import type { CallScopeFunctions } from './call-scope.ts'
import type { CoreCalls } from './core-calls.ts'
import type { RpcHandlerContext } from './handler-context.ts'
import type { CallWriteCheck } from './sandbox/call-write-check.ts'
import type { GatewaySandbox } from './sandbox/gateway-roots.ts'
import type { PermissionGates } from './sandbox/permission-gates.ts'

/** Pure functions are not in here: they are imported from their own modules. */
export interface CallDeps extends UndoCapture, CallScopeFunctions, CallWriteCheck, CoreCalls, PermissionGates {
  ctx: RpcHandlerContext
  /** As the session of the call may use it. */
  sandbox: GatewaySandbox
  turnUndo: TurnUndo
  readAllowedTextFile: AllowedFileRead
}
