import { readDraft } from '../../clients/draft-reads.ts'
import { readWorkspaceView } from '../../clients/workspace-scope.ts'
import type { AnswerSlides } from '../../features/frame/screen-props.ts'
import { AppError } from '../../models/core/app-error.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import { SAVED_TITLE_LENGTH, topicTitle } from '../../models/creator/topic-title.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { EDITED_FIELDS, joinEdits } from '../../models/drafts/join-edits.ts'
import type { EditorContext } from '../../models/editor/slide-operations.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { openStoredSlides } from '../../models/slide/stored-slide.ts'
import { emptyDraft } from '../controller/app-store.ts'
import type { AppController, OpenDraft } from '../controller/app-types.ts'
import { rememberView } from '../controller/navigation-commands.ts'
import { saveJoined } from './kept-edits.ts'
import {
  changeDraft,
  draftPayload,
  hasUnsavedEdits,
  isAwaited,
  isSameBrief,
  receive,
  savedTitle,
} from './open-draft.ts'
import { deviceStorage, keepOpenIdea } from './saving-commands.ts'
import { type DraftPayload, draftVersion, dropUnsaved, stashAnswer, unsavedFor } from './unsaved-drafts.ts'

/*
 * What AI, an upload or the video studio answers after its slideshow was left is stored in that slideshow.
 */

type LeftDraft = DraftPayload & { slides: Slide[] }

/** What each editor held when it was left. Its late answers go on from there, and it goes with the last of them. */
const leftDrafts = new WeakMap<EditorContext, LeftDraft>()

/** The brand that its person sees. Whoever comes back to a brand meets another controller than the one that asked. */
let front: AppController | null = null

/** Another slideshow or brand opens. */
export function leaveEditor(app: AppController): void {
  const { editor, slides } = app.get().draft
  if (slides.length > 0) leftDrafts.set(editor, { ...draftPayload(app.get()), slides })
}

export function returnToEditor(app: AppController): void {
  front = app
  leftDrafts.delete(app.get().draft.editor)
}

export const isInFront = (app: AppController): boolean => !front || front === app

/** Where the brand of this controller shows now. */
export const shownFor = (app: AppController): AppController =>
  front?.workspace.id === app.workspace.id ? front : app

/**
 * A slideshow that was begun in a brand and finished after it was left is saved there, and open on the way back.
 * `writing` is what its person may wait for there, and `asked` what they asked for.
 */
export async function bringHome(app: AppController, asked: OpenDraft, writing: AbortSignal): Promise<void> {
  if (!front || isInFront(app)) return
  try {
    if (hasUnsavedEdits(app.get())) await app.commands.saveDraft()
  } finally {
    // Unless they were there again, and turned to something else.
    const { brief } = readWorkspaceView(app.workspace.id)
    if (front.workspace.id !== app.workspace.id && isSameBrief(emptyDraft({ brief }), asked)) {
      rememberView(app)
      keepOpenIdea(app)
    }
  }
  const { stored } = app.get().draft
  if (!stored || front.workspace.id !== app.workspace.id) return
  front.commands.placeDrafts([stored])
  // Its person is back already, before the idea that it was made of.
  if (!isAwaited(front.get().draft, asked, writing)) return
  front.commands.loadDraft(stored)
  changeDraft(front, front.get().draft.editor, { step: 'design' })
}

interface Rewriting {
  /** It is named by its idea again. */
  isAnew?: boolean
  /** It is in its person's language now, whatever its template was in. */
  isTranslated?: boolean
}

/** What else changes with the slides. */
const rewritten = ({ isAnew, isTranslated }: Rewriting) => ({
  ...(isAnew && { draftTitle: '' }),
  ...(isTranslated && { pendingTranslation: null }),
})

/** Changes the slides of an editor's slideshow, open or not. */
export async function answerSlides(
  app: AppController,
  editor: EditorContext,
  change: (slides: Slide[]) => Slide[],
  { isStep = true, ...rewriting }: Parameters<AnswerSlides>[1] & Rewriting = {},
): ReturnType<AnswerSlides> {
  if (leftDrafts.has(editor)) {
    const answer = editor.saveTail.then(() => answerLater(app, editor, change, rewriting))
    editor.saveTail = answer.catch(() => undefined)
    return answer
  }
  const { draft } = app.get()
  const slides = draft.editor === editor ? change(draft.slides) : draft.slides
  if (slides === draft.slides) return null
  receive(app, editor, isStep ? 'answer' : 'edits of others', { slides, ...rewritten(rewriting) })
  return 'shown'
}

