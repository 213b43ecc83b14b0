// What the sheets of months and years have in common: filters, order, how many rows are drawn.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { redraw } from '#components/screens'
import { toName } from '#sanluong/core/names'
import { unitFilters } from '#sanluong/unit-filters'
import { byText, compareText, fold } from '#utils/text'

export const MAX_ROWS = 300
export const moreRows = (rest: number) => `… và ${rest} CN nữa — lọc đội/điểm tiếp nhận để xem.`

export const pointName = (code: string) => toName(code) || code
interface Listed {
  id: string
  ten: string
  doi: string
  to: string
}

/** A search that stays while another view is shown. */
export const searchField = (id: string, hint: string, wanted: string, change: (text: string) => void) =>
  html`<div>
    <label class="form-label" for=${id}>Tìm kiếm</label>
    <input
      class="form-control"
      type="search"
      id=${id}
      placeholder="🔍 ${hint}"
      .value=${live(wanted)}
      @input=${({ target }: Event) => {
        change((target as HTMLInputElement).value)
        redraw()
      }}
    />
  </div>`

/** The filters of a sheet; `id` begins the ids of their fields. */
export function sheetFilters(id: 'ccMonth' | 'ccYear') {
  const units = unitFilters()
  let wanted = ''
  return {
    view: () =>
      html`${units.select('team', { id: `${id}Doi` })} ${units.select('point', { id: `${id}To` })}
      ${searchField(`${id}Search`, 'Tên, mã NV…', wanted, (text) => (wanted = text))}`,
    /** By reception point and name. */
    chosen<Row extends Listed>(rows: readonly Row[]): Row[] {
      const { team, point } = units
      const search = fold(wanted)
      return rows
        .filter(
          (row) =>
            (!team || row.doi === team) &&
            (!point || row.to === point) &&
            (fold(row.ten).includes(search) || row.id.toLowerCase().includes(search)),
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
