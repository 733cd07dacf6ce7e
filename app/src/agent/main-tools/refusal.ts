// What a tool answers when the same call would fail again.

export const refusal = (errorCode: string, error: string) => ({ ok: false, error, errorCode, retryable: false })
