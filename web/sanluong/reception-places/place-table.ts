// The table in which the places of the reception points are entered: by hand, from a map link, from a spreadsheet, or by
// standing there.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { placeField } from '#components/fields/place-field'
import { drawNow, empty, failure, redraw, skeleton, typed } from '#components/screens'
import { type Place, RECEPTION_PLACES, type ReceptionPlace } from '#records/reception-places'
import { doiName, receptionPointOf } from '#sanluong/core/names'
import { SanluongMap } from '#sanluong/map/lot-map'
import { TOS } from '#sanluong/page'
import {
  checkPlace,
  docToaDo,
  namesPoint,
  namesTeam,
  type PlaceNote,
  coordinateText,
  pastedPlaces,
  placesOf,
  NO_NOTE,
  UNREADABLE_PLACE,
} from '#sanluong/reception-places/core/place-rules'
import { thisMoment } from '#utils/dates'
import { db, doc, runTransaction } from '#utils/db'
import { NoPosition, takePosition } from '#utils/offline/evidence'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { pointLabel } from '#utils/map/reception-points'
import { MauDoi } from '#utils/map/team-colours'
import { compareText } from '#utils/text'
import { flyToPlace, show } from './place-layer'
import { isRefused, knownPoint, knownPoints, readPoints } from './place-store'

/**
 * The text stays exactly as typed and is parsed again by docToaDo wherever coordinates are needed,
 * so a half-typed or wrong cell can be held and shown. The id doubles as the `data-row` attribute,
 * by which rowAt finds the row again from an element.
 */
interface Row {
  id: string
  text: string
  ten: string
  note: PlaceNote
  locating: boolean
}
/**
 * One reception point with its rows. What is edited lives in `rows`, while `saved` keeps the
 * canonical text of the places as they were read. save() compares the two to find changes, and
 * store() compares `saved` with the server to detect other people's edits.
 */
interface Block {
  id: string
  team: string
  teamName: string
  /** As it is stored, and as it is shown. */
  name: string
  label: string
  /** What is stored of it. */
  saved: string
  rows: Row[]
}
/**
 * State of the one open dialog. `trouble` and a missing `blocks` are told apart in body(): the
 * first shows the failure with a retry, the second the loading skeleton.
 */
interface Table {
  dialog: Dialog
  /** Undefined until the stored places are known: a save would write over them. */
  blocks?: Block[]
  trouble: string
  pasted: string[]
  /** The reception point for which it was opened. */
  wanted?: string
}

/** Operations in one commit. */
const BATCH_SIZE = 400
/**
 * What canonical() gives for an empty list, so comparing `saved` with it asks whether anything is
 * stored for the point.
 */
const NONE = '[]'
const tones = { ok: 'text-success', warn: 'text-warning-emphasis', bad: 'text-danger', '': '' }

/**
 * Undefined while no dialog is open. Functions that work on rows or blocks look them up through
 * it, so a late call after closing finds nothing and does nothing.
 */
let table: Table | undefined
/**
 * Not set back when the table closes, so a row of an earlier opening cannot share its id with one
 * of the present table.
 */
let count = 0

/**
 * Picks the three fields in a fixed order, so that key order and further stored fields do not
 * count as a change. The order of the places does count: the same two places swapped give a
 * different text.
 */
const canonical = (places: readonly Place[]) => JSON.stringify(places.map(({ lat, lng, ten }) => ({ lat, lng, ten })))
const newRow = (text = '', ten = ''): Row => ({ id: `dtn-${++count}`, text, ten, note: NO_NOTE, locating: false })

/**
 * Joins the catalogue with what is stored. It reads knownPoints, so readPoints must have finished
 * first. Stored points that have left the catalogue are added with a marked label, otherwise their
 * coordinates could not be seen or removed here.
 */
