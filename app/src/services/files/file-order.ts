// Lets the changes of one file follow each other, so that none works on a text that another one is replacing.
import { createKeyedQueue } from '../../foundation/base/keyed-queue.ts'

/** The key names the machine as well as the path. Handler tables come and go, so the order is kept for the process. */
export const inFileOrder = createKeyedQueue()
