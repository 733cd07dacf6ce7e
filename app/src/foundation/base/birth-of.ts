// Tells a socket's file from one that has taken its place, so that of several programs that find it abandoned only the
// first removes it.
import { lstatSync } from 'node:fs'

export const birthOf = (path: string) => lstatSync(path, { bigint: true, throwIfNoEntry: false })?.ctimeNs
