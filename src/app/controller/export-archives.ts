import { askOnce } from '../../clients/ask-once.ts'
import { downloadBlob } from '../../clients/download.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { beginPageWork } from '../../clients/page-work.ts'
import { MOST_PICTURE_BYTES, type PictureAsset, UPLOAD_TIMEOUT_MS } from '../../clients/picture-upload.ts'
import { readAsDataUrl } from '../../clients/read-as-data-url.ts'
import { isSnapshot } from '../../clients/state-reader.ts'
import { lastingFetch, workspaceFetch } from '../../clients/workspace-scope.ts'
import { type ArchiveEntries, zipArchive } from '../../clients/zip-archive.ts'
import type { ReferencePost } from '../../features/frame/screen-props.ts'
import { copyPath } from '../../features/publishing/unsaved-texts.ts'
import { AppError, messageOf } from '../../models/core/app-error.ts'
import { type JsonRecord, listOf, recordOf } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { hasPendingImages } from '../../models/drafts/pending-images.ts'
import { composeCaption } from '../../models/publishing/publication-copy.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { plainText } from '../../models/slide/text-spans.ts'
import { uploadedPhotos } from '../../screens/studio/slide-pictures.ts'
import { answerSlide } from '../open-draft/late-answer.ts'
import { changeDraft } from '../open-draft/open-draft.ts'
import type { AppController, OpenDraft } from './app-types.ts'

// What is taken out of the program and brought back into it. Few people do so at once, so it is loaded after the page.

interface StoredOriginals {
  files: { index: number; url: string }[]
  errors: { index: number; error: string }[]
}

/** A draft as it was saved, with its slides as pictures and the text beside them. */
export async function slidesArchive(saved: Draft): Promise<Blob> {
  return zipArchive({
    ...(await drawSlides(saved)),
    'caption.txt': saved.caption || (await postText(saved)),
    'draft.json': JSON.stringify(saved, null, 2),
  })
}

/**
 * Whoever posts the files by hand has written its description where posts are published. While one is planned, the
 * draft still holds the earlier texts.
 */
async function postText(saved: Draft): Promise<string> {
  const { workspaceId } = saved
  const { publishCopy } = await apiRequest(copyPath(saved.id), undefined, { workspaceId }).catch(() => saved)
  const { tiktok, instagram, hashtags, ...copy } = recordOf(publishCopy)
  // Whoever posts to Instagram alone has written only that one.
  const edited = recordOf(copy.edited)
  return composeCaption(edited.instagram && !edited.tiktok ? instagram : tiktok, hashtags)
}

async function originalsArchive(post: ReferencePost, { files, errors }: StoredOriginals): Promise<Blob> {
  return zipArchive({ ...(await fetchOriginals(files)), 'source.json': sourceNote(post, errors) })
}

export const importResearchText = (text: string, workspaceId: string) =>
  importInParts(parseResearch(text), workspaceId)

const twoDigits = (number: number): string => String(number).padStart(2, '0')

async function drawSlides(draft: Draft): Promise<ArchiveEntries> {
  const [{ drawSlide }, { releaseCanvas }, { withSlideNamed }, { requireStickers }] = await Promise.all([
    import('../../render/slide-renderer.ts'),
    import('../../render/canvas.ts'),
    import('../../render/missing-picture.ts'),
    import('../../render/extra-layers.ts'),
  ])
  const { slides, theme, brand, language } = draft
  if (hasPendingImages(slides)) throw new AppError('Bilder werden noch erstellt …')
  await requireStickers(slides)
  const entries: ArchiveEntries = {}
  for (const [index, slide] of slides.entries()) {
    const canvas = document.createElement('canvas')
    try {
      const image = slide.image || draft.image
      const drawing = drawSlide(canvas, slide, index, slides.length, theme, brand, image, language)
      await withSlideNamed(index, drawing)
      entries[`slide-${twoDigits(index + 1)}.png`] = await pngOf(canvas, index + 1)
    } finally {
      releaseCanvas(canvas)
    }
  }
  return entries
}

