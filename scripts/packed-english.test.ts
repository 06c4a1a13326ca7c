import { expect, test, vi } from 'vitest'
import { ENGLISH_CATALOG } from '../src/locales/catalog-order.ts'
import { packEnglish } from '../src/locales/english-pack.ts'
import { readCodeTexts } from './code-texts.ts'
import { importsOf, root, withTheirImports } from './import-graph.ts'
import { divideEnglish, rowsInUse } from './packed-english.ts'

const codeTexts = readCodeTexts(root)

type Rows = Readonly<Record<string, string>>

async function translatorOf(...parts: Rows[]) {
  vi.resetModules()
  const { learnEnglish, translate } = await import('../src/locales/translate.ts')
  for (const rows of parts) learnEnglish(packEnglish(rows))
  return (text: string) => translate('en', text)
}

/** Everything that some file asks for while the interface runs. */
function filesLoadedLater(): Set<string> {
  const found = new Set([`${root}src/app/start.tsx`])
  for (const entry of found) {
    for (const file of withTheirImports([entry]))
      for (const { file: later } of importsOf(file).later) found.add(later)
  }
  return withTheirImports([...found])
}

test('every page says everything in English with the texts of the start and those that load later', async () => {
  const withAll = await translatorOf(ENGLISH_CATALOG)
  const { start, later, ofData } = divideEnglish(ENGLISH_CATALOG, codeTexts)
  const missing = async (texts: typeof codeTexts, rows: Rows) => {
    const says = await translatorOf(start, rows)
    // Words of other websites only look like a message with something filled in.
    const ours = texts.filter(
      ({ pieces }) => pieces.length > 1 || Object.hasOwn(ENGLISH_CATALOG, pieces[0] ?? ''),
    )
    return ours.map(({ pieces }) => pieces.join('a.b')).filter((text) => says(text) !== withAll(text))
  }
  const files = filesLoadedLater()
  const said = codeTexts.filter(({ place }) => files.has(root + place.replace(/:\d+$/, '')))
  expect(await missing(said, later())).toEqual([])
  const data = codeTexts.filter(({ place }) => !place.startsWith('src/'))
  expect(await missing(data, ofData())).toEqual([])
  expect(Object.keys(start).length).toBeLessThan(Object.keys(ENGLISH_CATALOG).length / 4)
})

test('texts put together from parts keep their rows', () => {
  const rows = {
    'Fotos bestätigt · YouTube läuft': 'composed',
    'Datei zu groß (max. {v0} MB).': 'filled in',
    'Niemand sagt das.': 'unused',
  }
  const parts = [
    { place: 'a', pieces: ['Fotos bestätigt · '] },
    { place: 'b', pieces: ['Datei zu groß (max. ', ' MB).'] },
  ]
  expect(Object.values(rowsInUse(rows, parts))).toEqual(['composed', 'filled in'])
})
