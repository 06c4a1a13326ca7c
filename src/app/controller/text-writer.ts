import { type AskOnceOptions, askOnce } from '../../clients/ask-once.ts'
import { isAnswerWrittenOn } from '../../clients/draft-reads.ts'
import { dropKeptIdea } from '../../clients/kept-idea.ts'
import { lastingFetch } from '../../clients/workspace-scope.ts'
import { endWaiting } from '../../features/brief/waiting-ideas.ts'
import { showToast } from '../../kit/toast-stack.ts'
import { AppError, messageOf } from '../../models/core/app-error.ts'
import { isRecord, type JsonRecord, listOf, recordOf } from '../../models/core/json.ts'
import { endSentence } from '../../models/core/sentence-ends.ts'
import { textForm } from '../../models/core/text.ts'
import { isUnreachable } from '../../models/core/unreachable.ts'
import { TEMPLATE_SLIDE_LIMIT, wishedSlideCount } from '../../models/creator/creation-wishes.ts'
import { offlineDeck } from '../../models/creator/offline-deck.ts'
import { writeTextSeries } from '../../models/creator/text-series.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { slideMapping } from '../../models/drafts/slide-mapping.ts'
import { mergeRewrittenSlides, wordsToRewrite } from '../../models/editor/rewritten-slides.ts'
import { normalizeContentLanguage } from '../../models/language/content-language.ts'
import { writtenLanguage } from '../../models/language/detect-language.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { openStoredSlides } from '../../models/slide/stored-slide.ts'
import { publicBenefit } from '../../models/workspace/brand-benefit.ts'
import { isPlaceholderBrandName } from '../../models/workspace/workspaces.ts'
import { rewordWhole } from '../../screens/studio/element-texts.ts'
import { answerSlides, isInFront } from '../open-draft/late-answer.ts'
import {
  askedTopic,
  briefFields,
  changeDraft,
  draftPayload,
  isAwaited,
  isSameBrief,
} from '../open-draft/open-draft.ts'
import { emptyDraft } from './app-store.ts'
import type { AppController, AppState, OpenDraft } from './app-types.ts'
import { draftBrand } from './brand-facts.ts'
import { type KeptSeries, keptSeries } from './kept-series.ts'

const INCOMPLETE = 'Es wurden nicht alle {v0} Slides erstellt. Dein Entwurf bleibt unverändert.'
const CHANGED_MEANWHILE = 'Die Slides haben sich inzwischen geändert. Versuch es noch einmal.'

/** In the language of the slideshow, not of the interface. */
const MORE_WITH: Readonly<Record<string, string>> = { de: 'Mehr mit', en: 'More from' }

interface GeneratedTexts {
  slides?: unknown
  /** Of a slideshow without an AI: the one that its idea is written in. */
  language?: string
  musicMood?: string
  carouselLexicon?: Draft['carouselLexicon'] | null
}

