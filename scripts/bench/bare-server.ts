import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

// What the platform does by itself: the same bytes, nothing else.
const file = process.argv[2]
const body = file ? readFileSync(file) : Buffer.from('{}')
const headers = { 'Content-Type': 'application/json; charset=utf-8', 'Content-Length': body.length }
const server = createServer((_request, response) => response.writeHead(200, headers).end(body))
server.listen(0, '127.0.0.1', () => {
  console.log(`ready at http://127.0.0.1:${(server.address() as AddressInfo).port}`)
})
