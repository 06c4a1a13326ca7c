/*
 * Builds the commands that move slides, photos and research data between the page and files. Each
 * one loads the archive code on demand and hands it the work. Slide export and photo upload catch
 * their own errors and pass them to commands.fail, while the other three run inside commands.run.
 * A snapshot brand state changes the path: slides are exported from the open editor without
 * saving, and extra photos are not kept.
 */
import { downloadBlob } from '../../clients/download.ts'
import { isSnapshot } from '../../clients/state-reader.ts'
import { AppError } from '../../models/core/app-error.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { MAX_SLIDES } from '../../models/drafts/slide-mapping.ts'
import { loadedAhead } from '../navigation/lazy-screen.ts'
import { changeDraft, draftPayload } from '../open-draft/open-draft.ts'
import type { AppController, ExportCommands } from './app-types.ts'

const archives = loadedAhead(() => import('./export-archives.ts'))

export function createExportCommands(app: AppController): ExportCommands {
  const { commands } = app
  const workspaceId = app.workspace.id

  return {
    async exportSlides() {
      // Settling comes before the state is read, so the checks below see the draft as settling
      // leaves it.
      app.get().draft.editor.settle?.()
      const state = app.get()
      const { editor, exporting, slides } = state.draft
      // Returning before the try matters: the finally block would otherwise clear the flag of the
      // export still running.
      if (exporting) return
      const underWay = commands.textsUnderWay()
      if (underWay && !isSnapshot(state.brandState)) return commands.warn(underWay)
      changeDraft(app, editor, { exporting: true })
      app.update({ error: '' })
      try {
        if (slides.length < 1 || slides.length > MAX_SLIDES) {
          throw new AppError('Zum Exportieren brauchst du 1 bis 35 Slides.')
        }
        // Saving brings in what another window or device has changed.
        const saved = isSnapshot(app.get().brandState) ? draftFields(app) : await commands.saveDraft()
        const { slidesArchive, slugOf } = await archives()
        downloadBlob(await slidesArchive(saved), `vazuved-research-${slugOf(saved.title)}.zip`)
        commands.notify('{v0} PNGs (1080 × 1350) und Beschreibung exportiert.', { v0: saved.slides.length })
      } catch (error) {
        commands.fail(error)
      } finally {
        changeDraft(app, editor, { exporting: false })
      }
    },

    downloadOriginals: (post) => commands.run(async () => (await archives()).downloadOriginals(app, post)),

    async uploadImage({ target }, show) {
      // The files are copied into an array first, because clearing the input's value also empties
      // its live file list.
      const files = [...(target.files ?? [])]
      // So that the same file can be chosen again.
      target.value = ''
      if (files.length === 0) return
      // Read before the first await, so the photo goes to the slide open at choosing, even if the
      // person moves on meanwhile.
      const { draft } = app.get()
      try {
        const { keepPhotos, uploadPhoto } = await archives()
        const shown = await uploadPhoto(app, draft, files, show)
        // With three files where the first is unreadable, shown is the second, and the first and
        // third go on to keepPhotos.
        const others = files.filter((file) => file !== shown)
        if (shown && others.length > 0 && !isSnapshot(app.get().brandState)) await keepPhotos(app, others)
      } catch (error) {
        commands.fail(error)
      }
    },

    exportResearchData: () => commands.run(async () => (await archives()).exportResearchData(app)),

    importResearch: () =>
      commands.run(async () => {
        const { dialog } = app.get()
        if (dialog.kind !== 'import') return
        const { importResearchText } = await archives()
        const counts = await importResearchText(dialog.text, workspaceId)
        // Whoever has closed it, or goes on typing, keeps what is open by now.
        if (app.get().dialog === dialog) commands.closeDialog()
        await commands.refresh()
        commands.notify('{v0} Konten und {v1} Beiträge importiert.', {
          v0: counts.accounts,
          v1: counts.posts,
        })
      }),
  }
}

/** The draft as it is in the open editor. */
function draftFields(app: AppController): Draft {
  // The three underscored fields are left out of the exported draft, and the id is added from
  // draftId.
  const { base: _base, basedOn: _basedOn, unanswered: _unanswered, ...fields } = draftPayload(app.get())
  return { ...fields, id: app.get().draft.draftId } as unknown as Draft
}
