import { Globe, type IconNode, KeyRound, RefreshCw, Settings } from 'lucide'
import type { ComponentProps, JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { RECOVERY_LABELS, type Recovery } from '../../models/ai/recovery.ts'
import { type RecoveryWays, recoveryWay, wayElsewhere } from './recovery-ways.ts'

const ICONS: Record<Recovery, IconNode> = {
  signin: KeyRound,
  key: KeyRound,
  connect: Settings,
  settings: Settings,
  template: Globe,
  wait: RefreshCw,
  retry: RefreshCw,
  topic: RefreshCw,
  unlock: RefreshCw,
  update: RefreshCw,
}

interface RecoveryButtonProps
  extends RecoveryWays,
    Pick<ComponentProps<typeof Button>, 'look' | 'size' | 'disabled'> {
  /** When it has opened another page, for what would lie over that. */
  onLeave?: () => void
}

/** Leads out of a failure of AI work: the same words and the same way wherever one is told. */
export function RecoveryButton({
  recovery,
  address,
  onRetry,
  onLeave,
  ...button
}: RecoveryButtonProps): JSX.Element | null {
  const { t } = useLocale()
  const elsewhere = wayElsewhere(recovery)
  if (elsewhere) return <small>{t(elsewhere)}</small>
  const go = recoveryWay({ recovery, address, onRetry })
  if (!recovery || !go) return null
  const pressed = () => {
    go()
    if (go !== onRetry) onLeave?.()
  }
  return (
    <Button icon={ICONS[recovery]} onClick={pressed} {...button}>
      {t(RECOVERY_LABELS[recovery])}
    </Button>
  )
}
