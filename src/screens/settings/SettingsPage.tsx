import './SettingsPage.css'
import { Cpu, Info, RadioTower, Smartphone, Tag } from 'lucide'
import { useEffect, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { ChannelsHub } from '../../features/channels/ChannelsHub.tsx'
import type { SettingsPageProps } from '../../features/frame/screen-props.ts'
import { AboutSection } from './AboutSection.tsx'
import { isAboutPage } from './about-pages.ts'
import { AiProviderSettings } from './ai/AiProviderSettings.tsx'
import { BrandSettingsForm } from './BrandSettingsForm.tsx'
import { MobileAccessSettings } from './MobileAccessSettings.tsx'
import { SettingsLayout } from './SettingsLayout.tsx'
import { settingsSectionFromHash } from './settings-section.ts'

/** Everything that is set once. */
export default function SettingsPage({ brand, creationActive, onSave }: SettingsPageProps) {
  const { t } = useLocale()
  /** The same section can be asked for again, after the user has gone to another one. */
  const [{ asked, times }, setAsked] = useState(() => ({
    asked: settingsSectionFromHash(location.hash),
    times: 0,
  }))
  useEffect(() => {
    const follow = () =>
      setAsked((last) => ({ asked: settingsSectionFromHash(location.hash), times: last.times + 1 }))
    window.addEventListener('hashchange', follow)
    return () => window.removeEventListener('hashchange', follow)
  }, [])
  const aboutPage = isAboutPage(asked) ? asked : 'about'

  return (
    <SettingsLayout
      title={t('Einstellungen')}
      intro={t('Deine Marke, deine Kanäle, dein Ablauf.')}
      asked={aboutPage === asked ? 'about' : asked}
      times={times}
      sections={[
        {
          id: 'brand',
          label: t('Marke'),
          icon: Tag,
          content: () => <BrandSettingsForm brand={brand} onSave={onSave} />,
        },
        {
          id: 'accounts',
          label: t('Kanäle'),
          icon: RadioTower,
          content: (active) => <ChannelsHub active={active} busy={creationActive} />,
        },
        {
          id: 'mobile',
          label: t('Handy-Zugang'),
          icon: Smartphone,
          content: () => <MobileAccessSettings />,
        },
        { id: 'ai', label: t('KI-Anbieter'), icon: Cpu, content: () => <AiProviderSettings /> },
        {
          id: 'about',
          label: t('Über'),
          icon: Info,
          content: () => <AboutSection brandName={brand.brand ?? ''} page={aboutPage} />,
        },
      ]}
    />
  )
}
