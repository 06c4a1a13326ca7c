import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { ChannelsHub } from '../../features/channels/ChannelsHub.tsx'

export function SetupChannelsStep(): JSX.Element {
  const { t } = useLocale()
  return (
    <>
      <ChannelsHub compact />
      <p className="field-hint">{t('Ohne deinen Klick wird nichts veröffentlicht.')}</p>
    </>
  )
}
