/*
 * Turns the controller's state into what is on the screen: a start screen or an error while there
 * is no brand state, then the shell with banners, the current page and an open dialog. AppScreens
 * picks the frame and CurrentPage picks the page, each reading its own slices of the store, so
 * neither passes state down to the other. User actions go back as app.commands, whose changes to
 * the store select the next page. A publication id takes precedence over the page that is set.
 */
import { UNREACHABLE } from '../../models/core/unreachable.ts'
import './AppScreens.css'
import { X } from 'lucide'
import { type ReactNode, Suspense } from 'react'
import { brandSubLabel } from '../../clients/brand-profile.ts'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { ActiveWorkspace } from '../../clients/workspace-scope.ts'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import type { PageId } from '../../models/navigation/app-pages.ts'
import { ActivityCenterProvider } from '../activity/activity-provider.tsx'
import { brandDisplayName } from '../brand-registry.ts'
import { lazyScreen } from '../navigation/lazy-screen.ts'
import {
  ContentHub,
  DiscoverPage,
  HelpCenter,
  HomeView,
  PlanView,
  PublicationResult,
  ResourceLibrary,
  ResultsView,
  SettingsPage,
  StudioPage,
} from '../navigation/pages.ts'
import { useKeptCards } from '../open-draft/use-kept-cards.ts'
import { PageLoading } from '../pages/PageLoading.tsx'
import { StartScreen } from '../StartScreen.tsx'
import { AppShell } from '../shell/AppShell.tsx'
import type { BrandNavigation } from '../shell/BrandSwitcher.tsx'
import { Onboarding } from '../tour/Onboarding.tsx'
import { SetupHost } from '../tour/SetupHost.tsx'
import { useAppState } from './app-store.ts'
import type { AppController } from './app-types.ts'
import { useStudioView } from './studio-view.ts'
import { useBrandFacts } from './use-brand-facts.ts'
import { useBrandPart } from './use-brand-part.ts'

/**
 * These load on first use. Each is drawn inside a Suspense of its own, so waiting for one leaves
 * the page and the rest of the frame in place.
 */
const { Screen: RepairNotice } = lazyScreen(() => import('../shell/RepairNotice.tsx'))
const { Screen: ErrorRecovery } = lazyScreen(() => import('./ErrorRecovery.tsx'))
const { Screen: AppDialogs } = lazyScreen(() => import('../dialogs/AppDialogs.tsx'))

interface AppScreensProps {
  app: AppController
  workspace: ActiveWorkspace
  brands: BrandNavigation | undefined
}

