// Loaded into a started service: its computer is at home, in a private network that a test machine may not have.
// Browsers reach that address when they are told to look for it on this machine (`HOME_ADDRESS`).
import http from 'node:http'
import { syncBuiltinESMExports } from 'node:module'
import type { AddressInfo, Socket } from 'node:net'
import os from 'node:os'
import { HOME_ADDRESS } from './phone-door.ts'

const createServer = http.createServer as (...given: unknown[]) => http.Server
const isUsualPort = (port: unknown) => Number(port) >= 4319 && Number(port) <= 4328

Object.assign(os, {
  networkInterfaces: () => ({ home: [{ address: HOME_ADDRESS, family: 'IPv4', internal: false }] }),
})
Object.assign(http, {
  createServer(...given: unknown[]) {
    const server = createServer(...given)
    const listen = server.listen.bind(server) as (...given: unknown[]) => http.Server
    // Several services run at once, and each has a door of its own.
    const listenApart = (port: unknown, ...more: unknown[]) => listen(isUsualPort(port) ? 0 : port, ...more)
    Object.assign(server, { listen: listenApart })
    server.on('connection', (socket: Socket) => {
      // Only the phones' door is open to the whole network.
      const { address } = server.address() as AddressInfo
      if (address === '0.0.0.0') Object.defineProperty(socket, 'remoteAddress', { value: HOME_ADDRESS })
    })
    return server
  },
})
syncBuiltinESMExports()
