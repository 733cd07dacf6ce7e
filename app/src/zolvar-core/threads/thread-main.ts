// Where every worker thread of the core begins, also one that is a process: it loads the module of its role and answers
// that module's operations.
import { constants, setPriority } from 'node:os'
import { parentPort, workerData } from 'node:worker_threads'
import { createLink, type Message, type Operations, type Port } from './link.ts'

const ROLES = {
  builder: async () => (await import('../index/build/builder.ts')).createBuilder,
  reader: async () => (await import('../index/build/reader.ts')).createReader,
  queries: async () => (await import('../index/query/queries.ts')).createQueries,
  localModel: async () => (await import('../local-model.ts')).createLocalModel,
}

export type Role = keyof typeof ROLES
export type OperationsOf<R extends Role> = ReturnType<Awaited<ReturnType<(typeof ROLES)[R]>>>

export interface ThreadData {
  role: Role
  lowPriority: boolean
}

const processPort: Port = {
  postMessage: (message: object) => void process.send!(message),
  on: (_, listener) => process.on('message', (message) => listener(message as Message)),
}
if (!parentPort) process.on('disconnect', () => process.exit())

const { role, lowPriority }: ThreadData = parentPort ? workerData : JSON.parse(process.argv[2]!)
if (lowPriority) setPriority(constants.priority.PRIORITY_BELOW_NORMAL)
const create = await ROLES[role]()
const own: Operations = create(createLink(parentPort ?? processPort, () => own).call as never)
