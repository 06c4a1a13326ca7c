/*
 * Takes one approved post through Instagram's or TikTok's composer page and ends in a receipt or
 * an error. The outer run keeps two flags, whether files were handed over and whether a click may
 * have gone out, and these decide how a failure is told. In between, the steps open the page,
 * prove the account, upload, fill in the texts, settle the music, prove everything again and press
 * the last button. From then on nothing is pressed a second time: doubt is settled by reading the
 * account, mostly on a hidden page of its own, and comparing it with the posts listed before the
 * upload.
 */
import { messageOf } from '../../src/models/core/app-error.ts'
import { oneLine } from '../../src/models/core/text.ts'
import { accountHandle } from '../../src/models/publishing/account-handle.ts'
import type { PhotoManifest, PlatformReceipt } from '../../src/models/publishing/desktop-run.ts'
import { CAPTION_LIMITS } from '../../src/models/publishing/publication-copy.ts'
import { addressOf } from '../window/page-tools.ts'
import { type ChannelRun, ChannelStop, type RunChannel, stopDetails } from './channel-run.ts'
import { makeDriver, type PageDriver, verifyIdentity } from './driver/page-driver.ts'
import { loadPlatformPage } from './driver/page-loading.ts'
import {
  instagramFraming,
  instagramReelFraming,
  readStablePhotoCount,
  verifyInstagramFrame,
  waitForPhotos,
} from './driver/slide-proofs.ts'
import { clockMs, pause, until, withCancelCheck, withPolls } from './driver/steps.ts'
import {
  awaitSubmitOutcome,
  disclosure,
  receiptTimeout,
  type SubmitOutcome,
  submitAfterReadiness,
  UnclearOutcome,
  waitForFinalControl,
} from './guarded-submit.ts'
import { watchLogin } from './login-watch.ts'
import type { ApprovedFile, ApprovedReel } from './manifest-check.ts'
import type { ComposerStage, ReceiptRequest } from './page/page-commands.ts'
import { FIELD, LABELS, TITLE, URLS } from './page/page-data.ts'
import {
  ACCEPTED_PHASE,
  CLOCK_TOLERANCE_MS,
  compactTrail,
  FATAL_STEP,
  isReel,
  MANUAL_MUSIC_PHASE,
  type MusicTiming,
  PAGE_BUILT_MS,
  sameField,
  uploadKindFor,
} from './publisher-settings.ts'
import {
  confirmTikTokAfterSubmit,
  findHandmadePost,
  listEarlierPosts,
  type ReadPage,
  reconcileInstagramAfterSubmit,
  reconcileTikTokAfterSubmit,
  refusePrivate,
  STUDIO_CONTENT,
  studioReceipt,
  verifyLinkedPost,
} from './read-back.ts'
import { chooseMusic, type PostMusic } from './sound/choose-music.ts'
import { chooseMusicLegacy } from './sound/instagram-music.ts'
import type { MusicHandoff } from './sound/sound-choice.ts'

/** So long, an account's switch for Facebook may still be on its way. */
const FACEBOOK_SHOWS_MS = 3000
/**
 * Pause between the press on Instagram's sharing section and the second count of its switches.
 * That count tells whether the press opened or closed the list.
 */
const LIST_MOVES_MS = 300
const NEXT_AGAIN_MS = 3000
const CREATE_AGAIN_MS = 3000
const NEXT_COVER_MS = 500
/** So soon after its last button, Instagram says that it works on the post. */
const UPLOAD_SHOWS_MS = 3000

export interface StepTimings {
  /** Until the platform has taken all files. */
  uploadTimeoutMs?: number
  /**
   * Left out of the call when undefined or 0, so the listing then keeps its own limit. The other
   * optional timings that are spread in below work the same way.
   */
  earlierPostsMs?: number
  receiptTimeoutMs?: number
  reconcileTimeoutMs?: number
  musicTiming?: Partial<MusicTiming>
  leftComposerGraceMs?: number
  /**
   * Sets the pace of the polls in the whole run and of the wait for the outcome. The check after a
   * possible press by hand falls back to 500.
   */
  pollMs?: number
  studioMs?: number
  readBackMs?: number
}

/** A run that knows what its account had before it sent anything. */
interface StepsRun extends ChannelRun {
  /**
   * Resolves to an empty list when the account couldn't be read or no upload had begun. Empty
   * therefore doesn't prove that the account has no posts.
   */
  earlierPosts(): Promise<readonly string[]>
}

