/*
 * Renders one tab per validation entry, a single preview below them and a status line for the same
 * channel. The verdicts come in ready-made through `validation`; the remaining props go to the
 * preview unchanged, so switching tabs changes only the channel. A fitting channel gets its
 * summary as status, any other its issues joined in one line.
 */
import './PublishChannelPreview.css'
import { Check, X } from 'lucide'
import { type JSX, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { ChannelLogo } from '../../kit/brand-marks.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { platformName } from '../../models/publishing/channel-capabilities.ts'
import type { ChannelValidation } from './channel-validation.ts'
import { PlatformPreview, type PreviewContent } from './PlatformPreview.tsx'

/** How the post will look on each chosen channel, and whether it fits there. */
export function PublishChannelPreview({
  validation,
  ...content
}: PreviewContent & { validation: readonly ChannelValidation[] }): JSX.Element {
  const { t } = useLocale()
  // Holds the channel's id rather than its entry, so a new `validation` shows its fresh verdict
  // without any syncing.
  const [chosen, setChosen] = useState('')
  // A choice that is no longer listed falls back to the first entry: with Instagram chosen and
  // then removed from TikTok and Instagram, TikTok shows. The id stays stored, so Instagram is
  // current again once it returns. An empty list leaves this undefined.
  const current = validation.find(({ channel }) => channel === chosen) ?? validation[0]
  // The defaults keep this from throwing without an entry or summary.
  const { label = '', values = {} } = current?.summary ?? {}
  return (
    <section className="publish-preview" aria-label={t('Vorschau pro Kanal')}>
      {validation.length > 0 && (
        <div className="publish-preview-tabs" role="tablist" aria-label={t('Kanal')}>
          {validation.map(({ channel, ok }) => (
            <button
              key={channel}
              type="button"
              role="tab"
              aria-selected={channel === current?.channel}
              onClick={() => setChosen(channel)}
            >
              <ChannelLogo id={channel} small />
              {platformName(channel)}
              <span
                className={ok ? 'publish-fits' : 'publish-fits-not'}
                role="img"
                aria-label={t(ok ? 'passt' : 'passt nicht')}
              >
                <Icon icon={ok ? Check : X} size={12} />
              </span>
            </button>
          ))}
        </div>
      )}
      <PlatformPreview {...content} channel={current?.channel ?? 'tiktok'} />
      {current && (
        <p
          className={current.ok ? 'publish-preview-status' : 'publish-preview-status publish-fits-not'}
          role="status"
        >
          {current.ok
            ? t('{platform}: {summary}', {
                platform: platformName(current.channel),
                summary: t(label, values),
              })
            : current.issues.map((issue) => t(issue.label, issue.values)).join(' · ')}
        </p>
      )}
    </section>
  )
}
