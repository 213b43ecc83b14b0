// A device whose taps are measured, in processor time: other work on this machine hardly changes it. It is driven through the
// browser's debugging port alone: a driver that listens to the network has the page decode each answer once more.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { SourceMap } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import WebSocket from 'ws'
import { browserHere } from '#e2e/browser'
import { storedOf } from '#e2e/person'

/** By how much a weak phone is slower than this machine. */
const SLOWER = 4

interface TraceEvent {
  name: string
  ph: string
  pid: number
  tid: number
  id?: string
  /** Start and length by the clock, and length in processor time, µs. */
  ts: number
  dur?: number
  tdur?: number
  args: { name?: string; data?: Profile }
}
interface ProfileNode {
  id: number
  parent?: number
  callFrame: { functionName: string; url?: string; lineNumber?: number; columnNumber?: number }
}
interface Profile {
  startTime?: number
  cpuProfile?: { nodes?: ProfileNode[]; samples?: number[] }
  timeDeltas?: number[]
}
interface Answer {
  id?: number
  method?: string
  params?: { value?: TraceEvent[] }
  result?: { result?: { value?: unknown }; exceptionDetails?: object }
}

/** ms on a weak phone. */
const cost = ({ tdur, dur = 0 }: TraceEvent) => (SLOWER * (tdur ?? dur)) / 1000

/** The longest tasks of the page's main thread. */
function longest(events: readonly TraceEvent[]) {
  const begun = events.find(({ name }) => name === 'TimeStamp')?.ts ?? 0
  const tasks = events.filter(({ name, ph, ts }) => name === 'RunTask' && ph === 'X' && ts > begun)
  const main = events.find(
    ({ name, args, pid, tid }) =>
      name === 'thread_name' &&
      args.name === 'CrRendererMain' &&
      tasks.some((task) => task.pid === pid && task.tid === tid),
  )
  return tasks
    .filter(({ pid, tid }) => pid === main?.pid && tid === main.tid)
    .sort((a, b) => cost(b) - cost(a))
    .slice(0, 3)
}

const maps = new Map<string, SourceMap | undefined>()
/** Our own name for a place in a built file, where `npx vite build --sourcemap` has written its map. */
function placeOf({ functionName, url = '', lineNumber = 0, columnNumber = 0 }: ProfileNode['callFrame']) {
  const name = url.split('/').pop()!.split('?')[0]!
  const file = `dist/assets/${name}.map`
  if (!maps.has(file))
    maps.set(file, existsSync(file) ? new SourceMap(JSON.parse(readFileSync(file, 'utf8'))) : undefined)
  const found = maps.get(file)?.findEntry(lineNumber, columnNumber)
  return found && 'originalSource' in found && found.originalSource
    ? `${(found as { name?: string }).name ?? functionName} ${found.originalSource.replace(/^.*\/(web|node_modules)\//, '$1/')}:${found.originalLine + 1}`
    : `${functionName || '(anonymous)'} ${name}:${columnNumber}`
}

