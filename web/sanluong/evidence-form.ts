// The photos and the place of a record that is being made in the field: both are taken in its form, and stored with it.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { lbOpen } from '#components/pictures/lightbox'
import { redraw } from '#components/screens'
import { type TakenPosition, photoPath, shrinkPicture, takePosition } from '#utils/offline/evidence'
import { uploadOnce } from '#utils/offline/attachments'
import { safeUrl } from '#utils/html'
import type { Picture } from '#utils/offline/outbox'

export interface EvidenceOptions {
  folder: string
  /** Begins the names of the files. */
  prefix?: string
  /** Code of the lot that the form has chosen. */
  lot: () => string | undefined
  /** False: photos cannot be stored on this page. */
  ready?: () => boolean
  /** Stands behind the position. */
  verdict?: (position: TakenPosition) => string | undefined
  /** What the network does not take waits with the record (`pictures`). */
  keeps?: boolean
  /** Ids of the thumbnails and of the position's text. */
  ids?: readonly [photos: string, position: string]
}

export interface HeldEvidence {
  photos: readonly string[]
  pictures: readonly Picture[]
  gps: TakenPosition | null
}

const addresses = new WeakMap<Blob, string>()
function addressOf(picture: Blob) {
  if (!addresses.has(picture)) addresses.set(picture, URL.createObjectURL(picture))
  return addresses.get(picture)!
}

/** The photo at this place of `takenPhotos`. */
export function leaveOutPhoto({ photos, pictures }: { photos: string[]; pictures: Picture[] }, at: number) {
  if (at < photos.length) photos.splice(at, 1)
  else pictures.splice(at - photos.length, 1)
  redraw()
}
/** What a form has taken, each with a way to leave it out: stored photos first, then those that wait. */
export const takenPhotos = (photos: readonly string[], pictures: readonly Picture[], remove: (at: number) => void) =>
  [...photos, ...pictures.map(({ picture }) => addressOf(picture))].map(
    (address, at) =>
      html`<span class="position-relative">
        <button type="button" class="btn p-0" aria-label="Xem ảnh ${at + 1}" @click=${() => lbOpen(safeUrl(address))}>
          <img src=${safeUrl(address)} alt="" width="88" height="88" style="object-fit:cover" />
        </button>
        <button
          type="button"
          class="btn btn-sm btn-light border position-absolute top-0 end-0 px-2 py-0"
          aria-label="Bỏ ảnh ${at + 1}"
          @click=${() => remove(at)}
        >
          ✕
        </button>
      </span>`,
  )

const empty = () => ({
  photos: [] as string[],
  pictures: [] as Picture[],
  gps: null as TakenPosition | null,
  saying: '',
  locating: '',
  sending: Promise.resolve(),
})

export function evidenceForm({ folder, prefix, lot, ready, verdict, keeps, ids = ['', ''] }: EvidenceOptions) {
  let now = empty()

  async function send(mine: typeof now, code: string, files: readonly File[]) {
    for (const file of files) {
      mine.saying = 'đang tải ảnh…'
      redraw()
      const photo = { path: photoPath(folder, code, prefix), picture: await shrinkPicture(file).catch(() => file) }
      // Kept before it is sent: the page may be gone before a weak network has taken it.
      if (keeps) mine.pictures.push(photo)
      redraw()
      const isTaken = () => {
        const at = mine.pictures.indexOf(photo)
        if (at >= 0) mine.pictures.splice(at, 1)
        return at >= 0 || !keeps // else somebody has removed it meanwhile
      }
      try {
        const address = await uploadOnce(photo.path, photo.picture)
        if (isTaken()) mine.photos.push(address)
      } catch (error) {
        const isRefused = (error as { code?: string }).code === 'storage/unauthorized'
        if (!keeps || (isRefused && isTaken())) await showAlert(`Không tải được ảnh: ${reasonOf(error)}`)
      }
      mine.saying = ''
      redraw()
    }
  }

  async function addPhotos(input: HTMLInputElement) {
    const files = [...(input.files ?? [])]
    input.value = ''
    if (!files.length) return
    const code = lot()
    if (!code) return showAlert('Chọn lô trước rồi mới chụp ảnh.')
    if (ready && !ready()) return showAlert('Chưa sẵn sàng nơi lưu ảnh — tải lại trang.')
    const mine = now
    mine.sending = mine.sending.then(() => send(mine, code, files))
    return mine.sending
  }

  async function locate() {
    const mine = now
    mine.locating = 'đang định vị…'
    redraw()
    if (!navigator.geolocation) mine.locating = 'máy không hỗ trợ định vị'
    else {
      mine.gps = await takePosition({ timeout: 9000, maximumAge: 30_000 }).catch(() => null)
      mine.locating = mine.gps ? '' : 'không lấy được toạ độ — bật định vị / cho phép quyền vị trí'
    }
    redraw()
  }

  const leaveOut = (at: number) => leaveOutPhoto(now, at)

  function place() {
    const saying = now.locating || now.saying
    if (saying) return html`<span class="text-warning-emphasis">${saying}</span>`
    if (!now.gps) return 'chưa có toạ độ'
    const { lat, lng, acc } = now.gps
    const said = verdict?.(now.gps)
    return `📍 ${lat}, ${lng} (±${acc} m)${said ? ` · ${said}` : ''}`
  }

  return {
    addPhotos,
    locate,
    leaveOut,
    /** What goes into the record, once all photos are stored. */
    async taken() {
      const mine = now
      await mine.sending
      return { photos: [...mine.photos], gps: mine.gps }
    },
    /** A correction needs the network anyway: what it did not take goes now, or the correction fails. */
    async sendWaiting() {
      const mine = now
      await mine.sending
      for (let next = mine.pictures[0]; next; next = mine.pictures[0]) {
        mine.photos.push(await uploadOnce(next.path, next.picture))
        mine.pictures.shift()
      }
    },
    get gps() {
      return now.gps
    },
    /** Photos that wait with the record. */
    get pictures() {
      return now.pictures
    },
    get held(): HeldEvidence {
      const { photos, pictures, gps } = now
      return { photos, pictures, gps }
    },
    /** Another record, or a new one. Photos that are still on their way stay with the one before. */
    begin({ photos = [], pictures = [], gps = null }: Partial<HeldEvidence> = {}) {
      now = { ...empty(), photos: [...photos], pictures: [...pictures], gps }
    },
    view: () =>
      html`<div class="k-bar align-items-center">
          <label class="btn btn-outline-secondary mb-0"
            >📷 Chụp ảnh
            <input
              type="file"
              accept="image/*"
              multiple
              hidden
              @change=${({ target }: Event) => void addPhotos(target as HTMLInputElement)}
            />
          </label>
          ${busyButton('📍 Lấy toạ độ', locate, { look: 'btn btn-outline-secondary', busy: 'Đang định vị…' })}
          <span id=${ids[1] || nothing} role="status">${place()}</span>
        </div>
        <div id=${ids[0] || nothing} class="d-flex flex-wrap gap-2 mt-2">
          ${takenPhotos(now.photos, now.pictures, leaveOut)}
        </div>`,
  }
}
