import { useEffect, useState } from 'react'
import { apiRequest } from '../../clients/json-request.ts'
import { textForm } from '../../models/core/text.ts'
import { defaultTemplateQuery } from '../../models/discover/template-query.ts'
import { LEGACY_WORKSPACE_ID } from '../../models/workspace/workspaces.ts'
import DiscoverView from '../../screens/discover/DiscoverView.tsx'
import { useAppState } from '../controller/app-store.ts'
import type { AppController } from '../controller/app-types.ts'
import { CreatorsList } from './CreatorsList.tsx'

/** The Discover screen with the brand's topic and the creators that its searches have found. */
export default function DiscoverPage({ app }: { app: AppController }) {
  // Until its user searches for something, a brand looks into its own topic.
  const saved = useAppState(app, (state) => state.keyword)
  const benefit = useAppState(app, ({ brandForm }) => textForm(brandForm?.benefit))
  const campaign = useCampaignKeyword(app.workspace.id, saved === '')
  const creatorSearch = useAppState(app, (state) => state.creatorSearch)
  const { commands } = app
  return (
    <DiscoverView
      accountList={<CreatorsList app={app} />}
      query={creatorSearch}
      setQuery={(next) => app.update({ creatorSearch: next })}
      keyword={defaultTemplateQuery({ saved, campaign, benefit })}
      setKeyword={(next) => app.update({ keyword: next })}
      onImport={() => commands.openDialog({ kind: 'import', text: '' })}
      onExport={() => void commands.exportResearchData()}
      onAdapt={commands.startAdaptation}
      onInspect={(post) => void commands.inspectPost(post)}
    />
  )
}

/** What the first brand's daily campaign is about; empty without one. */
function useCampaignKeyword(workspaceId: string, isWanted: boolean): string {
  const [keyword, setKeyword] = useState('')
  const asks = isWanted && workspaceId === LEGACY_WORKSPACE_ID
  useEffect(() => {
    if (!asks) return
    const ended = new AbortController()
    apiRequest<{ config?: { keyword?: string } }>('autopilot', undefined, { signal: ended.signal }).then(
      ({ config }) => setKeyword(textForm(config?.keyword).trim()),
      () => {
        // The brand's own topic will do.
      },
    )
    return () => ended.abort()
  }, [asks])
  return keyword
}
