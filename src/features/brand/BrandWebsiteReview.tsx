import { Check } from 'lucide'
import { type JSX, type ReactNode, useId, useState } from 'react'
import { listValue, topicsProblem } from '../../clients/brand-profile.ts'
import {
  applyReview,
  changeCount,
  initialLogo,
  type ReviewKey,
  type ReviewRow,
  reviewFields,
  type WebsiteAnalysis,
} from '../../clients/brand-website.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { BrandAvatar } from '../../kit/brand-marks.tsx'
import { Checkbox } from '../../kit/Checkbox.tsx'
import { FieldError } from '../../kit/FieldError.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { closeTopDialog } from '../../kit/modal-stack.ts'
import { radioGroupKeys } from '../../kit/radio-group-keys.ts'
import { TextArea, TextField } from '../../kit/TextField.tsx'
import { recoveryIn } from '../../models/ai/recovery.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import { normalizeContentLanguage, shownLanguageName } from '../../models/language/content-language.ts'
import { PostLanguagePicker } from '../language/PostLanguagePicker.tsx'
import { BrandColorSwatches } from './BrandColorSwatches.tsx'

const REVIEW_FIELD_LABELS: Readonly<Record<ReviewKey, string>> = {
  name: 'Name',
  benefit: 'Für wen und wie es klingt',
  topics: 'Themen',
  cta: 'Aufforderung',
  colors: 'Farben',
  language: 'Sprache der Beiträge',
  website: 'Website',
}

const AI_STATUS_NOTES: Readonly<Record<string, string>> = {
  failed: 'Die KI hat nicht geantwortet. Name, Beschreibung, Logo und Farben kommen direkt von der Website.',
  skipped: 'Name, Beschreibung, Logo und Farben kommen direkt von der Website.',
}

interface BrandWebsiteReviewProps {
  analysis: WebsiteAnalysis
  current: JsonRecord
  onApply: (patch: JsonRecord) => Promise<void>
  onClose: () => void
}

