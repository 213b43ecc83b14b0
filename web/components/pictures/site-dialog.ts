// The dialog in which administrators enter where the company's sites lie.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { HEAD_OFFICE } from '#records/sites'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { deleteField, doc, type Firestore, serverTimestamp, writeBatch } from '#utils/db'
import { NoPosition, takePosition } from '#utils/offline/evidence'
import { allPlaces, docToaDo, KIEU, readSites, type SiteDraft, type Site } from '#utils/map/sites'
import { byText } from '#utils/text'
import { reasonOf } from '#utils/reason'
import { ask, openDialog, showAlert, type Dialog } from '#components/dialog'
import { placeField } from '#components/fields/place-field'
import { failure, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'

export interface SiteDialogOptions {
  me?: () => { uid?: string; id?: string; email?: string } | null | undefined
  onSaved?: (sites: Site[]) => void
}

/**
 * One site in the dialog. The fields are changed in place, and a redraw shows them.
 */
interface Row {
  place: SiteDraft
  /** As it was when the dialog opened. */
  start: string
  /**
   * What stands in the field now; `save` compares it with `start` to find the changed rows.
   */
  text: string
  state: '' | 'good' | 'bad'
  note: string
  locating: boolean
}

/**
 * A site without a place gives '', the same as an empty field, so the two compare as equal.
 */
const pair = ({ lat, lng }: Pick<SiteDraft, 'lat' | 'lng'>) => (lat === undefined ? '' : `${lat}, ${lng}`)

/** Rewrites a readable place as "lat, lng" and marks the row; an empty one is neither good nor bad. */
function check(row: Row) {
  const read = docToaDo(row.text)
  row.note = read?.loi ?? ''
  row.state = !read ? '' : read.loi === undefined ? 'good' : 'bad'
  // "11.2105, 106.7790" becomes "11.2105, 106.779". Text that cannot be read stays as typed, so
  // that it can be corrected.
  if (read && read.loi === undefined) row.text = pair(read)
  redraw()
}

async function locate(row: Row, dialog: Dialog) {
  row.locating = true
  redraw()
  try {
    const { lat, lng, acc } = await takePosition({ timeout: 20_000, decimals: 7 })
    row.text = pair({ lat, lng })
    // Set by hand, because this text did not come from typing.
    dialog.changed = true
    check(row)
    // Has to follow `check`, which overwrites the note. An accuracy of 80 m brings the hint, one
    // of exactly 50 m does not; the position is kept either way.
    if (acc > 50 && row.state === 'good') row.note = `Sai số ±${acc} m — ra chỗ thoáng bấm lại cho chính xác hơn`
  } catch (error) {
    const missing = error instanceof NoPosition && error.reason === 'missing'
    await showAlert(missing ? 'Máy không có định vị' : `Không lấy được GPS: ${reasonOf(error)}`)
  } finally {
    // Also after a failure, and once the alert has been answered, so the button can be used again.
    row.locating = false
    redraw()
  }
}

const line = (row: Row, dialog: Dialog) => {
  const { place, state, note } = row
  const id = `site-${place.id}`
  return html`<div class="row g-1 mb-2 align-items-center">
    <label class="col-sm-5 fw-semibold" for=${id}>
      <span aria-hidden="true">${KIEU[place.loai].icon}</span> ${place.ten}
    </label>
    <div class="col-sm-7">
      ${placeField({
        id,
        name: place.ten,
        text: row.text,
        state,
        locating: row.locating,
        type: (text) => (row.text = text),
        done: () => check(row),
        locate: () => void locate(row, dialog),
      })}
    </div>
    <div class=${state === 'bad' ? 'col-12 text-danger' : 'col-12 text-secondary'} id="${id}-note" role="status">
      ${note}
    </div>
  </div>`
}

function groups(rows: Row[], dialog: Dialog) {
  const of = (kind: SiteDraft['loai']) => rows.filter(({ place }) => place.loai === kind)
  // `of` makes a new array, so sorting it leaves the order of `rows` alone.
  const sorted = (kind: SiteDraft['loai']) => of(kind).sort(byText(({ place }) => place.ten))
  const lines = (some: Row[]) =>
    repeat(
      some,
      ({ place }) => place.id,
      (row) => line(row, dialog),
    )
  const group = (title: string, some: Row[]) =>
    some.length
      ? html`<h3 class="h6 mt-3">${title}</h3>
          ${lines(some)}`
      : nothing
  // These units are folded away unless one of them had a place when the dialog opened. `start`
  // decides, not `text`, so typing does not fold or unfold them.
  const others = sorted('donvi')
  return html`${group('Công ty', of('congty'))} ${group('Nhà máy', of('nhamay'))}
  ${group('Đội sản xuất', sorted('doi'))}
  ${
    others.length
      ? html`<details class="mt-3" ?open=${others.some(({ start }) => start)}>
          <summary class="h6">Phòng ban / đơn vị khác (${others.length})</summary>
          ${lines(others)}
        </details>`
      : nothing
  }`
}

let open: Dialog | undefined

/** Opens the dialog; one that is open already gives way. */
export function moBang(db: Firestore, { me, onSaved }: SiteDialogOptions = {}) {
  open?.close()
  // Undefined until the list is loaded; `body` shows the skeleton meanwhile and `save` refuses.
  let rows: Row[] | undefined
  let failed = ''

  async function load() {
    failed = ''
    try {
      const places = await allPlaces(db)
      rows = places.map((place) => {
        // Written by `pair`, as `check` writes it too: a place entered again with the same figures
        // counts as unchanged.
        const start = pair(place)
        return { place, start, text: start, state: '', note: '', locating: false }
      })
    } catch (error) {
      console.error(error)
      failed = `Lỗi tải danh mục: ${reasonOf(error)}`
    }
    redraw()
  }

  /** A unit that a colleague has deleted meanwhile would keep all others from being saved. */
  async function dropGone() {
    CatalogCache.recheck()
    // A failed read gives an empty set, which must not be taken for "all were deleted": then no
    // row is dropped.
    const there = new Set((await allPlaces(db).catch(() => [])).map(({ id }) => id))
    const gone = there.size ? rows!.filter(({ place }) => !there.has(place.id)) : []
    rows = rows!.filter((row) => !gone.includes(row))
    const names = gone.map(({ place }) => place.ten).join(', ')
    // With nobody gone this is '', and `save` falls back to its general error message.
    return names && `${names} vừa bị xóa ở nơi khác. Bấm Lưu lần nữa để lưu các trụ sở còn lại.`
  }

  async function save(dialog: Dialog) {
    if (!rows) return false
    const changed = rows.filter(({ text, start }) => text.trim() !== start)
    if (!changed.length) return true
    // Checked once more, since a field may hold text for which `check` has not run yet.
    for (const row of changed) check(row)
    const wrong = changed.filter(({ state }) => state === 'bad').length
    if (wrong) {
      dialog.problem = `Có ${wrong} ô toạ độ sai (viền đỏ) — sửa rồi lưu lại.`
      return false
    }
    // Of three changed rows with one cleared, the question names 1. Without cleared rows nothing
    // is asked.
    const emptied = changed.filter(({ text }) => !text.trim()).length
    const title = `Gỡ toạ độ ${emptied} trụ sở (ô để trống)?`
    if (emptied && !(await ask({ title, yes: 'Gỡ toạ độ', no: 'Giữ lại', danger: true }))) return false

    const user = me?.()
    const stamp = { at: serverTimestamp(), by: user?.uid || user?.id || user?.email || '' }
    // All rows are written or none, so after a failure the same changes can be saved again.
    const batch = writeBatch(db)
    for (const { text, place } of changed) {
      const ref = doc(db, place.col, place.docId)
      const read = docToaDo(text)
      const at = read && read.loi === undefined && { ...read, ...stamp }
      // `update` fails for a unit that is gone instead of creating it anew, which leads to
      // `dropGone`. The company's document may not exist yet, so it is merged in with its name,
      // and deleted whole when its field is empty.
      if (place.loai !== 'congty') batch.update(ref, { truSo: at || deleteField() })
      else if (at) batch.set(ref, { ten: HEAD_OFFICE.name, ...at }, { merge: true })
      else batch.delete(ref)
    }
    try {
      await batch.commit()
    } catch (error) {
      console.error(error)
      const { code = '' } = error as { code?: string }
      // The end is compared, so a code with a prefix before it matches as well.
      dialog.problem = code.endsWith('permission-denied')
        ? 'Máy chủ từ chối — chỉ quản trị hệ thống (admin) được sửa toạ độ trụ sở.'
        : (code.endsWith('not-found') && (await dropGone())) || `Lỗi lưu: ${reasonOf(error)}`
      return false
    }
    showToast(`Đã lưu toạ độ ${changed.length} trụ sở`, 'success')
    // Not waited for: the save is already done, and `onSaved` gets the sites as read afterwards.
    void readSites(db).then(onSaved)
    return true
  }

  open = openDialog({
    title: '🏢 Toạ độ trụ sở',
    size: 'lg',
    cancel: 'Đóng',
    leaveOutside: true,
    body: (dialog) => {
      // Asked before `rows`, which are also undefined after a failed load: the skeleton would
      // otherwise stay and hide the retry.
      if (failed) return failure(failed, '', () => void load())
      if (!rows) return skeleton('Đang tải danh mục…')
      return html`<p class="text-secondary">
          Dán link Google Maps (bấm giữ lên điểm → chép toạ độ), hoặc đứng tại trụ sở bấm 📍. Ô để trống = gỡ toạ độ.
          Hiện trên bản đồ Sản lượng, Điểm danh, Dẫn đường.
        </p>
        ${groups(rows, dialog)}`
    },
    save: { label: '💾 Lưu', run: save },
    // Forgets the closed dialog, so the next `moBang` does not close it a second time.
    closed: () => (open = undefined),
  })
  void load()
}
