// Types, lint and format, side by side. Prints only what fails.
import { spawn } from 'node:child_process'

const checks = [['tsc'], ['tsc', '-p', 'web/workers'], ['oxlint', '--quiet'], ['oxfmt', '--check']]

const run = ([command, ...args]) =>
  new Promise((done) => {
    let output = ''
    const child = spawn(`node_modules/.bin/${command}`, args)
    child.stdout.on('data', (text) => (output += text))
    child.stderr.on('data', (text) => (output += text))
    child.on('error', (error) => done(`${command}: ${error.message}`))
    child.on('close', (code) => done(code ? `${command} ${args.join(' ')}\n${output}` : ''))
  })

const failures = (await Promise.all(checks.map(run))).filter(Boolean)
if (failures.length) {
  console.error(failures.join('\n'))
  process.exit(1)
}
