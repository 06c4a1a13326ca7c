/*
 * Checks without a running service how remix options are read, refused and compared, and which
 * stage and sources a job shows. Most cases stand in tables, one test per row.
 */
import { expect, test } from 'vitest'
import type { CreationJob } from '../../src/models/creation/creation-job.ts'
import { publicRemix } from './remix-details.ts'
import { hasRemixOptions, normalizeRemixOptions, sameRemixOptions } from './remix-options.ts'

const defaults = normalizeRemixOptions({})

/**
 * The highlight has 303 characters as sent but exactly 300 once its white space is reduced, so it
 * must pass. An empty mode falls back to "format", and "2" becomes a number.
 */
const taken: [given: object, stored: object][] = [
  [
    { mode: '', variants: '2', highlight: ` a\n ${'b'.repeat(298)} ` },
    { mode: 'format', variants: 2 },
  ],
  [{ mode: 'faithful', sourceLanguage: true }, { sourceLanguage: true }],
  [{ instructions: '   ' }, defaults],
]
for (const [given, stored] of taken) {
  test(`${JSON.stringify(given).slice(0, 60)} is taken`, () =>
    expect(normalizeRemixOptions(given)).toMatchObject(stored))
}

/**
 * An empty "variants" is not a missing one: it turns into 0 and is refused. The texts are one
 * character over their limits.
 */
const refused: [given: object, message: string][] = [
  [{ mode: 'remix' }, 'Unbekannter Remix-Modus.'],
  [{ variants: '' }, 'Es sind eine oder zwei Varianten möglich.'],
  [{ highlight: 'x'.repeat(301) }, 'höchstens 300 Zeichen'],
  [{ keepHook: 'no' }, 'muss an oder aus sein'],
  [{ instructions: 'x'.repeat(601) }, 'höchstens 600 Zeichen'],
]
for (const [given, message] of refused) {
  test(message, () => expect(() => normalizeRemixOptions(given)).toThrow(message))
}

test('only what changes the result makes another version', () => {
  // Missing fields compare like their defaults, and the language of the screens plays no part.
  expect(sameRemixOptions({ mode: 'format' }, { ...defaults, uiLanguage: 'en' })).toBe(true)
  expect(sameRemixOptions(defaults, { ...defaults, photos: 'mood' })).toBe(false)
  expect(hasRemixOptions({ uiLanguage: 'de', language: 'en' })).toBe(false)
})

/**
 * The third row has running text and pictures at once; the phase decides.
 */
const stages: [job: Partial<CreationJob>, stage: string][] = [
  [{ status: 'preparing' }, 'read'],
  [{ phase: 'reference', textGenerationStatus: 'running' }, 'write'],
  [{ phase: 'images', imageTotal: 6, imageCount: 5, textGenerationStatus: 'running' }, 'build'],
  [{ phase: 'images', imageTotal: 6, imageCount: 6 }, 'check'],
  [{ status: 'completed', phase: 'images' }, 'done'],
]
for (const [job, stage] of stages) {
  test(`${JSON.stringify(job)} is at the stage "${stage}"`, () =>
    expect(publicRemix({ remix: defaults, ...job } as CreationJob, null)?.stage).toBe(stage))
}

test('an original that was left out gives its role to no other slide', () => {
  // Source 1 is missing on purpose, so roles must follow the structure and not the template's
  // numbering.
  const structure = [
    { sourceIndex: 0, role: 'hook' },
    { sourceIndex: 2, role: 'proof' },
  ]
  const job = { remix: defaults, remixRequest: { structure } } as CreationJob
  expect(publicRemix(job, null)).toMatchObject({ sources: [0, 2], roles: ['hook', 'proof'] })
})
