import { ComingPage } from '../../features/frame/ComingPage.tsx'
import type { StoryboardViewProps } from '../../features/frame/screen-props.ts'

/** The plan of a slideshow, approved before its pictures are made. */
export default function StoryboardView({ onBack }: StoryboardViewProps) {
  return <ComingPage title="Editor" onHome={onBack} />
}
