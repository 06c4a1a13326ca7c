import { wishesLeftAlone } from '../../clients/ask-once.ts'
import { keepIdea } from '../../clients/kept-idea.ts'
import { wishFor } from '../../clients/page-wishes.ts'
import { untilAnswered } from '../../clients/until-answered.ts'
import type { TranslationState } from '../../features/drafts/TranslationNotice.tsx'
import type { DraftOpening, ReferencePost } from '../../features/frame/screen-props.ts'
import { closeDialogs, isModalOpen } from '../../kit/modal-stack.ts'
import { showToast } from '../../kit/toast-stack.ts'
import { recoveryOf } from '../../models/ai/recovery.ts'
import { AppError } from '../../models/core/app-error.ts'
import { keepSame } from '../../models/core/deep-values.ts'
import { isRecord } from '../../models/core/json.ts'
import { isUnreachable } from '../../models/core/unreachable.ts'
import { normalizeCreatorOptions } from '../../models/creator/creator-looks.ts'
import type { DraftCard } from '../../models/drafts/draft-card.ts'
import { draftDisplayTitle, draftIdea, draftTopic } from '../../models/drafts/draft-presentation.ts'
import type { Draft, PendingTranslation } from '../../models/drafts/draft-types.ts'
import { EDITED_FIELDS } from '../../models/drafts/join-edits.ts'
import { type EditorContext, markAwaited, mergeLateImages } from '../../models/editor/slide-operations.ts'
import { normalizeContentLanguage } from '../../models/language/content-language.ts'
import { openStoredSlides } from '../../models/slide/stored-slide.ts'
import { plainText } from '../../models/slide/text-spans.ts'
import { emptyDraft } from '../controller/app-store.ts'
import type { AppController, DraftCommands, OpenDraft } from '../controller/app-types.ts'
import { isWantedLast, shownComparison, wantToSee, watchPage } from '../controller/studio-view.ts'
import { loadedAhead } from '../navigation/lazy-screen.ts'
import { createDraftPositions } from '../navigation/navigation-model.ts'
import { isInFront, leaveEditor, shownFor } from './late-answer.ts'
import {
  briefFields,
  changeDraft,
  draftPayload,
  hasUnsavedEdits,
  isBriefStarted,
  openDraftSignature,
  receive,
} from './open-draft.ts'
import { deviceStorage } from './saving-commands.ts'
import { adoptUnsaved, type DraftPayload, joinStored, setAsideUnsaved, unsavedFor } from './unsaved-drafts.ts'

const IN_TRASH = 'Dieser Entwurf liegt im Papierkorb. Stelle ihn wieder her, um ihn zu öffnen.'
const NOT_TRANSLATED = 'Die Übersetzung ist fehlgeschlagen.'

/** What the service is asked for. */
export interface Translation {
  draftId: string
  language: string
}

const translations = loadedAhead(() => import('./translate-draft.ts'))
/** Whoever leaves a brand and comes back waits there for what was begun before. */
const translating = new Set<string>()

