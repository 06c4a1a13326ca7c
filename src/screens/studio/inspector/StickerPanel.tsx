import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { ICON_GROUPS, ICON_LABELS, iconNodes } from '../../../models/slide/icons.ts'
import type { StickerPayload } from '../../../models/slide/stickers.ts'

/** Stickers to put on the slide. */
export default function StickerPanel({
  onInsert,
  disabled = false,
}: {
  onInsert: (item: StickerPayload) => void
  disabled?: boolean
  mode?: 'add' | 'replace'
}): JSX.Element {
  const { t } = useLocale()
  return (
    <div className="sticker-panel">
      {ICON_GROUPS.map(({ id, label, icons }) => (
        <section key={id} aria-label={t(label)}>
          <h4>{t(label)}</h4>
          <div className="sticker-grid">
            {icons.map((name) => (
              <button
                key={name}
                type="button"
                aria-label={t(ICON_LABELS[name])}
                disabled={disabled}
                onClick={() => onInsert({ kind: 'icon', name })}
              >
                <Icon icon={iconNodes(name) as never} size={20} />
              </button>
            ))}
          </div>
        </section>
      ))}
    </div>
  )
}
