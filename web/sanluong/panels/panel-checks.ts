// Two checks of the live panels: codes that break the rule, and codes that are given twice at once.
import { html, nothing } from 'lit-html'
import { ask, openDialog, showAlert } from '#components/dialog'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { redraw } from '#components/screens'
import { doiName, toName, workerName } from '#sanluong/core/names'
import { panelCodeFaults, doublePeriods, sessionOf } from '#sanluong/panels/core/panel-code'
import { PCS } from '#sanluong/page'
import { me } from '#utils/me'
import { archiveDouble } from './panels'
import { mayEditPanel } from '#sanluong/rights'
import { showDay, dayOf } from '#utils/dates'
import { saveSheet } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { carryOut } from './panel-life-cycle'

const notLoaded = () => showAlert('Chưa nạp được phần cạo (mở tab Phần cạo trước).')

// ---- codes that break the rule

/** Live panels with faults in their code, in the catalog's order. */
export const checkPhanCaoRules = () =>
  PCS.flatMap((panel) => {
    const faults = panel.idvc_phancao ? panelCodeFaults(panel) : []
    if (!faults.length) return []
    return {
      ma: panel.idvc_phancao,
      lo: panel.idvc_danhmuc_lo ?? '',
      doi: doiName(panel.idphongban),
      to: toName(panel.idbophan),
      nhom: panel.nhom ?? '',
      phien: sessionOf(panel),
      ngay: dayOf(panel.ngay_hieuluc),
      faults,
      loi: faults.join('; '),
    }
  })
export type RuleFinding = ReturnType<typeof checkPhanCaoRules>[number]

let findings: RuleFinding[] = []

/** Kinds of faults with their number, the most frequent first. */
function faultKinds(found: readonly Pick<RuleFinding, 'faults'>[]) {
  const counts = new Map<string, number>()
  for (const fault of found.flatMap(({ faults }) => faults)) {
    const kind = fault.replace(/\s*\([^)]*\)/g, '')
    counts.set(kind, (counts.get(kind) ?? 0) + 1)
  }
  return [...counts].sort(([, one], [, other]) => other - one)
}

const MAX_SHOWN = 500

export function openPcCheck() {
  if (!PCS.length) return notLoaded()
  findings = checkPhanCaoRules()
  const total = PCS.length
  const kinds = faultKinds(findings).map(([kind, count]) => `${kind} (${count})`)
  openDialog({
    id: 'pcCheckOv',
    title: '🔎 Phần cạo sai quy tắc mã',
    size: 'xl',
    body: () =>
      html`<div class=${findings.length ? 'alert alert-warning' : 'alert alert-success'} id="pcCheckSummary">
          <b>${findings.length}</b> / <b>${total}</b> phần cạo SAI quy
          tắc.${findings.length ? ` Phân loại: ${kinds.join(' · ')}` : ' 🎉 Tất cả đúng quy tắc!'}
        </div>
        ${table({
          columns: [
            { label: 'Mã phần cạo', show: ({ ma }) => html`<b>${ma}</b>` },
            { label: 'Lô', phone: 'none', show: ({ lo }) => lo },
            { label: 'Đội', phone: 'none', show: ({ doi }) => doi },
            { label: 'Điểm tiếp nhận', phone: 'bare', show: ({ to }) => to },
            { label: 'Nhóm', phone: 'bare', show: ({ nhom }) => nhom },
            { label: 'Phiên thực', show: ({ phien }) => phien },
            {
              label: 'Lỗi',
              long: true,
              phone: 'bare',
              show: ({ loi }) => html`<span class="text-danger">${loi}</span>`,
            },
          ],
          rows: findings,
          stack: true,
          none: '🎉 Không có phần cạo nào sai quy tắc.',
          most: MAX_SHOWN,
          rest: (rest) => `… và ${showNumber(rest)} dòng nữa — bấm 📥 Excel để xem hết.`,
          bodyId: 'pcCheckRows',
        })}`,
    buttons: () => excelButton(exportPcCheck),
  })
}

const excelButton = (save: () => unknown) =>
  html`<button type="button" class="btn btn-outline-secondary" @click=${save}>📥 Excel</button>`

function exportPcCheck() {
  if (!findings.length) return showAlert('Không có lỗi để xuất.')
  const rows = findings.map((one) => ({
    'Mã phần cạo': one.ma,
    Lô: one.lo,
    Đội: one.doi,
    'Điểm tiếp nhận': one.to,
    Nhóm: one.nhom,
    'Phiên thực': one.phien,
    'Ngày hiệu lực': one.ngay,
    Lỗi: one.loi,
  }))
  return saveSheet(rows, 'PhanCaoSaiQuyTac', 'PhanCao_SaiQuyTac.xlsx')
}

// ---- codes with two current periods

const checkPcTrung = () =>
  doublePeriods(PCS).flatMap(({ key, periods }) =>
    periods.map((panel) => ({
      key,
      so: periods.length,
      id: panel.id,
      ma: panel.idvc_phancao,
      lo: panel.idvc_danhmuc_lo ?? '',
      phien: sessionOf(panel),
      nhom: panel.nhom ?? '',
      maCN: panel.idnhanvien ?? '',
      tenCN: workerName(panel.idnhanvien),
      doi: doiName(panel.idphongban),
      to: toName(panel.idbophan),
      ngay: showDay(panel.ngay_hieuluc),
    })),
  )
