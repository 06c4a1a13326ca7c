import { cpSync, globSync, readFileSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { brotliCompressSync, constants, gzipSync } from 'node:zlib'
import { compiledAhead } from './start-chunk.ts'

const built = fileURLToPath(new URL('../dist/app', import.meta.url))
const quickly = { params: { [constants.BROTLI_PARAM_QUALITY]: 5 } }

/**
 * Copies the built interface for the tests, without the wish that browsers compile all of it ahead. That spares people
 * time. The tests open hundreds of new windows for a few presses each, and it took half a second of computing from each.
 */
function writeTestInterface(folder: string): void {
  cpSync(built, folder, { recursive: true })
  for (const name of globSync('assets/*.js', { cwd: folder })) {
    const path = `${folder}/${name}`
    const code = readFileSync(path, 'utf8').replace(compiledAhead, '')
    writeFileSync(path, code)
    writeFileSync(`${path}.br`, brotliCompressSync(code, quickly))
    writeFileSync(`${path}.gz`, gzipSync(code))
  }
}

writeTestInterface(process.argv[2] ?? '')
