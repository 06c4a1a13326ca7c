/*
 * Shows the settings that apply to the post as a whole. The quality panel reads the editor's
 * checks, and the folding section below it edits one caption through the editor's props, so this
 * component holds no state of its own.
 */
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { CollapsibleSection } from '../../../kit/inspector/CollapsibleSection.tsx'
import { TextArea } from '../../../kit/TextField.tsx'
import { useEditor } from '../editor-state.ts'
import { PostPanel } from './PostPanel.tsx'

/** What concerns the post as a whole. */
export function PostTab(): JSX.Element {
  const { t } = useLocale()
  const { props, checks } = useEditor()
  // The panel needs both values: while either is empty, the tab shows the caption section alone.
  const { quality, status } = checks
  return (
    <>
      {quality && status && <PostPanel quality={quality} status={status} />}
      <CollapsibleSection
        title={t('Beschreibung für den Download')}
        remember="ed.post.caption"
        defaultOpen={false}
      >
        <TextArea
          label={t('Beschreibung')}
          hint={t(
            'Beim Veröffentlichen schreibt Radarez die Beschreibung pro Kanal. Diese hier landet nur im Download.',
          )}
          value={props.caption}
          maxLength={3000}
          rows={3}
          onChange={props.setCaption}
        />
      </CollapsibleSection>
    </>
  )
}
