import { useState } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { isWorkedOn } from '../../../clients/page-work.ts'
import { type CreatorOptions, normalizeCreatorOptions } from '../../../models/creator/creator-looks.ts'
import { NEW_COLLECTION } from '../../collections/upload-photos.ts'
import { PhotoSourcePicker } from './PhotoSourcePicker.tsx'

afterEach(() => vi.restoreAllMocks())

/** The brief, with a choice of another look beside the photos. */
function Brief({ shown }: { shown: (options: CreatorOptions, makesImages: boolean) => void }) {
  const [value, setValue] = useState(() => normalizeCreatorOptions({}))
  const [generateImages, setGenerateImages] = useState(true)
  shown(value, generateImages)
  return (
    <>
      <button type="button" onClick={() => setValue((now) => ({ ...now, style: 'serif' }))}>
        Serif
      </button>
      <PhotoSourcePicker
        ai
        topic=""
        slideCount={3}
        collections={[]}
        reloadCollections={async () => {}}
        templateMode={false}
        templateCover=""
        uploading={false}
        {...{ value, generateImages, setGenerateImages }}
        onChange={setValue}
      />
    </>
  )
}

test('whoever goes back from own photos to those of a template finds AI pictures again without it', async () => {
  const setGenerateImages = vi.fn()
  const photos = { source: 'collection', collectionId: 'ic-own', origin: 'collection' } as const
  const screen = await render(
    <PhotoSourcePicker
      ai
      topic=""
      slideCount={3}
      collections={[]}
      reloadCollections={async () => {}}
      templateMode
      templateCover=""
      uploading={false}
      generateImages={false}
      value={{ ...normalizeCreatorOptions({}), photos }}
      onChange={() => {}}
      setGenerateImages={setGenerateImages}
    />,
  )
  await screen.getByText('Fotos der Vorlage').click()
  expect(setGenerateImages).toHaveBeenCalledWith(true)
})

test.each([
  { meanwhile: 'Serif', style: 'serif', collection: 'ic-new' },
  { meanwhile: 'Nur Text', style: 'ugc', collection: undefined },
])(
  'own photos are chosen before they are uploaded, and "$meanwhile", chosen meanwhile, stays',
  async ({ meanwhile, style, collection }) => {
    const created = Promise.withResolvers<void>()
    const stored = Promise.withResolvers<void>()
    vi.spyOn(window, 'fetch').mockImplementation(async (input) => {
      if (String(input).endsWith('collections')) await created.promise
      if (String(input).endsWith('vault')) await stored.promise
      return Response.json({ id: 'ic-new', url: '/media/a.png' })
    })
    const shown = vi.fn()
    const screen = await render(<Brief shown={shown} />)
    const chooser = screen.container.querySelector('input[type=file]')!
    await userEvent.upload(chooser, new File(['x'], 'a.txt', { type: 'text/plain' }))
    await expect.element(screen.getByRole('alert')).toBeVisible()
    expect(window.fetch).not.toHaveBeenCalled()
    await userEvent.upload(chooser, new File(['x'], 'a.png', { type: 'image/png' }))
    // Nothing may be begun with other images meanwhile.
    await vi.waitFor(() => expect(isWorkedOn(NEW_COLLECTION)).toBe(true))
    created.resolve()
    await vi.waitFor(() =>
      expect(shown).toHaveBeenLastCalledWith(
        expect.objectContaining({ photos: expect.objectContaining({ collectionId: 'ic-new' }) }),
        false,
      ),
    )
    expect([NEW_COLLECTION, 'ic-new'].map(isWorkedOn)).toEqual([false, true])
    await screen.getByText(meanwhile).click()
    stored.resolve()
    await vi.waitFor(() => expect(isWorkedOn('ic-new')).toBe(false))
    const [options] = shown.mock.lastCall as [CreatorOptions]
    expect([options.style, options.photos?.collectionId]).toEqual([style, collection])
  },
)
