import { deepEqual } from '../../models/core/deep-values.ts'
import type { EditorSnapshot } from '../../models/editor/editor-history.ts'
import { normalizeCrop, shownCrop } from '../../models/slide/photo-crop.ts'
import type { Slide, SlideDesign } from '../../models/slide/slide-types.ts'
import { measureContext } from '../../render/page-fonts.ts'
import { withDesign } from './deck-operations.ts'
import type { EditorCommands } from './editor-state.ts'
import type { EditorHost, OpenDeck } from './open-deck.ts'

/** How the photo lay when its person began to crop it, and how much could be undone by then. */
export interface CropStart {
  slide: Slide
  photo: Pick<SlideDesign, 'imageFocal' | 'imagePlacement' | 'imageCrop'>
  undoable: number
}

export function isCroppable({ design, image }: Slide): boolean {
  return design !== null && image !== '' && design.imagePlacement !== 'none'
}

function photoOf({ design }: Slide): CropStart['photo'] {
  const { imageFocal, imagePlacement, imageCrop } = design ?? {}
  return { imageFocal, imagePlacement, imageCrop }
}

/** Whether two states of the deck differ in nothing but the place of this slide's photo. */
function isOnlyCropped(before: EditorSnapshot, after: EditorSnapshot, index: number): boolean {
  const rest = ({ slides, ...look }: EditorSnapshot) => ({
    ...look,
    slides: slides.map((slide, place) => {
      if (place !== index) return slide
      const { imageFocal, imagePlacement, imageCrop, ...others } = slide.design ?? {}
      return { ...slide, design: others }
    }),
  })
  return deepEqual(rest(before), rest(after))
}

export function createCropCommands(
  host: EditorHost,
  deck: OpenDeck,
): Pick<EditorCommands, 'startCrop' | 'finishCrop' | 'cancelCrop' | 'cropStart'> {
  const changePhoto = (patch: { [Key in keyof CropStart['photo']]: SlideDesign[Key] | null }) => {
    deck.seal()
    deck.changeSlide((slide) => withDesign(slide, patch, measureContext()))
  }

  const commands = {
    cropStart: (slide: Slide): CropStart => ({
      slide,
      photo: photoOf(slide),
      undoable: host.props().editor.history.undoable,
    }),
    startCrop() {
      const slide = deck.slide()
      if (!slide || !isCroppable(slide)) return
      const cropDraft = shownCrop(slide.design ?? {})
      const cropStart = commands.cropStart(slide)
      host.update({ selectedId: null, multi: [], editingId: null, cropDraft, cropStart })
    },
    finishCrop() {
      const imageCrop = normalizeCrop(host.state().cropDraft)
      host.update({ cropDraft: null })
      if (!imageCrop || deepEqual(imageCrop, shownCrop(deck.slide()?.design ?? {}))) return
      changePhoto({ imageCrop })
    },
    cancelCrop(start = host.state().cropStart) {
      host.update({ cropDraft: null })
      if (!start) return
      const { history } = host.props().editor
      while (history.undoable > start.undoable) {
        const [now, before] = [history.current, history.beside(-1)?.state]
        if (!now || !before || !isOnlyCropped(before, now, deck.index())) break
        host.history().retrace(-1, deck.restore)
      }
      // Something else was changed since, which stays.
      const { imageFocal = null, imagePlacement = null, imageCrop = null } = start.photo
      const slide = deck.slide()
      const isSamePhoto = slide?.image === start.slide.image
      if (isSamePhoto && !deepEqual(photoOf(slide), start.photo))
        changePhoto({ imageFocal, imagePlacement, imageCrop })
    },
  }
  return commands
}
