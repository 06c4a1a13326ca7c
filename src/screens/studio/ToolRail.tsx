/*
 * Draws one button for each entry in TOOLS and opens that tab on a press. A button counts as
 * pressed only while the sheet is open on its tab, so none is pressed once the sheet closes,
 * although state.tab keeps its value.
 */
import type { IconNode } from 'lucide'
import { BadgeCheck, Image, Layers, Palette, Smile, Type } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { type EditorTab, useEditor } from './editor-state.ts'

/**
 * The order here is the order on screen. Each label is a key for t, used both as the visible text
 * and within the longer accessible name.
 */
const TOOLS: readonly [EditorTab, string, IconNode][] = [
  ['text', 'Text', Type],
  ['image', 'Bild', Image],
  ['stickers', 'Sticker', Smile],
  ['look', 'Look', Palette],
  ['layers', 'Ebenen', Layers],
  ['more', 'Beitrag', BadgeCheck],
]

/** On phones, what opens the inspector's tabs as a sheet. */
export function ToolRail(): JSX.Element {
  const { t } = useLocale()
  const { state, commands } = useEditor()
  return (
    <nav className="tool-rail" aria-label={t('Bearbeitungswerkzeuge')}>
      {TOOLS.map(([tab, label, icon]) => (
        <button
          key={tab}
          type="button"
          aria-label={t('{v0} bearbeiten', { v0: t(label) })}
          aria-pressed={state.sheetOpen && state.tab === tab}
          onClick={() => commands.openTab(tab)}
        >
          <Icon icon={icon} size={20} />
          {t(label)}
        </button>
      ))}
    </nav>
  )
}
