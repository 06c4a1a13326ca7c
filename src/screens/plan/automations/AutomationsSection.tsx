import './AutomationsSection.css'
import { type JSX, useRef, useState } from 'react'
import {
  type AutomationInput,
  automationDefaults,
  automationInput,
} from '../../../clients/automations-client.ts'
import { requestAutopilotCheck } from '../../../clients/autopilot-client.ts'
import { apiRequest } from '../../../clients/json-request.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../../clients/may-ask.ts'
import { usePageWish } from '../../../clients/page-wishes.ts'
import { userTimeZone } from '../../../clients/user-time-zone.ts'
import { getActiveWorkspace } from '../../../clients/workspace-scope.ts'
import { useCollections } from '../../../features/collections/use-collections.ts'
import type { PlanViewProps } from '../../../features/frame/screen-props.ts'
import { useFormats } from '../../../features/templates/formats-client.ts'
import { Button } from '../../../kit/Button.tsx'
import { ErrorBanner } from '../../../kit/ErrorBanner.tsx'
import { InfoTip } from '../../../kit/InfoTip.tsx'
import { closeDialogs } from '../../../kit/modal-stack.ts'
import { Skeleton } from '../../../kit/Skeleton.tsx'
import { showToast } from '../../../kit/toast-stack.ts'
import type { TemplateReference } from '../../../models/drafts/template-reference.ts'
import type { AutomationChannel } from '../../../models/planning/automation.ts'
import type { PostingRhythm } from '../../../models/planning/posting-rhythm.ts'
import type { ScheduleJob } from '../../../models/planning/schedule-job.ts'
import { platformName } from '../../../models/publishing/channel-capabilities.ts'
import { starterCatalog } from '../../../models/starter/starter-gallery.ts'
import type { Workspace } from '../../../models/workspace/workspaces.ts'
import { AutomationCard } from './AutomationCard.tsx'
import { AutomationEditor } from './AutomationEditor.tsx'
import { useAutomations } from './use-automations.ts'

/** The brand as the service has it now; what the window knows has to do when it doesn't answer. */
async function readBrand(): Promise<Partial<Workspace>> {
  const known = getActiveWorkspace()
  const { workspaces } = await apiRequest<{ workspaces?: Workspace[] }>('workspaces', undefined, {
    timeoutMs: 15_000,
  }).catch(() => ({ workspaces: undefined }))
  return workspaces?.find(({ id }) => id === known.id) ?? known
}

interface AutomationsSectionProps extends Pick<PlanViewProps, 'onOpenDraft' | 'onNavigate'> {
  rhythms: readonly PostingRhythm[]
  jobs: readonly ScheduleJob[]
  /** Those of them that wait for their owner. */
  stuck: readonly ScheduleJob[]
  /** What stands above has its height. */
  isShown: boolean
  /** What the page says already; German. */
  knownProblem?: string
  onEditTimes: (channel?: AutomationChannel) => void
  /** There are new drafts or posting times. */
  onChanged: () => void
}

