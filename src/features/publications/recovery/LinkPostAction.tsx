import './recovery.css'
import { ArrowUpRight, Link } from 'lucide'
import { type FormEvent, type JSX, useRef, useState } from 'react'
import { desktopBridge } from '../../../clients/desktop-bridge.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { invalidatePublicationHistory } from '../../../clients/publication-history-client.ts'
import { Button } from '../../../kit/Button.tsx'
import { Popover } from '../../../kit/floating/Popover.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { TextField } from '../../../kit/TextField.tsx'
import { CLOCK_TIME, getFormattingLocale } from '../../../locales/translate.ts'
import { parsePostLink } from '../../../models/discover/post-link.ts'
import { platformName } from '../../../models/publishing/channel-capabilities.ts'
import type { ListedPublication } from '../../../models/publishing/listed-publication.ts'
import { setupErrorMessage } from '../../channels/account-setup.ts'
import { updatedPublication } from '../publication-events.ts'

const refusals = new Map<unknown, string>([
  ['short-link', 'Kurzlinks gehen noch nicht. Öffne ihn einmal und kopiere die volle Adresse.'],
  ['url', 'Das ist kein Link zu einem Beitrag dieses Kontos.'],
  ['account', 'Dieser Beitrag gehört zu einem anderen Konto.'],
  ['caption', 'Die Beschreibung dieses Beitrags passt nicht zur Freigabe.'],
])
const NOT_CHECKED = 'Der Beitrag ließ sich nicht prüfen. Versuche es noch einmal.'

interface RecentPost {
  id?: string
  url: string
  createdAt?: string | null
}

/** Ties a post that is out already to an unclear channel. Nothing is sent. */
export function LinkPostAction({
  job,
  channel,
  onLinked,
}: {
  job: ListedPublication
  channel: string
  onLinked?: (publication: ListedPublication) => void
}): JSX.Element | null {
  const { t } = useLocale()
  const button = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const [text, setText] = useState('')
  const [posts, setPosts] = useState<readonly RecentPost[] | null>(null)
  /** "list", or the address that is being looked at. */
  const [working, setWorking] = useState('')
  const [error, setError] = useState('')
  const desktop = desktopBridge()
  const isPhotoChannel = channel === 'tiktok' || channel === 'instagram'
  if (!desktop?.linkPublicationPost || !isPhotoChannel || job.transport !== 'desktop') return null
  const request = { publicationId: job.id, workspaceId: job.workspaceId || 'main', platform: channel }
  const platform = platformName(channel)

  async function work(what: string, failure: string, task: () => Promise<void>): Promise<void> {
    if (working) return
    setWorking(what)
    setError('')
    try {
      await task()
    } catch (cause) {
      setError(setupErrorMessage(cause, failure))
    } finally {
      setWorking('')
    }
  }
  const load = () =>
    work('list', 'Die letzten Beiträge ließen sich nicht laden.', async () => {
      const answer = await desktop.publicationRecentPosts?.(request)
      setPosts(Array.isArray(answer?.posts) ? (answer.posts as unknown as RecentPost[]) : [])
    })
  const check = (url: string, source: 'pasted' | 'recent') =>
    work(url, NOT_CHECKED, async () => {
      const answer = await desktop.linkPublicationPost?.({ ...request, url, source })
      if (!answer?.linked) {
        // The phone's app copies such a link, also of one's own post.
        const isShort = answer?.reason === 'url' && parsePostLink(url)?.kind === 'short'
        const reason = isShort ? 'short-link' : answer?.reason
        setError(typeof answer?.error === 'string' ? answer.error : (refusals.get(reason) ?? NOT_CHECKED))
        return
      }
      invalidatePublicationHistory(request.workspaceId)
      updatedPublication(job.id)
      setOpen(false)
      onLinked?.(answer.publication as unknown as ListedPublication)
    })
  /** Browsers show addresses without their beginning, and share buttons add words. */
  const link = parsePostLink(text)
  const pasted = link?.kind === 'post' ? link.url : text.trim()
  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (pasted) void check(pasted, 'pasted')
  }
  const nameOf = ({ createdAt, id = '' }: RecentPost) =>
    createdAt
      ? new Date(createdAt).toLocaleString(getFormattingLocale(), {
          day: 'numeric',
          month: 'short',
          ...CLOCK_TIME,
        })
      : t('Beitrag {id}', { id: id.slice(-6) })

  return (
    <>
      <Button
        ref={button}
        icon={Link}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => {
          // Whoever comes back may have posted by hand since.
          if (!open) setPosts(null)
          setOpen(!open || working !== '')
        }}
      >
        {t('Beitrag verknüpfen')}
      </Button>
      <Popover
        open={open}
        anchor={button}
        side="top"
        align="end"
        width={380}
        label={t('Beitrag verknüpfen')}
        sheetOnPhone
        sheetTitle={t('Beitrag verknüpfen')}
        onClose={() => !working && setOpen(false)}
      >
        <div className="link-post">
          <p>
            {t(
              'Ist der Beitrag auf {platform} online? Verknüpfe ihn hier. Die App prüft Konto und Beschreibung. Es wird nichts gesendet.',
              { platform },
            )}
          </p>
          <form onSubmit={submit}>
            <TextField
              label={t('Link zum Beitrag')}
              labelHidden
              placeholder={t('Link zum Beitrag einfügen')}
              value={text}
              disabled={working !== ''}
              onChange={setText}
            />
            <Button
              type="submit"
              disabled={!pasted || (working !== '' && working !== pasted)}
              busy={pasted !== '' && working === pasted}
            >
              {t('Prüfen und verknüpfen')}
            </Button>
          </form>
          {posts === null ? (
            <Button
              look="plain"
              busy={working === 'list'}
              disabled={working !== '' && working !== 'list'}
              onClick={() => void load()}
            >
              {t('Letzte Beiträge aus dem Konto laden')}
            </Button>
          ) : posts.length === 0 ? (
            <p>{t('Im Konto wurden keine Beiträge gefunden.')}</p>
          ) : (
            <ul>
              {posts.map((post) => (
                <li key={post.url}>
                  <a href={post.url} target="_blank" rel="noreferrer">
                    {nameOf(post)} <Icon icon={ArrowUpRight} size={12} />
                  </a>
                  <Button
                    size="compact"
                    busy={working === post.url}
                    disabled={working !== '' && working !== post.url}
                    onClick={() => void check(post.url, 'recent')}
                  >
                    {t('Diesen verknüpfen')}
                  </Button>
                </li>
              ))}
            </ul>
          )}
          {error && (
            <p className="recovery-error" role="alert">
              {t(error)}
            </p>
          )}
        </div>
      </Popover>
    </>
  )
}
