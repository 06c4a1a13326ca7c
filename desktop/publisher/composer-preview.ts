import { join } from 'node:path'
import type { WebContentsView } from 'electron'
import type { AccountCheck, AccountPlatform, AccountProfile } from '../../src/models/bridge/account-types.ts'
import { messageOf } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { accountHandle } from '../../src/models/publishing/account-handle.ts'
import { validPlatform } from '../accounts/account-platforms.ts'
import { bounded } from '../bounded.ts'
import type { AccountViews, PublicationPreview } from '../parts.ts'
import { serviceHeaders } from '../service/service-headers.ts'
import { livePage } from '../window/page-tools.ts'
import type { LoadPage } from './channel-run.ts'
import { createTrustedInput, type TrustedInput } from './driver/trusted-input.ts'
import {
  type ApprovedFile,
  type Blocked,
  blocked,
  SAFE_ID,
  validateManifest,
  verifyFiles,
} from './manifest-check.ts'
import { openDurableList } from './outbox.ts'
import { URLS as COMPOSER_URLS, pickerFor } from './page/page-data.ts'

const STEP_LIMIT_MS = 5000
const REQUEST_LIMIT_MS = 15_000
const LOAD_LIMIT_MS = 20_000
const KEPT_PREPARED = 500
const platforms: readonly AccountPlatform[] = ['tiktok', 'instagram']
/** These stay with the person. */
const reviewRequired = ['music', 'ai-disclosure', 'final-submit']

const CAPTION_FIELDS = {
  instagram: 'textarea[aria-label*="caption" i], textarea[placeholder*="caption" i]',
  tiktok: 'textarea[placeholder*="caption" i], textarea[data-e2e*="caption" i]',
}
const TITLE_FIELD = 'input[placeholder*="title" i], input[data-e2e*="title" i]'
const PREVIEW_IMAGES = 'img[src^="blob:"]'
const CREATE_CONTROL = 'a[href*="/create/"], button[aria-label*="new post" i]'

type PreviewResult = Blocked | { status: 'composer-open'; detail: JsonRecord }

export interface PreviewOptions {
  views: AccountViews
  dataRoot: string
  localOrigin: string
  fetchImpl?: typeof fetch
  load: LoadPage
  setVisible(view: WebContentsView, key: string): void
  /** Whether its person had this view before them since a run began to work in it. */
  wasInFront(view: WebContentsView): boolean
  inspectAccount(target: unknown): Promise<Pick<AccountCheck, 'status' | 'handle' | 'checkedAt'>>
  resolveAccount(target: JsonRecord): Promise<Pick<AccountProfile, 'id'>>
}

export interface ComposerPreview extends PublicationPreview {
  /** In whose composers the person had this publication, and may have posted it there; also before a restart. */
  preparedOn(publicationId: unknown): Promise<readonly AccountPlatform[]>
  /** A run has stopped, and its filled composer is still there for whoever opens the account. */
  leaveBehind(composer: LeftComposer): void
  /** What stands in a composer is out: its button would post it once more. Returns whether it was still kept. */
  letGo(publicationId: string, platform: AccountPlatform): boolean
  /** In whose composers the person found what a stopped run had left. */
  foundOn(publicationId: unknown): AccountPlatform[]
}

interface LeftComposer {
  publicationId: string
  platform: AccountPlatform
  view: WebContentsView
}

interface Request {
  publicationId: string
  platform: AccountPlatform
  reviewToken: string
  workspaceId: string
  accountProfileId: string | null
  accountTarget: JsonRecord | undefined
}

function readRequest(request: JsonRecord): Request | undefined {
  const { publicationId, platform, reviewToken, accountTarget } = request
  const isComplete =
    typeof publicationId === 'string' &&
    SAFE_ID.test(publicationId) &&
    validPlatform(platform) &&
    typeof reviewToken === 'string' &&
    reviewToken !== ''
  if (!isComplete) return undefined
  return {
    publicationId,
    platform,
    reviewToken,
    workspaceId: textForm(request.workspaceId) || 'main',
    accountProfileId: textForm(request.accountProfileId) || null,
    accountTarget: isRecord(accountTarget) ? accountTarget : undefined,
  }
}

