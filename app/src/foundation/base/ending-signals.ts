// Which signals end this program, and what its launcher has noted for it in the environment.

let outlivesTerminal = false

/** Called once, at the start: the notes are this program's, not those of the commands that the agent runs. */
export function takeLauncherNotes() {
  // The runtime forgets which signals it was to ignore, so the launcher tells when it was started with `nohup`.
  outlivesTerminal = Boolean(process.env['ZOLVAR_NOHUP'])
  if (outlivesTerminal) process.on('SIGHUP', () => {})
  for (const name of ['NODE_COMPILE_CACHE', 'ZOLVAR_NOHUP']) delete process.env[name]
}

export const endingSignals = (): NodeJS.Signals[] => [
  'SIGINT',
  'SIGTERM',
  ...(outlivesTerminal ? [] : ['SIGHUP' as const]),
]

/**
 * Calls back once; a second signal ends the process as usual. Not so the end of the terminal, of which the system and the
 * shell each tell. Returns how to stop listening.
 */
export function onEndingSignal(end: (signal: NodeJS.Signals) => void) {
  const signals = endingSignals()
  const ignore = () => {}
  for (const signal of signals) process.once(signal, end)
  process.on('SIGHUP', ignore)
  return () => {
    for (const signal of signals) process.off(signal, end)
    process.off('SIGHUP', ignore)
  }
}
