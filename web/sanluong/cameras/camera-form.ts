// The form of one camera.
import { html, nothing } from 'lit-html'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { placeField } from '#components/fields/place-field'
import { saveForm } from '#components/forms/save-form'
import { redraw } from '#components/screens'
import { type Camera, type CameraDevice, CAMERAS } from '#records/cameras'
import { freeDevices } from '#sanluong/cameras/core/camera-places'
import { SanluongMap } from '#sanluong/map/lot-map'
import {
  docToaDo,
  type PlaceNote,
  coordinateText,
  NO_NOTE,
  UNREADABLE_PLACE,
} from '#sanluong/reception-places/core/place-rules'
import { collection, db, deleteDoc, doc, setDoc } from '#utils/db'
import type { Point } from '#utils/map/geo'
import { changed } from '#utils/news'
import { notify } from '#utils/notify'
import { byText } from '#utils/text'
import {
  cameraOf,
  cameras,
  loadCameras,
  loadDevices,
  lotAtPlace,
  mayEditCameras,
  type PlacedCamera,
  placing,
  positionNow,
  isRough,
  authorStamps,
  tellFailure,
} from './camera-store'

/**
 * Holds the one open form for adding or correcting a camera, and the steps that place, save and
 * delete cameras. Typed text, a GPS position or a device picked from the shared list all end up in
 * the same form state, from which the dialog draws itself. A place also decides the lot, so both
 * are set together. Saving checks that state, writes it to the database, updates the list in
 * memory and then announces the change, which makes the map draw its cameras anew.
 */
interface Form {
  dialog?: Dialog
  /** Undefined: a new camera. */
  id?: string
  /** The camera as the form first showed it. */
  before?: PlacedCamera
  ten: string
  serial: string
  kenh: string
  ghiChu: string
  /** As typed, and the place that was read from it. */
  toado: string
  at?: Point
  loCode: string
  loName: string
  note: PlaceNote
  gps: string
  locating: boolean
  devices?: CameraDevice[]
  trouble: string
}
/**
 * At most one form is open: moForm refuses while this is set, and closing the dialog clears it.
 * The steps that get no form as an argument work on this one.
 */
let form: Form | undefined

/**
 * The same rounding and wording serve a position that came with the form and one fetched later;
 * isRough alone decides between warning and tick.
 */
const accuracy = (metres: number) =>
  isRough(metres)
    ? `⚠ Sai số ±${metres} m — ra chỗ thoáng, chờ thêm rồi lấy lại để chính xác hơn`
    : `✓ Sai số ±${metres} m`

/**
 * Opens the form for a known camera, for a given place, or blank. An id that is no longer in the
 * list opens nothing, so that a correction cannot turn into a new camera.
 */
export function moForm(id?: string, place?: Point & { acc?: number }) {
  if (!mayEditCameras('sửa camera') || form) return
  const camera = id ? cameraOf(id) : undefined
  if (id && !camera) return
  // A stored camera whose latitude is missing or zero counts as having no place, and then the form
  // starts with an empty place field.
  const at = camera ? (camera.lat ? { lat: camera.lat, lng: camera.lng } : undefined) : place
  const { ten = '', serial = '', kenh, ghiChu = '', loCode = '', loName = '' } = camera ?? ({} as Partial<PlacedCamera>)
  // The copy in `before` keeps the values as first shown, even when the object in the list is
  // changed later; changesOf compares with it. A stored camera keeps its stored lot, while a new
  // one gets the lot found at its place.
  const mine: Form = {
    id,
    before: camera && { ...camera },
    ten,
    serial,
    kenh: kenh || '0',
    ghiChu,
    toado: at ? coordinateText(at) : '',
    at,
    ...(camera || !at ? { loCode, loName } : lotAtPlace(at)),
    note: NO_NOTE,
    gps: place?.acc === undefined ? '' : accuracy(place.acc),
    locating: false,
    trouble: '',
  }
  form = mine
  SanluongMap.getMap()?.closePopup()
  mine.dialog = openDialog({
    title: html`<span id="camFormTitle">${camera ? '✏ Sửa camera' : '📷 Camera mới'}</span>`,
    id: 'camOv',
    size: 'lg',
    body: () => body(mine),
    save: { label: '💾 Lưu', id: 'camLuu', run: () => save(mine) },
    closed: () => (form = undefined),
  })
  // The dialog is already open while the devices load. The answer goes into `mine`, so after a
  // quick close and reopen it cannot land in the wrong form.
  loadDevices().then(
    (devices) => {
      mine.devices = devices
      redraw()
    },
    (error: Error) => {
      mine.trouble = error.message
      redraw()
    },
  )
}

