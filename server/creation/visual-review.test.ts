import { expect, test } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { reviewNativeAdaptation } from './visual-review.ts'

const jpeg = Buffer.from([0xff, 0xd8, 0xff, 0xe0])
const plain = { title: 'Tea', body: 'Green', image: '', imagePrompt: '', design: {}, layers: [] }
const readMedia = async (name: string) => (name.startsWith('gone') ? null : jpeg)

function aCreation(count: number, slide: JsonRecord = {}) {
  const places = Array.from({ length: count }, (_, index) => index)
  return {
    job: { id: 'job-1', workspaceId: 'tea' },
    draft: { slides: places.map(() => ({ ...plain, ...slide })) },
    images: places.map((index) => ({ index, sourceIndex: index, assetURL: `/media/made-${index}.jpeg` })),
    source: { files: places.map((index) => ({ index: index + 1, url: `/media/post-${index + 1}.jpg` })) },
  }
}
const fine = (index: number) => ({
  index,
  pass: true,
  medium: true,
  palette: true,
  composition: true,
  textFree: true,
  issues: [] as string[],
})

function aPlan(answerTo: (checks: ReturnType<typeof fine>[], batch: number) => unknown) {
  const prompts: string[] = []
  const plan = {
    isSignedIn: async () => true,
    async generate({ prompt, images }: { prompt: string; images: readonly string[] }) {
      prompts.push(prompt)
      return answerTo(
        Array.from({ length: images.length / 2 }, (_, index) => fine(index)),
        prompts.length,
      )
    },
  }
  return { plan, prompts }
}

test('five pairs go in three batches, whose checks come back at their place in the slideshow', async () => {
  const { plan, prompts } = aPlan((checks) => ({ checks }))
  const report = await reviewNativeAdaptation(aCreation(5), { plan, readMedia, batchSize: 6 })
  expect(report.checks.map(({ index }) => index)).toEqual([0, 1, 2, 3, 4])
  expect(prompts).toHaveLength(3)
  expect(prompts[1]).toContain(
    'indexes 0 through 1 for this batch; local index 0 corresponds to carousel slide 3.',
  )
})

test('the first rejected pair ends the review, before more is spent on it', async () => {
  const { plan, prompts } = aPlan(([first, ...others]) => ({
    checks: [{ ...first, pass: false, textFree: false, issues: ['A logo.'] }, ...others],
  }))
  const review = reviewNativeAdaptation(aCreation(4), { plan, readMedia })
  await expect(review).rejects.toThrow('Sichtprüfung abgelehnt: Bild 1: A logo.')
  expect(prompts).toHaveLength(1)
})

test.each([
  { answer: { checks: [fine(0)] }, message: 'keine vollständigen Bildpaare' },
  { answer: { checks: [fine(0), fine(1)], note: 'Well done' }, message: 'keine vollständigen Bildpaare' },
  { answer: { checks: [fine(0), { ...fine(1), note: '' }] }, message: 'Prüfdatensatz für Bild 2' },
  { answer: { checks: [fine(1), fine(0)] }, message: 'Prüfdatensatz für Bild 1' },
  { answer: { checks: [fine(0), { ...fine(1), pass: 'yes' }] }, message: 'Prüfdatensatz für Bild 2' },
])('an answer that leaves something open is refused: $message', async ({ answer, message }) => {
  const generate = async () => ({ ...answer, engine: 'api', provider: 'openai', model: 'm' })
  await expect(reviewNativeAdaptation(aCreation(2), { generate, readMedia })).rejects.toThrow(message)
})

test('overlapping texts and missing pictures are named before any provider is asked', async () => {
  const generate = async () => {
    throw new Error('asked')
  }
  const overlapping = { titleX: 0.1, titleY: 0.2, titleWidth: 0.8, titleHeight: 0.3 }
  const design = { ...overlapping, bodyX: 0.1, bodyY: 0.3, bodyWidth: 0.8, bodyHeight: 0.3 }
  await expect(reviewNativeAdaptation(aCreation(2, { design }), { generate, readMedia })).rejects.toThrow(
    'Die Textrahmen überlappen sich: Bild 1: title-body-overlap Bild 2: title-body-overlap',
  )
  const creation = aCreation(2)
  creation.source.files[1]!.url = '/media/gone.jpg'
  await expect(reviewNativeAdaptation(creation, { generate, readMedia })).rejects.toThrow('Bildpaar 2')
})
