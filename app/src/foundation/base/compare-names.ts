// The order of names in a list that people read: Chinese by sound, and letter case only breaks ties.

let collator: Intl.Collator | undefined // the first one of a process takes 10 ms to make

export const compareNames = (a: string, b: string) => (collator ??= new Intl.Collator('zh-CN')).compare(a, b)
