// Check-ins that were taken before anybody could be recognised: kept with the moment and the place of the photo, and
// recorded once when the network is back.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { sendCheckin } from '#diemdanh/checkin/evidence'
import { recognizeFaceFromImage } from '#diemdanh/faces/matching'
import { faceModelsReady } from '#diemdanh/faces/models'
import { whenOnline } from '#diemdanh/network'
import { addCard, createImageFromBlob, here, hideLoading, myRecord, type Place, showLoading } from '#diemdanh/page'
import type { Checkin } from '#records/checkins'
import { dayOf, showDayTime } from '#utils/dates'
import { publish } from '#utils/modules'
import { rightNow } from '#utils/server/server-clock'
import { offlineDB, waiting, whenStored } from './store'
import { whenAskedToSync } from './status'

interface WaitingCheckin {
  type: 'checkin'
  /** A JPEG picture as a data address; empty where none was taken. */
  imageData: string
  /** Who it is was known at once: only the network was missing. */
  record?: Checkin
  location: Place | null
  /** Of the photo, as ISO text. */
  timestamp: string
  userId: string
  userName: string
  syncStatus: 'pending'
}

const queue = waiting<WaitingCheckin>('queue')
const NO_PHOTO = 'Máy hết chỗ, trình duyệt đã xoá ảnh trước khi gửi'

export const dataAddress = (picture: Blob) =>
  new Promise<string>((done, fail) => {
    const reader = new FileReader()
    reader.onload = () => done(reader.result as string)
    reader.onerror = () => fail(reader.error!)
    reader.readAsDataURL(picture)
  })

/** The picture behind a data address. */
export function pictureOf(address: string): Blob {
  const [head = '', body = ''] = address.split(',')
  const bytes = Uint8Array.from(atob(body), (sign) => sign.charCodeAt(0))
  return new Blob([bytes], { type: /data:([^;]+)/.exec(head)?.[1] ?? 'image/jpeg' })
}

// ---- the badge

let count = 0
export async function updateOfflineBadge() {
  if (!offlineDB) return
  try {
    count = await queue.count()
    redraw()
  } catch (error) {
    console.warn('[queue]', error)
  }
}
addCard('checkin', 1, 'offlineQueuePlace', () =>
  count
    ? button(html`⏳ <span id="offlineQueueCount">${count}</span> đang chờ đồng bộ`, showOfflineQueueModal, {
        look: 'btn btn-outline-secondary w-100 mb-2 show',
        id: 'offlineQueueBadge',
      })
    : nothing,
)
whenStored(updateOfflineBadge)

// ---- keeping and sending

/**
 * `known`: a record that is ready to be sent, with the id that it has from the start. Answers how it is taken away again.
 */
export async function keepCheckin(picture?: Blob, known: { documentId?: string; record?: Checkin; at?: Date } = {}) {
  const user = myRecord()
  const { at = new Date(rightNow()), ...ready } = known
  const id = await queue.add({
    ...ready,
    type: 'checkin',
    imageData: picture ? await dataAddress(picture) : '',
    location: here.position && { ...here.position },
    timestamp: at.toISOString(),
    userId: user?.uid ?? '',
    userName: user?.name ?? '',
    syncStatus: 'pending',
  })
  return async () => {
    await queue.remove({ id })
    await updateOfflineBadge()
  }
}
/** A photo in which nobody could be recognised yet. */
export async function saveToOfflineQueue(_type: 'checkin', picture: Blob) {
  await keepCheckin(picture)
  await updateOfflineBadge()
}

/** Every item becomes one record under an id that it has from the start, however often it is sent. */
export async function syncOfflineQueue() {
  const items = offlineDB && navigator.onLine ? await queue.all() : []
  if (!items.length) return
  if (items.some(({ record }) => !record)) await faceModelsReady() // a photo that nobody looked at is not "unknown"
  await queue.send(async ({ documentId, imageData, record, lostPhoto, location, timestamp, userId, userName }) => {
    if (userId !== me.id) throw new Error(`waits for ${userName}`) // nobody sends in another's name
    const picture = imageData ? pictureOf(imageData) : undefined
    const at = new Date(timestamp)
    if (!record && picture) {
      const found = await recognizeFaceFromImage(await createImageFromBlob(picture))
      const taken = { documentId, at, place: location, by: { uid: userId, name: userName } }
      if (found.success && found.employee) {
        const { saveCheckin } = await import('#diemdanh/checkin/record')
        return saveCheckin(found.employee, 'FACE_ID', picture, undefined, taken)
      }
    }
    const unknown: Checkin = {
      checkinDate: dayOf(at),
      checkinMethod: 'OFFLINE_SYNC',
      location,
      adminVerifiedStatus: 'PENDING',
      teamLeaderId: userId,
      teamLeaderName: userName,
      offlineSyncNote: 'Không nhận diện được khi offline',
    }
    const sent = record ?? unknown
    const forReview: Checkin = { ...sent, adminVerifiedStatus: 'PENDING', offlineSyncNote: NO_PHOTO }
    await sendCheckin(documentId, lostPhoto ? forReview : sent, picture, at)
  })
  await updateOfflineBadge()
}

/** What a closed page left behind finds no change of the network. */
whenStored(() => setTimeout(syncOfflineQueue, 5000))

// ---- the dialog

interface Shown {
  id: number
  store: string
  kind: string
  timestamp?: string
  /** Account of who made it; nobody else can send it. */
  owner?: string
  userName?: string
  employeeName?: string
  /** Who is checked in, where that is known already. */
  person?: string
  /** Of a patrol. */
  patrolTime?: string
  patrolByName?: string
}
type Stored = Omit<Shown, 'store' | 'kind' | 'owner' | 'person'> & {
  userId?: string
  patrolBy?: string
  employeeId?: string
  record?: Checkin
}
let dialog: Dialog | undefined

