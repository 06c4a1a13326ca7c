import { readFile } from 'node:fs/promises'
import type { SlideDesign } from '../../src/models/slide/slide-types.ts'
import type { RunningService } from './start-service.ts'

const photos = new URL('../../public/ui/starter/', import.meta.url)

const outlined: SlideDesign = {
  titleTextLook: 'tiktok-classic',
  titleFontStyle: 'tiktok-sans',
  titleFontWeight: 700,
  titleColor: '#ffffff',
  titleAlign: 'center',
  titleFontSize: 92,
  titleX: 0.08,
  titleY: 0.12,
  titleWidth: 0.84,
  titleHeight: 0.3,
  overlay: 'none',
}

const DECKS: [title: string, photos: string[]][] = [
  ['What changed when I read before bed', ['books-01', 'evening-1', 'books-02', 'books-03']],
  ['A slow Sunday in eight pictures', ['dusk-01', 'dusk-02', 'dusk-03', 'dusk-04', 'dusk-05']],
  ['Nobody tells you this about cold water', ['freeze-01', 'freeze-02', 'freeze-03', 'freeze-04']],
  ['5 quiet habits that fixed my mornings', ['mindful-1', 'mindful-2', 'home-1', 'food-1']],
]

/**
 * Fills a brand with slideshows as a person would have made them; the last one is the newest. Each slide that is posted
 * takes the browser and the service more than a second of computing, so they are short unless a test needs more.
 */
export async function saveDemoDrafts(service: RunningService, longest = 2): Promise<void> {
  for (const [title, names] of DECKS) {
    const slides = []
    for (const [index, name] of names.slice(0, longest).entries()) {
      const photo = await readFile(new URL(`${name}.jpg`, photos))
      const data = `data:image/jpeg;base64,${photo.toString('base64')}`
      const { body } = await service.request('/api/vault', { body: { data, name } })
      slides.push({ title: index === 0 ? title : '', body: '', image: body.url, design: outlined })
    }
    const { status, body } = await service.request('/api/drafts', { body: { title, slides } })
    if (status >= 300) throw new Error(JSON.stringify(body))
  }
}
