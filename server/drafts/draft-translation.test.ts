import { afterEach, expect, test, vi } from 'vitest'
import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { createTranslateDraft, structuredTranslationTask } from './draft-translation.ts'

/** An AI that answers with these texts, through the real task. */
function answering(texts: Record<string, string>): GenerateSelected {
  return async (request) => {
    const items = Object.entries(texts).map(([key, text]) => ({ key, text }))
    return { ...structuredTranslationTask(request)!.validate({ items }), engine: 'chatgpt' }
  }
}

const aDraft = (fields: object) =>
  ({ title: '1', caption: '', language: 'de', theme: 'photo', slides: [], ...fields }) as unknown as Draft
const translate = (draft: Draft, generate: GenerateSelected) =>
  createTranslateDraft(generate)({ draft, to: 'fr', from: 'de', workspaceId: 'main' })

afterEach(() => vi.unstubAllEnvs())

for (const { text, answer, taken } of [
  { text: 'Zwei\nZeilen', answer: 'Deux\r\nlignes', taken: 'Deux\nlignes' },
  { text: 'Zwei\nZeilen', answer: 'Deux lignes', taken: null },
  { text: 'Los 👍🏽 jetzt 🎉', answer: 'Allez 👍🏽 maintenant 🎉', taken: 'Allez 👍🏽 maintenant 🎉' },
  { text: 'Los 👍🏽 jetzt 🎉', answer: 'Allez 🎉 maintenant 👍🏽', taken: null },
  { text: 'Los 👍🏽', answer: 'Allez 👍', taken: null },
  { text: '[[#FF0000|Rot]] da', answer: '[[#ff0000|Rouge]] là', taken: '[[#ff0000|Rouge]] là' },
  { text: '[[#ff0000/#000000|Rot]]', answer: '[[#ff0000|Rouge]]', taken: null },
  { text: '[[#ff0000|Rot]]', answer: '[[#ff0000|Rouge', taken: null },
  { text: 'Rot', answer: '  ', taken: null },
]) {
  test(`"${text}" ${taken ? 'becomes' : 'does not become'} "${answer}"`, async () => {
    const draft = aDraft({ title: 'Hallo', caption: text })
    const result = await translate(draft, answering({ title: 'Salut', caption: answer, other: 'x' }))
    expect(result).toMatchObject({
      kept: taken ? 0 : 1,
      draft: { title: 'Salut', caption: taken ?? text, language: 'fr', theme: 'photo' },
    })
  })
}

test('every text of a slide comes back to its own place, and pictures stay', async () => {
  const picture = { type: 'image', src: '/media/a.png' }
  const draft = aDraft({
    slides: [
      { title: 'Eins', body: '100 %', layers: [picture, picture, { type: 'text', text: 'Marke' }] },
      { title: 'Zwei', body: 'Mehr' },
    ],
  })
  const answer = { 's0.title': 'Un', 's0.l2': 'Marque', 's1.body': 'Plus' }
  const { draft: translated, kept } = await translate(draft, answering(answer))
  expect(kept).toBe(1)
  expect(translated.slides).toEqual([
    { title: 'Un', body: '100 %', layers: [picture, picture, { type: 'text', text: 'Marque' }] },
    { title: 'Zwei', body: 'Plus' },
  ])
})

test('a version that has no name of its own gets none by being translated', async () => {
  const answer = answering({ title: 'Ma version', caption: 'Salut' })
  const { draft } = await translate(aDraft({ title: 'My version', caption: 'Hallo' }), answer)
  expect(draft).toMatchObject({ title: 'My version', caption: 'Salut' })
})

test('a draft without words needs no AI, and an answer without one usable text is refused', async () => {
  const nobody: GenerateSelected = () => Promise.reject(new Error('asked'))
  expect(await translate(aDraft({ caption: '100 % 🎉' }), nobody)).toMatchObject({
    engine: null,
    draft: { language: 'fr', caption: '100 % 🎉' },
  })
  await expect(translate(aDraft({ title: 'Hallo' }), answering({}))).rejects.toThrow(
    'Die KI lieferte keine brauchbare Übersetzung. Versuche es noch einmal.',
  )
})

test('a text that AI can not translate stays, also when it is the only one that an earlier try left', async () => {
  const draft = aDraft({ title: 'Hallo', caption: 'Zwei\nZeilen' })
  const request = {
    draft,
    to: 'fr',
    from: 'de',
    workspaceId: 'main',
    known: new Map([['Hallo', 'Salut']]),
  } as const
  expect(await createTranslateDraft(answering({ caption: 'Deux lignes' }))(request)).toMatchObject({
    kept: 1,
    draft: { title: 'Salut', caption: 'Zwei\nZeilen' },
  })
})

test('demonstrations get marked texts with their colours', async () => {
  vi.stubEnv('RADAREZ_TRANSLATE_STUB', '1')
  const draft = aDraft({ title: 'Hallo [[#ff0000|Welt]]\n100 %' })
  const result = await translate(draft, answering({}))
  expect(result).toMatchObject({ engine: 'stub', kept: 0 })
  expect(result.draft.title).toBe('(FR) Hallo [[#ff0000|Welt (FR)]]\n100 %')
})
