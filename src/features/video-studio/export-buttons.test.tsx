/*
 * Drives the export panel and the pages of a planned reel in a real browser, against a service
 * that tests put into each situation through the filmService command. The first table lets a row's
 * exports run, disturbs them, compares the offered buttons and presses the main one to see that it
 * works. The last table takes one planned reel through changes of its film and compares three
 * pages rendered together. Rows share drafts that outlive a single test, so their order counts,
 * and module variables note the last export and the saved files.
 */
import '../../kit/tokens.css'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { commands, page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { FilmStep } from '../../../tests/support/film-service.ts'
import { aSlide, aVideo } from '../../../tests/support/video-projects.ts'
import {
  invalidatePublicationHistory,
  usePublicationHistory,
} from '../../clients/publication-history-client.ts'
import { loadProject, saveProject } from '../../clients/video-studio-client.ts'
import { useToastStack } from '../../kit/toast-stack.ts'
import { setCurrentLocale } from '../../locales/translate.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { projectFromSlides } from '../../models/video/project-reconcile.ts'
import type { VideoProject } from '../../models/video/video-project.ts'
import type { SlideLook } from '../../render/video/slide-assets.ts'
import { PostStepButtons } from '../publications/PostStepButtons.tsx'
import { useEditedPlan } from '../publishing/use-edited-plan.ts'
import { ExportButton } from './ExportButton.tsx'
import { VideoStudioPage } from './VideoStudioPage.tsx'

/**
 * The command runs outside the browser, so its type has to be declared here. Its result is
 * unknown: the tests compare it with false or put it into a path.
 */
declare module 'vitest/browser' {
  interface BrowserCommands {
    filmService(step: FilmStep): Promise<unknown>
  }
}

/**
 * These labels serve to find a button, to compare what is offered and as keys of comesOf, so they
 * have to match the German page to the letter.
 */
const START = 'Export starten'
const STOP = 'Abbrechen'
const SAVE = 'Video sichern'
const AGAIN = 'Noch einmal exportieren'

/** How an export goes, and what the page says then. */
const outcomes = {
  runs: { says: 'Video wird gerendert …', how: 'hangFfmpeg' },
  'lacks its program': {
    says: 'Für Videos fehlt auf diesem Mac das Programm ffmpeg. Du bekommst es samt ffprobe mit Homebrew (brew.sh): Gib im Terminal „brew install ffmpeg-full“ ein.',
    how: 'removeFfmpeg',
  },
  'fills the disk': {
    says: 'Auf diesem Computer ist kein Speicherplatz mehr frei. Es wurde nichts gespeichert.',
    how: 'fillDisk',
  },
  ends: { says: 'Video fertig', how: 'mend' },
} as const
type Outcome = keyof typeof outcomes

interface State {
  state: string
  /** Exports, one after the other. */
  exports?: readonly Outcome[]
  /**
   * Runs after all exports of the row and before the message and the buttons are checked.
   */
  meanwhile?: (studio: Studio) => Promise<unknown>
  says?: string
  /** The main one first. */
  offers: readonly string[]
}

async function reads(text: string): Promise<void> {
  // Looking for an element again and again computes far more.
  await expect.poll(() => document.body.textContent).toContain(text)
  // The text content also holds what is hidden and runs across elements, so the text still has to
  // be found in one element that can be seen.
  await expect.element(page.getByText(text)).toBeVisible()
}

/** Without waiting until its panel stands still. */
async function press(name: string): Promise<void> {
  // An exact match keeps a label from finding a longer text that contains it. The event has to
  // bubble to reach React and noteFile, and to be cancelable so that either can keep a link from
  // being followed.
  const button = page.getByText(name, { exact: true })
  await expect.element(button).toBeInTheDocument()
  button.element().dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }))
}
const OUTDATED = 'Danach wurde noch etwas geändert, was diesem Video fehlt.'
const picture = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="16"/>')}`

/**
 * The rows name film and LOST, which are declared further down. That works because they do so
 * inside functions that run with the tests, when the whole module has been evaluated.
 */
