// What the browsers of many phones still lack of the language. The page's first import: the others may use it at once.

Promise.withResolvers ??= <T>() => {
  const settle = {} as Omit<PromiseWithResolvers<T>, 'promise'>
  const promise = new Promise<T>((resolve, reject) => Object.assign(settle, { resolve, reject }))
  return { promise, ...settle }
}

RegExp.escape ??= (text) => text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
