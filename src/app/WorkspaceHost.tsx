import './WorkspaceHost.css'
import { X } from 'lucide'
import { Suspense, useEffect, useState, useSyncExternalStore } from 'react'
import { useLocale } from '../clients/LocaleProvider.tsx'
import type { ActiveWorkspace } from '../clients/workspace-scope.ts'
import { Button } from '../kit/Button.tsx'
import { ErrorBanner } from '../kit/ErrorBanner.tsx'
import { IconButton } from '../kit/IconButton.tsx'
import { createBrandHost } from './brand-host.ts'
import { App } from './controller/App.tsx'
import { lazyScreen } from './navigation/lazy-screen.ts'
import { StartScreen } from './StartScreen.tsx'

const { Screen: AssistantPanel } = lazyScreen(() => import('../assistant/AssistantPanel.tsx'))
const { Screen: WorkspaceSetup } = lazyScreen(() => import('../screens/brand-setup/WorkspaceSetup.tsx'))

/** Keeps the interface of the brand in front; a switch ends it and opens that of the other brand. */
export function WorkspaceHost() {
  const { t } = useLocale()
  const [host] = useState(createBrandHost)
  const { workspaces, activeId, switching, error } = useSyncExternalStore(host.subscribe, host.get)
  /** The brand whose setup is open; null for a new one. */
  const [setup, setSetup] = useState<ActiveWorkspace | null | undefined>()
  const [shown, setShown] = useState(false)
  useEffect(() => host.open(), [host])

  const active = workspaces.find(({ id }) => id === activeId)
  return (
    <div className="workspace-host">
      {error && active && (
        <ErrorBanner
          className="workspace-error"
          title={t(error)}
          action={<IconButton icon={X} label={t('Schließen')} onClick={host.clearError} />}
        />
      )}
      <div id={`workspace-panel-${activeId || 'loading'}`} aria-busy={switching || undefined}>
        {active ? (
          <App
            key={active.id}
            workspace={active}
            registerGuard={host.registerGuard}
            onShown={() => setShown(true)}
            brands={{
              workspaces,
              activeId,
              onSelect: host.select,
              onCreate: () => setSetup(null),
              onManage: () => setSetup(active),
            }}
          />
        ) : (
          <StartScreen
            status={error || 'Deine Marken werden geöffnet …'}
            action={error && <Button onClick={() => location.reload()}>{t('Erneut versuchen')}</Button>}
          />
        )}
      </div>
      {active && shown && setup === undefined && (
        <Suspense>
          <AssistantPanel workspaces={workspaces} onSelectWorkspace={host.select} />
        </Suspense>
      )}
      {setup !== undefined && (
        <Suspense>
          <WorkspaceSetup
            key={setup?.id ?? 'new'}
            workspace={setup}
            onSave={async (fields) => {
              const created = await host.create(fields)
              // Whoever closed it meanwhile is busy with something else.
              setSetup((open) => (open === null ? created : open))
            }}
            onUpdate={async (changes) => {
              const changed = await host.change(setup?.id ?? activeId, changes)
              setSetup((open) => (open?.id === changed.id ? changed : open))
            }}
            onClose={() => {
              setSetup(undefined)
              // A brand just made comes to the front, unless the open one can't be left.
              if (setup) void host.select(setup.id)
            }}
          />
        </Suspense>
      )}
    </div>
  )
}
