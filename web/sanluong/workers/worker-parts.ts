// What the tabs of expected and returned dry rubber share: names, panels, the columns of a worker and of the kilograms.
import { html } from 'lit-html'
import type { Column, Table } from '#components/tables/data-table'
import { uprightScreen } from '#components/page/narrow'
import { choices } from '#components/choices'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { lotOfPanel } from '#sanluong/panels/core/panel-lot'
import { workerName, teamName, pointName } from '#sanluong/core/names'
import { catalogVersion, PCS, ENDED_PANELS, PHIEN_SET } from '#sanluong/page'
import { teamsInScope, pointsInScope } from '#sanluong/rights'
import { round, showNumber } from '#utils/numbers'

export const NO_SCOPE_TEXT = '🔒 Bạn chưa được phân đội/điểm tiếp nhận. Liên hệ admin.'

const places = new Map<string, { lo: string; phien: string }>()
let state = -1

/** Of several periods of a panel the live one holds. */
export function panelPlace(code: string) {
  if (state !== catalogVersion) {
    state = catalogVersion
    places.clear()
    for (const { idvc_phancao, idvc_danhmuc_lo: lo = '', idphiencao: phien = '' } of [...ENDED_PANELS, ...PCS])
      places.set(idvc_phancao, { lo: lo || lotOfPanel(idvc_phancao), phien })
  }
  return places.get(code) ?? { lo: lotOfPanel(code), phien: '' }
}

export const unitLine = (team: string, point: string) =>
  [teamName(team).replace(/^Đội sản xuất /, ''), pointName(point)].filter(Boolean).join(' · ')

/** Name over code. */
export const nameAndCode = (id: string, name: string) =>
  html`<strong>${name || workerName(id) || id}</strong> <small class="text-secondary">${id}</small>`

/** Kilograms with one decimal; nothing for none. */
export const showKilos = (value: number) => showNumber(value ? round(value, 1) : null, 1)

export const kiloColumn = <Row>(key: string, header: string, bold = false): Column<Row> => ({
  key,
  header,
  type: 'number',
  sortable: true,
  format: (value: number) => (bold ? html`<strong>${showNumber(value, 1)}</strong>` : showKilos(value)),
})

/** Hands a table its rows when what they depend on has changed, and its columns when the phone is turned. */
export function tableRefresher<Row>(table: Table<Row>, columns: { wide: Column<Row>[]; phone: Column<Row>[] }) {
  let last: unknown[] = []
  let phone: boolean | undefined
  return (rows: () => Row[], ...state: unknown[]) => {
    if (phone !== uprightScreen.matches) {
      phone = uprightScreen.matches
      table.updateColumns(phone ? columns.phone : columns.wide)
    }
    state.push(catalogVersion, String(teamsInScope()), String(pointsInScope()))
    if (state.length === last.length && state.every((one, at) => one === last[at])) return
    last = state
    table.setData(rows())
  }
}

export const sessionSelect = (id: string, tab: { session: string }) =>
  selectField(id, 'Phiên', choices(PHIEN_SET, tab.session, 'Mọi phiên'), (value) => (tab.session = value))

export const searchField = (id: string, placeholder: string) =>
  html`<div>
    <label class="form-label" for=${id}>Tìm</label>
    <input class="form-control" type="search" id=${id} placeholder=${placeholder} @input=${redraw} />
  </div>`