/** Fills a platform's composer for a person who chooses the music and posts by hand. It never presses the last button. */
export function createPublicationPreviewController(options: PreviewOptions): ComposerPreview {
  const { views, dataRoot, localOrigin, fetchImpl = fetch, inspectAccount } = options
  const inFlight = new Map<AccountPlatform, { id: string; answer: Promise<PreviewResult> }>()
  const remembered = new Map<AccountPlatform, { id: string; answer: PreviewResult }>()
  let left: readonly LeftComposer[] = []
  /** Where such a composer is still the page that shows. */
  const filled = new WeakSet<WebContentsView>()
  const prepared = openDurableList<unknown>(
    join(dataRoot, 'publications-prepared-by-hand.json'),
    'Composer-Status',
  )
  prepared.catch(() => {})

  async function readManifest(
    request: Request,
    accountProfileId: string | null,
  ): Promise<JsonRecord | Blocked> {
    const { publicationId, platform, reviewToken, workspaceId } = request
    const reply = await fetchImpl(
      `${localOrigin}/api/publications/${encodeURIComponent(publicationId)}/desktop-manifest`,
      {
        method: 'POST',
        headers: { ...serviceHeaders(localOrigin, workspaceId), 'Content-Type': 'application/json' },
        body: JSON.stringify({ workspaceId, reviewToken, platform, accountProfileId }),
        signal: AbortSignal.timeout(REQUEST_LIMIT_MS),
      },
    ).catch(() => undefined)
    if (!reply) return blocked('Das Veröffentlichungsmanifest konnte nicht geladen werden.')
    if (!reply.ok) return blocked(`Die Manifest-Anfrage ist fehlgeschlagen (${reply.status || 'Netzwerk'}).`)
    const manifest: unknown = await reply.json().catch(() => undefined)
    return isRecord(manifest) ? manifest : blocked('Das Veröffentlichungsmanifest enthält ungültiges JSON.')
  }

  async function notePrepared(publicationId: string, platform: AccountPlatform): Promise<void> {
    const { items, replace } = await prepared
    const entry = `${publicationId}:${platform}`
    const others = items.filter((known) => known !== entry)
    await replace([...others, entry].slice(-KEPT_PREPARED))
  }

  async function prepare(request: Request): Promise<PreviewResult> {
    const { publicationId, platform, workspaceId, accountProfileId, accountTarget } = request
    const wanted = { ...accountTarget, ...(accountProfileId && { profileId: accountProfileId }) }
    const profile = await options.resolveAccount({ ...wanted, platform, workspaceId })
    const inspect = () => inspectAccount(profile.id ? { profileId: profile.id, workspaceId } : platform)
    const first = await inspect()
    if (first.status !== 'connected') return blocked(`Kontobestätigung erforderlich (${first.status}).`)

    const manifest = await readManifest(request, accountProfileId || profile.id)
    if ('detail' in manifest && manifest.status === 'blocked') return manifest as unknown as Blocked
    const approved = await validateManifest(manifest, publicationId, platform, dataRoot)
    if ('status' in approved) return approved
    const fields = manifest as JsonRecord
    if (typeof fields.target !== 'string' || accountHandle(fields.target) !== accountHandle(first.handle)) {
      return blocked('Das Manifest-Zielkonto stimmt nicht mit dem verifizierten Konto überein.')
    }
    const problem = await verifyFiles(approved.files)
    if (problem) return problem

    const view = views.get(profile.id) ?? views.get(platform)
    const page = livePage(view)
    if (!view || !page) return blocked('Das Konto-Composer-Fenster ist nicht verfügbar.')
    options.setVisible(view, profile.id || platform)
    const composerUrl = COMPOSER_URLS[platform]
    const opened = (detail: JsonRecord): PreviewResult => ({
      status: 'composer-open',
      detail: { publicationId, platform, ...detail, reviewRequired },
    })
    try {
      await bounded(options.load(view, composerUrl), LOAD_LIMIT_MS, 'Composer')
    } catch {
      return opened({ message: 'Der Composer konnte nicht vollständig geladen werden.' })
    }
    const second = await inspect()
    if (second.status !== 'connected' || accountHandle(second.handle) !== accountHandle(first.handle)) {
      return blocked('Die Kontobestätigung hat sich vor dem Einfügen geändert.')
    }

    const input = createTrustedInput(page)
    const identity = ({ handle, checkedAt }: typeof first) => ({ handle, checkedAt })
    const refused = platform === 'instagram' ? await openInstagram(input) : undefined
    if (refused) return opened({ composerUrl, identity: identity(first), ...refused })
    const files = approved.files.sort((a, b) => a.slide - b.slide)
    const isReel = fields.mediaType === 'reel'
    const nodes = await setFilesWithDebugger(input, platform, files, isReel)
    if ('status' in nodes) return nodes
    // The list knows it from now on, even when the disk is full.
    await notePrepared(publicationId, platform).catch(() => {})
    const filled = await fillAndReadComposer(input, nodes, platform, fields)
    const answer = opened({ composerUrl, identity: identity(second), ...filled })
    remembered.set(platform, { id: publicationId, answer })
    forgetWhenLeft(page, platform, publicationId)
    return answer
  }

  /** Once the composer is gone, another post may take its place. */
  function forgetWhenLeft(
    page: NonNullable<ReturnType<typeof livePage>>,
    platform: AccountPlatform,
    id: string,
  ) {
    const forget = () => {
      if (remembered.get(platform)?.id === id) remembered.delete(platform)
      page.removeListener('did-navigate', forget)
      page.removeListener('destroyed', forget)
    }
    page.on('did-navigate', forget)
    page.on('destroyed', forget)
  }

  return {
    isActive: () => inFlight.size > 0,
    leaveBehind(composer) {
      const { view } = composer
      left = [...left.filter((one) => one.view !== view), composer]
      filled.add(view)
      // The next run, too, leads to another page.
      view.webContents.once('did-navigate', () => {
        filled.delete(view)
        if (!options.wasInFront(view)) left = left.filter((one) => one !== composer)
      })
    },
    isFilled: (view) => filled.has(view),
    letGo: (publicationId, platform) =>
      left
        .filter((composer) => composer.publicationId === publicationId && composer.platform === platform)
        .some(({ view }) => filled.delete(view)),
    foundOn: (publicationId) =>
      left
        .filter((composer) => composer.publicationId === publicationId && options.wasInFront(composer.view))
        .map(({ platform }) => platform),
    preparedOn: (publicationId) =>
      prepared.then(
        // Earlier versions didn't note the platform.
        ({ items }) =>
          platforms.filter((platform) =>
            [publicationId, `${publicationId}:${platform}`].some((entry) => items.includes(entry)),
          ),
        // Nobody knows; the person does.
        () => platforms,
      ),

    async preparePublication(given) {
      const request = readRequest(given)
      if (!request) return { ...blocked('Die Anfrage für die Veröffentlichungs-Vorschau ist unvollständig.') }
      const { platform, publicationId: id } = request
      const running = inFlight.get(platform)
      if (running) {
        if (running.id === id) return { ...(await running.answer) }
        return { ...blocked('Ein anderer Veröffentlichungs-Composer wird bereits vorbereitet.') }
      }
      const known = remembered.get(platform)
      if (known) {
        if (known.id === id) return { ...known.answer }
        return { ...blocked('Ein anderer Veröffentlichungs-Composer ist bereits geöffnet.') }
      }
      const answer = prepare(request)
      inFlight.set(platform, { id, answer })
      try {
        return { ...(await answer) }
      } finally {
        if (inFlight.get(platform)?.answer === answer) inFlight.delete(platform)
      }
    },
  }
}

