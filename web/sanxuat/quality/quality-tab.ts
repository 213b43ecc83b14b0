// The factory's own quality tests, batch by batch.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { failure, redraw, skeleton, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { tiles } from '#components/tables/tiles'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import { sampleTypes } from '#records/quality-tests'
import { latexList, shownReadings } from '#sanxuat/quality/core/quality-readings'
import { SxPerm } from '#sanxuat/perm'
import { closeTestModal, openTestModal, saveOpenTest } from './quality-form'
import { deleteTest, exportTests, testsReading, loadTests, type StoredTest, tests } from './quality-tests'
import { dayOf, showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { columnFormat, showNumber } from '#utils/numbers'

/**
 * Null while the element is not on the page, so callers check before they use it.
 */
const field = (id: string) => document.getElementById(id) as HTMLInputElement | null

/** The search looks through all tests, and so do the filters: whichever was used last counts, the other is emptied. */
function searchTests() {
  // Filters that are missing or already empty are skipped, so the event goes out only where a
  // value was really taken away.
  for (const id of ['testResultFilter', 'testDateFilter']) {
    const other = field(id)
    if (!other?.value) continue
    other.value = ''
    // Setting a value from a script fires no event by itself, so whatever listens to the field has
    // to be told.
    other.dispatchEvent(new Event('input'))
  }
  redraw()
}
/**
 * The counterpart of searchTests: it empties the search but leaves the other filter alone, so
 * result and day can narrow the list together.
 */
function filterTests() {
  const search = field('testSearch')
  if (search) search.value = ''
  redraw()
}

/**
 * A test must meet each condition that is filled in; an empty one lets everything through. The
 * line break between number and batch keeps a match from running across both: '1h' does not find
 * test K1 of batch H01. A test without a verdict counts as failed, as it does in the figures and
 * the table.
 */
function shown(): StoredTest[] {
  const search = typed('testSearch').toLowerCase()
  const [result, day] = [typed('testResultFilter'), typed('testDateFilter')]
  return tests.filter(
    ({ testNo, batchNo, passed, date }) =>
      (!search || `${testNo}\n${batchNo}`.toLowerCase().includes(search)) &&
      (!result || (passed === true) === (result === 'passed')) &&
      (!day || dayOf(date) === day),
  )
}

/**
 * The order matters: columnsOf pairs each label by position with the values of shownReadings, so a
 * heading that is moved here needs the same move there.
 */
const headings = {
  svr: ['DRC (%)', 'Tro (%)', 'Tạp Chất (%)', 'Độ Dẻo (PRI)'],
  latex: ['TSC', 'DRC', 'NH₃', 'VFA'],
}

/**
 * One set of readings is chosen for the whole table from the rows that are shown, so changing a
 * filter can change the headings.
 */
function columnsOf(found: readonly StoredTest[]): PlainColumn<StoredTest>[] {
  const latex = latexList(found)
  const readings = headings[latex ? 'latex' : 'svr'].map((label, at): PlainColumn<StoredTest> => {
    // The format is made once from the whole column, not from each cell by itself.
    const look = columnFormat(found.map((test) => shownReadings(test, latex)[at]))
    return {
      label,
      number: true,
      show(test) {
        const value = shownReadings(test, latex)[at]
        // Only null becomes a dash; a reading of 0 is shown as a number.
        return value === null ? '-' : look(value)
      },
    }
  })
  // The label read aloud carries the test's number, since the icons are the same in every row.
  // `run` receives the id alone, so openTestModal and deleteTest look the test up again when
  // clicked.
  const button = (
    icon: string,
    title: string,
    look: string,
    { id, testNo }: StoredTest,
    run: (id: string) => unknown,
  ) =>
    html`<button
      type="button"
      class="btn btn-link action-btn ${look}"
      title=${title}
      aria-label="${title} ${testNo}"
      data-write
      @click=${() => run(id)}
    >
      ${icon}
    </button>`
  return [
    { label: 'Số Phiếu', show: ({ testNo }) => html`<strong>${testNo}</strong>` },
    { label: 'Ngày', phone: 'bare', show: ({ date }) => showDay(date) },
    { label: 'Số Lô', phone: 'bare', show: ({ batchNo }) => batchNo },
    { label: 'Loại Mẫu', phone: 'bare', show: ({ sampleType }) => sampleTypes[sampleType] ?? sampleType },
    ...readings,
    {
      label: 'Kết Quả',
      phone: 'first',
      show: ({ passed }) =>
        html`<span class=${passed === true ? 'k-st ok passed' : 'k-st bad failed'}
          >${passed === true ? 'Đạt' : 'Không đạt'}</span
        >`,
    },
    {
      label: 'Thao Tác',
      end: true,
      // The permissions decide here only what is offered; openTestModal and deleteTest each ask
      // SxPerm.guard again before they act.
      show: (test) => [
        SxPerm.can('kcs', 'edit') ? button('✏️', 'Sửa', 'edit', test, openTestModal) : nothing,
        SxPerm.offersDeletion('kcs') ? button('🗑️', 'Xóa', 'delete', test, deleteTest) : nothing,
      ],
    },
  ]
}
/**
 * Made once for the module, not in list(), so it is the same object at every drawing.
 */
const more = unroll()

function list() {
  // Where the first reading failed, view() already shows the failure, and a skeleton would promise
  // rows that are not coming. After one good reading the table stays, even when a later one fails.
  if (testsReading.failed && !testsReading.done) return nothing
  if (!testsReading.done) return skeleton()
  const rows = shown()
  return table({
    columns: columnsOf(rows),
    rows,
    more,
    rest: 'phiếu',
    none: 'Chưa có kết quả kiểm tra nào',
    bodyId: 'testsTableBody',
  })
}

export function view() {
  // The figures count every loaded test, whatever the search and filters hide.
  const passed = tests.filter((test) => test.passed === true).length
  // Without tests the division would be 0 / 0, hence the fixed '0%'.
  const rate = tests.length ? `${showNumber((passed / tests.length) * 100, 1)}%` : '0%'
  const figures = [
    { label: '🧪 Số phiếu', value: tests.length, id: 'totalTests' },
    { label: '✓ Đạt', value: passed, id: 'passedTests' },
    { label: '✕ Không đạt', value: tests.length - passed, id: 'failedTests' },
    { label: 'Tỷ lệ đạt', value: rate, id: 'passRate' },
  ]
  return html`${tiles(figures, undefined, { read: testsReading.done })}
    <div class="k-bar">
      ${filterSearch('testSearch', 'Tìm số phiếu, số lô', 'Tìm số phiếu, số lô…', undefined, searchTests)}
      ${filterSelect(
        'testResultFilter',
        'Kết quả',
        choices([
          { value: '', label: 'Mọi kết quả' },
          { value: 'passed', label: 'Đạt' },
          { value: 'failed', label: 'Không đạt' },
        ]),
        filterTests,
      )}
      ${dateField({ id: 'testDateFilter', label: 'Ngày kiểm tra', change: filterTests })}
      <span class="k-push d-flex flex-wrap gap-2">
        ${busyButton('📥 Xuất Excel', exportTests, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}
        ${
          SxPerm.can('kcs', 'create')
            ? html`<button type="button" class="btn btn-primary" data-write @click=${() => openTestModal()}>
                + Nhập kết quả
              </button>`
            : nothing
        }
      </span>
    </div>
    ${testsReading.failed ? failure('Không tải được kết quả kiểm tra.', 'Kiểm tra mạng rồi thử lại.', loadTests) : nothing}
    <div class="card">${list()}</div>`
}

export const open = loadTests

export const TabQuality = {
  init: loadTests,
  loadTests,
  searchTests,
  filterTests,
  openTestModal,
  editTest: openTestModal,
  closeTestModal,
  /** The form follows the chosen batch at every drawing. */
  toggleTestFieldsByBatch: redraw,
  saveTest: saveOpenTest,
  deleteTest,
  exportTests,
  // Hands out the live array, which loadTests refills in place: a caller that needs a fixed state
  // has to copy it.
  getTests: () => tests,
}

publish({ TabQuality })
