import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { CODEX_VERSION } from '../../server/ai/chatgpt/shipped-runtime.ts'

/** What the published packages of this very version contain. A new version needs new ones. */
const digests: Readonly<Record<string, string>> = {
  '0.162.1-darwin-arm64':
    'YVXpg57itBuQxjofay3KDF5UbnZF4Y1ZmNFzUCz0ZQiQN+DndxOjN5V87rnXvPaC4qCPO2El74DzewoBP8JyPQ==',
  '0.162.1-darwin-x64':
    '0/WHRhbUnM1wAjfyCO54Q8s4vQRxLVBbqW6XuQf7rZTEMTYPKRIQU9aPeRgjG653ZCSjtBrslWQ+G9urY9CksQ==',
}

/** The folder with the Codex program that belongs to this version of Radarez. */
export async function fetchCodexRuntime(arch: string, cache = 'dist/codex'): Promise<string> {
  const version = `${CODEX_VERSION}-darwin-${arch}`
  const digest = digests[version]
  if (!digest) throw new Error(`No digest is known of Codex ${version}.`)
  const folder = join(cache, version)
  if (existsSync(folder)) return folder
  const unpacked = join(cache, 'unpacked')
  rmSync(unpacked, { recursive: true, force: true })
  mkdirSync(unpacked, { recursive: true })
  const pack = ['pack', `@openai/codex@${version}`, '--silent', '--pack-destination', unpacked]
  const archive = join(unpacked, execFileSync('npm', pack, { encoding: 'utf8' }).trim())
  if (createHash('sha512').update(readFileSync(archive)).digest('base64') !== digest) {
    throw new Error(`Codex ${version} is not what was published.`)
  }
  execFileSync('tar', ['-xzf', archive, '-C', unpacked])
  renameSync(join(unpacked, 'package'), folder)
  rmSync(unpacked, { recursive: true })
  return folder
}
