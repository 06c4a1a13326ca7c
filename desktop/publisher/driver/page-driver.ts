import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import type { WebContentsView } from 'electron'
import type { AccountPlatform } from '../../../src/models/bridge/account-types.ts'
import { messageOf } from '../../../src/models/core/app-error.ts'
import { HASHTAG } from '../../../src/models/core/hashtags.ts'
import { isRecord, recordOf } from '../../../src/models/core/json.ts'
import { accountHandle } from '../../../src/models/publishing/account-handle.ts'
import { accountOrigin, isSignInOrCheck } from '../../accounts/account-platforms.ts'
import { withinTime } from '../../bounded.ts'
import { evaluateInWorld } from '../../window/debugger-questions.ts'
import { addressOf, livePage } from '../../window/page-tools.ts'
import type { ChannelRun } from '../channel-run.ts'
import type { ApprovedFile } from '../manifest-check.ts'
import type { ClickAnswer, PageCommands, PageState, UploadCapture } from '../page/page-commands.ts'
import { pickerFor } from '../page/page-data.ts'
import { platformPageSource } from '../page/page-source.ts'
import { FATAL_STEP, fieldValue, PAGE_BUILT_MS, sameField, type UploadKind } from '../publisher-settings.ts'
import { clockMs, pause, until, withPolls } from './steps.ts'
import { createTrustedInput, type TrustedInput } from './trusted-input.ts'

const CALL_LIMIT_MS = 15_000
const FIELD_LIMIT_MS = 3000
/** So long after an upload, TikTok may still take no text. */
const TEXT_TAKEN_MS = 8000
const SETTLED_MS = 100
/** So long, the hashtags of one post may take, and one of them. */
const LINKING_MS = 20_000
const TAG_LISTED_MS = 4000
const LIST_POLL_MS = 150
const WORLD = 'radarez-publisher'

type Argument<Name extends keyof PageCommands> = Parameters<PageCommands[Name]>[0]
export type Answer<Name extends keyof PageCommands> = Awaited<ReturnType<PageCommands[Name]>>

/** The one way to read or touch a platform's page during a publication. */
export interface PageDriver {
  view: WebContentsView
  platform: AccountPlatform
  page<Name extends keyof PageCommands>(command: Name, argument?: Argument<Name>): Promise<Answer<Name>>
  /** Fails when the page wants a person to sign in or to prove something. */
  check(): Promise<PageState>
  click(labels: readonly string[], dialog?: boolean): Promise<ClickAnswer>
  clickInstagramChoice(labels: readonly string[]): Promise<ClickAnswer>
  /** How many controls would match. */
  probe(labels: readonly string[], dialog?: boolean): Promise<number>
  /** With a mouse, as the page may ignore scripts, unless something covers its question, as a cookie banner does. */
  answer(label: string): Promise<boolean>
  /** Types the whole text and reads it back. Nothing is ever cut. */
  fill(selector: string, value: string): Promise<void>
  /** The text already stands in its field. Its hashtags become links only when chosen from the page's own list. */
  linkHashtags(selector: string, value: string): Promise<void>
  typeSearch(selector: string, value: string): Promise<void>
  clearField(selector: string): Promise<{ cleared: true; tried: string[] }>
  upload(files: readonly ApprovedFile[], options?: { kind?: UploadKind }): Promise<void>
  enter(): Promise<void>
  hover(x: number, y: number): Promise<void>
  clickAt(x: number, y: number): Promise<void>
  dispose(): Promise<void>
}

