import { afterEach, expect, test, vi } from 'vitest'
import { render, renderHook } from 'vitest-browser-react'
import { ToastHost } from '../../kit/toasts.tsx'
import { DEFAULT_CREATOR_FORMAT } from '../../models/creator/creation-wishes.ts'
import { type CreatorOptions, normalizeCreatorOptions } from '../../models/creator/creator-looks.ts'
import { STYLE_PRESETS, suggestStylePreset } from '../../models/creator/style-presets.ts'
import type { CreateBriefProps } from '../frame/screen-props.ts'
import { usePresetFollowing } from './use-preset-following.ts'

afterEach(() => void vi.useRealTimers())

test.each([
  { brief: 'one that nobody has touched', slideCount: 6, generateImages: true, gives: [7] },
  { brief: 'one that somebody comes back to', slideCount: 9, generateImages: true, gives: [] },
  { brief: 'one that wants no pictures', slideCount: 6, generateImages: false, gives: [] },
  { brief: 'one that was begun as it stood', slideCount: 6, generateImages: true, isBegun: true, gives: [] },
])(
  'an idea chooses the number of slides of $brief: $gives',
  async ({ slideCount, generateImages, isBegun, gives }) => {
    vi.useFakeTimers()
    const setIdeaSlideCount = vi.fn()
    const setters = { setFormat: vi.fn(), setCreatorOptions: vi.fn(), setGenerateImages: vi.fn() }
    const options = normalizeCreatorOptions({})
    const props = {
      ...{ format: DEFAULT_CREATOR_FORMAT, template: null, ai: true, ideaSlideCount: slideCount },
      topic: '5 Fehler beim Brotbacken',
      generateImages,
      ...{ ...setters, setIdeaSlideCount },
    } as unknown as CreateBriefProps
    const choices = {
      ...options,
      format: props.format,
      photos: generateImages ? 'ai' : 'text',
      slideCount,
      preset: undefined,
    }
    const suggestion = suggestStylePreset(props.topic)
    expect(suggestion).not.toBeNull()
    const open = () =>
      renderHook(() => usePresetFollowing({ props, isFresh: true, options, choices, suggestion }))
    const brief = await open()
    if (isBegun) {
      brief.result.current.keepForIdea()
      await brief.unmount()
      await open()
    }
    await vi.advanceTimersByTimeAsync(2000)
    expect(setIdeaSlideCount.mock.calls.flat()).toEqual(gives)
  },
)

test('whoever tries a note gets pictures again with the next look', async () => {
  let generateImages = true
  const setters = { setFormat: vi.fn(), setIdeaSlideCount: vi.fn(), setCreatorOptions: vi.fn() }
  const setGenerateImages = (makesImages: boolean) => {
    generateImages = makesImages
  }
  const props = { template: null, ai: true, ...setters, setGenerateImages } as unknown as CreateBriefProps
  const options = normalizeCreatorOptions({})
  const choices = { ...options, format: '', photos: 'ai', slideCount: 6, preset: undefined }
  const following = await renderHook(() =>
    usePresetFollowing({ props, isFresh: true, options, choices, suggestion: null }),
  )
  following.result.current.pick(STYLE_PRESETS.find(({ id }) => id === 'notiz')!)
  expect(generateImages).toBe(true)
})

test('whoever tries another style gets their own photos back with one press', async () => {
  const photos = { source: 'collection', collectionId: 'ic-kitchen' } as const
  let options = normalizeCreatorOptions({ photos })
  const [setGenerateImages, setIdeaSlideCount] = [vi.fn(), vi.fn()]
  const props = {
    ...{ template: null, ai: true, ideaSlideCount: 12, topic: 'Eichenküche' },
    ...{ setFormat: vi.fn(), setGenerateImages, setIdeaSlideCount },
    setCreatorOptions: (change: (now: CreatorOptions) => CreatorOptions) => {
      options = change(options)
    },
  } as unknown as CreateBriefProps
  const choices = { ...options, format: '', photos: 'collection', slideCount: 12, preset: undefined }
  const following = await renderHook(() =>
    usePresetFollowing({ props, isFresh: true, options, choices, suggestion: null }),
  )
  const screen = await render(<ToastHost />)
  following.result.current.pick(STYLE_PRESETS.find(({ id }) => id === 'liste')!)
  expect(options).toMatchObject({ preset: 'liste' })
  expect(options.photos).toBeUndefined()
  await screen.getByRole('button', { name: 'Fotos behalten' }).click()
  expect(options).toMatchObject({ preset: 'liste', photos })
  expect([setGenerateImages.mock.lastCall, setIdeaSlideCount.mock.lastCall]).toEqual([[false], [12]])
})
