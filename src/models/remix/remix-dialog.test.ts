/*
 * Follows the choices of the remix dialog from its options to the request that is sent, and checks
 * the texts that describe them on screen. Options pass through `remixDialogRequest` and then
 * `remixRequest`, so the two are tested against each other rather than alone. The remaining tests
 * cover length limits, refusals, sample texts and labels.
 */
import { expect, test } from 'vitest'
import { translate } from '../../locales/translate.ts'
import { remixDialogRequest, remixImageDirection } from './remix-dialog.ts'
import { formulaParts, remixChips, slideList } from './remix-labels.ts'
import { remixSampleTexts, remixSummary } from './remix-preview.ts'
import { remixRequest } from './remix-request.ts'

const t = (text: string, values = {}) => translate('de', text, values)
const own = { approach: 'own' } as const

/**
 * `asks` holds what must come out in the end: the faithful mode drops the topic and forces the
 * hook to stay, even though `keepHook` is false.
 */
const choices: { name: string; options: Parameters<typeof remixDialogRequest>[0]; asks: object }[] = [
  {
    name: 'close to the original, no topic of one’s own counts',
    options: { topic: 'Sport', keepHook: false },
    asks: { mode: 'faithful', highlight: '', keepHook: true, sourceLanguage: true },
  },
  {
    name: 'one’s own topic in the same structure',
    options: { ...own, topic: ' Sport \n im Alltag', keepHook: false },
    asks: { mode: 'format', highlight: 'Sport im Alltag', keepHook: false },
  },
  { name: 'the same topic', options: { ...own, keepTopic: true }, asks: { mode: 'topic', keepHook: true } },
  { name: 'only the tone', options: { ...own, keepRoles: false }, asks: { mode: 'style', keepHook: false } },
]
for (const { name, options, asks } of choices) {
  test(`what the dialog sends is taken: ${name}`, () => {
    // Every case wishes for the source language, but only the faithful mode may pass it on;
    // `pt-BR` must arrive as `pt`.
    const { imageDirection, remix } = remixDialogRequest(options, { sourceLanguage: true, language: 'pt-BR' })
    const request = remixRequest({ id: '7301234567' }, imageDirection, remix)
    expect(request).toMatchObject({ ...asks, language: 'pt' })
    // `toMatchObject` ignores additional keys, so a `sourceLanguage` that slipped into another
    // mode needs its own check.
    expect('sourceLanguage' in request).toBe('sourceLanguage' in asks)
  })
}

test('a look and long wishes together stay within what the service takes', () => {
  // The look is kept whole and the 1999 characters of wishes are cut to what is left of 2000 after
  // it and the joining space.
  const direction = remixImageDirection({ photos: 'mood', mood: 'moody', direction: 'x'.repeat(1999) })
  expect(direction).toHaveLength(2000)
  expect(direction).toMatch(/^Photo look for every slide: dark, .*\. x+$/)
})

test('requests that the service would refuse are never sent', () => {
  expect(() => remixRequest({ id: '1234567' })).toThrow('gespeicherte Vorlage')
  // Blanks count towards the limit, so 2001 of them are refused; the id with eight digits passes,
  // unlike the one with seven above.
  expect(() => remixRequest({ id: '12345678' }, ' '.repeat(2001))).toThrow('höchstens 2.000')
  expect(() => remixRequest({ id: '12345678' }, '', { mode: 'remix' })).toThrow('Unbekannter Remix-Modus.')
})

test('the preview fills the pattern of the hook and numbers the points', () => {
  const formula = '[3] Dinge, die deinen [Alltag] ändern'
  const roles = ['hook', 'value', 'proof', 'hook', 'payoff']
  const titles = (request: object) =>
    remixSampleTexts({ roles, mode: 'format', language: 'de', topic: 'Kaffee', ...request }).map(
      ({ title }) => title,
    )
  // A hook after the first slide counts as a point, while the proof between them takes no number.
  expect(titles({})).toEqual(['Kaffee', 'Punkt 1', 'Der Beweis', 'Punkt 2', 'Was bleibt'])
  expect(titles({ formula })[0]).toBe('[Kaffee] Dinge, die deinen [Alltag] ändern')
  expect(titles({ mode: 'faithful', meanings: ['Ein Trick'] })).toEqual(['Ein Trick', '', '', '', ''])
  // A placeholder holds at most 40 characters, so 41 stay plain text with their brackets.
  expect(formulaParts(`[${'x'.repeat(41)}]`)).toEqual([{ text: `[${'x'.repeat(41)}]`, slot: false }])
})

test('the choices read as a sentence', () => {
  expect(remixSummary({ ...own, topic: 'Kaffee', photos: 'mood', variants: 2 }, { count: 7, t })).toBe(
    'Du bekommst 7 Slides: gleicher Aufbau wie das Original, Texte zu „Kaffee“, neue Fotos im Look „Natürlich & alltäglich“, Sticker & Grafiken übernommen. Zwei Textvarianten zur Wahl.',
  )
  // Positions begin at 0 and may repeat: 4, 1, 4 becomes 1, 4 and is shown as 2 and 5.
  expect(slideList([4, 1, 4], t)).toBe('Slides 2 und 5')
  expect(remixChips('topic', false).kept).toEqual(['Thema behalten'])
})