export type DoubleRow = ReturnType<typeof checkPcTrung>[number]

let doubles: DoubleRow[] = []

export function openPcTrung() {
  if (!PCS.length) return notLoaded()
  doubles = checkPcTrung()
  openDialog({
    id: 'pcTrungOv',
    title: '🔁 Phiên cạo trùng',
    size: 'xl',
    body: () =>
      html`${doubleSummary()}
      ${table({
        columns: doubleColumns,
        rows: doubles,
        key: ({ id }) => id,
        rowClass: (one, place) => (place && isFirst(one, place) ? 'table-group-divider' : ''),
        none: '🎉 Không có mã phần cạo trùng.',
        bodyId: 'pcTrungRows',
      })}`,
    buttons: () => excelButton(exportPcTrung),
  })
}

function doubleSummary() {
  const codes = new Set(doubles.map(({ key }) => key)).size
  if (!codes)
    return html`<div class="alert alert-success" id="pcTrungSummary">
      🎉 Không có mã phần cạo nào trùng (trên ${PCS.length} phần cạo).
    </div>`
  return html`<div class="alert alert-warning" id="pcTrungSummary">
    <b>${codes}</b> mã phần cạo bị TRÙNG THẬT (≥2 bản ghi <b>CÙNG kỳ hiệu lực</b>, tổng <b>${doubles.length}</b> bản
    ghi) / ${PCS.length} phần cạo. Gán 1 vạt cho ≥2 người cùng lúc → nhân đôi sản lượng. (Kỳ cũ ngày khác = lịch sử đổi
    CN, KHÔNG tính.)
  </div>`
}

/** Of its code. */
const isFirst = ({ key }: DoubleRow, place: number) => doubles[place - 1]?.key !== key

const doubleColumns: PlainColumn<DoubleRow>[] = [
  {
    label: 'Mã phần cạo',
    show: (one, place) => html`<b>${one.ma}</b>${isFirst(one, place) ? ` ×${one.so}` : nothing}`,
  },
  { label: 'Lô', phone: 'none', show: ({ lo }) => lo },
  { label: 'Phiên', phone: 'none', show: ({ phien }) => phien },
  { label: 'Nhóm', phone: 'first', show: ({ nhom }) => nhom },
  { label: 'Công nhân', phone: 'bare', show: ({ tenCN, maCN }) => [tenCN && html`<b>${tenCN}</b> `, maCN] },
  { label: 'Đội', phone: 'none', show: ({ doi }) => doi },
  { label: 'Điểm tiếp nhận', phone: 'bare', show: ({ to }) => to },
  { label: 'Ngày hiệu lực', show: ({ ngay }) => ngay },
  {
    label: '',
    end: true,
    show: ({ id }) =>
      html`<button
        type="button"
        class="btn btn-link"
        ?hidden=${!me.writes}
        title="Lưu trữ bản ghi TRÙNG này (giữ bản còn lại). Khôi phục được ở Thùng rác."
        @click=${() => pcTrungResolve(id)}
      >
        🗑 Bỏ
      </button>`,
  },
]

/** Puts one of the doubles into the trash; whoever stays is the official one. */
async function pcTrungResolve(id: string) {
  const panel = PCS.find((one) => one.id === id)
  const row = doubles.find((one) => one.id === id)
  if (!panel || !row) return showAlert('Không tìm thấy bản ghi (có thể đã xử lý). Bấm lại 🔁 Phiên cạo trùng.')
  if (!mayEditPanel(panel)) return showAlert('Bạn không có quyền xử lý phần cạo của điểm tiếp nhận này.')
  const text = `Lưu trữ bản ghi TRÙNG này (xóa mềm)?\n\nMã: ${panel.idvc_phancao}\nCông nhân: ${panel.ten_congnhan || panel.idnhanvien || '(trống)'}\nNgày HL: ${row.ngay}\n\nBản ghi CÒN LẠI cùng mã sẽ là bản chính thức. Khôi phục được trong 🗑 Thùng rác.`
  if (!(await ask({ title: 'Bỏ bản ghi trùng', text, yes: 'Lưu trữ', no: 'Giữ lại' }))) return
  const twins = doubles.filter((one) => one.key === row.key && one.id !== id).map((one) => one.id)
  if (!(await carryOut(() => archiveDouble(id, twins), 'Lỗi xử lý'))) return
  doubles = checkPcTrung()
  redraw()
}

function exportPcTrung() {
  if (!doubles.length) return showAlert('Không có mã trùng để xuất.')
  const rows = doubles.map((one) => ({
    'Mã phần cạo': one.ma,
    'Số bản ghi': one.so,
    Lô: one.lo,
    Phiên: one.phien,
    Nhóm: one.nhom,
    'Mã CN': one.maCN,
    'Tên công nhân': one.tenCN,
    Đội: one.doi,
    'Điểm tiếp nhận': one.to,
    'Ngày hiệu lực': one.ngay,
  }))
  return saveSheet(rows, 'PhanCaoTrungMa', 'PhanCao_TrungMa.xlsx')
}

publish({ openPcCheck, exportPcCheck, openPcTrung, exportPcTrung, pcTrungResolve, checkPhanCaoRules, checkPcTrung })
