// The person's surprise checks of today, sent or still on the device.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { lbOpen } from '#components/pictures/lightbox'
import { personalPhoto, photoAddress } from '#diemdanh/personal-photo'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { readerOf } from '#components/tables/reading'
import { updateOfflineBadge } from '#diemdanh/offline/queue'
import { offlineDB, waiting } from '#diemdanh/offline/store'
import { isAuditor, addCard, formatDistance, seesReviews, whenOpened } from '#diemdanh/page'
import { findNearestLot } from '#diemdanh/place/lots'
import { PATROLS } from '#records/checkins'
import type { Patrol } from '#records/patrols'
import { instantOf, timeOf, today } from '#utils/dates'
import { answered, collection, db, deleteDoc, doc, getDocs, limit, orderBy, query, where } from '#utils/db'
import { publish } from '#utils/modules'
import { type KeptPatrol, placeText } from './core/patrol'

/**
 * Patrols that wait for the network: `log.ts` adds and sends them, this module reads them for the
 * list and removes deleted ones.
 */
export const patrolQueue = waiting<KeptPatrol>('patrolQueue')
/**
 * Limits both the query and the merged list. Ten from the server are enough: no older record of
 * the server could be among the ten newest of both sources.
 */
const MAX_PATROLS = 10

interface Row extends Patrol {
  /** Of the record, which a copy on the device has from the start. */
  id: string
}
/**
 * What the card draws from. Loading goes through `read`; adding and deleting set `rows` themselves
 * and so have to call `redraw`.
 */
const list = { rows: [] as Row[], loading: false, problem: '' }

/**
 * Takes the ISO text of a device's copy as well as the stored date of a record. A patrol without a
 * readable time counts as 0 and sinks to the end.
 */
const momentOf = ({ patrolTime }: Patrol) => instantOf(patrolTime)?.getTime() ?? 0
/** A record that arrived although the device still holds its copy stands there once. */
function newest(rows: Row[]) {
  const byId = new Map<string, Row>()
  // A synced row is not replaced once it is in the map; any other gives way to a later one of the
  // same id. So pending and synced leave the synced row in either order, and of two pending rows
  // the later stays.
  for (const row of rows) if (byId.get(row.id)?.syncStatus !== 'synced') byId.set(row.id, row)
  // Sorted before it is cut, or the source that came first would push out newer patrols of the
  // other.
  return [...byId.values()].sort((one, other) => momentOf(other) - momentOf(one)).slice(0, MAX_PATROLS)
}

/** What a colleague left on a shared telephone waits for him, with its photos. */
export const isOwn = ({ patrolBy }: Patrol) => patrolBy === me.id

async function onDevice(day: string): Promise<Row[]> {
  const kept = offlineDB ? await patrolQueue.all() : []
  // The document's id replaces the key of the device's copy. Only so do a copy and its record
  // share an id, by which `newest` merges them.
  return kept.filter(isOwn).flatMap(({ documentId, ...patrol }) => {
    return patrol.patrolDate === day ? [{ ...patrol, id: documentId }] : []
  })
}
async function stored(day: string): Promise<Row[]> {
  // Being offline answers an empty list and not a failure: the card shows the device's rows
  // without an error.
  if (!navigator.onLine) return []
  const own = [where('patrolDate', '==', day), where('patrolBy', '==', me.id)]
  const found = await getDocs(query(collection(db, PATROLS), ...own, orderBy('patrolTime', 'desc'), limit(MAX_PATROLS)))
  // Whatever the record says of itself, coming from the server proves it sent, and `newest`
  // prefers it to a waiting copy.
  return answered(found).docs.map((one) => ({ ...(one.data() as Patrol), id: one.id, syncStatus: 'synced' }))
}

const read = readerOf(list)
export function loadRecentPatrols() {
  // Remembers the row objects themselves, to tell afterwards which ones were added while the
  // reading went on.
  const before = new Set(list.rows)
  return read(async () => {
    // Settled one by one, so that a failing server does not hide the device's patrols, nor the
    // other way round.
    const found = await Promise.allSettled([onDevice(today()), stored(today())])
    const failed = found.find((one) => one.status === 'rejected')
    const loaded = found.flatMap((one) => (one.status === 'fulfilled' ? one.value : []))
    // After a full answer only rows added meanwhile are carried over: with A and B before, C added
    // and A loaded, A and C remain. After a failure B stays as well, since its source may be the
    // one that did not answer.
    const meanwhile = list.rows.filter((row) => failed || !before.has(row))
    return { rows: newest([...loaded, ...meanwhile]), problem: failed ? reasonOf(failed.reason) : '' }
  })
}

export function addToRecentPatrols(row: Row) {
  // On a page left open past midnight, the first patrol of the new day clears out those of the day
  // before.
  list.rows = newest([row, ...list.rows.filter(({ patrolDate }) => patrolDate === row.patrolDate)]) // of its day
  redraw()
}

/** Whoever leads people; supervisors only look on. */
const canDeletePatrol = () => seesReviews() && !isAuditor()

