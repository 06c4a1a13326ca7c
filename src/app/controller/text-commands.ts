import { leaveWish, wishesLeftAlone } from '../../clients/ask-once.ts'
import { keepIdea } from '../../clients/kept-idea.ts'
import type { PlanWish } from '../../clients/lasting-plans.ts'
import { wishFor } from '../../clients/page-wishes.ts'
import { showToast } from '../../kit/toast-stack.ts'
import { AppError, messageOf } from '../../models/core/app-error.ts'
import { type JsonRecord, recordsOf } from '../../models/core/json.ts'
import { UNREACHABLE } from '../../models/core/unreachable.ts'
import { clampSlideCount, IDEA_MIN_LENGTH } from '../../models/creator/creation-wishes.ts'
import { draftDisplayTitle } from '../../models/drafts/draft-presentation.ts'
import { normalizeTemplateReference } from '../../models/drafts/template-reference.ts'
import { plainText } from '../../models/slide/text-spans.ts'
import { loadedAhead } from '../navigation/lazy-screen.ts'
import { bringHome, isInFront, shownFor } from '../open-draft/late-answer.ts'
import {
  BEING_TRANSLATED,
  briefFields,
  changeDraft,
  draftPayload,
  isBriefStarted,
  isSameBrief,
  isTranslated,
} from '../open-draft/open-draft.ts'
import { stateBecomes } from '../open-draft/saving-commands.ts'
import { aiIsReady } from './ai-readiness.ts'
import { emptyDraft } from './app-store.ts'
import type { AppController, AppState, OpenDraft, TextCommands } from './app-types.ts'
import { draftBrand } from './brand-facts.ts'

const textWriters = loadedAhead(() => import('./text-writer.ts'))

const TRANSLATION_MS = 120_000
const ALREADY_WRITTEN = 'Die Slides werden schon neu geschrieben.'

interface Writing {
  brand: string
  asked: OpenDraft
  variants: number
  handle: AbortController
  ended: Promise<boolean>
  /** What the assistant was told to write, in its chat. */
  isAside?: boolean
}

/** Whoever leaves a slideshow or its brand and comes back meets another editor, and waits there. */
const writings = new Set<Writing>()