async function pngOf(canvas: HTMLCanvasElement, number: number): Promise<Uint8Array> {
  const { encodePicture } = await import('../../render/encode-picture.ts')
  const png = await encodePicture(canvas)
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

/** What isn't a plain letter with an accent. */
const SPELLED_OUT: Readonly<Record<string, string>> = {
  ...{ ä: 'ae', ö: 'oe', ü: 'ue', ß: 'ss' },
  ...{ œ: 'oe', æ: 'ae', ø: 'o', ł: 'l', ı: 'i' },
}

/** For a file's name. */
export function slugOf(topic: string): string {
  return plainText(topic)
    .normalize('NFC')
    .toLowerCase()
    .replace(/[äöüßœæøłı]/g, (letter) => SPELLED_OUT[letter]!)
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, 50)
}

function parseResearch(text: string): JsonRecord {
  try {
    return recordOf(JSON.parse(text))
  } catch (cause) {
    throw new AppError('Das ist kein vollständiges JSON. Füge den ganzen Inhalt der Datei ein.', { cause })
  }
}

/** A request holds 18 MB, and a character up to three bytes. */
const MOST_CHARACTERS = 5_000_000

/** Takes the first entries out, as many as fit into one request, and at least one. */
function nextPart(entries: unknown[], most: number): unknown[] {
  let [count, characters] = [0, 0]
  while (count < Math.min(entries.length, most)) {
    characters += JSON.stringify(entries[count]).length
    if (count > 0 && characters > MOST_CHARACTERS) break
    count++
  }
  return entries.splice(0, count)
}

/** The service takes a part of a large library at a time, and would leave the rest out. */
async function importInParts(data: JsonRecord, workspaceId: string) {
  const accounts = listOf(data.accounts)
  const posts = listOf(data.posts)
  const counts = { accounts: 0, posts: 0 }
  do {
    const part = { accounts: nextPart(accounts, 500), posts: nextPart(posts, 1000) }
    const taken = await apiRequest<typeof counts>('import', part, { workspaceId }).catch((cause) => {
      const named = withEntryNamed(cause, part, counts)
      if (counts.accounts + counts.posts === 0) throw named
      throw new AppError(
        `${counts.accounts} Konten und ${counts.posts} Beiträge sind importiert, der Rest nicht: ${messageOf(named)}`,
        { cause },
      )
    })
    counts.accounts += taken.accounts
    counts.posts += taken.posts
  } while (accounts.length + posts.length > 0)
  return counts
}

type Counts = Record<'accounts' | 'posts', number>

/** Says which entry the service has refused, as its person finds it in their file. */
function withEntryNamed(cause: unknown, part: Record<keyof Counts, unknown[]>, before: Counts): unknown {
  const { list, index } = recordOf(cause instanceof AppError && cause.details.refused)
  if ((list !== 'accounts' && list !== 'posts') || typeof index !== 'number') return cause
  const { handle, url } = recordOf(part[list][index])
  const place = before[list] + index + 1
  const message =
    list === 'accounts'
      ? `Konto ${place} („${textForm(handle).slice(0, 80)}“): ${messageOf(cause)}`
      : `Beitrag ${place} („${textForm(url).slice(0, 80)}“): ${messageOf(cause)}`
  return new AppError(message, { cause })
}

const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp']

/** The photo as text to be stored; throws where it is none that can be shown. */
async function readPhotoFile(file: File): Promise<string> {
  if (!IMAGE_TYPES.includes(file.type) || file.size > MOST_PICTURE_BYTES) {
    throw new AppError('Wähle ein PNG, JPEG oder WebP bis 12 MB.')
  }
  if (!(await canBeShown(file))) throw new AppError('Dein Bild konnte nicht gelesen werden.')
  return readAsDataUrl(file)
}