/** Sends one channel through the platform's own composer. */
export const runChannel =
  (timings: StepTimings = {}): RunChannel =>
  async (run) => {
    const driver = makeDriver(run.view, run.platform)
    // Moved back by the tolerance, so that a new post still counts as new when the platform's
    // clock runs slightly behind this computer's.
    const createdAfter = Date.now() - CLOCK_TOLERANCE_MS
    let holdsFiles = false
    let maySend = false
    // Starts out resolved, so that progress and the error path can await it before any upload has
    // begun.
    let earlier: ReturnType<typeof lookAtEarlierPosts> = Promise.resolve(undefined)
    const upload: PageDriver['upload'] = async (...files) => {
      // Started before the files go but not awaited, so the listing runs beside the upload. The
      // flag below is set before the upload settles: one that fails halfway may still have left
      // files in the composer.
      earlier = lookAtEarlierPosts(run, timings)
      holdsFiles = true
      await driver.upload(...files)
      // Notes presses on the last button from here on. The later questions about a press by hand
      // depend on it.
      await driver.page('watch-hands', { labels: LABELS.submit[run.platform] })
    }
    const progress: ChannelRun['progress'] = async (status, phase, details) => {
      // Once true it stays true, whatever is reported later. A plain 'preparing' goes out at once;
      // 'submitting', or a call for the person's attention, first waits for the list of earlier
      // posts, so that the report carries it before anyone can post.
      maySend ||= status === 'submitting'
      const earlierPosts = maySend || details?.attention ? await earlier : undefined
      return run.progress(status, phase, earlierPosts ? { ...details, earlierPosts } : details)
    }
    // The steps get the wrapped progress, not that of the run. Their 'submitting' reports are what
    // sets maySend, so a step that reports around this object would let a sent post be treated as
    // unsent.
    const steps: StepsRun = { ...run, progress, earlierPosts: async () => (await earlier) ?? [] }
    try {
      // The await matters: without it a rejection would get past the catch, and the driver would
      // be disposed while the steps still use it.
      return await withPolls(timings.pollMs, () => runChannelSteps(steps, { ...driver, upload }, timings))
    } catch (error) {
      // The steps have already settled what this error means for a post that may be out. It must
      // not be turned into an unsent one.
      if (maySend) throw error
      // Any one of the three is enough to call the post unsent: no files were handed over, the
      // window was not in front, or neither a press by hand nor a vanished composer can be found.
      // Otherwise a person may have finished the post, and the account is asked.
      if (!holdsFiles || !run.wasInFront() || !(await mayBePosted(driver))) {
        // Whoever stops it doesn't wait for a list that is still on its way.
        const earlierPosts = await Promise.race([earlier, undefined])
        // A list that has already settled wins the race above; one still pending loses to the
        // plain undefined. Without files there is no composer to keep open, so nothing is added.
        throw await unsentStop(driver, error, holdsFiles ? { composerOpen: true, earlierPosts } : {})
      }
      return await postedInView(steps, driver, { error, createdAfter, timings })
    } finally {
      await driver.dispose()
    }
  }

/** Nothing was sent. What the page asks may be why, and only its owner can answer it. */
async function unsentStop(
  driver: PageDriver,
  error: unknown,
  left: Pick<ChannelStop['details'], 'composerOpen' | 'earlierPosts'>,
): Promise<unknown> {
  const message = messageOf(error)
  // A message that matches FATAL_STEP is passed on without asking the page. If the question can't
  // be read, it counts as none.
  const question = FATAL_STEP.test(message) ? undefined : await driver.page('question').catch(() => undefined)
  if (!question?.text && !left.composerOpen) return error
  const reason = question?.text
    ? `${message} Auf der Seite ist eine Frage offen: „${question.text}“`
    : message
  // The details of an earlier stop, such as dryRun, live on in the new one; those in left come
  // last and win.
  return new ChannelStop(reason, { ...stopDetails(error), cause: error, ...left })
}

/** Reads the account on a page of its own: that of the run may be uploading. */
const readBeside = <Result>(
  { platform, withHiddenPage }: ChannelRun,
  step: (page: ReadPage) => Promise<Result>,
): Promise<Result> =>
  withHiddenPage(async (page) => {
    const driver = makeDriver(page.view, platform)
    // The driver belongs to the hidden page, so it is disposed before that page is given back,
    // whether the step succeeds or fails.
    return step({ ...page, driver }).finally(driver.dispose)
  })

/** Undefined where the account couldn't be read. */
function lookAtEarlierPosts(
  run: ChannelRun,
  { earlierPostsMs: timeoutMs }: StepTimings,
): Promise<readonly string[] | undefined> {
  const { platform, manifest } = run
  const search = { account: manifest.target, isReel: isReel(platform, manifest) }
  const look = readBeside(run, (page) =>
    listEarlierPosts(page, { ...search, ...(timeoutMs ? { timeoutMs } : {}) }),
  )
  // This promise may go unawaited for a long time. Turning its failure into undefined here keeps
  // it from becoming an unhandled rejection.
  return look.catch(() => undefined)
}

const INSTAGRAM_UPLOADS = {
  unopened: 'Der Instagram-Composer lässt sich nicht eindeutig öffnen.',
  unavailable: 'Der Instagram-Post-Composer ist nicht eindeutig verfügbar.',
  unready: 'Der Instagram-Post-Composer ist nach der Auswahl nicht bereit.',
}

/**
 * Behind a space, Instagram closes its list of hashtags. One that is open at the last click can cost the whole caption. So a
 * full one gives up its last blank line, which mostly stands before its hashtags.
 */
function closedCaption(caption: string): string {
  const { instagram: limit } = CAPTION_LIMITS
  // With a limit of 10, the ten characters "abcd\n\n#xyz" become the nine of "abcd\n#xyz", and the
  // space makes ten again. The match is greedy over line breaks, so it takes the last blank line.
  // A full caption without one loses the added space to the slice below and stays as it was.
  const text = caption.length < limit ? caption : caption.replace(/(.*\n)\n/s, '$1')
  return `${text} `.slice(0, limit)
}

/**
 * Runs the steps strictly in order and resolves only with a receipt; every other end is a thrown
 * error. Called through runChannel, its driver's upload also starts the listing of earlier posts,
 * and its progress marks when a post may be out.
 */
