import { getCurrentLocale, type TextValues } from '../../locales/translate.ts'
import { CREATOR_STYLES } from '../../models/creator/creator-looks.ts'
import { slotTime } from '../../models/results/best-times.ts'
import type { DimensionId, Finding, InsightGroup } from '../../models/results/insights.ts'
import { PLATFORM_NAMES, type ResultPlatform } from '../../models/results/result-types.ts'

type Translate = (german: string, values?: TextValues) => string
type Named = { id: DimensionId; channel: ResultPlatform | null }

const DIMENSIONS: Record<DimensionId, string> = {
  template: 'Vorlage',
  format: 'Format',
  hook: 'Hook-Art',
  look: 'Look',
  made: 'Erstellung',
  time: 'Uhrzeit',
  mediaType: 'Beitragsart',
}

/** By the keys of groups; each belongs to one kind of finding. */
const VARIANTS: Readonly<Record<string, string>> = {
  question: 'Frage',
  number: 'Zahl / Liste',
  'how-why': 'Wie / Warum',
  personal: 'Ich-Geschichte',
  statement: 'Aussage',
  automation: 'Mit Automation',
  manual: 'Selbst erstellt',
  carousel: 'Karussells',
  reel: 'Reels',
  image: 'Bildbeiträge',
  short: 'Shorts',
  video: 'Lange Videos',
}

const TITLES: Record<Exclude<DimensionId, 'made'>, string> = {
  template: 'Vorlage „{name}“ läuft am besten',
  format: 'Format „{name}“ läuft am besten',
  hook: 'Hooks als {name} laufen am besten',
  look: 'Look „{name}“ läuft am besten',
  time: 'Beste Zeit auf {platform}: {name}',
  mediaType: '{platform}: {name} laufen am besten',
}

export function dimensionLabel({ id, channel }: Named, t: Translate): string {
  const label = t(DIMENSIONS[id])
  return channel && (id === 'mediaType' || id === 'time') ? `${label} (${PLATFORM_NAMES[channel]})` : label
}

export function insightGroupLabel(
  id: DimensionId,
  { key, top, hour = 0 }: InsightGroup,
  t: Translate,
): string {
  switch (id) {
    case 'template': {
      if (!top?.template) return t('Vorlage')
      const { name, nameEn } = top.template
      return (getCurrentLocale() === 'en' && nameEn) || name || t('Vorlage ohne Namen')
    }
    case 'format':
      return t(key)
    case 'look': {
      const look = CREATOR_STYLES.find((style) => style.id === key)
      return look ? t(look.label) : key
    }
    case 'time':
      return t('{time} Uhr', { time: slotTime(hour) })
    default:
      return t(VARIANTS[key] ?? key)
  }
}

export function insightTitle({ id, channel, best }: Finding, t: Translate): string {
  if (id === 'made') {
    return best.key === 'automation'
      ? t('Beiträge aus deiner Automation laufen besser')
      : t('Selbst erstellte Beiträge laufen besser')
  }
  const platform = channel ? PLATFORM_NAMES[channel] : ''
  return t(TITLES[id], { platform, name: insightGroupLabel(id, best, t) })
}