/**
 * Unreadable text leaves the last good place and lot untouched and only sets the note; save
 * refuses such text later. Readable text replaces place and lot together, and a place outside all
 * lots gives a warning, not an error.
 */
function readPlace(mine: Form) {
  const read = docToaDo(mine.toado)
  if (!mine.toado.trim()) mine.note = NO_NOTE
  else if (!read || read.loi !== undefined) mine.note = { tone: 'bad', text: `⚠ ${read?.loi ?? UNREADABLE_PLACE}` }
  else {
    mine.at = { lat: read.lat, lng: read.lng }
    Object.assign(mine, lotAtPlace(read))
    mine.note = mine.loName
      ? { tone: 'ok', text: `✓ trong lô ${mine.loName}` }
      : { tone: 'warn', text: '⚠ ngoài mọi lô' }
  }
  redraw()
}

export function kiemToaDo(box: HTMLInputElement) {
  if (!form) return
  form.toado = box.value
  readPlace(form)
}

export async function layGPS() {
  // The form is remembered before the wait: if it is closed and another opened meanwhile, the
  // position still goes to the one that asked.
  const mine = form
  if (!mine) return
  Object.assign(mine, { locating: true, gps: '⏳ đang lấy GPS…' })
  redraw()
  const found = await positionNow()
  // Without a position the waiting text disappears and the typed place stays as it was.
  Object.assign(mine, { locating: false, gps: found ? accuracy(found.acc) : '' })
  if (found) {
    mine.toado = coordinateText(found)
    // The text was set by code and not typed, so the dialog has to be told that there is something
    // to lose.
    if (mine.dialog) mine.dialog.changed = true
    readPlace(mine)
  }
  // Needed for the case without a position, where readPlace has not drawn the end of the waiting.
  redraw()
}

/**
 * A serial number that matches no loaded device, or a list that is not there yet, changes nothing.
 * A match overwrites name, serial number and channel, but not the place.
 */
export function chonImou(serial: string) {
  const device = form?.devices?.find((one) => one.serial === serial)
  if (!form || !device) return
  Object.assign(form, { ten: device.ten, serial: device.serial, kenh: device.kenh || '0' })
  if (form.dialog) form.dialog.changed = true
  redraw()
}

/**
 * Draws one of three states: the failure, the waiting, or the list. A failed list does not block
 * the form, since the serial number can still be typed.
 */
function picker({ id, serial, devices, trouble }: Form) {
  const own = serial.toUpperCase()
  const change = (event: Event) => chonImou((event.target as HTMLSelectElement).value)
  const select = (content: unknown) =>
    html`<select class="form-select" id="cam_chon" @change=${change}>
      ${content}
    </select>`
  if (trouble)
    return select(html`<option value="">⚠ Không tải được danh sách Imou (${trouble}) — gõ tay sê-ri bên dưới</option>`)
  if (!devices)
    return select(html`<option value="" disabled selected>— đang tải danh sách camera đã chia sẻ… —</option>`)
  // The camera being edited is left out, so its own device is not counted as taken by itself.
  const others = cameras.filter((camera) => camera.id !== id && camera.serial)
  const free = freeDevices(devices, others)
  // Compares the objects themselves, so freeDevices has to hand back the very devices it was
  // given, not copies.
  const taken = devices.filter((device) => !free.includes(device))
  const holder = (device: CameraDevice) =>
    others.find((camera) => camera.serial.toUpperCase() === device.serial.toUpperCase())?.ten || '1 camera khác'
  return select(
    html`<option value="" .selected=${!free.some((device) => device.serial === own)}>
        ${free.length ? `— chọn (${free.length} camera chưa đặt lên bản đồ) —` : '— mọi camera Imou đều đã có trên bản đồ —'}
      </option>
      ${free.map(
        (device) =>
          html`<option value=${device.serial} .selected=${device.serial === own}>
            ${device.ten || '(không tên)'} · ${device.serial}
          </option>`,
      )}
      ${
        taken.length
          ? html`<optgroup label="Đã đặt trên bản đồ">
              ${taken.map((device) => html`<option disabled>${device.ten} — đã đặt (${holder(device)})</option>`)}
            </optgroup>`
          : nothing
      }`,
  )
}

const tones = { ok: 'text-success', warn: 'text-warning-emphasis', bad: 'text-danger', '': '' }

/**
 * Text fields write straight into the form state on each input without a redraw. The place field
 * goes through readPlace instead, because note and lot depend on it. The lot fields are read-only,
 * being derived from the place.
 */
