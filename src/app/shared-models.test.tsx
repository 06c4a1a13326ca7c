import { expect, test } from 'vitest'
import { commands } from 'vitest/browser'
import { modelResults } from '../../tests/support/model-results.ts'

declare module 'vitest/browser' {
  interface BrowserCommands {
    /** The same function, run in Node. */
    modelResults: typeof modelResults
  }
}

test('the interface and the service get the same results from the same inputs', async () => {
  const inService = await commands.modelResults()
  const inInterface = await modelResults()
  for (const area of Object.keys(inService)) {
    expect(JSON.parse(JSON.stringify(inInterface[area])), area).toEqual(inService[area])
  }
})
