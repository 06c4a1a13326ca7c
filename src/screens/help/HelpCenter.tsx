import { ComingPage } from '../../features/frame/ComingPage.tsx'

/** The guides. */
export default function HelpCenter() {
  return <ComingPage title="Hilfe" />
}
