// The people of a unit, and whose face is enrolled: a press on a name begins an enrolment.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { inParts } from '#components/tables/behind'
import { choices } from '#components/choices'
import { ask } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { failure, redraw, typed } from '#components/screens'
import { ROSTER_ROWS } from '#diemdanh/constants'
import { whenStored } from '#diemdanh/offline/store'
import { whenOpened } from '#diemdanh/page'
import { untilRead } from '#diemdanh/until-read'
import { whenIdle } from '#utils/page/idle'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { unaccented } from '#utils/text'
import { allowedUnits, catalogue, forgetUnitFaces, loadCat, unitOfWorker, unitFaces } from './catalogue'
import { enrolmentId, rosterRows, type RosterState } from './core/roster'
import { deviceUnit, fixLegacy, syncFaces, unitOptions, watchTakenBack } from './device-faces'

/**
 * Taken from what rosterRows returns, so the row type follows that function without a second
 * definition.
 */
type Row = ReturnType<typeof rosterRows>[number]
type Filter = 'all' | 'no' | 'yes'

/**
 * What the list shows, shared by the loaders and the views. `rows` undefined with a unit chosen
 * and no `problem` means that reading is still going on; an empty array means a unit without
 * people. An empty `unit` means that none is chosen yet, an empty `point` stands for all points.
 */
const list = {
  unit: '',
  point: '',
  filter: 'all' as Filter,
  rows: undefined as Row[] | undefined,
  problem: '',
}
/**
 * Set when loading the catalogue fails. It is apart from `list.problem`, which concerns the face
 * records of one unit: without the catalogue there are no units to choose from, so rosterView
 * shows the failure in place of the whole screen.
 */
let lost = false

/**
 * Old rows and the old problem are cleared and drawn first, so that people of the previous unit do
 * not stand under the new one while the records are read.
 */
async function loadRows() {
  const { unit } = list
  Object.assign(list, { rows: undefined, problem: '' })
  redraw()
  if (!unit || !catalogue) return
  try {
    const records = await unitFaces(unit)
    // The person may have chosen another unit during the wait. An answer for unit A that comes
    // after the change to B is dropped here, and so is its failure below; the load for B fills the
    // list.
    if (list.unit === unit) list.rows = rosterRows(catalogue, unit, records)
  } catch (error) {
    console.warn('[face-roster]', error)
    const reason = navigator.onLine ? reasonOf(error) : 'mất mạng'
    if (list.unit === unit) list.problem = `Không tải được trạng thái khuôn mặt (${reason}).`
  }
  redraw()
}

/** The list's unit stays while the person may choose it. */
async function openList() {
  try {
    lost = false
    await loadCat()
  } catch (error) {
    console.error('[face-roster]', error)
    lost = true
    return redraw()
  }
  const units = allowedUnits()
  // A unit that is still allowed is kept. Otherwise the device's own unit is taken, then the first
  // allowed one, and with no units at all the empty string, for which loadRows stops early and the
  // view asks for a choice.
  if (!units.some(({ id }) => id === list.unit)) list.unit = deviceUnit() || units[0]?.id || ''
  await loadRows()
}

/**
 * Does nothing before the catalogue is there, as the first opening loads everything anyway. The
 * unit's faces are forgotten before openList, because that ends in loadRows, which asks for them
 * again.
 */
export async function refreshRoster() {
  if (!catalogue) return
  forgetUnitFaces()
  await openList()
}

/**
 * Hands a pressed person over to the enrolment. Just the state 'yes' asks first, since a new
 * picture replaces a complete enrolment; 'part' and 'no' go straight on.
 */
async function pick({ worker, state }: Row) {
  const title = `${worker.name} đã đăng ký khuôn mặt.`
  const text = 'Chụp lại để thay khuôn mặt cũ?'
  if (state === 'yes' && !(await ask({ title, text, yes: 'Chụp lại', no: 'Giữ lại' }))) return
  // The catalogue is there whenever a row can be pressed: loadRows builds rows from it and stops
  // without it.
  const unit = catalogue!.units.find(({ id }) => id === worker.unit)?.name ?? ''
  const known = { doiId: worker.unit, toId: worker.point, maNV: worker.code }
  // Loaded at the press, so the list can be shown without the code that enrols.
  const { selectEnrollEmployee } = await import('./enrol')
  await selectEnrollEmployee(enrolmentId(catalogue!, worker.code), worker.name, worker.code, unit, known)
}

// ---- the screen

const states: Record<RosterState, [look: string, text: string]> = {
  yes: ['k-st ok', 'Đã đăng ký'],
  part: ['k-st warn', 'Cần chụp lại'],
  no: ['k-st', 'Chưa đăng ký'],
}
const pointName = (id: string) => catalogue?.points.find((point) => point.id === id)?.name ?? ''

/**
 * The avatar shows the first letter of the last word of the name, where the given name stands in
 * Vietnamese: 'Lê An' gives A. An empty name gives '?', and the code takes its place in the bold
 * line.
 */
const rowView = (row: Row) => {
  const { name, code, point } = row.worker
  const [look, text] = states[row.state]
  return html`<button
    type="button"
    class="d-flex gap-2 p-2 text-start bg-white border rounded"
    @click=${() => pick(row)}
  >
    <span class="k-avatar" aria-hidden="true">${name.trim().split(/\s+/).at(-1)?.[0] ?? '?'}</span>
    <span class="flex-fill" style="min-width:0">
      <b>${name || code}</b><br />
      <small class="text-secondary">${code}${point ? ` · ${pointName(point)}` : ''}</small><br />
      <span class=${look}>${text}</span>
    </span>
  </button>`
}

const chips: [Filter, string][] = [
  ['all', 'Tất cả'],
  ['no', 'Chưa'],
  ['yes', 'Đã'],
]

