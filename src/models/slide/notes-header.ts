import { textForm } from '../core/text.ts'
import type { ContentLanguage } from '../language/content-language.ts'
import type { LineLayer, TextLayer } from './slide-types.ts'

/** As phones call it in each language. */
const NOTES_HEADER: Readonly<Record<ContentLanguage, string>> = {
  de: '‹ Notizen',
  en: '‹ Notes',
  fr: '‹ Notes',
  es: '‹ Notas',
  it: '‹ Note',
  pt: '‹ Notas',
  nl: '‹ Notities',
  pl: '‹ Notatki',
  tr: '‹ Notlar',
  sv: '‹ Anteckningar',
  da: '‹ Noter',
  no: '‹ Notater',
  ja: '‹ メモ',
  ko: '‹ 메모',
}

/** Whether a layer is the way back that such a page shows. It is no part of what the page says. */
export const isNotesHeader = ({ id }: { id?: unknown }): boolean => /-notes-head-\d+$/.test(textForm(id))

interface NotesHeaderOptions {
  /** Begins the ids of the layers. */
  maker: 'creator' | 'starter'
  /** Of the slide, from 1. */
  number: number
  language: ContentLanguage
  color: string
}

/** What a page of notes begins with: the way back to the list, and a line. */
export function notesHeader({ maker, number, language, color }: NotesHeaderOptions): [TextLayer, LineLayer] {
  const shared = { x: 0.06, visible: true, opacity: 1, rotation: 0 }
  return [
    {
      id: `${maker}-notes-head-${number}`,
      type: 'text',
      text: NOTES_HEADER[language],
      font: 'inter',
      weight: 500,
      size: 38,
      color,
      align: 'left',
      shadow: false,
      ...shared,
      y: 0.05,
      width: 0.5,
      height: 0.06,
    },
    {
      id: `${maker}-notes-line-${number}`,
      type: 'line',
      color: '#e5e5ea',
      strokeWidth: 3,
      cap: 'butt',
      ...shared,
      y: 0.115,
      width: 0.88,
      height: 0.02,
      purpose: 'notes-header-rule',
    },
  ]
}