/** What the website says about the brand, to be taken, changed or left. */
export function BrandWebsiteReview({
  analysis,
  current,
  onApply,
  onClose,
}: BrandWebsiteReviewProps): JSX.Element {
  const { t, locale } = useLocale()
  const [rows, setRows] = useState(() => reviewFields(current, analysis.proposal))
  const [values, setValues] = useState<Partial<Record<ReviewKey, unknown>>>(() =>
    Object.fromEntries(
      rows.map(({ key, next }) => [key, key === 'topics' ? listValue(next).join('\n') : next]),
    ),
  )
  const found = (analysis.logos ?? []).map(({ url }) => url)
  // The one that the brand has may stay.
  const logos = [...new Set([...found, textForm(current.logo)])].filter(Boolean)
  const [logo, setLogo] = useState<string | null>(() => initialLogo(analysis) ?? logos[0] ?? null)
  const [edited, setEdited] = useState(false)
  const [saving, setSaving] = useState(false)
  const [error, setError] = useState('')
  const patch = applyReview(current, rows, values, logos.length > 0 ? logo : undefined)
  const hasWrongTopics =
    rows.some(({ key, include }) => key === 'topics' && include) && topicsProblem(values.topics) !== ''
  const name = String(values.name ?? current.brand ?? current.name ?? '')

  const include = (key: ReviewKey, isIncluded: boolean) =>
    setRows((before) => before.map((row) => (row.key === key ? { ...row, include: isIncluded } : row)))
  const change = (key: ReviewKey, value: unknown) => {
    setEdited(true)
    setValues((before) => ({ ...before, [key]: value }))
    include(key, true)
  }
  const save = async () => {
    setSaving(true)
    setError('')
    try {
      await onApply(patch)
    } catch (reason) {
      setError(messageOf(reason) || 'Die Marke konnte nicht gespeichert werden.')
      setSaving(false)
    }
  }
  const before = ({ key, current: value }: ReviewRow) => {
    if (key === 'language') {
      const code = normalizeContentLanguage(value)
      return code ? shownLanguageName(code, locale) : ''
    }
    return Array.isArray(value) ? value.join(', ') : String(value ?? '')
  }
  const ai = recordOf(analysis.ai)
  // Nobody was asked where no AI is connected.
  const isUnasked = ['connect', 'signin'].includes(recoveryIn(ai) ?? '')
  const aiNote = AI_STATUS_NOTES[isUnasked ? 'skipped' : String(ai.status)]
  return (
    <Modal
      title={t('Aus deiner Website')}
      subtitle={analysis.website?.replace(/^https:\/\/(?:www\.)?|\/.*$/g, '')}
      onClose={onClose}
      dirty={edited && !saving}
      parted
      actions={
        <>
          <Button onClick={() => void closeTopDialog()}>{t('Abbrechen')}</Button>
          <Button
            look="primary"
            icon={Check}
            busy={saving}
            disabled={changeCount(patch) === 0 || hasWrongTopics}
            onClick={() => void save()}
          >
            {t('Speichern')}
          </Button>
        </>
      }
    >
      <div className="website-review">
        <section className="website-review-logo" aria-label={t('Logo')}>
          <BrandAvatar name={name} logo={logo} className="av website-review-mark" />
          <div>
            <strong>
              {t(found.length === 0 ? 'Kein Logo gefunden' : logo ? 'Logo gefunden' : 'Ohne Logo')}
            </strong>
            <p>
              {t(
                logos.length > 0
                  ? 'Wähle, was neben deinem Markennamen steht.'
                  : 'Der Anfangsbuchstabe bleibt.',
              )}
            </p>
          </div>
          {logos.length > 0 && (
            <div
              className="website-review-logos"
              role="radiogroup"
              aria-label={t('Logo wählen')}
              onKeyDown={radioGroupKeys}
            >
              {logos.map((url, index) => (
                <button
                  key={url}
                  type="button"
                  role="radio"
                  aria-checked={url === logo}
                  aria-label={t('Logo {n}', { n: index + 1 })}
                  onClick={() => setLogo(url)}
                >
                  <img src={url} alt="" />
                </button>
              ))}
              <button type="button" role="radio" aria-checked={!logo} onClick={() => setLogo(null)}>
                {t('Keins')}
              </button>
            </div>
          )}
        </section>
        {aiNote && <p className="field-hint">{t(aiNote)}</p>}
        {rows.map((row) => (
          <ReviewLine
            key={row.key}
            row={row}
            label={t(REVIEW_FIELD_LABELS[row.key])}
            before={row.hadValue && row.changed ? before(row) : ''}
            onInclude={(isIncluded) => include(row.key, isIncluded)}
          >
            <RowEditor row={row} value={values[row.key]} onChange={(value) => change(row.key, value)} />
          </ReviewLine>
        ))}
        {/* They only say what becomes of a brand without any logo. */}
        {logos.length === 0 &&
          (analysis.notices ?? []).map((notice) => (
            <p key={notice} className="field-hint">
              {t(notice)}
            </p>
          ))}
        {error && <FieldError>{t(error)}</FieldError>}
      </div>
    </Modal>
  )
}

function ReviewLine({
  row,
  label,
  before,
  onInclude,
  children,
}: {
  row: ReviewRow
  label: string
  before: string
  onInclude: (isIncluded: boolean) => void
  children: ReactNode
}): JSX.Element {
  const { t } = useLocale()
  const id = useId()
  return (
    <section className="website-review-row" aria-labelledby={id} data-left={!row.include || undefined}>
      <div className="website-review-head">
        <Checkbox checked={row.include} onChange={onInclude}>
          <span id={id}>{label}</span>
        </Checkbox>
        {!row.changed && (
          <small>
            <Icon icon={Check} size={12} />
            {t('Schon so gespeichert')}
          </small>
        )}
      </div>
      {children}
      {before && <small>{t('Bisher: {value}', { value: before })}</small>}
    </section>
  )
}

function RowEditor({
  row: { key },
  value,
  onChange,
}: {
  row: ReviewRow
  value: unknown
  onChange: (value: unknown) => void
}): JSX.Element {
  const { t } = useLocale()
  const shared = {
    label: t(REVIEW_FIELD_LABELS[key]),
    labelHidden: true,
    value: String(value ?? ''),
    onChange,
  }
  switch (key) {
    case 'benefit':
      return <TextArea {...shared} rows={4} maxLength={1000} />
    case 'topics':
      return (
        <TextArea {...shared} rows={4} hint={t('Ein Thema pro Zeile.')} error={t(topicsProblem(value))} />
      )
    case 'colors':
      return <BrandColorSwatches value={value} onChange={onChange} />
    case 'language':
      return (
        <PostLanguagePicker
          title="Sprache der Beiträge"
          value={String(value)}
          brandLanguage={String(value)}
          onChange={(code) => code && onChange(code)}
        />
      )
    case 'website':
      return <TextField {...shared} readOnly maxLength={300} />
    case 'name':
    case 'cta':
      return <TextField {...shared} maxLength={100} />
  }
}
