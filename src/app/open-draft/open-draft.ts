import { oneLine } from '../../models/core/text.ts'
import { normalizeCreatorOptions } from '../../models/creator/creator-looks.ts'
import { SAVED_TITLE_LENGTH, topicTitle } from '../../models/creator/topic-title.ts'
import { coverTitle, draftTopic } from '../../models/drafts/draft-presentation.ts'
import { draftSignature } from '../../models/drafts/draft-signature.ts'
import type { EditorSnapshot } from '../../models/editor/editor-history.ts'
import type { EditorContext } from '../../models/editor/slide-operations.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { plainText } from '../../models/slide/text-spans.ts'
import { areSameChoices } from '../../models/storyboard/same-choices.ts'
import type { AppController, AppState, OpenDraft } from '../controller/app-types.ts'
import { draftBrand } from '../controller/brand-facts.ts'
import type { DraftPayload } from './unsaved-drafts.ts'

const shortName = (text: unknown) => topicTitle(oneLine(plainText(text)), SAVED_TITLE_LENGTH)

export const coverName = (slides: readonly Slide[] = []): string => shortName(coverTitle(slides))

/**
 * Nobody types the name of a slideshow. One that was read off its cover, or came with its template, follows what the
 * cover says now: post texts take it for what the slideshow is about.
 */
export function savedTitle({
  draftTitle,
  topic,
  slides,
  stored,
  coverBefore,
}: Pick<OpenDraft, 'draftTitle' | 'topic' | 'slides' | 'stored' | 'coverBefore'>): string {
  const cover = coverName(slides)
  const before = coverName(stored?.slides) || coverBefore
  // Whose cover was emptied keeps its name only until another one is written.
  const isCovers = before === '' || shortName(stored?.title) === before
  if (stored && (isCovers || (stored.starterTemplate && stored.title === draftTitle))) {
    return cover && cover !== before ? cover : stored.title
  }
  return draftTitle || topicTitle(topic, SAVED_TITLE_LENGTH)
}

/** What new texts are about. Where nobody wrote an idea, the slideshow's name stands in, as it is by now. */
export function askedTopic(draft: OpenDraft): string {
  const { topic, standInTopic, slides } = draft
  return topic && topic === standInTopic ? plainText(draftTopic({ title: savedTitle(draft), slides })) : topic
}

/** The open draft as it is sent to be saved. */
export function draftPayload(state: AppState): DraftPayload {
  const { draft } = state
  const { brand, language } = draftBrand(state)
  return {
    title: savedTitle(draft),
    // As it is stored: a save whose answer was lost is known again by what it held.
    idea: draft.topic === draft.standInTopic ? '' : draft.topic.trim(),
    slides: draft.slides,
    format: draft.format,
    creatorOptions: draft.creatorOptions,
    theme: draft.theme,
    language,
    // Another name on its slides would stop a post that is planned of it.
    brand: draft.brand || brand,
    image: draft.studioImage,
    caption: draft.caption,
    pendingTranslation: draft.pendingTranslation,
    musicMood: draft.musicMood,
    carouselLexicon: draft.carouselLexicon,
    sourceId: draft.source?.id,
    sourceImageRightsConfirmed: draft.sourceImageRights,
    videoMusicSelection: draft.videoMusicSelection,
    basedOn: draft.stored?.updatedAt ?? null,
    base: draft.stored,
    unanswered: draft.unanswered,
  }
}

/** An idea was typed, but nothing made of it yet. */
export function isBriefStarted({ slides, briefTouched, topic }: OpenDraft): boolean {
  return slides.length === 0 && briefTouched && topic.trim() !== ''
}

/** In another language, look or length, or without AI, an idea becomes another slideshow. */
export function isSameBrief(draft: OpenDraft, asked: OpenDraft): boolean {
  const wishOf = ({ topic, runLanguage, template, format, ideaSlideCount, ai, ...rest }: OpenDraft) => {
    const asked = [topic.trim(), runLanguage, template, ideaSlideCount]
    const creatorOptions = normalizeCreatorOptions(rest.creatorOptions)
    // A template has a look of its own.
    if (template) return { asked, photos: creatorOptions.photos?.collectionId }
    return { asked, format, ai, creatorOptions }
  }
  return isBriefStarted(draft) && isBriefStarted(asked) && areSameChoices(wishOf(draft), wishOf(asked))
}

