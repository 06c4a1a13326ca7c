import { useState } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { type CreatorOptions, normalizeCreatorOptions } from '../../../models/creator/creator-looks.ts'
import { PhotoSourcePicker } from './PhotoSourcePicker.tsx'

afterEach(() => vi.restoreAllMocks())

/** The brief, with a choice of another look beside the photos. */
function Brief({
  shown,
  onAwaiting,
}: {
  shown: (options: CreatorOptions) => void
  onAwaiting: (awaits: boolean) => void
}) {
  const [value, setValue] = useState(() => normalizeCreatorOptions({}))
  const [generateImages, setGenerateImages] = useState(true)
  shown(value)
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
        {...{ value, generateImages, setGenerateImages, onAwaiting }}
        onChange={setValue}
      />
    </>
  )
}

test.each([
  { meanwhile: 'Serif', style: 'serif', collection: 'ic-new', awaits: true },
  { meanwhile: 'Nur Text', style: 'ugc', collection: undefined, awaits: false },
])(
  'photos that took their time to upload keep "$meanwhile", chosen meanwhile',
  async ({ meanwhile, style, collection, awaits }) => {
    const stored = Promise.withResolvers<void>()
    vi.spyOn(window, 'fetch').mockImplementation(async (input) => {
      if (String(input).endsWith('vault')) await stored.promise
      return Response.json({ id: 'ic-new', url: '/media/a.png' })
    })
    let options: CreatorOptions | undefined
    const onAwaiting = vi.fn()
    const screen = await render(<Brief shown={(now) => (options = now)} onAwaiting={onAwaiting} />)
    const chooser = screen.container.querySelector('input[type=file]')!
    await userEvent.upload(chooser, new File(['x'], 'a.png', { type: 'image/png' }))
    const upload = screen.getByRole('radio', { name: 'Eigene Fotos' })
    await expect.element(upload).toBeDisabled()
    await screen.getByText(meanwhile).click()
    expect(onAwaiting).toHaveBeenLastCalledWith(awaits)
    stored.resolve()
    await expect.element(upload).toBeEnabled()
    expect(onAwaiting).toHaveBeenLastCalledWith(false)
    expect([options?.style, options?.photos?.collectionId]).toEqual([style, collection])
  },
)
