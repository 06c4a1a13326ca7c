import { describe, expect, test } from 'vitest'
import { normalizeSpeedOverrides, speedRouteForTask } from './ai-speed.ts'

describe('model and effort of a step', () => {
  const thinkHard = { write: { effort: 'high' } }
  const cases = [
    { choice: { speed: 'misspelt', task: 'reference' }, gives: ['gpt-6.1-sol', 'low', false] },
    { choice: { speed: 'BALANCED', task: 'remix-slides' }, gives: ['gpt-6-astra', 'medium', false] },
    {
      choice: { speed: 'balanced', task: 'remix-slides', mode: 'faithful' },
      gives: ['gpt-6-astra', 'low', false],
    },
    {
      choice: { speed: 'balanced', task: 'remix-slides', mode: 'faithful', overrides: thinkHard },
      gives: ['gpt-6-astra', 'high', true],
    },
    {
      choice: { speed: 'balanced', task: 'remix-rewrite', overrides: thinkHard },
      gives: ['gpt-6-astra', 'low', true],
    },
  ]
  for (const { choice, gives } of cases) {
    test(JSON.stringify(choice), () => {
      const route = speedRouteForTask(choice)
      expect([route?.model, route?.effort, route?.overridden]).toEqual(gives)
    })
  }
  test('is the plan’s own choice for everything else', () => {
    expect(speedRouteForTask({ speed: 'fast', task: 'app-agent' })).toBeNull()
  })
})

test('a stored choice that no longer exists falls back without a word', () => {
  const stored = { write: { model: 'gpt-5', effort: 'low' }, captions: { model: '' }, read: 'x', dream: {} }
  expect(normalizeSpeedOverrides(stored)).toEqual({ write: { effort: 'low' } })
  expect(normalizeSpeedOverrides(['write'])).toEqual({})
})
