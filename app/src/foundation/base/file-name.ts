/** Any id as the name of a file: it may have come from outside. */
export const fileNameOf = (id: string) => id.replace(/[^\w-]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`)
