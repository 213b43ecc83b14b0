// Writes down the tests that passed only when they were tried again, for the end of a run.
import { writeFileSync } from 'node:fs'
import type { Reporter, TestModule } from 'vitest/node'

export default class Unstable implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]) {
    const names = modules.flatMap((module) =>
      [...module.children.allTests()].flatMap((test) =>
        test.diagnostic()?.flaky ? [`${module.relativeModuleId} > ${test.fullName}`] : [],
      ),
    )
    if (names.length && process.env.UNSTABLE) writeFileSync(process.env.UNSTABLE, `${names.join('\n')}\n`)
  }
}