export async function runChannelSteps(
  run: StepsRun,
  driver: PageDriver,
  timings: StepTimings = {},
): Promise<PlatformReceipt> {
  const { platform, manifest, files, inspectAccount, progress, log } = run
  const { caption, target, tiktokTitle } = manifest
  const isTikTok = platform === 'tiktok'
  const reel = isReel(platform, manifest)
  const isCarousel = !isTikTok && !reel
  const createdAfter = Date.now() - CLOCK_TOLERANCE_MS
  const { uploadTimeoutMs = 120_000 } = timings
  const prepare = (phase: string) => progress('preparing', phase)

  // The watch begins before the page is opened. The function it returns is called once more right
  // before the last click.
  const refuseOtherLogin = await watchLogin(run)
  await openPlatform(run, driver)
  await driver.check()
  await verifyIdentity(driver, inspectAccount, target)
  if (!isTikTok) await openInstagramComposer(driver, reel)
  if (reel && !isInstagramReel(files)) {
    throw new Error('Das Instagram-Reel benötigt exakt das freigegebene 1080 × 1920 MP4 mit Ton.')
  }
  await prepare(reel ? 'Instagram-Reel: Video wird hochgeladen' : 'Bilder werden hochgeladen')
  await driver.upload(files, { kind: uploadKindFor(platform, manifest) })

  let music: PostMusic | undefined
  if (reel) {
    // The check above has proven that there is exactly one file and that it is an mp4, which is
    // what makes this cast hold.
    await instagramReelFraming(driver, files[0] as ApprovedReel)
    await prepare('Instagram-Reel: Video wird verarbeitet und der Beschreibungsschritt wird geöffnet')
    await advanceInstagramComposer(driver, { timeoutMs: uploadTimeoutMs })
  } else if (isTikTok) {
    // The count has to be right before the photos themselves are awaited. With the default of
    // 120,000 ms, that second wait may take up to 600,000 ms, ten minutes.
    await readStablePhotoCount(driver, files.length, { timeoutMs: uploadTimeoutMs })
    // On slow lines, thirty photos take their time.
    await waitForPhotos(driver, 5 * uploadTimeoutMs)
  } else {
    await prepare('Instagram-Hochformat 4:5 wird geprüft')
    await instagramFraming(driver, files, { log })
    await advanceInstagramComposer(driver, {
      async onStep() {
        // Runs at each step of the dialog until one probe returns a result. That result also keeps
        // the choice of music after the caption from running.
        music ??= await chooseMusicLegacy(driver, manifest as PhotoManifest, { probeOnly: true })
      },
    })
  }

  await prepare(`${isTikTok ? 'TikTok' : 'Instagram'}-Beschreibung wird eingefügt und geprüft`)
  // Instagram's field holds this text, with its closing space, while receipts are compared with
  // the plain caption. The proof before sending must therefore use typed, not caption.
  const typed = isTikTok ? caption : closedCaption(caption)
  await driver.fill(FIELD[platform], typed)
  if (isTikTok) {
    // Links the hashtags of text that is already in the field, so it has to follow the fill. The
    // photos are counted again afterwards, in case filling in the texts has disturbed them.
    await driver.linkHashtags(FIELD.tiktok, caption)
    await driver.fill(TITLE, tiktokTitle)
    await readStablePhotoCount(driver, files.length)
  }
  if (!reel) {
    await prepare('Musik wird ausgewählt')
    if (isTikTok) await uncoverComposer(driver)
    try {
      // Skipped when the probe in Instagram's dialog has already given a result. Only TikTok gets
      // a handoff, in which a person may choose the sound.
      music ??= await chooseMusic(driver, manifest as PhotoManifest, {
        handoff: isTikTok ? musicHandoff(run) : null,
        log,
        timing: timings.musicTiming ?? {},
        variety: run.musicVariety,
      })
    } catch (error) {
      // Three ends: the composer was left, so the account is read in the run's own view; it is
      // still there but may have been used to post, so the account is read beside it; or it is a
      // plain failure, which goes on as unsent.
      const { composerLeft, mayHavePosted } = stopDetails(error)
      if (composerLeft) return composerLeftOutcome(run, driver, { error, createdAfter, timings })
      if (mayHavePosted) return handmadeOutcome(run, { error, createdAfter })
      throw error
    }
  }
  const chosenTitle = music && 'title' in music && music.match === 'manual' ? music.title : null
  const wasInHands = music !== undefined && 'match' in music && music.match === 'manual'
  // Turns true inside the last progress report, just before the press. While it is false, a
  // composer that is gone after a manual sound choice can't be the work of this run's own click.
  let isSubmitting = false
  let sent: { account: string; args: ReceiptRequest }
  try {
    sent = await proveAndSubmit()
  } catch (error) {
    if (wasInHands && !isSubmitting) {
      // Matches the wording thrown by refuseOldSuccess. Whoever changes that message has to change
      // this pattern too, or a post made by hand would be passed on as an ordinary error.
      const isOld = /alte Erfolgsanzeige/.test(messageOf(error))
      if (isOld || (await tiktokComposerGone(driver))) {
        const left = new ChannelStop(messageOf(error), { cause: error, composerLeft: true, chosenTitle })
        return composerLeftOutcome(run, driver, { error: left, createdAfter, timings })
      }
    }
    throw error
  }

  /** What the page says already is about another post. Returns the links that are known. */
  async function refuseOldSuccess(): Promise<string[]> {
    const { links } = await driver.check()
    // Joins the links now on the page with the posts listed before the upload. If A and B are
    // known and the page later shows A, B and C, only C counts as new.
    const beforeLinks = [...links, ...(await run.earlierPosts())]
    const before = await driver.page('submit-receipt', { beforeLinks, expectedCaption: caption })
    // Asked before the old success is judged, so that a press by hand gets its own message.
    await refusePressed()
    if (before.explicitSuccess || before.newLinks.length > 0) {
      throw new Error(
        'Eine alte Erfolgsanzeige oder ein alter Beitragslink ist noch geöffnet. Es wird nicht erneut gesendet.',
      )
    }
    return beforeLinks
  }

  /** The platform may show nothing of it for a while. */
  async function refusePressed(): Promise<void> {
    if (await driver.page('pressed-by-hand')) {
      throw new Error('Der letzte Button wurde von Hand gedrückt. Es wird nicht erneut gesendet.')
    }
  }

  /** Everything once more, right before the one click. */
  async function proveAndSubmit(): Promise<{ account: string; args: ReceiptRequest }> {
    // This function runs before the constants further down, such as page and expected, are
    // initialised. It may use only what is set above its call.
    if (music && 'omitted' in music) {
      await prepare('Instagram bietet keine Musik an · Veröffentlichung ohne Musik')
    }
    const { disclosureMode = 'label' } = manifest.nativeOptions ?? {}
    await disclosure(driver, disclosureMode)
    if (!isTikTok) await keepOffFacebook(driver)
    if (isTikTok) {
      await prepare(`TikTok: Upload aller ${files.length} Bilder wird bestätigt`)
      await readStablePhotoCount(driver, files.length, {
        timeoutMs: uploadTimeoutMs,
        requireAuthoritative: true,
      })
      // What it has still to build anew must not lose the texts once they have been proven.
      await waitForFinalControl({ driver, labels: LABELS.submit.tiktok }).catch(async (error) => {
        // Its person may have pressed it.
        await refuseOldSuccess()
        // Reached only when neither a press by hand nor an old success was found. Otherwise that
        // error takes the place of this one.
        throw error
      })
    }
    const { handle } = await verifyIdentity(driver, inspectAccount, target)
    // The texts are read back from the page instead of relying on the earlier fill, since the
    // composer may have rebuilt its fields in the meantime.
    const shownCaption = await driver.page('field', { selector: FIELD[platform] })
    const shownTitle = isTikTok ? await driver.page('field', { selector: TITLE }) : null
    if (isCarousel) {
      const last = files.at(-1) as ApprovedFile
      await verifyInstagramFrame(driver, last, { files, log, phase: 'caption' })
    }
    // A field that can't be found counts as changed, because a missing value fails the comparison.
    // Both handles go through accountHandle, so that only a real difference between accounts stops
    // the run.
    const isUnchanged =
      accountHandle(handle) === accountHandle(target) &&
      shownCaption &&
      sameField(shownCaption.value, typed) &&
      (!isTikTok || sameField(shownTitle?.value, tiktokTitle))
    if (!isUnchanged) {
      throw new Error('Konto, Beschreibung oder Titel haben sich vor dem Senden geändert.')
    }
    if (isTikTok && music && 'title' in music && music.title) {
      // A sound's title may also occur in the caption or the post's title. Leaving those two out
      // keeps them from passing as proof of the sound. The result is only noted on music and
      // doesn't stop the post.
      const exclude = [caption, tiktokTitle].map(oneLine)
      const proof = await driver.page('sound-applied', { title: music.title, exclude }).catch(() => null)
      music.preSubmitVisible = proof?.applied ?? false
    }
    // The last look before the click. Its links become the baseline for the observer and for the
    // receipt, so they have to be gathered this late.
    const beforeLinks = await refuseOldSuccess()
    const labels = LABELS.submit[platform]
    // Stands after all proofs and before the observer, so that a dry run goes through the same
    // checks as a real one but presses nothing.
    if (process.env.RADAREZ_PUBLISH_DRY_RUN === '1') {
      log({ rule: 'dry-run', outcome: 'stopped-before-submit', platform, labels })
      throw new ChannelStop('Testlauf: alles bis vor dem Senden geprüft. Nichts wurde gesendet.', {
        dryRun: true,
      })
    }
    // Has to be in place before the click, or a confirmation that shows only briefly could be
    // missed.
    const watch = await driver.page('install-submit-observer', { beforeLinks, expectedCaption: caption })
    if (!watch?.installed) {
      throw new Error('Die Plattform-Bestätigung konnte vor dem Senden nicht überwacht werden.')
    }
    try {
      await submitAfterReadiness({
        driver,
        labels,
        dialog: !isTikTok,
        async progress(...report) {
          // The order counts: both checks can still refuse, and only then does the flag say that
          // the click is this run's own. The report is awaited last, so it is out before the
          // press.
          await refuseOtherLogin()
          await refusePressed()
          isSubmitting = true
          return progress(...report)
        },
      })
    } catch (error) {
      // Removed here only on failure. After a successful press the observer has to stay until the
      // outcome has been read.
      await driver.page('cleanup-submit-observer').catch(() => {})
      throw error
    }
    const studio = isTikTok ? { createdAfter, expectedAccount: target } : {}
    return { account: handle ?? target, args: { beforeLinks, expectedCaption: caption, ...studio } }
  }

  const page: ReadPage = { view: run.view, driver, load: run.load }
  const expected = { account: target, caption, createdAfter, known: await run.earlierPosts() }
  // Works in the run's own view, unlike the two searches below, and may take it away from the
  // composer. It is therefore called only once TikTok is taken to have the post.
  const confirmTikTok = (expectedUrl: string | null) =>
    confirmTikTokAfterSubmit(page, {
      ...expected,
      expectedUrl,
      music,
      log,
      ...(timings.studioMs ? { studioMs: timings.studioMs } : {}),
      ...(timings.readBackMs ? { readBackMs: timings.readBackMs } : {}),
    })
  // A failed reading gives undefined, just like a post that isn't found. Callers may take it as
  // "not known", not as "not posted".
  const findInStudio = () =>
    readBeside(run, async (beside) => {
      await beside.load(beside.view, STUDIO_CONTENT)
      return reconcileTikTokAfterSubmit(beside, expected, timings.studioMs ?? 4000)
    }).catch(() => undefined)
  /** Beside its page: whatever that calls it, it may still be uploading. */
  const lookOnInstagram = <Result>(step: (beside: ReadPage) => Promise<Result>) =>
    readBeside(run, step).catch(() => undefined)
  const findOnInstagram = () =>
    lookOnInstagram((beside) => reconcileInstagramAfterSubmit(beside, { ...expected, isReel: reel }))
  const verifiedOnInstagram = (url: string) => instagramReceipt(target, url, music)

  /** What stands in it is out: its button would post it once more, now or when its owner opens the account. */
  const leaveComposer = (url: string) =>
    loadPlatformPage({ view: run.view, platform, url, load: run.load }).catch(() => {})

  /** TikTok has the post, though its composer says nothing. */
  async function isListed(): Promise<boolean> {
    const isThere = Boolean((await findInStudio())?.pending)
    if (isThere) await leaveComposer(STUDIO_CONTENT)
    return isThere
  }

  /** The composer is left only when the platform no longer works on the post in it. */
  async function settleUnclear(error: unknown): Promise<PlatformReceipt> {
    await driver.page('cleanup-submit-observer').catch(() => {})
    // An unclear outcome is looked into even if its message matches FATAL_STEP. Other errors that
    // match it end here, without a search of the account.
    if (!(error instanceof UnclearOutcome) && FATAL_STEP.test(messageOf(error))) throw error
    const { lastReceipt, leftComposer, tail } = error instanceof UnclearOutcome ? error : NOTHING_SEEN
    const address = addressOf(run.view)
    // An empty address says nothing about where the page is, so it doesn't count as having left.
    // Any other address without the upload path does.
    const isAway = leftComposer || (address !== '' && !address.includes('/tiktokstudio/upload'))
    // While the platform still reports work in an open composer, none of these checks run, since
    // they could end the upload. Without a last receipt nothing is known to be in progress, and
    // they do run.
    if (!lastReceipt?.diagnostics.inProgress || leftComposer) {
      await driver.check().catch((cause) => {
        // A security check over the composer holds back the post in it until its owner has passed it there.
        if (!/Anmeldung/.test(messageOf(cause)) || (isTikTok && !isAway)) return
        throw new ChannelStop(SIGN_IN_AFTER_SUBMIT, { cause, autoConfirm: false })
      })
      // The list is asked only when the composer is still open. If the post is accepted but can't
      // be confirmed yet, the stop carries autoConfirm and the phase instead of a receipt.
      if (isTikTok && (isAway || (await isListed()))) {
        const receipt = await confirmTikTok(null)
        if (receipt) return receipt
        throw new ChannelStop(`${ACCEPTED_PHASE}. Nicht erneut senden.`, {
          cause: error,
          autoConfirm: true,
          acceptance: 'left-composer-after-submit',
          phase: ACCEPTED_PHASE,
        })
      }
      if (!isTikTok) {
        const post = await findOnInstagram()
        if (post) {
          await leaveComposer(post.url)
          return verifiedOnInstagram(post.url)
        }
        const stage = await driver.page('instagram-readiness').catch(() => null)
        // It may be asking something that only its owner can answer.
        if (stage?.fieldReady) throw new ChannelStop(messageOf(error), { cause: error, composerOpen: true })
      }
    }
    // TikTok gets here when its composer is still open and either works on or has no post in the
    // list. The window is left as it is for its owner.
    if (isTikTok && !isAway) {
      throw new ChannelStop(
        `TikTok hat nach dem Klick auf „Posten“ keinen Abschluss gemeldet.${tail} Das TikTok-Fenster bleibt offen – bitte dort prüfen; nicht erneut aus Radarez senden.`,
        { cause: error, composerOpen: true },
      )
    }
    throw error
  }

  let outcome: SubmitOutcome
  try {
    outcome = await awaitSubmitOutcome({
      driver,
      platform,
      args: sent.args,
      timeoutMs: timings.receiptTimeoutMs ?? receiptTimeout(platform, reel),
      onCheck: run.attention,
      ...(timings.pollMs ? { pollMs: timings.pollMs } : {}),
      ...(timings.leftComposerGraceMs ? { leftComposerGraceMs: timings.leftComposerGraceMs } : {}),
    })
  } catch (error) {
    return settleUnclear(error)
  }
  await driver.page('cleanup-submit-observer').catch(() => {})

  const { receipt } = outcome
  // TikTok's notice says neither who sees the post nor whether it is still under review. Its list does.
  const listed = isTikTok && !receipt.pending ? await findInStudio() : undefined
  // The list is preferred to the notice when it could be read. Only what studioReceipt accepts
  // ends the run here; anything less goes on to the checks below.
  const proven = isTikTok ? studioReceipt(listed ?? receipt, sent.account, music) : undefined
  if (proven) return proven
  // What the notice itself calls pending comes first. An entry from the list counts here only if
  // it is expressly not public; with public true or unknown it gives null.
  const pending = receipt.pending ?? (listed?.pending?.public === false ? listed.pending : null)
  if (pending) {
    refusePrivate(pending)
    const { url } = pending
    const confirmed = await confirmTikTok(url)
    if (confirmed) return confirmed
    throw new ChannelStop(`${ACCEPTED_PHASE}. Nicht erneut senden.`, {
      autoConfirm: true,
      acceptance: 'studio-row-new-post',
      expectedUrl: url,
      phase: ACCEPTED_PHASE,
    })
  }
  // One new link is taken as that of the post. With two, it is open which one belongs to it, so
  // url becomes null instead of a guess.
  const [link = null, ...others] = receipt.newLinks
  const url = others.length > 0 ? null : link
  if (isTikTok) return { confirmed: true, account: sent.account, signal: 'explicit-success', url, music }

  // Instagram's addresses name nobody, so the post itself has to say whose it is.
  const check = url
    ? await lookOnInstagram((beside) => verifyLinkedPost(beside, { platform, account: target, caption, url }))
    : undefined
  if (check?.verified) return verifiedOnInstagram(check.url)
  // The platform said it was posted, but the link was missing or could not be proven. The receipt
  // therefore holds with url null.
  if (receipt.explicitSuccess) {
    return { confirmed: true, account: sent.account, signal: 'explicit-success', url: null, music }
  }
  const post = await findOnInstagram()
  if (post) return verifiedOnInstagram(post.url)
  throw new ChannelStop(
    'Keine eindeutige neue Plattform-Bestätigung erhalten. Bitte das Konto prüfen; nicht erneut posten.',
  )
}

