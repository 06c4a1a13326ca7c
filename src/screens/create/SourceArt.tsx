import { ImageOff } from 'lucide'
import { type JSX, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import { type JsonRecord, recordOf } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import type { ReferenceFile } from '../../models/references/reference-files.ts'

/** The post that an own version is made from, small. */
export function SourceArt({
  post,
  originals,
}: {
  post: JsonRecord
  originals: readonly ReferenceFile[]
}): JSX.Element {
  const { t } = useLocale()
  const [failed, setFailed] = useState('')
  const first = originals[0]?.url
  const handle = textForm(recordOf(post).handle).replace(/^@/, '')
  return (
    <figure className="creation-source" title={handle && `@${handle}`}>
      {first && failed !== first ? (
        <ThumbnailImage
          src={first}
          sizes="72px"
          alt={textForm(post.title) || t('Gesicherte Bildvorschau')}
          onError={() => setFailed(first)}
        />
      ) : (
        <span className="creation-source-missing" role="img" aria-label={t('Original fehlt')}>
          <Icon icon={ImageOff} />
        </span>
      )}
      {handle && (
        <figcaption>
          {t('Vorlage')} · @{handle}
        </figcaption>
      )}
    </figure>
  )
}
