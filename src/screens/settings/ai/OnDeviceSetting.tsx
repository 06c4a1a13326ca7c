import { type JSX, useEffect, useState } from 'react'
import { apiRequest } from '../../../clients/json-request.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { useChangesOf } from '../../../clients/use-changes.ts'
import { FieldError } from '../../../kit/FieldError.tsx'
import { Switch } from '../../../kit/Switch.tsx'
import { messageOf } from '../../../models/core/app-error.ts'

interface OnDeviceStatus {
  enabled?: boolean
  ocr?: boolean
  classify?: boolean
  transcribe?: boolean
}

function onDeviceStatusLine(status: OnDeviceStatus | null): string {
  if (!status) return 'Auf dem Mac: wird geprüft …'
  if (status.enabled === false) return 'Auf dem Mac: aus'
  const isThere = status.ocr || status.classify || status.transcribe
  return isThere ? 'Auf dem Mac: verfügbar' : 'Auf dem Mac: nicht verfügbar'
}

/** Lets this computer read and sort by itself what it can. Counts for every brand. */
export function OnDeviceSetting(): JSX.Element {
  const { t } = useLocale()
  const [status, setStatus] = useState<OnDeviceStatus | null>(null)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  useEffect(() => {
    let current = true
    apiRequest<OnDeviceStatus>('on-device').then(
      (answer) => current && setStatus(answer),
      () => current && setStatus({ enabled: true }),
    )
    return () => {
      current = false
    }
  }, [])
  // Another window may switch it, too.
  useChangesOf(['on-device-settings'], () => {
    apiRequest<OnDeviceStatus>('on-device').then(setStatus, () => {})
  })
  const change = async (enabled: boolean) => {
    if (busy) return
    setBusy(true)
    setError('')
    try {
      setStatus(await apiRequest<OnDeviceStatus>('on-device/settings', { enabled }))
    } catch (reason) {
      setError(messageOf(reason))
    }
    setBusy(false)
  }
  return (
    <section className="settings-part">
      <div className="settings-line">
        <div>
          <h3>{t('Wenn möglich auf dem Mac verarbeiten')}</h3>
          <p>{t(onDeviceStatusLine(status))}</p>
        </div>
        <Switch
          label={t('Wenn möglich auf dem Mac verarbeiten')}
          checked={status?.enabled !== false}
          disabled={!status}
          onChange={(enabled) => void change(enabled)}
        />
      </div>
      {error && <FieldError>{t(error)}</FieldError>}
    </section>
  )
}
