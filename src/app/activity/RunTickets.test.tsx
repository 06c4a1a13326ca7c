import '../../kit/tokens.css'
import { useState } from 'react'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ActivityCenterContext, type ActivityCenterValue } from '../../features/activity/activity-context.ts'
import type { ActivityRow } from '../../kit/status/activity-rows.ts'
import './ActivityCenter.css'
import { RunTickets } from './RunTickets.tsx'

const tickets = ['Sea', 'Bread', 'Forest', 'Desk', 'Rain', 'Moss'].map((title) => ({
  key: title,
  label: 'Erstellung',
  title,
  status: { state: 'waiting', label: 'Wartet', values: {} },
})) as unknown as ActivityRow[]
const activity = {
  tickets,
  running: tickets.slice(0, 4),
  attention: tickets.slice(4),
  stopping: '',
  canStop: () => false,
  isShown: () => false,
  canRestart: () => false,
} as unknown as ActivityCenterValue

const heights = [
  { heightPx: 900, shown: 4, rest: '+2 weitere' },
  { heightPx: 220, shown: 2, rest: '+4 weitere' },
  { heightPx: 70, shown: 0, rest: '4 aktiv' },
]
for (const { heightPx, shown, rest } of heights) {
  test(`a rail with ${heightPx} px to spare shows ${shown} of six running works whole, and counts the others`, async () => {
    await render(
      <ActivityCenterContext value={activity}>
        <div style={{ display: 'flex', flexDirection: 'column', width: 200, height: heightPx }}>
          <RunTickets collapsed={false} />
        </div>
      </ActivityCenterContext>,
    )
    await expect.element(page.getByRole('button', { name: rest })).toBeVisible()
    expect(page.getByRole('article').elements()).toHaveLength(shown)
  })
}

function Editor() {
  const [panelOpen, setPanelOpen] = useState(false)
  const rows = { running: [], attention: [], recent: [], hidden: [], unread: [] }
  return (
    <ActivityCenterContext value={{ ...activity, ...rows, panelOpen, setPanelOpen }}>
      <RunTickets collapsed={false} editor />
    </ActivityCenterContext>
  )
}

test('in the editor, which has no top bar, the whole list opens beside the rail', async () => {
  await render(<Editor />)
  await page.getByRole('button', { name: '+2 weitere' }).click()
  await expect.element(page.getByRole('dialog', { name: 'Aktivität' })).toBeVisible()
})