/**
 * States that content and caption matched, so it may be built only after a reading of the post has
 * shown that. Music is left undefined for posts found after a press by hand.
 */
const instagramReceipt = (account: string, url: string, music?: PostMusic): PlatformReceipt => ({
  confirmed: true,
  account,
  signal: 'verified-post',
  contentMatched: true,
  url,
  music,
  verification: { source: 'instagram-profile-post', captionMatched: true, public: true },
})

const SIGN_IN_AFTER_SUBMIT =
  'Die Plattform wollte nach dem letzten Klick eine neue Anmeldung. Bitte das Konto prüfen.'
/**
 * Compared word for word in openPlatform to tell its own timeout from other errors, so both places
 * have to use this constant.
 */
const NOT_CONFIRMED = 'Das Zielkonto wurde auf der Startseite nicht bestätigt.'
const NOTHING_SEEN = { lastReceipt: undefined, leftComposer: false, tail: '' }

function isInstagramReel(files: readonly ApprovedFile[]): boolean {
  const [file] = files
  // A duration of exactly 180 still passes, 180.5 doesn't. An empty list fails on its length.
  return files.length === 1 && file?.format === 'mp4' && file.hasAudio && file.duration <= 180
}

async function openPlatform(run: ChannelRun, driver: PageDriver): Promise<void> {
  const { view, platform, load, progress, inspectAccount, manifest } = run
  const { recovered } = await loadPlatformPage({ view, platform, url: URLS[platform], load })
  const phase =
    platform === 'tiktok'
      ? 'TikTok-Upload wurde automatisch neu verbunden'
      : 'Instagram-Verbindung wurde automatisch wiederhergestellt'
  if (recovered) await progress('preparing', phase)
  // TikTok's account is proven later, by verifyIdentity. Only Instagram has to show the right
  // account before its composer is opened.
  if (platform === 'tiktok') return
  await driver.check()
  // Kept outside the poll, because the timeout's error carries only a message and not the last
  // status seen.
  let lastStatus = ''
  const inspect = async () => {
    const found = await inspectAccount()
    lastStatus = found.status
    return found
  }
  await until(
    inspect,
    ({ status, handle }) =>
      status === 'connected' && accountHandle(handle) === accountHandle(manifest.target),
    NOT_CONFIRMED,
  ).catch((error) => {
    // Its owner has to sign in, or to the right one; another try alone would end the same.
    const isAway = lastStatus === 'wrong-account' || lastStatus === 'login-required'
    // Errors of the inspection itself stay as they are. Only the timeout is reworded, and only
    // when the last status shows that the owner has to act.
    if (!isAway || messageOf(error) !== NOT_CONFIRMED) throw error
    throw new Error(`${platform}: Zielkonto nicht bestätigt (${lastStatus}).`)
  })
}

