import { ComingPage } from '../../features/frame/ComingPage.tsx'
import type { SettingsPageProps } from '../../features/frame/screen-props.ts'

/** Everything that is set once. */
export default function SettingsPage(_props: SettingsPageProps) {
  return <ComingPage title="Einstellungen" />
}
