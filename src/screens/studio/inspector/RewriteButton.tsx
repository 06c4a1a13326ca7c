import { Sparkles } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { useEditor } from '../editor-state.ts'

/** Leads back to the brief, where AI writes all texts anew. */
export function RewriteButton(): JSX.Element {
  const { t } = useLocale()
  const { props } = useEditor()
  const rewrite = () => {
    props.setAi(true)
    props.setStep('brief')
  }
  return (
    <Button look="plain" size="compact" icon={Sparkles} className="inspector-rewrite" onClick={rewrite}>
      {t('Texte mit KI neu schreiben')}
    </Button>
  )
}
