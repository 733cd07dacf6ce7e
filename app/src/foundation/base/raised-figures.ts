// The cents of a price and the numbers of footnotes, which would join the figure before them where text has no styles.
const SUPERSCRIPTS = '⁰¹²³⁴⁵⁶⁷⁸⁹'

export const raisedFigures = (text: string) => text.replace(/\d/g, (digit) => SUPERSCRIPTS[Number(digit)]!)
