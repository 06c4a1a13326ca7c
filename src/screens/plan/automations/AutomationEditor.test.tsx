/*
 * Tests the automation editor in a real browser, and at the end the card that follows once an
 * automation is started. openEditor answers the requests for the AI setup, renders the editor with
 * plain data and fills in a topic; each editor test then goes on by the visible German names.
 * Tests that upload photos replace fetch a second time, after the editor is open, so that they see
 * only the requests from then on. The last test does without openEditor and plays the start by
 * rendering again.
 */
import type { ComponentProps } from 'react'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { slowClock } from '../../../../tests/support/slow-clock.ts'
import { refreshAiSetup } from '../../../clients/ai-setup.ts'
import { type AutomationInput, automationDefaults } from '../../../clients/automations-client.ts'
import { pageWorks } from '../../../clients/page-work.ts'
import { OPEN_SETUP_EVENT } from '../../../clients/setup-marks.ts'
import { userTimeZone } from '../../../clients/user-time-zone.ts'
import { Button } from '../../../kit/Button.tsx'
import { keepFocusInPlace } from '../../../kit/floating/lost-focus.ts'
import { ignoreStrayPresses } from '../../../kit/stray-presses.ts'
import type { ImageCollection } from '../../../models/collections/image-collection.ts'
import type { SlideFormat } from '../../../models/decks/slide-format.ts'
import type { ListedAutomation } from '../../../models/planning/automation-views.ts'
import type { PostingRhythm } from '../../../models/planning/posting-rhythm.ts'
import { starterCatalog } from '../../../models/starter/starter-gallery.ts'
import { AutomationCard } from './AutomationCard.tsx'
import { AutomationEditor } from './AutomationEditor.tsx'

// Puts the real fetch back, even after a test that stubbed it twice.
afterEach(() => {
  vi.unstubAllGlobals()
})

/**
 * The parameters are positional: a test that needs only rhythms passes undefined for setup and so
 * keeps OpenAI as the preferred provider for text and images.
 */
async function openEditor(
  change: Partial<AutomationInput> = {},
  configured: Record<string, boolean> = {},
  setup: object = { preferences: { textProvider: 'openai', imageProvider: 'openai' } },
  rhythms: PostingRhythm[] = [],
  collections: ImageCollection[] = [],
  automations: ListedAutomation[] = [],
  formats: SlideFormat[] = [],
) {
  // Has to stand before refreshAiSetup, whose requests it answers. Addresses with 'ai/providers'
  // get the setup, all others the configured keys.
  vi.stubGlobal('fetch', async (address: string) =>
    Response.json(String(address).includes('ai/providers') ? setup : { configured, statuses: {} }),
  )
  await refreshAiSetup()
  const defaults = automationDefaults({
    workspace: {},
    timezone: 'UTC',
    templateId: 'money-habits',
    locale: 'de',
  })
  // A shallow merge: a test that changes look replaces all of it, which is why templateIds and
  // formatIds are given together.
  const initial = { ...defaults, ...change }
  const onClose = vi.fn()
  const none = { collections, automations, formats, rhythms, nextTopic: null, automationId: null }
  const unused = { onSaved() {}, onRhythmSaved() {}, onEditTimes() {}, onOpenDraft() {} }
  // Reloading brings nothing new, so the editor knows only the collections that were passed in and
  // what it adds itself.
  const reads = { readState: async () => null, reloadCollections: async () => {} }
  await render(<AutomationEditor {...none} {...unused} {...reads} initial={initial} onClose={onClose} />)
  await page.getByRole('textbox', { name: 'Deine Themen' }).fill('Kaffee')
  return { onClose }
}

/** The dialog of an earlier test may still be fading. */
const photoInput = () => page.getByRole('dialog').element().querySelector('input[type="file"]')!

test('whoever still needs an AI connects it from the editor, and loses nothing that they typed', async () => {
  const { onClose } = await openEditor()
  await page.getByRole('button', { name: /Prüfen/ }).click()
  // The listener is there before the click, as the event isn't repeated for latecomers, and goes
  // after the first one, so that it doesn't reach into later tests.
  const opened = vi.fn()
  addEventListener(OPEN_SETUP_EVENT, opened, { once: true })
  await page.getByRole('button', { name: 'KI-Einrichtung öffnen' }).click()
  expect(opened.mock.lastCall?.[0].detail).toEqual({ step: 'ai' })
  // The editor asks to be closed through onClose. As long as it hasn't, it stays rendered with its
  // topics.
  expect(onClose).not.toHaveBeenCalled()
})