const states: State[] = [
  { state: 'not made yet', offers: [START] },
  { state: 'being made', exports: ['runs'], offers: [STOP] },
  { state: 'stopped', exports: ['runs'], meanwhile: () => press(STOP), offers: [START] },
  { state: 'refused without ffmpeg', exports: ['lacks its program'], offers: [START] },
  { state: 'refused by a full disk', exports: ['fills the disk'], offers: [START] },
  {
    state: 'refused as long as it had a recording that is lost',
    // The refused export has to leave nothing at the service. The last call shows the plain film
    // again, so the message about the recording no longer applies and the main button can make a
    // video.
    async meanwhile(studio) {
      await studio.show({ project: { ...film, audio: { ...film.audio, voiceOver: LOST } } })
      await press(START)
      await reads('Voice-over nicht gefunden.')
      await expect.poll(hasLeftNothing).toBe(true)
      await studio.show({})
    },
    offers: [START],
  },
  {
    state: 'cut off by a killed service',
    exports: ['runs'],
    meanwhile: () => commands.filmService('kill'),
    says: 'Der Export wurde unterbrochen. Starte ihn noch einmal.',
    offers: [START],
  },
  { state: 'finished', exports: ['ends'], offers: [SAVE, AGAIN] },
  {
    state: 'finished, and left',
    exports: ['ends'],
    // The new mount has none of the old component's state, so the finished video has to be found
    // again by its draft.
    meanwhile: (studio) => studio.reopen(),
    offers: [SAVE, AGAIN],
  },
  {
    state: 'finished, and stopped the next time',
    exports: ['ends', 'runs'],
    // Stopping the second export must not take away the video of the first, so saving stays the
    // main button.
    meanwhile: () => press(STOP),
    offers: [SAVE, AGAIN],
  },
  {
    state: 'finished, and refused the next time',
    exports: ['ends', 'lacks its program'],
    offers: [SAVE, AGAIN],
  },
  {
    state: 'finished, and cleared away since',
    exports: ['ends'],
    // The page still shows the link when the file goes, and learns of the loss by the press.
    // Pressing first would simply save the video.
    async meanwhile() {
      await clearAway()
      await press(SAVE)
    },
    says: 'Das fertige Video ist nicht mehr da. Exportiere es noch einmal.',
    offers: [START],
  },
  {
    state: 'finished before its film was changed',
    exports: ['ends'],
    // The video still exists but is no longer that of the film, so the two buttons change places:
    // exporting again becomes the main one.
    meanwhile: (studio) => studio.show({ project: { ...film, fades: { ...film.fades, audioInMs: 0 } } }),
    says: OUTDATED,
    offers: [AGAIN, SAVE],
  },
  {
    state: 'finished before its slideshow got a background',
    exports: ['ends'],
    // Here the project stays the same and just the look differs, which has to make the video
    // outdated as well.
    meanwhile: (studio) => studio.show({ image: picture }),
    says: OUTDATED,
    offers: [AGAIN, SAVE],
  },
]

/** The smallest that there is. */
const film = aVideo(
  [
    { durationMs: 500, transition: 'cut' },
    { durationMs: 500, slideIndex: 0 },
  ],
  { export: { preset: 'instagram', fps: 30, srt: false } },
)
/**
 * The id is drawn at random, so no stored file belongs to it. From offset 0 its 900 ms fit into
 * the film's two shots of 500 ms each.
 */
const LOST = { fileId: crypto.randomUUID(), name: 'Stimme.wav', durationMs: 900, offsetMs: 0, media: null }

/** Where the service tells of the export that was rendered last. */
let lastExport = ''
/**
 * Asking does not disturb the note: this address does not end in /render, so the fetch spy leaves
 * lastExport as it is.
 */
const hasLeftNothing = async () => (await fetch(lastExport)).status === 404

/** The service keeps a film for some hours. */
function clearAway(): Promise<Response> {
  // The link to the finished video has to be on the page, or this throws. Its address ends in
  // "video", and the same address with "cancel" instead takes the export away.
  const { href } = document.querySelector<HTMLAnchorElement>('.video-export > a')!
  const headers = { 'Content-Type': 'application/json' }
  return fetch(href.replace(/video$/, 'cancel'), { method: 'POST', body: '{}', headers })
}