/** The copy on the device, by its document: a row on the screen may be older than the last contact with the server. */
export const copyOf = async (documentId: string) =>
  (await patrolQueue.all()).find((one) => one.documentId === documentId)

export async function deletePatrol({ id, syncStatus }: Pick<Row, 'id' | 'syncStatus'>) {
  const text = 'Bạn có chắc muốn xóa lượt kiểm tra này?'
  if (!(await ask({ title: 'Xóa lượt kiểm tra', text, yes: 'Xóa', no: 'Giữ lại', danger: true }))) return
  try {
    // Looked up after the answer, because the patrol may have been sent and its copy removed while
    // the dialog stood open.
    const copy = await copyOf(id)
    if (copy) await patrolQueue.remove(copy) // or it would be sent again
    // A copy whose row is not synced is deleted on the device alone. Without a copy, or with a
    // synced row, the record at the server has to go, even if the row says 'pending'.
    if (copy && syncStatus !== 'synced') {
      await updateOfflineBadge()
      showToast('✅ Đã xóa lượt kiểm tra offline', 'success')
    } else {
      await deleteDoc(doc(db, PATROLS, id))
      showToast('✅ Đã xóa lượt kiểm tra', 'success')
    }
    // Reached only when the deletion went through; after an error the row stays on the screen.
    list.rows = list.rows.filter((row) => row.id !== id)
    redraw()
  } catch (error) {
    showToast(`❌ Lỗi xóa: ${reasonOf(error)}`, 'error')
  }
}

/**
 * The lightbox wants a finished address, so the photo is awaited here; the small picture in the
 * row may fill in later.
 */
const viewPatrolImage = async (photo: string, name: string, time: string, place: string) =>
  lbOpen(await photoAddress(photo), html`<b>${name}</b><br />📍 ${place}<br />🕐 ${time}`)

const view = (row: Row) => {
  const { checkResult, employeeName, imageBase64, evidencePhotoUrl, syncStatus, patrolTime } = row
  const name = employeeName || 'Không xác định'
  // The picture kept with the row comes first, as it needs no network.
  const photo = imageBase64 || evidencePhotoUrl
  const place = placeText(row, findNearestLot, formatDistance)
  const time = timeOf(patrolTime)
  const [mark, colour] = checkResult === 'IDENTIFIED' ? ['✅', 'text-success'] : ['⚠️', 'text-warning-emphasis']
  const sent = syncStatus === 'synced'
  return html`<li class="list-group-item d-flex gap-2">
    ${
      photo
        ? html`<button
            type="button"
            class="btn p-0 flex-none"
            aria-label="Xem ảnh"
            @click=${() => viewPatrolImage(photo, name, time, place)}
          >
            <img src=${personalPhoto(photo)} alt="" width="50" height="50" class="rounded" style="object-fit:cover" />
          </button>`
        : html`<span class="k-avatar" aria-hidden="true">📷</span>`
    }
    <span class="flex-fill" style="min-width:0;overflow-wrap:anywhere">
      <b class=${colour}>${mark} ${name}</b>
      <span role="img" aria-label=${sent ? 'Đã gửi' : 'Còn trên máy'}>${sent ? '☁️' : '📴'}</span><br />
      <small>📍 ${place}<br />🕐 ${time}</small>
    </span>
    ${
      canDeletePatrol()
        ? html`<button
            type="button"
            class="btn btn-outline-secondary align-self-start"
            title="Xóa"
            aria-label="Xóa lượt kiểm tra của ${name}, ${time}"
            @click=${() => deletePatrol(row)}
          >
            🗑️
          </button>`
        : nothing
    }
  </li>`
}

const content = () => {
  if (list.rows.length)
    return html`<ul class="list-group">
      ${repeat(list.rows, ({ id }) => id, view)}
    </ul>`
  // The card already shows the problem, and "no patrols today" would be a claim that a failed
  // reading cannot support.
  if (list.problem) return nothing
  const text = list.loading ? 'Đang tải...' : 'Chưa có lượt kiểm tra nào hôm nay'
  return html`<p class="text-center text-secondary py-3">${text}</p>`
}

// The problem stands above the rows and does not replace them, so what one source delivered stays
// readable beside the button that tries again.
addCard(
  'patrol',
  40,
  'patrolRecent',
  () =>
    html`<h2 class="h5">📋 Kiểm tra gần đây</h2>
      ${
        list.problem
          ? html`<div class="alert alert-danger d-flex align-items-center gap-2" role="alert">
              <span class="flex-fill">Không tải được đủ các lượt kiểm tra: ${list.problem}</span>
              <button type="button" class="btn btn-outline-secondary" data-again @click=${loadRecentPatrols}>
                ↻ Thử lại
              </button>
            </div>`
          : nothing
      }
      <div id="recentPatrols">${content()}</div>`,
)
whenOpened(['patrol'], loadRecentPatrols)

publish({ loadRecentPatrols, addToRecentPatrols, canDeletePatrol, viewPatrolImage, deletePatrol })
