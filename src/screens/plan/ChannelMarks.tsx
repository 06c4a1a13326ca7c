import type { JSX } from 'react'
import { ChannelLogo } from '../../kit/brand-marks.tsx'
import { AUTOMATION_CHANNELS } from '../../models/planning/automation.ts'
import { platformName } from '../../models/publishing/channel-capabilities.ts'

/** The channels of a post, side by side. */
export function ChannelMarks({ channels }: { channels: readonly string[] }): JSX.Element {
  const inOrder = AUTOMATION_CHANNELS.filter((channel) => channels.includes(channel))
  return (
    <span className="channel-marks" role="img" aria-label={inOrder.map(platformName).join(', ')}>
      {inOrder.map((channel) => (
        <ChannelLogo key={channel} id={channel} small />
      ))}
    </span>
  )
}
