// Types, lint and format, side by side. Prints only what fails. In a room it lints what differs from main, and types go
// on from the last check; on main and in CI everything is looked at anew.
import { execFileSync, spawn } from 'node:child_process'

const git = (...args) => {
  try {
    return execFileSync('git', args, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] })
      .split('\n')
      .filter(Boolean)
  } catch {
    return []
  }
}

/** The files to lint; none for all of them. */
function changed() {
  if (process.env.CI || git('branch', '--show-current')[0] === 'main') return []
  const files = [
    ...git('diff', '--name-only', '--diff-filter=d', git('merge-base', 'main', 'HEAD')[0] ?? 'main'),
    ...git('ls-files', '--others', '--exclude-standard'),
  ]
  return files.some((file) => /(^|\/)(tsconfig|package|\.oxlintrc)|^tools\//.test(file))
    ? []
    : files.filter((file) => /\.[jt]s$/.test(file))
}

const files = changed()
const checks = [['tsc'], ['tsc', '-p', 'web/workers'], ['oxlint', '--quiet', ...files], ['oxfmt', '--check']]

const run = ([command, ...args]) =>
  new Promise((done) => {
    let output = ''
    const child = spawn(`node_modules/.bin/${command}`, args)
    child.stdout.on('data', (text) => (output += text))
    child.stderr.on('data', (text) => (output += text))
    child.on('error', (error) => done(`${command}: ${error.message}`))
    child.on('close', (code) => done(code ? `${command} ${args.slice(0, 5).join(' ')}\n${output}` : ''))
  })

const failures = (await Promise.all(checks.map(run))).filter(Boolean)
if (failures.length) {
  console.error(failures.join('\n'))
  process.exit(1)
}
