// On a machine where many people work, runs of the whole suite take turns: each is over in a minute then, instead of
// all together in ten. Runs of single files start at once.
import { spawn, spawnSync } from 'node:child_process'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const shared = globalThis as { itsTurn?: Promise<unknown> }

export async function setup() {
  const single = process.argv.slice(2).some((word) => !word.startsWith('-') && /[/.]/.test(word))
  if (single || process.env.CI || spawnSync('which', ['flock']).status) return
  // The lock is open again when this process ends, however it ends: `cat` then has nothing to read from.
  shared.itsTurn ??= new Promise<void>((begin) => {
    const lock = join(tmpdir(), 'whole-suite.lock')
    const holder = spawn('flock', ['-w', '420', lock, '-c', 'echo; cat'], { stdio: ['pipe', 'pipe', 'ignore'] })
    const go = () => {
      for (const one of [holder, holder.stdin, holder.stdout]) (one as unknown as { unref: () => void }).unref()
      begin()
    }
    for (const event of ['exit', 'error']) holder.once(event, go) // waited long enough
    holder.stdout.once('data', go)
  })
  await shared.itsTurn
}
