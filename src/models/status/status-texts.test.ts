/*
 * Checks the wording of status records in German and English, from the builder through to the
 * translated text. Each row of the table holds a finished record and the sentence expected in both
 * languages, so singular and plural forms, placeholders and separators are compared as a user
 * would read them. The side-effect import of the English texts stands beside `translate`, which
 * gets the locale per call.
 */
import { expect, test } from 'vitest'
import '../../locales/english-texts.ts'
import { translate } from '../../locales/translate.ts'
import { publicationStatus } from './publication-status.ts'
import { creationStatus, ideasStatus, researchStatus } from './status.ts'
import type { StatusRecord } from './status-types.ts'

/**
 * Empty parts are dropped before translating, so a record with just a label reads "Fertig" with no
 * trailing separator. All three parts share the same `values`.
 */
const reads = (status: StatusRecord, locale: string) =>
  [status.label, status.detail, status.reason]
    .filter(Boolean)
    .map((text) => translate(locale, text, status.values))
    .join(' | ')

const done = { status: 'published', providerVideoId: 'a' }

/**
 * The title „Fünf Tipps“ stays German in the English text because it arrives through `values`, not
 * as a text to translate. The 6 in "4 of 6 ideas" is absent from the input, so `ideasStatus`
 * supplies it.
 */
const counted: [name: string, status: StatusRecord, german: string, english: string][] = [
  ['1 template', researchStatus({ status: 'done', found: 1 }), 'Fertig · 1 Vorlage', 'Done · 1 template'],
  [
    '12 templates',
    researchStatus({ status: 'done', found: 12 }),
    'Fertig · 12 Vorlagen',
    'Done · 12 templates',
  ],
  [
    'no idea yet',
    ideasStatus({ status: 'running', ideas: [] }),
    'Läuft | Passende Themen werden erstellt',
    'Running | Creating matching topics',
  ],
  [
    '1 idea so far',
    ideasStatus({ status: 'running', ideas: [1] }),
    'Läuft | 1 Idee ist bereit · weitere folgen',
    'Running | 1 idea ready · more coming',
  ],
  ['1 idea', ideasStatus({ status: 'completed', count: 1 }), 'Fertig · 1 Idee', 'Done · 1 idea'],
  [
    'some ideas',
    ideasStatus({ status: 'partial', count: 4 }),
    'Fertig · 4 von 6 Ideen',
    'Done · 4 of 6 ideas',
  ],
  ['no ideas', ideasStatus({ status: 'completed', ideas: [] }), 'Fertig', 'Done'],
  [
    'a place in the queue',
    creationStatus({ queue: { position: 2, waitingFor: { title: 'Fünf Tipps' } } }),
    'Wartet · Platz 2 | Wartet, bis „Fünf Tipps“ fertig ist · Platz 2',
    'Waiting · #2 | Waiting for “Fünf Tipps” to finish · #2',
  ],
  ['1 live channel', publicationStatus({ youtube: done }).status, 'Live · YouTube', 'Live · YouTube'],
  [
    '2 running channels',
    publicationStatus({ channels: { tiktok: { status: 'uploading' }, instagram: { status: 'submitting' } } })
      .status,
    'Läuft · 2 Kanäle | Wird zu TikTok hochgeladen',
    'Running · 2 channels | Uploading to TikTok',
  ],
]
for (const [name, status, german, english] of counted) {
  test(`${name} reads well in both languages`, () => {
    expect(reads(status, 'de')).toBe(german)
    expect(reads(status, 'en')).toBe(english)
  })
}
