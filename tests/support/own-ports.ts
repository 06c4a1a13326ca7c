import { Server } from 'node:net'

// Loaded into a started service. A platform's sign-in comes back to a fixed port, which another test may need at the
// same time: here each service has one of its own in its place.

const ports: Record<string, number> = JSON.parse(process.env.OWN_PORTS ?? '{}')
const { listen } = Server.prototype

Server.prototype.listen = function (this: Server, port: number, ...rest: unknown[]) {
  return listen.call(this, ports[port] ?? port, ...(rest as []))
} as typeof listen
