import { type FormEvent, useId, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { WorkspaceSetupProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { TextField } from '../../kit/TextField.tsx'
import { messageOf } from '../../models/core/app-error.ts'

/** Names a brand. */
export default function WorkspaceSetup({ workspace, onSave, onUpdate, onClose }: WorkspaceSetupProps) {
  const { t } = useLocale()
  const form = useId()
  const savedName = workspace?.name ?? ''
  const [name, setName] = useState(savedName)
  const [saving, setSaving] = useState(false)
  const [error, setError] = useState('')

  const save = async (event: FormEvent) => {
    event.preventDefault()
    if (saving || !name.trim()) return
    setSaving(true)
    try {
      if (!workspace) return await onSave({ name: name.trim() })
      await onUpdate({ name: name.trim() })
      onClose()
    } catch (reason) {
      setError(messageOf(reason))
      setSaving(false)
    }
  }
  return (
    <Modal
      title={t(workspace ? 'Marke umbenennen' : 'Neue Marke')}
      className="w420"
      onClose={onClose}
      dirty={name.trim() !== savedName}
      dirtyMessage="Deine Markenangaben sind noch nicht gespeichert."
      initialFocus="input"
      actions={
        <>
          <Button onClick={onClose}>{t('Abbrechen')}</Button>
          <Button look="primary" type="submit" form={form} busy={saving} disabled={!name.trim()}>
            {t(workspace ? 'Namen speichern' : 'Marke erstellen')}
          </Button>
        </>
      }
    >
      <form id={form} onSubmit={save}>
        <TextField
          label={t('Name')}
          placeholder={t('Zum Beispiel: Ruruzavo')}
          value={name}
          maxLength={100}
          error={error && t(error)}
          onChange={setName}
        />
      </form>
    </Modal>
  )
}
