import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { readSavedLocale, saveLocale, setLocale, t } from './ui-locale.ts'

afterEach(() => void setLocale('en'))

test('texts come in the language of the program, with their gaps filled', () => {
  const say = () => [
    t('Version {version} ist verfügbar.', { version: '3.1.0' }),
    t('Seite {path}'),
    t('toString'),
  ]
  expect(say()).toEqual(['Version 3.1.0 is available.', 'page {path}', 'toString'])
  setLocale('de')
  expect(say()).toEqual(['Version 3.1.0 ist verfügbar.', 'Seite {path}', 'toString'])
})

test('the chosen language outlives the program, and nonsense falls back to that of the installation', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'radarez-locale-'))
  expect(readSavedLocale(folder, 'de')).toBe('de')
  await saveLocale(folder, 'en')
  expect(readSavedLocale(folder, 'de')).toBe('en')
  writeFileSync(join(folder, 'ui-language.json'), '{"locale":"fr"}')
  expect(readSavedLocale(folder, undefined)).toBe('en')
  rmSync(folder, { recursive: true })
})
