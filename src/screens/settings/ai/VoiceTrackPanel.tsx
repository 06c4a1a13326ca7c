import { Volume2 } from 'lucide'
import { type FormEvent, type JSX, useEffect, useEffectEvent, useState } from 'react'
import { useAiSetup } from '../../../clients/ai-setup.ts'
import { apiRequest } from '../../../clients/json-request.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { useKeptText } from '../../../clients/use-kept-state.ts'
import {
  keptVoice,
  lastSpoken,
  settleFailure,
  speak,
  type VoiceTrack,
} from '../../../clients/voice-tracks.ts'
import { Button } from '../../../kit/Button.tsx'
import { FieldError } from '../../../kit/FieldError.tsx'
import { Select } from '../../../kit/Select.tsx'
import { TextArea } from '../../../kit/TextField.tsx'
import { AppError, messageOf } from '../../../models/core/app-error.ts'

/** ElevenLabs takes back those that it gave to everybody, and free accounts can't get others. */
const NO_VOICES =
  'In deinem ElevenLabs-Konto ist keine Stimme. Füge dort unter „Voices“ eine hinzu; kostenlose Konten brauchen dafür ein Abo.'

/** Tries out a voice of the user's own ElevenLabs account. */
export function VoiceTrackPanel({ configured }: { configured: boolean }): JSX.Element {
  const { t } = useLocale()
  const preferences = useAiSetup().catalog?.preferences as
    | { voiceId?: string; voiceModel?: string }
    | undefined
  const [voices, setVoices] = useState<readonly { id: string; name: string }[]>([])
  const [last] = useState(lastSpoken)
  const [kept] = useState(keptVoice)
  const { wish } = last ?? kept ?? {}
  const [voiceId, setVoiceId] = useKeptText('voice to try', wish?.voiceId ?? preferences?.voiceId ?? '')
  const [text, setText] = useKeptText('text to speak', wish?.text ?? '')
  const [track, setTrack] = useState<VoiceTrack | undefined>(kept?.track)
  /** What the track says. */
  const [said, setSaid] = useState(kept?.wish.text)
  const [busy, setBusy] = useState('')
  const [error, setError] = useState('')

  const run = async (what: string, action: () => Promise<void>) => {
    if (busy) return
    setBusy(what)
    setError('')
    try {
      await action()
    } catch (reason) {
      setError(messageOf(reason))
    }
    setBusy('')
  }
  const loadVoices = () =>
    run('voices', async () => {
      const answer = await apiRequest<{ voices?: { id: string; name: string }[] }>('ai/voices')
      const found = answer.voices ?? []
      setVoices(found)
      if (found.length === 0) throw new AppError(NO_VOICES)
    })
  const awaitTrack = (spoken: Promise<VoiceTrack>, script: string) =>
    run('track', async () => {
      setTrack(await spoken)
      setSaid(script)
    })
  const takeUp = useEffectEvent(() => last?.track && awaitTrack(last.track, last.wish.text))
  useEffect(() => void takeUp(), [])
  useEffect(() => {
    if (error) settleFailure()
  }, [error])
  const create = (event: FormEvent) => {
    event.preventDefault()
    if (!text.trim() || !voiceId || busy) return
    void awaitTrack(speak({ text, voiceId, model: preferences?.voiceModel ?? '' }), text)
  }
  const isKnown = voices.some(({ id }) => id === voiceId)
  return (
    <div className="voice-panel">
      <p className="settings-note">
        {t('Eine Sprachspur entsteht erst, wenn du sie startest. ElevenLabs rechnet direkt mit dir ab.')}
      </p>
      <Button
        size="compact"
        disabled={!configured}
        busy={busy === 'voices'}
        onClick={() => void loadVoices()}
      >
        {t(busy === 'voices' ? 'Stimmen werden geladen …' : 'Stimmen laden')}
      </Button>
      {configured && (
        <form onSubmit={create}>
          <Select
            label={t('Stimme')}
            value={voiceId}
            options={[
              { value: '', label: t('Stimme wählen') },
              // Chosen earlier; its name comes with the list.
              ...(voiceId && !isKnown ? [{ value: voiceId, label: voiceId }] : []),
              ...voices.map(({ id, name }) => ({ value: id, label: name })),
            ]}
            onChange={setVoiceId}
          />
          <TextArea
            label={t('Sprechtext')}
            rows={4}
            maxLength={20_000}
            placeholder={t('Schreibe den Text für deine Sprachspur …')}
            value={text}
            onChange={setText}
          />
          <Button type="submit" icon={Volume2} busy={busy === 'track'} disabled={!text.trim() || !voiceId}>
            {t('Sprachspur erzeugen')}
          </Button>
        </form>
      )}
      {error && <FieldError>{t(error)}</FieldError>}
      {track && busy !== 'track' && (
        <div className="voice-track" role="status">
          {!error && said === text && t('Sprachspur erstellt.')}
          {/* biome-ignore lint/a11y/useMediaCaption: the user has just typed what it says */}
          <audio controls src={track.url} />
          <a className="text-link" href={track.url} download={`${t(track.name)}.mp3`}>
            {t('Audio herunterladen')}
          </a>
        </div>
      )}
    </div>
  )
}
