import { downloadBlob } from '../../clients/download.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { isSnapshot } from '../../clients/state-reader.ts'
import { lastingFetch, workspaceFetch } from '../../clients/workspace-scope.ts'
import { type ArchiveEntries, zipArchive } from '../../clients/zip-archive.ts'
import type { ReferencePost } from '../../features/frame/screen-props.ts'
import { AppError } from '../../models/core/app-error.ts'
import { type JsonRecord, listOf, recordOf } from '../../models/core/json.ts'
import { MAX_SLIDES } from '../../models/drafts/slide-mapping.ts'
import { plainText } from '../../models/slide/text-spans.ts'
import { answerSlide } from '../open-draft/late-answer.ts'
import { changeDraft, draftPayload } from '../open-draft/open-draft.ts'
import type { AppController, AppState, ExportCommands } from './app-types.ts'
import { draftBrand } from './brand-facts.ts'

const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp']
const MOST_IMAGE_BYTES = 12_000_000
/** Long enough for a phone; edits of others wait for it. */
const UPLOAD_TIMEOUT_MS = 120_000

interface StoredOriginals {
  files: { index: number; url: string }[]
  errors: { index: number; error: string }[]
}

export function createExportCommands(app: AppController): ExportCommands {
  const { commands } = app
  const workspaceId = app.workspace.id

  return {
    async exportSlides() {
      const state = app.get()
      const { editor, exporting, slides, caption, topic } = state.draft
      if (exporting) return
      changeDraft(app, editor, { exporting: true })
      app.update({ error: '' })
      try {
        if (slides.length < 1 || slides.length > MAX_SLIDES) {
          throw new AppError('Zum Exportieren brauchst du 1 bis 35 Slides.')
        }
        const saved = isSnapshot(app.get().brandState) ? draftFields(app) : await commands.saveDraft()
        const archive = await zipArchive({
          ...(await drawSlides(state)),
          'caption.txt': caption,
          'draft.json': JSON.stringify(saved, null, 2),
        })
        downloadBlob(archive, `vazuved-research-${slugOf(topic)}.zip`)
        commands.notify('{v0} PNGs (1080 × 1350) und Beschreibung exportiert.', { v0: slides.length })
      } catch (error) {
        commands.fail(error)
      } finally {
        changeDraft(app, editor, { exporting: false })
      }
    },

    downloadOriginals: (post) =>
      commands.run(async () => {
        const path = `posts/${encodeURIComponent(post.id)}/download`
        const { files, errors } = await apiRequest<StoredOriginals>(path, {}, { workspaceId })
        if (files.length === 0) throw new AppError('Keine Bilder zum Sichern gefunden.')
        const archive = await zipArchive({
          ...(await fetchOriginals(files)),
          'source.json': sourceNote(post, errors),
        })
        downloadBlob(archive, `tiktok-${post.id}.zip`)
        await commands.refresh()
        if (errors.length > 0) {
          throw new AppError(
            `${files.length} Bilder gesichert, ${errors.length} nicht verfügbar. Erfasse die URLs neu.`,
          )
        }
        commands.notify('{n} Bilder lokal gesichert.', { n: files.length })
      }),

    async uploadImage({ target }, show) {
      const file = target.files?.[0]
      // So that the same file can be chosen again.
      target.value = ''
      if (!file) return
      const { editor, slideIndex, slides } = app.get().draft
      const asked = slides[slideIndex]
      if (!asked) return
      const upload = {}
      const key = editor.slideKeys.follow(slides)[slideIndex]!
      editor.uploads.set(key, upload)
      const isLatest = () => editor.uploads.get(key) === upload
      changeDraft(app, editor, ({ uploading }) => ({ uploading: uploading + 1 }))
      app.update({ error: '' })
      try {
        if (!IMAGE_TYPES.includes(file.type) || file.size > MOST_IMAGE_BYTES) {
          throw new AppError('Wähle ein PNG, JPEG oder WebP bis 12 MB.')
        }
        if (!(await canBeShown(file))) throw new AppError('Dein Bild konnte nicht gelesen werden.')
        const data = await readAsDataUrl(file)
        const place = (image: string) =>
          answerSlide(app, editor, asked, (slide) =>
            // An image that was set meanwhile is the newer wish.
            slide.image === asked.image ? show({ ...slide, image }) : slide,
          )
        if (isSnapshot(app.get().brandState)) {
          if (isLatest()) await place(data)
          commands.notify('Bild eingesetzt. Lade deine Slides herunter, um sie zu sichern.')
          return
        }
        const asset = await apiRequest<JsonRecord & { id: string; url: string }>(
          'vault',
          { data, name: file.name },
          { workspaceId, fetchImpl: lastingFetch, timeoutMs: UPLOAD_TIMEOUT_MS },
        )
        placeAsset(app, asset)
        if (!isLatest()) return
        await place(asset.url)
        commands.notify('Bild in deiner Bildsammlung gespeichert.')
      } catch (error) {
        if (isLatest()) commands.fail(error)
      } finally {
        changeDraft(app, editor, ({ uploading }) => ({ uploading: uploading - 1 }))
      }
    },

    exportResearchData: () =>
      commands.run(async () => {
        const data = await apiRequest('export', undefined, { workspaceId })
        downloadBlob(JSON.stringify(data, null, 2), 'dividaro-data.json', 'application/json')
        commands.notify(
          'Daten exportiert. Ein Import bringt Konten und Beiträge zurück, aber keine Slideshows und Bilder.',
        )
      }),

    importResearch: () =>
      commands.run(async () => {
        const { dialog } = app.get()
        if (dialog.kind !== 'import') return
        const counts = await importInParts(parseResearch(dialog.text), workspaceId)
        commands.closeDialog()
        await commands.refresh()
        commands.notify('{v0} Konten und {v1} Beiträge importiert.', {
          v0: counts.accounts,
          v1: counts.posts,
        })
      }),
  }
}

