// The places of all cameras in one table, with those that the maker's service knows and the map does not.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { placeField } from '#components/fields/place-field'
import { redraw, typed } from '#components/screens'
import { type Camera, CAMERAS } from '#records/cameras'
import { type CameraRow, freeDevices, readCameraLine } from '#sanluong/cameras/core/camera-places'
import { SanluongMap } from '#sanluong/map/lot-map'
import {
  docToaDo,
  type PlaceNote,
  coordinateText,
  NO_NOTE,
  UNREADABLE_PLACE,
} from '#sanluong/reception-places/core/place-rules'
import { collection, db, doc, writeBatch } from '#utils/db'
import { notify } from '#utils/notify'
import { byText } from '#utils/text'
import { reasonOf } from '#utils/reason'
import { reloadDevices } from './camera-form'
import {
  cameras,
  loadCameras,
  loadDevices,
  lotAtPlace,
  mayEditCameras,
  positionNow,
  isRough,
  authorStamps,
  tellFailure,
} from './camera-store'

/**
 * One line of the table while it is being edited. `text` holds what the box shows and is what
 * saving reads; `note` is derived from it by `noteOf`, so code that sets `text` must refresh the
 * note, usually through `kiemTD`.
 */
interface Row extends CameraRow {
  /** Undefined: a device that is not on the map yet. */
  placed?: Camera & { id: string }
  kenh: string
  text: string
  note: PlaceNote
  locating: boolean
  /** Filled from the pasted lines. */
  filled?: boolean
}
/**
 * The state of one opened table. `body` draws from it and `save` reads it; it outlives the dialog
 * for as long as an awaited call in `moBangTD` still holds it.
 */
interface Table {
  dialog?: Dialog
  rows: Row[]
  /** Above the rows: what the maker's service says. */
  news: string
  pasted: string[]
}
/**
 * At most one table is open. The handlers find their rows through this variable, and it is
 * undefined again once the dialog has closed.
 */
let table: Table | undefined

/**
 * A missing latitude was turned into NaN by `loadCameras`, which counts as no place here, just as
 * 0 does.
 */
const hadPlace = ({ placed }: Row) => !!placed?.lat

/**
 * Judges the text without changing the row. An empty box is a warning only where a camera had a
 * place, because saving then deletes that camera; for a device not placed yet it means nothing.
 */
function noteOf(row: Row): PlaceNote {
  if (!row.text.trim())
    return hadPlace(row) ? { tone: 'warn', text: 'Ô trống ⇒ khi lưu, camera này bị gỡ khỏi bản đồ' } : NO_NOTE
  const read = docToaDo(row.text)
  if (!read || read.loi !== undefined) return { tone: 'bad', text: `⚠ ${read?.loi ?? UNREADABLE_PLACE}` }
  const { loCode, loName } = lotAtPlace(read)
  const { placed } = row
  // The change of lot is told only for a camera already stored: from lot A to lot B gives "ĐỔI từ
  // lô A", and the tone becomes a warning although the new place is inside a lot.
  const moved =
    placed && loCode !== (placed.loCode || '') ? ` — ĐỔI từ lô ${placed.loName || placed.loCode || '(ngoài lô)'}` : ''
  return loCode
    ? { tone: moved ? 'warn' : 'ok', text: `✓ ${coordinateText(read)} · trong lô ${loName}${moved}` }
    : {
        tone: 'warn',
        text: `⚠ ${coordinateText(read)} · ngoài mọi lô (vẫn lưu được, nhưng bấm vào lô sẽ không thấy camera này)${moved}`,
      }
}

/** A row by the state itself or by an element in it. */
function rowAt(at: Row | Element) {
  // An element is traced to its row by the `data-row` attribute that `rowView` writes, so a box
  // outside the table yields undefined.
  if (!(at instanceof Element)) return at
  const key = at.closest('[data-row]')?.getAttribute('data-row')
  return table?.rows.find((row) => row.key === key)
}

