import { writeFileSync } from 'node:fs'
import type { Reporter, TestCase, TestModule } from 'vitest/node'

/** Hands the counts of a run to `npm test`, which adds them to its other checks, and names what passed only at the second try. */
export default class SummaryReporter implements Reporter {
  private passed = 0
  private failed = 0
  private readonly shaky: string[] = []

  onTestCaseResult(test: TestCase): void {
    const { state } = test.result()
    if (state === 'passed') this.passed++
    if (state === 'failed') this.failed++
    if (test.diagnostic()?.flaky) {
      // What had failed at first.
      const [reason] = test.result().errors ?? []
      const why = reason?.message.split('\n').slice(0, 12).join('\n').slice(0, 1500)
      this.shaky.push([`${test.module.relativeModuleId}: ${test.fullName}`, why].join('\n'))
    }
  }

  onTestRunEnd(modules: readonly TestModule[], errors: readonly unknown[]): void {
    const broken = modules.filter((module) => module.errors().length > 0).length
    for (const name of this.shaky) console.warn(`Passed only at the second try: ${name}`)
    const target = process.env.RADAREZ_TEST_SUMMARY
    if (target) {
      writeFileSync(
        target,
        JSON.stringify({ passed: this.passed, failed: this.failed + broken + errors.length }),
      )
    }
  }
}
