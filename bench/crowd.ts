// A crowd at a small server: npx tsx bench/crowd.ts [pages] [seconds] [writes a second] [folder with a sample company]
// Each page follows five lists of the sample company; somebody writes into them. Says how much memory the server takes at
// the start and at the end, and how long a change takes to reach the pages. Ends by itself; speaks only to its own server.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { Agent, type IncomingMessage, request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createGunzip } from 'node:zlib'
import { BLENDING } from '#records/blending'
import { FINISHED_LOTS } from '#records/finished-lots'
import { LINE_RECORDS } from '#records/line-records'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { SHIFT_SCHEDULES } from '#records/shift-schedules'
import { PASSWORD, run } from '#e2e/browser'
import { settings } from '#utils/settings'

/**
 * Measures a server of its own under many listening pages. It fills a temporary folder, starts the
 * server on it, signs in six accounts and opens the pages in groups. Then it writes the current
 * time into documents that the pages follow; each page reads that time back from its channel and
 * adds the difference to `delays`, which all pages share with the two counters. At the end `gone`
 * is set before the server stops, so that the listeners fall silent, and the folder is removed.
 */
const [pages = 200, seconds = 60, writes = 10] = process.argv.slice(2, 5).map(Number)
/**
 * The folder is the fourth argument, so the three numbers have to stand before it. Their defaults
 * hold only for arguments left out: a word that is no number becomes NaN.
 */
const company = process.argv[5]
/** With a number: only the newest. */
const lists: [collection: string, limit?: number][] = [
  [BLENDING],
  [FINISHED_LOTS, 100],
  [LINE_RECORDS, 20],
  [PRODUCTION_BATCHES],
  [SHIFT_SCHEDULES],
]
/**
 * Lies between 18000 and 18999, so two runs at the same time seldom meet: process 12345 takes
 * 18345.
 */
const port = 18_000 + (process.pid % 1000)
const database = 'projects/crowd/databases/(default)'
const folder = mkdtempSync(join(tmpdir(), 'crowd-'))
/**
 * Each page keeps a request open nearly all the time. With a limit on sockets, further pages and
 * the writes would queue here, and the delays would measure the queue.
 */
const agent = new Agent({ keepAlive: true, maxSockets: Infinity })

const env = { ...process.env, PORT: String(port), DATA_DIR: folder, SAMPLE_PASSWORD: PASSWORD }
// The server works on a copy, so the given folder stays as it was.
if (company) cpSync(company, folder, { recursive: true })
else await run(['--import', 'tsx', 'e2e/company.ts', folder], env)
const server = spawn(process.execPath, ['--import', 'tsx', 'backend/main.ts'], {
  env,
  stdio: ['ignore', 'pipe', 'inherit'],
})
let gone = false
server.once('exit', () => (gone = true))
// Also covers an end that does not pass through the `finally` below; an exit handler cannot wait,
// hence the hard signal.
process.once('exit', () => server.kill('SIGKILL'))

/**
 * Resident memory as Linux tells it in kB, given in MB: 204800 becomes 200. It throws once the
 * server's process is gone.
 */