export function makeDriver(view: WebContentsView, platform: AccountPlatform): PageDriver {
  const contents = livePage(view)
  if (!contents) throw new Error('Das Kontofenster ist nicht verfügbar.')
  const input = createTrustedInput(contents)
  const run = createPageCalls(input)

  async function page<Name extends keyof PageCommands>(
    command: Name,
    argument?: Argument<Name>,
  ): Promise<Answer<Name>> {
    if (!accountOrigin(platform, addressOf(view))) {
      throw new Error('Das Kontofenster hat die erlaubte Plattform verlassen.')
    }
    return (await run(command, argument)) as Answer<Name>
  }

  async function check(): Promise<PageState> {
    const state = await page('state')
    if (state.challenge || isSignInOrCheck(state.url)) {
      throw new Error('Anmeldung oder Sicherheitsprüfung nötig. Bitte im Kontofenster abschließen.')
    }
    return state
  }

  async function clickLabels(request: Argument<'click'>): Promise<ClickAnswer> {
    await check()
    return page('click', request)
  }

  /** Twice: an editor that gets the focus goes back to where its user was, and forgets the first selection. */
  async function focusWhole(selector: string, message: string): Promise<string> {
    const select = () =>
      until(
        () => page('field-focus', { selector }),
        (answer) => answer?.focused && answer.selectionOwned,
        message,
        FIELD_LIMIT_MS,
      )
    await select()
    await pause(SETTLED_MS)
    return (await select())?.value ?? ''
  }

  /** The user goes on typing elsewhere meanwhile. */
  async function withFocus<Result>(work: () => Promise<Result>): Promise<Result> {
    await input.emulateFocus(true)
    try {
      return await work()
    } finally {
      await input.emulateFocus(false).catch(() => {})
    }
  }

  async function fill(selector: string, value: string): Promise<void> {
    const field = await until(
      () => page('field', { selector }),
      Boolean,
      'Das erwartete Eingabefeld fehlt.',
      FIELD_LIMIT_MS,
    )
    const limit = field?.maxLength ?? 0
    if (limit > 0 && value.length > limit) {
      throw new Error(
        `Die Plattform erlaubt in diesem Feld nur ${limit} Zeichen. Es wird nichts abgeschnitten.`,
      )
    }
    if (sameField(field?.value, value)) return
    for (let attempt = 0; attempt < 2; attempt++) {
      await focusWhole(
        selector,
        'Das Beschriftungsfeld konnte nicht eindeutig fokussiert und ausgewählt werden.',
      )
      await input.insertText(value)
      await page('field-leave')
      if (await readsBack(selector, value)) return
    }
    const actual = await page('field', { selector }).catch(() => null)
    const summaries = JSON.stringify({ expected: summaryOf(value), actual: summaryOf(actual?.value ?? '') })
    throw new Error(`Die Beschriftung stimmt nach zwei Einfügeversuchen nicht exakt überein (${summaries}).`)
  }

  /** Twice in a row: editors change their text once more after it was typed. */
  async function readsBack(selector: string, value: string, limitMs = TEXT_TAKEN_MS): Promise<boolean> {
    let equal = 0
    const read = async () => {
      const field = await page('field', { selector })
      equal = field && sameField(field.value, value) ? equal + 1 : 0
      return equal
    }
    return until(read, (times) => times >= 2, NOT_READ_BACK, limitMs).then(
      () => true,
      (error: Error) => {
        if (error.message === NOT_READ_BACK) return false
        throw error
      },
    )
  }

  /** What the page doesn't list in time stays text, and all of it does when it reads otherwise than before. */
  async function linkHashtags(selector: string, value: string): Promise<void> {
    const deadline = clockMs() + LINKING_MS
    for (const tag of new Set(value.match(HASHTAGS))) {
      const left = Math.min(TAG_LISTED_MS, deadline - clockMs())
      const choose = () =>
        until(() => page('hashtag-choice', { selector, tag }), Boolean, 'The hashtag is not listed.', left)
      if (left > 0) await withPolls(LIST_POLL_MS, choose).catch(() => {})
    }
    await page('field-leave')
    if (!(await readsBack(selector, value, FIELD_LIMIT_MS))) await fill(selector, value)
  }

  const noSearchFocus = 'Das Suchfeld konnte nicht eindeutig fokussiert werden.'

  async function clearField(selector: string): Promise<{ cleared: true; tried: string[] }> {
    const tried: string[] = []
    for (const way of ['deleteBackward', 'insertText']) {
      if (!fieldValue(await focusWhole(selector, noSearchFocus))) return { cleared: true, tried }
      tried.push(way)
      try {
        if (way === 'insertText') await input.insertText('')
        else await input.press({ key: 'Backspace', code: 8, command: way })
      } catch {
        tried.push(`${tried.pop()}!`)
        continue
      }
      const isEmpty = await until(
        () => page('field', { selector }),
        (field) => field && !fieldValue(field.value),
        noSearchFocus,
        1500,
      ).then(
        () => true,
        () => false,
      )
      if (isEmpty) return { cleared: true, tried }
    }
    const left = await page('field', { selector }).catch(() => null)
    const rest = left ? `Rest ${left.value.length} Zeichen` : 'Feld fehlt'
    throw new Error(`Suchfeld nicht geleert (${tried.join('+') || '-'}; ${rest}).`)
  }

  async function findPicker(kind: UploadKind): Promise<number> {
    const selector = pickerFor(platform, kind)
    const name = kind === 'video' ? 'Video' : 'Foto'
    const read = async () => {
      await check()
      const { root } = await input.send('DOM.getDocument', { depth: 0 })
      const { nodeId } = recordOf(root)
      const { nodeIds } = await input.send('DOM.querySelectorAll', { nodeId, selector })
      return Array.isArray(nodeIds) ? nodeIds.map(Number) : []
    }
    const [node = 0] = await until(
      read,
      (nodes) => nodes.length === 1,
      `Die Plattform bietet keine eindeutige ${name}-Dateiauswahl an.`,
      PAGE_BUILT_MS,
    )
    return node
  }

  async function upload(
    files: readonly ApprovedFile[],
    { kind = 'photo' }: { kind?: UploadKind } = {},
  ): Promise<void> {
    const selector = pickerFor(platform, kind)
    const expected = await Promise.all(
      files.map(async ({ fullPath, sha256 }) => ({
        name: basename(fullPath),
        sha256: sha256.toLowerCase(),
        size: (await stat(fullPath)).size,
      })),
    )
    const nodeId = await findPicker(kind)
    const { installed, count, multiple } = await page('install-upload-capture', { selector })
    if (!installed) {
      const name = kind === 'video' ? 'Video' : 'Foto'
      throw new Error(`Die ${name}auswahl ließ sich nicht eindeutig überwachen (${count} Inputs).`)
    }
    try {
      if (kind === 'photo' && !multiple) {
        throw new Error('Die TikTok-Fotoauswahl unterstützt keine Mehrfachauswahl. Es wird nichts gesendet.')
      }
      await input.send('DOM.setFileInputFiles', { nodeId, files: files.map(({ fullPath }) => fullPath) })
      const capture = await until(
        () => page('upload-capture'),
        (answer) => answer?.eventCount === 1,
        'Die Plattform hat die Bildauswahl nicht als Änderung bestätigt.',
      )
      if (matchesUploadSelection(capture, expected)) return
      const taken = JSON.stringify({ expectedCount: expected.length, ...capture })
      throw new Error(`Die Plattform hat nicht exakt die freigegebenen Bilder übernommen (${taken}).`)
    } finally {
      await page('cleanup-upload-capture').catch(() => {})
    }
  }

  const enter = () => input.press({ key: 'Enter', code: 13, text: '\r' })

  return {
    view,
    platform,
    page,
    check,
    click: (labels, dialog = false) => clickLabels({ labels, dialog }),
    clickInstagramChoice: (labels) =>
      clickLabels({ labels, allowDuplicateLabels: true, instagramChoice: true }),
    async probe(labels, dialog = false) {
      const answer = await clickLabels({ labels, dialog, probe: true })
      return 'count' in answer ? answer.count : 0
    },
    async answer(label) {
      await check()
      const target = await page('click-target', { label, press: false })
      if (!target?.hit) return (await page('click-target', { label, press: true })) !== null
      await input.click(target.x, target.y)
      return true
    },
    fill: (selector, value) => withFocus(() => fill(selector, value)),
    linkHashtags: (selector, value) => withFocus(() => linkHashtags(selector, value)),
    typeSearch: (selector, value) =>
      withFocus(async () => {
        await focusWhole(selector, noSearchFocus)
        await input.insertText(value)
        await pause(500)
        await enter()
      }),
    clearField: (selector) => withFocus(() => clearField(selector)),
    upload,
    enter,
    async hover(x, y) {
      await check()
      await input.move(x, y)
    },
    async clickAt(x, y) {
      await check()
      await input.click(x, y)
    },
    dispose: input.release,
  }
}