/**
 * The order of the checks matters: `rows` is also undefined after a failure, so the problem has to
 * be looked at before the loading text.
 */
function rowsView() {
  if (!list.unit) return html`<p>Chọn đơn vị để xem danh sách cán bộ, công nhân.</p>`
  if (list.problem) return failure(list.problem, '', () => void loadRows())
  if (!list.rows) return html`<p>Đang tải danh sách…</p>`
  const base = list.rows.filter(({ worker }) => !list.point || worker.point === list.point)
  // 'part' counts as not enrolled. With 8 people, 3 'yes', 1 'part' and 4 'no', the chips say 8, 5
  // and 3, and the share is 37.5, rounded to 38. The counts follow the chosen point but neither
  // the chip nor the search.
  const enrolled = base.filter(({ state }) => state === 'yes').length
  const counts = { all: base.length, no: base.length - enrolled, yes: enrolled }
  const share = base.length ? Math.round((100 * enrolled) / base.length) : 0
  const text = unaccented(typed('rosterSearch').trim())
  // Comparing the two conditions with each other lets the filter 'no' take 'part' as well, in step
  // with the number on its chip. The text may stand anywhere in the name or the code.
  const found = base.filter(
    ({ worker: { name, code }, state }) =>
      (list.filter === 'all' || (state === 'yes') === (list.filter === 'yes')) &&
      (!text || unaccented(name).includes(text) || code.toLowerCase().includes(text)),
  )
  const none = base.length
    ? 'Không có ai khớp bộ lọc.'
    : 'Đơn vị này chưa có ai trong danh sách CB-CNV (app Sản lượng).'
  return html`<p class="mb-1"><b>${enrolled}</b>/${base.length} đã đăng ký</p>
    <div class="progress mb-2" role="meter" aria-label="Đã đăng ký" aria-valuenow=${share}>
      <div class="progress-bar" style="width:${share}%"></div>
    </div>
    <div class="d-flex gap-2 mb-2">
      ${chips.map(
        ([key, label]) =>
          html`<button
            type="button"
            class=${list.filter === key ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
            aria-pressed=${list.filter === key}
            @click=${() => {
              list.filter = key
              redraw()
            }}
          >
            ${label} ${counts[key]}
          </button>`,
      )}
    </div>
    ${
      found.length
        ? html`<div class="k-roster">
            ${inParts(found.slice(0, ROSTER_ROWS), (some) => repeat(some, ({ worker }) => worker.code, rowView), 8)}
          </div>`
        : html`<p>${none}</p>`
    }
    ${
      found.length > ROSTER_ROWS
        ? html`<p class="mt-2 mb-0">
            Đang hiện ${ROSTER_ROWS}/${found.length} người — chọn điểm tiếp nhận hoặc gõ tên để thu hẹp.
          </p>`
        : nothing
    }`
}

/** The first step of an enrolment. */
export function rosterView() {
  if (lost) return failure('Không tải được danh sách CB-CNV. Kiểm tra mạng rồi mở lại app.', '', () => void openList())
  if (!catalogue) return html`<p>Đang tải danh sách…</p>`
  const units = allowedUnits()
  const points = catalogue.points.filter(({ unit }) => unit === list.unit)
  // The rows hold the whole unit, so another point needs no reading, just a redraw. Another unit
  // clears the point, which belonged to the old unit and would filter out everybody of the new
  // one.
  const choose = (part: 'unit' | 'point') => (event: Event) => {
    list[part] = (event.target as HTMLSelectElement).value
    if (part === 'point') return redraw()
    list.point = ''
    return loadRows()
  }
  return html`<div class="row g-2 mb-2">
      <div class="col-md-4">
        <select
          class="form-select"
          id="rosterUnit"
          aria-label="Đơn vị"
          ?disabled=${units.length < 2}
          @change=${choose('unit')}
        >
          ${unitOptions(units, list.unit, list.unit ? undefined : '— Chọn đơn vị —')}
        </select>
      </div>
      <div class="col-md-4">
        <select
          class="form-select"
          id="rosterPoint"
          aria-label="Điểm tiếp nhận"
          ?disabled=${!points.length}
          @change=${choose('point')}
        >
          ${choices(
            points.map(({ id: value, name }) => ({ value, label: name })),
            list.point,
            'Tất cả điểm tiếp nhận',
          )}
        </select>
      </div>
      <div class="col-md-4">
        <input
          class="form-control"
          id="rosterSearch"
          type="search"
          autocomplete="off"
          aria-label="Tìm tên hoặc mã NV"
          placeholder="Tìm tên hoặc mã NV…"
          @input=${redraw}
        />
      </div>
    </div>
    ${rowsView()}`
}

/** At the start the device fetches its faces; the list waits until somebody opens it. */
export async function initFaceRoster() {
  // Registered before the waiting below, so that it does not depend on the catalogue being read.
  whenStored(watchTakenBack)
  await whenIdle(10_000)
  await untilRead('face-roster', loadCat)
  redraw()
  // A failure here is logged and goes no further; otherwise the faces would not be fetched in the
  // next step.
  await fixLegacy().catch((error) => console.warn('[face-roster]', error))
  await untilRead('face-roster', () => syncFaces())
}
whenOpened(['enrollment'], openList)
// Deleting a face in device-list.ts announces this news, and the list then shows the person's new
// state.
onChanged('faceEnrolments', refreshRoster)

export const faceRoster = {
  init: initFaceRoster,
  refresh: refreshRoster,
  sync: syncFaces,
  lookup: unitOfWorker,
  renderDevice: redraw,
}
// loadRegisteredEmployees is a second name for refreshRoster, so a change to that function reaches
// callers of both.
publish({ faceRoster, initFaceRoster, loadRegisteredEmployees: refreshRoster })
