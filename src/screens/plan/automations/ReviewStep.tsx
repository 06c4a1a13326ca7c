import { CalendarClock, TriangleAlert, Zap } from 'lucide'
import { type JSX, useState } from 'react'
import { useAiSetup } from '../../../clients/ai-setup.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { openSetup } from '../../../clients/setup-marks.ts'
import { userTimeZone } from '../../../clients/user-time-zone.ts'
import { aiObstacle, OBSTACLE_TEXTS } from '../../../features/ai/ai-obstacle.ts'
import { ChannelLogo } from '../../../kit/brand-marks.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { InfoTip } from '../../../kit/InfoTip.tsx'
import { PillChecks } from '../../../kit/Pills.tsx'
import { Switch } from '../../../kit/Switch.tsx'
import { TextField } from '../../../kit/TextField.tsx'
import { LinkButton } from '../../../kit/TextLink.tsx'
import {
  AUTOMATION_CHANNELS,
  type AutomationChannel,
  canPostByItself,
} from '../../../models/planning/automation.ts'
import { platformName } from '../../../models/publishing/channel-capabilities.ts'
import type { Slide } from '../../../models/slide/slide-types.ts'
import { placeOfTimes } from '../plan-dates.ts'
import { AutopilotConsentDialog } from './AutopilotConsentDialog.tsx'
import { timeLabel } from './automation-flow.ts'
import { autopilotAvailable, MiniSlide } from './shared-pieces.tsx'
import { TestRunCard } from './TestRunCard.tsx'
import type { EditedAutomation } from './use-automation-editor.ts'

interface ReviewStepProps {
  editor: EditedAutomation
  onEditTimes: (channel?: AutomationChannel) => void
}

/** Its name, where it posts and when, and whether it asks first. */
export function ReviewStep({ editor, onEditTimes }: ReviewStepProps): JSX.Element {
  const { t } = useLocale()
  const [asksForConsent, setAsksForConsent] = useState(false)
  const { value, change, autopilotNote } = editor
  const isAutomatic = value.delivery === 'autopilot'
  const isShortAlone = value.channels.length > 0 && !canPostByItself(value.channels)
  const mayAgree = autopilotAvailable()
  const canPostAlone = (mayAgree || editor.isAgreed) && !isShortAlone
  const switchOn = () => (mayAgree ? setAsksForConsent(true) : editor.takeAutopilotBack())
  return (
    <>
      <h3 className="visually-hidden">{t('Prüfen')}</h3>
      <TextField
        label={t('Name')}
        required
        maxLength={80}
        value={value.name}
        onChange={(name) => change({ name })}
      />
      <div className="automation-row">
        <span>{t('Für')}</span>
        <PillChecks
          label={t('Kanäle')}
          values={value.channels}
          options={AUTOMATION_CHANNELS.map((channel) => ({
            value: channel,
            label: platformName(channel),
            mark: <ChannelLogo id={channel} small />,
          }))}
          onChange={editor.setChannels}
        />
      </div>
      <div className="automation-row">
        <span>{t('Wann')}</span>
        <Times editor={editor} onEditTimes={onEditTimes} />
      </div>
      <div className="automation-switches">
        <div>
          <Switch
            checked={isAutomatic}
            disabled={!canPostAlone && !isAutomatic}
            onChange={(on) => (on ? switchOn() : editor.setAutopilot())}
          >
            {t('Automatisch posten')}
          </Switch>
          <InfoTip id="automation.autopilot" />
          <p>
            {isAutomatic
              ? t(
                  'An: Jeder fertige Entwurf wird zu seinem Termin geplant und gepostet. Du kannst ihn bis dahin unter Planen aufheben.',
                )
              : t(
                  isShortAlone
                    ? 'Shorts allein lassen sich nicht planen: Du sendest jeden selbst. Nimm TikTok oder Instagram dazu, damit sie von selbst rausgehen.'
                    : canPostAlone
                      ? 'Aus: Jeder Entwurf wartet unter Planen auf deine Freigabe.'
                      : 'Automatisch posten gibt es nur in der Mac-App.',
                )}
          </p>
          {autopilotNote && !isShortAlone && (
            <p className="automation-line" data-tone="warn" role="status">
              <Icon icon={TriangleAlert} size={14} />
              {t(autopilotNote)}
            </p>
          )}
        </div>
        <div>
          <Switch
            checked={value.catchUp === 'latest'}
            onChange={(on) => change({ catchUp: on ? 'latest' : 'skip' })}
          >
            {t('Verpassten Termin einmal nachholen, wenn Radarez geschlossen war')}
          </Switch>
          <InfoTip id="automation.catchUp" />
        </div>
      </div>
      {asksForConsent && (
        <AutopilotConsentDialog
          name={value.name}
          channels={value.channels}
          images={value.images}
          onCancel={() => setAsksForConsent(false)}
          onConfirm={(accounts) => {
            setAsksForConsent(false)
            editor.setAutopilot(accounts)
          }}
        />
      )}
    </>
  )
}

