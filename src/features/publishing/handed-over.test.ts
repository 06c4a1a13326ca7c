/*
 * Checks, against a stubbed `fetch`, when `outcomeOf` takes an earlier post of the same slideshow
 * for the one just handed over.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { outcomeOf, standing } from './handed-over.ts'

beforeEach(() => {
  vi.stubGlobal('document', Object.assign(new EventTarget(), { hidden: false }))
  vi.stubGlobal('window', new EventTarget())
})
afterEach(() => vi.unstubAllGlobals())

test.each([
  { what: 'is prepared anew', now: { createdAt: '2026-12-02', status: 'published' }, isTaken: true },
  { what: 'waited to be sent, and goes out', was: 'ready', now: { status: 'published' }, isTaken: true },
  { what: 'is found to be live', now: { status: 'published' }, isTaken: false },
  { what: 'stands as before', now: {}, isTaken: false },
])(
  'where an earlier post $what, a phone knows what became of its own',
  async ({ was = 'blocked', now, isTaken }) => {
    const earlier = { id: 'first', draftId: 'deck', createdAt: '2026-12-01', status: was }
    const publications = [{ ...earlier, ...now }]
    // Both reads get this one answer; without items no command is open, so `take` accepts the
    // first look.
    vi.stubGlobal('fetch', async () => Response.json({ items: [], publications }))
    // Gives `first@2026-12-01 blocked`, whose name stays known when it turns `published`; an entry
    // ending in ` ready` doesn't, so that post counts as taken.
    const before = standing([earlier as ListedPublication], 'deck')
    const outcome = await outcomeOf({ workspaceId: 'main', draftId: 'deck', before })
    expect(outcome?.taken?.id).toBe(isTaken ? 'first' : undefined)
    // Any changed status rules out undone, even where nothing was taken.
    expect(outcome?.isUndone).toBe(!('status' in now))
  },
)