/** Whether the person at a brief takes what `writing` made of `asked`, and waits for nothing else there. */
export function isAwaited(draft: OpenDraft, asked: OpenDraft, writing: AbortSignal): boolean {
  const { rewrite } = draft.editor
  return isSameBrief(draft, asked) && (!rewrite || rewrite.signal === writing)
}

/** Empty while there is nothing to save. */
export function openDraftSignature(state: AppState): string {
  const { draft } = state
  const hasContent = draft.slides.length > 0 || isBriefStarted(draft)
  return hasContent ? draftSignature(draftPayload(state)) : ''
}

export function hasUnsavedEdits(state: AppState): boolean {
  const signature = openDraftSignature(state)
  return signature !== '' && signature !== state.draft.savedSignature
}

/**
 * The service gives up a translation, paid for or not, when the slides are saved anew before it is done. Edits wait for
 * it, on this page and this device.
 */
export const isTranslated = ({ draft }: AppState): boolean => draft.translation.status === 'running'
export const BEING_TRANSLATED = 'Die Slides werden gerade übersetzt. Versuch es danach noch einmal.'

/** Changes the draft of one editor; nothing once another draft is open. */
export function changeDraft(
  app: AppController,
  editor: EditorContext,
  change: Partial<OpenDraft> | ((draft: OpenDraft) => Partial<OpenDraft>),
): void {
  const { draft } = app.get()
  if (draft.editor !== editor) return
  const changes = typeof change === 'function' ? change(draft) : change
  if (changes.slides) {
    editor.slideKeys.follow(draft.slides)
    editor.slideKeys.follow(changes.slides)
  }
  app.update({ draft: { ...draft, ...changes } })
}

/**
 * Changes the slides by something other than this person's hand. An answer that was asked for is an undo step of its
 * own; what others made, or a creation still makes, is none, and stays when steps before it are undone.
 */
export function receive(
  app: AppController,
  editor: EditorContext,
  kind: 'answer' | 'edits of others',
  change: Partial<OpenDraft>,
): void {
  const { draft } = app.get()
  if (draft.editor !== editor) return
  const { history, key } = editor
  // First slides are where undo begins.
  const hasHistory = draft.slides.length > 0
  if (hasHistory) history.observe(snapshotOf(app), key)
  let { slideIndex } = draft
  if (kind === 'edits of others' && change.slides) {
    const shown = editor.slideKeys.follow(draft.slides)[slideIndex]
    // A translation leaves each in its place, with none of its words.
    const { pendingTranslation = draft.pendingTranslation } = change
    const byOthers = !pendingTranslation === !draft.pendingTranslation
    // Whoever writes on a slide stays on it, although slides came or went before it.
    const place = editor.slideKeys.follow(change.slides, { byOthers }).indexOf(shown ?? 0)
    slideIndex = place < 0 ? Math.max(0, Math.min(slideIndex, change.slides.length - 1)) : place
    for (const slide of change.slides) if (!draft.slides.includes(slide)) editor.received.add(slide)
  }
  changeDraft(app, editor, { ...change, slideIndex })
  if (!hasHistory) return
  if (kind === 'answer') {
    history.endGesture()
    history.arrive(snapshotOf(app), key)
    history.endGesture()
  } else history.join(snapshotOf(app))
}

function snapshotOf(app: AppController): EditorSnapshot {
  const { slides, theme, studioImage, sourceImageRights, ...rest } = app.get().draft
  const { draftTitle, topic, caption, pendingTranslation } = rest
  const brand = rest.brand || draftBrand(app.get()).brand
  const texts = { brand, draftTitle, topic, caption, pendingTranslation }
  return { slides, theme, studioImage, sourceImageRights, texts }
}

const BRIEF_FIELDS = [
  'topic',
  'briefTouched',
  'format',
  'creatorOptions',
  'template',
  'hookStyle',
  'ideaSlideCount',
  'ai',
  'generateImages',
  'runLanguage',
  'theme',
  'step',
] as const

/** The choices of the create brief, without the slides and texts of a draft. */
export function briefFields(draft: OpenDraft): Pick<OpenDraft, (typeof BRIEF_FIELDS)[number]> {
  const entries = BRIEF_FIELDS.map((key) => [key, draft[key]])
  return Object.fromEntries(entries) as Pick<OpenDraft, (typeof BRIEF_FIELDS)[number]>
}
