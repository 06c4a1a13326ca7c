import './ThumbnailImage.css'
import { type ComponentProps, type JSX, useState } from 'react'
import { thumbnailSrcSet, thumbnailUrl } from './thumbnail-url.ts'

/** A picture that loads when it comes near, at the width it is shown. `sizes` says how wide that is. */
export function ThumbnailImage({
  src,
  sizes = '(max-width: 700px) 50vw, 360px',
  alt = '',
  loading = 'lazy',
  className,
  onError,
  ...rest
}: Omit<ComponentProps<'img'>, 'src' | 'srcSet'> & { src: string }): JSX.Element {
  // Both remember the address they are about, so a new picture starts afresh.
  const [withoutThumbnail, setWithoutThumbnail] = useState('')
  const [failed, setFailed] = useState('')
  const srcSet = withoutThumbnail === src ? undefined : thumbnailSrcSet(src)

  return (
    <img
      decoding="async"
      draggable={false}
      {...rest}
      className={className ? `thumbnail-image ${className}` : 'thumbnail-image'}
      alt={alt}
      loading={loading}
      sizes={srcSet && sizes}
      srcSet={srcSet}
      src={srcSet ? thumbnailUrl(src, 720) : src}
      data-failed={failed === src || undefined}
      onError={(event) => {
        if (srcSet) setWithoutThumbnail(src)
        else {
          setFailed(src)
          onError?.(event)
        }
      }}
    />
  )
}
