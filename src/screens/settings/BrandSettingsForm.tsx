import './BrandSettingsForm.css'
import { CircleCheck } from 'lucide'
import { type FormEvent, type JSX, useEffect, useState } from 'react'
import { brandSubLabel, listValue, topicsProblem } from '../../clients/brand-profile.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { getActiveWorkspace, scopedStorage } from '../../clients/workspace-scope.ts'
import { BrandColorSwatches } from '../../features/brand/BrandColorSwatches.tsx'
import { BrandWebsiteFill } from '../../features/brand/BrandWebsiteFill.tsx'
import type { BrandFacts, SettingsPageProps } from '../../features/frame/screen-props.ts'
import { ContentLanguageSetting } from '../../features/language/ContentLanguageSetting.tsx'
import { Button } from '../../kit/Button.tsx'
import { BrandAvatar } from '../../kit/brand-marks.tsx'
import { FieldError } from '../../kit/FieldError.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { TextArea, TextField } from '../../kit/TextField.tsx'
import { unlessDoubled } from '../../kit/unless-doubled.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { recordOf } from '../../models/core/json.ts'
import { LogoUpload } from './LogoUpload.tsx'

/** The profile as it is typed: topics one to a line. */
interface BrandFields {
  brand: string
  benefit: string
  contentLanguage: string
  logo: string | null
  colors: string[]
  topics: string
  cta: string
}

const fieldsOf = (brand: BrandFacts): BrandFields => ({
  brand: brand.brand ?? '',
  benefit: brand.benefit ?? '',
  contentLanguage: brand.contentLanguage,
  logo: brand.logo || null,
  colors: listValue(brand.colors),
  topics: listValue(brand.topics).join('\n'),
  cta: String(brand.cta ?? ''),
})

const comparable = (fields: BrandFields) => JSON.stringify({ ...fields, topics: listValue(fields.topics) })

/** What was typed over `base`, with the lines that others have changed there since. */
function joinEdits(
  edits: Partial<BrandFields>,
  base: Partial<BrandFields>,
  stored: BrandFields,
): Partial<BrandFields> {
  const joined = { ...edits }
  for (const name of ['benefit', 'topics'] as const) {
    const mine = edits[name]?.split('\n')
    if (!mine) continue
    const [before, theirs] = [base[name] ?? '', stored[name]].map((text) => text.split('\n').filter(Boolean))
    const kept = mine.filter((line) => theirs.includes(line) || !before.includes(line))
    const added = theirs.filter((line) => !before.includes(line) && !mine.includes(line))
    // What is typed stays last: the cursor goes there.
    joined[name] = [...added, ...kept].join('\n')
  }
  return joined
}

const UNSAVED_KEY = 'radarez:brand-edits:v1'

type Unsaved = Partial<BrandFields> & { base?: Partial<BrandFields> }

/** What was typed and not saved waits on this device, for each brand: another page, another brand or an end of the program may come between. */
function unsavedEdits(): Unsaved {
  try {
    return recordOf(JSON.parse(scopedStorage(localStorage).getItem(UNSAVED_KEY) ?? ''))
  } catch {
    return {}
  }
}

function keepUnsaved(edits: Partial<BrandFields>, base: Partial<BrandFields>, brandId: string): void {
  try {
    const storage = scopedStorage(localStorage, brandId)
    if (Object.keys(edits).length > 0) storage.setItem(UNSAVED_KEY, JSON.stringify({ ...edits, base }))
    else storage.removeItem(UNSAVED_KEY)
  } catch {
    // Without storage, it lasts as long as the page.
  }
}

