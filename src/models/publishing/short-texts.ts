import { clipText } from '../core/clip-text.ts'
import { CHANNEL_CAPABILITIES } from './channel-capabilities.ts'

// A Short has no texts of its own: it gets those of its post.

interface PostTexts {
  tiktokTitle?: string | undefined
  title?: string | undefined
  captions?: Readonly<Partial<Record<string, string>>> | undefined
}

const maxTitle = CHANNEL_CAPABILITIES.youtube.title?.max ?? 100

/** YouTube refuses texts with angle brackets. */
export const withoutBrackets = (text: string): string => text.replaceAll('<', '‹').replaceAll('>', '›')

export const shortTitle = ({ tiktokTitle, title }: PostTexts, brand?: string): string =>
  clipText(withoutBrackets(`${tiktokTitle || title || brand || 'Meine Slideshow'} #Shorts`), maxTitle)

export const shortDescription = ({ captions }: PostTexts): string =>
  withoutBrackets(captions?.tiktok || captions?.instagram || '')