function blocksNow(): Block[] {
  const listed = TOS.filter(({ idbophan }) => idbophan)
  const ids = new Set(listed.map(({ idbophan }) => idbophan))
  const all = [
    ...listed.map(({ idbophan, idphongban, ten_to = '' }) => ({
      id: idbophan,
      team: idphongban || '',
      name: ten_to,
      label: pointLabel(ten_to) || idbophan,
    })),
    ...[...knownPoints.values()]
      .filter(({ idbophan }) => !ids.has(idbophan))
      .map(({ idbophan, idphongban, ten }) => ({
        id: idbophan,
        team: idphongban,
        name: ten,
        label: `${pointLabel(ten) || idbophan} (điểm tiếp nhận đã xoá)`,
      })),
  ]
  return all
    .map((one): Block => {
      // A point without places gets one blank row to type into. Blank rows are dropped on saving,
      // so leaving it untouched is no change.
      const places = knownPoints.get(one.id)?.diem ?? []
      const rows = places.length ? places.map((place) => newRow(coordinateText(place), place.ten)) : [newRow()]
      return { ...one, teamName: doiName(one.team) || one.team, saved: canonical(places), rows }
    })
    .sort((a, b) => compareText(a.teamName, b.teamName) || compareText(a.name, b.name))
}

// ---- rows

/** A row or block by the state itself or by an element in it. */
const idAt = (at: Element, name: string) => at.closest(`[data-${name}]`)?.getAttribute(`data-${name}`)
/**
 * Searches the rows of the present table, whether given the row itself or an element inside it. A
 * row that has been removed, or whose table was closed, gives undefined.
 */
function rowAt(at: Row | Element): [Row, Block] | undefined {
  const id = at instanceof Element ? idAt(at, 'row') : at.id
  for (const block of table?.blocks ?? []) for (const row of block.rows) if (row.id === id) return [row, block]
  return undefined
}

/**
 * Takes a block from this file's own callers, or an element inside a `data-point` section. The row
 * has to be in the block before kiemO runs, because kiemO finds it through rowAt. Without text
 * there is nothing to check yet, so the note stays empty.
 */
export function themDiem(at: Block | Element, text = '', name = '') {
  const id = at instanceof Element ? idAt(at, 'point') : at.id
  const block = table?.blocks?.find((one) => one.id === id)
  if (!block) return undefined
  const row = newRow(text, name)
  block.rows.push(row)
  if (text) kiemO(row)
  table!.dialog.changed = true
  redraw()
  return row
}

/**
 * Judges a cell in three steps: blank, unreadable, then plausible for the team. A blank cell earns
 * a warning just where the point has stored places, since saving would then drop one from the map.
 */
function noteOf({ text }: Row, { saved, team }: Block): PlaceNote {
  if (!text.trim())
    return saved === NONE ? NO_NOTE : { tone: 'warn', text: 'Ô trống ⇒ khi lưu, điểm này bị bỏ khỏi bản đồ' }
  const read = docToaDo(text)
  if (!read || read.loi !== undefined) return { tone: 'bad', text: `⚠ ${read?.loi ?? UNREADABLE_PLACE}` }
  const inside = SanluongMap.loTaiDiem(read.lat, read.lng)
  const nameOf = (id: string) => doiName(id) || id
  return checkPlace(read, team, inside, modules.EudrPlots?.getPlots() ?? [], nameOf)
}

/**
 * Given an input element it first takes over the element's value; given a row it expects `text` to
 * be set already. The note is stored on the row and appears with the next drawing.
 */
export function kiemO(cell: Row | HTMLInputElement) {
  const [row, block] = rowAt(cell) ?? []
  if (!row || !block) return
  if (cell instanceof Element) row.text = cell.value
  row.note = noteOf(row, block)
  redraw()
}

/**
 * Fills a row from the device's position. The wait can last up to 20 seconds, during which the
 * table may be closed; the row object is still written to, but kiemO no longer finds it and leaves
 * it alone.
 */
