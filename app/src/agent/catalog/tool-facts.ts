// What the program knows of a tool besides its schema. Both stand in one record, in `tools/`; the model gets the schema alone.
import type { ToolDef } from '../../foundation/llm/tool-def.ts'

/** The parts of a window's tool list. Their order and their conditions are those of `renderer/turn/prepare/agent-tools.ts`. */
export type ToolSection =
  | 'links'
  | 'commands'
  | 'reading'
  | 'writing'
  | 'projectMap'
  | 'skills'
  | 'web'
  | 'browser'
  | 'browserAdvanced'
  | 'computer'
  | 'camera'
  | 'desktopCamera'
  | 'pet'
  | 'ssh'
  | 'worktrees'
  | 'peers'
  | 'codeSearch'
  | 'memory'
  | 'graph'
  | 'plans'
  | 'goals'
  | 'goalUpdate'
  | 'questions'
  | 'mcp'
  | 'sessions'
  | 'subagents'
  | 'fanOut'
  | 'self'

export type ToolPermission = 'hostControl' | 'fsWrite' | 'camera' | 'desktopCamera' | 'osControl'

export interface ToolFacts {
  /** Where a window's turn offers it. */
  offered?: ToolSection
  /**
   * What a call changes. On the `computer`: files, settings, plans, devices. Of the `agent`: only what agents work with,
   * such as a page of their browser or a goal. Such calls wait for each other; all others run side by side, also those that
   * change something `apart`, which no other call meets or must wait for.
   */
  changes: 'nothing' | 'computer' | 'agent' | 'apart'
  /** The argument that names the text file which a call writes. The traces of all versions hold it under this name. */
  writes?: 'filePath'
  /** It runs a shell command, which may change any file. */
  runsCommand?: true
  /** The switch that must be on before it runs. Most tools name none, since the gateway's methods check theirs. */
  permission?: ToolPermission
  /** One call may be a whole agent's run of many minutes. */
  isLong?: true
  /** Only the window's page can carry it out. */
  runsIn?: 'page'
  /** Turns without a window offer it too. */
  withoutWindow?: true
}

export interface Tool<Name extends string = string> extends ToolDef {
  function: ToolDef['function'] & { name: Name }
  /** Not enumerable, so that it stays behind when the schema is sent. */
  readonly facts: ToolFacts
}
