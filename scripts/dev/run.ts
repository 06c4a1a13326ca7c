import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createServer as createVite } from 'vite'
import { fillWithDemoData } from './demo-data.ts'

const root = fileURLToPath(new URL('../..', import.meta.url))
const data = mkdtempSync(join(tmpdir(), 'radarez-dev-'))
const port = await freePort()
const url = `http://127.0.0.1:${port}`

const service = spawn(process.execPath, ['--watch', '--watch-preserve-output', 'server/main.ts'], {
  cwd: root,
  env: { ...process.env, PORT: String(port), ZEVOZUDO_DATA: data, RADAREZ_AI_STUB: '1' },
  stdio: ['ignore', 'inherit', 'inherit'],
})
process.once('exit', () => {
  service.kill()
  rmSync(data, { recursive: true, force: true })
})
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, () => process.exit())

await untilHealthy()
await fillWithDemoData({ url, data, root })

// The configuration sends requests to the service at this port.
process.env.PORT = String(port)
const vite = await createVite({ root })
await vite.listen()
console.log(`\nThe interface: ${vite.resolvedUrls?.local[0]}`)
console.log(`Every control in every state: ${vite.resolvedUrls?.local[0]}dev.html`)
console.log('Both reload when you save a file. The data is thrown away at the end.\n')

async function freePort(): Promise<number> {
  const probe = createServer().listen(0, '127.0.0.1')
  await once(probe, 'listening')
  const address = probe.address() as AddressInfo
  probe.close()
  return address.port
}

async function untilHealthy(): Promise<void> {
  for (let attempt = 0; attempt < 100; attempt++) {
    const reply = await fetch(`${url}/api/health`).catch(() => null)
    if (reply?.ok) return
    await new Promise((resolve) => setTimeout(resolve, 100))
  }
  throw new Error('The service did not start.')
}