/** The frame with the current page in it, once the brand is known. */
export function AppScreens({ app, workspace, brands }: AppScreensProps) {
  const { t } = useLocale()
  const loaded = useAppState(app, ({ brandState }) => brandState !== null)
  const form = useAppState(app, ({ brandForm }) => brandForm)
  const saved = useAppState(app, ({ brandState }) => brandState?.workspace)
  const repair = useAppState(app, ({ brandState }) => brandState?.repair)
  const error = useAppState(app, (state) => state.error)
  const errorDetails = useAppState(app, (state) => state.errorDetails)
  const page = useAppState(app, (state) => state.page)
  const hasDialog = useAppState(app, ({ dialog }) => dialog.kind !== 'none')
  // A draft that is still loading counts as having slides, so its placeholder has the shape of a
  // slide and not that of the idea form.
  const hasSlides = useAppState(app, ({ draft }) => draft.loading || draft.slides.length > 0)
  const facts = useBrandFacts(app)
  const view = useStudioView(app)
  /** These bring a header of their own. */
  const isEditor = page === 'studio' && (view === 'editor' || view === 'storyboard')

  // The return comes after all hooks of this component, because React needs the same hooks in the
  // same order on each render. An error that arrives once the brand is loaded goes to the banner
  // in the shell instead.
  if (!loaded) return error ? <UnreachableScreen error={error} /> : <StartScreen />
  // What stands in the form wins over what is stored. Name and website use ||, so an emptied field
  // falls back: with brand '' in the form, the name comes from the workspace if it has one,
  // otherwise from the saved brand. The logo is tested with "in", so a form that holds the key
  // without a picture shows none and does not bring back the workspace's logo.
  const brand = {
    name: form?.brand || brandDisplayName(workspace.name ? workspace : saved, t),
    logo: form && 'logo' in form ? form.logo : workspace.logo,
    sub: brandSubLabel(
      { website: form?.website || workspace.website, channels: saved?.channels ?? workspace.channels },
      t,
    ),
  }
  // The page has its own Suspense inside the shell, so a page that is still loading shows
  // PageLoading while the navigation stays. Onboarding and SetupHost are siblings of the shell,
  // but still within the activity provider.
  return (
    <ActivityCenterProvider app={app}>
      <AppShell app={app} brand={brand} brands={brands} editor={isEditor}>
        {error && (
          <ErrorBanner
            className="app-error banner-in-sight"
            title={t(error)}
            action={
              <>
                {error === UNREACHABLE && <TryAgain app={app} />}
                {errorDetails !== undefined && (
                  <Suspense>
                    <ErrorRecovery details={errorDetails} onOver={app.commands.clearError} />
                  </Suspense>
                )}
                <IconButton icon={X} label={t('Fehler schließen')} onClick={app.commands.clearError} />
              </>
            }
          />
        )}
        {repair && (
          <Suspense>
            <RepairNotice repair={repair} />
          </Suspense>
        )}
        <Suspense
          fallback={<PageLoading page={page} form={isEditor ? (hasSlides ? 'slide' : 'idea') : undefined} />}
        >
          <CurrentPage app={app} />
        </Suspense>
        {hasDialog && (
          <Suspense>
            <AppDialogs app={app} />
          </Suspense>
        )}
      </AppShell>
      <Onboarding />
      <SetupHost
        brand={facts}
        onSaveBrand={app.commands.saveBrand}
        onCreate={() => void app.commands.createPost()}
      />
    </ActivityCenterProvider>
  )
}

/** Asks the service for everything anew; as soon as it answers, the message is gone. */
function TryAgain({ app }: { app: AppController }) {
  const { t } = useLocale()
  // The error is cleared only when the refresh succeeds. A failed one is swallowed here, so the
  // message and its button stay for another try.
  const tryAgain = () => app.commands.refresh().then(app.commands.clearError, () => {})
  return (
    <Button size="compact" onClick={() => void tryAgain()}>
      {t('Erneut versuchen')}
    </Button>
  )
}

/** These show the slideshows edited last, or none. All others get every one. */
const PAGES_WITH_FEW_DRAFTS = new Set<PageId>(['workspace', 'studio', 'settings', 'help'])