const step = (
  input: TrustedInput,
  label: string,
  method: string,
  params: object = {},
  limitMs = STEP_LIMIT_MS,
) => bounded(input.send(method, params), limitMs, label)

async function openDocument(input: TrustedInput): Promise<number> {
  await step(input, 'DOM enable', 'DOM.enable')
  const { root } = await step(input, 'DOM document', 'DOM.getDocument', { depth: -1, pierce: false })
  return Number(recordOf(root).nodeId)
}

/** 0 when there is none. */
async function findNode(
  input: TrustedInput,
  nodeId: number,
  selector: string,
  label: string,
): Promise<number> {
  const found = await step(input, label, 'DOM.querySelector', { nodeId, selector })
  return Number(found.nodeId) || 0
}

/** Says why the person has to open the composer themselves; undefined when it is open. */
async function openInstagram(input: TrustedInput): Promise<JsonRecord | undefined> {
  const manually = (message: string) => ({ requiresManualComposer: true, message })
  try {
    const control = await findNode(input, await openDocument(input), CREATE_CONTROL, 'create control lookup')
    if (!control) {
      return manually('Der Instagram-Composer ist in der aktuellen Kontonavigation nicht verfügbar.')
    }
    const { model } = await step(input, 'create control box', 'DOM.getBoxModel', { nodeId: control })
    const { content, border } = recordOf(model)
    const quad = [content, border].find((points) => Array.isArray(points) && points.length >= 8) as
      | number[]
      | undefined
    if (!quad) return manually('Die Instagram-Composer-Schaltfläche ist nicht sichtbar anklickbar.')
    const mean = (offset: number) => [0, 2, 4, 6].reduce((sum, at) => sum + (quad[at + offset] ?? 0), 0) / 4
    await bounded(input.click(mean(0), mean(1)), STEP_LIMIT_MS, 'create control click')
    return undefined
  } catch {
    return manually('Öffne den Instagram-Composer für einen neuen Beitrag manuell und versuche es erneut.')
  }
}

