import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { backendEnvironment, scriptRuntime } from './service-environment.ts'

const folder = mkdtempSync(join(tmpdir(), 'radarez-tools-'))
afterAll(() => rmSync(folder, { recursive: true }))

function aFile(path: string): string {
  const file = join(folder, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, '')
  return file
}

test('the service gets no keys from its surroundings, and hands its own to no stranger', () => {
  const shipped = aFile('StickerCutout')
  const environment = backendEnvironment({
    inherited: {
      HOME: '/home/loma',
      OPENAI_API_KEY: 'secret',
      NODE_OPTIONS: '--require=/tmp/other.js',
      DIVIDARO_KEYCHAIN_HELPER: '/tmp/thief',
      DIVIDARO_FFMPEG: '/opt/ffmpeg',
    },
    toolsDir: folder,
    scripts: { StickerCutout: '/scripts/cutout.ts', OnDeviceIntel: '/scripts/intel.ts' },
    keychainHelper: '/tools/keychain',
    port: 1,
    secondaryPort: 2,
    dataDir: folder,
    locale: 'de',
    nonce: 'known',
  })
  expect(environment).toEqual({
    HOME: '/home/loma',
    DIVIDARO_FFMPEG: '/opt/ffmpeg',
    DIVIDARO_STICKER_CUTOUT: shipped,
    RADAREZ_ON_DEVICE_INTEL: '/scripts/intel.ts',
    DIVIDARO_KEYCHAIN_HELPER: '/tools/keychain',
    ELECTRON_RUN_AS_NODE: '1',
    PORT: '1',
    DIVIDARO_SECONDARY_PORT: '2',
    ZEVOZUDO_DATA: folder,
    DIVIDARO_DESKTOP_EDITION: 'v2',
    RADAREZ_UI_LOCALE: 'de',
    RADAREZ_DESKTOP_NONCE: 'known',
    RADAREZ_LIBRARY_AGE: `${folder} age.json`,
  })
})

test('scripts run in the helper that a Mac shows no icon for', () => {
  const program = aFile('Radarez.app/Contents/MacOS/Radarez')
  expect(scriptRuntime(program)).toBe(program)
  const helper = aFile('Radarez.app/Contents/Frameworks/Radarez Helper.app/Contents/MacOS/Radarez Helper')
  expect(scriptRuntime(program)).toBe(helper)
})
