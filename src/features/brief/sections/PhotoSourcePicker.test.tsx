import { useState } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { type CreatorOptions, normalizeCreatorOptions } from '../../../models/creator/creator-looks.ts'
import { PhotoSourcePicker } from './PhotoSourcePicker.tsx'

afterEach(() => vi.restoreAllMocks())

/** The brief, with a choice of another look beside the photos. */
function Brief({ shown }: { shown: (options: CreatorOptions, awaits: boolean) => void }) {
  const [value, setValue] = useState(() => normalizeCreatorOptions({}))
  const [generateImages, setGenerateImages] = useState(true)
  const [awaited, setAwaited] = useState<AbortController | null>(null)
  const [visit, setVisit] = useState(0)
  shown(value, awaited !== null)
  return (
    <>
      <button type="button" onClick={() => setValue((now) => ({ ...now, style: 'serif' }))}>
        Serif
      </button>
      <button type="button" onClick={() => setVisit(visit + 1)}>
        Woanders hin und zurück
      </button>
      <PhotoSourcePicker
        key={visit}
        ai
        topic=""
        slideCount={3}
        collections={[]}
        reloadCollections={async () => {}}
        templateMode={false}
        templateCover=""
        {...{ value, generateImages, setGenerateImages, awaited, setAwaited }}
        onChange={setValue}
      />
    </>
  )
}

test.each([
  { meanwhile: 'Serif', style: 'serif', collection: 'ic-new', awaits: true },
  { meanwhile: 'Nur Text', style: 'ugc', collection: undefined, awaits: false },
])(
  'photos that took their time to upload keep "$meanwhile", chosen after a look elsewhere',
  async ({ meanwhile, style, collection, awaits }) => {
    const stored = Promise.withResolvers<void>()
    vi.spyOn(window, 'fetch').mockImplementation(async (input) => {
      if (String(input).endsWith('vault')) await stored.promise
      return Response.json({ id: 'ic-new', url: '/media/a.png' })
    })
    const shown = vi.fn()
    const isAwaited = () => shown.mock.lastCall?.[1]
    const screen = await render(<Brief shown={shown} />)
    const chooser = screen.container.querySelector('input[type=file]')!
    await userEvent.upload(chooser, new File(['x'], 'a.png', { type: 'image/png' }))
    const upload = screen.getByRole('radio', { name: 'Eigene Fotos' })
    await expect.element(upload).toBeDisabled()
    await screen.getByText('Woanders hin und zurück').click()
    expect(isAwaited()).toBe(true)
    await screen.getByText(meanwhile).click()
    expect(isAwaited()).toBe(awaits)
    stored.resolve()
    await vi.waitFor(() => expect(window.fetch).toHaveBeenCalledTimes(3))
    await expect.element(upload).toBeEnabled()
    await expect.poll(isAwaited).toBe(false)
    const [options] = shown.mock.lastCall as [CreatorOptions]
    expect([options.style, options.photos?.collectionId]).toEqual([style, collection])
  },
)