interface ComposerNodes {
  document: number
  /** 0 when the composer has no such field. */
  caption: number
}

async function setFilesWithDebugger(
  input: TrustedInput,
  platform: AccountPlatform,
  files: readonly ApprovedFile[],
  isReel: boolean,
): Promise<ComposerNodes | Blocked> {
  try {
    const document = await openDocument(input)
    const selector = pickerFor(platform, isReel ? 'video' : 'photo')
    const nodeId = await findNode(input, document, selector, 'file picker lookup')
    if (!nodeId) return blocked('Die Bildauswahl des Composers wurde nicht gefunden.')
    const paths = files.map(({ fullPath }) => fullPath)
    await step(input, 'image upload', 'DOM.setFileInputFiles', { nodeId, files: paths }, 10_000)
    const caption = findNode(input, document, CAPTION_FIELDS[platform], 'caption lookup')
    return { document, caption: await caption.catch(() => 0) }
  } catch (error) {
    const reason = messageOf(error) || 'Debugger-Fehler'
    return blocked(`Die Composer-Vorschau konnte die Bilder nicht laden: ${reason}`)
  }
}

async function fillAndReadComposer(
  input: TrustedInput,
  { document, caption }: ComposerNodes,
  platform: AccountPlatform,
  manifest: JsonRecord,
): Promise<JsonRecord> {
  const type = async (nodeId: number, text: unknown) => {
    await step(input, 'field focus', 'DOM.focus', { nodeId })
    await step(input, 'field text', 'Input.insertText', { text: textForm(text) })
  }
  try {
    if (caption) await type(caption, manifest.caption)
    const title =
      platform === 'tiktok' ? await findNode(input, document, TITLE_FIELD, 'title lookup').catch(() => 0) : 0
    if (title) await type(title, manifest.tiktokTitle)
    const { nodeIds } = await step(input, 'preview lookup', 'DOM.querySelectorAll', {
      nodeId: document,
      selector: PREVIEW_IMAGES,
    })
    const previewImageCount = Array.isArray(nodeIds) ? nodeIds.length : null
    return { previewImageCount, captionFilled: caption > 0, titleFilled: title > 0 }
  } catch {
    return { previewImageCount: null, captionFilled: false, titleFilled: false }
  }
}
