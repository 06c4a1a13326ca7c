import { wishFor } from '../../clients/page-wishes.ts'
import { UNREACHABLE } from '../../clients/workspace-scope.ts'
import { AppError } from '../../models/core/app-error.ts'
import { IDEA_MIN_LENGTH } from '../../models/creator/create-form.ts'
import { normalizeTemplateReference } from '../../models/drafts/template-reference.ts'
import type { EditorContext } from '../../models/editor/slide-operations.ts'
import { loadedAhead } from '../navigation/lazy-screen.ts'
import { bringHome } from '../open-draft/late-answer.ts'
import { changeDraft } from '../open-draft/open-draft.ts'
import { aiIsReady } from './ai-readiness.ts'
import type { AppController, TextCommands } from './app-types.ts'

const textWriters = loadedAhead(() => import('./text-writer.ts'))

export function createTextCommands(app: AppController): TextCommands {
  const { commands } = app

  /** Leaving the brief ends its texts, but no slideshow that the service saves. */
  const applying = new WeakMap<EditorContext, AbortController>()

  /** Runs the one text generation that an editor may have. */
  async function inEditor(work: (signal: AbortSignal) => Promise<boolean>): Promise<boolean> {
    const { editor, slides } = app.get().draft
    if (editor.rewrite) return false
    const handle = new AbortController()
    editor.rewrite = handle
    app.update({ error: '' })
    changeDraft(app, editor, { studioBusy: true })
    try {
      const done = await work(handle.signal)
      if (done && slides.length === 0) await bringHome(app)
      return done
    } catch (error) {
      if (!handle.signal.aborted && app.get().draft.editor === editor) commands.fail(error)
      return false
    } finally {
      editor.rewrite = null
      changeDraft(app, editor, { studioBusy: false })
    }
  }

  /** For the slideshow that is open now, also when the writer's file must load first. */
  async function writer() {
    const state = app.get()
    state.draft.editor.slideKeys.follow(state.draft.slides)
    const { textWriter } = await textWriters().catch(() => Promise.reject(new AppError(UNREACHABLE)))
    return textWriter(app, state)
  }

  return {
    async generate({ ai = app.get().draft.ai, variants = 1, slideCount } = {}) {
      const { editor, slides, source } = app.get().draft
      if (editor.rewrite || (ai && !aiIsReady())) return false
      const isSeries = ai && variants > 1 && slides.length === 0 && !source
      return inEditor(async (signal) => {
        const { writeTexts, writeVariants } = await writer()
        return isSeries ? writeVariants(variants, signal) : writeTexts(ai, slideCount, signal)
      })
    },

    async applyTemplate() {
      const { editor, template, topic } = app.get().draft
      if (editor.rewrite || !template || topic.trim().length < IDEA_MIN_LENGTH || !aiIsReady()) return false
      const handle = new AbortController()
      applying.set(editor, handle)
      return inEditor(async () => (await writer()).applyTemplate(handle.signal))
    },

    stopWriting() {
      const { editor } = app.get().draft
      editor.rewrite?.abort()
      applying.get(editor)?.abort()
    },

    async useTemplate(reference, mode = 'create') {
      const template = normalizeTemplateReference(reference)
      if (!template) return
      if (mode === 'automation') {
        wishFor('plan', { show: 'automations', template })
        return commands.changePage('plan')
      }
      await commands.createPost()
      changeDraft(app, app.get().draft.editor, { template, briefTouched: true })
    },
  }
}