export function createDraftCommands(app: AppController): DraftCommands {
  const { commands } = app
  const device = deviceStorage(app.workspace.id)

  function loadDraft(draft: Draft): void {
    const translation = { status: translating.has(draft.id) ? 'running' : 'idle' } as const
    replaceEditor(app, draft.id, { ...storedFields(app, draft), translation, stored: draft })
    changeDraft(app, app.get().draft.editor, { savedSignature: openDraftSignature(app.get()) })
    const kept = unsavedFor(device, draft.id, draft)
    if (!kept) {
      setAsideUnsaved(device, draft.id)
      return
    }
    adoptUnsaved(device, draft.id)
    changeDraft(app, app.get().draft.editor, {
      ...editedFields(app, draft, kept),
      unanswered: kept.unanswered ?? [],
    })
  }

  function joinStoredDraft(read: Draft): boolean {
    const state = app.get()
    const { draft } = state
    const stored = { ...read, slides: keepSame(read.slides, draft.stored?.slides ?? []) }
    const joined = joinStored(stored, draftPayload(state))
    if (!joined) return false
    const fields = editedFields(app, stored, joined)
    const joinedSlides = mergeLateImages(keepSame(fields.slides ?? [], draft.slides), stored)
    const slides = markAwaited(joinedSlides, stored.slides)
    const asStored = { ...draft, ...storedFields(app, stored), stored }
    asStored.slides = keepSame(asStored.slides, slides)
    receive(app, draft.editor, 'edits of others', {
      ...fields,
      slides,
      savedSignature: openDraftSignature({ ...state, draft: asStored }),
      stored,
      unanswered: [],
    })
    return true
  }

  /** Answers whether its person still waits for it, and has done nothing else since. */
  function awaitFrom(isThere: () => boolean, id: string): () => boolean {
    const { editor } = app.get().draft
    const isInDialog = isModalOpen()
    const isLast = wantToSee(id)
    return () => {
      const isUnchanged = app.get().draft.editor === editor && isModalOpen() === isInDialog
      return isThere() && isUnchanged && isLast()
    }
  }

  /** A service that is away is said to be, and once it is back, the slideshow opens by itself. */
  async function tellAndWait(
    error: unknown,
    id: string,
    opening: DraftOpening,
    isAwaited: () => boolean,
  ): Promise<void> {
    commands.fail(error)
    if (!isUnreachable(error)) return
    const read = async () => (isAwaited() ? commands.readDraft(id) : null)
    const whole = await untilAnswered(read, Number.POSITIVE_INFINITY).catch(() => null)
    if (whole && isAwaited()) await openDraft(whole, opening)
  }

  async function openDraft(draft: DraftCard | Draft, opening: DraftOpening = {}): Promise<void> {
    const { publish = false, planAt = null, channels, renews, stickers = false } = opening
    if (draft.trashedAt) {
      const restore = async () => {
        if (!(await closeDialogs()) || !(await commands.trashDraft(draft, false))) return
        await commands.openDraftById(draft.id, opening)
      }
      return commands.warn(IN_TRASH, {}, { label: 'Wiederherstellen', onClick: () => void restore() })
    }
    const { draft: open } = app.get()
    const isThere = watchPage(app)
    if (open.draftId !== draft.id || open.slides.length === 0) {
      if (isBriefStarted(open)) keepIdea(briefFields(open))
      if (!(await commands.flushOpenDraft())) return
      const { editor } = app.get().draft
      const isAwaited = awaitFrom(isThere, draft.id)
      const tell = (error: unknown) => void tellAndWait(error, draft.id, opening, isAwaited)
      const whole = 'slides' in draft ? draft : await commands.readDraft(draft.id).catch(tell)
      // What was typed, or answered, while it was read.
      if (hasUnsavedEdits(app.get()) && !(await commands.flushOpenDraft())) return
      // Of two slideshows opened quickly the second shows, and whoever went elsewhere meanwhile stays there.
      if (!whole || !isWantedLast(draft.id)) return
      if (app.get().draft.editor !== editor || !isThere()) return
      loadDraft(whole)
    }
    const comparison = shownComparison(app)
    changeDraft(app, app.get().draft.editor, { step: 'design' })
    app.update(({ creation }) => ({
      dialog: { kind: 'none' },
      creation: { ...creation, creating: false, studioView: 'editor' },
    }))
    if (publish) wishFor('studio', { publishDraft: draft.id, planAt, channels, renews })
    if (stickers) wishFor('studio', { stickersFor: draft.id })
    commands.changePage('studio', { keepEditor: true, comparison })
  }

  /** Whoever left the slideshow meanwhile, and is back, sees the same. */
  function showTranslation(draftId: string, translation: TranslationState): void {
    if (translation.status === 'running') translating.add(draftId)
    else translating.delete(draftId)
    const shown = shownFor(app)
    const { draft } = shown.get()
    if (draft.draftId === draftId) changeDraft(shown, draft.editor, { translation })
  }

  async function translate(draftId: string, language: string, takesUp = false): Promise<void> {
    showTranslation(draftId, { status: 'running' })
    try {
      const module = await translations().catch(() => Promise.reject(new Error(NOT_TRANSLATED)))
      await module.translate(app, { draftId, language }, takesUp)
      showTranslation(draftId, { status: 'idle' })
    } catch (error) {
      const message = error instanceof Error && error.message ? error.message : NOT_TRANSLATED
      showTranslation(draftId, { status: 'failed', error: message, recovery: recoveryOf(error) })
      const shown = shownFor(app)
      const { brandState, draft } = shown.get()
      const card = brandState?.drafts.find(({ id }) => id === draftId)
      // Whoever comes back to it would only find it untranslated.
      if (card && !(isInFront(shown) && draft.draftId === draftId)) {
        showToast({ name: draftDisplayTitle({ ...card }), message, tone: 'error' })
      }
    }
  }

  async function translateDraft(): Promise<void> {
    const { draftId, pendingTranslation } = app.get().draft
    if (!draftId || !pendingTranslation || translating.has(draftId)) return
    const underWay = commands.textsUnderWay()
    if (underWay) return commands.warn(underWay)
    await translate(draftId, pendingTranslation.to)
  }

  return {
    loadDraft,
    joinStoredDraft,
    openDraft,
    translateDraft,
    isTranslating: (draftId) => translating.has(draftId ?? ''),
    takeUpTranslations() {
      for (const { draftId, language } of wishesLeftAlone<Translation>('drafts/translate')) {
        void translate(draftId, language, true)
      }
    },
    async openDraftById(id, opening) {
      if (!id) return
      const isThere = watchPage(app)
      const isAwaited = awaitFrom(isThere, id)
      try {
        const draft = await commands.readDraft(id)
        if (isWantedLast(id) && isThere()) await openDraft(draft, opening)
      } catch (error) {
        const isGone = error instanceof AppError && error.status === 404
        if (isGone) commands.warn('Dieser Entwurf ist gerade nicht verfügbar.')
        else void tellAndWait(error, id, opening ?? {}, isAwaited)
      }
    },
    async openTemplateDraft(draft) {
      await openDraft(draft)
      if (app.get().draft.draftId === draft.id) await translateDraft()
    },
    resetEditor() {
      const { topic, briefTouched, format, theme } = emptyDraft()
      replaceEditor(app, null, { ...briefFields(app.get().draft), topic, briefTouched, format, theme })
    },
  }
}

