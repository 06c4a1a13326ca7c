import { createHash } from 'node:crypto'
import { isRecord, type JsonRecord } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import { referenceFiles } from '../../../src/models/references/reference-files.ts'
import type { DocumentStore } from '../../core/document-store.ts'
import type { OnDeviceIntel } from './on-device-client.ts'
import { postClassifyText } from './post-labels.ts'

const labelsVersion = 1
const maxPostsAtOnce = 24

export type StoredPost = JsonRecord & { id: string }

interface LabelOptions {
  store: Pick<DocumentStore, 'get' | 'put'>
  intel: Pick<OnDeviceIntel, 'ocr' | 'classifyPosts'>
  /** The file behind a media address, if it exists. */
  mediaFile: (address: unknown) => string | null
  now: () => string
}

/** Changes with what the labels are read from: the caption and the first slide. */
function labelsSignature(post: JsonRecord): string {
  const caption = textForm(post.caption || post.title)
  const firstFile = JSON.stringify(referenceFiles(post)[0]?.url ?? '')
  return createHash('sha256').update(`${labelsVersion}${caption}${firstFile}`).digest('hex').slice(0, 24)
}

function hasLabels(post: JsonRecord): boolean {
  const { onDeviceLabels: labels } = post
  return isRecord(labels) && labels.signature === labelsSignature(post)
}

/** Labels captured posts that have none yet, or whose caption or first slide changed. */
export async function labelPosts(
  posts: readonly StoredPost[],
  { store, intel, mediaFile, now }: LabelOptions,
): Promise<{ labelled: number; skipped: number; model?: boolean }> {
  const open = posts.filter((post) => !hasLabels(post)).slice(0, maxPostsAtOnce)
  if (open.length === 0) return { labelled: 0, skipped: posts.length }

  const texts = await readFirstSlides(open, intel, mediaFile)
  const items = open.map((post) => ({ id: post.id, text: postClassifyText(post, texts.get(post.id)) }))
  const classified = await intel.classifyPosts(items)
  let labelled = 0
  for (const post of open) {
    const { labels = null, language = null } = classified?.find(({ id }) => id === post.id) ?? {}
    const slideText = texts.get(post.id) ?? null
    const current = store.get<StoredPost>('post', post.id) ?? post
    const signature = labelsSignature(post)
    if ((!labels && !slideText) || labelsSignature(current) !== signature) continue
    store.put('post', {
      ...current,
      onDeviceLabels: {
        version: labelsVersion,
        signature,
        hookType: labels?.hookType ?? null,
        formatType: labels?.format ?? null,
        slideText,
        language,
        engine: labels ? 'apple-foundation-models' : 'apple-vision',
        at: now(),
      },
    })
    labelled++
  }
  return { labelled, skipped: posts.length - open.length, model: classified !== null }
}

/** The text on the first slide of each post, by post id. */
async function readFirstSlides(
  posts: readonly StoredPost[],
  intel: LabelOptions['intel'],
  mediaFile: LabelOptions['mediaFile'],
): Promise<Map<string, string>> {
  const slides = posts.flatMap((post) => {
    const path = mediaFile(referenceFiles(post)[0]?.url)
    return path ? [{ id: post.id, path }] : []
  })
  const read = await intel.ocr(
    slides.map(({ path }) => path),
    { colors: false },
  )
  const texts = new Map<string, string>()
  for (const [index, { id }] of slides.entries()) {
    const slide = read?.slides[index]
    if (!slide?.ok || slide.complex || !slide.text) continue
    texts.set(id, slide.text.replace(/\n/g, ' ').slice(0, 400))
  }
  return texts
}