export async function takePlacePosition(button: Row | Element) {
  const [row] = rowAt(button) ?? []
  if (!row) return
  row.locating = true
  redraw()
  try {
    const { lat, lng, acc } = await takePosition({ timeout: 20_000, decimals: 7 })
    // Written as a user would type it, so a measured position passes through the same parsing and
    // checks as any other text.
    row.text = `${lat.toFixed(7)}, ${lng.toFixed(7)}`
    if (table) table.dialog.changed = true
    kiemO(row)
    // A poor fix is kept in the cell all the same; the message merely suggests measuring again.
    if (acc > 30) notify(`GPS sai số ~${acc} m — ra chỗ thoáng chờ thêm rồi bấm lại`, 'info')
  } catch (error) {
    // Reasons other than `missing` and `denied` have no entry in `words` and get the general
    // message.
    const reason = error instanceof NoPosition ? error.reason : 'failed'
    const words = { missing: 'Máy không hỗ trợ định vị', denied: 'Chưa cho phép app dùng vị trí' }
    notify(words[reason as 'missing'] ?? 'Không lấy được vị trí GPS', 'error')
  } finally {
    row.locating = false
    redraw()
  }
}

/**
 * Spreads pasted spreadsheet lines over the table without saving anything. A line must match
 * exactly one reception point of its team and hold readable coordinates; otherwise it is listed
 * with its row and the reason, and the remaining lines go on.
 */
function paste() {
  if (!table?.blocks) return
  const missed: string[] = []
  let placed = 0
  for (const { team, point, ten, place, row } of pastedPlaces(typed('dtnDan'))) {
    const miss = (why: string) => missed.push(`• ${row} — ${why}`)
    const read = docToaDo(place)
    const here = table.blocks.filter(
      ({ id, teamName, team: code }) => receptionPointOf(id) && namesTeam(team, teamName, code),
    )
    // After a point was closed the numbers of names and codes part company.
    const named = here.filter(({ name }) => namesPoint(point, name, ''))
    // Names decide first, and codes are tried when no name fits. Mixing both could let one line
    // match two points, one by its name and the other by its code.
    const found = named.length ? named : here.filter(({ id }) => namesPoint(point, '', id))
    if (found.length !== 1)
      miss(found.length ? `khớp ${found.length} điểm tiếp nhận` : 'không thấy điểm tiếp nhận nào khớp')
    else if (!read) miss('không thấy toạ độ')
    else if (read.loi !== undefined) miss(read.loi)
    else {
      const [block] = found as [Block]
      // Coordinates the point already has add no second row; they just take over the pasted name,
      // and a blank pasted name keeps the old one. Pasting the same table twice therefore does not
      // double the places.
      const same = block.rows.find(({ text }) => text.trim() && samePlace(docToaDo(text), read))
      if (same) same.ten = ten || same.ten
      else {
        // Removes the blank starting row of a point with nothing stored, so the pasted place does
        // not end up below an empty cell. Where places are stored, a blank row stays, with its
        // warning that a place will go.
        if (block.saved === NONE) block.rows = block.rows.filter(({ text }) => text.trim())
        themDiem(block, coordinateText(read), ten)
      }
      placed++
    }
  }
  table.pasted = [
    `✓ điền ${placed} điểm${missed.length ? ` · ⚠ ${missed.length} dòng không điền được:` : ''}`,
    ...missed,
    ...(placed ? ['Xem lại bảng rồi bấm 💾 Lưu.'] : []),
  ]
  redraw()
}
/**
 * Compares the parsed numbers exactly: 11.2 and 11.20 are the same place, 11.2 and 11.2000001 are
 * two.
 */
const samePlace = (one: ReturnType<typeof docToaDo>, other: { lat: number; lng: number }) =>
  !!one && one.loi === undefined && one.lat === other.lat && one.lng === other.lng

// ---- saving

class ChangedMeanwhile extends Error {}

/**
 * Shortens a list for a message: four names with `most` 3 give the first three and an ellipsis.
 */
const some = (names: string[], most: number) => names.slice(0, most).join(', ') + (names.length > most ? '…' : '')

/**
 * Checks every block before writing any, asks about emptied points, then stores and brings
 * knownPoints up to date. It returns false wherever it stops early or storing fails, and the table
 * with its typed text then stays open.
 */
