// Stands in for the types of Node.js, which pages would otherwise get along with the types of the main process's packages.
export {}
