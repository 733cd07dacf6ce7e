// The present time for a file's name: it sorts by age, and every file system takes it.

export const fileStamp = () => new Date().toISOString().replace(/[:.]/g, '-')