async function save({ blocks }: Table) {
  if (!me.may('garden.edit')) {
    notify('Không có quyền lưu.', 'error')
    return false
  }
  if (!blocks) return false
  const wrong: string[] = []
  const changes: { block: Block; diem: Place[] }[] = []
  for (const block of blocks) {
    // Blank cells leave before the count. Of three rows with one blank and one unreadable, `read`
    // has two and `places` one, and that difference marks the block as wrong.
    const read = block.rows.filter(({ text }) => text.trim()).map((row) => ({ row, place: docToaDo(row.text) }))
    const places = read.flatMap(({ row, place }) =>
      place && place.loi === undefined ? [{ lat: place.lat, lng: place.lng, ten: row.ten.trim() }] : [],
    )
    if (places.length < read.length) wrong.push(block.label)
    else if (canonical(places) !== block.saved) changes.push({ block, diem: places })
  }
  if (wrong.length) {
    const text = `Còn ô toạ độ sai ở ${wrong.length} điểm tiếp nhận (${some(wrong, 3)}) — sửa hoặc xoá trắng rồi lưu lại`
    notify(text, 'error')
    return false
  }
  if (!changes.length) {
    notify('Không có gì thay đổi', 'info')
    return false
  }
  // An emptied point appears here just if it had stored places, because one that was empty before
  // equals its `saved` and is no change.
  const gone = changes.filter(({ diem }) => !diem.length).map(({ block }) => block.label)
  const question = `Gỡ hết toạ độ của ${gone.length} điểm tiếp nhận khỏi bản đồ (${some(gone, 5)})?`
  if (gone.length && !(await ask({ title: question, yes: 'Gỡ toạ độ', no: 'Giữ lại', danger: true }))) return false

  const stamps = {
    updatedAt: thisMoment().toISOString(),
    updatedBy: me.id,
    updatedByName: me.name,
  }
  const catalog = new Map(TOS.map((point) => [point.idbophan, point]))
  const records = changes.map(({ block, diem }) => {
    const before = knownPoints.get(block.id)
    const listed = catalog.get(block.id)
    // Replaces the whole document, so fields not named here disappear from it. The catalogue's
    // team and name go first, then the stored ones; `||` also passes over empty strings. A point
    // that has left the catalogue thus keeps its former name.
    const record: ReceptionPlace = {
      idbophan: block.id,
      idphongban: listed?.idphongban || before?.idphongban || '',
      ten: listed?.ten_to || before?.ten || block.id,
      diem,
      ...stamps,
    }
    return { block, record }
  })
  try {
    // Slices run one after another, each in its own transaction: 900 records go as 400, 400 and
    // 100. All or nothing holds within one slice.
    for (let at = 0; at < records.length; at += BATCH_SIZE) await store(records.slice(at, at + BATCH_SIZE))
  } catch (error) {
    console.error('[DiemTN]', error)
    notify(
      error instanceof ChangedMeanwhile
        ? error.message
        : isRefused(error)
          ? `Máy chủ từ chối ghi — tài khoản không có quyền danh mục sản xuất, hoặc chưa deploy firestore.rules cho ${RECEPTION_PLACES}`
          : `Lưu hỏng: ${reasonOf(error)}`,
      'error',
    )
    return false
  }
  // Done after the last slice is stored. As in readPoints, a point without places has no entry in
  // the map, so emptied ones are deleted from it.
  for (const { record } of records) {
    if (record.diem.length) knownPoints.set(record.idbophan, knownPoint(record.idbophan, record, record.diem))
    else knownPoints.delete(record.idbophan)
  }
  const written = records.filter(({ record }) => record.diem.length)
  const places = written.reduce((total, { record }) => total + record.diem.length, 0)
  const removed = gone.length ? `, gỡ ${gone.length} điểm tiếp nhận` : ''
  notify(`Đã lưu ${places} điểm của ${written.length} điểm tiếp nhận${removed}`, 'success')
  void show(true)
}

