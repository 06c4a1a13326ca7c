import './StickerPanel.css'
import { Search, X } from 'lucide'
import { type JSX, type ReactNode, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { activeWorkspaceId } from '../../../clients/workspace-scope.ts'
import { Icon } from '../../../kit/Icon.tsx'
import { IconButton } from '../../../kit/IconButton.tsx'
import { Pills } from '../../../kit/Pills.tsx'
import {
  ICON_GROUPS,
  ICON_LABELS,
  type IconGroup,
  type IconName,
  isIconName,
} from '../../../models/slide/icons.ts'
import type { Slide } from '../../../models/slide/slide-types.ts'
import type { StickerPayload } from '../../../models/slide/stickers.ts'
import { useEditor } from '../editor-state.ts'
import { createLastingState, useLastingState } from '../lasting-state.ts'
import { orderedStickers } from '../slide-pictures.ts'
import { readRecentStickers, rememberSticker, stickerKey } from '../sticker-recents.ts'
import { StickerMakers } from './StickerMakers.tsx'
import { StickerTile } from './StickerTile.tsx'
import { type StickerAsset, stickerOf, useStickerJob } from './use-sticker-job.ts'

const labelOf = ({ id, label }: IconGroup) => (id === 'playful' ? 'Verspielt' : label)

/** Escape closes the panel, also while one is typed. */
const typedIdeas = createLastingState<string>()

/** Icons, the brand's own stickers, and two ways to make new ones. */
export default function StickerPanel({
  onInsert,
  disabled = false,
  mode = 'add',
}: {
  /** False when the slide that it is for can't take it. */
  onInsert: (item: StickerPayload, on: Slide) => Promise<boolean>
  disabled?: boolean
  /** A picture is replaced by pictures only. */
  mode?: 'add' | 'replace'
}): JSX.Element {
  const { t } = useLocale()
  const { props, slide, slideKey } = useEditor()
  const { notify } = props
  const { slideKeys } = props.editor
  // What is picked now shows the next time: the others stay under quick hands.
  const [recents] = useState(readRecentStickers)
  const [search, setSearch] = useState('')
  const [category, setCategory] = useState<IconGroup['id'] | 'all'>('all')
  const idea = useLastingState(typedIdeas, slideKeys, slideKey) ?? ''
  const setIdea = (text: string) => typedIdeas.set(slideKeys, slideKey, text || null)

  const pick = (item: StickerPayload) => {
    if (disabled) return
    void onInsert(item, slide)
    rememberSticker(item)
  }
  const brand = activeWorkspaceId()
  /** For the slide that it was begun on, which may be gone or full by then: it waits among the brand's own stickers. */
  const insertLater = (news: string) => {
    const order = {}
    const orders = () => orderedStickers.get(slideKeys, slideKey) ?? []
    orderedStickers.set(slideKeys, slideKey, [...orders(), order])
    return async (asset: StickerAsset | null) => {
      const isWanted = orders().includes(order)
      const item = asset && stickerOf(asset)
      const isPlaced = item !== null && isWanted && (await onInsert(item, slide).catch(() => false))
      const others = orders().filter((other) => other !== order)
      orderedStickers.set(slideKeys, slideKey, others.length > 0 ? others : null)
      if (!item) return
      if (isPlaced && activeWorkspaceId() === brand) rememberSticker(item)
      notify(t(isPlaced ? news : 'Dein neuer Sticker liegt unter „Meine Sticker“.'))
    }
  }
  const jobs = useStickerJob(props.editor, () => {
    const insert = insertLater('KI-Sticker eingefügt.')
    return (asset) => {
      if (asset) setIdea('')
      void insert(asset)
    }
  })
  const prepareCutOut = () => {
    const insert = insertLater('Freigestellt und eingefügt.')
    return (asset: StickerAsset | null) => {
      if (asset) jobs.addAsset(asset)
      void insert(asset)
    }
  }

  const query = search.trim().toLowerCase()
  const matches = (...texts: string[]) => texts.some((text) => text.toLowerCase().includes(query))
  const iconMatches = (name: IconName) => matches(t(ICON_LABELS[name]), ICON_LABELS[name], name)
  const shownRecents = recents.filter((item) =>
    item.kind === 'icon'
      ? mode === 'add' && isIconName(item.name) && iconMatches(item.name)
      : matches(item.name),
  )
  const own = jobs.assets.filter(({ url, name = '' }) => url && matches(name)).map(stickerOf)
  const groups = ICON_GROUPS.filter(({ id }) => mode === 'add' && (category === 'all' || category === id))
    .map((group) => ({ ...group, icons: group.icons.filter(iconMatches) }))
    .filter(({ icons }) => icons.length > 0)
  const tiles = (items: readonly StickerPayload[]) =>
    items.map((item) => <StickerTile key={stickerKey(item)} item={item} disabled={disabled} onPick={pick} />)

  return (
    <section className="sticker-panel" aria-label={t('Sticker')}>
      <div className="sticker-search">
        <Icon icon={Search} size={14} />
        <input
          type="text"
          aria-label={t('Sticker suchen')}
          placeholder={t('Sticker suchen')}
          value={search}
          onChange={(event) => setSearch(event.target.value)}
        />
        {search && (
          <IconButton size="compact" icon={X} label={t('Suche leeren')} onClick={() => setSearch('')} />
        )}
      </div>
      <StickerMakers jobs={jobs} idea={idea} onIdea={setIdea} prepareCutOut={prepareCutOut} />
      {shownRecents.length > 0 && <Tiles title={t('Zuletzt')}>{tiles(shownRecents)}</Tiles>}
      {(own.length > 0 || !query) && (
        <Tiles title={t('Meine Sticker')}>
          {own.length > 0 ? (
            tiles(own)
          ) : (
            <p className="inspector-note">{t('KI-Sticker und freigestellte Fotos erscheinen hier.')}</p>
          )}
        </Tiles>
      )}
      {mode === 'add' && (
        <Pills
          quiet
          label={t('Kategorie')}
          value={category}
          onChange={setCategory}
          options={[
            { value: 'all' as const, label: t('Alle') },
            ...ICON_GROUPS.map((group) => ({ value: group.id, label: t(labelOf(group)) })),
          ]}
        />
      )}
      {groups.map((group) => (
        <Tiles key={group.id} title={t(labelOf(group))}>
          {tiles(group.icons.map((name) => ({ kind: 'icon', name })))}
        </Tiles>
      ))}
      {query && shownRecents.length + own.length + groups.length === 0 && (
        <p className="inspector-note">{t('Nichts gefunden. Erstelle ihn als KI-Sticker.')}</p>
      )}
    </section>
  )
}

function Tiles({ title, children }: { title: string; children: ReactNode }): JSX.Element {
  return (
    <section aria-label={title}>
      <h3>{title}</h3>
      <div className="sticker-tiles">{children}</div>
    </section>
  )
}