test('whoever has the free ChatGPT plan reads that it makes no images, before photos go out in their place', async () => {
  // The provider has to be both preferred and signed in with the free plan, and the automation has
  // to want AI images, for the hint to have a reason.
  const preferences = { textProvider: 'chatgpt', imageProvider: 'chatgpt' }
  const chatgpt = { signedIn: true, plan: 'free' }
  const look = { templateIds: [], formatIds: [] }
  await openEditor({ images: 'ai', look }, { chatgpt: true }, { preferences, chatgpt })
  await page.getByRole('button', { name: /Prüfen/ }).click()
  await expect.element(page.getByText(/kostenlosen ChatGPT-Plan lassen sich keine Bilder/)).toBeVisible()
})

// The value is both the setup and the expectation: with a key for OpenAI the sentence about
// billing must be there, without one it must be missing.
test.each([true, false])(
  'AI images are said to be billed to a key where there is one: %s',
  async (openai) => {
    await openEditor({ images: 'ai', look: { templateIds: [], formatIds: [] } }, { openai })
    await page.getByRole('button', { name: /Look/ }).click()
    const line = page.getByText(/Das dauert länger als Fotos/)
    // Waiting for the line first keeps the false case honest: a sentence is also missing from a
    // line that hasn't been rendered yet.
    await expect.element(line).toBeVisible()
    expect(line.element().textContent.includes('Dein Key rechnet pro Nutzung ab.')).toBe(openai)
  },
)

test('what AI images show can be described in several words', async () => {
  await openEditor({ images: 'ai', look: { templateIds: [], formatIds: [] } })
  await page.getByRole('button', { name: /Look/ }).click()
  await page.getByRole('button', { name: 'Ort festlegen' }).click()
  const place = page.getByRole('textbox', { name: 'Szene und Umgebung' })
  // Typed key by key, unlike fill, which sets the text at once. A field that trimmed its value on
  // each change would turn “In ” into “In” and end up with “IneinerKüche”.
  await userEvent.type(place, 'In einer Küche')
  await expect.element(place).toHaveValue('In einer Küche')
})

test('a template too many takes the place of the first that was chosen, not of the last', async () => {
  const format = { id: 'sf-own', name: 'Eigene', language: 'de', preview: [], slideCount: 6 }
  const formats = [format] as unknown as SlideFormat[]
  const [first, second, third, fourth] = starterCatalog({ contentLanguage: 'de' })
  // Three gallery templates are chosen from the start, in this order. An own format is kept in
  // another list, formatIds, yet counts towards the same limit.
  const look = { templateIds: [first!.id, second!.id, third!.id], formatIds: [] }
  await openEditor({ look, language: 'de' }, {}, undefined, [], [], [], formats)
  await page.getByRole('button', { name: /Look/ }).click()
  await page.getByRole('button', { name: 'Alle', exact: true }).click()
  const card = (name: string) => page.getByRole('button', { name, exact: true })
  // The own format is chosen before the last template, so that it would be the one to go if the
  // newest choice were replaced. Afterwards both must be pressed and the first template must not.
  await card('Eigene').click()
  await card(fourth!.title).click()
  await expect.element(card(fourth!.title)).toHaveAttribute('aria-pressed', 'true')
  await expect.element(card('Eigene')).toHaveAttribute('aria-pressed', 'true')
  await expect.element(card(first!.title)).toHaveAttribute('aria-pressed', 'false')
})

