// Panels that nobody taps: the main ones among them need somebody at once.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { openDialog, showAlert } from '#components/dialog'
import { table } from '#components/tables/plain-table'
import { redraw } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { toName, teamName } from '#sanluong/core/names'
import {
  panelKindOf,
  currentPeriods,
  isVacant,
  panelKindNames,
  sessionOf,
  type PanelKind,
} from '#sanluong/panels/core/panel-code'
import { PCS, unreadCatalogs } from '#sanluong/page'
import { showDay } from '#utils/dates'
import { saveSheet } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { byText, compareText } from '#utils/text'

/** The current period of each panel code. */
export const currentPanels = () => [...currentPeriods(PCS).values()]

/**
 * Flattens each vacant panel of the current periods into one row that the summary, the table and
 * the Excel export all read. Missing lot and team ids become '', which the team filter relies on.
 * A panel without `freedAt` counts as vacant from the start of its period. Order goes by the names
 * shown, team first, then reception point, then panel code, not by ids.
 */
const vacantPanels = () =>
  currentPanels()
    .filter(isVacant)
    .map((panel) => ({
      id: panel.id,
      ma: panel.idvc_phancao,
      lo: panel.idvc_danhmuc_lo ?? '',
      doiId: panel.idphongban ?? '',
      doi: teamName(panel.idphongban),
      to: toName(panel.idbophan),
      phien: sessionOf(panel),
      loai: panelKindOf(panel),
      tu: showDay(panel.freedAt || panel.ngay_hieuluc),
    }))
    .sort(
      (one, other) => compareText(one.doi, other.doi) || compareText(one.to, other.to) || compareText(one.ma, other.ma),
    )
export type VacantPanel = ReturnType<typeof vacantPanels>[number]

const MAX_SHOWN = 800
/**
 * `all` is a snapshot taken when the dialog opens; the filters never shorten it, so the totals and
 * the export keep covering every vacant panel. An empty `team` means no team filter.
 */
const state = { all: [] as VacantPanel[], team: '', onlyMain: false }

export function openTrongList() {
  // An empty `PCS` alone may simply mean there are no panels. Only together with an unread catalog
  // is it a failed load, and without this stop the dialog would report in green that every panel
  // has somebody.
  if (!PCS.length && unreadCatalogs.has('phancao'))
    return showAlert('Chưa tải được danh mục phần cạo. Kiểm tra mạng rồi thử lại.')
  // Changes the shared object in place, and clears the filters left from the last opening.
  Object.assign(state, { all: vacantPanels(), team: '', onlyMain: false })
  // The map keeps one entry per team id, however many panels the team has. Panels without a team
  // get no choice of their own, so they show only while no team is chosen.
  const teams = [...new Map(state.all.map(({ doiId, doi }) => [doiId, doi]))]
    .filter(([value]) => value)
    .map(([value, label]) => ({ value, label }))
    .sort(byText(({ label }) => label))
  openDialog({
    id: 'trongOv',
    title: '🪹 Phần cạo chưa có người cạo',
    size: 'xl',
    guard: false,
    body: () =>
      html`${summary()}
        <div class="k-bar align-items-center mb-2">
          ${filterSelect(
            'trongFilterDoi',
            'Đội',
            choices(teams, state.team, 'Mọi đội'),
            (value) => (state.team = value),
          )}
          <label class="form-check m-0">
            <input
              class="form-check-input"
              type="checkbox"
              id="trongOnlyChinh"
              .checked=${state.onlyMain}
              @change=${({ target }: Event) => {
                state.onlyMain = (target as HTMLInputElement).checked
                redraw()
              }}
            />
            <span class="form-check-label">Chỉ phần chính</span>
          </label>
        </div>
        ${rows()}`,
    buttons: () =>
      html`<button type="button" class="btn btn-outline-secondary" @click=${exportTrong}>📥 Excel</button>`,
  })
}

function summary() {
  const count = (kind: PanelKind) => state.all.filter(({ loai }) => loai === kind).length
  const main = count('chinh')
  const unknown = count('')
  // Red depends on main panels alone. With 5 vacant, of which 3 'phu' and 2 of unknown kind, the
  // box is green and names both counts, but the cheering text waits for a total of 0.
  return html`<div class=${main ? 'alert alert-danger' : 'alert alert-success'} id="trongSummary">
    Tổng <b>${showNumber(state.all.length)}</b> phần cạo chưa có người cạo ·
    <b class="text-danger">${showNumber(main)} CHÍNH</b> (vạt cây thiếu người — cần phân gấp) ·
    ${showNumber(count('phu'))}
    phụ${unknown ? ` · ${showNumber(unknown)} chưa rõ` : nothing}${
      state.all.length ? nothing : ' 🎉 Mọi phần cạo đều có người.'
    }
  </div>`
}

function rows() {
  // Both filters must pass. `onlyMain` hides panels of unknown kind as well as the 'phu' ones.
  const shown = state.all.filter(
    ({ doiId, loai }) => (!state.team || doiId === state.team) && (!state.onlyMain || loai === 'chinh'),
  )
  return table({
    columns: [
      { label: 'Mã phần cạo', show: ({ ma }) => html`<b>${ma}</b>` },
      { label: 'Lô', phone: 'none', show: ({ lo }) => lo },
      { label: 'Đội', phone: 'none', show: ({ doi }) => doi },
      { label: 'Điểm tiếp nhận', phone: 'bare', show: ({ to }) => to },
      { label: 'Phiên', phone: 'none', show: ({ phien }) => phien },
      { label: 'Loại', phone: 'first', show: ({ loai }) => panelKindNames[loai] },
      { label: 'Trống từ', show: ({ tu }) => tu },
    ],
    rows: shown,
    key: ({ id }) => id,
    rowClass: ({ loai }) => (loai === 'chinh' ? 'table-danger' : ''),
    none: '🎉 Không có phần cạo nào trống khớp lọc.',
    most: MAX_SHOWN,
    rest: (rest) => `… và ${showNumber(rest)} dòng nữa — bấm Excel để xem hết.`,
    bodyId: 'trongRows',
  })
}

/**
 * Works from the whole snapshot, regardless of the filters and of `MAX_SHOWN`. Before
 * `openTrongList` has filled it, the list is empty and only the alert appears.
 */
function exportTrong() {
  if (!state.all.length) return showAlert('Không có phần cạo trống.')
  const sheet = state.all.map((panel) => ({
    'Mã phần cạo': panel.ma,
    Lô: panel.lo,
    Đội: panel.doi,
    'Điểm tiếp nhận': panel.to,
    Phiên: panel.phien,
    Loại: panelKindNames[panel.loai],
    'Trống từ': panel.tu,
  }))
  return saveSheet(sheet, 'PhanCaoTrong', 'PhanCao_ChuaPhanCong.xlsx')
}

publish({ openTrongList, exportTrong })
