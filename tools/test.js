// The check beside every test. The last line counts them.
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const check = new Promise((done) =>
  spawn(process.execPath, ['tools/check.js'], { stdio: 'inherit' }).on('exit', (code) => done(code === 0)),
)

/** Tests that passed only when they were tried again: unstable ones, or a busy machine. */
const unstable = []

/** All tests take a fifth of it, ms. Where a worker never ends the report is there all the same. */
const LONGEST = 40 * 60_000

/** One run of vitest; `files` are those that failed. */
function run(args) {
  const report = join(tmpdir(), `tests-${process.pid}.json`)
  const { status, signal } = spawnSync(
    'node_modules/.bin/vitest',
    [
      'run',
      '--reporter=dot',
      '--reporter=json',
      '--reporter=./tools/unstable.ts',
      `--outputFile.json=${report}`,
      ...args,
    ],
    { stdio: 'inherit', env: { WORKERS: '100%', ...process.env, UNSTABLE: `${report}.unstable` }, timeout: LONGEST },
  )
  if (existsSync(`${report}.unstable`)) {
    unstable.push(...readFileSync(`${report}.unstable`, 'utf8').split('\n').filter(Boolean))
    rmSync(`${report}.unstable`)
  }
  try {
    const result = JSON.parse(readFileSync(report, 'utf8'))
    rmSync(report)
    const files = result.testResults.filter((file) => file.status === 'failed').map((file) => file.name)
    return {
      status: status ?? Number(!result.success),
      files,
      passed: result.numPassedTests,
      failed: result.numFailedTests,
    }
  } catch {
    console.log(`The tests ended without a report: ${signal ?? `exit status ${status}`}`)
    return { status: 1, files: [], passed: 0, failed: 1 }
  }
}

let { status, files, passed, failed } = run(process.argv.slice(2))
// Test files share modules, and a busy machine keeps some waiting: a few that failed get another go, each by itself.
if (status && files.length && files.length <= 8) {
  console.log(`\nOnce more, alone:\n${files.join('\n')}\n`)
  const again = files.map((file) => run([file]))
  unstable.push(...files.filter((_, at) => !again[at].status))
  const left = again.reduce((sum, one) => sum + one.failed, 0)
  passed += failed - left
  failed = left
  status = again.some((one) => one.status) ? 1 : 0
}
if (status && !failed) failed = 1
if (!(await check)) {
  failed += 1
  console.log('npm run check fails')
}
if (unstable.length) console.log(`Needed another go: ${unstable.length}\n  ${unstable.join('\n  ')}`)
console.log(`${passed} passed, ${failed} failed`)
process.exit(failed ? 1 : 0)
