import './ResourceLibrary.css'
import { Images, Plus } from 'lucide'
import { type JSX, type KeyboardEvent, useState } from 'react'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { useKeptState } from '../../clients/use-kept-state.ts'
import { ImageCollectionsPanel } from '../../features/collections/ImageCollectionsPanel.tsx'
import type { ResourceLibraryProps } from '../../features/frame/screen-props.ts'
import { StarterTemplateGrid } from '../../features/starter/StarterTemplateGrid.tsx'
import { FormatManager } from '../../features/templates/FormatManager.tsx'
import { Button } from '../../kit/Button.tsx'
import { InfoTip } from '../../kit/InfoTip.tsx'
import { PageHead } from '../../kit/PageHead.tsx'
import type { SlideFormat } from '../../models/decks/slide-format.ts'
import type { TemplateReference } from '../../models/drafts/template-reference.ts'
import { starterCatalog } from '../../models/starter/starter-gallery.ts'
import { TemplateSheet } from './TemplateSheet.tsx'

const TABS = [
  { id: 'templates', label: 'Vorlagen' },
  { id: 'collections', label: 'Bildsammlungen' },
] as const
type Tab = (typeof TABS)[number]['id']

interface OpenTemplate {
  template: TemplateReference
  name: string
  format: SlideFormat | null
}

/** Everything a slideshow can be made from: templates and photos. */
export default function ResourceLibrary({
  brand,
  drafts,
  onDraft,
  onUseTemplate,
}: ResourceLibraryProps): JSX.Element {
  const { t, locale } = useLocale()
  const [tab, setTab] = useKeptState<Tab>('templates tab', 'templates')
  const [open, setOpen] = useState<OpenTemplate | null>(null)
  const [editRequest, setEditRequest] = useState<{ format: SlideFormat; at: number } | null>(null)
  // Each counts the clicks on its button.
  const [saveRequest, setSaveRequest] = useState(0)
  const [createRequest, setCreateRequest] = useState(0)
  const [pinterestRequest, setPinterestRequest] = useState(0)
  const { brandLanguage: language, brand: brandName = '' } = brand
  const isTemplates = tab === 'templates'
  const changeTab = (next: Tab) => {
    setTab(next)
    // Answered already: coming back must not open the same dialog again.
    setEditRequest(null)
    setSaveRequest(0)
    setCreateRequest(0)
    setPinterestRequest(0)
  }

  return (
    <>
      <PageHead
        title={t('Vorlagen')}
        sub={t(
          isTemplates
            ? 'Eine Vorlage merkt sich Format, Look und Fotos. Nutze sie für neue Slideshows und Automationen.'
            : 'Fotos für Slideshows und Automationen – ohne Bild-Limit.',
        )}
        actions={
          // A phone uses what there is; it is kept on the computer.
          runsOnPhone() ? undefined : isTemplates ? (
            <Button look="primary" icon={Plus} onClick={() => setSaveRequest(saveRequest + 1)}>
              {t('Als Vorlage speichern')}
            </Button>
          ) : (
            <>
              <Button icon={Images} onClick={() => setPinterestRequest(pinterestRequest + 1)}>
                {t('Bilder von Pinterest')}
              </Button>
              <Button look="primary" icon={Plus} onClick={() => setCreateRequest(createRequest + 1)}>
                {t('Neue Sammlung')}
              </Button>
            </>
          )
        }
      />
      <LibraryTabs tab={tab} onTab={changeTab} />
      {isTemplates ? (
        <div className="library-templates" role="tabpanel" aria-labelledby="library-tab-templates">
          <section>
            <h2 className="library-title">
              {t('Meine Vorlagen')} <InfoTip id="templates.mine" />
            </h2>
            <FormatManager
              drafts={drafts}
              catalog={starterCatalog({ contentLanguage: language, uiLanguage: locale })}
              editRequest={editRequest}
              addRequest={saveRequest}
              onOpen={(format) =>
                setOpen({ template: { kind: 'format', id: format.id }, name: format.name, format })
              }
            />
          </section>
          <StarterTemplateGrid
            contentLanguage={language}
            brand={brandName}
            limit={12}
            onSelect={({ id, title }) =>
              setOpen({ template: { kind: 'starter', id }, name: title, format: null })
            }
          />
        </div>
      ) : (
        <div role="tabpanel" aria-labelledby="library-tab-collections">
          <ImageCollectionsPanel createRequest={createRequest} pinterestRequest={pinterestRequest} />
        </div>
      )}
      {open && (
        <TemplateSheet
          {...open}
          language={language}
          brand={brandName}
          onClose={() => setOpen(null)}
          onOpenDraft={(draft) => {
            setOpen(null)
            onDraft(draft)
          }}
          onUse={(mode) => {
            setOpen(null)
            onUseTemplate(open.template, mode, open.format?.slideCount)
          }}
          onEdit={
            open.format && !runsOnPhone()
              ? () => {
                  setOpen(null)
                  if (open.format) setEditRequest({ format: open.format, at: Date.now() })
                }
              : undefined
          }
        />
      )}
    </>
  )
}

function LibraryTabs({ tab, onTab }: { tab: Tab; onTab: (tab: Tab) => void }): JSX.Element {
  const { t } = useLocale()
  const keyPressed = (event: KeyboardEvent<HTMLDivElement>) => {
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return
    event.preventDefault()
    const other = TABS.find(({ id }) => id !== tab)!.id
    onTab(other)
    event.currentTarget.querySelector<HTMLElement>(`#library-tab-${other}`)?.focus()
  }
  return (
    <div className="library-tabs" role="tablist" aria-label={t('Vorlagen')} onKeyDown={keyPressed}>
      {TABS.map(({ id, label }) => (
        <button
          key={id}
          id={`library-tab-${id}`}
          type="button"
          role="tab"
          aria-selected={id === tab}
          tabIndex={id === tab ? 0 : -1}
          onClick={() => onTab(id)}
        >
          {t(label)}
        </button>
      ))}
    </div>
  )
}