function parseResearch(text: string): JsonRecord {
  try {
    return recordOf(JSON.parse(text))
  } catch (cause) {
    throw new AppError('Das ist kein vollständiges JSON. Füge den ganzen Inhalt der Datei ein.', { cause })
  }
}

/** The service takes a part of a large library at a time, and would leave the rest out. */
async function importInParts(data: JsonRecord, workspaceId: string) {
  const accounts = listOf(data.accounts)
  const posts = listOf(data.posts)
  const counts = { accounts: 0, posts: 0 }
  do {
    const part = { accounts: accounts.splice(0, 500), posts: posts.splice(0, 1000) }
    const taken = await apiRequest<typeof counts>('import', part, { workspaceId })
    counts.accounts += taken.accounts
    counts.posts += taken.posts
  } while (accounts.length + posts.length > 0)
  return counts
}

/** The draft as it is in the open editor. */
function draftFields(app: AppController): JsonRecord {
  const { base: _base, basedOn: _basedOn, unanswered: _unanswered, ...fields } = draftPayload(app.get())
  return { ...fields, id: app.get().draft.draftId }
}

/** A damaged picture can begin like a good one. */
async function canBeShown(file: File): Promise<boolean> {
  try {
    const picture = await createImageBitmap(file)
    picture.close()
    return true
  } catch {
    return false
  }
}

async function drawSlides(state: AppState): Promise<ArchiveEntries> {
  const [{ drawSlide }, { releaseCanvas }] = await Promise.all([
    import('../../render/slide-renderer.ts'),
    import('../../render/canvas.ts'),
  ])
  const { slides, theme, studioImage } = state.draft
  const { brand, language } = draftBrand(state)
  const entries: ArchiveEntries = {}
  for (const [index, slide] of slides.entries()) {
    const canvas = document.createElement('canvas')
    try {
      const image = slide.image || studioImage
      await drawSlide(canvas, slide, index, slides.length, theme, brand, image, language).catch((error) => {
        if (!(error instanceof AppError) || error.code !== 'slide-image') throw error
        throw new AppError(`Das Bild von Slide ${index + 1} fehlt. Wähle ein anderes oder entferne es.`, {
          cause: error,
        })
      })
      entries[`slide-${twoDigits(index + 1)}.png`] = await pngOf(canvas, index + 1)
    } finally {
      releaseCanvas(canvas)
    }
  }
  return entries
}

async function pngOf(canvas: HTMLCanvasElement, number: number): Promise<Uint8Array> {
  const png = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
  if (!png?.size || png.type !== 'image/png') {
    throw new AppError(`Slide ${number} konnte nicht als PNG exportiert werden.`)
  }
  return new Uint8Array(await png.arrayBuffer())
}

async function fetchOriginals(files: StoredOriginals['files']): Promise<ArchiveEntries> {
  const entries: ArchiveEntries = {}
  for (const { index, url } of files) {
    const response = await workspaceFetch(url)
    if (!response.ok) throw new AppError(`Bild ${index} konnte nicht geladen werden.`)
    const type = (response.headers.get('Content-Type') ?? '').toLowerCase()
    if (!type.startsWith('image/')) throw new AppError(`Bild ${index} hat keinen gültigen Bildtyp.`)
    const image = new Uint8Array(await response.arrayBuffer())
    if (image.length === 0) throw new AppError(`Bild ${index} ist leer.`)
    entries[`slide-${twoDigits(index)}.${/^image\/([\w.+-]+)/.exec(type)?.[1] ?? 'img'}`] = image
  }
  return entries
}

function sourceNote({ url, observedAt }: ReferencePost, errors: StoredOriginals['errors']): string {
  return JSON.stringify({ url, observedAt, errors }, null, 2)
}

function placeAsset(app: AppController, asset: JsonRecord & { id: string }): void {
  app.update(({ brandState }) =>
    brandState?.vault
      ? {
          brandState: {
            ...brandState,
            vault: [asset, ...brandState.vault.filter(({ id }) => id !== asset.id)],
          },
        }
      : {},
  )
}

function readAsDataUrl(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(new AppError('Dein Bild konnte nicht gelesen werden.'))
    reader.readAsDataURL(file)
  })
}

const SPELLED_OUT: Readonly<Record<string, string>> = { ä: 'ae', ö: 'oe', ü: 'ue', ß: 'ss' }

function slugOf(topic: string): string {
  return plainText(topic)
    .normalize('NFC')
    .toLowerCase()
    .replace(/[äöüß]/g, (letter) => SPELLED_OUT[letter]!)
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, 50)
}

function twoDigits(number: number): string {
  return String(number).padStart(2, '0')
}
