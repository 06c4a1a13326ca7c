import './ThumbnailImage.css'
import { type ComponentProps, type JSX, useState } from 'react'
import { useAnotherTry } from '../clients/use-another-try.ts'
import { thumbnailSrcSet, thumbnailUrl } from './thumbnail-url.ts'

/**
 * A picture that loads when it comes near, at the width it is shown. `sizes` says how wide that is. What a phone could not
 * load on its way is asked for again once it has its connection back.
 */
export function ThumbnailImage({
  src,
  sizes = '(max-width: 700px) 50vw, 360px',
  alt = '',
  loading = 'lazy',
  className,
  onError,
  ...rest
}: Omit<ComponentProps<'img'>, 'src' | 'srcSet'> & { src: string }): JSX.Element {
  const { attempt, missed } = useAnotherTry()
  const wanted = `${attempt} ${src}`
  // Both remember what they are about, so a new picture starts afresh.
  const [withoutThumbnail, setWithoutThumbnail] = useState('')
  const [failed, setFailed] = useState('')
  const srcSet = withoutThumbnail === wanted ? undefined : thumbnailSrcSet(src)

  return (
    <img
      key={attempt}
      decoding="async"
      draggable={false}
      {...rest}
      className={className ? `thumbnail-image ${className}` : 'thumbnail-image'}
      alt={alt}
      loading={loading}
      sizes={srcSet && sizes}
      srcSet={srcSet}
      src={srcSet ? thumbnailUrl(src, 720) : src}
      data-failed={failed === wanted || undefined}
      onError={(event) => {
        if (srcSet) setWithoutThumbnail(wanted)
        else {
          setFailed(wanted)
          missed()
          onError?.(event)
        }
      }}
    />
  )
}
