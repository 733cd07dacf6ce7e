// What the phone shows of a stored or a streaming answer: its text, without the program's bookkeeping.

import { unpackMessageMeta } from '../../../foundation/messages/message-meta.ts'
import { phoneReply } from '../language.ts'

const BOOKKEEPING = /<!--zolvar-meta:.*?-->|<zolvar-trace>.*?<\/zolvar-trace>/gs

export const cleanAssistantContent = (text: string) =>
  phoneReply(unpackMessageMeta(text).content.replace(BOOKKEEPING, '').trim())
