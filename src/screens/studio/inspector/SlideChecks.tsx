import { TriangleAlert } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { useEditor } from '../editor-state.ts'

/** What the design check found on this slide, with what mends it. */
export function SlideChecks(): JSX.Element | null {
  const { t } = useLocale()
  const { props, checks, commands } = useEditor()
  const issues = checks.lint?.issues.filter((issue) => issue.slideIndex === props.slideIndex) ?? []
  if (issues.length === 0) return null
  return (
    <section className="slide-checks" aria-label={t('Design-Check')}>
      <h3>
        {t('Design-Check')} <span>{issues.length}</span>
      </h3>
      {issues.map((issue) => {
        const { fix } = issue
        return (
          <div key={issue.id} className="slide-check">
            <Icon icon={TriangleAlert} size={14} />
            <p>{t(issue.message, issue.values)}</p>
            {fix && (
              <Button size="compact" onClick={() => commands.applyFix(issue, fix)}>
                {t(fix.label)}
              </Button>
            )}
          </div>
        )
      })}
    </section>
  )
}
