import { expect, test } from 'vitest'
import { AutomationWorld, type Moment, OWN_WORDS } from '../../../tests/support/automation-world.ts'

/** What its owner may press while a draft is on its way, and at which moments it goes out all the same. */
const rows: { button: string; sends: Record<Exclude<Moment, 'failed' | 'prepared'>, boolean> }[] = [
  { button: 'nothing', sends: { made: true, 'being prepared': true, planned: true } },
  // What is in the calendar already stays there.
  { button: 'pause', sends: { made: false, 'being prepared': false, planned: true } },
  { button: 'automatic posting off', sends: { made: false, 'being prepared': false, planned: true } },
  { button: 'delete', sends: { made: false, 'being prepared': false, planned: true } },
  // A planned one can't go there before it is taken off the calendar.
  { button: 'trash', sends: { made: false, 'being prepared': false, planned: true } },
  // Nobody has seen the planned one as it is now.
  { button: 'edit', sends: { made: true, 'being prepared': true, planned: false } },
]
const cases = rows.flatMap(({ button, sends }) =>
  Object.entries(sends).map(([moment, isSent]) => ({ button, moment: moment as Moment, isSent })),
)

const others = [
  { button: 'nothing', moment: 'failed' as const, isSent: false },
  { button: 'try again', moment: 'failed' as const, isSent: true },
  ...['lift', 'lift, trash'].map((button) => ({ button, moment: 'planned' as const, isSent: false })),
  { button: 'trash a post', moment: 'prepared' as const, isSent: false },
  { button: 'plan what is ready, lift', moment: 'prepared' as const, isSent: false },
  // By its owner, and not once more by itself.
  ...['trash a post', 'trash a post, empty the trash'].map((after) => ({
    button: `send what is ready, delete a post everywhere, ${after}`,
    moment: 'prepared' as const,
    isSent: true,
  })),
]

test.each([...cases, ...others])(
  '$button, once a draft of an automation is $moment: it goes out by itself: $isSent',
  async ({ button, moment, isSent }) => {
    const world = new AutomationWorld(1)
    try {
      expect((await world.sentAfter(button, moment)).toSorted()).toEqual(
        isSent ? ['instagram', 'tiktok'] : [],
      )
    } finally {
      await world.close()
    }
  },
)

test.each([
  { buttons: 'type', moment: 'made' },
  { buttons: 'type', moment: 'being prepared' },
  { buttons: 'type, close the panel', moment: 'being prepared' },
] as const)(
  'what its owner writes once a draft of an automation is $moment is what its post says: $buttons',
  async ({ buttons, moment }) => {
    const world = new AutomationWorld(1)
    try {
      expect(await world.sentAfter(buttons, moment)).toHaveLength(2)
      expect(world.words).toBe(OWN_WORDS)
    } finally {
      await world.close()
    }
  },
)
