import { ComingPage } from '../../features/frame/ComingPage.tsx'
import type { DiscoverViewProps } from '../../features/frame/screen-props.ts'

/** What does well out there. */
export default function DiscoverView(_props: DiscoverViewProps) {
  return <ComingPage title="Entdecken" />
}
