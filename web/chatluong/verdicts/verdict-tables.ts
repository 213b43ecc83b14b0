// The screen of a standard: what is in force, and the grade tables that administrators edit.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { askOnce, showConfirm } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { bounds } from '#components/forms/stands'
import { GRADE_FIELDS, type GradeSpec, type GradeTable, type Standard } from '#records/laboratory-standards'
import { SAMPLE_GRADE_OPTIONS } from '#chatluong/terms/core/constants'
import { mooneyBand, standardLabels } from '#chatluong/verdicts/core/standards-rules'
import { me } from '#utils/me'
import { activeStandard, defaultTable, gradeTable, saveActiveStandard, saveStandardTable } from './standards'
import { mayBeJudgedAnew } from './judged-anew'
import { askBeforeLeaving } from '#utils/page/leaving'
import { showNumber } from '#utils/numbers'

/**
 * Follows the keys of standardLabels, so a standard added there also appears in the select and in
 * the check before leaving.
 */
export const standards = Object.keys(standardLabels) as Standard[]
/**
 * Only null and undefined become a dash; a limit of 0 is printed as a number. For example, 30 with
 * the sign '≥' gives '≥30'.
 */
const shown = (value: number | null | undefined, sign = '') =>
  value === null || value === undefined ? '-' : `${sign}${showNumber(value)}`

/**
 * Equal sides are written once: target 60 with 5 up and 5 down gives '60±5', while 7 up and 5 down
 * gives '60+7/-5'. Without a band there is a dash.
 */
function mooneyText(spec: GradeSpec) {
  const band = mooneyBand(spec)
  if (!band) return '-'
  const { target, up, down } = band
  return up === down ? `${target}±${up}` : `${target}+${up}/-${down}`
}

/**
 * When the change is declined, the select already shows the new choice; the redraw puts it back to
 * the standard in force. The change handler does the same when saving fails.
 */
async function chooseStandard(standard: Standard) {
  if (await mayBeJudgedAnew(standard)) await saveActiveStandard(standard)
  else redraw()
}

/** By which standard lots are judged, for everybody: administrators decide it. */
export const standardSelect = (id: string) =>
  html`<select
    class="form-select w-auto d-inline-block ms-2"
    id=${id}
    aria-label="Tiêu chuẩn đánh giá"
    @change=${(event: Event) =>
      chooseStandard((event.target as HTMLSelectElement).value as Standard).catch((error: Error) => {
        showToast(`Chưa lưu được: ${error.message}`, 'error')
        redraw()
      })}
  >
    ${choices(
      standards.map((value) => ({ value, label: standardLabels[value] })),
      activeStandard(),
    )}
  </select>`

/**
 * The header and the cells of standardInfo are both built from this list, so a column added here
 * appears in both.
 */
const limits: readonly (readonly [label: string, show: (spec: GradeSpec) => string])[] = [
  ['CB', ({ dirtMax }) => shown(dirtMax)],
  ['Tro', ({ ashMax }) => shown(ashMax)],
  ['Nitơ', ({ nitrogenMax }) => shown(nitrogenMax)],
  ['BH', ({ volatileMax }) => shown(volatileMax)],
  ['P₀', ({ poMin }) => shown(poMin, '≥')],
  ['PRI', ({ priMin }) => shown(priMin, '≥')],
  ['Màu', ({ lovibondMax }) => shown(lovibondMax, '≤')],
  ['Mooney', mooneyText],
]

/**
 * Shows the stored table of the active standard, not what is being typed in the editable tables.
 */
