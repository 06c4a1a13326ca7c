import { createServer } from 'node:http'

const port = Number(process.env.PORT ?? 4318)
createServer((_request, response) => response.end('Radarez')).listen(port, '127.0.0.1')
