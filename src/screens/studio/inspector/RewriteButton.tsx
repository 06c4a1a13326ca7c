import { Sparkles } from 'lucide'
import type { JSX } from 'react'
import { runsOnPhone } from '../../../clients/desktop-bridge.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { useEditor } from '../editor-state.ts'

/** Leads back to the brief, where AI writes all texts anew. */
export function RewriteButton(): JSX.Element | null {
  const { t } = useLocale()
  const { props } = useEditor()
  // The brief writes on the computer only.
  if (runsOnPhone()) return null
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