export function standardInfo() {
  const table = Object.entries(gradeTable())
  return html`<p id="standardInfoHead">
      <b>Đang áp dụng: ${standardLabels[activeStandard()]}</b> (${table.length} hạng)
      ${me.isAdmin ? standardSelect('activeStandardSelect') : nothing}
    </p>
    <div class="k-scroll">
      <table class="table k-table k-stack" id="standardInfo">
        <thead>
          <tr>
            <th>Hạng</th>
            ${limits.map(([label]) => html`<th>${label}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${table.map(
            ([grade, spec]) =>
              html`<tr>
                <td><b>${grade}</b></td>
                ${limits.map(([label, show]) => html`<td data-label=${label}>${show(spec)}</td>`)}
              </tr>`,
          )}
        </tbody>
      </table>
    </div>`
}

// ---- editing

const columns = [
  ['dirtMax', 'Tạp chất', 3],
  ['ashMax', 'Tro', 3],
  ['nitrogenMax', 'Nitơ', 2],
  ['volatileMax', 'Bay hơi', 2],
  ['poMin', 'P₀ min', 0],
  ['priMin', 'PRI min', 0],
  ['lovibondMax', 'Màu', 1],
  ['mooneyTarget', 'Mooney', 0],
  ['up', 'Mooney +', 0],
  ['down', 'Mooney −', 0],
] as const
/**
 * Derived from columns, so a column added there is also accepted as a key in the values of a Row.
 */
type Column = (typeof columns)[number][0]
/** Every grade has these: without one, whatever is measured passes. */
const always = columns.slice(0, 4) as readonly (readonly [
  'dirtMax' | 'ashMax' | 'nitrogenMax' | 'volatileMax',
  string,
  number,
])[]

/**
 * One line of an editable table. Its inputs write straight into this object, so it holds what was
 * typed, not yet checked or saved.
 */
interface Row {
  /**
   * Identifies the line for repeat. The grade could not: it changes while being typed, is empty in
   * a new line and may occur twice.
   */
  key: number
  grade: string
  values: Partial<Record<Column, number | null>>
}
/**
 * Shared by the tables of all standards and never reset, so rows built anew get keys not used
 * before.
 */
let keys = 0

/**
 * Splits the Mooney tolerance over two columns: a mooneyTolerance of 5 fills both with 5, while
 * mooneyTolUp 7 and mooneyTolDown 5 stay apart. A tolerance of 0 shows as an empty field.
 * collectStandardSpecs puts the two together again.
 */
const rowOf = (grade: string, spec: GradeSpec): Row => ({
  key: ++keys,
  grade,
  values: {
    ...spec,
    up: spec.mooneyTolUp || spec.mooneyTolerance || null,
    down: spec.mooneyTolDown || spec.mooneyTolerance || null,
  },
})
const rowsOf = (table: GradeTable) => Object.entries(table).map(([grade, spec]) => rowOf(grade, spec))

/**
 * The rows being edited, by standard. Without an entry the next drawing starts from the stored
 * table.
 */
const edited: Partial<Record<Standard, Row[]>> = {}
/**
 * Builds the rows at the first call and returns the same array afterwards, so typed values survive
 * a redraw. Merely drawing a table therefore creates an entry, and an entry alone does not mean
 * that something was changed.
 */
const rows = (standard: Standard) => (edited[standard] ??= rowsOf(gradeTable(standard)))

/**
 * Compares what would be saved rather than the rows themselves: their keys, lines without a name
 * and spaces around a name make no difference.
 */
const specsIn = (list: readonly Row[]) => JSON.stringify(collectStandardSpecs(list))
askBeforeLeaving(() =>
  standards.some((standard) => {
    const now = edited[standard]
    // The stored table takes the same way through rowsOf and collectStandardSpecs, so a field it
    // lacks is null on both sides and does not look like a change.
    return !!now && specsIn(now) !== specsIn(rowsOf(gradeTable(standard)))
  }),
)

/** Both tables show what is stored, but for what somebody is typing. */
export const openTables = () => standards.forEach((standard) => delete edited[standard])

/**
 * Turns rows into the form that is stored. Names are trimmed, lines without one are dropped, and
 * of two lines with the same name the later one counts.
 */
export function collectStandardSpecs(list: readonly Row[]): GradeTable {
  const table: GradeTable = {}
  for (const { grade, values } of list) {
    const name = grade.trim()
    if (!name) continue
    const { up, down, ...limits } = values
    // Reads only the keys in columns, so the old tolerance fields that rowOf copied along are left
    // out. Every limit gets a key, null where the field is empty.
    const spec: GradeSpec = Object.fromEntries(
      columns.flatMap(([key]) => (key === 'up' || key === 'down' ? [] : [[key, limits[key] ?? null]])),
    )
    // Two different sides are stored separately, as 7 and 5; equal sides, as 5 and 5, become a
    // single mooneyTolerance of 5.
    if (up && down && up !== down) Object.assign(spec, { mooneyTolUp: up, mooneyTolDown: down })
    else spec.mooneyTolerance = up || null
    table[name] = spec
  }
  return table
}

/**
 * Asks first and writes last. Each refusal returns before anything is stored and leaves the typed
 * rows as they are.
 */
async function save(standard: Standard) {
  // Collected once, so the table the questions are about is the same one that is stored.
  const table = collectStandardSpecs(rows(standard))
  if (!Object.keys(table).length) return showToast('Không có dữ liệu để lưu!', 'error')
  // Only null counts as a missing limit; a limit of 0 brings no warning.
  const without = Object.entries(table).flatMap(([grade, spec]) =>
    always.flatMap(([key, label]) => (spec[key] === null ? `${grade}: không có giới hạn ${label.toLowerCase()}` : [])),
  )
  // Renamed or taken out, it leaves the lots that have it without limits: they would all pass.
  const gone = Object.keys(gradeTable(standard)).filter(
    (grade) => SAMPLE_GRADE_OPTIONS.includes(grade) && !table[grade],
  )
  const lost = gone.map((grade) => `${grade}: không còn trong tiêu chuẩn, lô của hạng này sẽ không có giới hạn nào`)
  if (!(await askOnce([...lost, ...without], table))) return
  // Lots are judged by the active standard, so only a change to that one needs the second
  // question; it is put with the new table, not the stored one.
  if (standard === activeStandard() && !(await mayBeJudgedAnew(standard, { specs: table }))) return
  await withProgress('Đang lưu…', () => saveStandardTable(standard, table)) // then the fields are filled anew
  // Comes after the write has succeeded: if saving throws, the typed rows are still there. The
  // redraw then builds them from the stored table.
  delete edited[standard]
  redraw()
}

/**
 * Replaces only the rows on the screen. The stored table stays in force until save runs, and until
 * then leaving counts the difference as unsaved.
 */
async function reset(standard: Standard) {
  if (!(await showConfirm(`Khôi phục về giá trị mặc định của ${standardLabels[standard]}?`))) return
  edited[standard] = rowsOf(defaultTable(standard))
  showToast('Đã khôi phục mặc định! Bấm Lưu để áp dụng.', 'success')
  redraw()
}

/**
 * Takes the row out of the edited rows only; the stored table changes with the next save. The row
 * is found as an object, so another line with the same or an empty name stays.
 */
async function removeStandardGrade(standard: Standard, row: Row) {
  if (!(await showConfirm('Xóa hạng này khỏi tiêu chuẩn?'))) return
  edited[standard] = rows(standard).filter((one) => one !== row)
  redraw()
}

/**
 * Typing changes the Row objects in place; adding, removing, resetting and saving redraw. The
 * columns up and down take their bounds from mooneyTolerance. The placeholder follows the
 * decimals: 3 gives '0,000', and 0 gives none.
 */
export const editableTable = (standard: Standard) =>
  html`<details class="card card-body mb-2">
    <summary><b>Bảng 2 — ${standardLabels[standard]}</b></summary>
    <div class="k-scroll mt-2">
      <table class="table k-table k-edit k-stack k-fields">
        <thead>
          <tr>
            <th>Hạng</th>
            ${columns.map(([, label]) => html`<th>${label}</th>`)}
            <th></th>
          </tr>
        </thead>
        <tbody>
          ${repeat(
            rows(standard),
            ({ key }) => key,
            (row) =>
              html`<tr>
                <td>
                  <input
                    class="form-control form-control-sm"
                    style="width:8rem"
                    aria-label="Tên hạng"
                    .value=${row.grade}
                    @input=${(event: Event) => (row.grade = (event.target as HTMLInputElement).value)}
                  />
                </td>
                ${columns.map(
                  ([key, label, decimals]) =>
                    html`<td data-label=${label}>
                      <div style="width:5.5rem">
                        ${numberField({
                          label: `${label} ${row.grade}`,
                          value: row.values[key] ?? '',
                          change: (value) => (row.values[key] = value),
                          ...bounds(GRADE_FIELDS, key === 'up' || key === 'down' ? 'mooneyTolerance' : key),
                          placeholder: decimals ? `0,${'0'.repeat(decimals)}` : '',
                        })}
                      </div>
                    </td>`,
                )}
                <td class="text-end">
                  <button
                    type="button"
                    class="btn btn-link"
                    title="Xóa"
                    aria-label="Xóa ${row.grade}"
                    @click=${() => removeStandardGrade(standard, row)}
                  >
                    🗑
                  </button>
                </td>
              </tr>`,
          )}
        </tbody>
      </table>
    </div>
    <div class="k-bar mt-2">
      ${button('+ Thêm hạng', () => {
        rows(standard).push({ key: ++keys, grade: '', values: {} })
        redraw()
      })}
      ${button('Khôi phục mặc định', () => reset(standard))}
      <span class="k-push">${busyButton('💾 Lưu tiêu chuẩn', () => save(standard))}</span>
    </div>
  </details>`
