// One spelling for the paths of every system.

export const withSlashes = (path: string) => path.replaceAll('\\', '/')
