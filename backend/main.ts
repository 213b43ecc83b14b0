// `npm start` and `npm run dev`: the back end with the pages, on this machine only.
import './environment'
import { createServer } from 'node:net'
import { readableFrom } from './copies/reading'
import { stateSummary, stateOf } from './copies/state'
import { briefly, isBusy, isDiskFault } from './disk'
import type { OutboxMessage } from '#records/outbox'
import { onWrite } from './jobs/index'
import { Pace } from './pace'
import { firstAccounts, misfit, seed } from './seed/index'
import { type BackendOptions, startBackend } from './server'
import type { Backend } from './services'

// The terminal was closed, or the log's disk is full: people go on working. Unheard, the failure would be logged to the same
// place, and that again.
for (const out of [process.stdout, process.stderr]) out.on('error', () => {})

/** Anybody can send nonsense by the thousand, and each fault is told with its trace: the log does not fill the disk. */
const lines = new Pace(500, 1000)
let leftOut = 0
for (const level of ['error', 'warn', 'info'] as const) {
  const say = console[level]
  console[level] = (...what: unknown[]) => {
    if (!lines.take('')) {
      leftOut++
      return
    }
    if (leftOut) say(`(${leftOut} entries left out)`)
    leftOut = 0
    say(...what)
  }
}

const developing = process.argv.includes('--dev')
if (!developing) process.on('SIGHUP', () => {})
const host = process.env.HOST || '127.0.0.1'

const isFree = (port: number) =>
  new Promise<boolean>((done) => {
    const probe = createServer()
    probe.once('error', () => done(false))
    probe.listen(port, host, () => probe.close(() => done(true)))
  })

async function freePort() {
  for (let port = 8080; ; port++) if (await isFree(port)) return port
}

const wayOut =
  'Make room on the disk, or make it writable, and start again; damaged data are replaced by a copy with "npm run restore".'

/** The back end, and what the terminal says of it. What cannot be read may turn up at each step. */
async function open(options: BackendOptions): Promise<[Backend, string[]]> {
  const backend = await startBackend(options)
  let closing = false
  const stop = () => {
    if (closing) return
    closing = true
    setTimeout(() => process.exit(1), 5000).unref() // something hangs; what was confirmed is stored
    void backend.close().then(() => process.exit(0))
  }
  process.on('SIGINT', stop)
  process.on('SIGTERM', stop)
  try {
    const empty = process.env.SAMPLE === 'no'
    const problem = misfit(backend, empty)
    if (problem) {
      console.error(problem)
      await backend.close()
      process.exit(1)
    }
    if (!options.reading) await seed(backend, { empty })
    const state = await stateOf(backend)
    const known = await firstAccounts(backend, process.stdout.isTTY)
    return [backend, [...(state ? stateSummary(state) : []), '', ...known].map((line) => line && `  ${line}`)]
  } catch (error) {
    process.off('SIGINT', stop).off('SIGTERM', stop)
    await backend.close().catch(() => {}) // damaged files may not close either
    throw error
  }
}

async function main() {
  const { isTTY } = process.stdout
  const port = Number(process.env.PORT) || (await freePort())
  const pages = developing ? await (await import('./dev')).devPages() : 'dist'
  const dataDir = process.env.DATA_DIR || 'data'
  const [backend, lines] = await open({ port, host, dataDir, pages }).catch(async (fault: unknown) => {
    const reading = isDiskFault(fault) ? await readableFrom(dataDir, fault) : undefined
    if (!reading) throw fault
    console.error(
      `\n  NOTHING CAN BE STORED: ${String(fault)}. ${wayOut}\n  Until then people read what lies in ${reading}.`,
    )
    return open({ port, host, dataDir, pages, reading })
  })
  console.log(`\n  ${backend.url}\n\n${lines.join('\n')}\n`)

  if (!process.env.MAIL_SERVER) {
    // Codes for new passwords are among them: they are for the person at this terminal, not for a log file.
    const place = isTTY ? 'they appear here and in' : 'administrators find them in'
    console.log(`  E-mails and push messages are not sent: ${place} the collection "outbox".\n`)
    if (isTTY) onWrite('outbox', ({ after }) => after && showMessage(after as unknown as OutboxMessage))
  }

  // Timed work or a service outside may fail where nobody waits for it: people go on working. Every commit is whole.
  for (const fault of ['uncaughtException', 'unhandledRejection'] as const)
    process.on(fault, (error) => console.error('Nobody expected this:', briefly(error)))
}

const showMessage = ({ kind, to, title, text }: OutboxMessage) =>
  console.log(`${kind === 'mail' ? '✉' : '🔔'} ${to.join(', ')}\n  ${title}\n  ${text.replaceAll('\n', '\n  ')}\n`)

main().catch((error: NodeJS.ErrnoException) => {
  const place = process.env.DATA_DIR || 'data'
  if (error.code === 'EADDRINUSE') console.error(`Port ${process.env.PORT} is in use; choose another with PORT.`)
  else if (isDiskFault(error)) console.error(`The data in "${place}" cannot be opened: ${error.message}. ${wayOut}`)
  else if (isBusy(error.cause)) console.error(`${error.message} Stop the server that runs with them.`)
  else console.error(error)
  process.exit(1)
})
