import './BrandWebsite.css'
import { Globe } from 'lucide'
import { type JSX, useEffect, useEffectEvent, useRef, useState } from 'react'
import { aiBilling, useAiSetup } from '../../clients/ai-setup.ts'
import {
  analyzeWebsite,
  isAnalyzed,
  settleAnalysis,
  typedWebsites,
  unseenWebsites,
  type WebsiteAnalysis,
} from '../../clients/brand-website.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { Button } from '../../kit/Button.tsx'
import { Field } from '../../kit/Field.tsx'
import { pauseInWriting } from '../../kit/occupied.ts'
import { useIsShown } from '../../kit/use-problem.ts'
import { messageOf } from '../../models/core/app-error.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import { BrandWebsiteReview } from './BrandWebsiteReview.tsx'

const EXAMPLE = 'https://loma.example'

interface BrandWebsiteFillProps {
  /** The open one, unless it is given. */
  brandId?: string
  /** The brand as it stands. */
  current: JsonRecord
  /** Takes over what the user chose; a failure keeps the review open. */
  onApply: (patch: JsonRecord) => Promise<void> | void
  /** German, like the next. */
  label?: string
  action?: string
}

/** Reads a brand's website and lets the user choose what to take over. */
export function BrandWebsiteFill({
  brandId = activeWorkspaceId(),
  current,
  onApply,
  label = 'Website',
  action = 'Analysieren',
}: BrandWebsiteFillProps): JSX.Element {
  const { t } = useLocale()
  const billing = aiBilling(useAiSetup())
  const [address, setAddress] = useState(() => typedWebsites.get(brandId) || String(current.website ?? ''))
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const [analysis, setAnalysis] = useState<WebsiteAnalysis | null>(null)
  const row = useRef<HTMLDivElement>(null)
  const isShown = useIsShown()
  // In a small window, what went wrong would stand below the dialog's edge.
  useEffect(() => {
    if (error) row.current?.parentElement?.scrollIntoView({ block: 'nearest' })
  }, [error])

  const read = async (isLookedUp = false) => {
    if (!address.trim() || busy) return
    setBusy(true)
    setError('')
    unseenWebsites.add(brandId)
    const outcome = await analyzeWebsite(address.trim(), isLookedUp).then(
      (found) => () => setAnalysis(found),
      (reason) => () => setError(messageOf(reason)),
    )
    // Slow websites leave time to write in the other fields: the rest of the sentence would be lost in the dialog.
    if (!row.current?.contains(document.activeElement)) await pauseInWriting()
    if (!isShown.current) return
    unseenWebsites.delete(brandId)
    outcome()
    setBusy(false)
  }
  // Whoever went on meanwhile finds the answer on the way back.
  const takeUp = useEffectEvent(() => {
    if (unseenWebsites.has(brandId) && isAnalyzed(address.trim())) void read(true)
  })
  useEffect(() => takeUp(), [])
  const hint =
    billing === 'subscription'
      ? 'Füllt Name, Beschreibung, Themen, Logo und Farben aus. Du prüfst alles vor dem Speichern.'
      : 'Füllt Name, Beschreibung, Themen, Logo und Farben aus · 1 KI-Anfrage über deinen API-Key'
  return (
    <>
      <Field label={t(label)} hint={error ? undefined : t(hint)} error={error && t(error)}>
        {(control) => (
          <div ref={row} className="website-fill">
            <input
              {...control}
              className="field-input"
              type="url"
              autoComplete="url"
              spellCheck={false}
              placeholder={EXAMPLE}
              value={address}
              onChange={(event) => {
                setAddress(event.target.value)
                typedWebsites.set(brandId, event.target.value)
                setError('')
              }}
              onKeyDown={(event) => {
                if (event.key !== 'Enter') return
                // The key belongs to this field, not to the form around it.
                event.preventDefault()
                void read()
              }}
            />
            <Button icon={Globe} busy={busy} disabled={!address.trim()} onClick={() => void read()}>
              {t(busy ? 'Liest Website …' : action)}
            </Button>
          </div>
        )}
      </Field>
      {analysis && (
        <BrandWebsiteReview
          analysis={analysis}
          current={current}
          onClose={() => setAnalysis(null)}
          onApply={async (patch) => {
            await onApply(patch)
            settleAnalysis(address.trim())
            typedWebsites.delete(brandId)
            setAnalysis(null)
            if (typeof patch.website === 'string') setAddress(patch.website)
          }}
        />
      )}
    </>
  )
}