function body(mine: Form) {
  const field = (key: 'ten' | 'serial' | 'kenh' | 'ghiChu', id: string, label: string, wide = 'col-sm-6') =>
    html`<div class=${wide}>
      <label class=${key === 'ten' ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>
      <input
        class="form-control"
        id=${id}
        autocomplete="off"
        .value=${mine[key]}
        @input=${(event: Event) => (mine[key] = (event.target as HTMLInputElement).value)}
      />
    </div>`
  const lot = (key: 'loCode' | 'loName', id: string, label: string) =>
    html`<div class="col-sm-4">
      <label class="form-label" for=${id}>${label}</label>
      <input class="form-control" id=${id} readonly .value=${mine[key]} />
    </div>`
  return html`<div class="row g-2">
    <div class="col-12">
      <label class="form-label" for="cam_chon">Camera đã chia sẻ trên Imou</label>
      ${picker(mine)}
    </div>
    ${field('ten', 'cam_ten', 'Tên camera', 'col-12')} ${field('serial', 'cam_serial', 'Số sê-ri (SN)')}
    ${field('kenh', 'cam_kenh', 'Kênh')}
    <div class="col-12">
      <label class="form-label k-req" for="cam_toado_in">Toạ độ cột camera</label>
      ${placeField({
        id: 'cam_toado_in',
        name: 'camera',
        text: mine.toado,
        state: mine.note.tone === 'bad' ? 'bad' : '',
        locating: mine.locating,
        type(text) {
          mine.toado = text
          readPlace(mine)
        },
        locate: () => void layGPS(),
      })}
      <div id="cam_toado_in-note" role="status">
        <span id="cam_td_tt" class=${tones[mine.note.tone]}>${mine.note.text}</span>
        <span id="cam_gps_tt">${mine.gps}</span>
      </div>
    </div>
    ${lot('loCode', 'cam_locode', 'Mã lô')} ${lot('loName', 'cam_loname', 'Tên lô')}
    <div class="col-sm-4">
      <span class="form-label d-block">Vị trí</span>
      <span id="cam_toado">${mine.at ? `${mine.at.lat.toFixed(6)}, ${mine.at.lng.toFixed(6)}` : '—'}</span>
    </div>
    <div class="col-12 text-warning-emphasis" id="cam_canh_lo" ?hidden=${!!mine.loCode}>
      ⚠ Camera đang ở ngoài mọi lô: vẫn lưu được, nhưng bấm vào lô sẽ không thấy camera này.
    </div>
    ${field('ghiChu', 'cam_ghichu', 'Ghi chú', 'col-12')}
  </div>`
}

/** What the form changed: somebody else may have corrected the rest meanwhile. A place and its lot are one. */
function changesOf({ before }: Form, record: Camera): Partial<Camera> {
  const { lat, lng, loCode, loName, ten, serial, kenh, ghiChu } = record
  // A field that was never stored counts as blank, and a channel as 0: no stored channel and 0 in
  // the form is no change. The record is already tidied, so a stored ab12 that becomes AB12 does
  // count as one.
  const texts = Object.entries({ ten, serial, kenh, ghiChu }).filter(
    ([name, value]) => value !== (before?.[name as 'ten'] || (name === 'kenh' ? '0' : '')),
  )
  // For a new camera the first comparison is already true, so `before.lng` is not reached without
  // a `before`. Place and lot go out as a group, even if only one of them differs.
  const moved = lat !== before?.lat || lng !== before.lng || loCode !== (before.loCode ?? '')
  return { ...Object.fromEntries(texts), ...(moved && { lat, lng, loCode, loName }) }
}

/**
 * Returns false on each refusal or failure, and nothing after a successful save. The checks run
 * before anything is written.
 */
