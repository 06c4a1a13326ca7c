/*
 * Checks how generated texts get back into a deck that may have been edited since it was sent.
 * Where layers matter, the sent words come from wordsToRewrite, and the merge then compares the
 * sent deck with the current one. A title, body or layer text is replaced only while it still
 * reads as it did when sent.
 */
import { describe, expect, test } from 'vitest'
import { prepareCreatorSlides } from '../creator/art-direction.ts'
import type { Slide, TextLayer } from '../slide/slide-types.ts'
import { mergeRewrittenSlides, wordsToRewrite } from './rewritten-slides.ts'

const aSlide = (fields: Partial<Slide>) =>
  ({ title: '', body: '', image: '', layers: [], ...fields }) as Slide
const deck = (titles: string) => [...titles].map((title) => aSlide({ title }))

describe('new texts', () => {
  const written = [{ title: 'Neu', body: 'Neuer Text', imagePrompt: 'Wald' }]

  test('replace what has not been edited meanwhile', () => {
    const before = [aSlide({ title: 'Alt', body: 'Alter Text' })]
    // Of the two texts, only the title differs from what was sent, so the body is still open to
    // the answer.
    const now = [{ ...before[0]!, title: 'Von mir' }]
    expect(mergeRewrittenSlides(before, now, written)).toMatchObject([
      { title: 'Von mir', body: 'Neuer Text', imagePrompt: 'Wald' },
    ])
    // With two slides against one sent, the answer can't be matched by position, and toBe demands
    // the very same array back.
    const longer = [...now, aSlide({})]
    expect(mergeRewrittenSlides(before, longer, written)).toBe(longer)
    expect(mergeRewrittenSlides([], [], written)).toBe(written)
  })

  test('keep the colours of the words that stay, which no AI has to write down', () => {
    const coloured = (text: string) => `[[#ffd84d|${text}]]`
    const label = { id: 'starter-tea-2-1', type: 'text', text: `${coloured('Tipp')} 1` } as TextLayer
    const slide = aSlide({ title: `Der ${coloured('goldene')} Tag`, body: coloured('Tee'), layers: [label] })
    const [words] = wordsToRewrite([slide])
    expect(words).toEqual({ title: 'Der goldene Tag', body: 'Tee', texts: ['Tipp 1'] })
    const answer = { title: 'Eine goldene Stunde', body: 'Kaffee', texts: ['Ein Tipp'] }
    // The sent deck holds plain words and the current one colour markup; both are compared as
    // plain text, so they count as unedited. 'goldene' and 'Tipp' occur again and keep their
    // colour, while 'Kaffee' has no coloured word to take over.
    expect(mergeRewrittenSlides([{ ...slide, ...words }], [slide], [answer])).toMatchObject([
      {
        title: `Eine ${coloured('goldene')} Stunde`,
        body: 'Kaffee',
        layers: [{ text: `Ein ${coloured('Tipp')}` }],
      },
    ])
  })

  test('replace what a template says beside title and body, and nothing that its person has put there', () => {
    const layer = (id: string, text: string) => ({ id, type: 'text', text }) as TextLayer
    // This id lacks the starter form with two trailing numbers, so its text is not sent.
    const own = layer('text-1', '@fina')
    const slide = aSlide({
      title: 'Alt',
      layers: [own, layer('starter-myths-2-1', 'Mythos'), layer('starter-myths-2-2', 'Er braucht Saft.')],
    })
    const sent = { ...slide, ...wordsToRewrite([slide])[0]! }
    expect(sent.texts).toEqual(['Mythos', 'Er braucht Saft.'])
    const textsAfter = (now: Slide, texts: unknown) => {
      const [merged] = mergeRewrittenSlides([sent], [now], [{ title: 'Neu', body: '', texts }])
      expect(merged).not.toHaveProperty('texts')
      return merged?.layers.map((after) => after.type === 'text' && after.text)
    }
    const written = ['Mythos', 'Er ist tot.']
    expect(textsAfter(slide, written)).toEqual(['@fina', ...written])
    // The edited layer matches none of the sent texts, so the second answer finds no place and is
    // dropped.
    expect(
      textsAfter({ ...slide, layers: slide.layers.with(2, layer('starter-myths-2-2', 'Von mir')) }, written),
    ).toEqual(['@fina', 'Mythos', 'Von mir'])
    // No list, one text for two layers, and numbers instead of strings: each leaves the layers as
    // they were.
    for (const other of [undefined, ['Mythos'], [1, 2]]) {
      expect(textsAfter(slide, other)).toEqual(['@fina', 'Mythos', 'Er braucht Saft.'])
    }
  })

  test('replace added texts where a slide says nothing else, but not the name that stands on each', () => {
    const layer = (text: string) => ({ id: `text-${text}`, type: 'text', text }) as TextLayer
    const slides = ['Tomaten ziehen', 'Morgens gießen'].map((text) =>
      aSlide({ layers: [layer('@fina'), layer(text)] }),
    )
    // Hidden, the words of a template are no longer what its slide says.
    slides[1] = { ...slides[1]!, title: 'Red Flags', design: { titleVisible: false } }
    const words = wordsToRewrite([...slides, aSlide({ title: 'Ende', layers: [layer('Bis bald')] })])
    expect(words).toEqual([
      { title: '', body: '', texts: ['Tomaten ziehen'] },
      { title: '', body: '', texts: ['Morgens gießen'] },
      { title: 'Ende', body: '' },
    ])
    const sent = [{ ...slides[0]!, ...words[0]! }]
    // X and Y are ignored: the sent slide speaks through its layers, so only these take new words.
    const [merged] = mergeRewrittenSlides(sent, [slides[0]!], [{ title: 'X', body: 'Y', texts: ['Neu'] }])
    expect(merged).toMatchObject({ title: '', body: '', layers: [{ text: '@fina' }, { text: 'Neu' }] })
    // Some models forget them.
    const [kept] = mergeRewrittenSlides(sent, [slides[0]!], [{ title: 'X', body: 'Y' }])
    expect(kept).toEqual(slides[0])
  })

  test('keep the scene that was planned for the picture: most say the same in other words', () => {
    const plan = { slides: [{ title: 'Brot backen', body: '', imagePrompt: 'Dough on a table', visual: {} }] }
    const [prepared] = prepareCreatorSlides(plan, {})
    const slide = aSlide({ ...(prepared as unknown as Slide), image: '/media/dough.png' })
    // The slide's own fields are spread over the answer's, so a planned prompt outlasts the new
    // title.
    const [written] = mergeRewrittenSlides([slide], [slide], [{ title: 'Das ändert alles', body: '' }])
    expect(written).toMatchObject({
      title: 'Das ändert alles',
      imagePrompt: expect.stringMatching(/Scene: Dough on a table$/),
    })
  })

  test('that are incomplete change nothing', () => {
    // No list, an empty one, two slides for one, a missing body and a null slide.
    for (const generated of [null, [], [...written, ...written], [{ title: 'Neu' }], [null]]) {
      expect(() => mergeRewrittenSlides(deck('A'), deck('A'), generated)).toThrow('unvollständig')
    }
  })
})