/** The addresses of the files that were saved. */
let saved: string[] = []
/**
 * Listens on the window, so the page's own handlers have run before it. A click they have
 * prevented saves nothing and is not noted. For others the download is stopped and the address
 * kept for comesOf to fetch.
 */
function noteFile(event: MouseEvent): void {
  const link = (event.target as Element).closest('a')
  if (!link || event.defaultPrevented) return
  event.preventDefault()
  saved.push(link.href)
}

beforeAll(() => {
  setCurrentLocale('de')
  return commands.filmService('start')
})
afterAll(() => commands.filmService('end'))
// Undoes what the test before did to the service, before anything is rendered.
beforeEach(async () => {
  saved = []
  await commands.filmService('mend')
  // The real function has to be taken before the spy replaces it, or the spy would call itself
  // without end.
  const { fetch } = window
  vi.spyOn(window, 'fetch').mockImplementation((path, options) => {
    // The address of an export is what stands before /render: "/a/7/render" gives "/a/7". Any
    // other request does not match and keeps the address noted before.
    lastExport = /^.*(?=\/render$)/.exec(String(path))?.[0] ?? lastExport
    return fetch(path, options)
  })
  // Nobody looks at the pictures, which take most of the time.
  const tiny = new OffscreenCanvas(9, 16)
  // A canvas that has no rendering context can refuse to be converted. The blob also has to be
  // made before the next spy replaces the method.
  tiny.getContext('2d')
  const drawn = await tiny.convertToBlob()
  vi.spyOn(OffscreenCanvas.prototype, 'convertToBlob').mockResolvedValue(drawn)
  window.addEventListener('click', noteFile)
  document.documentElement.style.opacity = '0'
})
// Gives back the real fetch, which the next beforeEach takes hold of again, and undoes the spies
// that a test has set itself.
afterEach(() => {
  vi.restoreAllMocks()
  window.removeEventListener('click', noteFile)
})

type Studio = Awaited<ReturnType<typeof openStudio>>

/**
 * Renders the button and opens its panel. Each call of show starts from the plain film and look,
 * not from what was shown before, so show({}) takes every change back. After reopen, show works on
 * the new mount.
 */
async function openStudio(draftId: string) {
  const studio = ({ project = film, ...look }: Partial<SlideLook> & { project?: typeof film }) => (
    <ExportButton
      reason=""
      draftId={draftId}
      project={project}
      look={{ slides: [aSlide(), aSlide()], theme: 'paper', brand: '', image: '', language: 'de', ...look }}
      isMusicReady
      onChange={() => {}}
    />
  )
  let screen = await render(studio({}))
  await press('Video exportieren')
  return {
    show: (changed: Parameters<typeof studio>[0]) => screen.rerender(studio(changed)),
    async reopen() {
      await screen.unmount()
      screen = await render(studio({}))
      await press('Video exportieren')
    },
  }
}

function offered(): string[] {
  const buttons = [...document.querySelectorAll('.video-export > .button, .video-export-progress button')]
  // The primary button counts 1 and others 0, so sorting downwards puts it first. The sort is
  // stable, so the rest keep the order of the page: a plain AGAIN before a primary SAVE gives
  // SAVE, AGAIN.
  const isMain = (button: Element) => Number(button.matches('.button-primary'))
  return buttons.toSorted((a, b) => isMain(b) - isMain(a)).map(({ textContent }) => textContent)
}

/** What came of a press. */
const comesOf: Record<string, () => unknown> = {
  // A finished export shows by saving having become the main button, whether it was the first or a
  // repeated one.
  [START]: () => offered()[0] === SAVE,
  [AGAIN]: () => offered()[0] === SAVE,
  [STOP]: hasLeftNothing,
  // Fetches what noteFile noted for the press, so the link has to lead to a real video and not
  // just exist.
  [SAVE]: async () => (await fetch(saved[0]!)).headers.get('Content-Type') === 'video/mp4',
}

