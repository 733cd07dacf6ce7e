// Where the index of a workspace on an SSH host lies: inside the project.
import { posix } from 'node:path'

export const workspaceIndexDbPath = (root: string) => posix.join(root, '.zolvar', 'index.sqlite')
