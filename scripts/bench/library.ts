/*
 * Makes up the content that the benchmarks run against: drafts, captured posts and pictures.
 * Documents go into the SQLite file of a data directory and pictures into its media folder, whose
 * file names are returned so that callers can ask for them or attach them to posts. Ids and names
 * follow from the index alone, which lets other benchmarks work out an id without reading the
 * library.
 */
import { cpSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { openDocumentStore } from '../../server/core/document-store.ts'

const caption =
  'Fünf Dinge, die dein Morgenritual ruhiger machen. Speichere dir den Beitrag für später. #morgen'

/** A believable slideshow of about 25 KB. */
export function benchDraft(id: string, slideCount = 10) {
  // The four text layers of a slide start at 0.1, 0.3, 0.5 and 0.7 of its height and are 0.1 high,
  // so they do not overlap. Their ids repeat from slide to slide.
  return {
    id,
    workspaceId: 'main',
    title: `Ruhiger Morgen ${id}`,
    language: 'de',
    theme: 'photo',
    caption,
    slides: Array.from({ length: slideCount }, (_, index) => ({
      schemaVersion: 2,
      title: `Schritt ${index + 1}: ein Glas Wasser`,
      body: caption,
      image: '',
      imagePrompt: 'Warm morning light on a kitchen table, a glass of water, soft shadows, natural colours',
      design: { textColor: '#ffffff', titleSize: 84, titleWeight: 700, overlay: 'medium' },
      layers: Array.from({ length: 4 }, (_, layer) => ({
        id: `layer-${layer}`,
        type: 'text',
        text: 'Mehr dazu auf der nächsten Folie',
        x: 0.1,
        y: 0.1 + layer * 0.2,
        width: 0.5,
        height: 0.1,
        visible: true,
        opacity: 1,
        rotation: 0,
      })),
    })),
    updatedAt: '2026-01-01T00:00:00.000Z',
  }
}

/**
 * Handles repeat after 400 posts: post 400 belongs to maker0 again, so 5000 posts give each maker
 * 12 or 13.
 */
function capturedPost(index: number) {
  // BigInt, because plain numbers of this size lie 1024 apart and neighbouring posts would end up
  // with the same id. The memory benchmark computes the same ids to write to these posts.
  const id = String(7_400_000_000_000_000_000n + BigInt(index))
  return {
    id,
    workspaceIds: ['main'],
    url: `https://www.tiktok.com/@maker${index % 400}/photo/${id}`,
    handle: `maker${index % 400}`,
    type: 'photo',
    caption: `${caption} ${index}`,
    views: index * 1234,
    likes: index * 99,
    observedAt: '2026-01-01T00:00:00.000Z',
    slides: Array.from({ length: 8 }, (_, slide) => `https://p16-sign.tiktokcdn.com/obj/${id}/${slide}.jpeg`),
    files: [{ index: 1, url: `/media/${id}-1.jpg` }],
    raw: { metricKind: 'profile-views', researchJobId: 'job-1', capturedSlides: 8 },
    blueprint: { slides: Array.from({ length: 8 }, () => ({ role: 'step', text: caption, style: caption })) },
  }
}

interface LibrarySize {
  posts: number
  drafts: number
  images: number
}

/** Fills a data directory as years of use would. */
export async function fillLibrary(data: string, { posts, drafts, images }: LibrarySize): Promise<string[]> {
  mkdirSync(join(data, 'media'), { recursive: true })
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  // One transaction for everything, instead of a commit for each of several thousand documents.
  store.transaction(() => {
    for (let index = 0; index < posts; index++) store.put('post', capturedPost(index))
    for (let index = 0; index < drafts; index++) store.put('draft', benchDraft(`draft-${index}`))
  })
  store.close()
  return fillPictures(join(data, 'media'), images)
}

/** A few noisy photographs under many names: to the service every name is another picture. */
async function fillPictures(folder: string, count: number): Promise<string[]> {
  // At most 12 pictures are really encoded, which is the slow part. With a count of 0 there are
  // none, and the loop below does not run either.
  const originals = await Promise.all(
    Array.from({ length: Math.min(count, 12) }, (_, index) =>
      sharp({
        create: {
          width: 1080,
          height: 1350,
          channels: 3,
          background: { r: index * 20, g: 120, b: 90 },
          noise: { type: 'gaussian', mean: 110, sigma: 25 },
        },
      })
        .jpeg({ quality: 85 })
        .toBuffer(),
    ),
  )
  return Array.from({ length: count }, (_, index) => {
    const name = `${String(index).padStart(8, '0')}-0000-4000-8000-000000000000.jpg`
    const file = join(folder, name)
    // Goes in order, so the originals are on disk before the first copy needs one. With 12 of
    // them, picture 12 is a copy of picture 0 and picture 25 one of picture 1.
    if (index < originals.length) writeFileSync(file, originals[index]!)
    else
      cpSync(
        join(folder, `${String(index % originals.length).padStart(8, '0')}-0000-4000-8000-000000000000.jpg`),
        file,
      )
    return name
  })
}
