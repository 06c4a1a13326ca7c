/*
 * Builds one list out of the slide's two fixed texts and its text layers, and selects whichever is
 * pressed. Both kinds are brought into the same shape first, so a single button layout serves them
 * all.
 */
import { ChevronRight, Plus, Type } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { LAYER_TYPE_LABELS, ROLE_LABELS } from '../../../models/editor/change-descriptions.ts'
import { plainText } from '../../../models/slide/text-spans.ts'
import { useEditor } from '../editor-state.ts'

/** All texts of the slide, to choose one. */
export function SlideElementList(): JSX.Element {
  const { t } = useLocale()
  const { slide, canAddLayer, commands } = useEditor()
  // A text counts as visible unless the design explicitly says false, so a slide without a design
  // shows both. The role name doubles as the id that is handed to the select command.
  const roles = (['title', 'body'] as const).map((role) => ({
    id: role as string,
    label: ROLE_LABELS[role],
    text: slide[role],
    visible: slide.design?.[`${role}Visible`] !== false,
  }))
  // Hidden layers stay in the list, marked as hidden, so that they can still be chosen.
  const layers = slide.layers
    .filter((layer) => layer.type === 'text')
    .map(({ id, text, visible }) => ({ id, label: LAYER_TYPE_LABELS.text, text, visible }))
  return (
    <section aria-label={t('Text auswählen')} className="element-list" data-edited="">
      {[...roles, ...layers].map(({ id, label, text, visible }) => (
        <button key={id} type="button" onClick={() => commands.select(id)}>
          <span className="element-mark">
            <Icon icon={Type} size={14} />
          </span>
          <span className="element-text">
            <b>{plainText(text).trim() || t('Leerer Text')}</b>
            <small>{visible ? t(label) : t(label) + t(' · ausgeblendet')}</small>
          </span>
          <Icon icon={ChevronRight} size={14} />
        </button>
      ))}
      {canAddLayer && (
        <Button size="compact" icon={Plus} onClick={() => commands.addText()}>
          {t('Text hinzufügen')}
        </Button>
      )}
    </section>
  )
}
