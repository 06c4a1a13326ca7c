import { fileURLToPath } from 'node:url'
import { expect, test, vi } from 'vitest'
import { ENGLISH_CATALOG } from '../src/locales/catalog-order.ts'
import { packEnglish } from '../src/locales/english-pack.ts'
import { readCodeTexts } from './code-texts.ts'
import { rowsInUse } from './packed-english.ts'

async function translatorOf(rows: Readonly<Record<string, string>>) {
  vi.resetModules()
  const { learnEnglish, translate } = await import('../src/locales/translate.ts')
  learnEnglish(packEnglish(rows))
  return (text: string) => translate('en', text)
}

test('a build says everything that the code says, with fewer rows', async () => {
  const codeTexts = readCodeTexts(fileURLToPath(new URL('..', import.meta.url)))
  const rows = rowsInUse(ENGLISH_CATALOG, codeTexts)
  const [withAll, withFewer] = [await translatorOf(ENGLISH_CATALOG), await translatorOf(rows)]
  const texts = codeTexts.map(({ pieces }) => pieces.join('a.b'))
  expect(texts.filter((text) => withFewer(text) !== withAll(text))).toEqual([])
  expect(Object.keys(rows).length).toBeLessThan(Object.keys(ENGLISH_CATALOG).length)
})

test('texts put together from parts keep their rows', () => {
  const rows = {
    'Fotos bestätigt · YouTube läuft': 'composed',
    'Datei zu groß (max. {v0} MB).': 'filled in',
    'Niemand sagt das.': 'unused',
  }
  const codeTexts = [
    { place: 'a', pieces: ['Fotos bestätigt · '] },
    { place: 'b', pieces: ['Datei zu groß (max. ', ' MB).'] },
  ]
  expect(Object.values(rowsInUse(rows, codeTexts))).toEqual(['composed', 'filled in'])
})
