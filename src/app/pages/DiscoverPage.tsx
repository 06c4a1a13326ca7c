import type { ReferencePost, Setter } from '../../features/frame/screen-props.ts'
import { useAppState } from '../controller/app-store.ts'
import type { AppController, AppState } from '../controller/app-types.ts'
import { currentResearch } from '../controller/research-commands.ts'
import { DiscoverView } from '../navigation/pages.ts'

const NO_POSTS: ReferencePost[] = []

/** The Discover screen with the brand's searches and what they found. */
export function DiscoverPage({ app }: { app: AppController }) {
  const keyword = useAppState(app, (state) => state.keyword)
  const filters = useAppState(app, (state) => state.filters)
  const busy = useAppState(app, (state) => state.busy)
  const jobs = useAppState(app, ({ brandState }) => brandState?.jobs)
  const posts = useAppState(app, ({ brandState }) => brandState?.posts ?? NO_POSTS)
  const { commands } = app

  const setter =
    <Name extends 'keyword' | 'filters'>(name: Name): Setter<AppState[Name]> =>
    (next) =>
      app.update((state) => ({ [name]: typeof next === 'function' ? next(state[name]) : next }))

  return (
    <DiscoverView
      accountList={null}
      query={keyword}
      setQuery={setter('keyword')}
      keyword={keyword}
      setKeyword={setter('keyword')}
      filters={filters}
      setFilters={setter('filters')}
      posts={posts as ReferencePost[]}
      busy={busy}
      currentJob={currentResearch(jobs)}
      onImport={() => commands.openDialog({ kind: 'import', text: '' })}
      onExport={() => void commands.exportResearchData()}
      onResearch={(wish) => void commands.startDiscovery(wish)}
      onCancel={() => void commands.cancelResearch()}
      onAdapt={commands.startAdaptation}
      onInspect={(post) => void commands.inspectPost(post)}
      onCapture={(post) => void commands.captureOriginals(post)}
      onAnalyze={(post) => void commands.analyzePost(post)}
    />
  )
}
