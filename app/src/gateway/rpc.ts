// The gateway's handler table: what every namespace of methods is built from, and how the namespaces are joined.

import { createUndoCapture } from '../services/undo/undo-capture.ts'
import { createAllowedFileRead } from './allowed-file-read.ts'
import type { CallDeps } from './call-deps.ts'
import { createCallScope } from './call-scope.ts'
import { createCoreCalls } from './core-calls.ts'
import type { RpcHandlerContext } from './handler-context.ts'
import type { RpcHandlerDeps } from './handler-deps.ts'
import { createAgentHandlers } from './handlers/agent.ts'
import { createArtifactHandlers } from './handlers/artifact.ts'
import { createBrowserHandlers } from './handlers/browser/browser.ts'
import { createCodebaseHandlers } from './handlers/codebase.ts'
import { createComputerHandlers } from './handlers/computer.ts'
import { createDiagnosticsHandlers } from './handlers/diagnostics.ts'
import { createFsHandlers } from './handlers/fs.ts'
import { createGraphHandlers } from './handlers/graph.ts'
import { createHostHandlers } from './handlers/host.ts'
import { createIndexRemoteHandlers } from './handlers/index-remote.ts'
import { createLspQueryHandlers } from './handlers/lsp-query.ts'
import { createLspWorkspaceHandlers } from './handlers/lsp-workspace.ts'
import { createMemoryHandlers } from './handlers/memory.ts'
import { createModelHandlers } from './handlers/model.ts'
import { createPermissionsHandlers } from './handlers/permissions.ts'
import { createScmHandlers } from './handlers/scm.ts'
import { createSearchHandlers } from './handlers/search.ts'
import { createSpeechHandlers } from './handlers/speech.ts'
import { createSymbolReadHandlers } from './handlers/symbol-read.ts'
import { createUndoHandlers } from './handlers/undo.ts'
import { createWebHandlers } from './handlers/web.ts'
import { createWorkspaceHandlers } from './handlers/workspace.ts'
import { createIndexAccess } from './index/index-access.ts'
import { createCallWriteCheck, createSessionSandbox } from './sandbox/call-write-check.ts'
import { createPermissionGates } from './sandbox/permission-gates.ts'

/** A call sees a scope only if it was entered through the runner that comes with the handlers. */
export function createRpcHandlers(context: RpcHandlerContext) {
  // Sandbox, write check and handlers must share this one scope: they ask it which session and
  // workspace the current call belongs to, and the runner returned below comes from it too.
  const scope = createCallScope(context)
  // Inside a call that names a session, the wrapper drops the folders of other sessions from the
  // workspace and writable roots. Without a session it passes on what the gateway's sandbox
  // answers.
  const sandbox = createSessionSandbox(context.sandbox, context, scope)
  // The write check takes `sandbox` from its first argument, so it has to get this copy. With the
  // plain `context` it would judge a session's write against the folders of all sessions.
  const ctx = { ...context, sandbox }
  const shared = { ...scope, ...createCallWriteCheck(ctx, scope) }
  const deps: CallDeps = {
    ctx,
    sandbox,
    turnUndo: ctx.turnUndo,
    ...shared,
    ...createCoreCalls(ctx.getCore),
    ...createPermissionGates(ctx),
    readAllowedTextFile: createAllowedFileRead(shared),
    ...createUndoCapture({ ...shared, turnUndo: ctx.turnUndo }),
  }
  // Index access is built from the finished `deps`, hence last. The caller enters
  // `runWithCallContext` first and awaits `awaitHostOfCall` inside it, before the handler:
  // `invokeRpc` does so for names that match `USES_HOST`, such as those under `fs.`, but not for
  // `undo.open_turn`.
  return {
    handlers: createExtractedHandlers({ ...deps, ...createIndexAccess(deps) }),
    runWithCallContext: scope.runWithCallContext,
    awaitHostOfCall: scope.awaitHostOfCall,
    runAsCommandOfTurn: deps.runAsCommandOfTurn,
    expectCommand: deps.expectCommand,
  }
}

/** The union of all namespaces; a later one would win. It has no prototype: only methods can be found in it. */
export function createExtractedHandlers(deps: RpcHandlerDeps) {
  // Keys are full method names such as `memory.session_get`. The types in `methods.ts` are
  // inferred from this object, so a namespace spread in here becomes callable and typed at once.
  const handlers = {
    ...createPermissionsHandlers(deps),
    ...createFsHandlers(deps),
    ...createSearchHandlers(deps),
    ...createArtifactHandlers(deps),
    ...createWorkspaceHandlers(deps),
    ...createHostHandlers(deps),
    ...createMemoryHandlers(deps),
    ...createAgentHandlers(deps),
    ...createIndexRemoteHandlers(deps),
    ...createCodebaseHandlers(deps),
    ...createGraphHandlers(deps),
    ...createSymbolReadHandlers(deps),
    ...createScmHandlers(deps),
    ...createLspWorkspaceHandlers(deps),
    ...createLspQueryHandlers(deps),
    ...createDiagnosticsHandlers(deps),
    ...createUndoHandlers(deps),
    ...createBrowserHandlers(deps),
    ...createComputerHandlers(deps),
    ...createWebHandlers(deps),
    ...createModelHandlers(),
    ...createSpeechHandlers(),
  }
  // `invokeRpc` looks up names that may come from the socket. With the usual prototype, `toString`
  // would find an inherited function and run it; now the lookup gives undefined and the call fails
  // with `UNKNOWN_METHOD`. A spread copy of the table would have the usual prototype again.
  Object.setPrototypeOf(handlers, null)
  return handlers
}
