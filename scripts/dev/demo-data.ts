import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { openDocumentStore } from '../../server/core/document-store.ts'
import type { Publication } from '../../src/models/publishing/publication-types.ts'
import type { SlideDesign } from '../../src/models/slide/slide-types.ts'
import { saveCapturedPosts } from '../../tests/support/captured-posts.ts'
import { fillWithResults } from '../../tests/support/posted-results.ts'
import { planDemoPosts } from './demo-plan.ts'

interface DemoDeck {
  title: string
  format: string
  language: string
  caption: string
  /** Starter photos, one for each slide. */
  photos: string[]
  texts: [title: string, body: string][]
  design?: SlideDesign
}

interface DemoBrand {
  profile: { name: string; [field: string]: unknown }
  decks: DemoDeck[]
}

const onPhoto: SlideDesign = {
  ink: '#ffffff',
  titleTextLook: 'tiktok-classic',
  titleFontSize: 84,
  titleColor: '#ffffff',
  bodyColor: '#ffffff',
  overlay: 'light',
}
const onPaper: SlideDesign = {
  background: '#f4efe6',
  ink: '#2b2622',
  imagePlacement: 'top',
  titleFontStyle: 'dm-serif-display',
  titleFontSize: 68,
}

const brands: DemoBrand[] = [
  {
    profile: {
      id: 'main',
      name: 'Loma Skin',
      benefit: 'Calm skincare routines with three products instead of twelve',
      website: 'https://example.com',
      topics: ['morning routines', 'sensitive skin', 'slow living'],
      colors: ['#2f5d50', '#f4efe6', '#d98b5f'],
      cta: 'Save this for tonight',
      contentLanguage: 'en',
    },
    decks: [
      {
        title: 'Five quiet habits that changed my skin',
        format: 'Liste',
        language: 'en',
        caption: 'Number four costs nothing. #skincare #slowliving',
        photos: ['skincare-1', 'mindful-1', 'evening-1', 'skincare-2', 'outdoor-1'],
        texts: [
          ['Five quiet habits that changed my skin', ''],
          ['1. Cold water', 'Ten seconds, every morning'],
          ['2. One towel a week', 'For the face only'],
          ['3. Sunscreen indoors', 'Windows let the light in'],
          ['4. Sleep before midnight', 'It is free'],
        ],
        design: onPhoto,
      },
      {
        title: 'What I stopped buying',
        format: 'How-to',
        language: 'en',
        caption: 'Three things fewer on the shelf.',
        photos: ['home-1', 'money-1', 'selfgrowth-1'],
        texts: [
          ['What I stopped buying', 'and what I use instead'],
          ['Toner', 'Water does the same'],
          ['Eye cream', 'My day cream is allowed there'],
        ],
        design: onPaper,
      },
    ],
  },
  {
    profile: {
      id: 'feinkost',
      name: 'Donaudampfschifffahrts-Feinkostmanufaktur',
      benefit: 'Eingemachtes aus Streuobstwiesen',
      topics: ['Obstbaumschnittgutverwertung', 'Marmelade'],
      contentLanguage: 'de',
    },
    decks: [
      {
        title: 'Rindfleischetikettierungsüberwachungsaufgabenübertragungsgesetz einfach erklärt',
        format: 'Erklärung',
        language: 'de',
        caption: 'Lange Wörter, kurze Antworten. #lebensmittel',
        photos: ['food-1', 'food-2'],
        texts: [
          [
            'Lebensmittelunverträglichkeitsselbsthilfegruppen',
            'Wo du in deiner Nähe eine findest und was dich beim ersten Treffen erwartet',
          ],
          ['Mindesthaltbarkeitsdatumsüberschreitung', 'Riechen, schauen, probieren: meistens ist alles gut.'],
        ],
        design: onPhoto,
      },
    ],
  },
  { profile: { id: 'empty', name: 'Nothing here yet' }, decks: [] },
]

interface DemoTarget {
  url: string
  data: string
  root: string
  /** For those who read the pages, and look at no picture. */
  inPlainColours?: boolean
}

/** Fills a running service through its own routes, the awkward cases included. */
export async function fillWithDemoData({ url, data, root, inPlainColours }: DemoTarget): Promise<void> {
  async function post<Reply>(path: string, workspace: string, body: object): Promise<Reply> {
    const reply = await fetch(url + path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', 'X-Dividaro-Workspace': workspace },
      body: JSON.stringify(body),
    })
    if (!reply.ok) throw new Error(`${path}: ${reply.status} ${await reply.text()}`)
    return (await reply.json()) as Reply
  }

  async function upload(photo: string, workspace: string): Promise<string> {
    const bytes = await readFile(join(root, 'public/ui/starter', `${photo}.jpg`))
    const picture = { name: photo, data: `data:image/jpeg;base64,${bytes.toString('base64')}` }
    return (await post<{ url: string }>('/api/vault', workspace, picture)).url
  }

  const drafts: { id: string; title: string; workspaceId: string }[] = []
  const covers: string[] = []
  for (const { profile, decks } of brands) {
    const workspace = String(profile.id)
    await post('/api/workspaces', 'main', profile)
    for (const { photos, texts, design, ...deck } of decks) {
      const images = await Promise.all(photos.map((photo) => upload(photo, workspace)))
      covers.push(...images)
      const slides = texts.map(([title, body], index) => ({ title, body, image: images[index], design }))
      drafts.push(await post('/api/drafts', workspace, { ...deck, theme: 'photo', slides }))
    }
  }
  storeFailedPublication(data, drafts[0]!, covers.slice(0, 5))
  await captureDemoPosts(data, drafts[0]!.workspaceId)
  await planDemoPosts({ data, root, post, upload, design: onPhoto, inPlainColours })
  storeResults(data, covers)
}

/** A month of posts with their numbers: no platform gives any here. */
function storeResults(data: string, covers: readonly string[]): void {
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  fillWithResults(store, { posts: 60, covers })
  store.close()
}

/** As if searches had found them: there is no platform to search. */
async function captureDemoPosts(data: string, workspaceId: string): Promise<void> {
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  await saveCapturedPosts({ store, data }, 130, { workspaceId })
  store.close()
}

/** Written past the routes: none of them fails on demand. */
function storeFailedPublication(
  data: string,
  draft: { id: string; title: string; workspaceId: string },
  images: string[],
): void {
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  const at = new Date(Date.now() - 3_600_000).toISOString()
  const publication: Publication = {
    id: '0b5b7a3e-0000-4000-8000-000000000001',
    workspaceId: draft.workspaceId,
    draftId: draft.id,
    draftHash: '',
    fingerprint: 'demo',
    reviewToken: null,
    createdAt: at,
    updatedAt: at,
    title: draft.title,
    captions: { tiktok: 'Number four costs nothing.', instagram: 'Number four costs nothing.' },
    tiktokTitle: draft.title,
    targets: {},
    images,
    imageHashes: [],
    transport: 'desktop',
    status: 'blocked',
    channels: {
      instagram: {
        status: 'blocked',
        phase: 'upload',
        error: 'Instagram hat die Anmeldung beendet.',
        updatedAt: at,
      },
      tiktok: { status: 'ready', updatedAt: at },
    },
  }
  store.put('publication', publication)
  store.close()
}