test('posting times that were saved elsewhere name their place: nobody there lives by this clock', async () => {
  // One rhythm per channel, alike but for zone and time. The zone of the second is that of the
  // browser, so its time needs no place.
  const rhythm = { times: ['08:30'], weekdays: [1], cap: 4, enabled: true } as PostingRhythm
  const rhythms = [
    { ...rhythm, channel: 'tiktok' as const, timezone: 'Pacific/Kiritimati' },
    { ...rhythm, channel: 'instagram' as const, times: ['18:00'], timezone: userTimeZone() },
  ]
  await openEditor({ channels: ['tiktok', 'instagram'] }, {}, undefined, rhythms)
  await page.getByRole('button', { name: /Prüfen/ }).click()
  await expect.element(page.getByRole('checkbox', { name: '8:30 · Kiritimati' })).toBeInTheDocument()
  // The exact name matters here: without it, “18:00” followed by a place would match as well.
  await expect.element(page.getByRole('checkbox', { name: '18:00', exact: true })).toBeInTheDocument()
})

test('the first slide and the others keep their own photos when some are added, or the same for all are tried', async () => {
  // “Andere” comes first and is used by neither kind of slide, so an editor that fell back to the
  // first collection would be found out.
  const collections = ['Andere', 'Cover', 'Rest'].map((name) => ({
    ...{ id: `ic-${name}`, name },
    items: [{ id: name, url: `/api/vault/${name}.jpg`, source: 'upload' }],
  })) as ImageCollection[]
  const photos = { images: 'collection' as const, collections: { hook: 'ic-Cover', body: 'ic-Rest' } }
  await openEditor(photos, {}, undefined, [], collections)
  await page.getByRole('button', { name: /Look/ }).click()
  const rest = page
    .getByRole('radiogroup', { name: 'Alle weiteren Slides' })
    .getByRole('radio', { name: /Rest/ })
  const same = page.getByRole('switch', { name: 'Gleiche Bilder für alle Slides' })
  // On, the switch takes the separate choice for the other slides away; off again, it must bring
  // back “Rest” and not the photos of the cover.
  await same.click()
  await expect.element(rest).not.toBeInTheDocument()
  await same.click()
  await expect.element(rest).toBeChecked()

  // One answer does for both storing the file and adding it to the collection. The last address
  // then shows which collection got the photo.
  const stored = vi.fn(async (_address: string) => Response.json({ url: '/api/vault/new.jpg' }))
  vi.stubGlobal('fetch', stored)
  const chooser = photoInput()
  await userEvent.upload(chooser, new File(['photo'], 'new.jpg', { type: 'image/jpeg' }))
  await expect.poll(() => String(stored.mock.lastCall?.[0])).toContain('ic-Cover/add')
  // The button is enabled again once the upload is through. Only then does the check below say
  // something about the choice after it.
  await expect.element(page.getByRole('button', { name: /Fotos hierher ziehen/ })).toBeEnabled()
  await expect.element(rest).toBeChecked()
})

test('photos that are uploaded for a new automation don’t go out with another one', async () => {
  // The collection already belongs to another automation, for its first slide and the rest. Adding
  // to it would change what that one posts.
  const items = [{ id: 'im-1', url: '/api/vault/sea.jpg', source: 'upload' }]
  const collections = [{ id: 'ic-sea', name: 'Meer', items }] as ImageCollection[]
  const other = { id: 'au-sea', collections: { hook: 'ic-sea', body: 'ic-sea' } }
  const automations = [{ ...other, channels: [], schedule: {} }] as unknown as ListedAutomation[]
  await openEditor({}, {}, undefined, [], collections, automations)
  await page.getByRole('button', { name: /Look/ }).click()
  await page.getByRole('radio', { name: 'Eigene Fotos' }).click()
  await expect.element(page.getByRole('list', { name: 'Gewählte Bilder' })).toBeVisible()
  // The id is what a newly made collection gets. The same answer serves the other requests of the
  // upload, which need only the url.
  const service = vi.fn(async (_address: string) =>
    Response.json({ id: 'ic-new', url: '/api/vault/new.jpg' }),
  )
  vi.stubGlobal('fetch', service)
  const chooser = photoInput()
  await userEvent.upload(chooser, new File(['photo'], 'new.jpg', { type: 'image/jpeg' }))
  // Waits for a photo to be added to any collection. The next line then says to which, so that a
  // wrong one fails at once and shows its address.
  await expect.poll(() => String(service.mock.lastCall?.[0])).toMatch(/collections\/.*add/)
  expect(String(service.mock.lastCall?.[0])).toContain('ic-new/add')
})

