/*
 * Shows the marks of a post's channels in the order of AUTOMATION_CHANNELS, however they were
 * passed; names outside that list are dropped, and with none left nothing is drawn.
 */
import type { JSX } from 'react'
import { ChannelMarks } from '../../kit/brand-marks.tsx'
import { AUTOMATION_CHANNELS } from '../../models/planning/automation.ts'
import { platformName } from '../../models/publishing/channel-capabilities.ts'

/** Where a post goes, side by side. */
export function PostChannels({ channels }: { channels: readonly string[] }): JSX.Element | null {
  const inOrder = AUTOMATION_CHANNELS.filter((channel) => channels.includes(channel))
  if (inOrder.length === 0) return null
  return <ChannelMarks ids={inOrder} label={inOrder.map(platformName).join(', ')} />
}
