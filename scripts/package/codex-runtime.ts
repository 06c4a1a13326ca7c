import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { CODEX_VERSION, downloadRuntime } from '../../server/ai/chatgpt/runtime-download.ts'

/** The folder with the Codex program that belongs to this version of Radarez. */
export async function fetchCodexRuntime(arch: string, cache = 'dist/codex'): Promise<string> {
  const system = `darwin-${arch}`
  const folder = join(cache, system, CODEX_VERSION)
  if (!existsSync(folder)) await downloadRuntime({ folder, system, env: process.env })
  return folder
}