export function kiemTD(box: Row | HTMLInputElement) {
  const row = rowAt(box)
  if (!row) return
  // Only an element brings a new text. Callers that have set `row.text` themselves pass the row,
  // so that the old content of the box can't overwrite it.
  if (box instanceof Element) row.text = box.value
  row.note = noteOf(row)
  redraw()
}

export async function gpsTD(button: Row | Element) {
  const row = rowAt(button)
  if (!row) return
  row.locating = true
  redraw()
  const found = await positionNow()
  // `positionNow` gives undefined on failure and has told the user why by then, so the mark is
  // taken away on both ways and the former text stays.
  row.locating = false
  if (found) {
    row.text = coordinateText(found)
    if (table?.dialog) table.dialog.changed = true
    kiemTD(row)
    if (isRough(found.acc)) notify(`GPS sai số ~${found.acc} m — ra chỗ thoáng chờ thêm rồi bấm lại`, 'info')
  }
  redraw()
}

/**
 * Fills rows from the pasted lines but stores nothing; that is left to `save`. If two lines name
 * the same camera, the later one wins.
 */
export function apDanTD() {
  if (!table) return
  const faults: string[] = []
  let filled = 0
  for (const line of typed('camTdDan').split(/\r?\n/)) {
    const read = line.trim() ? readCameraLine(line, table.rows) : null
    // Empty lines and lines that say nothing, such as a heading without digits, are passed over
    // and not reported as faults.
    if (!read) continue
    if (read.fault !== undefined) {
      faults.push(`• ${read.fault}`)
      continue
    }
    // `read.row` is the very object in `table.rows`, not a copy, so assigning to it changes the
    // table.
    Object.assign(read.row, { text: coordinateText(read.at), filled: true })
    kiemTD(read.row)
    if (table.dialog) table.dialog.changed = true
    filled++
  }
  // The summary comes first, then one entry for each fault; `body` joins them with line breaks.
  // Two good lines and one bad give "✓ điền 2 camera · ⚠ 1 dòng không điền được:".
  table.pasted = [
    `✓ điền ${filled} camera${faults.length ? ` · ⚠ ${faults.length} dòng không điền được:` : ''}`,
    ...faults,
    ...(filled ? ['Xem lại bảng rồi bấm 💾 Lưu.'] : []),
  ]
  redraw()
}

// ---- saving

const some = (rows: readonly Row[], most: number) =>
  rows
    .slice(0, most)
    .map(({ ten, serial }) => ten || serial)
    .join(', ') + (rows.length > most ? '…' : '')

/**
 * Checks everything, asks, writes one batch, and only then changes the page's own list. Each way
 * out that stored nothing returns false.
 */
