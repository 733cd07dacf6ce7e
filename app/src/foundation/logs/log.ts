// What a program's log offers to the services that it starts.

export type Log = Record<'error' | 'warn' | 'info' | 'debug', (line: string) => void>
