import { brandTopicQuery } from '../../models/discover/template-query.ts'
import DiscoverView from '../../screens/discover/DiscoverView.tsx'
import { useAppState } from '../controller/app-store.ts'
import type { AppController } from '../controller/app-types.ts'
import { CreatorsList } from './CreatorsList.tsx'

/** The Discover screen with the brand's topic and the creators that its searches have found. */
export default function DiscoverPage({ app }: { app: AppController }) {
  // Until its user searches for something, a brand looks into its own topic.
  const keyword = useAppState(app, ({ keyword, brandForm }) => keyword || brandTopicQuery(brandForm?.benefit))
  const creatorSearch = useAppState(app, (state) => state.creatorSearch)
  const { commands } = app
  return (
    <DiscoverView
      accountList={<CreatorsList app={app} />}
      query={creatorSearch}
      setQuery={(next) => app.update({ creatorSearch: next })}
      keyword={keyword}
      setKeyword={(next) => app.update({ keyword: next })}
      onImport={() => commands.openDialog({ kind: 'import', text: '' })}
      onExport={() => void commands.exportResearchData()}
      onAdapt={commands.startAdaptation}
      onInspect={(post) => void commands.inspectPost(post)}
    />
  )
}
