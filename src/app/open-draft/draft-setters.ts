import type { StudioEditorProps } from '../../features/frame/screen-props.ts'
import type { EditorContext } from '../../models/editor/slide-operations.ts'
import { ownBrandName } from '../../models/workspace/workspaces.ts'
import type { AppController, OpenDraft } from '../controller/app-types.ts'
import { changeDraft, savedTitle } from './open-draft.ts'

export type DraftSetters = Pick<StudioEditorProps, Extract<keyof StudioEditorProps, `set${string}`>>

/**
 * One setter for every field that the editor and the create brief change. They write for the editor that they
 * were made for, and do nothing once another slideshow is open.
 */
export function createDraftSetters(app: AppController, editor: EditorContext): DraftSetters {
  const setter =
    <Key extends keyof OpenDraft>(key: Key) =>
    (next: OpenDraft[Key] | ((current: OpenDraft[Key]) => OpenDraft[Key])) =>
      changeDraft(app, editor, (draft) => ({ [key]: typeof next === 'function' ? next(draft[key]) : next }))
  /** A change of the brief is work worth keeping, although there are no slides yet. */
  const briefSetter = <Key extends keyof OpenDraft>(key: Key) => {
    const set = setter(key)
    return (next: Parameters<typeof set>[0]) => {
      touchBrief(app, editor)
      set(next)
    }
  }
  const setTopic = briefSetter('topic')
  return {
    setTopic(next) {
      // What is typed is its person's idea, also where it reads like the name that stood in for one.
      changeDraft(app, editor, (draft) => ({
        standInTopic: '',
        // It names these slides once they are written anew for it. Until then, their post would speak of it.
        ...(draft.slides.length > 0 && { draftTitle: savedTitle(draft) }),
      }))
      setTopic(next)
    },
    setFormat: briefSetter('format'),
    setAi: briefSetter('ai'),
    setTemplate: briefSetter('template'),
    setBrand(next) {
      const { brandForm, draft } = app.get()
      if (draft.editor !== editor) return
      const current = { ...brandForm, brand: draft.brand || brandForm?.brand }
      // Whoever names none leaves it to the brand, once that has a name.
      const unnamed = ownBrandName(brandForm?.brand) ? '' : draft.brand
      const { brand = unnamed, ...form } = typeof next === 'function' ? next(current) : next
      touchBrief(app, editor)
      // The name on these slides; the brand itself keeps its own until it is saved.
      changeDraft(app, editor, { brand })
      app.update({ brandForm: { ...form, brand: brandForm?.brand } })
    },
    setCreatorOptions: setter('creatorOptions'),
    setIdeaSlideCount: setter('ideaSlideCount'),
    setHookStyle: setter('hookStyle'),
    setRunLanguage: setter('runLanguage'),
    setGenerateImages: setter('generateImages'),
    setStep: setter('step'),
    setSlides: setter('slides'),
    setSlideIndex: setter('slideIndex'),
    setTheme: setter('theme'),
    setStudioImage: setter('studioImage'),
    setCaption: setter('caption'),
    setTexts: (texts) => changeDraft(app, editor, texts),
    setVideoMusicSelection: setter('videoMusicSelection'),
    setSource: setter('source'),
    setSourceImageRights: setter('sourceImageRights'),
  }
}

function touchBrief(app: AppController, editor: EditorContext): void {
  const { creation } = app.get()
  // A brief that still shows while its slideshow is being made already is no work of its own.
  if (creation.creating && creation.editor === editor) return
  changeDraft(app, editor, ({ slides }) => (slides.length === 0 ? { briefTouched: true } : {}))
}
