// What a running turn asks of the page: a tool that only the page can run, or the user's word for the sandbox.
import type { CapabilityRequestMessage } from '../../agent/main-tools/main-tool.ts'
import type {
  ApprovalDelivery,
  SandboxApprovalResult,
  SandboxQuestion,
  ToolDelegateRequest,
  ToolDelegateResult,
} from '../../agent/tool-calls/renderer-tool-delegate.ts'

import { push, request } from '../channel.ts'

export const DELEGATE_CHANNELS = {
  onAgentMainToolDelegate: push<ToolDelegateRequest>()('agent:main-tool-delegate'),
  agentMainToolDelegateResult: request<ToolDelegateResult, { ok: boolean }>()('agent:main-tool-delegate-result'),
  onCapabilityRequest: push<CapabilityRequestMessage>()('agent:capability-request'),
  onSandboxApproval: push<SandboxQuestion>()('agent:sandbox-approval'),
  onSandboxApprovalWithdrawn: push<Pick<SandboxQuestion, 'requestId'>>()('agent:sandbox-approval-withdrawn'),
  sandboxApprovalResult: request<SandboxApprovalResult, ApprovalDelivery>()('agent:sandbox-approval-result'),
}