/** Whole documents are written: only over what this table has shown. */
const store = (records: { block: Block; record: ReceptionPlace }[]) =>
  runTransaction(db, async (transaction) => {
    const refs = records.map(({ block }) => doc(db, RECEPTION_PLACES, block.id))
    // Firestore wants all reads of a transaction before its first write, hence the full round of
    // gets before the loop below.
    const stored = await Promise.all(refs.map((ref) => transaction.get(ref)))
    // A missing document reads as no places and so matches a block whose `saved` is `[]`. A single
    // point that differs stops the whole slice before anything is written.
    const other = records.filter(({ block }, at) => canonical(placesOf(stored[at]!.data() ?? {})) !== block.saved)
    if (other.length) {
      const names = some(other.map(({ block }) => block.label), 3) // prettier-ignore
      throw new ChangedMeanwhile(`Có người vừa sửa toạ độ của ${names} — đóng bảng rồi mở lại để xem toạ độ mới`)
    }
    for (const [at, { record }] of records.entries())
      if (record.diem.length) transaction.set(refs[at]!, record)
      else transaction.delete(refs[at]!)
  })

// ---- the dialog

const countText = (blocks: readonly Block[]) => {
  const good = ({ text }: Row) => {
    const read = docToaDo(text)
    return !!read && read.loi === undefined
  }
  // Readable cells for each block: counts of 2, 0 and 1 give 2/3 points with coordinates and 3
  // places.
  const counts = blocks.map(({ rows }) => rows.filter(good).length)
  const total = counts.reduce((sum, one) => sum + one, 0)
  return `${counts.filter(Boolean).length}/${blocks.length} điểm tiếp nhận có toạ độ · ${total} điểm`
}

const rowView = (row: Row, { label }: Block) =>
  html`<div class="row g-1 mb-1" data-row=${row.id}>
    <div class="col-sm-8">
      ${placeField({
        id: row.id,
        name: label,
        text: row.text,
        state: row.note.tone === 'bad' ? 'bad' : '',
        locating: row.locating,
        type(text) {
          row.text = text
          kiemO(row)
        },
        locate: () => void takePlacePosition(row),
      })}
    </div>
    <div class="col-sm-4">
      <input
        class="form-control"
        placeholder="Tên điểm (không bắt buộc)"
        aria-label="Tên điểm: ${label}"
        .value=${row.ten}
        @input=${(event: Event) => (row.ten = (event.target as HTMLInputElement).value)}
      />
    </div>
    <div class="col-12 ${tones[row.note.tone]}" id="${row.id}-note" role="status">${row.note.text}</div>
  </div>`

function blockView(block: Block) {
  const { id, label, saved, rows } = block
  // Leaving can be declined, which rejects the promise and is ignored. The flight starts once
  // `closed` has cleared `table`, as the map lies behind the dialog.
  const look = () => {
    table?.dialog.leave().then(
      () => table || void flyToPlace(id, 0),
      () => {},
    )
  }
  return html`<section class=${id === table?.wanted ? 'py-2 border-top sl-marked' : 'py-2 border-top'} data-point=${id}>
    <div class="d-flex flex-wrap align-items-center gap-2 mb-1">
      <strong>${label}</strong> <small class="text-secondary">${id}</small>
      <span class="ms-auto"></span>
      ${
        saved === NONE
          ? nothing
          : html`<button
              type="button"
              class="btn btn-sm btn-outline-secondary"
              title="Xem trên bản đồ"
              aria-label="Xem trên bản đồ: ${label}"
              @click=${look}
            >
              🗺
            </button>`
      }
      ${button('➕ thêm điểm', () => themDiem(block), { look: 'btn btn-sm btn-outline-secondary' })}
    </div>
    ${repeat(
      rows,
      (row) => row.id,
      (row) => rowView(row, block),
    )}
  </section>`
}

