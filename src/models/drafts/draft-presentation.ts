import { getFormattingLocale, t } from '../../locales/translate.ts'
import { calendarDays } from '../core/calendar-days.ts'
import { type JsonRecord, recordsOf } from '../core/json.ts'
import { oneLine, textForm } from '../core/text.ts'
import { HOOK_STYLES } from '../creator/series.ts'
import { mainWords } from '../slide/slide-words.ts'
import { plainText } from '../slide/text-spans.ts'
import { PLANNED_FOR } from './kept-idea.ts'

/** What a draft lacks, as far as its structure tells. A picture that is there is no approval of what it shows. */
export interface DraftContentState {
  kind: 'unfinished' | 'text' | 'draft'
  label: string
  detail: string
  action: string
}

/** What a version is called whose template has no idea to name it by, in the language that its person reads. */
export const OWN_VERSION = { de: 'Eigene Version', en: 'My version' }

/** Behind the title of what a stopped creation has made. */
export const UNFINISHED = { de: 'Zwischenstand', en: 'Progress so far' }
export const withoutUnfinished = (title: string): string =>
  title.replace(new RegExp(` · (?:${Object.values(UNFINISHED).join('|')})$`), '')

/** What tells a slideshow from others of its kind in a list, and is no part of what it is about. */
const marks = [...Object.values(UNFINISHED), ...HOOK_STYLES.flatMap(({ label, labelEn }) => [label, labelEn])]
const markAtEnd = new RegExp(`(?: · (?:${marks.join('|')}))+$`)

/** No names: what a version is called for want of one, and what earlier ways to create a draft left behind. */
const placeholderTitles = new Set([
  ...Object.values(OWN_VERSION).map((title) => title.toLowerCase()),
  ...['eigener entwurf', 'neuer entwurf', 'unbenannt'],
])

/** What the first slide says first. */
export const coverTitle = (slides: readonly object[]): string =>
  slides[0] ? mainWords(slides[0], slides).title : ''

/** What it is about, as it was written: its title, or that of its first slide. Takes a whole draft or its card. */
export function draftTopic({ title, firstTitle, slides }: JsonRecord): string {
  const own = textForm(title).replace(markAtEnd, '')
  const name = withoutMarks(own).toLowerCase()
  return textForm(name && !placeholderTitles.has(name) ? own : (firstTitle ?? coverTitle(recordsOf(slides))))
}

/** What its person asked for. Earlier versions saved a name as the idea, even one that stood for want of any. */
export const draftIdea = (draft: { idea?: unknown } | null | undefined): string =>
  draftTopic({ title: draft?.idea })

export function draftDisplayTitle(draft: JsonRecord): string {
  const title = withoutMarks(draft.title)
  if (markAtEnd.test(title)) return title
  return withoutMarks(draftTopic(draft)) || title.replace(/^Unbenannt$/, '') || t('Unbenannter Entwurf')
}

export function displayDate(value: unknown): string {
  const date = readDate(value)
  if (!date) return t('Datum nicht erfasst')
  return date.toLocaleString(getFormattingLocale(), {
    dateStyle: 'short',
    timeStyle: 'short',
    hourCycle: 'h23',
  })
}

export function displayRelativeDate(value: unknown, now: Date = new Date()): string {
  const date = readDate(value)
  if (!date) return t('Datum nicht erfasst')
  const days = calendarDays(date.getTime(), now.getTime())
  if (days === 0) return t('Heute')
  if (days === 1) return t('Gestern')
  return writtenDay(date)
}

/** Written by hand: a browser's first own format takes longer than drawing the whole page that it stands on. */
function writtenDay(date: Date): string {
  const day = String(date.getDate()).padStart(2, '0')
  const month = String(date.getMonth() + 1).padStart(2, '0')
  const year = date.getFullYear()
  return getFormattingLocale() === 'de-DE' ? `${day}.${month}.${year}` : `${month}/${day}/${year}`
}

/** Searches lower-case what was typed and look for it in here. */
export function draftSearchText(draft: JsonRecord): string {
  const slideTexts = recordsOf(draft.slides).map((slide) =>
    [
      slide.title,
      slide.body,
      ...recordsOf(slide.layers).map((layer) => (layer.type === 'text' ? layer.text : '')),
    ]
      .map(plainText)
      .join(' '),
  )
  const texts = [draftDisplayTitle(draft), plainText(draft.title), draft.brand, draft.caption, ...slideTexts]
  return texts
    .map((text) => text ?? '')
    .join(' ')
    .toLocaleLowerCase('de')
}

export function draftContentState(draft: JsonRecord): DraftContentState {
  const slides = recordsOf(draft.slides)
  if (slides.length === 0) return unfinished('Noch keine Slides')

  const empty = slides.filter((slide) => !draft.image && isEmptySlide(slide)).length
  if (empty > 0) return unfinished(empty === 1 ? '1 leere Slide' : `${empty} leere Slides`)

  const isMissing = ({ image, imagePrompt }: JsonRecord) =>
    !image && !isBlank(imagePrompt) && !PLANNED_FOR.test(textForm(imagePrompt))
  const missing = draft.image ? 0 : slides.filter(isMissing).length
  if (missing > 0) {
    return {
      kind: 'unfinished',
      label: 'Bilder fehlen',
      detail: missing === 1 ? '1 geplantes Bild fehlt' : `${missing} geplante Bilder fehlen`,
      action: 'Weiter bearbeiten',
    }
  }
  if (!draft.image && slides.every((slide) => !slide.image)) {
    return {
      kind: 'text',
      label: 'Textentwurf',
      detail: 'Texte ohne Hintergrundbilder',
      action: 'Weiter bearbeiten',
    }
  }
  return {
    kind: 'draft',
    label: 'Entwurf',
    detail: 'Vor Veröffentlichung ansehen',
    action: 'Ansehen & bearbeiten',
  }
}

function unfinished(detail: string): DraftContentState {
  return { kind: 'unfinished', label: 'Unvollständig', detail, action: 'Vervollständigen' }
}

function isEmptySlide(slide: JsonRecord): boolean {
  return (
    isBlank(slide.title) &&
    isBlank(slide.body) &&
    !slide.image &&
    !recordsOf(slide.layers).some(showsSomething)
  )
}

function showsSomething(layer: JsonRecord): boolean {
  return layer.visible !== false && (!isBlank(layer.text) || Boolean(layer.src) || layer.type === 'icon')
}

function withoutMarks(text: unknown): string {
  return oneLine(plainText(text).replace(/[*_`#]/g, ''))
}

function isBlank(value: unknown): boolean {
  return plainText(value).trim() === ''
}

function readDate(value: unknown): Date | null {
  if (value === undefined || value === null) return null
  const date = new Date(value as string | number | Date)
  return Number.isNaN(date.getTime()) ? null : date
}