const HASHTAGS = new RegExp(`(?<!\\S)${HASHTAG.source}(?!\\S)`, 'gu')
const NOT_READ_BACK = 'The field does not read back yet.'

/** Says how two texts differ without repeating a word of them. */
function summaryOf(text: string): object {
  return {
    length: text.length,
    lines: text.split('\n').length,
    nonWhitespace: text.replace(/\s/g, '').length,
  }
}

/** Whether the page's file input got exactly these files, in this order. */
export function matchesUploadSelection(
  capture: Pick<UploadCapture, 'selectedCount' | 'files'> | null,
  expected: UploadCapture['files'],
): boolean {
  return (
    capture?.selectedCount === expected.length &&
    capture.files.length === expected.length &&
    expected.every(({ name, size, sha256 }, index) => {
      const file = capture.files[index]
      return file?.name === name && file.size === size && file.sha256 === sha256
    })
  )
}

/** Sends the page program along with the first command that a document gets. */
function createPageCalls({ send }: TrustedInput): (command: string, argument?: object) => Promise<unknown> {
  const evaluate = (expression: string, command: string) =>
    withinTime(
      evaluateInWorld(send, WORLD, expression),
      CALL_LIMIT_MS,
      `Plattform-Schritt ${command}: Zeitüberschreitung`,
    )

  return async (command, argument) => {
    const call = `(${JSON.stringify(command)}, ${JSON.stringify(argument ?? null)})`
    const isThere = `typeof __dividaroPage === 'function'`
    const answer = await evaluate(`${isThere} ? __dividaroPage${call} : { __dividaroMissing: true }`, command)
    if (!isRecord(answer) || answer.__dividaroMissing !== true) return answer
    return evaluate(`(globalThis.__dividaroPage = ${platformPageSource()})${call}`, command)
  }
}

