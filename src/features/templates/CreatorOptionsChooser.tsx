import './CreatorOptionsChooser.css'
import { MapPin } from 'lucide'
import { type JSX, useId, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { PictureChoice, PictureChoices } from '../../kit/PictureChoice.tsx'
import { TextArea } from '../../kit/TextField.tsx'
import {
  CREATOR_MOODS,
  type CreatorOptions,
  type CreatorPeople,
  normalizeCreatorOptions,
} from '../../models/creator/creator-looks.ts'
import { moodSwatch, peopleChoicePhotos } from '../../models/creator/preview-deck.ts'

const PEOPLE_CHOICES: readonly { id: CreatorPeople; label: string }[] = [
  { id: 'mixed', label: 'Menschen & Motive' },
  { id: 'people', label: 'Wiederkehrende Figuren' },
  { id: 'none', label: 'Ohne Menschen' },
]
const LENGTH = 700

/** What generated photos show: their mood, who is on them, and where. */
export function CreatorOptionsChooser({
  value,
  onChange,
  topic = '',
}: {
  value: CreatorOptions
  onChange: (options: CreatorOptions) => void
  topic?: string
}): JSX.Element {
  const { t } = useLocale()
  const id = useId()
  const options = normalizeCreatorOptions(value)
  const [hasPlace, setHasPlace] = useState(false)
  // An idea from the phone may bring one along.
  if (options.scene && !hasPlace) setHasPlace(true)
  const change = (part: Partial<CreatorOptions>) => onChange({ ...value, ...part })
  const optional = <span className="creator-options-optional">{t('Optional')}</span>
  return (
    <div className="creator-options">
      <div>
        <p className="creator-options-title" id={`${id}-mood`}>
          {t('Stimmung')}
        </p>
        <PictureChoices labelledBy={`${id}-mood`} className="creator-options-row">
          {CREATOR_MOODS.map((mood) => {
            const { image, accent } = moodSwatch(mood.id, topic)
            return (
              <PictureChoice
                key={mood.id}
                look="row"
                checked={mood.id === options.mood}
                label={t(mood.label)}
                picture={
                  <>
                    <img src={image} alt="" loading="lazy" decoding="async" />
                    <span className="creator-options-accent" style={{ background: accent }} />
                  </>
                }
                onPick={() => change({ mood: mood.id })}
              />
            )
          })}
        </PictureChoices>
      </div>
      <div>
        <p className="creator-options-title" id={`${id}-people`}>
          {t('Wer soll zu sehen sein?')}
        </p>
        <PictureChoices labelledBy={`${id}-people`} className="creator-options-row creator-options-people">
          {PEOPLE_CHOICES.map((people) => (
            <PictureChoice
              key={people.id}
              look="row"
              checked={people.id === options.people}
              label={t(people.label)}
              picture={
                <span className="picture-mosaic">
                  {peopleChoicePhotos(people.id, options.mood).map((photo, index) => (
                    <img key={index} src={photo} alt="" loading="lazy" decoding="async" />
                  ))}
                </span>
              }
              onPick={() => change({ people: people.id })}
            />
          ))}
        </PictureChoices>
      </div>
      {options.people === 'people' && (
        <TextArea
          label={
            <>
              {t('Deine Figuren')} {optional}
            </>
          }
          rows={2}
          maxLength={LENGTH}
          placeholder={t(
            'Beschreibe nur, was dir wichtig ist: Personen, Kleidung und wiederkehrende Merkmale.',
          )}
          value={value.characters}
          onChange={(characters) => change({ characters })}
        />
      )}
      {hasPlace ? (
        <TextArea
          label={
            <>
              {t('Wo spielt die Geschichte?')} {optional}
            </>
          }
          aria-label={t('Szene und Umgebung')}
          rows={2}
          maxLength={LENGTH}
          placeholder={t(
            'Zum Beispiel: In einer kleinen Wohnung am Abend, beim Spaziergang im Wald, in einer alten Kirche …',
          )}
          value={value.scene}
          onChange={(scene) => change({ scene })}
        />
      ) : (
        <Button
          look="plain"
          size="compact"
          icon={MapPin}
          className="creator-options-place"
          onClick={() => setHasPlace(true)}
        >
          {t('Ort festlegen')}
        </Button>
      )}
    </div>
  )
}