function Times({ editor, onEditTimes }: ReviewStepProps) {
  const { t } = useLocale()
  const { value, change, followsTimes, offeredTimes, filledTimes, usualTimesFor, toggleTime } = editor
  if (!followsTimes) {
    const { times, timezone } = value.schedule
    const followTimes = () =>
      change({ schedule: { source: 'rhythm', times: [], weekdays: [], timezone: userTimeZone() } })
    return (
      <div>
        <p>
          {t('Eigene Zeiten: {times} ({zone})', {
            times: times.map(timeLabel).join(', '),
            zone: timezone,
          })}
        </p>
        <p className="field-hint">
          {t('Diese Automation hat noch eigene Uhrzeiten.')}{' '}
          <LinkButton onClick={followTimes}>{t('Postingzeiten verwenden')}</LinkButton>
        </p>
      </div>
    )
  }
  return (
    <div className="automation-times">
      {offeredTimes.length > 0 && (
        <PillChecks
          label={t('Welche Postingzeiten diese Automation füllt')}
          values={filledTimes}
          options={offeredTimes.map((time) => ({
            value: time,
            label: [timeLabel(time), placeOfTimes(editor.zoneOf(time))].filter(Boolean).join(' · '),
          }))}
          onChange={(times) => {
            const toggled = offeredTimes.find((time) => times.includes(time) !== filledTimes.includes(time))
            if (toggled) toggleTime(toggled)
          }}
        />
      )}
      <p className="field-hint">
        {usualTimesFor.length > 0
          ? t(
              usualTimesFor.length === 1
                ? '{channels} hat noch keine Postingzeiten. Beim Speichern werden 9:00 und 18:00 angelegt.'
                : '{channels} haben noch keine Postingzeiten. Beim Speichern werden 9:00 und 18:00 angelegt.',
              { channels: usualTimesFor.map(platformName).join(', ') },
            )
          : t(
              'Ein Entwurf zu jeder markierten Postingzeit. Die Zeiten stellst du unter Postingzeiten ein.',
            )}{' '}
        <LinkButton onClick={() => onEditTimes(value.channels[0])}>{t('Postingzeiten')}</LinkButton>
      </p>
    </div>
  )
}

interface ReviewAsideProps {
  editor: EditedAutomation
  slides: readonly Slide[]
  onOpenDraft: (draftId: string) => void
}

/** The next draft, what will become of it, and a test run. */
export function ReviewAside({ editor, slides, onOpenDraft }: ReviewAsideProps): JSX.Element {
  const { t } = useLocale()
  const { value, issues } = editor
  const isAutomatic = value.delivery === 'autopilot'
  const obstacle = aiObstacle(useAiSetup(), { images: value.images === 'ai' })
  return (
    <>
      <h3>{t(slides.length > 0 ? 'So sieht der nächste Entwurf aus' : 'Nächster Entwurf')}</h3>
      {slides.length > 0 && (
        <ol className="automation-minis">
          {slides.slice(0, 3).map((slide, index) => (
            <li key={index}>
              <MiniSlide
                slide={slide}
                index={index}
                total={value.slideCount + (value.cta.enabled && value.images !== 'ai' ? 1 : 0)}
                language={value.language}
              />
            </li>
          ))}
        </ol>
      )}
      <p className="automation-line">
        <Icon icon={isAutomatic ? Zap : CalendarClock} size={14} />
        {t(
          isAutomatic
            ? 'Bis zu 24 h vorher automatisch für den Termin geplant · sichtbar unter Planen'
            : 'Bis zu 24 h vorher unter Planen › Braucht dich · du bekommst eine Mitteilung',
        )}
      </p>
      {obstacle && (
        <p className="automation-line" data-tone="warn">
          <Icon icon={TriangleAlert} size={14} />
          <span>
            {t(
              obstacle === 'missing'
                ? 'Verbinde zuerst einen KI-Anbieter in den Einstellungen.'
                : OBSTACLE_TEXTS[obstacle].title,
            )}{' '}
            {/* Over this dialog: whoever left it for the settings would lose what they typed. */}
            <LinkButton onClick={() => openSetup('ai')}>{t('KI-Einrichtung öffnen')}</LinkButton>
          </span>
        </p>
      )}
      <TestRunCard
        run={editor.testRun}
        draft={editor.testDraft}
        saving={editor.saving}
        reason={issues[0]?.message ?? ''}
        onRun={() => void editor.startTestRun()}
        onOpenDraft={onOpenDraft}
      />
    </>
  )
}