/** Leaves the open editor, and opens an empty one with these fields. */
export function replaceEditor(
  app: AppController,
  draftId: string | null,
  fields: Partial<OpenDraft> = {},
): EditorContext {
  leaveEditor(app)
  const draft = { ...emptyDraft({ draftId }), ...fields }
  app.update({ draft })
  return draft.editor
}

export function storedFields(app: AppController, stored: Draft): Partial<OpenDraft> {
  const { brandForm } = app.get()
  const slides = openStoredSlides(stored.slides)
  const positions = createDraftPositions(deviceStorage(app.workspace.id))
  const idea = draftIdea(stored)
  const standInTopic = idea ? '' : plainText(draftTopic({ ...stored }))
  return {
    draftTitle: stored.title || '',
    topic: idea || standInTopic,
    standInTopic,
    format: stored.format,
    creatorOptions: normalizeCreatorOptions(stored.creatorOptions),
    theme: stored.theme,
    // An example speaks for whichever brand looks at it.
    brand: (stored.example && brandForm?.brand) || stored.brand || '',
    slides,
    slideIndex: positions.get(stored.id, slides.length),
    caption: stored.caption || '',
    studioImage: stored.image || '',
    musicMood: stored.musicMood || '',
    carouselLexicon: stored.carouselLexicon ?? null,
    source: (stored.source as ReferencePost | null) ?? null,
    sourceImageRights: stored.sourceImageRightsConfirmed === true,
    videoMusicSelection: stored.videoMusicSelection ?? null,
    draftLanguage: normalizeContentLanguage(stored.language),
    pendingTranslation: isRecord(stored.pendingTranslation)
      ? (stored.pendingTranslation as unknown as PendingTranslation)
      : null,
  }
}

const KEPT_FIELDS = [...EDITED_FIELDS, 'creatorOptions']

/** What the editor shows of a stored draft with edits that never reached the service. */
export function editedFields(app: AppController, stored: Draft, edits: DraftPayload): Partial<OpenDraft> {
  const fields = Object.fromEntries(KEPT_FIELDS.filter((key) => key in edits).map((key) => [key, edits[key]]))
  return storedFields(app, { ...stored, ...fields })
}