/** Writes the texts of the slideshow that was open in `state`. `left` was asked for by the page before this one. */
export function textWriter(app: AppController, state: AppState) {
  const { commands } = app
  /** What is made for this brand stays its own, whichever is open by then. */
  const request = <Answer = JsonRecord>(path: string, body: unknown, options?: AskOnceOptions<Answer>) =>
    askOnce<Answer>(path, body, {
      ...options,
      workspaceId: app.workspace.id,
      fetchImpl: lastingFetch,
    })

  /** Whoever has turned to another slideshow since, or types the next idea, is not called back from it. */
  function isLeft(): boolean {
    const { editor, topic } = app.get().draft
    return editor !== state.draft.editor || topic.trim() !== state.draft.topic.trim()
  }

  /** Its idea may have been put by for the next one. */
  function savedElsewhere(draft: Draft, signal: AbortSignal): false {
    commands.placeDrafts([draft])
    dropMadeIdea(app, state.draft)
    // Its person is back at the idea already.
    const { draft: open } = app.get()
    if (isAwaited(open, state.draft, signal)) showDesign(app, draft, state.draft)
    commands.notifySaved(draft)
    return false
  }

  async function writeTexts(
    { ai, left, ...wanted }: { ai: boolean; slideCount?: unknown; left?: JsonRecord },
    signal: AbortSignal,
  ): Promise<boolean> {
    const { editor, slides: before } = state.draft
    const slideCount = left ? Number(left.slideCount) : wantedSlideCount(state.draft, wanted.slideCount)
    const { brand, benefit, language: own } = draftBrand(state)
    const language = languageToWrite(state.draft, own)
    const input = left ?? { ...textRequest(state.draft, ai, slideCount), benefit, language }
    const isOutline = !ai && before.length === 0 && !state.draft.source
    // Without the service there is an outline at once.
    const options = { signal, takesUp: left !== undefined, ...(isOutline && { mostTries: 1 }) }
    const answer = await request<GeneratedTexts>('studio/generate', input, options).catch(
      async (error): Promise<GeneratedTexts> => {
        if (!isOutline || !isUnreachable(error)) throw error
        return offlineDeck({ ...input, brand, topic: state.draft.topic, slideCount })
      },
    )
    if (!Array.isArray(answer.slides) || answer.slides.length !== slideCount) throw incomplete(slideCount)
    const written = withImagePrompts(answer.slides, state.draft)
    if (before.length === 0 && isLeft()) {
      const slides = openStoredSlides(mergeRewrittenSlides(before, before, written))
      const draft = {
        ...state.draft,
        ...firstTexts(state, state.draft, answer, textForm(input.language)),
        slides,
      }
      const { base: _, unanswered: _none, ...content } = draftPayload({ ...state, draft })
      return savedElsewhere(await request<Draft>('drafts', { ...content, id: null }), signal)
    }
    /** On the slide that it was written for, which may have moved. */
    const withEachText = (now: Slide[]) =>
      before.reduce((slides, asked, index) => {
        const place = editor.slideKeys.find(asked, now)
        const sent = { ...asked, ...recordOf(listOf(input.currentSlides)[index]) }
        const [slide] = now[place] ? mergeRewrittenSlides([sent], [now[place]], [written[index]]) : []
        return slide ? slides.with(place, slide) : slides
      }, now)
    // Whatever was edited since the request stays.
    const answered = await answerSlides(
      app,
      editor,
      (now) => {
        const merged = before.length > 0 ? withEachText(now) : mergeRewrittenSlides(before, now, written)
        if (merged === now) return now
        return openStoredSlides(merged).map((slide, index) => {
          const earlier = now[index]
          return earlier ? rewordWhole(earlier, slide) : slide
        })
      },
      // Without an AI, they are English, too.
      { isAnew: before.length > 0, isTranslated: ai },
    )
    if (!answered) throw new AppError(CHANGED_MEANWHILE)
    if (answered === 'stored') return false
    if (before.length === 0) {
      // What was chosen since belongs to another idea.
      dropMadeIdea(app, state.draft)
      const { step: _, ...asked } = briefFields(state.draft)
      changeDraft(app, editor, asked)
      changeDraft(app, editor, (draft) => firstTexts(app.get(), draft, answer, textForm(input.language)))
    }
    commands.notify(
      ai
        ? 'Neue Texte übernommen. Deine zwischenzeitlichen Änderungen bleiben erhalten.'
        : 'Offline-Entwurf erstellt. Passe die Texte vor dem Veröffentlichen an.',
    )
    return true
  }

  const series = keptSeries(app.workspace.id)

  /** Several drafts of one idea, in texts alone; the first of them opens. */
  async function writeVariants(count: number, signal: AbortSignal, left?: KeptSeries): Promise<boolean> {
    const { topic, format, creatorOptions, theme, ideaSlideCount } = state.draft
    const { brand, benefit = '', language } = draftBrand(state)
    const input = left?.input ?? {
      idea: topic.trim(),
      ...{ format, creatorOptions, brand, benefit, language, theme },
      slideCount: wishedSlideCount(ideaSlideCount),
    }
    const onWritten = (written: number) => series.keep({ input, count, written })
    if (!left) onWritten(0)
    const { saved, error } = await writeTextSeries<AbortSignal>({
      request,
      count,
      left: left?.written,
      input,
      signal,
      onWritten,
      onSaved: (draft) => commands.placeDrafts([draft as unknown as Draft]),
    })
    series.drop(input)
    const [first] = saved as unknown as Draft[]
    const isIncomplete = error instanceof AppError && error.code === 'incomplete-series'
    const failure = isIncomplete ? incomplete(error.details.slideCount as number) : error
    if (!first) {
      if (failure) throw failure
      return false
    }
    const isElsewhere = isLeft()
    if (failure && !signal.aborted) {
      if (isInFront(app) && !isElsewhere) commands.fail(failure)
      else showToast({ name: topic, message: messageOf(failure), tone: 'error' })
    }
    if (isElsewhere) return savedElsewhere(first, signal)
    showDesign(app, first, state.draft)
    if (saved.length > 1) {
      commands.notify('{count} Varianten gespeichert. Die anderen findest du unter Entwürfe.', {
        count: saved.length,
      })
    } else commands.notify('Eine Variante gespeichert.')
    return true
  }

  /** What was being written when the page was loaded anew, with the variants that were to follow. */
  function takeUpTexts(left: JsonRecord, signal: AbortSignal): Promise<boolean> {
    if (left.template) return applyTemplate(signal, left)
    const kept = series.find(left)
    if (kept) return writeVariants(kept.count, signal, kept)
    return writeTexts({ ai: left.ai === true, left }, signal)
  }

  /** The service saves what it makes, so whoever leaves the brief finds it among the drafts. */
  async function applyTemplate(signal: AbortSignal, left?: JsonRecord): Promise<boolean> {
    const { template, topic, ideaSlideCount, creatorOptions } = state.draft
    const { photos } = creatorOptions
    const input = left ?? {
      template,
      topic: topic.trim(),
      language: draftBrand(state).language,
      slideCount: wishedSlideCount(ideaSlideCount, TEMPLATE_SLIDE_LIMIT),
      ...(photos?.source === 'collection'
        ? { images: 'collection', collectionId: photos.collectionId }
        : { images: 'starter' }),
    }
    type Answer = { draft?: Draft; notice?: { code?: string } | null }
    const options = left ? { signal, takesUp: true } : { signal, isUsed: isAnswerWrittenOn }
    const answer = await request<Answer>('templates/apply', input, options)
    if (!answer.draft) return false
    if (isLeft()) return savedElsewhere(answer.draft, signal)
    commands.placeDrafts([answer.draft])
    showDesign(app, answer.draft, state.draft)
    commands.notify(
      answer.notice?.code === 'collection-empty'
        ? 'Die Sammlung ist leer – deine Slideshow nutzt die Fotos der Vorlage.'
        : 'Deine Slideshow mit der Vorlage ist fertig. Texte und Bilder kannst du jetzt anpassen.',
    )
    return true
  }

  return { writeTexts, writeVariants, takeUpTexts, applyTemplate }
}

