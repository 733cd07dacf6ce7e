// The files that office programs and readers of PDF open: what they say is packed, and looks like noise as text.

const DOCUMENT = /\.(?:doc[xm]?|xls[xmb]?|pp[ts][xm]?|od[tsp]|wps|et|dps|pdf)$/i

export const isDocument = (path: string) => DOCUMENT.test(path)
