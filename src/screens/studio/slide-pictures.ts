import { askOnce, PATIENT_TRIES } from '../../clients/ask-once.ts'
import { activeWorkspaceId, lastingFetch, scopedStorage } from '../../clients/workspace-scope.ts'
import { failureFields } from '../../models/ai/recovery.ts'
import { AppError } from '../../models/core/app-error.ts'
import { type JsonRecord, recordsOf } from '../../models/core/json.ts'
import { randomUuid } from '../../models/core/random-uuid.ts'
import type { SlideWords } from '../../models/creator/picture-scene.ts'
import { hasPendingImages } from '../../models/drafts/pending-images.ts'
import { createSlideKeys, type SlideKeys } from '../../models/editor/slide-keys.ts'
import type { EditorContext } from '../../models/editor/slide-operations.ts'
import { showPhoto } from '../../models/slide/photo-crop.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { mainWords } from '../../models/slide/slide-words.ts'
import { showFailure } from './ai-actions.ts'
import { createLastingState } from './lasting-state.ts'
import type { OpenDeck } from './open-deck.ts'

const KEY = 'radarez:pictures-on-their-way'
const FAILURE = 'Das Bild konnte nicht erstellt werden.'
const KEPT = 'Bild in deiner Bildsammlung gespeichert.'
const KEPT_ASIDE = 'picture-kept-aside'

/** Why a picture that its person asked for could not be made. */
export const pictureProblems = createLastingState<ReturnType<typeof failureFields>>()

interface OrderedPicture extends Pick<Slide, 'image'> {
  /** Its person went on without it: it comes among the brand's pictures alone. */
  isLeft?: boolean
}

/** A picture that is being made for a slide, whoever asked for it, in place of the one that it had then. */
export const orderedPictures = createLastingState<OrderedPicture>()

/** Stickers that are being made for a slide, or cut out, and that its person still waits for. */
export const orderedStickers = createLastingState<readonly object[]>()

/** The latest photo that is being uploaded for a slide, until its person chooses another one. */
export const uploadedPhotos = createLastingState<object>()

/** A picture that was chosen meanwhile is the newer wish. */
export const isStillWanted = (order: OrderedPicture, slide: Slide): boolean =>
  !order.isLeft && slide.image === order.image

/** Nobody waits any longer for what was ordered for these slides. */
export function leavePictures({ draftId, slideKeys }: EditorContext, slides: readonly Slide[]): void {
  const orders = ordersOf(activeWorkspaceId())
  for (const order of orders.read()) if (order.draftId === draftId) orders.drop(order)
  for (const key of slideKeys.follow(slides)) {
    const order = orderedPictures.get(slideKeys, key)
    if (order) orderedPictures.set(slideKeys, key, { ...order, isLeft: true })
    orderedStickers.set(slideKeys, key, null)
    uploadedPhotos.set(slideKeys, key, null)
  }
}

/** What a page that is loaded anew, as phones do by themselves, has to know of a picture on its way. */
interface Order extends JsonRecord {
  id: string
  draftId: string
  /** What the slides held then, by which its slide is known although it was edited since. */
  slides: Pick<Slide, 'title' | 'body' | 'image'>[]
  place: number
  /** Where the slide stood when it was first asked for: a copy of the slide may ask in the same words. */
  askedAt: number
  prompt: string
  page: string
}

const THIS_PAGE = randomUuid()

interface PictureOrder {
  editor: EditorContext
  prompt: string
  /** Only one that was ordered before, and where its slide stood then. */
  takesUp?: { askedAt: number }
}

/** Has a picture made for a slide, which gets it wherever it is by then. Answers with the slide's place. */
export async function orderPicture(
  deck: OpenDeck,
  asked: Slide,
  { editor, prompt, takesUp }: PictureOrder,
): Promise<{ index: number; image: string }> {
  const { draftId, slideKeys } = editor
  const slides = deck.slides()
  const place = slideKeys.find(asked, slides)
  const key = slideKeys.follow(slides)[place]
  const isOrdered = key !== undefined && orderedPictures.get(slideKeys, key) !== null
  // A second one would be paid for, and only the first would show, also in place of a photo that was chosen since.
  if (!takesUp && (isOrdered || hasPendingImages([asked])))
    throw new AppError('Das Bild dieser Slide entsteht gerade.')
  const orders = ordersOf(activeWorkspaceId())
  const held = slides.map(({ title, body, image }) => ({ title, body, image }))
  const { askedAt } = takesUp ?? { askedAt: place }
  const order = draftId
    ? { id: randomUuid(), draftId, slides: held, place, askedAt, prompt, page: THIS_PAGE }
    : null
  if (order) orders.keep(order)
  if (key !== undefined) {
    orderedPictures.set(slideKeys, key, { image: asked.image })
    pictureProblems.set(slideKeys, key, null)
  }
  try {
    const image = await makePicture(prompt, {
      draftId,
      askedAt,
      takesUp: takesUp !== undefined,
      place: { draftId, slide: place, says: mainWords(asked, slides) },
    })
    let index = -1
    const answered = await deck.answerSlide(asked, (current, at) => {
      index = at
      const order = key === undefined ? null : orderedPictures.get(slideKeys, key)
      const isReplaced = key !== undefined && uploadedPhotos.get(slideKeys, key) !== null
      return !isReplaced && isStillWanted(order ?? asked, current)
        ? showPhoto({ ...current, image })
        : current
    })
    // Its slide has gone, or has another one. Nobody should pay for it again.
    if (!answered) throw new AppError(KEPT, { code: KEPT_ASIDE })
    return { index, image }
  } finally {
    if (order) orders.drop(order)
    if (key !== undefined) orderedPictures.set(slideKeys, key, null)
  }
}