export async function openInstagramComposer(driver: PageDriver, reel: boolean): Promise<void> {
  const pressCreate = async () => {
    await driver.check()
    return driver.page('create', { press: true })
  }
  await until(pressCreate, Boolean, INSTAGRAM_UPLOADS.unopened, PAGE_BUILT_MS)
  let pressedAt = clockMs()
  const { submenu } = await until(
    async () => {
      const entry = await driver.page('instagram-entry', { reel })
      // A page that still builds lets the first press pass, and some accounts' button answers to a mouse alone.
      if (!entry.submenu && !entry.direct && clockMs() - pressedAt >= CREATE_AGAIN_MS) {
        // Only finds the button, without pressing it, so that a mouse click can go to its
        // position. The clock starts again even if no button was hit: after a press at 0, tries
        // come at about 3000 and 6000 ms, not at every poll.
        const button = await driver.page('create', { press: false })
        if (button?.hit) await driver.clickAt(button.x, button.y)
        pressedAt = clockMs()
      }
      return entry
    },
    (entry) => entry.submenu || entry.direct,
    INSTAGRAM_UPLOADS.unavailable,
  )
  // The direct way is already there, so there is no list in which to choose a new post.
  if (!submenu) return
  if (!(await driver.clickInstagramChoice(LABELS.newPost)).clicked) {
    throw new Error(INSTAGRAM_UPLOADS.unavailable)
  }
  await until(
    () => driver.page('instagram-entry', { reel }),
    ({ direct }) => direct,
    INSTAGRAM_UPLOADS.unready,
  )
}

