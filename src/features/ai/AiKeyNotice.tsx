import type { JSX } from 'react'
import { useAiSetup } from '../../clients/ai-setup.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { openSetup } from '../../clients/setup-marks.ts'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { aiObstacle, OBSTACLE_TEXTS } from './ai-obstacle.ts'
import { RecoveryButton } from './RecoveryButton.tsx'

/** Beside an AI action that can't run yet: says why, and leads to the cure. */
export function AiKeyNotice({
  images = false,
  compact = false,
}: {
  /** The action makes images, too. */
  images?: boolean
  compact?: boolean
}): JSX.Element | null {
  const { t } = useLocale()
  const obstacle = aiObstacle(useAiSetup(), { images })
  if (!obstacle) return null
  const { title, text, action } = OBSTACLE_TEXTS[obstacle]
  return (
    <ErrorBanner
      tone="warning"
      title={t(title)}
      action={
        obstacle === 'signin' || obstacle === 'key' ? (
          <RecoveryButton recovery={obstacle} size="compact" />
        ) : (
          <Button size="compact" onClick={() => openSetup('ai')}>
            {action && t(action)}
          </Button>
        )
      }
    >
      {!compact && text && t(text)}
    </ErrorBanner>
  )
}
