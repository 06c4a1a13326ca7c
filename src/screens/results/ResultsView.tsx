import { ComingPage } from '../../features/frame/ComingPage.tsx'
import type { ResultsViewProps } from '../../features/frame/screen-props.ts'

/** What the brand's posts achieved. */
export default function ResultsView(_props: ResultsViewProps) {
  return <ComingPage title="Ergebnisse" />
}