function body({ blocks, trouble, pasted }: Table) {
  if (trouble) return failure(trouble, 'Chưa đọc được toạ độ đã lưu nên chưa sửa được.', () => void load())
  if (!blocks) return skeleton('Đang tải toạ độ đã lưu…')
  if (!blocks.length)
    return empty(
      'Danh mục điểm tiếp nhận đang trống — chưa nạp xong danh mục Đội/Điểm tiếp nhận, hoặc chưa khai báo điểm tiếp nhận nào.',
    )
  // Blocks arrive sorted by team name, and a Set keeps first appearance, so the headings keep that
  // order. Grouping goes by code, so two teams of equal name stay apart.
  const teams = [...new Set(blocks.map(({ team }) => team))]
  return html`<details class="mb-2">
      <summary>📋 Dán cả bảng từ Excel</summary>
      <p class="text-secondary my-1">
        Mỗi dòng một điểm: Đội · Điểm tiếp nhận · Tên điểm (không bắt buộc) · Toạ độ. Ví dụ: ${teams[0]} · Tổ 2 · Cổng ·
        11.2105, 106.7790
      </p>
      <textarea class="form-control" id="dtnDan" rows="3" aria-label="Các dòng chép từ Excel"></textarea>
      <button type="button" class="btn btn-outline-secondary mt-1" @click=${paste}>⤵ Điền vào bảng</button>
      <div class="k-lines" id="dtnDanKq" role="status">${pasted.join('\n')}</div>
    </details>
    <p class="text-secondary mb-1" id="dtnDem" role="status">${countText(blocks)}</p>
    ${repeat(
      teams,
      (team) => team,
      (team) => {
        const own = blocks.filter((block) => block.team === team)
        const { teamName } = own[0]!
        return html`<h3 class="h6 mt-3" style="color:${MauDoi.of(teamName)}">${teamName || '(chưa gán đội)'}</h3>
          ${repeat(own, (block) => block.id, blockView)}`
      },
    )}`
}

async function load() {
  // Holds on to the table that began the load. By the time the answer arrives it may have been
  // closed and another opened, and the check further down keeps the scrolling and focus away from
  // that one.
  const mine = table
  if (!mine) return
  mine.trouble = ''
  redraw()
  try {
    // Asks the server rather than the cache, since `saved` is taken from this reading and is what
    // store() compares with.
    await readPoints(true)
    mine.blocks = blocksNow()
  } catch (error) {
    console.warn('[DiemTN]', error)
    mine.trouble = reasonOf(error)
  }
  redraw()
  if (mine !== table || !mine.wanted || !mine.blocks) return
  // Draws at once, because the section looked for next must already be in the document.
  drawNow()
  const block = mine.dialog.element.querySelector(`[data-point="${CSS.escape(mine.wanted)}"]`)
  block?.scrollIntoView({ block: 'center' })
  block?.querySelector('input')?.focus()
}

export function moBang(wanted?: string) {
  if (!me.may('garden.edit')) return notify('Chỉ quản lý danh mục sản xuất được nhập toạ độ điểm tiếp nhận.', 'error')
  if (table) return
  SanluongMap.getMap()?.closePopup()
  // The dialog may draw its body before openDialog returns, when `table` is not yet set; body()
  // then gets this object. Object.assign later adds the dialog to the same object, so both names
  // mean one state.
  const opened: Omit<Table, 'dialog'> = { trouble: '', pasted: [], wanted }
  const dialog = openDialog({
    title: '⛟ Toạ độ điểm tiếp nhận',
    size: 'xl',
    id: 'dtnOv',
    cancel: 'Đóng',
    body: () => body(table ?? (opened as Table)),
    save: {
      label: '💾 Lưu',
      id: 'dtnLuu',
      run: () => table && save(table),
      // Nothing can be saved while the places are loading, after a failed reading, or with an
      // empty list.
      disabled: () => !table?.blocks?.length,
    },
    closed: () => (table = undefined),
  })
  table = Object.assign(opened, { dialog })
  void load()
}
export const dongBang = () => table?.dialog.close()
export const savePlaceTable = () => table?.dialog.save()
