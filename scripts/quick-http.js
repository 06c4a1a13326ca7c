/** Node's own `import` of it would read all that `fetch` needs, too: a fifth of the service's start. */
export const { createServer, request } = process.getBuiltinModule('node:http')
