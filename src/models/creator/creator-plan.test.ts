import { expect, test } from 'vitest'
import type { JsonRecord } from '../core/json.ts'
import { prepareCreatorSlides } from './art-direction.ts'
import { creatorPlanTask, offlineCreatorPlan } from './creator-plan.ts'

const slide = { title: 'Licht zuerst', body: '', imagePrompt: 'a window', role: 'hook' }
const plan = {
  visualDirection: { palette: 'warm', light: 'soft', composition: 'calm' },
  slides: [slide, slide],
  characters: 'two friends',
  musicMood: null,
}
const validate = (answer: JsonRecord) => creatorPlanTask.validate?.(answer, { slideCount: 2 })

test('a plan keeps what is valid and drops decoration that is not', () => {
  const visual = { motif: 'animal', shot: 'sideways', textPosition: 'upper' }
  const icon = { name: 'sun', placement: 'middle' }
  expect(
    validate({
      ...plan,
      slides: [
        { ...slide, visual, icon },
        { ...slide, visual: [] },
      ],
    }),
  ).toEqual({
    ...plan,
    slides: [
      { ...slide, visual: { motif: 'animal', shot: 'medium', textPosition: 'upper' } },
      { ...slide, visual: { motif: 'object-detail', shot: 'medium', textPosition: 'center' } },
    ],
  })
})

test('a cast that is told person by person is drawn in words', () => {
  const characters = [{ name: 'Mia', looks: ['red scarf', 'grey hair'] }, 'a dog', null]
  expect(validate({ ...plan, characters })).toMatchObject({ characters: 'Mia, red scarf, grey hair, a dog' })
})

test('another word for the task of a slide, or null for no text, costs nobody a second plan', () => {
  const slides = [slide, { ...slide, body: null, role: 'cta' }]
  expect(validate({ ...plan, slides })).toMatchObject({ slides: [slide, { ...slide, role: 'close' }] })
})

test('a page of notes needs no description of an image', () => {
  const bare = { ...slide, imagePrompt: '' }
  const notes = { slideCount: 2, creatorOptions: { style: 'notes' } }
  expect(creatorPlanTask.validate?.({ ...plan, slides: [bare, bare] }, notes)).toMatchObject({
    slides: [bare, bare],
  })
})

const refused = [
  { why: 'a slide is missing', answer: { ...plan, slides: [slide] }, says: 'Slide-Anzahl' },
  {
    why: 'no image is described',
    answer: { ...plan, slides: [slide, { ...slide, imagePrompt: ' ' }] },
    says: 'Slide 2 ist ungültig',
  },
  {
    why: 'the light is missing',
    answer: { ...plan, visualDirection: { palette: 'a' } },
    says: 'visuelle Richtung',
  },
  {
    why: 'a text is too long',
    answer: { ...plan, characters: 'x'.repeat(801) },
    says: 'überschreitet 800 Zeichen',
  },
]
for (const { why, answer, says } of refused) {
  test(`a plan is refused when ${why}`, () => {
    const cause = expect.objectContaining({ message: expect.stringContaining(says) })
    expect(() => validate(answer)).toThrow(expect.objectContaining({ cause, details: { recovery: 'retry' } }))
  })
}

test('the prompt carries the choices of the user, and refuses a format that it does not know', () => {
  const request = {
    topic: 'Kaffee',
    brand: ' brevantis ',
    slideCount: 5,
    language: 'fr',
    format: 'How-to',
    hookStyle: 'question',
    creatorOptions: { style: 'bold', people: 'people', characters: 'an old baker' },
  }
  const prompt = creatorPlanTask.describe(request)
  for (const part of [
    'plan in French for brevantis',
    'Return exactly 5 slides',
    'Hook direction for this variant: Open slide 1 with one short, honest question',
    'profile brevantis-everyday-faith',
    'immediately usable first move',
    'about 8–14 words in total and never more than 16',
    'big bold capitals',
    'exact requested cast description: an old baker.',
  ]) {
    expect(prompt).toContain(part)
  }
  const unknown = { ...request, task: 'creator-plan', format: 'Gedicht' }
  expect(() => offlineCreatorPlan.answer(unknown)).toThrow('Ungültiges Creator-Format.')
})

test('planned slides get short texts, the chosen look and a description of their image', () => {
  const long =
    'Ein viel zu langer Text, der auf keiner Slide stehen kann, weil ihn niemand in zwei Sekunden liest.'
  const person = { ...slide, body: long, visual: { motif: 'everyday-person' } }
  const deck = { ...plan, slides: [person, person] }
  const [first, second] = prepareCreatorSlides(deck, { topic: 'Ruhe', language: 'de' })
  expect(second?.body.split(' ').length).toBeLessThan(14)
  expect(first).toMatchObject({ image: '', sourceIndex: null, design: { titleFontStyle: 'social-outline' } })
  expect(first?.imagePrompt).toMatch(
    /Recurring cast: two friends\..*Shared palette: warm\..*Scene: a window$/,
  )

  const alone = prepareCreatorSlides(deck, { creatorOptions: { people: 'none' } })
  expect(alone[0]?.imagePrompt).toContain('No people or human figures.')
  expect(alone[0]?.imagePrompt).not.toContain('Recurring cast')
  expect(prepareCreatorSlides(deck, { creatorOptions: { style: 'notes' } })[0]?.imagePrompt).toBe('')
})
