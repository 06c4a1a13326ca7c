import { expect, test } from 'vitest'
import { captionLayout } from './compose-state.ts'

const alone = [
  { typed: [], main: 'tiktok' },
  { typed: ['instagram'], main: 'instagram' },
  { typed: ['instagram', 'tiktok'], main: 'tiktok' },
]
for (const { typed, main } of alone) {
  test(`further channels alone get the text of ${main} where ${typed.join(' and ') || 'nothing'} was written by hand`, () => {
    const isByHand = (field: string) => typed.includes(field)
    const layout = captionLayout({ channels: [], youtubeEnabled: false, hasTiktok: true, isByHand })
    expect(layout.main).toBe(main)
  })
}
