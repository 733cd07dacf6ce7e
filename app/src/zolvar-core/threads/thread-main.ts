// Where every worker thread of the core begins: it loads the module of its role and answers that module's operations.
import { constants, setPriority } from 'node:os'
import { parentPort, workerData } from 'node:worker_threads'
import { createLink, type Operations } from './link.ts'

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

const { role, lowPriority }: ThreadData = workerData
if (lowPriority) setPriority(constants.priority.PRIORITY_BELOW_NORMAL)
const create = await ROLES[role]()
const own: Operations = create(createLink(parentPort!, () => own).call as never)
