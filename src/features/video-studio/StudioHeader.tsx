import { ArrowLeft, Check, Ellipsis, Keyboard, Redo2, Undo2 } from 'lucide'
import { type JSX, useEffect } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { shortcut } from '../../clients/platform.ts'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import type { MenuItem } from '../../kit/menu-items.ts'
import { MenuButton } from '../../kit/menus.tsx'
import { plainText } from '../../models/slide/text-spans.ts'
import { commit, EXPORT_PRESETS } from '../../models/video/video-project.ts'
import type { SlideLook } from '../../render/video/slide-assets.ts'
import { AssistantSlot } from '../frame/AssistantSlot.tsx'
import { ExportButton, tellOfLostExport } from './ExportButton.tsx'
import { type ProjectState, SAVE_STATUS_LABELS } from './project-autosave.ts'
import { useStudio } from './studio-context.ts'
import type { useLookSteps } from './use-look-steps.ts'

/** Title, undo, and the way out: as a file, or back to the slides. */
export function StudioHeader({
  title,
  look,
  isMusicReady,
  onBack,
  draftId,
  steps,
  state,
  reason,
  onShortcuts,
}: {
  title: string
  look: SlideLook
  isMusicReady: boolean
  onBack: () => void
  draftId: string | null
  steps: ReturnType<typeof useLookSteps>
  state: ProjectState
  /** Why no video can be made now; empty when one can. */
  reason: string
  onShortcuts: () => void
}): JSX.Element {
  const { t } = useLocale()
  const { isVoiceMissing } = useStudio()
  useEffect(() => void tellOfLostExport(draftId), [draftId])
  const { present: project, saveStatus } = state
  const items: MenuItem[] = [
    { type: 'heading', label: t('Format') },
    ...Object.values(EXPORT_PRESETS).map(
      ({ id, label }): MenuItem => ({
        label,
        radio: true,
        checked: project.export.preset === id,
        onSelect: () => steps.change(commit(project, { export: { ...project.export, preset: id } })),
      }),
    ),
    '-',
    { label: t('Tastenkürzel'), icon: Keyboard, shortcut: '?', onSelect: onShortcuts },
    { label: t('Zurück zum Editor'), icon: ArrowLeft, onSelect: onBack },
  ]
  return (
    <header className="video-head">
      <IconButton icon={ArrowLeft} label={t('Zurück zum Editor')} tipSide="bottom" onClick={onBack} />
      <h1>{plainText(title).trim() || t('Video')}</h1>
      <span role="status" className="video-saved" data-status={saveStatus}>
        {saveStatus === 'saved' && <Icon icon={Check} size={14} />}
        <span>{t(SAVE_STATUS_LABELS[saveStatus])}</span>
      </span>
      <span className="video-head-gap" />
      <IconButton
        icon={Undo2}
        label={t('Rückgängig')}
        keys={[shortcut('Z')]}
        tipSide="bottom"
        disabled={!steps.canUndo}
        onClick={steps.undo}
      />
      <IconButton
        icon={Redo2}
        label={t('Wiederholen')}
        keys={[shortcut('⇧Z')]}
        tipSide="bottom"
        disabled={!steps.canRedo}
        onClick={steps.redo}
      />
      <span className="video-head-line" />
      <AssistantSlot />
      <MenuButton items={items} label={t('Mehr')} title={t('Mehr')}>
        <Icon icon={Ellipsis} />
      </MenuButton>
      <ExportButton
        reason={reason}
        project={project}
        draftId={draftId}
        look={look}
        isMusicReady={isMusicReady}
        isVoiceMissing={isVoiceMissing}
        onChange={steps.change}
      />
    </header>
  )
}