function incomplete(slideCount: number): AppError {
  return new AppError(INCOMPLETE.replace('{v0}', String(slideCount)))
}

/** It waited for the next slideshow if another one took its place in the brief. */
function dropMadeIdea(app: AppController, asked: OpenDraft): void {
  void endWaiting(asked.topic, app.workspace.id)
  const isMade = (brief: JsonRecord) => isSameBrief(emptyDraft({ brief }), asked)
  dropKeptIdea(asked.topic, app.workspace.id, isMade)
}

function showDesign(app: AppController, draft: Draft, asked: OpenDraft): void {
  dropMadeIdea(app, asked)
  app.commands.loadDraft(draft)
  changeDraft(app, app.get().draft.editor, { step: 'design' })
}

function wantedSlideCount({ slides, source, ideaSlideCount }: OpenDraft, wish: unknown): number {
  if (slides.length > 0) return slides.length
  if (!source) return wishedSlideCount(wish ?? ideaSlideCount)
  const blueprint = isRecord(source.blueprint) ? source.blueprint.slides : null
  const originals = [blueprint, source.slides, source.files].find(Array.isArray)
  return originals?.length || 5
}

/** The assistant may have translated the slides since. Those of a captured post have yet to be. */
function languageToWrite({ slides, source }: OpenDraft, own: string): string {
  const asked = normalizeContentLanguage(own)
  if (source || !asked) return own
  const written = writtenLanguage(slides, asked)
  // Without an AI, the lines of a French idea are English, too.
  return written === 'en' && asked !== 'de' ? own : written
}

function textRequest(draft: OpenDraft, ai: boolean, slideCount: number): JsonRecord {
  const { editor, format, creatorOptions, slides, source, hookStyle } = draft
  const sourceIndices = source ? slides.map((slide) => slideMapping({ ...slide }).sourceIndex) : []
  const isMapped = sourceIndices.length > 0 && sourceIndices.every((index) => index !== undefined)
  return {
    topic: askedTopic(draft),
    format,
    creatorOptions,
    ai,
    sourceId: source?.id,
    slideCount,
    ...(slides.length === 0 && !source && hookStyle && { hookStyle }),
    ...(slides.length > 0 && {
      // By which a page that is loaded anew knows where they belong.
      draftId: editor.draftId,
      currentSlides: wordsToRewrite(slides),
    }),
    ...(isMapped && { sourceIndices }),
  }
}

/** Slides made from a captured post keep its idea for their image. */
function withImagePrompts(slides: unknown[], { source }: OpenDraft): unknown[] {
  const blueprint = isRecord(source?.blueprint) ? source.blueprint.slides : null
  const originals = Array.isArray(blueprint) ? blueprint : []
  return slides.map((slide) => {
    if (!isRecord(slide)) return slide
    const original = originals[Number(slide.sourceIndex)]
    return { ...slide, imagePrompt: slide.imagePrompt || original?.imageBrief || '' }
  })
}

function firstTexts(
  state: AppState,
  draft: OpenDraft,
  answer: GeneratedTexts,
  asked: string,
): Partial<OpenDraft> {
  const { brand, benefit = '' } = draftBrand(state)
  const language = answer.language ?? asked
  const more =
    MORE_WITH[language] && !isPlaceholderBrandName(brand) && endSentence(`${MORE_WITH[language]} ${brand}`)
  const promise = promiseOf(draft, answer)
  return {
    topic: draft.topic,
    // Lists and post texts name what the slides hold.
    draftTitle: draft.draftTitle || (promise === draft.topic ? '' : promise),
    // Lines for a French idea are English, and its language stays French, whatever the interface speaks by now.
    draftLanguage: asked === 'de' || asked === 'en' ? language : asked,
    musicMood: answer.musicMood || '',
    carouselLexicon: answer.carouselLexicon ?? null,
    slideIndex: 0,
    caption: draft.caption || [promise, publicBenefit(benefit), more].filter(Boolean).join('\n\n'),
  }
}

/** Without an AI, a slideshow may hold less than its idea promised; then its cover says so. */
function promiseOf({ topic }: OpenDraft, { language, slides }: GeneratedTexts): string {
  const title = language && Array.isArray(slides) ? String(slides[0]?.title ?? '') : ''
  return !title || title.endsWith('…') ? topic : title
}