/** Who the brand is: every idea, text and image draws on it. */
export function BrandSettingsForm({
  brand,
  onSave,
}: Pick<SettingsPageProps, 'brand' | 'onSave'>): JSX.Element {
  const { t } = useLocale()
  // Only what was touched is kept here, so the rest follows changes made elsewhere.
  const { id: brandId } = getActiveWorkspace()
  const [{ base: firstBase, ...firstEdits }] = useState(unsavedEdits)
  const [edits, setEdits] = useState<Partial<BrandFields>>(firstEdits)
  const stored = fieldsOf(brand)
  /** The brand as it was when what is typed here last met it. */
  const [base, setBase] = useState<Partial<BrandFields>>(firstBase ?? stored)
  useEffect(() => keepUnsaved(edits, base, brandId), [brandId, edits, base])
  const [saving, setSaving] = useState(false)
  const [saved, setSaved] = useState(false)
  const [error, setError] = useState('')
  const [asksForName, setAsksForName] = useState(false)
  // What is being saved comes back as stored, which is nobody else's change.
  if (!saving && JSON.stringify(base) !== JSON.stringify(stored)) {
    setBase(stored)
    setEdits(joinEdits(edits, base, stored))
  }
  const fields = { ...stored, ...edits }
  const isChanged = comparable(fields) !== comparable(stored)
  const drop = (isDone: (name: keyof BrandFields, value: unknown) => boolean) =>
    setEdits((before) =>
      Object.fromEntries(
        Object.entries(before).filter(([name, value]) => !isDone(name as keyof BrandFields, value)),
      ),
    )
  const edit = (change: Partial<BrandFields>) => {
    setEdits((before) => ({ ...before, ...change }))
    setSaved(false)
  }
  // What reads as it is stored is no edit: it would take back what another window changes later.
  const isStored = (name: keyof BrandFields, value: unknown) =>
    JSON.stringify(value) === JSON.stringify(stored[name])
  if (Object.entries(edits).some(([name, value]) => isStored(name as keyof BrandFields, value)))
    drop(isStored)

  // Those that are stored hold up nothing else, as one with a comma, which reads as two here.
  const topicsError = edits.topics === undefined ? '' : topicsProblem(edits.topics)
  const save = async (event: FormEvent) => {
    event.preventDefault()
    if (saving || !isChanged) return
    setAsksForName(!fields.brand.trim())
    if (!fields.brand.trim() || topicsError) return
    setSaving(true)
    setError('')
    setSaved(false)
    try {
      // The rest may have been changed elsewhere since this window heard of it.
      await onSave({ ...edits, ...(edits.topics === undefined ? {} : { topics: listValue(edits.topics) }) })
      setBase(fields)
      // What was typed meanwhile stays.
      drop((name, value) => value === fields[name])
      setSaved(true)
    } catch (reason) {
      setError(messageOf(reason) || 'Die Einstellungen konnten nicht gespeichert werden.')
    }
    setSaving(false)
  }
  const sub = brandSubLabel({ website: brand.website, channels: getActiveWorkspace().channels }, t)
  return (
    <form className="settings-section" noValidate onSubmit={save}>
      <header className="settings-head">
        <div>
          <h2>{t('Marke')}</h2>
          <p>{t('Gilt für jede Idee, jeden Text und jedes Bild.')}</p>
        </div>
      </header>
      <div className="brand-identity">
        <BrandAvatar name={fields.brand} logo={fields.logo} className="av brand-identity-mark" />
        <div>
          <strong>{fields.brand || t('Deine Marke')}</strong>
          {sub && <small>{sub}</small>}
        </div>
        <LogoUpload
          onSaved={(logo) => {
            // Until this window hears of it.
            edit({ logo })
            setSaved(true)
          }}
        />
        {(fields.logo || stored.logo) && (
          <Button
            look="plain"
            onClick={unlessDoubled(() =>
              fields.logo ? edit({ logo: null }) : drop((name) => name === 'logo'),
            )}
          >
            {t(fields.logo ? 'Logo entfernen' : 'Rückgängig')}
          </Button>
        )}
      </div>
      <BrandWebsiteFill
        key={brand.website}
        // What was typed would be replaced, too. The brand's language here is that of the open draft.
        current={{ ...brand, ...fields, topics: listValue(fields.topics), language: brand.brandLanguage }}
        onApply={async (patch) => {
          setError('')
          await onSave(patch)
          // Chosen just now, it stands above what was typed before.
          drop((name) => name in patch)
          setSaved(true)
        }}
      />
      <TextField
        label={t('Name')}
        required
        maxLength={100}
        error={asksForName && !fields.brand.trim() && t('Gib deiner Marke einen Namen.')}
        value={fields.brand}
        onChange={(value) => edit({ brand: value })}
      />
      <TextArea
        label={t('Für wen und wie es klingt')}
        maxLength={1000}
        placeholder={t(
          'Zum Beispiel: Für Menschen, die im Alltag Ruhe suchen. Kurze, warme Texte ohne Werbedruck.',
        )}
        value={fields.benefit}
        onChange={(benefit) => edit({ benefit })}
      />
      <div className="field">
        <ContentLanguageSetting
          value={fields.contentLanguage}
          onChange={(contentLanguage) => edit({ contentLanguage })}
        />
        <p className="field-hint">
          {t('Automationen behalten ihre Sprache. Du änderst sie dort unter „Look“.')}
        </p>
      </div>
      <TextArea
        label={t('Themen')}
        placeholder={t('Ein Thema pro Zeile, zum Beispiel: Morgenroutine')}
        error={t(topicsError)}
        value={fields.topics}
        onChange={(topics) => edit({ topics })}
      />
      <TextField
        label={t('Aufforderung')}
        maxLength={100}
        placeholder={t('Zum Beispiel: Jetzt kostenlos testen')}
        value={fields.cta}
        onChange={(cta) => edit({ cta })}
      />
      <div className="field">
        <span className="field-label">{t('Farben')}</span>
        <BrandColorSwatches value={fields.colors} onChange={(colors) => edit({ colors })} />
      </div>
      <p className="settings-note">
        {t(
          'Die Vorlagensuche folgt deinem Suchbegriff. Deine Marke prägt alles, was du erstellst und anpasst.',
        )}
      </p>
      {error && isChanged && <FieldError>{t(error)}</FieldError>}
      <div className="settings-actions">
        {saved && !isChanged && (
          <p className="settings-saved" role="status">
            <Icon icon={CircleCheck} />
            {t('Deine Marke ist gespeichert.')}
          </p>
        )}
        <Button look="primary" type="submit" busy={saving} disabled={!isChanged}>
          {t(saving ? 'Wird gespeichert …' : 'Speichern')}
        </Button>
      </div>
    </form>
  )
}