/** Fails unless the page is signed in to the account that the post is meant for. */
export async function verifyIdentity(
  driver: PageDriver,
  inspect: ChannelRun['inspectAccount'],
  target: string,
): Promise<Awaited<ReturnType<ChannelRun['inspectAccount']>>> {
  const { platform } = driver
  const { url } = await driver.check()
  type Identity = Awaited<ReturnType<typeof inspect>>
  const isTarget = ({ status, handle }: Identity) =>
    status === 'connected' && (!target || accountHandle(handle) === accountHandle(target))
  const identity =
    platform === 'tiktok' && url.includes('/tiktokstudio/')
      ? await inspectInMenu(driver, inspect, isTarget)
      : await inspect()
  if (!isTarget(identity)) throw new Error(`${platform}: Zielkonto nicht bestätigt (${identity.status}).`)
  return identity
}

/** TikTok Studio names its account only in a menu, which must not cover the composer afterwards. */
async function inspectInMenu<Identity>(
  driver: PageDriver,
  inspect: () => Promise<Identity>,
  isTarget: (identity: Identity) => boolean,
): Promise<Identity> {
  const openMenu = async () => {
    await driver.check()
    return driver.page('identity-menu')
  }
  await until(openMenu, Boolean, 'Das TikTok-Profilmenü ist nicht bereit.', PAGE_BUILT_MS)
  try {
    return await until(inspect, isTarget, 'The menu names no account yet.', 8000).catch((error) => {
      if (FATAL_STEP.test(messageOf(error))) throw error
      return inspect()
    })
  } finally {
    await driver.page('identity-menu-close').catch(() => {})
  }
}