const memory = () =>
  Math.round(Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${server.pid}/status`, 'utf8'))![1]) / 1024)
const sleep = (ms: number) => new Promise((done) => setTimeout(done, ms))

/**
 * Resolves when the headers are there. The caller has to read or drain the body, or the socket
 * does not come free.
 */
async function ask(path: string, { headers = {}, body }: { headers?: Record<string, string>; body?: string } = {}) {
  const sent = request({ port, path, agent, method: body === undefined ? 'GET' : 'POST', headers })
  sent.end(body)
  const [answer] = (await once(sent, 'response')) as [IncomingMessage]
  return answer
}
async function post(path: string, body: unknown, headers = {}) {
  const answer = await ask(path, { body: JSON.stringify(body), headers })
  let text = ''
  for await (const chunk of answer) text += String(chunk)
  if (answer.statusCode !== 200) throw new Error(`${path}: ${answer.statusCode} ${text}`)
  return JSON.parse(text) as never
}

const delays: number[] = []
let documents = 0
let answers = 0

const newest = [{ field: { fieldPath: 'date' }, direction: 'DESCENDING' }]

/** One open page: it asks once, then only listens and comes back when an answer ends. */
async function open(token: string) {
  const channel = '/google.firestore.v1.Firestore/Listen/channel'
  const form = new URLSearchParams({ headers: `Authorization:Bearer ${token}`, count: String(lists.length), ofs: '0' })
  lists.forEach(([collectionId, limit], i) => {
    const query = {
      parent: `${database}/documents`,
      structuredQuery: { from: [{ collectionId }], ...(limit && { orderBy: newest, limit }) },
    }
    // The five lists get the targets 2, 4, 6, 8 and 10.
    form.set(`req${i}___data__`, JSON.stringify({ database, addTarget: { targetId: 2 * i + 2, query } }))
  })
  const first = await ask(`${channel}?VER=8&RID=1&CVER=22`, { body: form.toString() })
  const session = String(first.headers['x-http-session-id'])
  first.resume()
  // Number of the last array received; the next request sends it as AID and so tells the server
  // how far this page has come.
  let acknowledged = 0
  let current = 0
  const listen = async () => {
    while (!gone) {
      const path = `${channel}?VER=8&RID=rpc&SID=${session}&AID=${acknowledged}&CI=0&TYPE=xmlhttp`
      const answer = await ask(path, { headers: { 'accept-encoding': 'gzip' } })
      if (answer.statusCode !== 200) throw new Error(`A page lost its channel: ${answer.statusCode}`)
      answers++
      let text = ''
      let length = -1 // of the next message, once it is known
      const parts = answer.headers['content-encoding'] === 'gzip' ? answer.pipe(createGunzip()) : answer
      for await (const part of parts.setEncoding('utf8') as AsyncIterable<string>) {
        text += part
        for (;;) {
          // A message comes as its length, a line break and then its text, and a chunk may end
          // anywhere. After `7\n[[1` the length is 7 but only 3 characters are there, so the loop
          // leaves; `,0]]` completes it. Once the length is known, 0 stands in for the search.
          const end = length < 0 ? text.indexOf('\n') : 0
          if (end < 0) break
          if (length < 0) {
            length = Number(text.slice(0, end))
            text = text.slice(end + 1)
          }
          if (text.length < length) break
          const message = text.slice(0, length)
          text = text.slice(length)
          length = -1
          const arrays = JSON.parse(message) as [number, unknown][]
          acknowledged = arrays.at(-1)![0]
          documents += message.split('"documentChange"').length - 1
          current += message.split('"CURRENT"').length - 1
          // Only the writes below set this field. Both times come from this process, so no second
          // clock distorts the difference, and one write counts once for each page that hears of
          // it.
          for (const [, at] of message.matchAll(/"crowdAt":\{"integerValue":"(\d+)"/g))
            delays.push(Date.now() - Number(at))
        }
      }
    }
  }
  void listen().catch((error: unknown) => gone || console.error(error))
  // The page counts as open when each list has been reported complete, so the first documents are
  // in before writing starts.
  while (current < lists.length) await sleep(20)
}

try {
  // The listener stays on afterwards and keeps emptying the pipe; a full one could hold the server
  // up.
  await new Promise<void>((ready) => server.stdout.on('data', (said) => String(said).includes('Password:') && ready()))
  // Each has only so much of the server's time.
  const tokens: string[] = []
  for (const name of ['admin', 'giamsat', 'doitruong', 'sanxuat', 'kiemnghiem', 'vanphong']) {
    const { idToken } = (await post('/identitytoolkit.googleapis.com/v1/accounts:signInWithPassword?key=x', {
      email: `${name}@${settings.mailDomain}`,
      password: PASSWORD,
    })) as { idToken: string }
    tokens.push(idToken)
  }
  const headers = { authorization: `Bearer ${tokens[0]}` }
  const commit = (body: unknown) => post(`/v1/${encodeURI(database)}/documents:commit`, body, headers)
  console.log(`The server alone: ${memory()} MB`)

  const start = performance.now()
  // Ten at a time, the last group smaller: 25 pages make 10, 10 and 5. The accounts take turns, so
  // page 6 is the first account's again.
  for (let done = 0; done < pages; done += 10)
    await Promise.all(
      Array.from({ length: Math.min(10, pages - done) }, (_, n) => open(tokens[(done + n) % tokens.length]!)),
    )
  const took = ((performance.now() - start) / 1000).toFixed(1)
  console.log(`${pages} pages opened in ${took} s, ${Math.round(documents / pages)} documents each: ${memory()} MB`)

  const names: string[][] = []
  for (const [collectionId] of lists) {
    // Twenty is the smallest limit in `lists`. With more, some writes would hit line records that
    // no page follows, and no delay would come of them.
    const structuredQuery = { from: [{ collectionId }], orderBy: newest, limit: 20 }
    const found = (await post(
      `/v1/${encodeURI(database)}/documents:runQuery`,
      { structuredQuery },
      headers,
    )) as object[]
    names.push((found as { document: { name: string } }[]).map(({ document }) => document.name))
  }
  const note = 'x'.repeat(1000)
  let most = 0
  const until = performance.now() + seconds * 1000
  for (let n = 0; performance.now() < until; n++) {
    // The clock starts before the write, so its duration counts into the interval: at 10 writes a
    // second, one of 30 ms is followed by 70 ms of waiting. Slower writes lower the rate and are
    // not caught up.
    const next = sleep(1000 / writes)
    const here = names[n % lists.length]!
    const name = here[n % here.length]!
    const fields = { crowdAt: { integerValue: String(Date.now()) }, note: { stringValue: note } }
    // The mask limits the update to these two fields; without it the document would lose its
    // others.
    await commit({ writes: [{ update: { name, fields }, updateMask: { fieldPaths: ['crowdAt', 'note'] } }] })
    most = Math.max(most, memory())
    if (n % (10 * writes) === 0) console.log(`after ${Math.round(n / writes)} s: ${memory()} MB`)
    await next
  }
  // Gives the last changes time to reach the pages before the delays are sorted.
  await sleep(1000)
  delays.sort((a, b) => a - b)
  // Of 200 sorted delays, 0.5 takes index 100 and 0.95 index 190; 1 would point past the end and
  // is held at 199.
  const share = (part: number) => delays[Math.min(delays.length - 1, Math.floor(delays.length * part))]
  console.log(`Memory at most ${most} MB; ${answers} answers`)
  console.log(
    `${delays.length} changes told: half within ${share(0.5)} ms, 95 % within ${share(0.95)} ms, all ${share(1)} ms`,
  )
} catch (error) {
  console.error(error) // the process ends before anybody else could say it
} finally {
  gone = true
  // After an exit that has already happened, waiting for the event would not end.
  if (server.exitCode === null) {
    server.kill('SIGTERM')
    await once(server, 'exit')
  }
  rmSync(folder, { recursive: true, force: true })
  process.exit()
}