/** Changes the slide that asked, wherever it is by now. */
export function answerSlide(
  app: AppController,
  editor: EditorContext,
  asked: Slide,
  change: (slide: Slide, index: number) => Slide,
): ReturnType<AnswerSlides> {
  return answerSlides(app, editor, (slides) => {
    const index = editor.slideKeys.find(asked, slides)
    const slide = slides[index]
    const changed = slide && change(slide, index)
    return changed && changed !== slide ? slides.with(index, changed) : slides
  })
}

const editedOf = (draft: JsonRecord | Draft): Partial<DraftPayload> =>
  Object.fromEntries(EDITED_FIELDS.map((field) => [field, (draft as JsonRecord)[field]]))

/** What it is called once it holds these slides, as while it is open. */
function titleWith(slides: Slide[], { title: given, base, slides: before }: LeftDraft): string {
  const title = textForm(given)
  const stored = base ? { ...base, title, slides: before } : null
  return savedTitle({ draftTitle: title, topic: title, slides, stored, coverBefore: '' })
}

async function answerLater(
  app: AppController,
  editor: EditorContext,
  change: (slides: Slide[]) => Slide[],
  rewriting: Rewriting,
): ReturnType<AnswerSlides> {
  const left = leftDrafts.get(editor)!
  const slides = change(left.slides)
  if (slides === left.slides) return null
  const title = (rewriting.isAnew && topicTitle(left.idea, SAVED_TITLE_LENGTH)) || titleWith(slides, left)
  // By now, the service may have what waited on this device.
  const unanswered = [...(left.unanswered ?? []), draftVersion(left)]
  const { draftTitle: _, ...others } = rewritten(rewriting)
  const answered = { ...left, ...others, slides, id: editor.draftId, unanswered, title }
  /** Of texts that are all written anew, only those are left out that somebody has changed since. */
  const joinAnew = (now: DraftPayload | Draft) =>
    rewriting.isAnew ? joinEdits({ base: left, mine: now, theirs: answered, mineWins: true }) : null

  const shown = shownFor(app)
  const { draft } = shown.get()
  if (draft.editor.draftId === editor.draftId && !leftDrafts.has(draft.editor)) {
    const open = draftPayload(shown.get())
    const joined = joinEdits({ base: left, mine: answered, theirs: open }) ?? joinAnew(open)
    if (!joined) return null
    leftDrafts.set(editor, answered)
    receive(shown, draft.editor, 'answer', {
      slides: joined.slides as Slide[],
      ...rewritten(rewriting),
    })
    return 'shown'
  }

  const workspaceId = app.workspace.id
  async function saveAnew(): Promise<Draft | null> {
    const stored = await readDraft(editor.draftId!, workspaceId)
    const joined = { ...answered, ...editedOf(joinAnew(stored)!), basedOn: stored.updatedAt, base: stored }
    return saveJoined(joined, workspaceId)
  }
  const device = deviceStorage(workspaceId)
  // Saved now, it would cost the translation: it waits with what was typed there.
  if (app.commands.isTranslating(editor.draftId) && stashAnswer(device, left, answered)) {
    leftDrafts.set(editor, answered)
    return 'stored'
  }
  try {
    const arrived = await saveJoined(answered, workspaceId)
    const saved = arrived ?? (rewriting.isAnew ? await saveAnew() : null)
    if (!saved) return null
    // Its edits that waited on this device have arrived with it. Beside the answer, they would become a slideshow of their own.
    const kept = arrived && unsavedFor(device, saved.id)
    if (kept && draftVersion(kept) === draftVersion(left)) dropUnsaved(device, saved.id, Date.now())
    leftDrafts.set(editor, {
      ...answered,
      ...editedOf(saved),
      slides: openStoredSlides(saved.slides),
      basedOn: saved.updatedAt,
      base: saved,
      unanswered: [],
    })
    app.commands.placeDrafts([saved])
  } catch (error) {
    // Refused for a reason, which its person is told. While the service is away, or the slideshow lies in the trash, the
    // answer waits with other edits: it may be paid for, and comes back with it.
    if (error instanceof AppError && error.status && error.code !== 'draft-trashed') throw error
    if (!stashAnswer(device, left, answered)) throw error
    leftDrafts.set(editor, answered)
  }
  return 'stored'
}
