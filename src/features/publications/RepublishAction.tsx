import { Send } from 'lucide'
import { type JSX, useEffect, useEffectEvent, useRef, useState } from 'react'
import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import {
  invalidatePublicationHistory,
  peekPublicationHistory,
} from '../../clients/publication-history-client.ts'
import { dispatchRepublish, republishAvailability } from '../../clients/publication-recovery.ts'
import { openSetup } from '../../clients/setup-marks.ts'
import { useYouTubeAccounts } from '../../clients/use-youtube-accounts.ts'
import { activeWorkspaceId, isValidRequestId, requestId } from '../../clients/workspace-scope.ts'
import { readYouTubeAccounts } from '../../clients/youtube-accounts-client.ts'
import { Button, type ButtonLook } from '../../kit/Button.tsx'
import { InfoTip } from '../../kit/InfoTip.tsx'
import { Segmented } from '../../kit/Segmented.tsx'
import { isUnseen } from '../../kit/second-press.ts'
import { showToast } from '../../kit/toast-stack.ts'

import { AppError } from '../../models/core/app-error.ts'

import { recordOf } from '../../models/core/json.ts'
import { platformName } from '../../models/publishing/channel-capabilities.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import type { InstagramMediaType } from '../../models/publishing/preview-targets.ts'
import { newsUntil } from '../../models/publishing/publication-evidence.ts'
import { setupErrorMessage } from '../channels/account-setup.ts'
import { startedPublication } from './publication-events.ts'
import {
  exchangedAccounts,
  exchangedChannel,
  LACKS_ACCOUNT,
  republishAccountTargets,
} from './republish-accounts.ts'
import { gotNoAnswer } from './unclear-outcome.ts'

// A click makes one wish with an id. Until the answer is known, every further click repeats the same wish, also
// after a reload: the service then answers with the attempt that it made, and nothing goes out twice.

interface Wish {
  id: string
  format: InstagramMediaType
  /** What its person knew of the brand's posts. */
  knownUntil?: number | undefined
}

const formatOf = ({ instagramMediaType, channels }: ListedPublication): InstagramMediaType =>
  (instagramMediaType ?? channels?.instagram?.mediaType) === 'reel' ? 'reel' : 'carousel'

const storageKey = (key: string) => `dividaro:republish:${key}`

/** Where the browser keeps nothing, a wish lasts as long as the page. */
const wishes = new Map<string, Wish>()

function readWish(key: string, stored: InstagramMediaType): Wish | null {
  const known = wishes.get(key)
  if (known) return known
  try {
    const text = localStorage.getItem(storageKey(key))
    if (!text) return null
    const isRecord = text.startsWith('{')
    const wish = isRecord ? recordOf(JSON.parse(text)) : { id: text, format: stored }
    const { id, format } = wish
    const knownUntil = Number(wish.knownUntil) || undefined
    const isWish = isValidRequestId(id) && (format === 'carousel' || format === 'reel')
    return isWish ? { id, format, knownUntil } : null
  } catch {
    return null
  }
}

function keepWish(key: string, wish: Wish | null): void {
  if (wish) wishes.set(key, wish)
  else wishes.delete(key)
  try {
    if (wish) localStorage.setItem(storageKey(key), JSON.stringify(wish))
    else localStorage.removeItem(storageKey(key))
  } catch {
    // It is known here.
  }
}

/** Nothing was made of the wish, so the next one may be another. An earlier try may still be in the making. */
const isRefused = (failure: unknown): boolean =>
  failure instanceof AppError &&
  failure.status !== undefined &&
  failure.status >= 400 &&
  failure.status < 500 &&
  failure.code !== 'prepare-busy'

