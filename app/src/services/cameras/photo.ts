// What holds for every camera's photo.
import { clampCount } from '../../foundation/base/clamp.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'

export const MAX_BASE64_CHARS = AGENT_LIMITS_DEFAULTS.visionMaxBase64Chars

export const photoEdge = (asked: unknown) => clampCount(asked, 320, 2048, 1280)

/** `error` speaks to the model. */
export const cameraFailure = (errorCode: string, error: string, retryable = false) =>
  ({ ok: false, errorCode, error, retryable }) as const
