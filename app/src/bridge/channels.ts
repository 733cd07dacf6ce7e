// The one table of channels between the window's page and the main process, and the bridge object that follows from it.

import { desktopOnly, type MethodsOf, type OffWeb, type OnWeb, type Pushes } from './channel.ts'
import { AGENT_CHANNELS } from './channels/agent.ts'
import { ALIVE_CHANNELS } from './channels/alive.ts'
import { APP_CHANNELS } from './channels/app.ts'
import { ATTACHMENT_CHANNELS } from './channels/attachments.ts'
import { BROWSER_CHANNELS } from './channels/browser.ts'
import { CHAT_CHANNEL_CHANNELS } from './channels/chat-channels.ts'
import { COMPACTION_CHANNELS } from './channels/compaction.ts'
import { DELEGATE_CHANNELS } from './channels/delegate.ts'
import { DIALOG_CHANNELS } from './channels/dialog.ts'
import { FREEZE_CHANNELS } from './channels/freeze.ts'
import { GATEWAY_CHANNELS } from './channels/gateway.ts'
import { KNOWLEDGE_CHANNELS } from './channels/knowledge.ts'
import { LLM_CHANNELS, type LlmMethods } from './channels/llm.ts'
import { MCP_CHANNELS } from './channels/mcp.ts'
import { MOBILE_CHANNELS } from './channels/mobile.ts'
import { PEER_CHANNELS } from './channels/peer.ts'
import { PET_CHANNELS } from './channels/pet.ts'
import { PLANNER_CHANNELS } from './channels/planner.ts'
import { PLAN_CHANNELS } from './channels/plans.ts'
import { RULES_CHANNELS } from './channels/rules.ts'
import { SETTINGS_CHANNELS } from './channels/settings.ts'
import { SKILL_CHANNELS } from './channels/skills.ts'
import { SSH_CHANNELS } from './channels/ssh.ts'
import { TERMINAL_CHANNELS } from './channels/terminal.ts'
import { UPDATE_CHANNELS } from './channels/updates.ts'
import { type ServerDirListing, WORKSPACE_CHANNELS } from './channels/workspace.ts'
import { WORKTREE_CHANNELS } from './channels/worktree.ts'

/** Each row says how a page in a browser reaches it, or that it does not. */
export const CHANNELS = {
  ...AGENT_CHANNELS,
  ...desktopOnly(ALIVE_CHANNELS),
  ...APP_CHANNELS,
  ...desktopOnly(ATTACHMENT_CHANNELS),
  ...desktopOnly(BROWSER_CHANNELS),
  ...desktopOnly(CHAT_CHANNEL_CHANNELS),
  ...desktopOnly(COMPACTION_CHANNELS),
  ...desktopOnly(DELEGATE_CHANNELS),
  ...desktopOnly(DIALOG_CHANNELS),
  ...FREEZE_CHANNELS,
  ...GATEWAY_CHANNELS,
  ...KNOWLEDGE_CHANNELS,
  ...desktopOnly(LLM_CHANNELS),
  ...desktopOnly(MCP_CHANNELS),
  ...desktopOnly(MOBILE_CHANNELS),
  ...desktopOnly(PET_CHANNELS),
  ...desktopOnly(PLANNER_CHANNELS),
  ...desktopOnly(PLAN_CHANNELS),
  ...desktopOnly(RULES_CHANNELS),
  ...PEER_CHANNELS,
  ...SETTINGS_CHANNELS,
  ...desktopOnly(SKILL_CHANNELS),
  ...desktopOnly(SSH_CHANNELS),
  ...desktopOnly(TERMINAL_CHANNELS),
  ...UPDATE_CHANNELS,
  ...WORKSPACE_CHANNELS,
  ...desktopOnly(WORKTREE_CHANNELS),
} satisfies Record<string, OnWeb | OffWeb>

export type PushedEvents = Pushes<typeof CHANNELS>

export type Bridge = MethodsOf<typeof CHANNELS> &
  LlmMethods & {
    /** The path of a file that was dropped or picked; empty or null when the host can't tell. */
    readonly getPathForFile: (file: object) => string | null
    /** Only in a browser, which has no dialog for the server's folders. */
    readonly browseServerDir?: (path: string) => Promise<ServerDirListing>
  }