test.for(states)('a video $state', async ({ state, exports = [], meanwhile, says, offers }, { skip }) => {
  // Several rows go on from one finished film.
  const studio = await openStudio(exports[0] === 'ends' ? 'finished' : state)
  for (const outcome of exports) {
    // Where an earlier row has left a finished video of this very film, it is used. After the row
    // that clears it away, or one that exported a changed film, saving is not the main button and
    // the export runs again.
    if (outcome === 'ends' && offered()[0] === SAVE) continue
    // False means that the situation could not be set up. Skipping ends the test at this point.
    skip(
      (await commands.filmService(outcomes[outcome].how)) === false,
      'This takes the rights to mount a disk.',
    )
    await press(offered().includes(START) ? START : AGAIN)
    await reads(outcomes[outcome].says)
  }
  await meanwhile?.(studio)
  if (says) await reads(says)
  await expect.poll(offered).toEqual(offers)
  // Also makes sure that the message is missing where the video still fits its film, which the
  // check of what the page says would not notice.
  expect(page.getByText(OUTDATED).elements()).toHaveLength(says === OUTDATED ? 1 : 0)

  const [main = ''] = offers
  // The row may have left the service without ffmpeg or with a full disk, and then the main button
  // would be refused again.
  await commands.filmService('mend')
  await press(main)
  await expect.poll(comesOf[main]!).toBe(true)
})

test.each([
  ['nobody sees its window', true],
  ['its window always has something else to do', false],
])('a video is made though %s, where pictures wait', async (_, isHidden) => {
  // Both cases replace the quick picture of beforeEach with a promise that never settles, so the
  // video has to be finished without waiting for it. Each has its own draft, so no finished video
  // is found there.
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(isHidden)
  vi.spyOn(OffscreenCanvas.prototype, 'convertToBlob').mockReturnValue(new Promise(() => {}))
  await openStudio(isHidden ? 'unseen' : 'busy')
  await press(START)
  await reads('Video fertig')
})

const REVIEW = 'Neue Version prüfen'
const VIEW = 'Beitrag ansehen'
const MOVE = 'Nächster freier Termin'
const LIFT = 'Termin aufheben'
/**
 * The button's label follows without a space, because the text content of an entry joins the
 * message and its button.
 */
const EARLIER = `Dein geplanter Beitrag zeigt noch die frühere Version. So geht er nicht raus.${REVIEW}`
const ANOTHER = `Dein vorbereiteter Beitrag zeigt nicht dieses Video, sondern eines direkt aus deinen Slides.${VIEW}`
const LOST_VOICE =
  'Die Datei deiner Aufnahme ist nicht mehr da. Lade sie noch einmal hoch oder entferne sie.Zur Aufnahme'

/**
 * The three lists are compared whole and in order, so an empty one means that the page must say
 * nothing.
 */
interface FilmState {
  film: string
  /** What has happened since its reel was planned. */
  since?: (draft: Draft) => Promise<unknown>
  /** What each page says of it, with the button that helps. */
  studio: readonly string[]
  editor: readonly string[]
  /**
   * Labels of buttons alone, whereas the other two pages are compared with their messages too.
   */
  post: readonly string[]
}

/** One reel goes through them all. */
const filmStates: FilmState[] = [
  { film: 'was never made', studio: [ANOTHER], editor: [], post: [MOVE, LIFT] },
  {
    film: 'was only looked at',
    since: (draft) => saveFilm(draft),
    studio: [ANOTHER],
    editor: [],
    post: [MOVE, LIFT],
  },
  {
    film: 'was changed since',
    since: (draft) => saveFilm(draft, ({ fades }) => ({ fades: { ...fades, videoOutMs: 1000 } })),
    studio: [EARLIER],
    editor: [EARLIER],
    post: [REVIEW, LIFT],
  },
  {
    film: 'got a recording since that is lost',
    since: (draft) => saveFilm(draft, ({ audio }) => ({ audio: { ...audio, voiceOver: LOST } })),
    studio: [LOST_VOICE, EARLIER],
    editor: [EARLIER],
    post: [REVIEW, LIFT],
  },
  {
    film: 'has other texts on its slides since',
    // Saving the plain film first takes away the lost recording of the row before, so that the
    // texts are all that differs.
    async since(draft) {
      await saveFilm(draft)
      await ask('drafts', { ...draft, slides: draft.slides.map((slide) => ({ ...slide, title: 'Neu' })) })
    },
    studio: [EARLIER],
    editor: [EARLIER],
    post: [REVIEW, LIFT],
  },
]

