import './WorkspaceSetup.css'
import { Check, Pencil } from 'lucide'
import { type FormEvent, type JSX, useId, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { type ActiveWorkspace, requestId } from '../../clients/workspace-scope.ts'
import { BrandWebsiteFill } from '../../features/brand/BrandWebsiteFill.tsx'
import { WorkspaceAccountsPanel } from '../../features/channels/WorkspaceAccountsPanel.tsx'
import { YouTubeChannelConnection } from '../../features/channels/YouTubeChannelConnection.tsx'
import type { WorkspaceSetupProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { BrandAvatar } from '../../kit/brand-marks.tsx'
import { FieldError } from '../../kit/FieldError.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { closeTopDialog } from '../../kit/modal-stack.ts'
import { TextField } from '../../kit/TextField.tsx'
import { messageOf } from '../../models/core/app-error.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import { oneLine } from '../../models/core/text.ts'
import type { WorkspaceChannels } from '../../models/workspace/workspaces.ts'

const MAX_NAME = 60

/** A new brand gets its name, then its channels; a known one opens at its channels. */
export default function WorkspaceSetup({
  workspace,
  onSave,
  onUpdate,
  onClose,
}: WorkspaceSetupProps): JSX.Element {
  const [renaming, setRenaming] = useState(false)
  if (workspace && !renaming) {
    return (
      <ChannelsStep
        workspace={workspace}
        onUpdate={onUpdate}
        onRename={() => setRenaming(true)}
        onClose={onClose}
      />
    )
  }
  return (
    <NameStep
      workspace={workspace}
      onClose={onClose}
      onSave={async (fields) => {
        await (workspace ? onUpdate(fields) : onSave(fields))
        setRenaming(false)
      }}
    />
  )
}

function NameStep({
  workspace,
  onSave,
  onClose,
}: Pick<WorkspaceSetupProps, 'workspace' | 'onSave' | 'onClose'>): JSX.Element {
  const { t } = useLocale()
  const form = useId()
  const savedName = workspace?.name ?? ''
  // Another try after a lost answer must not make a second brand.
  const [id] = useState(requestId)
  const [name, setName] = useState(savedName)
  /** Taken from the brand's website, and saved with the name. */
  const [profile, setProfile] = useState<JsonRecord | null>(null)
  const [saving, setSaving] = useState(false)
  const [error, setError] = useState('')
  const cleanName = oneLine(name)

  const save = async (event: FormEvent) => {
    event.preventDefault()
    if (saving || !cleanName) return
    setSaving(true)
    setError('')
    try {
      await onSave({
        ...(!workspace && { id }),
        ...profile,
        name: cleanName,
        ...(profile?.brand ? { brand: cleanName } : {}),
      })
    } catch (reason) {
      setError(
        messageOf(reason) ||
          (workspace ? 'Marke konnte nicht umbenannt werden.' : 'Marke konnte nicht gespeichert werden.'),
      )
      setSaving(false)
    }
  }
  return (
    <Modal
      title={t('Marke einrichten')}
      subtitle={t('Texte, Entwürfe und verbundene Kanäle bleiben pro Marke getrennt.')}
      onClose={onClose}
      dirty={!saving && (cleanName !== savedName || profile !== null)}
      dirtyMessage="Deine Markenangaben sind noch nicht gespeichert."
      initialFocus="input"
      actions={
        <>
          <Button onClick={() => void closeTopDialog()}>
            {t(workspace ? 'Später verbinden' : 'Abbrechen')}
          </Button>
          <Button look="primary" type="submit" form={form} busy={saving} disabled={!cleanName}>
            {t(workspace ? 'Namen speichern' : 'Marke erstellen')}
          </Button>
        </>
      }
    >
      <form id={form} className="brand-setup" noValidate onSubmit={save}>
        <TextField
          label={t('Name')}
          placeholder={t('Zum Beispiel: Ruruzavo')}
          value={name}
          maxLength={MAX_NAME}
          error={error && t(error)}
          onChange={(value) => {
            setName(value)
            setError('')
          }}
        />
        {profile ? (
          <TakenProfile name={cleanName} logo={workspace?.logo} profile={profile} />
        ) : (
          <BrandWebsiteFill
            brandId={workspace?.id ?? id}
            label="Website (optional)"
            action="Aus Website ausfüllen"
            current={{ ...workspace, brand: cleanName || workspace?.brand }}
            onApply={({ name: found, ...patch }) => {
              if (found) setName(String(found).slice(0, MAX_NAME))
              setProfile(patch)
            }}
          />
        )}
      </form>
    </Modal>
  )
}

function TakenProfile({
  name,
  logo,
  profile,
}: {
  name: string
  logo?: string | null
  profile: JsonRecord
}): JSX.Element {
  const { t } = useLocale()
  const topics = Array.isArray(profile.topics) ? profile.topics.length : 0
  const parts = [
    profile.benefit && t('Profiltext'),
    topics > 0 && t('{n} Themen', { n: topics }),
    profile.logo && t('Logo'),
    profile.colors && t('Farben'),
  ]
  return (
    <p className="brand-setup-line" role="status">
      <BrandAvatar name={name} logo={(profile.logo as string | null | undefined) ?? logo} />
      <span>
        {t('Profil aus der Website übernommen')}
        <small>{parts.filter(Boolean).join(' · ')}</small>
      </span>
    </p>
  )
}

function ChannelsStep({
  workspace,
  onUpdate,
  onRename,
  onClose,
}: Pick<WorkspaceSetupProps, 'onUpdate' | 'onClose'> & {
  workspace: ActiveWorkspace
  onRename: () => void
}): JSX.Element {
  const { t } = useLocale()
  const { id, name, logo, channels } = workspace
  const [error, setError] = useState('')
  const choose = async (channel: keyof WorkspaceChannels, account: string) => {
    if ((channels?.[channel] ?? '') === account) return
    setError('')
    try {
      await onUpdate({ channels: { [channel]: account } })
    } catch (reason) {
      setError(messageOf(reason) || 'Kanalauswahl konnte nicht gespeichert werden.')
    }
  }
  return (
    <Modal
      title={t('Kanäle verbinden')}
      subtitle={
        name ? t('Wähle, wohin {brand} postet.', { brand: name }) : t('Wähle, wohin diese Marke postet.')
      }
      onClose={onClose}
      initialFocus=".account-row button"
      parted
      actions={
        <>
          <Button look="plain" icon={Pencil} className="brand-setup-rename" onClick={onRename}>
            {t('Name ändern')}
          </Button>
          <Button look="plain" onClick={onClose}>
            {t('Später verbinden')}
          </Button>
          <Button look="primary" icon={Check} onClick={onClose}>
            {t('Fertig')}
          </Button>
        </>
      }
    >
      {name && (
        <p className="brand-setup-line">
          <BrandAvatar name={name} logo={logo} />
          <strong>{name}</strong>
        </p>
      )}
      <div className="channels-accounts">
        <WorkspaceAccountsPanel
          open
          workspaceId={id}
          selectedProfiles={{ ...channels }}
          onSelectProfile={(platform, profileId) => void choose(platform, profileId)}
        />
        <YouTubeChannelConnection open workspaceId={id} />
      </div>
      {error && <FieldError>{t(error)}</FieldError>}
    </Modal>
  )
}
