import { CREATOR_FORMATS } from '../../src/models/creator/creator-formats.ts'
import { CREATOR_MOODS, CREATOR_STYLES } from '../../src/models/creator/creator-looks.ts'
import { createPreviewDeck } from '../../src/models/creator/preview-deck.ts'
import {
  CONTENT_LANGUAGE_CODES,
  formatContentDate,
  formatContentNumber,
} from '../../src/models/language/content-language.ts'
import { contentLanguageCheck } from '../../src/models/language/detect-language.ts'
import { measureCaption } from '../../src/models/publishing/caption-length.ts'
import { CHANNEL_CAPABILITIES } from '../../src/models/publishing/channel-capabilities.ts'
import { composeCaption, reviewedCopyHash } from '../../src/models/publishing/publication-copy.ts'
import { publicationStatusLabel } from '../../src/models/publishing/publication-messages.ts'
import { publicationStatus } from '../../src/models/status/publication-status.ts'

/** What the shared rules answer to many inputs, for comparing the programs that run them. */
export async function modelResults(): Promise<Record<string, unknown>> {
  const decks = CREATOR_FORMATS.flatMap(({ value: format }) =>
    CREATOR_STYLES.flatMap(({ id: style }) =>
      CREATOR_MOODS.map(({ id: mood }) =>
        createPreviewDeck({ format, language: 'en', slideCount: 4, creatorOptions: { style, mood } }),
      ),
    ),
  )
  const caption = 'Fünf Ideen für ruhige Abende 👩‍🍳 #Küche #küche #über_uns\n\n#Straße #STRASSE'
  const publication = {
    status: 'uncertain',
    channels: {
      tiktok: { status: 'published', url: 'https://www.tiktok.com/@radarez/photo/73?x=1' },
      instagram: { status: 'uncertain' },
    },
  }
  return {
    decks,
    copyHashes: await Promise.all(
      decks.map((slides) => reviewedCopyHash({ title: `${caption}\u2028`, slides })),
    ),
    captions: [composeCaption(caption, 'İstanbul istanbul Ideen'), contentLanguageCheck(caption, 'en')],
    captionLengths: Object.values(CHANNEL_CAPABILITIES).map((channel) =>
      measureCaption(caption, channel.caption),
    ),
    formats: CONTENT_LANGUAGE_CODES.map((code) => [
      formatContentNumber(1234567.891, code),
      formatContentDate('2026-10-05T12:00:00Z', code),
    ]),
    publications: [publicationStatus(publication), publicationStatusLabel(publication)],
  }
}
