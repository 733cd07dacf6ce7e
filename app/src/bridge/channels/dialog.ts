// The system's dialogs for choosing files and folders. A cancelled one answers null or an empty list.
import { request } from '../channel.ts'

export const DIALOG_CHANNELS = {
  pickFolder: request<void, string | null>()('dialog:pick-folder'),
  pickPrivateKey: request<void, string | null>()('dialog:pick-private-key'),
  pickFiles: request<void, string[]>()('dialog:pick-files'),
}