/** Where a task spent its time, functions with all that they call: ms on a weak phone. */
function spentIn(events: readonly TraceEvent[], task: TraceEvent) {
  const start = events.find(({ name, pid, tid }) => name === 'Profile' && pid === task.pid && tid === task.tid)
  const chunks = events.filter(({ name, pid, id }) => name === 'ProfileChunk' && pid === task.pid && id === start?.id)
  const nodes = new Map<number, ProfileNode>()
  const inside: number[] = []
  let at = start?.args.data?.startTime ?? 0
  for (const { args } of chunks.sort((a, b) => a.ts - b.ts)) {
    const { cpuProfile, timeDeltas = [] } = args.data!
    for (const node of cpuProfile?.nodes ?? []) nodes.set(node.id, node)
    for (const [nth, id] of (cpuProfile?.samples ?? []).entries()) {
      at += timeDeltas[nth]!
      if (at >= task.ts && at <= task.ts + task.dur!) inside.push(id)
    }
  }
  const spent = new Map<string, number>()
  for (const id of inside) {
    const places = new Set<string>()
    for (let node = nodes.get(id); node; node = nodes.get(node.parent ?? -1)) places.add(placeOf(node.callFrame))
    for (const place of places) spent.set(place, (spent.get(place) ?? 0) + cost(task) / inside.length)
  }
  return [...spent].filter(([place]) => !/lit-html|^\(/.test(place)).sort(([, a], [, b]) => b - a)
}

/** A signed-in person's phone, or `desk`. Functions are named for taps that take longer than `explain`, ms. */
export async function deviceOf(url: string, as: string, { desk = false, explain = Infinity } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'device-'))
  const { executablePath, args } = browserHere()
  const own = ['--headless', '--no-sandbox', '--remote-debugging-port=0', `--user-data-dir=${folder}`, '--lang=vi-VN']
  const env = { ...process.env, TZ: 'Asia/Ho_Chi_Minh' }
  const browser = spawn(executablePath, [...args, ...own, 'about:blank'], { stdio: 'ignore', detached: true, env })
  const told = join(folder, 'DevToolsActivePort')
  while (!existsSync(told) || !readFileSync(told, 'utf8').includes('\n')) await pause(100)
  const targets = await fetch(`http://127.0.0.1:${readFileSync(told, 'utf8').split('\n')[0]}/json`)
  const page = ((await targets.json()) as { type: string; webSocketDebuggerUrl: string }[]).find(
    ({ type }) => type === 'page',
  )!
  const socket = new WebSocket(page.webSocketDebuggerUrl, { perMessageDeflate: false, maxPayload: 2 ** 30 })
  await once(socket, 'open')

  let last = 0
  let events: TraceEvent[] = []
  const waiting = new Map<number | string, (answer: Answer) => void>()
  socket.on('message', (message: Buffer) => {
    const answer = JSON.parse(message.toString()) as Answer
    if (answer.method === 'Tracing.dataCollected') events = events.concat(answer.params!.value!)
    waiting.get(answer.id ?? answer.method!)?.(answer)
  })
  const heard = (what: number | string) => new Promise<Answer>((done) => waiting.set(what, done))
  function send(method: string, params: object = {}) {
    socket.send(JSON.stringify({ id: ++last, method, params }))
    return heard(last)
  }
  /** What an expression gives in the page. */
  async function run(expression: string) {
    const asked = { expression, awaitPromise: true, returnByValue: true, userGesture: true }
    const { result } = await send('Runtime.evaluate', asked)
    if (result?.exceptionDetails) throw new Error(JSON.stringify(result.exceptionDetails).slice(0, 300))
    return result?.result?.value
  }

  const [width, height] = desk ? [1366, 768] : [360, 640]
  await send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: !desk })
  await send('Emulation.setTouchEmulationEnabled', { enabled: !desk })
  await send('Page.navigate', { url: `${url}/offline.html` })
  await pause(1000)
  for (const { name, value } of await storedOf(url, as))
    await run(`localStorage.setItem(${JSON.stringify(name)}, ${JSON.stringify(value)})`)

  const categories = ['toplevel', 'devtools.timeline', 'disabled-by-default-devtools.timeline']
  if (explain < Infinity) categories.push('disabled-by-default-v8.cpu_profiler')
  return {
    run,
    open: (path: string) => send('Page.navigate', { url: url + path }),
    /** Prints the longest tasks that `act` brings, and answers the longest, ms. `rest`: how long the page may work after it. */
    async tap(what: string, act: () => Promise<unknown>, rest = 1500) {
      events = []
      await send('Tracing.start', { transferMode: 'ReportEvents', traceConfig: { includedCategories: categories } })
      if (explain < Infinity) {
        await pause(1000) // the profiler first lists all functions that there are: no tap's doing
        await run('console.timeStamp()')
      }
      await act()
      await pause(rest)
      const complete = heard('Tracing.tracingComplete')
      await send('Tracing.end')
      await complete
      const tasks = longest(events)
      const [first = 0, ...others] = tasks.map(cost)
      console.log(`${what.padEnd(56)}${[first, ...others].map((ms) => ms.toFixed(0).padStart(5)).join('')} ms`)
      if (first > explain)
        for (const [place, ms] of spentIn(events, tasks[0]!).slice(0, 24))
          console.log(`${ms.toFixed(0).padStart(8)} ${place}`)
      return first
    },
    async end() {
      socket.close()
      process.kill(-browser.pid!) // the browser behind its starter, too
      await pause(1500)
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