export function createTextCommands(app: AppController): TextCommands {
  const { commands } = app

  /** Runs the one text generation that an editor may have. */
  async function inEditor(work: (signal: AbortSignal) => Promise<boolean>, variants = 1): Promise<boolean> {
    const asked = app.get().draft
    const { editor, slides } = asked
    if (editor.rewrite) return false
    const begun = begunBefore(variants)
    if (begun?.isAside) {
      commands.warn(ALREADY_WRITTEN)
      return false
    }
    const isSameWish = begun?.asked.topic.trim() === asked.topic.trim() && begun.asked.format === asked.format
    if (isSameWish) return waitFor(begun)
    // Another idea or structure for the same slides takes its place.
    begun?.handle.abort()
    const name = draftDisplayTitle({ ...draftPayload(app.get()) })
    const { handle, end } = begin(asked, variants)
    let done = false
    editor.rewrite = handle
    app.update({ error: '' })
    changeDraft(app, editor, { studioBusy: true })
    try {
      done = await work(handle.signal)
      if (done && slides.length === 0) await bringHome(app, asked, handle.signal)
      return done
    } catch (error) {
      if (handle.signal.aborted) return false
      const { draft } = app.get()
      const shown = shownFor(app).get().draft
      const isReplaced = slides.length === 0 && shown.topic.trim() !== asked.topic.trim()
      // The next idea was typed in its place, which may have been left since.
      if (isReplaced) keepIdea(briefFields(asked), app.workspace.id)
      if (draft.editor === editor && isInFront(app) && !isReplaced) commands.fail(error)
      // Whoever comes back to it would find the old texts, and no word why.
      else showToast({ name, message: messageOf(error), tone: 'error' })
      return false
    } finally {
      editor.rewrite = null
      changeDraft(app, editor, { studioBusy: false })
      end(done)
    }
  }

  function begin(asked: OpenDraft, variants = 1, isAside = false) {
    const handle = new AbortController()
    const { promise: ended, resolve } = Promise.withResolvers<boolean>()
    const writing = { brand: app.workspace.id, asked, variants, handle, ended, isAside }
    writings.add(writing)
    const end = (done: boolean) => {
      writings.delete(writing)
      resolve(done)
    }
    return { handle, end }
  }

  function begunBefore(variants = 1): Writing | undefined {
    const { draft } = app.get()
    const { draftId } = draft.editor
    const isSame = ({ asked, ...begun }: Writing) =>
      draft.slides.length > 0
        ? draftId !== null && draftId === asked.editor.draftId
        : isSameBrief(draft, asked) && variants <= begun.variants
    return [...writings].find((writing) => writing.brand === app.workspace.id && isSame(writing))
  }

  /** What was begun before its person left is made, and paid for, once. */
  async function waitFor({ handle, ended }: Writing): Promise<boolean> {
    const { editor } = app.get().draft
    editor.rewrite = handle
    changeDraft(app, editor, { studioBusy: true })
    const done = await ended
    editor.rewrite = null
    changeDraft(app, editor, { studioBusy: false })
    return done
  }

  /** For the slideshow that is open now, also when the writer's file must load first. */
  async function writer(signal: AbortSignal) {
    let state = app.get()
    const { editor } = state.draft
    if (isTranslated(state)) {
      // What the translation writes meanwhile would count as its person's own words, and keep the new ones out.
      const isOver = (now: AppState) => now.draft.editor !== editor || !isTranslated(now)
      const stopped = new Promise((resolve) => signal.addEventListener('abort', resolve, { once: true }))
      await Promise.race([stateBecomes(app, isOver, TRANSLATION_MS), stopped])
      signal.throwIfAborted()
      if (app.get().draft.editor === editor) state = app.get()
    }
    state.draft.editor.slideKeys.follow(state.draft.slides)
    const { textWriter } = await textWriters().catch(() => Promise.reject(new AppError(UNREACHABLE)))
    return textWriter(app, state)
  }

  /** What texts were asked for with before the page was loaded anew. */
  function briefOf(left: JsonRecord): OpenDraft {
    const isOwn = left.language === draftBrand(app.get()).brandLanguage
    const photos = { source: 'collection', collectionId: left.collectionId }
    const runLanguage = isOwn ? null : left.language
    return emptyDraft({ brief: { creatorOptions: { photos }, ...left, runLanguage } })
  }

  /** Of an idea that another one had followed already when the page was loaded anew: a slideshow of its own. */
  async function finishLeft(left: JsonRecord): Promise<void> {
    const draft = briefOf(left)
    const { handle, end } = begin(draft)
    try {
      const { textWriter } = await textWriters()
      await textWriter(app, { ...app.get(), draft }).takeUpTexts(left, handle.signal)
    } catch (error) {
      if (handle.signal.aborted) return
      // Texts were asked for, and no pictures.
      keepIdea({ ...briefFields(draft), generateImages: false }, app.workspace.id)
      showToast({ name: draft.topic, message: messageOf(error), tone: 'error' })
    } finally {
      end(false)
    }
  }

  return {
    async generate({ ai = app.get().draft.ai, variants = 1, slideCount } = {}) {
      const { editor, slides, source } = app.get().draft
      if (editor.rewrite || (ai && !aiIsReady())) return false
      const isSeries = ai && variants > 1 && slides.length === 0 && !source
      return inEditor(async (signal) => {
        const { writeTexts, writeVariants } = await writer(signal)
        return isSeries ? writeVariants(variants, signal) : writeTexts({ ai, slideCount }, signal)
      }, variants)
    },

    async applyTemplate() {
      const { editor, template, topic } = app.get().draft
      if (editor.rewrite || !template || topic.trim().length < IDEA_MIN_LENGTH || !aiIsReady()) return false
      return inEditor(async (signal) => (await writer(signal)).applyTemplate(signal))
    },

    async takeUpWriting() {
      const { page, draft } = app.get()
      const writing = draft.slides.length === 0 && begunBefore()
      if (writing) return void (await waitFor(writing))
      const { editor, slides } = draft
      const creations = wishesLeftAlone('public-adapt')
      const plans = wishesLeftAlone<PlanWish>('storyboards')
      const texts = [...wishesLeftAlone('studio/generate'), ...wishesLeftAlone('templates/apply')]
      const isPlanShown = plans.length > 0 && page === 'studio'
      const isFree = slides.length === 0 && creations.length === 0 && !isPlanShown
      // Of one idea, several may be written. The brief waits for its own; the others become slideshows by themselves.
      const isOwn = (left: JsonRecord) => !left.currentSlides && isSameBrief(draft, briefOf(left))
      const own = isFree ? texts.find(isOwn) : undefined
      for (const left of texts) {
        if (!left.currentSlides && !left.sourceId && left !== own) void finishLeft(left)
      }
      if (creations.length > 0) return commands.takeUpCreations(creations)
      // The last one shows; the others go on behind it.
      for (const plan of plans) await commands.takeUpPlan(plan)
      if (isPlanShown) return
      // Its person may have written on some of its slides since.
      const isOfOpen = ({ draftId, currentSlides }: JsonRecord) => {
        const sent = recordsOf(currentSlides)
        const isShown = ({ title, body }: JsonRecord, index: number) =>
          plainText(title) === plainText(slides[index]?.title) &&
          plainText(body) === plainText(slides[index]?.body)
        return draftId === editor.draftId && sent.length === slides.length && sent.some(isShown)
      }
      const left = own ?? texts.find(isOfOpen)
      // After a later reload, they would replace what their slideshow says by then.
      for (const other of texts)
        if (other.currentSlides && other !== left) leaveWish('studio/generate', other)
      if (!left) return
      // There it shows, and can be stopped.
      changeDraft(app, editor, { step: 'brief' })
      const isDone = await inEditor(async (signal) => (await writer(signal)).takeUpTexts(left, signal))
      if (isDone) changeDraft(app, editor, { step: 'design' })
    },

    textsUnderWay(draftId = app.get().draft.editor.draftId) {
      if (commands.isTranslating(draftId)) return BEING_TRANSLATED
      const { editor } = app.get().draft
      const isMeant = ({ asked }: Writing) =>
        draftId ? asked.editor.draftId === draftId : asked.editor === editor
      return [...writings].some(isMeant) ? ALREADY_WRITTEN : null
    },

    async writeAside(write) {
      const underWay = commands.textsUnderWay()
      if (underWay) throw new AppError(underWay)
      const { end } = begin(app.get().draft, 1, true)
      return write().finally(() => end(true))
    },

    stopWriting() {
      const { editor } = app.get().draft
      editor.rewrite?.abort()
    },

    async useTemplate(reference, mode = 'create', slideCount) {
      const template = normalizeTemplateReference(reference)
      if (!template) return
      if (mode === 'automation') {
        wishFor('plan', { show: 'automations', template })
        return commands.changePage('plan')
      }
      const { creatorFormatSlideCount } = await import('../../models/creator/creator-formats.ts')
      const { draft } = app.get()
      // What is being written has its look already: this becomes another one.
      const isWritten = isBriefStarted(draft) && draft.editor.rewrite
      await commands.createPost(isWritten ? draft.topic : undefined)
      const brief = app.get().draft
      // An own template brings its number of slides along, which goes with it.
      const hasOwn = brief.template?.kind === 'format'
      const usual = clampSlideCount(creatorFormatSlideCount(brief.format), brief.ai)
      changeDraft(app, brief.editor, {
        template,
        briefTouched: true,
        ...((slideCount || hasOwn) && { ideaSlideCount: slideCount || usual }),
      })
    },
  }
}