/** The first that can be used. */
async function readFirstPhoto(files: readonly File[]): Promise<{ file: File; data: string }> {
  let problem: unknown
  for (const file of files) {
    try {
      return { file, data: await readPhotoFile(file) }
    } catch (error) {
      problem ??= error
    }
  }
  throw problem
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

export async function downloadOriginals(app: AppController, post: ReferencePost): Promise<void> {
  const { commands, workspace } = app
  const path = `posts/${encodeURIComponent(post.id)}/download`
  const { files, errors } = await apiRequest<StoredOriginals>(path, {}, { workspaceId: workspace.id })
  if (files.length === 0) throw new AppError('Keine Bilder zum Sichern gefunden.')
  downloadBlob(await originalsArchive(post, { files, errors }), `tiktok-${post.id}.zip`)
  await commands.refresh()
  if (errors.length > 0) {
    throw new AppError(
      `${files.length} Bilder gesichert, ${errors.length} nicht verfügbar. Erfasse die URLs neu.`,
    )
  }
  commands.notify('{n} Bilder lokal gesichert.', { n: files.length })
}

export async function exportResearchData({ commands, workspace }: AppController): Promise<void> {
  const data = await apiRequest('export', undefined, { workspaceId: workspace.id })
  downloadBlob(JSON.stringify(data, null, 2), 'dividaro-data.json', 'application/json')
  commands.notify(
    'Daten exportiert. Ein Import bringt Konten und Beiträge zurück, aber keine Slideshows und Bilder.',
  )
}

/**
 * Puts the first photo that can be used into the brand's collection, and on the slide that was open when it was chosen.
 * Answers which one that is.
 */
export async function uploadPhoto(
  app: AppController,
  { editor, slideIndex, slides }: OpenDraft,
  files: readonly File[],
  show: (slide: Slide) => Slide,
): Promise<File | undefined> {
  const asked = slides[slideIndex]
  if (!asked) return undefined
  let shown: File | undefined
  const upload = {}
  const end = beginPageWork()
  const { slideKeys } = editor
  const key = slideKeys.follow(slides)[slideIndex]!
  uploadedPhotos.set(slideKeys, key, upload)
  const isLatest = () => uploadedPhotos.get(slideKeys, key) === upload
  changeDraft(app, editor, ({ uploading }) => ({ uploading: uploading + 1 }))
  app.update({ error: '' })
  try {
    const { file, data } = await readFirstPhoto(files)
    shown = file
    const place = (image: string) =>
      answerSlide(app, editor, asked, (slide) =>
        // An image that was chosen meanwhile is the newer wish; one that a creation has just made is none.
        slide.image === asked.image || editor.received.has(slide) ? show({ ...slide, image }) : slide,
      )
    if (isSnapshot(app.get().brandState)) {
      if (isLatest()) await place(data)
      app.commands.notify('Bild eingesetzt. Lade deine Slides herunter, um sie zu sichern.')
      return shown
    }
    const send = (mostTries?: number) =>
      askOnce<PictureAsset>(
        'vault',
        { data, name: file.name },
        {
          ...{ workspaceId: app.workspace.id, fetchImpl: lastingFetch },
          ...{ timeoutMs: UPLOAD_TIMEOUT_MS, mostTries },
        },
      )
    const asset = await send().catch((error) => {
      if (!(error instanceof AppError) || error.status !== undefined) throw error
      // It arrives as soon as the service is back.
      app.commands.fail(error)
      return send(Number.POSITIVE_INFINITY)
    })
    placeAsset(app, asset)
    if (isLatest()) await place(asset.url)
    app.commands.notify('Bild in deiner Bildsammlung gespeichert.')
  } catch (error) {
    if (isLatest()) app.commands.fail(error)
  } finally {
    if (isLatest()) uploadedPhotos.set(slideKeys, key, null)
    changeDraft(app, editor, ({ uploading }) => ({ uploading: uploading - 1 }))
    end()
  }
  return shown
}

/** What was pasted or dropped beside a slide's picture lies among the brand's own, to be chosen for other slides. */
export async function keepPhotos(app: AppController, files: readonly File[]): Promise<void> {
  const road = { workspaceId: app.workspace.id, fetchImpl: lastingFetch, timeoutMs: UPLOAD_TIMEOUT_MS }
  const end = beginPageWork()
  let problem: unknown
  for (const file of files) {
    try {
      const data = await readPhotoFile(file)
      placeAsset(app, await askOnce<PictureAsset>('vault', { data, name: file.name }, road))
    } catch (error) {
      problem = error
    }
  }
  end()
  if (problem) app.commands.fail(problem)
  else app.commands.notify('Eine Slide zeigt ein Bild. Die übrigen findest du im Tab „Bild“.')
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