async function ask(path: string, body?: object) {
  const headers = { 'Content-Type': 'application/json' }
  // Without a body the options are undefined, which makes it a GET.
  const answer = await fetch(`/api/${path}`, body && { method: 'POST', body: JSON.stringify(body), headers })
  expect(answer.ok, path).toBe(true)
  return answer.json()
}
/**
 * Builds the film anew from the slides, so changes of earlier rows don't add up. The change is
 * given the film without music and is applied last: one that returns audio replaces the music as
 * well.
 */
async function saveFilm(
  { id, slides }: Draft,
  change: (film: VideoProject) => Partial<VideoProject> = () => ({}),
) {
  const own = projectFromSlides(slides)
  const music = { trackId: 'late-coffee', excerptStartMs: 0 }
  await saveProject(
    id,
    { ...own, audio: { ...own.audio, music }, ...change(own) },
    (await loadProject(id))?.revision ?? 0,
  )
}

/**
 * Puts the three pages side by side, each reporting a wish to review under its own name. The hint
 * of the editor arrives as a toast, so the stack is drawn here as a plain list.
 */
function Pages({ draft, onReview }: { draft: Draft; onReview: (page: string) => void }) {
  const { id, slides, theme, brand, image, language } = draft
  const { publications } = usePublicationHistory()
  const post = publications.find(({ draftId }) => draftId === id)
  useEditedPlan({
    draftId: id,
    dirty: false,
    isCovered: false,
    panelRequest: 0,
    onReview: () => onReview('editor'),
  })
  const toasts = useToastStack(false)
  return (
    <>
      <VideoStudioPage
        title=""
        draftId={id}
        look={{ slides, theme, brand, image, language } as never}
        setSlides={() => {}}
        setTimes={() => {}}
        withLook={(slides, index) => slides[index]!}
        saveDraft={() => {}}
        music={null}
        isMusicReady
        musicLibrary={() => null}
        onBack={() => {}}
        onReview={() => onReview('studio')}
      />
      <ul data-page="editor">
        {toasts.map(({ id, message, action }) => (
          <li key={id}>
            {message}
            <button type="button" onClick={action?.onClick}>
              {action?.label}
            </button>
          </li>
        ))}
      </ul>
      <div data-page="post">{post && <PostStepButtons post={post} onRenew={() => onReview('post')} />}</div>
    </>
  )
}

/**
 * Holds the promise of the one planned reel. The first row to run plans it and the later ones go
 * on with the same draft.
 */
let planned: Promise<unknown> | undefined

test.for(filmStates)('a planned reel whose film $film', async ({ since, studio, editor, post }) => {
  planned ??= commands.filmService('planReel')
  const path = `drafts/${await planned}`
  // The draft is read again afterwards, because the change may have saved it with other slides.
  await since?.(await ask(path))
  const draft = await ask(path)
  invalidatePublicationHistory()
  const reviewed: string[] = []
  await render(<Pages draft={draft} onReview={(page) => reviewed.push(page)} />)
  const textsOf = (parts: string) => Array.from(document.querySelectorAll(parts), (part) => part.textContent)
  const said = () => ({
    studio: textsOf('.video-readability'),
    editor: textsOf('[data-page="editor"] > li'),
    post: textsOf('[data-page="post"] button'),
  })
  await expect.poll(said).toEqual({ studio, editor, post })

  // Looks without waiting, so a label that is nowhere is passed over. Matches come in page order,
  // which is why the reviews are expected as studio, editor, post.
  for (const name of [REVIEW, VIEW]) {
    for (const button of page.getByText(name, { exact: true }).elements()) (button as HTMLElement).click()
  }
  expect(reviewed).toEqual(studio.includes(EARLIER) ? ['studio', 'editor', 'post'] : ['studio'])
  if (!studio.includes(LOST_VOICE)) return
  await press('Zur Aufnahme')
  await reads('Voice-over fehlt.')
  // Its pictures would be drawn for minutes, and then it would fail.
  await press('Video exportieren')
  // Looks for the button by its role, since being disabled belongs to the button and not to its
  // text.
  await expect.element(page.getByRole('button', { name: START })).toBeDisabled()
})