async function save({ rows }: Table) {
  if (!mayEditCameras('lưu camera')) return false
  const gone = rows.filter((row) => !row.text.trim() && hadPlace(row))
  const read = rows.filter(({ text }) => text.trim()).map((row) => ({ row, at: docToaDo(row.text) }))
  const wrong = read.filter(({ at }) => !at || at.loi !== undefined).map(({ row }) => row)
  // One unreadable box holds back the whole table, so nothing is stored by halves and no question
  // is asked yet.
  if (wrong.length) {
    const text = `Còn ô toạ độ sai ở ${wrong.length} camera (${some(wrong, 3)}) — sửa hoặc xoá trắng rồi lưu lại`
    notify(text, 'error')
    return false
  }
  const changed = read.flatMap(({ row, at }) => {
    // Compares numbers with numbers: `loadCameras` has converted places that were stored as texts.
    // A row that still reads as its stored pair is not written, and so gets no new stamp.
    const same = !at || at.loi !== undefined || (at.lat === row.placed?.lat && at.lng === row.placed.lng)
    return same ? [] : [{ row, place: { lat: at.lat, lng: at.lng, ...lotAtPlace(at) } }]
  })
  if (!changed.length && !gone.length) {
    notify('Không có gì thay đổi', 'info')
    return false
  }
  const title = `Gỡ ${gone.length} camera khỏi bản đồ (${some(gone, 5)})?`
  if (gone.length && !(await ask({ title, yes: 'Gỡ camera', no: 'Giữ lại', danger: true }))) return false

  const all = collection(db, CAMERAS)
  // A batch is stored whole or not at all, so a refused write can't leave some cameras moved and
  // others not.
  const batch = writeBatch(db)
  const stamp = authorStamps()
  const added: (Camera & { id: string })[] = []
  for (const { row, place } of changed)
    if (row.placed) batch.update(doc(all, row.placed.id), { ...place, ...stamp })
    else {
      // `doc` without a path makes the new id on the device, so the record can join `cameras`
      // after the commit without being read back.
      const ref = doc(all)
      const record: Camera = {
        ten: row.ten || row.serial,
        serial: row.serial.toUpperCase(),
        kenh: row.kenh || '0',
        ...place,
        ghiChu: '',
        createdAt: stamp.updatedAt,
        createdBy: stamp.updatedBy,
        ...stamp,
      }
      batch.set(ref, record)
      added.push({ ...record, id: ref.id })
    }
  // `hadPlace` let only rows with a stored camera into `gone`, which is why `placed` is certain
  // here.
  for (const { placed } of gone) batch.delete(doc(all, placed!.id))
  try {
    await batch.commit()
  } catch (error) {
    tellFailure(error)
    return false
  }
  const moved = changed.filter(({ row }) => row.placed)
  // `row.placed` is the object the row was made from, so the moved camera changes in the list
  // without a new reading. This must wait for the commit, or a failure would leave places on the
  // page that were never stored.
  for (const { row, place } of moved) Object.assign(row.placed!, place, stamp)
  const left = new Set(gone.map(({ placed }) => placed!.id))
  const kept = [...cameras.filter(({ id }) => !left.has(id)), ...added]
  // The array is refilled in place because other modules import this same `cameras`; a new array
  // would not reach them.
  cameras.splice(0, cameras.length, ...kept.sort(byText(({ ten }) => ten)))
  const parts = [
    added.length && `đặt mới ${added.length}`,
    moved.length && `dời ${moved.length}`,
    gone.length && `gỡ ${gone.length}`,
  ]
  const text = `Đã lưu: ${parts.filter(Boolean).join(', ')} camera`
  notify(text, 'success')
  void reloadDevices()
}

// ---- the dialog

const tones = { ok: 'text-success', warn: 'text-warning-emphasis', bad: 'text-danger', '': '' }

/**
 * Typing changes the row and goes through `kiemTD`, so the note below the box follows each change.
 * Only the tone `bad` marks the field itself; warnings can still be saved.
 */
const rowView = (row: Row) =>
  html`<div class=${row.filled ? 'row g-1 py-2 border-top sl-marked' : 'row g-1 py-2 border-top'} data-row=${row.key}>
    <label class="col-sm-5" for="camtd-${row.key}">
      <strong>${row.ten || '(không tên)'}</strong>
      ${row.placed ? nothing : html`<span class="k-st info">chưa đặt</span>`}
      <small class="text-secondary d-block">${row.serial || 'chưa có SN'}</small>
    </label>
    <div class="col-sm-7">
      ${placeField({
        id: `camtd-${row.key}`,
        name: row.ten,
        text: row.text,
        state: row.note.tone === 'bad' ? 'bad' : '',
        locating: row.locating,
        type(text) {
          row.text = text
          kiemTD(row)
        },
        locate: () => void gpsTD(row),
      })}
      <div class=${tones[row.note.tone]} id="camtd-${row.key}-note" role="status">${row.note.text}</div>
    </div>
  </div>`

