// What the sheets of months and years have in common: the bar above, filters, order, the table of people.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { empty, failure, skeleton } from '#components/screens'
import { fromDeviceNote } from '#components/page/offline-bar'
import { searchField } from '#components/fields/search-field'
import { capped } from '#components/tables/unroll'
import { onPaper } from '#components/print/paper'
import { pointName } from '#sanluong/core/names'
import { pastUnitFilters } from '#sanluong/unit-filters'
import { byText, compareText, unaccented } from '#utils/text'
import { NEWER_WHEN_ONLINE } from './attendance'

const MAX_ROWS = 300
const moreRows = (rest: number) => `… và ${rest} CN nữa — lọc đội/điểm tiếp nhận để xem.`

interface Listed {
  id: string
  ten: string
  doi: string
  to: string
}

/** The filters of a sheet; `id` begins the ids of their fields. */
export function sheetFilters(id: 'ccMonth' | 'ccYear') {
  const units = pastUnitFilters()
  let wanted = ''
  return {
    view: () =>
      html`${units.select('team', { id: `${id}Doi` })} ${units.select('point', { id: `${id}To` })}
      ${searchField(`${id}Search`, '🔍 Tên, mã NV…', wanted, (text) => (wanted = text), 'Tìm kiếm')}`,
    /** By reception point and name. */
    chosen<Row extends Listed>(rows: readonly Row[]): Row[] {
      const { team, point } = units
      const search = unaccented(wanted)
      return rows
        .filter(
          (row) =>
            (!team || row.doi === team) &&
            (!point || row.to === point) &&
            (unaccented(row.ten).includes(search) || row.id.toLowerCase().includes(search)),
        )
        .sort((one, other) => compareText(pointName(one.to), pointName(other.to)) || compareText(one.ten, other.ten))
    },
  }
}

/** On paper people are looked up by their code. */
export const inPaperOrder = <Row extends Listed>(rows: readonly Row[]) =>
  [...rows].sort(
    (one, other) => compareText(pointName(one.to), pointName(other.to)) || byText(({ id }: Row) => id)(one, other),
  )

interface SheetPage<Sheet> {
  /** The field that chooses the month or year. */
  period: unknown
  filters: ReturnType<typeof sheetFilters>
  found: { data: Sheet | undefined; loading: boolean; problem: string; asOf?: number }
  load: () => unknown
  save: () => Promise<unknown>
  sheet: (found: Sheet) => unknown
  /** What to do first. */
  hint: string
}

export const sheetPage = <Sheet>({ period, filters, found, load, save, sheet, hint }: SheetPage<Sheet>) => {
  const { data, loading, problem, asOf } = found
  return html`<div class="k-bar align-items-end" role="search">
      ${period}
      <button type="button" class="btn btn-primary" @click=${load}>🔄 Tải</button>
      ${filters.view()} ${busyButton('📥 Xuất Excel', save, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}
    </div>
    ${problem ? failure(problem, '', () => void load()) : nothing} ${fromDeviceNote(asOf, NEWER_WHEN_ONLINE)}
    ${
      loading
        ? html`<section class="card">${skeleton()}</section>`
        : data
          ? sheet(data)
          : problem
            ? nothing
            : html`<section class="card">${empty(hint, nothing, '📅')}</section>`
    }`
}

/** `heads` and `line` give what comes after code, name and point: so many cells as `columns` says. */
export const peopleTable = <Row extends Listed>(
  rows: readonly Row[],
  columns: number,
  heads: unknown,
  line: (row: Row) => unknown,
  look = '',
) =>
  html`<div class="k-scroll" style="max-height:75vh">
    <table class="table k-table k-stack k-led k-named ${look}">
      <thead>
        <tr>
          <th>Mã NV</th>
          <th class="k-name">Họ tên</th>
          <th>Điểm tiếp nhận</th>
          ${heads}
        </tr>
      </thead>
      <tbody>
        ${capped(rows, onPaper.matches ? Infinity : MAX_ROWS, columns + 3, line, moreRows)}
      </tbody>
    </table>
  </div>`
