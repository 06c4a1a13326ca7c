/*
 * Edits the sound of the video project, and the fades of picture and sound. The sections share no
 * state with each other but the project from useStudio, and they write to it through change. A
 * click or a slider passes a project built from the rendered one; beat detection and upload pass a
 * function instead, because the project may have changed while they waited for the server.
 */
import './AudioInspector.css'
import { Mic, Upload, X } from 'lucide'
import { type JSX, type ReactNode, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { detectBeats, uploadVoiceOver } from '../../clients/video-studio-client.ts'
import { Button } from '../../kit/Button.tsx'
import { FileDrop } from '../../kit/FileDrop.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { CollapsibleSection } from '../../kit/inspector/CollapsibleSection.tsx'
import { SegmentedControl } from '../../kit/inspector/SegmentedControl.tsx'
import { RangeRow } from '../../kit/inspector/SliderNumberField.tsx'
import { SwitchRow } from '../../kit/inspector/SwitchRow.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { showToast } from '../../kit/toast-stack.ts'
import { getFormattingLocale } from '../../locales/translate.ts'
import { AppError, messageOf } from '../../models/core/app-error.ts'
import { spokenText } from '../../models/video/captions/caption-text.ts'
import { fitToBeats } from '../../models/video/music-choice.ts'
import {
  type AudioMix,
  beatsOf,
  commit,
  type ProjectFades,
  type ProjectVoiceOver,
  projectDurationMs,
  type VideoProject,
  VOICE_OVER_MAX_BYTES,
} from '../../models/video/video-project.ts'
import type { ReadingPace } from '../../models/video/video-suggestion.ts'
import {
  isVoiceAlone,
  withVoiceAlone,
  withVoiceOver,
  withVoiceStart,
} from '../../models/video/voice-alone.ts'
import { useStudio } from './studio-context.ts'

/**
 * The labels are German source texts, translated when drawn. With "as const" the values stay
 * literals that fit ReadingPace.
 */
const PACES = [
  { value: 'slow', label: 'Ruhig' },
  { value: 'balanced', label: 'Ausgewogen' },
  { value: 'fast', label: 'Zügig' },
] as const

/**
 * Replaces only the given fields and keeps the rest of the audio. Null is a value here, too: {
 * beats: null } removes the beats.
 */
const withAudio = (project: VideoProject, fields: Partial<VideoProject['audio']>): VideoProject =>
  commit(project, { audio: { ...project.audio, ...fields } })

/**
 * One decimal at all times, in the user's number format: 2000 becomes "2,0" in German.
 */
const secondsText = (ms: number): string =>
  (ms / 1000).toLocaleString(getFormattingLocale(), { minimumFractionDigits: 1, maximumFractionDigits: 1 })

/** What is heard, and how the cuts follow it. */
export function AudioInspector({ children }: { children: ReactNode }): JSX.Element {
  // The two places for Recording are separate slots to React, so it is mounted anew when it moves,
  // and an upload's busy state inside it starts over.
  const { isVoiceMissing } = useStudio()
  return (
    <>
      {/* First what has to be put right. */}
      {isVoiceMissing && <Recording />}
      <section className="video-section">{children}</section>
      <Beats />
      {!isVoiceMissing && <Recording />}
      <section className="video-section">
        <Mix />
      </section>
    </>
  )
}

/**
 * Finds the beats of the sound and fits the slides to them. The markers are kept in the project,
 * so the section shows the pace and the fitting once they are there.
 */
function Beats(): JSX.Element {
  const { t } = useLocale()
  const { project, slides, change } = useStudio()
  // Not part of the project: choosing a pace changes nothing until the slides are fitted to the
  // beats.
  const [pace, setPace] = useState<ReadingPace>('balanced')
  const [isBusy, setIsBusy] = useState(false)
  const { music, voiceOver, beats } = project.audio

  const detect = async () => {
    // Music comes first; the voice-over is listened to only when there is none.
    const source = music ?? (voiceOver && { voiceOverId: voiceOver.fileId })
    if (!source) return showToast('Erst Musik wählen.')
    setIsBusy(true)
    try {
      const found = await detectBeats(source)
      // Markers up to 30 seconds past the end are kept, so a film that grows a little still has
      // some. For a film of 20 seconds, those up to 50,000 ms stay.
      const markersMs = found.markersMs.filter((beat) => beat <= projectDurationMs(project) + 30_000)
      // Leaves the project untouched; the finally block still frees the button after this return.
      if (markersMs.length === 0) return showToast('Hier ist kein gleichmäßiger Takt zu hören.')
      const { bpm, sourceKey } = found
      // Beats of a track that was replaced meanwhile would cut the film to the wrong music.
      change((now) =>
        now.audio.music?.trackId === music?.trackId && now.audio.voiceOver?.fileId === voiceOver?.fileId
          ? withAudio(now, { beats: { bpm, sourceKey, markersMs } })
          : now,
      )
    } catch (error) {
      showToast({ message: messageOf(error), tone: 'warn' })
    } finally {
      setIsBusy(false)
    }
  }
  // An empty list counts as no beats, which brings back the button to detect them.
  const hasBeats = beats !== null && beats.markersMs.length > 0
  return (
    <section className="video-section">
      <header>
        <h3>{t('Beats')}</h3>
        {hasBeats && <small>{Math.round(beats.bpm)} BPM</small>}
      </header>
      {hasBeats ? (
        <>
          <SegmentedControl
            label={t('Tempo')}
            className="segmented-full"
            options={PACES.map(({ value, label }) => ({ value, label: t(label) }))}
            value={pace}
            onChange={setPace}
          />
          <div className="video-actions">
            <Button
              size="compact"
              onClick={() => change(fitToBeats(project, slides, beatsOf(project), pace))}
            >
              {t('An Beat anpassen')}
            </Button>
            <Button size="compact" look="plain" onClick={() => change(withAudio(project, { beats: null }))}>
              {t('Beats entfernen')}
            </Button>
          </div>
        </>
      ) : (
        <div className="video-actions">
          <Button size="compact" busy={isBusy} disabled={!music && !voiceOver} onClick={() => void detect()}>
            {t('Beats erkennen')}
          </Button>
        </div>
      )}
    </section>
  )
}

/**
 * A missing recording shows both parts: its fields, with the name and the start that are still
 * known, and the drop area for a new file.
 */
function Recording(): JSX.Element {
  const { t } = useLocale()
  const { project, isVoiceMissing } = useStudio()
  const { voiceOver } = project.audio
  return (
    <section className="video-section">
      <h3>{t('Eigene Aufnahme oder Musik')}</h3>
      {voiceOver && <VoiceOverFields voiceOver={voiceOver} />}
      {(!voiceOver || isVoiceMissing) && <VoiceOverDrop />}
    </section>
  )
}

/**
 * The slider counts in seconds, the project in whole milliseconds, hence the rounding. The latest
 * start is half a second before the end: a film of 12,000 ms allows up to 11.5. Below 500 ms the
 * maximum is held at 0, as it would be negative otherwise.
 */
function VoiceOverFields({ voiceOver }: { voiceOver: ProjectVoiceOver }): JSX.Element {
  const { t } = useLocale()
  const { project, isVoiceMissing, change, gesture } = useStudio()
  const { name, durationMs, offsetMs } = voiceOver
  return (
    <>
      <div className="voice-over">
        <Icon icon={Mic} size={16} />
        <span>
          <b>{name}</b>
          <small>{isVoiceMissing ? t('Voice-over fehlt.') : `${secondsText(durationMs)} s`}</small>
        </span>
        <IconButton
          size="compact"
          icon={X}
          label={t('Voice-over entfernen')}
          onClick={() => change(withAudio(project, { voiceOver: null }))}
        />
      </div>
      <SwitchRow
        label={t('Ohne zusätzliche Musik')}
        checked={isVoiceAlone(project)}
        onChange={(wanted) => change(withVoiceAlone(project, wanted))}
      />
      <RangeRow
        label={t('Startpunkt')}
        display={`${secondsText(offsetMs)} s`}
        min={0}
        max={Math.max(0, projectDurationMs(project) - 500) / 1000}
        step={0.1}
        value={offsetMs / 1000}
        gesture={gesture}
        onChange={(seconds) => change(withVoiceStart(project, Math.round(seconds * 1000)))}
      />
    </>
  )
}

function VoiceOverDrop(): JSX.Element {
  const { t } = useLocale()
  const { slides, change } = useStudio()
  // The hidden input is also given to FileDrop as its chooser, so dropped and chosen files both
  // end in upload.
  const input = useRef<HTMLInputElement>(null)
  const [isBusy, setIsBusy] = useState(false)

  const upload = async (file: File | undefined) => {
    // Nothing arrives when no file was chosen, and a second file during an upload is ignored.
    if (!file || isBusy) return
    setIsBusy(true)
    try {
      // Thrown inside the try, so a bad file takes the same way as a failed upload: a toast, and
      // the area is free again.
      if (file.size === 0) throw new AppError('Bitte eine Audiodatei wählen.')
      // Only to read it would hold up the whole page.
      if (file.size > VOICE_OVER_MAX_BYTES) throw new AppError('Datei zu groß (max. 80 MB).')
      const { fileId, name, durationMs, media } = await uploadVoiceOver(file)
      change((now) => {
        // It takes the place of one that was lost.
        const offsetMs = now.audio.voiceOver?.offsetMs ?? 0
        const said = spokenText(slides)
        return withVoiceOver(now, { fileId, name, durationMs, media, offsetMs, said })
      })
    } catch (error) {
      showToast({ message: messageOf(error), tone: 'warn' })
    } finally {
      setIsBusy(false)
    }
  }
  return (
    <>
      <FileDrop
        className="voice-over-drop"
        disabled={isBusy}
        chooser={input}
        onFiles={([file]) => void upload(file)}
      >
        {isBusy ? <Spinner size={18} /> : <Icon icon={Upload} size={18} />}
        <b>{t('Audiodatei hierher ziehen')}</b>
        <small>{t('Sprache oder eigene Musik · MP3, M4A, WAV')}</small>
      </FileDrop>
      <input
        ref={input}
        type="file"
        accept="audio/*,.m4a,.qta,.mp3,.wav,.aiff,.caf"
        hidden
        onChange={(event) => {
          // Has to come before the value is cleared, since that empties the list of files as well.
          const [file] = event.currentTarget.files ?? []
          // The same file can then be chosen again.
          event.currentTarget.value = ''
          void upload(file)
        }}
      />
    </>
  )
}

/**
 * Each entry becomes a slider, in this order. The key type ties the first part to a real field of
 * the fades.
 */
const FADES: readonly [keyof ProjectFades, string][] = [
  ['videoInMs', 'Bild Anfang'],
  ['videoOutMs', 'Bild Ende'],
  ['audioInMs', 'Ton Anfang'],
  ['audioOutMs', 'Ton Ende'],
]

function Mix(): JSX.Element {
  const { t } = useLocale()
  const { project, change, gesture } = useStudio()
  const { audio, fades } = project
  // Merges on two levels: without the inner spread, a new music volume would drop the voice volume
  // and the normalizing.
  const setMix = (fields: Partial<AudioMix>) =>
    change(withAudio(project, { mix: { ...audio.mix, ...fields } }))
  // The field is both read and written by its name, so one function serves both volumes. Only
  // values above zero need a sign added: 3 shows as "+3 dB", 0 as "0 dB", and -4.5 brings its own.
  const volume = (label: string, field: 'musicDb' | 'voiceDb') => {
    const value = audio.mix[field]
    return (
      <RangeRow
        label={t(label)}
        display={`${value > 0 ? '+' : ''}${value} dB`}
        min={-20}
        max={6}
        step={0.5}
        value={value}
        gesture={gesture}
        onChange={(db) => setMix({ [field]: db })}
      />
    )
  }
  // The fades lie beside the audio in the project, so their sliders commit them directly instead
  // of using withAudio. They run from 0 to 2 seconds and are stored in milliseconds: 1.5 becomes
  // 1500, and the other three fades are kept by the spread.
  return (
    <CollapsibleSection title={t('Mehr')} remember="video.audio.more" defaultOpen={false}>
      <h4 className="video-field-name">{t('Lautstärke')}</h4>
      {volume('Musik', 'musicDb')}
      {volume('Stimme', 'voiceDb')}
      <SwitchRow
        label={t('Lautheit angleichen (−14 LUFS)')}
        checked={audio.mix.normalize}
        onChange={(normalize) => setMix({ normalize })}
      />
      <h4 className="video-field-name">{t('Blenden')}</h4>
      {FADES.map(([field, label]) => (
        <RangeRow
          key={field}
          label={t(label)}
          display={`${secondsText(fades[field])} s`}
          min={0}
          max={2}
          step={0.1}
          value={fades[field] / 1000}
          gesture={gesture}
          onChange={(seconds) =>
            change(commit(project, { fades: { ...fades, [field]: Math.round(seconds * 1000) } }))
          }
        />
      ))}
    </CollapsibleSection>
  )
}