function body({ rows, news, pasted }: Table) {
  // Counted from the texts, so places that are typed but not saved yet are included.
  const good = rows.filter(({ text }) => {
    const read = docToaDo(text)
    return !!read && read.loi === undefined
  }).length
  return html`<details class="mb-2">
      <summary>📋 Dán nhiều dòng một lúc</summary>
      <p class="text-secondary my-1">
        Mỗi dòng một camera: tên hoặc số sê-ri, rồi toạ độ hay link Google Maps. Ví dụ: Cổng lô 10 · 11.2105, 106.7790
      </p>
      <textarea class="form-control" id="camTdDan" rows="3" aria-label="Các dòng tên và toạ độ"></textarea>
      <button type="button" class="btn btn-outline-secondary mt-1" @click=${apDanTD}>⤵ Điền vào bảng</button>
      <div class="k-lines" id="camTdDanKq" role="status">${pasted.join('\n')}</div>
    </details>
    ${news ? html`<p class="mb-1" role="status">${news}</p>` : nothing}
    <p class="text-secondary mb-1" id="camTdDem" role="status">${good}/${rows.length} camera có toạ độ</p>
    <div id="camTdThan">
      ${
        rows.length
          ? repeat(rows, ({ key }) => key, rowView) // prettier-ignore
          : 'Chưa có camera nào — cũng chưa tải được danh sách camera Imou đã chia sẻ.'
      }
    </div>`
}

/** The work still to be done comes first. */
const sorted = (rows: Row[]) => rows.sort((a, b) => Number(!!a.placed) - Number(!!b.placed) || byName(a, b))
/**
 * `sorted` above uses this only when it is called, which is after the module has been evaluated.
 */
const byName = byText<Row>(({ ten }) => ten)
/**
 * Spread into each new row. The rows share the one `NO_NOTE` object, so a note must be replaced,
 * as `kiemTD` does, and not altered.
 */
const blank = { note: NO_NOTE, locating: false }

/**
 * Opens the dialog at once and fills it in two steps: first the stored cameras, then the devices
 * that are not placed yet. `table` is set before the first await, so a second call meanwhile
 * returns at the check.
 */
export async function moBangTD() {
  if (!mayEditCameras('đặt camera lên bản đồ') || table) return
  SanluongMap.getMap()?.closePopup()
  const mine: Table = { rows: [], news: '⏳ đang tải danh sách camera đã chia sẻ trên Imou…', pasted: [] }
  table = mine
  mine.dialog = openDialog({
    title: '📷 Toạ độ camera',
    id: 'camTdOv',
    size: 'xl',
    cancel: 'Đóng',
    // Bound to `mine` and not to `table`, which is cleared on closing while the loading below may
    // still run. It reads the fields at each drawing, so replaced `rows` show up.
    body: () => body(mine),
    save: { label: '💾 Lưu', id: 'camTdLuu', run: () => save(mine) },
    closed: () => (table = undefined),
  })
  // Forced, so that cameras which other devices added or removed are taken into account before
  // anything is edited.
  await loadCameras(true)
  mine.rows = sorted(
    cameras.map((placed) => {
      const { id, ten, serial, kenh, lat } = placed
      return { ...blank, key: `id:${id}`, placed, ten, serial, kenh, text: lat ? coordinateText(placed) : '' }
    }),
  )
  // The stored cameras can be edited from here on, while the device list is still on its way.
  redraw()
  try {
    const free = freeDevices(await loadDevices(), cameras)
    const added = free.map((device) => ({ ...blank, ...device, key: `sn:${device.serial}`, text: '' }))
    // The existing row objects are kept, so whatever was typed while the devices were loading is
    // not lost.
    mine.rows = sorted([...mine.rows, ...added])
    mine.news = ''
  } catch (error) {
    mine.news = `⚠ Không tải được danh sách Imou (${reasonOf(error)}) — chỉ sửa được camera đã có. Thêm camera mới bằng nút ➕.`
  }
  redraw()
}

/**
 * With no table open, this call and the next one do nothing.
 */
export const closeCameraTable = () => table?.dialog?.close()
export const luuBangTD = () => table?.dialog?.save()
