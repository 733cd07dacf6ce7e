// The embedding model that may lie on this machine. It stands apart because the core needs it and none of the settings.

export const LOCAL_MODEL_NAME = 'bge-base-zh-v1.5'
export const LOCAL_DIMENSIONS = 768
