// Writes down the tests that passed only when they were tried again, and what went wrong before, for the end of a run.
import { writeFileSync } from 'node:fs'
import type { Reporter, TestModule } from 'vitest/node'

export default class Unstable implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]) {
    const names = modules.flatMap((module) =>
      [...module.children.allTests()].flatMap((test) => {
        if (!test.diagnostic()?.flaky) return []
        const [why = ''] = test.result().errors?.[0]?.message.split('\n') ?? []
        return [`${module.relativeModuleId} > ${test.fullName}: ${why}`]
      }),
    )
    if (names.length && process.env.UNSTABLE) writeFileSync(process.env.UNSTABLE, `${names.join('\n')}\n`)
  }
}