/** What makes new posts by itself, at the brand's posting times. */
export function AutomationsSection({
  rhythms,
  jobs,
  stuck,
  isShown,
  knownProblem,
  onOpenDraft,
  onNavigate,
  onEditTimes,
  onChanged,
}: AutomationsSectionProps): JSX.Element {
  const { t, locale } = useLocale()
  const automations = useAutomations({ rhythms, jobs, onDraftsMade: onChanged })
  const collections = useCollections()
  const formats = useFormats()
  const [editing, setEditing] = useState<{ id: string | null; value: AutomationInput } | null>(null)
  const [isOpening, setIsOpening] = useState(false)
  const section = useRef<HTMLElement>(null)
  const list = automations.state?.automations

  async function startNew(template: TemplateReference | null): Promise<void> {
    setIsOpening(true)
    const [workspace] = await Promise.all([readBrand(), collections.reload(), formats.reload()])
    const first = starterCatalog({ contentLanguage: locale, uiLanguage: locale })[0]?.id
    const templateId = template ? (template.kind === 'starter' ? template.id : '') : first
    const value = automationDefaults({ workspace, timezone: userTimeZone(), templateId, locale })
    if (template?.kind === 'format') value.look = { templateIds: [], formatIds: [template.id] }
    setEditing({ id: null, value })
    setIsOpening(false)
  }
  usePageWish('plan', (wish) => {
    if (!isShown || wish.show !== 'automations') return false
    section.current?.scrollIntoView({ block: 'start' })
    if (wish.template) void startNew(wish.template)
    return true
  })

  const openDraft = (draftId: string) => {
    if (!onOpenDraft(draftId)) onNavigate('library')
  }
  return (
    <section ref={section} className="automations" aria-labelledby="automations">
      <header>
        <h2 id="automations">{t('Automationen')}</h2>
        {list && list.length > 0 && (
          <p>
            <span className="plan-beat" data-alive={automations.isWorking || undefined} />
            {t('Läuft, solange Radarez offen ist')}
            <InfoTip id="automation.running" placement="bottom" />
          </p>
        )}
      </header>
      {automations.problem && automations.problem !== knownProblem && (
        <ErrorBanner title={t(automations.problem)} />
      )}
      {!list && !automations.problem && (
        <div role="status" aria-label={t('Automationen werden geladen …')}>
          <Skeleton className="automations-wait" />
        </div>
      )}
      {list?.length === 0 && (
        <div className="automations-empty">
          <p>
            {t(
              'Eine Automation bereitet zu deinen Postingzeiten neue Beiträge vor. Du prüfst sie hier und bestätigst den Termin.',
            )}
          </p>
          {mayAsk('automations') && (
            <Button busy={isOpening} onClick={() => void startNew(null)}>
              {t('Automation erstellen')}
            </Button>
          )}
        </div>
      )}
      <ul className="automations-list">
        {list?.map((automation) => (
          <AutomationCard
            key={automation.id}
            automation={automation}
            isBusy={automations.busy !== ''}
            problem={automations.cardProblems[automation.id]}
            hasPlannedPosts={automations.hasPlannedPosts(automation)}
            needsOwner={stuck.some(({ id }) => id === automation.lastAutopilot?.jobId)}
            onEdit={() => {
              void collections.reload()
              void formats.reload()
              setEditing({ id: automation.id, value: automationInput(automation) })
            }}
            onRun={() => void automations.runNow(automation)}
            onToggle={() => void automations.toggle(automation)}
            onDelete={() => void automations.remove(automation)}
            onRetry={(runId) => void automations.retry(automation, runId)}
            onOpenDraft={openDraft}
            onAutopilot={(enabled, accounts) => void automations.setAutopilot(automation, enabled, accounts)}
          />
        ))}
      </ul>
      {editing && (
        <AutomationEditor
          initial={editing.value}
          automationId={editing.id}
          nextTopic={list?.find(({ id }) => id === editing.id)?.nextTopic ?? null}
          formats={formats.formats}
          collections={collections.collections ?? []}
          reloadCollections={collections.reload}
          rhythms={rhythms}
          automations={list}
          readState={automations.read}
          onEditTimes={onEditTimes}
          onRhythmSaved={onChanged}
          onClose={() => {
            setEditing(null)
            void automations.read()
          }}
          onSaved={(saved, { close, newTimes }) => {
            if (saved.delivery === 'autopilot') requestAutopilotCheck()
            if (close) setEditing(null)
            // A test run saves what is only tried, too, and an automation that was there before goes on with it.
            if (close || editing.id) {
              const edited = list?.find(({ id }) => id === editing.id)
              // One that was deleted elsewhere begins anew.
              const isNew = close && saved.id !== editing.id
              const message = isNew
                ? 'Automation läuft.'
                : edited && automations.hasPlannedPosts(edited)
                  ? 'Gespeichert. Bereits geplante Beiträge bleiben im Kalender.'
                  : 'Gespeichert.'
              const note =
                newTimes.length > 0 &&
                t(
                  'Postingzeiten für {channels} angelegt: 9:00 und 18:00. Du änderst sie unter Postingzeiten.',
                  {
                    channels: newTimes.map(platformName).join(', '),
                  },
                )
              showToast({
                id: 'automation',
                tone: 'ok',
                message: [t(message), note].filter(Boolean).join(' '),
              })
            }
            automations.takeSaved(saved)
          }}
          onOpenDraft={async (draftId) => {
            if (await closeDialogs()) openDraft(draftId)
          }}
        />
      )}
    </section>
  )
}