/** Moves Instagram's dialog forward to the step with the caption. */
export async function advanceInstagramComposer(
  driver: PageDriver,
  { onStep = async () => {}, timeoutMs = 30_000 }: { onStep?: () => Promise<void>; timeoutMs?: number } = {},
): Promise<ComposerStage> {
  const read = () => driver.page('instagram-readiness')
  // The caption has to show by the fifth reading, so after at most four changes of step. The bound
  // keeps a dialog that goes round in circles from holding the run forever.
  for (let step = 0; step < 5; step++) {
    await onStep()
    const stage = await until(
      read,
      ({ fieldReady, nextReady }) => fieldReady || nextReady,
      'Der Instagram-Composer ist nach dem Upload noch nicht bereit.',
      timeoutMs,
    )
    if (stage.fieldReady) return stage
    if (!(await driver.click(LABELS.next, true)).clicked) {
      throw new Error('Der nächste Instagram-Schritt ist nicht eindeutig verfügbar.')
    }
    let pressedAt = clockMs()
    // A ready button alone proves nothing, as it may still be that of the old step. Only another
    // stageKey, or the caption field, counts as having moved on.
    await until(
      async () => {
        const next = await read()
        // While Instagram works on a video, nothing happens when its button is pressed.
        if (next.stageKey === stage.stageKey && clockMs() - pressedAt >= NEXT_AGAIN_MS) {
          // Pressed again only while the key is unchanged, so that a step already reached isn't
          // skipped.
          await driver.click(LABELS.next, true)
          pressedAt = clockMs()
        }
        return next
      },
      (next) => next.dialog && (next.fieldReady || (next.nextReady && next.stageKey !== stage.stageKey)),
      'Der Instagram-Composer hat nach Weiter nicht in den nächsten Schritt gewechselt.',
      timeoutMs,
    )
  }
  throw new Error('Der Instagram-Composer hat den Beschreibungsschritt nicht erreicht.')
}

