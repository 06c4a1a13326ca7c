import type { StudioEditorProps } from '../../features/frame/screen-props.ts'
import type { AppController, OpenDraft } from '../controller/app-types.ts'
import { changeDraft } from './open-draft.ts'

export type DraftSetters = Pick<StudioEditorProps, Extract<keyof StudioEditorProps, `set${string}`>>

/** One setter for every field that the editor and the create brief change. Made once, so that screens draw less. */
export function createDraftSetters(app: AppController): DraftSetters {
  const setter =
    <Key extends keyof OpenDraft>(key: Key) =>
    (next: OpenDraft[Key] | ((current: OpenDraft[Key]) => OpenDraft[Key])) => {
      const { draft } = app.get()
      const value = typeof next === 'function' ? next(draft[key]) : next
      changeDraft(app, draft.editor, { [key]: value })
    }
  /** A change of the brief is work worth keeping, although there are no slides yet. */
  const briefSetter = <Key extends keyof OpenDraft>(key: Key) => {
    const set = setter(key)
    return (next: Parameters<typeof set>[0]) => {
      touchBrief(app)
      set(next)
    }
  }
  return {
    setTopic: briefSetter('topic'),
    setFormat: briefSetter('format'),
    setAi: briefSetter('ai'),
    setTemplate: briefSetter('template'),
    setBrand(next) {
      const { brandForm, draft } = app.get()
      const current = { ...brandForm, brand: draft.brand || brandForm?.brand }
      const { brand = '', ...form } = typeof next === 'function' ? next(current) : next
      touchBrief(app)
      // The name on these slides; the brand itself keeps its own until it is saved.
      changeDraft(app, draft.editor, { brand })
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
    setVideoMusicSelection: setter('videoMusicSelection'),
    setSource: setter('source'),
    setSourceImageRights: setter('sourceImageRights'),
  }
}

function touchBrief(app: AppController): void {
  const { draft, creation } = app.get()
  // A brief that still shows while its slideshow is being made already is no work of its own.
  if (creation.creating && creation.editor === draft.editor) return
  if (draft.slides.length === 0) changeDraft(app, draft.editor, { briefTouched: true })
}
