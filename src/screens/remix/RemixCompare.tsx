import { ComingPage } from '../../features/frame/ComingPage.tsx'
import type { RemixCompareProps } from '../../features/frame/screen-props.ts'

/** A remix beside the post it was made from. */
export default function RemixCompare({ onBack }: RemixCompareProps) {
  return <ComingPage title="Editor" onHome={onBack} />
}
