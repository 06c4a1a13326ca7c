import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { ThumbnailImage } from '../../../kit/ThumbnailImage.tsx'
import { unlessSecond } from '../../../kit/unless-doubled.ts'
import { iconNodes } from '../../../models/slide/icon-drawings.ts'
import { ICON_LABELS, isIconName } from '../../../models/slide/icons.ts'
import { STICKER_MIME, type StickerPayload } from '../../../models/slide/stickers.ts'

/** To click, or to drag onto the slide. */
export function StickerTile({
  item,
  disabled,
  onPick,
}: {
  item: StickerPayload
  disabled: boolean
  onPick: (item: StickerPayload) => void
}): JSX.Element {
  const { t } = useLocale()
  const isIcon = item.kind === 'icon' && isIconName(item.name)
  const label = isIcon ? t(ICON_LABELS[item.name as keyof typeof ICON_LABELS]) : item.name || t('Sticker')
  return (
    <button
      type="button"
      className="sticker-tile"
      title={label}
      aria-label={t('{v0} einfügen', { v0: label })}
      disabled={disabled}
      draggable={!disabled}
      onClick={unlessSecond(() => onPick(item))}
      onDragStart={({ dataTransfer }) => {
        dataTransfer.effectAllowed = 'copy'
        dataTransfer.setData(STICKER_MIME, JSON.stringify(item))
        dataTransfer.setData('text/plain', label)
      }}
    >
      {item.kind === 'icon' ? (
        <Icon icon={iconNodes(item.name) as never} size={22} />
      ) : (
        <ThumbnailImage src={item.url} sizes="72px" />
      )}
    </button>
  )
}
