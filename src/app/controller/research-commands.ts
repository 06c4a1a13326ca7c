/*
 * Orders research jobs from the service and keeps the post dialog up to date. A new job is posted
 * first, then the desktop bridge is nudged, the state refreshed and the user told. The dialog in
 * the app's state links the rest: inspectPost opens it with a card and fills it with the whole
 * post, followPost renews it, and a background watch of ordered pictures reports failure only
 * while that post is shown. Late answers are dropped by comparing the post's id or the dialog
 * object itself.
 */
import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { discoverHandoffFor } from '../../clients/discover-handoff.ts'
import { endOfWork } from '../../clients/follow-work.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { localRequest } from '../../clients/local-jobs.ts'
import { wishFor } from '../../clients/page-wishes.ts'
import { readPost } from '../../clients/state-reader.ts'
import type { ReferencePost } from '../../features/frame/screen-props.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import { discoveryCardTitle } from '../../models/discover/post-title.ts'
import { lacksOriginals } from '../../models/references/reference-files.ts'
import { whyUnread } from '../../models/research/research-job.ts'
import type { AppController, ResearchCommands } from './app-types.ts'

const CAPTURE_MS = 2000

export function createResearchCommands(app: AppController): ResearchCommands {
  const { commands } = app
  const workspaceId = app.workspace.id
  const post = <Answer = JsonRecord>(path: string, body: JsonRecord = {}) =>
    apiRequest<Answer>(path, body, { workspaceId })
  // Encoded, so that an id with a slash or question mark stays one segment of the path.
  const postPath = ({ id }: ReferencePost) => `posts/${encodeURIComponent(id)}`
  /** Into the dialog that shows the post; nothing while it is closed. */
  const showPost = (shown: ReferencePost) =>
    app.update(({ dialog }) =>
      dialog.kind === 'post' && dialog.post.id === shown.id
        ? { dialog: { kind: 'post', post: shown, loading: false } }
        : {},
    )

  /** Whoever looks at the post meanwhile hears why its pictures don't come. */
  async function followCapture(id: string, source: ReferencePost): Promise<void> {
    // Compares ids and not dialog objects, since showPost puts a new object in place for the same
    // post.
    const isShown = () => {
      const { dialog } = app.get()
      return dialog.kind === 'post' && dialog.post.id === source.id
    }
    const answer = await endOfWork({
      read: () => localRequest('public-research', null, id, workspaceId),
      // An answer counts once whyUnread has a text for its job or the job was cancelled; one
      // without a job is judged as an empty job.
      take: ({ job }) => whyUnread(job ?? {}) !== '' || job?.status === 'cancelled',
      isWaiting: isShown,
      everyMs: CAPTURE_MS,
    })
    const { job } = answer ?? {}
    const whole = job?.status === 'done' ? await readPost(source.id) : null
    // A job that is done isn't enough: the post is read again, and if it still lacks originals,
    // that is told like a failure. The dialog is checked once more because it may have closed
    // during the reading.
    const isRead = whole !== null && !lacksOriginals(whole)
    if (job && !isRead && isShown()) commands.fail(new Error(whyUnread(job)))
  }

  async function connectResearchBrowser(): Promise<void> {
    // Asked for before the dialog opens, so a failed request opens nothing and rejects to the
    // caller.
    const pairing = await post<{ token: string; extensionPath: string; base: string }>('pairing')
    commands.openDialog({ kind: 'connect', pairing })
  }

  return {
    connectResearchBrowser,

    async startDiscovery(keyword) {
      // Taken before the first request: filters changed meanwhile don't alter this search, and the
      // check for a connected bridge below uses the state from before the refresh.
      const { filters, brandState } = app.get()
      const { minShare, minViews, windowDays, target } = filters
      const bridge = desktopBridge()
      const job = await post('jobs', { keyword, minShare, minViews, windowDays, target })
      wishFor('discover', { follow: textForm(job.id) })
      // The job is already with the service, so a bridge that is absent, lacks this method or
      // fails doesn't stop the rest.
      bridge?.runPendingResearch?.().catch(() => {})
      await commands.refresh()
      commands.notify('Deine Suche ist eingeplant und startet, sobald der Recherche-Browser frei ist.')
      // The desktop program and a paired phone search with the program's own browser.
      if (!brandState?.bridge?.connected && !bridge) await connectResearchBrowser()
    },

    captureOriginals: (source) =>
      commands.run(async () => {
        const capture = (keyword: string) => post('jobs', { keyword, target: 1, postUrls: [source.url] })
        // Not the brand's topic or the creator: a search for the same would keep these pictures waiting.
        const title = discoveryCardTitle(source)
        // With the title "Ten tips" and the id p7, a 409 leads to a second try as "Ten tips · p7".
        // Other errors, and a failure of that second try, go to run, which tells them.
        const job = await capture(title).catch((error) => {
          if (error.status !== 409) throw error
          // So does one for another post of that title, for good where it waits for its person.
          return capture(`${title} · ${source.id}`)
        })
        // Not awaited, or run would keep the app busy until the watch ends. Its own errors are
        // dropped.
        followCapture(textForm(job.id), source).catch(() => {})
        const bridge = desktopBridge()
        bridge?.runPendingResearch?.().catch(() => {})
        await commands.refresh()
        commands.notify(
          bridge
            ? 'Deine Originalbilder werden geladen, sobald der Recherche-Browser frei ist.'
            : 'Deine Originalbilder werden in Chrome geladen.',
        )
      }),

    setPostFormat: (source, format) =>
      commands.run(async () => {
        showPost(await post<ReferencePost>(postPath(source), { format }))
        await commands.refresh()
        commands.notify('Gespeichert.')
      }),

    async inspectPost(card) {
      commands.openDialog({ kind: 'post', post: card, loading: true })
      // Read after opening, so this is the very object just placed; a different one later means
      // that the user moved on.
      const { dialog } = app.get()
      const ended = new AbortController()
      // Another post, another dialog or none: the answer has nowhere to go.
      const unsubscribe = app.subscribe(() => {
        if (app.get().dialog !== dialog) ended.abort()
      })
      try {
        const whole = await readPost(card.id, { signal: ended.signal })
        // The radar just read wins, and the card's fills in when there is none.
        const radar = whole.radar ?? card.radar
        if (!ended.signal.aborted) showPost({ ...whole, ...(radar ? { radar } : {}) } as ReferencePost)
      } catch (error) {
        if (ended.signal.aborted) return
        // Ends the loading state with what the card offers; followPost does nothing while loading
        // is set.
        showPost(card)
        commands.fail(error)
      } finally {
        unsubscribe()
      }
    },

    async followPost() {
      const { dialog } = app.get()
      if (dialog.kind !== 'post' || dialog.loading) return
      const { post: shown } = dialog
      // A failed reading is silent here: the post stays as shown.
      const whole = await readPost(shown.id).catch(() => null)
      if (!whole || app.get().dialog !== dialog) return
      // Unlike in inspectPost, the radar already shown wins over the one just read.
      const next = { ...whole, ...(shown.radar ? { radar: shown.radar } : {}) } as ReferencePost
      // Replaces the dialog only when the content differs, so an unchanged post causes no update.
      if (JSON.stringify(next) !== JSON.stringify(shown)) showPost(next)
    },

    async discoverLikeWinner(result) {
      const draft = app.get().brandState?.drafts.find(({ id }) => id === result.draftId)
      const handoff = discoverHandoffFor(result, draft)
      if (!handoff) return ''
      // Left before the page changes, so that it is there when the page opens. Without a handoff,
      // the page stays and the answer is an empty text.
      wishFor('discover', { search: handoff.query, hook: handoff.hook, start: true })
      commands.changePage('discover')
      return handoff.query
    },
  }
}
