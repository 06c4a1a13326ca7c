import { expect, test } from 'vitest'
import { createAutomationTick } from './automation-tick.ts'
import { createMaintenanceGate } from './maintenance-gate.ts'

interface Situation {
  maintenance?: boolean
  creation?: boolean
  broken?: boolean
}

function tick({ maintenance = false, creation = false, broken = false }: Situation) {
  const done: string[] = []
  createAutomationTick({
    maintenanceActive: () => maintenance,
    creationBusy: () => (creation ? {} : null),
    schedulePass: () => {
      done.push('slots')
      if (broken) throw new Error('no disk')
    },
    processPass: async () => done.push('run'),
    backgroundSnapshot: async () => done.push('results'),
    workspaceIds: () => {
      if (broken) throw new Error('no brands')
      return ['main']
    },
    log: (line) => done.push(line),
  })()
  return done
}

test('planning goes on in every situation that allows it', () => {
  expect(tick({})).toEqual(['slots', 'run', 'results'])
  expect(tick({ creation: true })).toEqual(['slots'])
  expect(tick({ maintenance: true })).toEqual([])
  expect(tick({ broken: true })).toEqual([
    'slots',
    'Automation schedule failed: no disk',
    'run',
    'Results snapshot failed: no brands',
  ])
})

test('an update waits for what must not be cut off, and then has two minutes', () => {
  let now = 0
  const gate = createMaintenanceGate(() => now)
  expect(gate.enter({ publications: [{ status: 'publishing' }] })).toBe(false)
  expect(gate.enter({ youtube: [{ status: 'rendering' }] })).toBe(false)
  expect(gate.active()).toBe(false)
  const waiting = {
    publications: [{ status: 'scheduled' }],
    youtube: [{ status: 'rendered-waiting-social' }],
  }
  expect(gate.enter(waiting)).toBe(true)
  now = 119_999
  expect(gate.active()).toBe(true)
  now = 120_000
  expect(gate.active()).toBe(false)
})
