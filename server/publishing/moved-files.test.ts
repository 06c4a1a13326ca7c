import { expect, test } from 'vitest'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { withMovedFiles } from './moved-files.ts'

test('pictures and music follow the library, and everything else of the record stays', () => {
  const record = (data: string) =>
    ({
      id: 'a',
      reviewToken: 'seen',
      fingerprint: 'f',
      caption: '/old/publications/a/slide-1.png',
      imagePaths: [`${data}/publications/a/slide-1.png`, '/old/publications/b/slide-2.png'],
      youtubeMusic: {
        id: 'calm',
        sourceUrl: 'https://music.test',
        assetPath: `${data}/music-library/calm.mp3`,
      },
    }) as unknown as StoredPublication
  expect(withMovedFiles(record('/old'), '/new')).toEqual(record('/new'))
  expect(withMovedFiles(record('/new'), '/new')).toBeNull()
})
