// On which machine a session lives, and so in which library its attachments are kept.
import type { AttachmentScope } from '../services/files/attachments.ts'
import type { LocalGateway } from './local-gateway.ts'

export type AttachmentGateway = Pick<
  LocalGateway,
  'hydrateSessionWorkspaceContext' | 'getWorkspaceTarget' | 'getSshManagerForTarget'
>

export async function resolveAttachmentScope(
  gateway: AttachmentGateway,
  sessionId: string | null | undefined,
): Promise<Required<Pick<AttachmentScope, 'target' | 'ssh'>>> {
  await gateway.hydrateSessionWorkspaceContext(sessionId) // after a restart only the session's row knows its workspace
  const target = gateway.getWorkspaceTarget(sessionId)
  const ssh = gateway.getSshManagerForTarget(target)
  // Without a home each file fails by itself, which is better than a guessed path.
  if (ssh && !ssh.getHomeDir()) await ssh.primeHomeDir?.().catch(() => {})
  return { target, ssh }
}
