// The check, then every test. The last line counts them.
import { spawnSync } from 'node:child_process'
import { readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const check = spawnSync(process.execPath, ['tools/check.js'], { stdio: 'inherit' })

const report = join(tmpdir(), `tests-${process.pid}.json`)
const tests = spawnSync(
  'node_modules/.bin/vitest',
  ['run', '--reporter=dot', '--reporter=json', `--outputFile.json=${report}`, ...process.argv.slice(2)],
  { stdio: 'inherit' },
)
let passed = 0
let failed = 0
try {
  const result = JSON.parse(readFileSync(report, 'utf8'))
  passed = result.numPassedTests
  failed = result.numFailedTests
  rmSync(report)
} catch {
  failed = 1
}
if (tests.status && !failed) failed = 1
if (check.status) failed += 1
console.log(`${passed} passed, ${failed} failed`)
process.exit(failed ? 1 : 0)
