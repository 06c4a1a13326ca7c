import { Upload } from 'lucide'
import { type JSX, useRef, useState } from 'react'
import { askOnce } from '../../clients/ask-once.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { MOST_PICTURE_BYTES, type PictureAsset, UPLOAD_TIMEOUT_MS } from '../../clients/picture-upload.ts'
import { announceWorkspaceUpdate, roadToBrand } from '../../clients/workspace-scope.ts'
import { Button } from '../../kit/Button.tsx'
import { FieldError } from '../../kit/FieldError.tsx'
import { useProblem } from '../../kit/use-problem.ts'
import { AppError, messageOf } from '../../models/core/app-error.ts'
import { readLogo } from '../../render/trimmed-logo.ts'

const LOGO_TYPES = ['image/png', 'image/jpeg', 'image/webp']

/** Gives the open brand its logo, whatever is opened meanwhile. */
async function saveLogo(file: File): Promise<string> {
  if (!LOGO_TYPES.includes(file.type) || file.size > MOST_PICTURE_BYTES) {
    throw new AppError('Wähle ein PNG, JPEG oder WebP bis 12 MB.')
  }
  const road = roadToBrand()
  const picture = { data: await readLogo(file), name: 'Logo', kind: 'sticker' }
  const { url } = await askOnce<PictureAsset>('vault', picture, { ...road, timeoutMs: UPLOAD_TIMEOUT_MS })
  announceWorkspaceUpdate(await apiRequest('settings', { logo: url }, road))
  return url
}

export function LogoUpload({ onSaved }: { onSaved: (logo: string) => void }): JSX.Element {
  const { t } = useLocale()
  const chooser = useRef<HTMLInputElement>(null)
  const [busy, setBusy] = useState(false)
  const [problem, tell] = useProblem()
  const upload = async (file: File | undefined) => {
    if (!file) return
    setBusy(true)
    tell('')
    try {
      onSaved(await saveLogo(file))
    } catch (error) {
      tell(t(messageOf(error)))
    }
    setBusy(false)
  }
  return (
    <>
      <input
        ref={chooser}
        type="file"
        hidden
        accept={LOGO_TYPES.join()}
        onChange={({ target }) => {
          void upload(target.files?.[0])
          // The same file can be tried again.
          target.value = ''
        }}
      />
      <Button icon={Upload} busy={busy} onClick={() => chooser.current?.click()}>
        {t('Logo hochladen')}
      </Button>
      {problem && <FieldError className="brand-identity-problem">{problem}</FieldError>}
    </>
  )
}