/** A slide that got no picture shows why to whoever sees it. One that was made, and is kept, is no failure. */
export function tellWithoutPicture(
  error: unknown,
  { slideKeys, key, isSeen }: { slideKeys: SlideKeys; key: number | undefined; isSeen: boolean },
): void {
  const problem = failureFields(error)
  const isKept = error instanceof AppError && error.code === KEPT_ASIDE
  if (key !== undefined) pictureProblems.set(slideKeys, key, isKept ? null : problem)
  if (isKept || !isSeen) showFailure(problem.errorDetail, problem.recovery)
}

interface PictureWish {
  /** A copy of the slideshow, or of the slide, may ask for a picture in the same words: it gets one of its own. */
  draftId: string | null
  askedAt: number
  takesUp?: boolean
  /** By which the service knows that another device has just ordered the same, and what the picture is for. */
  place?: { draftId: string | null; slide: number; says: SlideWords }
}

async function makePicture(
  prompt: string,
  { draftId, askedAt, takesUp, place }: PictureWish,
): Promise<string> {
  // A phone that sleeps while it is made loses the connection, not the picture. How long that may take, the service knows.
  const road = { failure: FAILURE, fetchImpl: lastingFetch, mostTries: PATIENT_TRIES }
  const options = { ...road, takesUp, wish: { prompt, draftId, askedAt } }
  const { url } = await askOnce<{ url?: string }>('agent/slide-image', { prompt, ...place }, options)
  if (!url) throw new AppError(FAILURE)
  return url
}

/** Where the slide is by now; -1 when it is gone, or has another picture, which is the newer wish. */
function placeOf(order: Order, slides: readonly Slide[]): number {
  const slideKeys = createSlideKeys()
  const key = slideKeys.follow(order.slides as Slide[])[order.place]
  const place = slideKeys.follow(slides, { byOthers: true }).indexOf(key ?? 0)
  return slides[place]?.image === order.slides[order.place]?.image ? place : -1
}

/** Waits for the pictures that were ordered for a slideshow before the page was loaded anew. */
export function takeUpPictures(deck: OpenDeck, editor: EditorContext): void {
  const orders = ordersOf(activeWorkspaceId())
  const isLeft = ({ draftId, page }: Order) => draftId === editor.draftId && page !== THIS_PAGE
  for (const order of orders.read().filter(isLeft)) {
    const slides = deck.slides()
    const index = placeOf(order, slides)
    const { prompt, askedAt } = order
    orders.drop(order)
    const slide = slides[index]
    const key = slide && editor.slideKeys.follow(slides)[index]
    const work = slide
      ? orderPicture(deck, slide, { editor, prompt, takesUp: { askedAt } })
      : makePicture(prompt, { draftId: editor.draftId, askedAt, takesUp: true }).then(() =>
          showFailure(KEPT, null),
        )
    work.catch((error) => tellWithoutPicture(error, { slideKeys: editor.slideKeys, key, isSeen: false }))
  }
}

function ordersOf(workspaceId: string) {
  const storage = () => scopedStorage(sessionStorage, workspaceId)
  function read(): Order[] {
    try {
      return recordsOf(JSON.parse(storage().getItem(KEY) ?? '[]')) as Order[]
    } catch {
      return []
    }
  }
  function write(orders: Order[]): void {
    try {
      storage().setItem(KEY, JSON.stringify(orders))
    } catch {
      // After a reload, it waits among the brand's pictures.
    }
  }
  return {
    read,
    keep: (order: Order) => write([...read(), order]),
    drop: ({ id }: Order) => write(read().filter((other) => other.id !== id)),
  }
}
