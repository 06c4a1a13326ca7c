import { expect, test } from 'vitest'
import type { AccountProfile } from '../../src/models/bridge/account-types.ts'
import type { PartsContext } from '../compose.ts'
import { createResearchSession, selectResearchSession } from './research-session.ts'

const profile = (id: string, workspaceId: string, platform = 'tiktok') =>
  ({ id, workspaceId, platform, partition: `persist:${id}` }) as AccountProfile
const profiles = [
  profile('loma', 'main'),
  profile('photos', 'main', 'instagram'),
  profile('kiln', 'kiln'),
  profile('kiln2', 'kiln'),
]

const choices = [
  { owner: { workspaceId: 'main' }, gives: 'persist:loma' },
  { owner: { workspaceId: 'kiln', researchProfileId: 'kiln2' }, gives: 'persist:kiln2' },
  { owner: { workspaceId: 'new' }, gives: 'persist:dividaro-2-research-new' },
  {
    owner: { workspaceId: 'kiln' },
    refuses: 'Bitte in Einstellungen → Kanäle ein TikTok-Konto für diese Marke auswählen.',
  },
  {
    owner: { workspaceId: 'kiln', researchProfileId: 'loma' },
    refuses: 'Das TikTok-Konto dieser Marke fehlt. Bitte in Einstellungen → Kanäle auswählen.',
  },
  { owner: { workspaceId: 'a/b' }, refuses: 'Ungültige Marke für die Recherche.' },
]
for (const { owner, gives, refuses } of choices) {
  test(`research for ${Object.values(owner).join(' with ')} ${gives ? `uses ${gives}` : 'is refused'}`, () => {
    const select = () => selectResearchSession(profiles, owner)
    if (gives) expect(select()).toBe(gives)
    else expect(select).toThrow(refuses)
  })
}

test('the first brand keeps the place where people have always signed in', () =>
  expect(selectResearchSession([], { workspaceId: 'main' })).toBe('persist:dividaro-2-browser'))

test('a brand whose accounts are all gone searches without one, whichever it had chosen', async () => {
  const accounts = {
    cancelAccountPreflight() {},
    listAccountProfiles: async () => [profile('photos', 'kiln', 'instagram')],
  }
  const stack = { changeResearchPartition: (partition: string) => partition }
  const open = createResearchSession({ parts: { accounts }, main: { stack } } as unknown as PartsContext)
  expect(await open({ workspaceId: 'kiln', researchProfileId: 'gone' })).toBe(
    'persist:dividaro-2-research-kiln',
  )
})