async function everything(): Promise<Shown[]> {
  const kinds = { queue: 'Điểm danh', gpsQueue: 'GPS', patrolQueue: 'Tuần tra' }
  const lists = await Promise.all(
    Object.entries(kinds).map(async ([store, kind]) => {
      const items = await waiting<Stored>(store)
        .all()
        .catch(() => [])
      return items.map(({ patrolTime, patrolByName, userId, patrolBy, employeeId, record, ...item }) => ({
        timestamp: patrolTime,
        userName: patrolByName,
        person: record?.employeeName,
        owner: userId || patrolBy || employeeId,
        ...item,
        store,
        kind,
      }))
    }),
  )
  return lists.flat()
}

function showOfflineQueueModal() {
  let content: unknown = 'Đang tải...'
  dialog = openDialog({
    id: 'offlineQueueModal',
    title: '⏳ Hàng đợi đồng bộ',
    body: () => html`<div id="offlineQueueContent">${content}</div>`,
    buttons: () =>
      html`<button type="button" class="btn btn-primary" @click=${forceOfflineSync}>🔄 Đồng bộ ngay</button>
        <button type="button" class="btn btn-outline-secondary" @click=${clearOfflineQueue}>🗑️ Xóa tất cả</button>`,
    closed: () => (dialog = undefined),
  })
  const show = (next: unknown) => {
    content = next
    redraw()
  }
  if (!offlineDB) return show(html`<span class="text-warning-emphasis">IndexedDB chưa khởi tạo</span>`)
  everything().then(
    (items) =>
      show(
        items.length
          ? html`<h3 class="h6">Tổng cộng: ${items.length} mục</h3>
              <ul class="list-group">
                ${items.map(
                  (item) =>
                    html`<li class="list-group-item">
                      <span class="k-st info">${item.kind}</span>
                      ${item.timestamp ? showDayTime(item.timestamp) : 'N/A'} ·
                      ${(isMine(item) && item.person) || item.userName || item.employeeName || 'Unknown'}
                    </li>`,
                )}
              </ul>`
          : 'Không có dữ liệu chờ đồng bộ',
      ),
    () => show(html`<span class="text-danger">Lỗi tải dữ liệu</span>`),
  )
}
const closeOfflineQueueModal = () => dialog?.close()

const isMine = ({ owner }: Shown) => !owner || owner === me.id
/** Colleagues who work with the same device. */
function ofOthers(items: Shown[]) {
  const others = items.filter((item) => !isMine(item))
  const names = [...new Set(others.map(({ userName, employeeName }) => userName || employeeName))].join(', ')
  return { count: others.length, names }
}

async function forceOfflineSync() {
  if (!navigator.onLine) return showToast('Không có kết nối mạng', 'error')
  showLoading('Đang đồng bộ...')
  try {
    await syncOfflineQueue()
    await (await import('#diemdanh/guard/sharing')).syncGpsQueue()
    await (await import('#diemdanh/guard/events')).syncGpsEventsQueue()
    await (await import('#diemdanh/patrols/log')).syncOfflinePatrols()
    await updateOfflineBadge()
    const left = await everything()
    closeOfflineQueueModal()
    if (!left.length) return showToast('Đồng bộ hoàn tất', 'success')
    const { names } = ofOthers(left)
    const whose = names && ` Mục của ${names} chỉ gửi được khi người đó đăng nhập trên máy này.`
    showToast(`Còn ${left.length} mục chưa gửi được, vẫn được giữ trên máy.${whose}`, 'warning')
    showOfflineQueueModal()
  } catch (error) {
    showToast(`Lỗi đồng bộ: ${reasonOf(error)}`, 'error')
  } finally {
    hideLoading()
  }
}

/** What colleagues left on the device stays: only they can send it, and nobody else knows what is in it. */
async function clearOfflineQueue() {
  const items = await everything()
  const { count: others, names } = ofOthers(items)
  const rest = others ? ` ${others} mục của ${names} vẫn được giữ lại.` : ''
  const own = items.filter(isMine)
  if (items.length && !own.length) return showToast(`Không có mục nào của bạn.${rest}`, 'info')
  const text = `Xóa tất cả dữ liệu đang chờ đồng bộ? Dữ liệu sẽ mất vĩnh viễn!${rest}`
  if (!(await ask({ title: 'Xóa hàng đợi', text, yes: 'Xóa tất cả', danger: true })) || !offlineDB) return
  try {
    const there = await everything()
    const left = own.filter((item) => there.some(({ id, store }) => id === item.id && store === item.store))
    for (const item of left) await waiting(item.store).remove(item)
    await updateOfflineBadge()
    const gone = own.length - left.length
    if (gone)
      showToast(`Đã xóa ${left.length} mục. ${gone} mục vừa gửi xong lên máy chủ nên không xóa được.`, 'warning')
    else showToast('Đã xóa hàng đợi', 'success')
    closeOfflineQueueModal()
  } catch (error) {
    showToast(`Lỗi xóa: ${reasonOf(error)}`, 'error')
  }
}

whenOnline(10, syncOfflineQueue)
whenAskedToSync(syncOfflineQueue)
publish({ updateOfflineBadge, saveToOfflineQueue, syncOfflineQueue, showOfflineQueueModal })
publish({ forceOfflineSync, clearOfflineQueue })