/** Posts the attempt again on the chosen channels. */
export function RepublishAction({
  job,
  channels,
  blocked,
  look = 'primary',
  onLeave,
  onResult,
}: {
  job: ListedPublication
  channels: readonly string[]
  /** Something must be confirmed first. */
  blocked: boolean
  look?: ButtonLook
  /** The accounts are about to open: what floats over the page would cover them. */
  onLeave?: () => void
  onResult: (publication: ListedPublication) => void
}): JSX.Element {
  const { t } = useLocale()
  const workspaceId = activeWorkspaceId()
  const { disabled } = republishAvailability(job, channels, workspaceId)
  const key = [workspaceId, job.id, job.fingerprint, channels.join()].join(':')
  const [running, setRunning] = useState(false)
  const [chosenFormat, setFormat] = useState(() => formatOf(job))
  // What a wish without an answer stands for can't change any more.
  const pending = readWish(key, formatOf(job))
  const format = pending?.format ?? chosenFormat
  const [error, setError] = useState({ of: '', text: '', lacksAccount: false })
  const hasShort = channels.includes('youtube')
  const { known } = useYouTubeAccounts(workspaceId, hasShort)
  const otherChannel = hasShort && known && exchangedChannel(job, known)
  /** Whoever leaves the page still wants what was asked for; another selection is another wish. */
  const current = useRef(key)
  const [others, setOthers] = useState({ of: '', names: '' })
  const lookForOthers = useEffectEvent(async (of: string) => {
    const names = await exchangedAccounts(job, channels, workspaceId)
    if (current.current === of) setOthers({ of, names: names.join(', ') })
  })
  /** Somebody else may send it while the choice stands here, as on a phone that was put away. */
  const knownUntil = useRef<number>(undefined)
  const present = () => newsUntil([job, ...(peekPublicationHistory(workspaceId) ?? [])])
  const choose = useEffectEvent(() => {
    knownUntil.current = present()
  })
  useEffect(() => {
    current.current = key
    choose()
    void lookForOthers(key)
    return desktopBridge()?.onAccountPreflight?.(() => void lookForOthers(key))
  }, [key])
  /** Whoever goes on to another page still wants the post sent. */
  const isShown = useRef(true)
  useEffect(() => {
    isShown.current = true
    return () => {
      isShown.current = false
    }
  }, [])

  async function republish(): Promise<void> {
    const askedAt = Date.now()
    const isCurrent = () => activeWorkspaceId() === workspaceId && current.current === key
    setRunning(true)
    setError({ of: key, text: '', lacksAccount: false })
    const wish = pending ?? {
      id: requestId(),
      format,
      knownUntil: knownUntil.current ?? present(),
    }
    keepWish(key, wish)
    try {
      const accountTargets = await republishAccountTargets(job, channels, workspaceId)
      const shorts = hasShort && (known ?? (await readYouTubeAccounts({ workspaceId })))
      const result = await dispatchRepublish({
        source: job,
        channels,
        requestId: wish.id,
        knownUntil: wish.knownUntil,
        askedAt,
        workspaceId,
        instagramMediaType: wish.format,
        accountTargets,
        youtubeChannelId: shorts ? exchangedChannel(job, shorts)?.channelId : undefined,
        request: (path, body) =>
          apiRequest(path, body, {
            workspaceId,
            timeoutMs: 60_000,
            failure: 'Der Versuch konnte nicht gestartet werden.',
          }),
        publishNative: desktopBridge()?.publishPublication,
        isCurrent,
      })
      keepWish(key, null)
      invalidatePublicationHistory(workspaceId)
      // Elsewhere the activity list tells of it, and nobody is called away.
      if (!isShown.current) return
      if (result.id && (result.status === 'publishing' || result.mobileAccepted))
        startedPublication(result.id)
      if (isCurrent()) onResult(result)
    } catch (failure) {
      const { publicationId, isUnsent, hasEnded } = recordOf(failure instanceof AppError && failure.details)
      const isFound = typeof publicationId === 'string' && isCurrent()
      const lacksAccount = failure instanceof AppError && failure.code === LACKS_ACCOUNT
      const isNeverAsked = lacksAccount && !pending
      // A phone's wish that has ended would only fail again. Where it left a post, its person goes on there.
      if (isRefused(failure) || isNeverAsked || (hasEnded && (isFound || !publicationId))) keepWish(key, null)
      const refusal = isUnsent
        ? 'Ein früherer Versuch wartet noch. Sende ihn oder lege ihn in den Papierkorb.'
        : setupErrorMessage(
            failure,
            'Der Versuch konnte nicht gestartet werden. Klick noch einmal, um denselben Auftrag zu prüfen.',
          )
      const text = gotNoAnswer(failure)
        ? 'Die Antwort dauert zu lange. Klick noch einmal, um denselben Auftrag zu prüfen.'
        : refusal
      // The attempt is there, and says what can be done with it.
      if (isFound) {
        knownUntil.current = undefined
        invalidatePublicationHistory(workspaceId)
        showToast({ id: 'republish', tone: 'error', message: text })
        return onResult({ id: publicationId })
      }
      setError({ of: key, text, lacksAccount })
      if (!isShown.current) showToast({ message: text, tone: 'error' })
    } finally {
      setRunning(false)
    }
  }

  const isFixed = disabled || running || pending !== null
  const [first = ''] = channels
  const name = platformName(first)
  const label =
    channels.length === 0
      ? t('Wähle einen Kanal aus')
      : channels.length === 1
        ? t('{v0} erneut veröffentlichen', { v0: name })
        : t('Auf {v0} Kanälen erneut veröffentlichen', { v0: channels.length })
  return (
    <div className="post-again-send">
      {channels.includes('instagram') && (
        <div className="post-again-format">
          {t('Instagram-Format')}
          <InfoTip id="publish.instagramFormat" />
          <Segmented
            compact
            onPanel
            label={t('Instagram-Format für die nächste Veröffentlichung')}
            value={format}
            options={[
              { value: 'carousel', label: t('Karussell'), disabled: isFixed },
              { value: 'reel', label: t('Reel'), disabled: isFixed },
            ]}
            onChange={setFormat}
          />
        </div>
      )}
      {channels.includes('instagram') && format === 'reel' && !job.videoProject && (
        <p className="post-again-note">
          {t('Das Reel entsteht aus den Slides dieses Beitrags, nicht aus einem Film aus dem Video-Studio.')}
        </p>
      )}
      {otherChannel && (
        <p className="post-again-note">
          {t('Der Short geht an den jetzt verbundenen Kanal: {channel}', {
            channel: otherChannel.title || otherChannel.channelId,
          })}
        </p>
      )}
      {others.of === key && others.names && (
        <p className="post-again-note">
          {t('Der Beitrag geht an das jetzt verbundene Konto: {account}', { account: others.names })}
        </p>
      )}
      {running && (
        <p className="post-again-note" role="status">
          {t('Wird erneut veröffentlicht …')}
        </p>
      )}
      {error.of === key && error.text && (
        <p className="recovery-error" role="alert">
          {t(error.text)}
        </p>
      )}
      {error.of === key && error.lacksAccount && (
        <Button
          onClick={() => {
            onLeave?.()
            openSetup('channels')
          }}
        >
          {t('Konten verwalten')}
        </Button>
      )}
      <Button
        look={look}
        icon={Send}
        busy={running}
        disabled={disabled || blocked || channels.length === 0}
        title={disabled ? t('Ein Versand läuft noch oder gehört zu einer anderen Marke.') : undefined}
        onClick={() => isUnseen() || void republish()}
      >
        {label}
      </Button>
    </div>
  )
}
