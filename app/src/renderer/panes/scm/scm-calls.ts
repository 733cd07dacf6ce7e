// The source control pane's calls. They go to the repository whose state the pane shows, whatever the view has moved to
// since: an action on a listed file must never reach another workspace's file of that name.
import type { GatewayMethod, GatewayParams, GatewayResult } from '../../../gateway/methods.ts'
import { gatewayCall, gwState } from '../../core/gateway.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { artifactRpcParams } from '../files/workspace-mapping.ts'

export type ScmMethod = Extract<GatewayMethod, `scm.${string}`>
export type ScmAnswer<M extends ScmMethod> = Extract<GatewayResult<M>, { ok: true }>
export type ScmRpc = <M extends ScmMethod>(method: M, params: GatewayParams<M>) => Promise<ScmAnswer<M>>

interface Refusal {
  ok: false
  error?: string
  failed?: { error: string }[]
}

/** For the workspace of the session that is viewed now. An answer that is not `ok` is thrown. */
export function createScmRpc(): ScmRpc {
  const scope = artifactRpcParams({})
  return async <M extends ScmMethod>(method: M, params: GatewayParams<M>) => {
    if (!gwState.authed) throw new Error(t('gateway_disconnected'))
    const answer = (await gatewayCall(method, { ...params, ...(await scope) })) as { ok: true } | Refusal
    if (!answer.ok) throw new Error(answer.failed?.[0]?.error || answer.error || t('scm_git_failed'))
    return answer as ScmAnswer<M>
  }
}

export const scmToast = (message: string, isError = false) =>
  showAgentToast(message, '', { variant: isError ? 'error' : 'success' })
