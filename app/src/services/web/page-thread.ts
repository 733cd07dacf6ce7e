// The thread that reads one large page.
import { parentPort, workerData } from 'node:worker_threads'
import { pageTextOf } from './page-text.ts'

parentPort!.postMessage(pageTextOf(workerData))
