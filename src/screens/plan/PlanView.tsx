import { ComingPage } from '../../features/frame/ComingPage.tsx'
import type { PlanViewProps } from '../../features/frame/screen-props.ts'

/** The calendar of planned posts and the automations. */
export default function PlanView(_props: PlanViewProps) {
  return <ComingPage title="Planen" />
}
