import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import type { DocumentStore } from '../../server/core/document-store.ts'
import type { BlueprintSlide } from '../../src/models/references/blueprint.ts'

export const TEMPLATE_ID = '7301234567890123456'

/** What stands on the slides of the captured post. */
export const TEMPLATE_TEXTS = [
  'Five corners of your flat that secretly make it look smaller than it is',
  'The dark hallway swallows every bit of light that comes through the front door',
  'A sofa pushed right against the wall leaves an awkward gap in the middle',
  'Curtains hung at window height cut the room in half every single time',
  'One ceiling lamp for everything throws hard shadows into all four corners',
  'I moved my own lamp for one evening and could not believe the difference',
  'Small fixes like these cost nothing and change how the whole place feels',
  'Follow for part two',
] as const

/** A post with saved originals, as the research worker leaves it. */
export async function saveTemplatePost(
  { store, data }: { store: Pick<DocumentStore, 'put'>; data: string },
  slideCount: number = TEMPLATE_TEXTS.length,
): Promise<void> {
  await mkdir(join(data, 'media'), { recursive: true })
  const files = Array.from({ length: slideCount }, (_, place) => ({
    index: place + 1,
    url: `/media/${TEMPLATE_ID}-${place + 1}.jpg`,
  }))
  for (const { index, url } of files) {
    const background = { r: 20 * index, g: 90, b: 200 - 10 * index }
    const picture = sharp({ create: { width: 1080, height: 1440, channels: 3, background } })
    await writeFile(join(data, url), await picture.jpeg().toBuffer())
  }
  store.put('post', {
    id: TEMPLATE_ID,
    workspaceId: 'main',
    type: 'photo',
    url: `https://www.tiktok.com/@maker/photo/${TEMPLATE_ID}`,
    handle: 'maker',
    caption: 'Small flat, big trick #home #interior',
    slides: files.map(({ index }) => `https://cdn.example/${index}~tplv.jpeg`),
    files,
    raw: { capturedSlides: slideCount },
  })
}

const imageStyle = {
  medium: 'photo',
  technique: 'natural light',
  texture: 'smooth',
  edges: 'soft',
  palette: ['warm ivory'],
  lighting: 'window light',
  contrast: 'medium',
  detailLevel: 'medium',
  composition: 'centred',
  avoid: [],
  confidence: 0.9,
  missingEvidence: [],
}

/** What a good model says about one original; positions begin at 1. */
export function analysedSlide(position: number): BlueprintSlide {
  return {
    role: position === 1 ? 'hook' : 'value',
    purpose: 'Shows one mistake',
    subject: 'a living room',
    imageBrief: 'A calm living room in warm light.',
    imageStyle,
    content: {
      sourceLanguage: 'English',
      visibleText: TEMPLATE_TEXTS[position - 1] ?? null,
      meaning: `Point ${position} about small rooms`,
      naturalTranslation: `Punkt ${position} über kleine Räume`,
      intent: 'teaching',
      uncertainty: '',
    },
    visual: { layout: 'editorial', textZone: 'top', imagePlacement: 'full' },
    decorations: [
      {
        kind: 'torn-paper',
        description: 'white torn paper note',
        x: 0.1,
        y: 0.6,
        w: 0.3,
        h: 0.2,
        rotation: 4,
        placement: 'front',
        color: null,
      },
    ],
  }
}

/** What it says about some of them. */
export function analysedPost(positions: readonly number[]): object {
  return {
    blueprint: {
      title: 'Small flat',
      theme: 'photo',
      background: '#20242b',
      ink: '#ffffff',
      accent: '#c9a46a',
      align: 'center',
      layout: 'editorial',
      styleSummary: 'Warm interior photos.',
      howWorks: 'One mistake per slide.',
      imageStyle,
      slides: positions.map(analysedSlide),
    },
  }
}
