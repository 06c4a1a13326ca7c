/*
 * Asks whether the user may use the source's original pictures and, once allowed, puts them on the
 * slides that they match. `sourceFileForSlide` decides the match both for the count on the button
 * and for the change itself. Withdrawing the permission takes the originals off the slides again.
 * With `cloud` set, both controls are disabled.
 */
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { Checkbox } from '../../../kit/Checkbox.tsx'
import { sourceFileForSlide } from '../../../models/editor/source-file.ts'
import { withPhoto } from '../../../models/slide/photo-crop.ts'
import { useEditor } from '../editor-state.ts'
import { type SourceFile, withoutOriginal } from '../image-choices.ts'

/** Puts the original pictures on the slides made from them, once the user may use them. */
export function ImageRights({ files }: { files: readonly SourceFile[] }): JSX.Element {
  const { t } = useLocale()
  const { props, commands } = useEditor()
  const { cloud, slides, sourceImageRights, setSourceImageRights, notify } = props
  // Zero disables the button and changes its text; otherwise the number goes into the notice after
  // the takeover.
  const mapped = slides.filter((slide) => sourceFileForSlide(slide, { files })).length

  const allow = (allowed: boolean) => {
    setSourceImageRights(allowed)
    // Giving permission changes no slide by itself. When it is withdrawn, the deck is touched only
    // if some slide shows an original, compared by exact url; this avoids a change with nothing in
    // it.
    if (allowed || !slides.some(({ image }) => files.some(({ url }) => url === image))) return
    commands.seal()
    commands.changeSlides((current) => current.map((slide) => withoutOriginal(slide, files)))
  }
  // All slides change in one `changeSlides` call after one `seal`, not slide by slide.
  const takeOver = () => {
    commands.seal()
    commands.changeSlides((current) =>
      current.map((slide) => {
        // Matched again on the slides handed to the updater. A slide without a match is returned
        // as the same object.
        const file = sourceFileForSlide(slide, { files })
        return file ? withPhoto(slide, file.url) : slide
      }),
    )
    notify(
      t('Originalbilder für {v0} zugeordnete {v1} übernommen.', {
        v0: mapped,
        v1: mapped === 1 ? 'Slide' : 'Slides',
      }),
    )
  }
  return (
    <>
      <Checkbox checked={sourceImageRights} disabled={cloud} onChange={allow}>
        {t('Ich habe die Rechte, diese Originalbilder für meine Beiträge zu verwenden.')}
      </Checkbox>
      <Button size="compact" disabled={cloud || !sourceImageRights || mapped === 0} onClick={takeOver}>
        {t(
          mapped === 0
            ? 'Keine zugeordneten Originalbilder'
            : 'Originalbilder für zugeordnete Slides übernehmen',
        )}
      </Button>
      <p className="inspector-note">
        {t(
          'Ohne diese Freigabe bleiben die Originale nur eine visuelle Referenz. Geplante Beiträge verwenden eigene, neu erzeugte Motive.',
        )}
      </p>
    </>
  )
}
