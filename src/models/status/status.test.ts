/*
 * Pins down how raw job data turns into status records. The first tests feed `makeStatus` directly
 * to check its fallback state, its progress arithmetic and the sorting into activity sections. A
 * table then runs the builders for the individual job kinds and compares selected fields of each
 * result. The last test gives the builders no job at all.
 */
import { describe, expect, test } from 'vitest'
import {
  copyStatus,
  creationStatus,
  ideasStatus,
  makeStatus,
  mobileCommandStatus,
  researchStatus,
  stickerStatus,
  videoRenderStatus,
} from './status.ts'
import { activitySection } from './status-states.ts'
import type { StatusRecord, StatusState } from './status-types.ts'

// The cast gets a value past the type checker that can still turn up at runtime, for instance in
// stored data. The fallback must be `uncertain`, since any other state would claim something about
// the work that is not known.
test('a state nobody knows is unclear and not a success', () => {
  expect(makeStatus('finished' as StatusState)).toMatchObject({
    state: 'uncertain',
    label: 'Unklar · bitte prüfen',
  })
})

/**
 * Progress is count divided by total: 3 of 10 gives 0.3. 12 of 10 is capped at 1 while `count`
 * stays 12. A total of 0 gives `null` instead of a division by zero. An empty string counts as 0,
 * but a missing or negative count becomes `null`, and progress with it. A progress given directly
 * is capped too, so 1.5 becomes 1.
 */
const progress = [
  { given: { count: 3, total: 10 }, count: 3, progress: 0.3 },
  { given: { count: 12, total: 10 }, count: 12, progress: 1 },
  { given: { count: 3, total: 0 }, count: 3, progress: null },
  { given: { count: '', total: 10 }, count: 0, progress: 0 },
  { given: { total: 10 }, count: null, progress: null },
  { given: { count: -1, total: 10 }, count: null, progress: null },
  { given: { progress: 1.5 }, count: null, progress: 1 },
]
// The rest pattern leaves `count` and `progress` in `expected`, which is compared as it stands.
// Another key added to a row would therefore be checked against the record as well.
for (const { given, ...expected } of progress) {
  test(`${JSON.stringify(given)} is ${expected.progress} done`, () => {
    expect(makeStatus('running', given)).toMatchObject(expected)
  })
}

test('the activity center sorts by what the user has to do', () => {
  // `as const` keeps the literal types; without it the array would be `string[]` and `makeStatus`
  // would not accept its elements.
  const sections = (
    ['waiting', 'running', 'needs-you', 'failed', 'uncertain', 'cancelled', 'succeeded'] as const
  ).map((state) => activitySection(makeStatus(state)))
  // Compared by position, so this list has to follow the order of the states above.
  expect(sections).toEqual(['running', 'running', 'attention', 'attention', 'attention', 'recent', 'recent'])
})

interface Case {
  name: string
  /**
   * Built while the table itself is evaluated, before any test runs. A builder that throws here
   * stops the whole file from loading instead of failing one test.
   */
  status: StatusRecord
  /**
   * Just the fields that matter to the case. `toMatchObject` ignores the others, also inside
   * `values`, so extra placeholders do not fail a row.
   */
  shows: Partial<StatusRecord>
}

/**
 * Some rows hinge on numbers. A search at 4 of 8 profiles expects progress 0.5 within step 2 of 3.
 * A title of 60 characters is cut to 47 plus an ellipsis. Nine images of six expect a `count` of
 * 6, whereas `makeStatus` alone keeps a count above its total, so `creationStatus` has to limit it
 * first. The failed phone commands share one `status`; their error text, in one row along with
 * `claimedAt`, leads to `uncertain`, `failed` or `cancelled`, so rewording such a message can
 * change the state and the offered action.
 */