/**
 * TikTok asks new accounts about content checks, and shows them what is new. Each comes once the one before is closed, and
 * keeps the mouse from its composer.
 */
async function uncoverComposer(driver: PageDriver): Promise<void> {
  for (let closed = 0; closed < 3; closed++) {
    // The second way is tried only when the first closed nothing. If neither finds anything, the
    // composer counts as free and no time is lost on a pause.
    const isClosed = (await driver.page('close-question')) || (await driver.click(LABELS.seen)).clicked
    if (!isClosed) return
    await pause(NEXT_COVER_MS)
  }
}

/** The post goes to one platform only. What its user set for Threads stays. */
async function keepOffFacebook(driver: PageDriver): Promise<void> {
  // The same press opens and closes the list, so its effect has to be checked afterwards.
  const pressList = () => driver.page('instagram-choice', { names: LABELS.shareSection })
  const { reason, switches } = await driver.page('instagram-sharing', { isOpen: true })
  const isPressed = reason !== undefined && (await pressList())
  if (isPressed) {
    await pause(LIST_MOVES_MS)
    // If 2 switches were in sight and 0 are left, the press has closed the list, and a second one
    // opens it again. From 0 to 3 it has opened, and stays so.
    const after = await driver.page('instagram-sharing', { isOpen: true })
    // It was open already, and Facebook may still join it.
    if (after.switches < switches) await pressList()
  }
  // Where Facebook was in sight before, the press may have closed the list.
  const isOpen = isPressed && reason === 'no-facebook'
  const openedAt = clockMs()
  await until(
    async () => {
      const isComplete = clockMs() - openedAt >= FACEBOOK_SHOWS_MS
      // Each poll also tries to switch Facebook off. That there is no such switch is believed only
      // after 3000 ms, which leaves about two of the five seconds to reach an answer.
      const { safe, reason } = await driver.page('instagram-sharing', { disable: true, isOpen, isComplete })
      // An account without Facebook has no switch for it.
      return safe || (isComplete && reason === 'no-facebook')
    },
    Boolean,
    'Der Facebook-Zusatzkanal ist nicht eindeutig ausgeschaltet. Deine Threads-Einstellung bleibt unverändert.',
    5000,
  )
}

function musicHandoff({
  musicHandoffTimeoutMs: timeoutMs,
  progress,
  attention,
  attentionResolved,
}: ChannelRun): MusicHandoff | null {
  // Without time for a person there is no handoff, and the choice of music has to manage alone.
  if (timeoutMs <= 0) return null
  return {
    timeoutMs,
    async begin(decisions) {
      const diagnostics = { music: compactTrail(decisions) }
      // The attention detail makes the wrapped progress wait for the earlier posts. They are thus
      // on record before the person is called to a composer from which they could post.
      await progress('preparing', MANUAL_MUSIC_PHASE, { attention: 'music', diagnostics })
      attention()
    },
    async end({ title }) {
      attentionResolved()
      const name = (title ?? '').slice(0, 60)
      await progress('preparing', `TikTok: Sound „${name}“ übernommen · es geht automatisch weiter`)
    },
  }
}

const mayBePosted = async (driver: PageDriver): Promise<boolean> =>
  (await driver.page('pressed-by-hand').catch(() => false)) || (await isComposerGone(driver))