test('whoever goes back to the photos of the template while their own are uploaded keeps those of the template', async () => {
  const items = [{ id: 'im-1', url: '/api/vault/sea.jpg', source: 'pinterest' }]
  // Has the id that the service gives below, so the editor can find the collection and its picture
  // although reloading brings nothing.
  const collections = [{ id: 'ic-new', name: 'Meer', items }] as ImageCollection[]
  const schedule = { source: 'own' as const, times: ['09:00'], weekdays: [1], timezone: 'UTC' }
  await openEditor({ schedule }, {}, undefined, [], collections)
  await page.getByRole('button', { name: /Look/ }).click()
  await page.getByRole('radio', { name: 'Eigene Fotos' }).click()
  // Holds the upload halfway: requests without 'collections' in their address wait for this
  // promise, so the choice below is sure to change while the photo is still on its way.
  const picture = Promise.withResolvers<void>()
  const service = vi.fn(async (address: string, _request?: RequestInit) => {
    if (!address.includes('collections')) await picture.promise
    return Response.json({ id: 'ic-new', url: '/api/vault/new.jpg', rhythms: [] })
  })
  vi.stubGlobal('fetch', service)
  const chooser = photoInput()
  await userEvent.upload(chooser, new File(['photo'], 'new.jpg', { type: 'image/jpeg' }))
  await page.getByRole('radio', { name: 'Fotos der Vorlage' }).click()
  picture.resolve()
  await expect.poll(() => String(service.mock.lastCall?.[0])).toContain('ic-new/add')
  // Adding the photo isn't the end of it: the choice could still be changed by what follows the
  // answer, so the test waits until the page has no work left.
  await expect.poll(pageWorks).toBe(false)
  // A look at the own photos and back: the uploaded collection is there to be chosen, but it was
  // not chosen on its owner's behalf.
  await page.getByRole('radio', { name: 'Eigene Fotos' }).click()
  await expect.element(page.getByRole('list', { name: 'Gewählte Bilder' })).toBeVisible()
  await page.getByRole('radio', { name: 'Fotos der Vorlage' }).click()
  await page.getByRole('button', { name: /Prüfen/ }).click()
  await page.getByRole('button', { name: 'Automation starten' }).click()
  // Joins the bodies of all requests so far, since starting may send more than one. Those without
  // a body read “undefined” and don't disturb the search.
  const sent = () => service.mock.calls.map(([, request]) => String(request?.body)).join()
  // First waits for any value of images, then checks which it is, so a wrong one fails at once
  // with the text that was sent.
  await expect.poll(sent).toMatch(/"images":"\w/)
  expect(sent()).toContain('"images":"starter"')
})

test('whoever starts the first automation by keyboard, and presses once more, doesn’t pause it', async () => {
  ignoreStrayPresses()
  keepFocusInPlace()
  slowClock(50)
  // Runs after a failure as well, so the event is sent however the test ends.
  onTestFinished(() => void dispatchEvent(new Event('repaired')))
  // Only what the card reads. Without delivery it doesn't post by itself, so no account is looked
  // up, and with a time in slots no warning appears.
  const automation = {
    ...{ id: 'a1', name: 'Tee', status: 'active', channels: ['tiktok'], runs: [], recentDrafts: [] },
    ...{ schedule: { source: 'rhythm' }, slots: { times: ['09:00'], timezone: 'UTC' } },
  }
  const onToggle = vi.fn()
  const props = { automation, onToggle } as unknown as ComponentProps<typeof AutomationCard>
  // The button goes and the card comes in the same render, so the focused element vanishes just as
  // the switch appears.
  const list = (isStarted: boolean) => (
    <main>
      {!isStarted && <Button>Automation starten</Button>}
      <ul>{isStarted && <AutomationCard {...props} />}</ul>
    </main>
  )
  const screen = await render(list(false))
  screen.getByRole('button').element().focus()
  await userEvent.keyboard(' ')
  await screen.rerender(list(true))
  // Focus has moved from the vanished button to the switch. The next space therefore lands on it,
  // and would pause the automation if the card passed every change on to onToggle.
  await expect.element(screen.getByRole('switch', { name: 'Aktiv' })).toHaveFocus()
  // With another key in between, it isn't taken for that of a hand that shakes.
  await userEvent.keyboard('{Shift} ')
  expect(onToggle).not.toHaveBeenCalled()
})
