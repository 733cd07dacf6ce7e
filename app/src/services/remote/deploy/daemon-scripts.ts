// The shell scripts that start and stop the daemon on a host. There is no file with its number: it is found by the socket
// on its command line.
import { posix } from 'node:path'
import { escapeRegex } from '../../../foundation/workspace/path-patterns.ts'
import { shellQuoteSingle as quote } from '../../../foundation/workspace/remote-path.ts'
import { requiredFileCheckLines } from '../pack/pack-checks.ts'
import { REMOTE_PACK_ENTRY_REL, REMOTE_PACK_HOST_REL } from '../pack/pack-layout.ts'
import { AGENT_ALREADY_RUNNING_EXIT } from '../protocol.ts'
import { type AgentPaths, REMOTE_UNIT_NAME } from './agent-host.ts'

/** The runtime is always named by its path: the host has none, and no login files are read. */
export interface DaemonLaunch extends AgentPaths {
  runtime: string
}

const daemonCommandLine = ({ runtime, current, socket }: DaemonLaunch) => [
  runtime,
  `${current}/${REMOTE_PACK_ENTRY_REL}`,
  '--socket',
  socket,
]

/** Stripping the types anew would take longer than the rest of a start. */
const withCompileCache = ({ compileCache }: AgentPaths) => `NODE_COMPILE_CACHE=${quote(compileCache)}`

function folderLines({ socket, log }: AgentPaths) {
  const runDir = quote(posix.dirname(socket))
  return [`mkdir -p ${runDir} ${quote(posix.dirname(log))}`, `chmod 700 ${runDir}`]
}

export const buildPackCheckScript = ({ current }: AgentPaths, required: string[]) => [
  `DIR=${quote(current)}`,
  'if [ ! -d "$DIR" ] && [ ! -L "$DIR" ]; then echo DIR_MISSING; exit 1; fi',
  ...requiredFileCheckLines(required),
  'if [ -n "$MISSING" ]; then ls -la "$DIR/" | head -n 40; exit 1; fi',
  'echo PACK_OK',
]

export function buildSmokeScript(launch: DaemonLaunch) {
  const program = `await import("./${REMOTE_PACK_HOST_REL}"); console.log("SMOKE_OK")`
  return [
    `cd ${quote(launch.current)} || exit 1`,
    `${withCompileCache(launch)} ${quote(launch.runtime)} --input-type=module -e ${quote(program)} < /dev/null`,
  ]
}

export const SYSTEMD_PROBE_SCRIPT =
  'command -v systemctl >/dev/null && timeout 8 systemctl --user is-system-running >/dev/null 2>&1 && echo SYSTEMD_OK || echo SYSTEMD_NO'

const buildAgentUnitFile = (launch: DaemonLaunch) => [
  '[Unit]',
  'Description=zolvar remote agent',
  'After=network.target',
  '',
  '[Service]',
  // A machine that reads the file from a shared home may be unable to run the agent, and would try without end.
  `ExecCondition=${launch.runtime} -v`,
  `ExecStart=${daemonCommandLine({ ...launch, socket: launch.socketInUnit }).join(' ')}`,
  'Restart=on-failure',
  `RestartPreventExitStatus=${AGENT_ALREADY_RUNNING_EXIT}`,
  'RestartSec=2',
  `StandardOutput=append:${launch.log}`,
  `StandardError=append:${launch.log}`,
  '',
  '[Install]',
  'WantedBy=default.target',
]

export const buildSystemdStartScript = (launch: DaemonLaunch) => [
  'set -e',
  ...folderLines(launch),
  `mkdir -p ${quote(posix.dirname(launch.unit))}`,
  `cat > ${quote(launch.unit)} <<'ZOLVAR_UNIT_EOF'`,
  ...buildAgentUnitFile(launch),
  'ZOLVAR_UNIT_EOF',
  'loginctl enable-linger "$(id -un)" >/dev/null 2>&1 < /dev/null && echo LINGER_ON || echo LINGER_DENIED',
  'systemctl --user daemon-reload',
  `systemctl --user enable --now ${REMOTE_UNIT_NAME}`,
  'echo STARTED',
]

export function buildDetachedStartScript(launch: DaemonLaunch, workspaceRoot: string) {
  const command = [...daemonCommandLine(launch), '--workspace', workspaceRoot].map(quote).join(' ')
  return [
    `cd ${quote(launch.current)} || exit 1`,
    ...folderLines(launch),
    `${withCompileCache(launch)} setsid ${command} >> ${quote(launch.log)} 2>&1 < /dev/null &`,
    'echo STARTED',
  ]
}

/**
 * Defines `daemons`, which prints their numbers, also of one that was started under another name of the machine. A script
 * like this one, on its way to being run, names the socket on its command line too, but after a quotation mark: that of
 * another desktop must not be taken for a daemon.
 */
export function findDaemonsLines(socket: string) {
  const folder = `${posix.dirname(socket)}/`
  return [
    'daemons() {',
    `  if command -v pgrep >/dev/null; then pgrep -f -- ${quote(`^[^"]*--socket ${escapeRegex(folder)}`)}`,
    `  else ps -eo pid=,args= | while read -r pid args; do [[ \${args%%\\"*} == *${quote(`--socket ${folder}`)}* ]] && echo $pid; done; fi`,
    '}',
  ]
}

/** Only those that were there at first are killed: another desktop may have started a new one meanwhile. */
export const buildKillScript = (socket: string) => [
  ...findDaemonsLines(socket),
  'PIDS=$(daemons)',
  'left() { for pid in $(daemons); do for old in $PIDS; do [ $pid = $old ] && echo $pid; done; done; }',
  'if [ -n "$PIDS" ]; then',
  '  kill -TERM $PIDS',
  '  for _ in {1..40}; do [ -n "$(left)" ] || break; sleep 0.05; done',
  '  for pid in $(left); do kill -KILL $pid; done',
  'fi',
  `[ -n "$(daemons)" ] || rm -f ${quote(socket)}`,
]

/** A core whose parent lives belongs to a running daemon. */
export const buildStaleCoreCleanupScript = (dbPath: string) => [
  `DB=${quote(dbPath)}`,
  '[ -f "$DB" ] && [ -d /proc ] || exit 0',
  'if command -v fuser >/dev/null; then HOLDERS=$(fuser "$DB" 2>/dev/null); else HOLDERS=$(lsof -t "$DB" 2>/dev/null); fi',
  'for pid in $HOLDERS; do',
  `  [[ $(tr '\\0' ' ' < /proc/$pid/cmdline) == *zolvar-core* ]] || continue`,
  `  set -- $(sed 's/.*) //' /proc/$pid/stat)`,
  '  [ "$2" = 1 ] && kill -TERM $pid && sleep 0.3',
  'done',
]