async function isComposerGone(driver: PageDriver): Promise<boolean> {
  if (driver.platform === 'tiktok') return tiktokComposerGone(driver)
  // An Instagram page that can't be read counts as gone, which leads to a look at the account
  // instead of a claim that nothing was sent.
  const stage = await driver.page('instagram-readiness').catch(() => undefined)
  return !stage?.fieldReady && !stage?.nextReady
}

/** Whoever watched the composer being filled may have pressed its last button themselves. */
async function postedInView(
  run: StepsRun,
  driver: PageDriver,
  lost: LostComposer & { timings: StepTimings },
): Promise<PlatformReceipt> {
  const error = new ChannelStop(
    'Im Kontofenster wurde vielleicht von Hand gepostet. Bitte das Konto prüfen; Radarez sendet nicht erneut.',
    { cause: lost.error },
  )
  // TikTok's account is read in the run's own view by the shared path; what follows is for
  // Instagram.
  if (run.platform === 'tiktok') return composerLeftOutcome(run, driver, { ...lost, error })
  const { platform, manifest, progress } = run
  const { target: account } = manifest
  const expected = { ...(await handmadePost(run, lost)), isReel: isReel(platform, manifest) }
  await progress('submitting', 'Beitrag wird geprüft, kein erneutes Senden', { mayBeSent: true })
  // Once the run has ended, its page is put away, and what it still uploads would be cancelled.
  const args = { beforeLinks: expected.known, expectedCaption: expected.caption }
  const { pollMs = 500 } = lost.timings
  // Gives the page up to 3000 ms to show that it is working. The result is dropped on purpose:
  // whether there is a post is decided by the reading of the account below.
  await awaitSubmitOutcome({ driver, platform, args, timeoutMs: UPLOAD_SHOWS_MS, pollMs }).catch(() => {})
  const post = await readBeside(run, (page) => reconcileInstagramAfterSubmit(page, expected)).catch(
    () => undefined,
  )
  if (post) return instagramReceipt(account, post.url)
  throw error
}

async function tiktokComposerGone(driver: PageDriver): Promise<boolean> {
  try {
    const { url } = await driver.page('state')
    return !url.includes('/tiktokstudio/upload')
  } catch (error) {
    // A page that merely answers too late is taken to be still there. Any other failure counts as
    // a composer that is gone.
    return !/Zeitüberschreitung|timed out/.test(messageOf(error))
  }
}

interface LostComposer {
  error: unknown
  createdAfter: number
}

const handmadePost = async ({ manifest, earlierPosts }: StepsRun, { createdAfter }: LostComposer) => ({
  account: manifest.target,
  caption: manifest.caption,
  createdAfter,
  known: await earlierPosts(),
})

/**
 * The title is known only if the stop carries one. The time is that of this call, not of the
 * moment when the sound was chosen.
 */
const handmadeMusic = (error: unknown) => ({
  title: stopDetails(error).chosenTitle ?? null,
  match: 'manual',
  evidence: 'composer-left',
  observedAt: new Date().toISOString(),
})

/** The person left the composer, and may have posted: the channel is never sent again. */
async function composerLeftOutcome(
  run: StepsRun,
  driver: PageDriver,
  { timings, ...lost }: LostComposer & { timings: StepTimings },
): Promise<PlatformReceipt> {
  const { error } = lost
  const { progress, manifest, view, load } = run
  // Reported before the account is read: 'submitting' marks the post as possibly out, so
  // runChannel passes on whatever is thrown below unchanged.
  await progress(
    'submitting',
    'TikTok-Upload-Seite wurde während der Soundauswahl verlassen · Beitrag wird geprüft, kein erneutes Senden',
    { mayBeSent: true },
  )
  const expected = await handmadePost(run, lost)
  // A reading that fails ends like one without a match: the stop below says that nothing is sent
  // again.
  const reading = await reconcileTikTokAfterSubmit(
    { view, load, driver },
    expected,
    timings.reconcileTimeoutMs,
  ).catch(() => undefined)
  const receipt = reading && studioReceipt(reading, manifest.target, handmadeMusic(error))
  if (receipt) return receipt
  throw new ChannelStop(`${messageOf(error).slice(0, 400)} Kein automatischer Neuversuch.`, {
    cause: error,
    composerLeft: true,
    // TikTok may be asking them something.
    composerOpen: !(await tiktokComposerGone(driver)),
  })
}

/** The composer is still there, but was in the person's hands. Their account says whether they posted. */
async function handmadeOutcome(run: StepsRun, lost: LostComposer): Promise<PlatformReceipt> {
  const { progress, manifest } = run
  const { error } = lost
  const expected = await handmadePost(run, lost)
  // A cancel must not keep us from finding out.
  const found = await withCancelCheck(
    () => {},
    () => readBeside(run, (page) => findHandmadePost(page, expected)),
  ).catch(() => ({ state: 'unclear' as const }))
  // Only a clear "none" gives back the first error, and before any 'submitting', so the run still
  // counts as unsent. A failed search is "unclear" and goes on as possibly posted.
  if (found.state === 'none') throw error
  await progress('submitting', 'Beitrag wird geprüft, kein erneutes Senden', { mayBeSent: true })
  // Even a post that was found must satisfy studioReceipt. If it doesn't, the run stops and asks
  // the owner to look.
  const receipt =
    found.state === 'found' ? studioReceipt(found.reading, manifest.target, handmadeMusic(error)) : undefined
  if (receipt) return receipt
  throw new ChannelStop(
    'Während der Soundauswahl wurde vielleicht von Hand gepostet. Bitte im TikTok-Konto prüfen; Radarez sendet nicht erneut.',
    { cause: error },
  )
}