/** Each page with what its screen needs from the frame. */
function CurrentPage({ app }: { app: AppController }): ReactNode {
  const page = useAppState(app, (state) => state.page)
  // The id also decides whether the full list of drafts is wanted. On 'studio' without an id the
  // condition below is false, with an id it is true, and on 'library' it is true either way.
  const publicationId = useAppState(app, (state) => state.publicationId)
  const allDrafts = useKeptCards(app)
  const channels = useAppState(app, ({ brandState }) => brandState?.workspace?.channels ?? null)
  const pendingTrash = useAppState(app, (state) => state.pendingTrash)
  const creating = useAppState(app, ({ creation }) => creation.creating)
  const brand = useBrandFacts(app)
  // Trashed drafts are left out here. The content hub and the publication result get allDrafts
  // instead, since both offer to restore or handle trashed ones.
  const drafts = allDrafts.filter(({ trashedAt }) => !trashedAt)
  // The slideshow of a post may be old.
  useBrandPart(app, 'allDrafts', publicationId !== null || !PAGES_WITH_FEW_DRAFTS.has(page))
  const { commands } = app
  // Called without an idea, this starts a post with undefined as its idea, so one function serves
  // both the plain button and a suggested idea.
  const create = (idea?: string) => void commands.createPost(idea)

  // This stands before the switch, so the result covers whatever page is set. Closing it goes to
  // the published tab, not back to the page underneath.
  if (publicationId) {
    return (
      <PublicationResult
        fullPage
        publicationId={publicationId}
        drafts={allDrafts}
        onDraft={commands.openDraft}
        onRestore={(draft) => commands.trashDraft(draft, false)}
        onAttempt={(id) => void commands.showPublicationResult(id)}
        onClose={() => commands.changePage('published-library')}
      />
    )
  }
  switch (page) {
    case 'workspace':
      return (
        <HomeView
          brand={brand}
          channels={channels}
          drafts={drafts}
          onDraft={commands.openDraft}
          onTemplateDraft={commands.openTemplateDraft}
          onNavigate={commands.changePage}
          onCreate={create}
          onIdea={create}
          onResult={commands.showPublicationResult}
          onAdapt={commands.startAdaptation}
          onInspect={(post) => void commands.inspectPost(post)}
        />
      )
    case 'library':
    case 'published-library':
      // Both pages return the same component in the same place, so React keeps its state when the
      // tab changes; only activeTab differs. On a phone onResults is undefined, so there is no way
      // from here to the results.
      return (
        <ContentHub
          drafts={allDrafts}
          activeTab={page === 'library' ? 'drafts' : 'published'}
          onTab={(tab) => commands.changePage(tab === 'drafts' ? 'library' : 'published-library')}
          onResult={commands.showPublicationResult}
          onResults={runsOnPhone() ? undefined : () => commands.changePage('results')}
          onDraft={commands.openDraft}
          onCreate={create}
          onDiscover={() => commands.changePage('discover')}
          onTrash={commands.trashDraft}
          onPurge={commands.purgeDrafts}
          pendingTrash={pendingTrash}
        />
      )
    case 'resources':
      // A draft chosen here is opened through openTemplateDraft, unlike in the home view, where
      // onDraft is the ordinary openDraft.
      return (
        <ResourceLibrary
          brand={brand}
          drafts={drafts}
          onDraft={commands.openTemplateDraft}
          onUseTemplate={commands.useTemplate}
        />
      )
    case 'studio':
      return <StudioPage app={app} />
    case 'discover':
      return <DiscoverPage app={app} />
    case 'plan':
      // An approval opens its draft with the publishing options already filled in: slotAt becomes
      // planAt, and channels and renews are passed on unchanged.
      return (
        <PlanView
          drafts={drafts}
          onResult={commands.showPublicationResult}
          onNavigate={commands.changePage}
          onOpenDraft={(id) => {
            // The plan gets its answer at once, before the draft has finished opening. Because
            // drafts holds no trashed ones, the id of a trashed draft gives false and nothing is
            // opened.
            const isKnown = drafts.some((draft) => draft.id === id)
            if (isKnown) void commands.openDraftById(id)
            return isKnown
          }}
          onReviewApproval={({ draftId, slotAt, channels, renews }) =>
            void commands.openDraftById(draftId, { publish: true, planAt: slotAt, channels, renews })
          }
          onTrashDraft={(id) => commands.trashDraft({ id })}
        />
      )
    case 'results':
      return (
        <ResultsView
          onResult={commands.showPublicationResult}
          onNavigate={commands.changePage}
          onMakeMore={(origin) => void commands.makeMore(origin)}
        />
      )
    case 'settings':
      // The settings learn whether a creation is running from the store, as the creation goes on
      // while another page is shown.
      return <SettingsPage brand={brand} creationActive={creating} onSave={commands.saveBrand} />
    case 'help':
      return <HelpCenter />
  }
}

/**
 * Without a brand state there is no shell to draw into, so this screen stands alone with its own
 * main element and heading. Its button reloads the whole page, which starts the app afresh,
 * whereas TryAgain keeps the running app and only refreshes.
 */
function UnreachableScreen({ error }: { error: string }) {
  const { t } = useLocale()
  return (
    <main className="app-unreachable">
      <ErrorBanner
        title={
          <span role="heading" aria-level={1}>
            {t('Radarez auf deinem Mac ist gerade nicht erreichbar')}
          </span>
        }
        details={t(error)}
        detailsLabel={t('Technische Details')}
        action={
          <Button size="compact" onClick={() => location.reload()}>
            {t('Erneut versuchen')}
          </Button>
        }
      >
        {t(
          'Deine Arbeit ist sicher gespeichert. Prüfe, ob Radarez auf deinem Mac geöffnet ist, und versuche es erneut.',
        )}
      </ErrorBanner>
    </main>
  )
}
