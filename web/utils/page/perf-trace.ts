// Where a page's time goes until it can be used: its own steps, reads of documents, web requests, slow files.
// Loaded only when the address asks for it with `perf=1`.
import { html, render } from 'lit-html'
import { thisMoment } from '#utils/dates'
import { isOnPage } from '#utils/server/backend'
import { collection, db, getDocs, addHook, type StoreCall, type DocumentReference, type Query } from '#utils/db'
import { keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'

/**
 * One line of the timeline. Reads and requests are added when they end but bear the time of their
 * start, so the list is in order of ending and `t` can go back from one record to the next.
 */
interface TraceRecord {
  kind: 'step' | 'fs' | 'net'
  /** Milliseconds since the page began to load. */
  t: number
  /** None: a boundary, where a new task begins. */
  dur: number | null
  label: string
  note: string
  /** Documents read. */
  docs?: number
  /** They came from the device. */
  cached?: boolean
  /**
   * The key by which `reads` groups. A failed read has neither this nor `docs`, and so stays out
   * of that table.
   */
  collection?: string
}

/**
 * Both are in milliseconds: from the first on, a row of the panel turns red; from the second on, a
 * file is listed. The heading in `report` spells out its 300 itself, so change the two together.
 */
const slow = 1000
const slowFile = 300
/** What brings documents is measured as reads, and their streams stay open; sign-in is kept out of a report that people send. */
const skipped =
  /\/channel\?|google\.firestore|\/documents\b.*:(runQuery|batchGet)$|identitytoolkit|securetoken|^(data|blob):/

const records: TraceRecord[] = []
const listeners = new Map<string, number>()
/**
 * 0 is the moment the page began to load, so the first mark measures everything since then.
 */
let lastMark = 0

const now = () => performance.now()
const time = (ms: number) => (ms >= 1000 ? `${(ms / 1000).toFixed(2)} s` : `${Math.round(ms)} ms`)
/**
 * The ellipsis counts as well, so the result is never longer than `length`.
 */
const cut = (text: string, length: number) => (text.length > length ? `${text.slice(0, length - 1)}…` : text)
const message = (error: unknown) => (error instanceof Error ? error.message : String(error))
const noted = (note: string, before: string) => (note ? `${before}[${note}]` : '')

/** Without the query: it may hold a sign-in token, and reports are sent around. */
function shortAddress(address: string) {
  // Relative addresses are resolved against the page's own. What cannot be read as an address
  // becomes "?", so that measuring never makes a request fail.
  try {
    const { host, pathname } = new URL(address, location.href)
    return host === location.host ? pathname : host + pathname
  } catch {
    return '?'
  }
}

function add(record: TraceRecord) {
  records.push(record)
  draw()
}

// Documents

/** A query's parts are known only to the SDK itself: wherever one is not where it was, the label says "?". */
type Inside = {
  _query?: { path: { canonicalString(): string }; collectionGroup?: string; filters?: unknown[]; limit?: number }
}

/**
 * Tells what is read: `label` with the number of filters and the limit, `collection` without them,
 * so that different queries of one collection are added up together. Two filters and a limit of 5
 * on `lots` give "lots (2 lọc, limit 5)" and "lots".
 */
function describe(target: DocumentReference | Query): { label: string; collection: string; tag: string } {
  try {
    if (target.type === 'document') return { label: target.path, collection: target.parent.path, tag: 'doc' }
    // Where the SDK has no `_query`, taking it apart throws, and the catch below answers with "?".
    const { path, collectionGroup, filters = [], limit } = (target as Inside)._query!
    const name = collectionGroup ? `nhóm:${collectionGroup}` : path.canonicalString()
    const parts = [filters.length ? `${filters.length} lọc` : '', limit ? `limit ${limit}` : ''].filter(Boolean)
    const label = parts.length ? `${name} (${parts.join(', ')})` : name
    return { label, collection: name, tag: target.type === 'collection' ? 'collection' : 'truy vấn' }
  } catch {
    return { label: '?', collection: '?', tag: 'truy vấn' }
  }
}

/** Of the SDK, or the plain documents that were read past it (`whole-collection`). */
type Answer = { size?: number; exists?: () => boolean; metadata?: { fromCache?: boolean } } | unknown[]

function addRead(t: number, label: string, where: string, answer: Answer, end = '') {
  const plain = Array.isArray(answer)
  // Plain answers may have gaps for documents that do not exist; these are not counted. A query's
  // answer has a `size`, a single document's has not and counts as 1 or 0.
  const docs = plain ? answer.filter(Boolean).length : (answer.size ?? (answer.exists?.() ? 1 : 0))
  const cached = !plain && !!answer.metadata?.fromCache
  const note = `${docs} doc${cached ? ' · đệm' : ''}${end}`
  add({ kind: 'fs', t, dur: now() - t, label, note, docs, cached, collection: where })
}

/**
 * Stands around each call to the store that the hook reports: `next` does the call itself. Saves,
 * calls without a target and reads of other names pass unmeasured. The caller gets the same answer
 * or error as without tracing.
 */
function around(call: StoreCall, next: () => unknown) {
  const { kind, name, target, deliver } = call
  if (!target || kind === 'save' || (kind === 'read' && !/^(getDoc|readWhole|readDocuments)/.test(name))) return next()
  const t = now()
  const { label, collection: where, tag } = describe(target)
  if (kind === 'read')
    return (next() as Promise<Answer>).then(
      (answer) => {
        addRead(t, `${tag} ${label}`, where, answer)
        return answer
      },
      (error: unknown) => {
        add({ kind: 'fs', t, dur: now() - t, label: `${tag} ${label}`, note: `LỖI ${message(error)}` })
        throw error
      },
    )
  const heard = `nghe ${label}`
  let first = true
  // Has to be in place before `next` opens the listener, or the first snapshot could be missed.
  // Only that one is recorded, as the wait for data; later ones are just passed on.
  call.deliver = (snapshot) => {
    if (first) addRead(t, heard, where, snapshot as Answer, ' · lần đầu')
    first = false
    deliver?.(snapshot)
  }
  const stop = next() as () => void
  // Counted after `next`, so a listener that fails to open does not appear as open. Several with
  // the same label share one count.
  listeners.set(heard, (listeners.get(heard) ?? 0) + 1)
  let open = true
  // A listener may be closed more than once; `open` lets only the first time lower the count,
  // which others with the same label share.
  return () => {
    if (open) listeners.set(heard, Math.max(0, listeners.get(heard)! - 1))
    open = false
    stop()
  }
}

// Web requests

function watchRequests() {
  const { fetch } = globalThis
  // Keeps the former `fetch` and calls it for the actual request. The time ends when the
  // response's headers are there, not its body, and a status such as 404 is noted as a number,
  // since `fetch` fails only where no response comes.
  globalThis.fetch = async (input, init) => {
    const address = input instanceof Request ? input.url : String(input)
    if (skipped.test(address)) return fetch(input, init)
    const t = now()
    const record = (note: string) =>
      add({ kind: 'net', t, dur: now() - t, label: `fetch ${shortAddress(address)}`, note })
    try {
      const response = await fetch(input, init)
      record(String(response.status))
      return response
    } catch (error) {
      record('LỖI')
      throw error
    }
  }
}

function milestones(): [string, number][] {
  const [page] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
  if (!page) return []
  const all: [string, number][] = [
    ['máy chủ trả HTML (TTFB)', page.responseStart],
    ['tải xong HTML', page.responseEnd],
    ['DOM sẵn sàng', page.domContentLoadedEventEnd],
    ['load xong (mọi tệp)', page.loadEventEnd],
  ]
  // The browser gives 0 for what has not happened yet, such as the end of loading while files are
  // still on their way.
  return all.filter(([, ms]) => ms > 0)
}

function slowFiles(least = slowFile) {
  const files = performance.getEntriesByType('resource') as PerformanceResourceTiming[]
  return files
    .filter(({ duration }) => duration >= least)
    .sort((a, b) => b.duration - a.duration)
    .slice(0, 12)
    .map(({ name, duration, transferSize }) => ({
      name: shortAddress(name),
      duration,
      kb: Math.round((transferSize || 0) / 1024),
    }))
}

// Reports

function summary() {
  const reads = records.filter(({ kind }) => kind === 'fs')
  const docs = reads.reduce((sum, record) => sum + (record.docs ?? 0), 0)
  const lines = [`Tổng tới lúc này: ${time(now())} · ${reads.length} truy vấn Firestore · ${docs} doc`]
  const step = records.filter(({ kind }) => kind === 'step').at(-1)
  if (step) lines.push(`Mốc cuối: ${cut(step.label, 46)} ở +${Math.round(step.t)}`)
  lines.push('CHẬM NHẤT:')
  // `filter` makes a new array, so sorting it leaves the timeline in its order. Boundaries have no
  // duration to compare.
  const slowest = records.filter(({ dur }) => dur !== null).sort((a, b) => b.dur! - a.dur!)
  for (const [i, { dur, label, note }] of slowest.slice(0, 5).entries())
    lines.push(`  ${i + 1}. ${time(dur!)}  ${cut(label, 60)}${noted(note, '  ')}`)
  // Closed listeners stay in the map with a count of 0 and are dropped here.
  const open = [...listeners].filter(([, count]) => count).sort(([, a], [, b]) => b - a)
  if (open.length) {
    lines.push(`KÊNH REALTIME ĐANG MỞ: ${open.reduce((sum, [, count]) => sum + count, 0)}`)
    for (const [label, count] of open.slice(0, 8)) lines.push(`  ${count}×  ${cut(label, 60)}`)
  }
  return lines.join('\n')
}

function report() {
  const span = (dur: number | null) => (dur === null ? '' : time(dur)).padStart(8)
  return [
    '=== ĐO THỜI GIAN MỞ APP ===',
    location.origin + location.pathname,
    thisMoment().toLocaleString('vi-VN', { timeZone: 'Asia/Ho_Chi_Minh' }),
    '',
    '-- Trình duyệt tải trang --',
    ...milestones().map(([label, ms]) => `${span(ms)}  ${label}`),
    '',
    '-- Diễn biến (mốc / truy vấn / mạng) --',
    '   +ms      mất     việc',
    ...records.map(({ kind, t, dur, label, note }) => {
      const start = String(Math.round(t)).padStart(6)
      return `${start} ${span(dur)}  ${kind === 'step' ? '● ' : ''}${label}${noted(note, '   ')}`
    }),
    '',
    '-- Tệp tải chậm (>300ms) --',
    ...slowFiles().map(({ name, duration, kb }) => `${span(duration)}  ${name}${kb ? `  ${kb} KB` : ''}`),
    '',
    summary(),
  ].join('\n')
}

/**
 * Adds up documents by collection, those from the server apart from those the device had, and puts
 * the most read from the server first. With `print` false it only returns the table.
 */
function reads(print = true) {
  const rows = new Map<
    string,
    { 'Bộ sưu tập': string; 'Lượt gọi': number; 'Doc máy chủ': number; 'Doc từ đệm': number }
  >()
  for (const { docs, cached, collection: name = '?' } of records) {
    if (docs === undefined) continue
    const row = rows.get(name) ?? { 'Bộ sưu tập': name, 'Lượt gọi': 0, 'Doc máy chủ': 0, 'Doc từ đệm': 0 }
    row['Lượt gọi']++
    row[cached ? 'Doc từ đệm' : 'Doc máy chủ'] += docs
    rows.set(name, row)
  }
  const table = [...rows.values()].sort((a, b) => b['Doc máy chủ'] - a['Doc máy chủ'])
  if (print) {
    const sum = (key: 'Doc máy chủ' | 'Doc từ đệm') => table.reduce((total, row) => total + row[key], 0)
    const free = sum('Doc từ đệm')
    const more = free ? `  (thêm ${free.toLocaleString('vi-VN')} doc lấy từ đệm — miễn phí)` : ''
    // A warning, because the console gate silences `log`, `info` and `debug` unless the device
    // asks for them.
    console.warn(`TÍNH TIỀN: ${sum('Doc máy chủ').toLocaleString('vi-VN')} doc đọc từ MÁY CHỦ${more}`)
    console.table(table)
  }
  return table
}

/** How many finished lots and blendings name no factory. */
async function raSoat() {
  // Reads both collections whole, one after the other, and leaves out deleted documents only
  // afterwards. A factory name of nothing but spaces counts as missing.
  const rows = []
  for (const name of ['eudrFinishedLots', 'eudrBlending']) {
    const { docs } = await getDocs(collection(db, name))
    const live = docs.filter((one) => !one.get('deletedAt'))
    const counts: Record<string, number> = {}
    let missing = 0
    for (const one of live) {
      const factory = String(one.get('factory') ?? '').trim()
      if (factory) counts[factory] = (counts[factory] ?? 0) + 1
      else missing++
    }
    const text = Object.entries(counts).map(([factory, count]) => `${factory}: ${count}`)
    rows.push({ 'Bộ sưu tập': name, Tổng: live.length, 'Thiếu nhà máy': missing, 'Theo nhà máy': text.join(', ') })
  }
  console.table(rows)
  return rows
}

// Panel

let hidden = false
let place: HTMLElement | undefined
let due = false

async function copyReport() {
  const text = report()
  // The way without the clipboard service: `execCommand` copies what is selected, so the field
  // must be in the page, though nobody sees it.
  const byField = () => {
    const field = document.createElement('textarea')
    field.value = text
    field.style.cssText = 'position:fixed;opacity:0'
    document.body.append(field)
    field.select()
    const done = document.execCommand('copy')
    field.remove()
    return done
  }
  const done = await navigator.clipboard
    .writeText(text)
    .then(() => true, byField)
    .catch(byField)
  alert(done ? 'Đã chép báo cáo đo thời gian.' : 'Không chép được, xem ở Console: PT.report()')
}

/**
 * Holds until the page is loaded again. Recording goes on, and the report stays complete.
 */
function hide() {
  hidden = true
  place?.remove()
}

/** Once per frame, whatever is recorded meanwhile. */
function draw() {
  // Without a body nothing is marked as due, so a later call can still draw; `startTrace` sees to
  // one when the document is ready.
  if (hidden || due || !globalThis.document?.body) return
  due = true
  requestAnimationFrame(() => {
    // Cleared before drawing, so that a record added from now on gets a frame of its own. `hidden`
    // is asked again because the panel may have been closed since the frame was requested.
    due = false
    if (hidden) return
    if (!place) {
      place = document.createElement('div')
      place.className = 'card small'
      place.style.cssText =
        'position:fixed;right:.5rem;bottom:.5rem;z-index:1080;width:min(30rem,calc(100vw - 1rem));max-height:60vh'
      document.body.append(place)
    }
    render(panel(), place)
    const list = place.querySelector('[data-rows]')
    // Keeps the newest row in view.
    if (list) list.scrollTop = list.scrollHeight
  })
}

const panel = () => html`
  <div class="card-header d-flex align-items-center gap-2 p-2">
    <b class="flex-fill">⏱ ĐO THỜI GIAN MỞ APP</b>
    <button type="button" class="btn btn-sm btn-outline-secondary" @click=${copyReport}>Sao chép</button>
    <button type="button" class="btn btn-sm btn-outline-secondary" @click=${hide}>Ẩn</button>
  </div>
  <div data-rows style="overflow:auto;overflow-wrap:anywhere" class="p-2">
    ${records.map(
      ({ t, dur, label, note }) =>
        html`<div class=${(dur ?? 0) >= slow ? 'text-danger fw-bold' : ''}>
          +${Math.round(t)} ${dur === null ? '' : time(dur)} ${cut(label, 90)}
          <span class="text-secondary">${note}</span>
        </div>`,
    )}
  </div>
  <pre class="card-footer m-0 p-2" style="white-space:pre-wrap">${summary()}</pre>
`

export const pageTrace = {
  /** A step has ended here. With `milestone` a new one begins: what came before was the person looking at the screen. */
  mark(label: string, note = '', milestone = false) {
    const t = now()
    // After a boundary at 4000, a mark at 5200 is recorded as a step from 4000 that took 1200 ms.
    // Both kinds move `lastMark`, so each step begins where the last mark stood.
    add(
      milestone
        ? { kind: 'step', t, dur: null, label, note }
        : { kind: 'step', t: lastMark, dur: t - lastMark, label, note },
    )
    lastMark = t
  },
  done: (label: string) => pageTrace.mark(label),
  report,
  reads,
  raSoat,
}

/** From here on reads and requests are measured. Returns the way to stop it. */
export function startTrace() {
  // Taken before `watchRequests` puts its own in place, so that stopping can restore it. Records
  // and listener counts are kept after the stop.
  const { fetch } = globalThis
  const unhook = addHook({ around })
  watchRequests()
  if (globalThis.document && !document.body) document.addEventListener('DOMContentLoaded', draw, { once: true })
  return () => {
    unhook()
    globalThis.fetch = fetch
  }
}

if (isOnPage) {
  // An address without `perf` counts as on; only `perf=0` turns tracing off, and then the key on
  // the device is removed as well.
  const on = new URLSearchParams(location.search).get('perf') !== '0'
  keepOnDevice('perf', on ? '1' : undefined)
  if (on) {
    publish({ PT: pageTrace })
    startTrace()
  }
}

declare module '#utils/modules' {
  interface Modules {
    PT: typeof pageTrace
  }
}