const cases: Case[] = [
  {
    name: 'a search that checks views is at step 2 of 3',
    status: researchStatus({ status: 'running', phase: 'profiles', current: 4, total: 8 }),
    shows: { label: 'Läuft · Schritt {step} von {steps}', values: { step: 2, steps: 3 }, progress: 0.5 },
  },
  {
    name: 'the first counter that is there decides what a search found',
    status: researchStatus({ status: 'done', measured: 0, saved: 12 }),
    shows: { state: 'succeeded', label: 'Fertig', detail: 'Vorlagen gespeichert.' },
  },
  {
    name: 'a search that found nothing does not claim to have saved something',
    status: researchStatus({ status: 'done', measured: 0, saved: 0 }),
    shows: { state: 'succeeded', detail: 'Keine neuen Treffer für diese Suche.' },
  },
  {
    name: 'an interrupted connection lets the user go on, any other error starts again',
    status: researchStatus({ status: 'error', errorCode: 'bridge-interrupted' }),
    shows: { state: 'needs-you', next: 'Suche fortsetzen' },
  },
  {
    name: 'a creation in the queue waits whatever its own status says',
    status: creationStatus({
      status: 'running',
      queue: { position: 2, waitingFor: { id: 'a', title: 'x'.repeat(60) } },
    }),
    shows: { state: 'waiting', values: { title: `${'x'.repeat(47)}…`, position: 2 } },
  },
  {
    name: 'the head of the line does not wait',
    status: creationStatus({ status: 'pending', queue: { position: 1 } }),
    shows: { label: 'Wartet', detail: 'Startet gleich.' },
  },
  {
    name: 'more images than ordered still read as all',
    status: creationStatus({ status: 'running', phase: 'images', imageCount: 9, imageTotal: 6 }),
    shows: { count: 6, total: 6, progress: 1 },
  },
  {
    name: 'images cut off by a restart are unclear',
    status: creationStatus({ status: 'blocked', phase: 'images', error: 'native-process-unknown' }),
    shows: { state: 'uncertain', next: 'Erstellung öffnen' },
  },
  {
    name: 'a refused key asks for another one',
    status: creationStatus({ status: 'blocked', phase: 'reference', recovery: 'key' }),
    shows: { state: 'needs-you', next: 'KI-Key prüfen' },
  },
  {
    name: 'a locked keychain is named',
    status: creationStatus({ status: 'blocked', recovery: 'unlock', errorDetail: 'Entsperre ihn.' }),
    shows: { state: 'needs-you', detail: 'Entsperre ihn.' },
  },
  {
    name: 'pictures that wait for a sign-in lead to it',
    status: creationStatus({ status: 'needsReview', recovery: 'signin', missingPhotos: 2 }),
    shows: { state: 'needs-you', next: 'Entwurf öffnen', recovery: 'signin', values: { count: 2 } },
  },
  {
    name: 'a template that was not captured is opened in the browser',
    status: creationStatus({ status: 'blocked', phase: 'text', error: 'original-capture-failed' }),
    shows: { state: 'needs-you', next: 'Vorlage im Browser öffnen' },
  },
  {
    name: 'finished ideas are counted',
    status: ideasStatus({ status: 'completed', ideas: ['a', 'b'] }),
    shows: { label: 'Fertig · {count} Ideen', values: { count: 2 } },
  },
  {
    name: 'a copy job of an unknown status counts as failed',
    status: copyStatus({ status: 'lost' }),
    shows: { state: 'failed', next: 'Im Beitrag erneut starten' },
  },
  {
    name: 'a sticker without a clean edge says so',
    status: stickerStatus({ status: 'failed', error: 'invalid-sticker-alpha' }),
    shows: { reason: 'Der Hintergrund ließ sich nicht sauber entfernen.' },
  },
  {
    name: 'a phone command without a result may have been carried out',
    status: mobileCommandStatus({ status: 'failed', error: 'Der Mac hat noch kein Ergebnis gemeldet.' }),
    shows: { state: 'uncertain', next: 'Auf dem Mac prüfen' },
  },
  {
    name: 'so may one that was cut off after the Mac took it',
    status: mobileCommandStatus({
      status: 'failed',
      claimedAt: 1,
      error: 'Die Handy-Verbindung wurde getrennt. Bereits gestartete Vorgänge bleiben auf dem Mac sichtbar.',
    }),
    shows: { state: 'uncertain', next: 'Auf dem Mac prüfen' },
  },
  {
    name: 'one that the Mac never took can be sent again',
    status: mobileCommandStatus({ status: 'failed', error: 'Der Auftrag ist abgelaufen.' }),
    shows: { state: 'failed', next: 'Erneut senden' },
  },
  {
    name: 'a post that the computer had sent before is neither unclear nor offered a third time',
    status: mobileCommandStatus({
      status: 'failed',
      error: 'These slides were already sent or reported. Nothing is sent twice.',
    }),
    shows: { state: 'cancelled', label: 'Slides schon gepostet', next: '' },
  },
  {
    name: 'nor is one that goes out from the computer at that moment',
    status: mobileCommandStatus({
      status: 'failed',
      error: 'A newer attempt is already running for this publication. Open the saved attempt.',
    }),
    shows: { state: 'cancelled', label: 'Übersprungen', next: '' },
  },
  {
    name: 'one that was refused while another post was being sent can be sent again',
    status: mobileCommandStatus({
      status: 'failed',
      error:
        '„Neue Marmelade“ wird gerade veröffentlicht. Öffne den Fortschritt; ein zweiter Versand wird nicht gestartet.',
    }),
    shows: {
      state: 'failed',
      reason: expect.stringContaining('wird gerade veröffentlicht'),
      next: 'Erneut senden',
    },
  },
  {
    name: 'one that may be out is looked at on the Mac',
    status: mobileCommandStatus({
      status: 'failed',
      error: 'Dieser Versuch läuft bereits oder muss geprüft werden. Kein erneuter Versand.',
    }),
    shows: { state: 'uncertain', next: 'Auf dem Mac prüfen' },
  },
  {
    name: 'a render with an error failed, even when it says it is done',
    status: videoRenderStatus({ done: true, error: 'ffmpeg' }),
    shows: { state: 'failed' },
  },
]

describe('jobs', () => {
  for (const { name, status, shows } of cases) {
    test(name, () => expect(status).toMatchObject(shows))
  }

  // "Done" for a job without data would tell the user that work was finished which may never have
  // run. The exact state is left to each builder.
  test('a job that is not there is never a success', () => {
    const builders = [
      researchStatus,
      creationStatus,
      ideasStatus,
      copyStatus,
      stickerStatus,
      mobileCommandStatus,
      videoRenderStatus,
    ]
    // Each builder has to accept `undefined` and still return a record; throwing fails the test
    // too. The loop ends at the first failure, so later builders are not reached. A new builder is
    // covered once it is added to the list by hand.
    for (const build of builders) expect(build(undefined).state).not.toBe('succeeded')
  })
})