async function save(mine: Form) {
  const stop = (text: string) => {
    notify(text, 'error')
    return false
  }
  if (!mayEditCameras('lưu camera')) return false
  const name = mine.ten.trim()
  if (!name) return stop('Đặt tên cho camera (vd: Cổng lô 10, Chốt đội 3)')
  if (mine.toado.trim()) {
    // Read again because bad text leaves the old place in `at`: without this check that old place
    // would be saved beneath text that says something else.
    const read = docToaDo(mine.toado)
    if (!read || read.loi !== undefined) return stop(`Ô toạ độ chưa đúng — ${read?.loi ?? 'không đọc được'}`)
    mine.at = { lat: read.lat, lng: read.lng }
  }
  if (!mine.at) return stop('Chưa có toạ độ — dán toạ độ Google Maps của cột camera')
  // Trimming and upper case happen here once, so the search for the same serial number and the
  // comparison with the earlier values see the form that is stored.
  const record: Camera = {
    ten: name,
    serial: mine.serial.trim().toUpperCase(),
    kenh: mine.kenh.trim() || '0',
    lat: mine.at.lat,
    lng: mine.at.lng,
    loCode: mine.loCode,
    loName: mine.loName,
    ghiChu: mine.ghiChu.trim(),
    ...authorStamps(),
  }
  // For a new camera the id is made on the device before the write, so `ref.id` can be used below
  // to add it to the list.
  const ref = mine.id ? doc(db, CAMERAS, mine.id) : doc(collection(db, CAMERAS))
  const changes = changesOf(mine, record)
  // Else the one place would show the picture of the other.
  const same = cameras.find(
    ({ id, serial, kenh }) =>
      id !== mine.id && !!record.serial && serial.toUpperCase() === record.serial && (kenh || '0') === record.kenh,
  )
  // Stops only when the serial number or channel was touched. Two cameras that already share a
  // number can thus still have a name or place corrected. A new camera on channel 0 is caught by
  // its serial number, since 0 is no change.
  if (same && ('serial' in changes || 'kenh' in changes))
    return stop(`Số sê-ri ${record.serial} đã có trên bản đồ (${same.ten}): sửa hoặc gỡ camera đó trước`)
  try {
    // Turns a field name into the id of its input: ghiChu gives cam_ghichu.
    const idOf = (name: string) => `cam_${name.toLowerCase()}`
    if (mine.id) await saveForm<Camera>({ at: ref, shown: mine.before, mine: changes, stamps: authorStamps(), idOf })
    else await setDoc(ref, { ...record, createdAt: record.updatedAt, createdBy: record.updatedBy })
  } catch (error) {
    tellFailure(error)
    return false
  }
  notify(mine.id ? `Đã lưu camera ${name}` : `Đã đặt camera ${name} lên bản đồ`, 'success')
  const known = cameraOf(ref.id)
  // Only the changed fields are copied, so what the list already holds in the others is not put
  // back to what this form first showed.
  if (known) Object.assign(known, changes)
  else cameras.push({ ...record, id: ref.id })
  cameras.sort(byText((camera) => camera.ten))
  // Not awaited: the save is done and does not wait for the cameras to be read again.
  void reloadDevices()
}

/**
 * Reads the placed cameras, not the devices to choose from. The news comes after the reading,
 * since the map draws from the list.
 */
export async function reloadDevices() {
  await loadCameras(true)
  changed('cameras', 'placed')
}

export async function deleteCamera(id: string) {
  if (!mayEditCameras('xoá camera')) return
  const camera = cameraOf(id)
  if (!camera) return
  const title = `Xoá camera "${camera.ten}" khỏi bản đồ?`
  if (!(await ask({ title, yes: 'Xoá camera', no: 'Giữ lại', danger: true }))) return
  // Looks the camera up afresh on each call, because the list may have been sorted or filled again
  // in between.
  const drop = () => {
    const at = cameras.findIndex((one) => one.id === id)
    if (at >= 0) cameras.splice(at, 1)
  }
  try {
    await deleteDoc(doc(db, CAMERAS, id))
    // Comes after the deletion in the database: if that fails, the camera stays in the list.
    drop()
    await loadCameras(true)
    drop() // a copy that was read in this very moment may still hold it
    changed('cameras', 'removed')
    notify(`Đã xoá camera ${camera.ten}`, 'success')
  } catch (error) {
    tellFailure(error, 'Xoá')
  }
}

export function datCamera() {
  if (!mayEditCameras('đặt camera lên bản đồ')) return
  // Voids a GPS request of datTaiCho that is still waiting, so its late answer cannot open a form
  // of its own.
  placing.turn++
  moForm()
}

export async function datTaiCho() {
  if (!mayEditCameras('đặt camera lên bản đồ')) return
  const turn = ++placing.turn
  notify('Đang lấy vị trí GPS…', 'info')
  const found = await positionNow()
  // A newer placing, or switching the cameras off, has raised the turn meanwhile. Pressed twice,
  // the first request holds 1 and the second 2, so only the second may open the form.
  if (!found || turn !== placing.turn) return
  moForm(undefined, { lat: found.lat, lng: found.lng, acc: found.acc })
  const map = SanluongMap.getMap()
  // Zooms in to at least 17 but not out: 15 becomes 17, and 18 stays.
  map?.setView([found.lat, found.lng], Math.max(17, map.getZoom()))
}

export const closeCameraForm = () => form?.dialog?.close()
export const saveCamera = () => form?.dialog?.save()

/**
 * Merged into the News type, so the sender here and the listener in the map layer are checked
 * against the same two words.
 */
declare module '#utils/news' {
  interface News {
    /** Cameras were put on the map of the garden or changed, and are to be seen; or one was taken off. */
    cameras: 'placed' | 'removed'
  }
}
