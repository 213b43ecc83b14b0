// The views of the overview as Excel files: always every row, also those that the screen cuts off.
import { showAlert } from '#components/dialog'
import type { LotCondition } from '#records/lot-conditions'
import { conditionValue } from '#sanluong/conditions/condition-values'
import { hasCount } from '#sanluong/conditions/core/condition-rules'
import { isExcelReady } from '#sanluong/excel-ready'
import { SanluongMonitoring } from '#sanluong/visits/visits'
import { showDay } from '#utils/dates'
import { saveSheet } from '#utils/papers/excel'
import { readNumber, round } from '#utils/numbers'
import { pointName, teamName } from '#sanluong/core/names'
import { shownChanges, shownConditions, shownVisits, sourceName, overviewTab } from './overview'

const ready = () => isExcelReady('Chưa tải xong thư viện Excel — thử lại sau vài giây.')
const noRows = () => showAlert('Không có dòng nào để xuất.')
/**
 * 2024-01-31 becomes 20240131 for sheet and file names; an empty day stays empty.
 */
const compact = (day: string) => day.replaceAll('-', '')

/**
 * The library is asked for before a view is chosen. exportBienDong asks again, since it is
 * exported and can be called without passing here. Whatever is neither of the two named views goes
 * out as visits.
 */
export async function exportXlsx() {
  if (!(await ready())) return
  if (overviewTab.shown === 'biendong') return exportBienDong()
  return overviewTab.shown === 'hientrang' ? exportConditions() : exportVisits()
}

async function exportVisits() {
  const rows = shownVisits()
  if (!rows.length) return noRows()
  const head =
    'Ngày|Mã lô|Đội|Điểm tiếp nhận|Kết luận|Mục kiểm tra|Ghi nhận tại vườn|Đề xuất xử lý|Người ghi|Số ảnh|Toạ độ'
  // Cells match the names in head by position alone, so a new column needs the same place in both.
  // A visit whose lot is not in the list keeps its row; team and point are then looked up with
  // undefined.
  const cells = rows.map(({ lot, ngay, loCode, ketLuan, topics, noiDung, deXuat, createdByName, photos, gps }) => [
    showDay(ngay),
    loCode,
    teamName(lot?.doi),
    pointName(lot?.to),
    SanluongMonitoring.resultOf(ketLuan).n,
    topics.map((key) => SanluongMonitoring.topicOf(key).n).join(', '),
    noiDung,
    deXuat,
    createdByName,
    photos.length,
    gps ? `${gps.lat}, ${gps.lng}` : '',
  ])
  const { from, to } = overviewTab.visit
  await saveSheet([head.split('|'), ...cells], 'GiamSatDiLo', `GiamSatDiLo_${from || 'tatca'}_${to}.xlsx`)
}

async function exportConditions() {
  const rows = shownConditions()
  if (!rows.length) return noRows()
  const head =
    'Mã lô|Tên lô|Đội|Điểm tiếp nhận|Diện tích (ha)|Cây cạo|Chưa cạo|Nhóm 1|Nhóm 2|Cây kiểm kê|Trạng thái|Nguồn'
  // Same order as the five tree names in head.
  const trees = ['slcc', 'slchuac', 'slk1', 'slk2', 'caykk'] as const
  const state = (condition?: LotCondition) =>
    !condition ? 'CHƯA KIỂM KÊ' : hasCount(condition) ? 'Đã kiểm kê, đã đếm cây' : 'Đã kiểm kê, CHƯA đếm cây'
  // A lot whose trees nobody counted gets five empty cells; in a counted lot a figure that
  // readNumber has no value for becomes 0. An area of 0 is written as an empty cell.
  const cells = rows.map(({ code, ten, doi, to, condition }) => [
    code,
    ten,
    teamName(doi),
    pointName(to),
    readNumber(condition?.dienTich) || null,
    ...trees.map((name) => (condition && hasCount(condition) ? (readNumber(condition[name]) ?? 0) : null)),
    state(condition),
    condition ? sourceName(condition) : '',
  ])
  // Without a period compact gives an empty string, which || replaces, so both names still have an
  // ending.
  const period = compact(overviewTab.condition.period) || 'chua-co'
  await saveSheet([head.split('|'), ...cells], `HienTrang_${period}`, `HienTrangVuonCay_ky_${period}.xlsx`)
}

/** Lots that were only measured for the first time are no change. */
export async function exportBienDong() {
  const found = shownChanges()
  if (!found || !(found.rows.length + found.moi.length + found.mat.length))
    return showAlert('Không có biến động nào để xuất.')
  if (!(await ready())) return
  const { tu, den, rows, moi, mat } = found
  const lot = ({ code, ten, doi }: (typeof moi)[number], kind: string) => [code, ten, teamName(doi), kind]
  const head = [...'Mã lô|Tên lô|Đội|Loại|Trường thay đổi'.split('|'), `Kỳ ${showDay(tu)}`, `Kỳ ${showDay(den)}`]
  // One row for each changed field: a lot with three changes takes three rows that begin with the
  // same four cells. New and vanished lots take one row, with four nulls to reach the eight
  // columns. Numbers are rounded to the decimals of their change, other values go through
  // conditionValue, and a null delta leaves its cell empty.
  const cells = [
    ...rows.flatMap((one) =>
      one.thayDoi.map((change) => [
        ...lot(one, 'Thay đổi'),
        change.n,
        ...[change.cu, change.moi].map((value) =>
          typeof value === 'number' ? round(value, change.dec) : conditionValue(change.k, value),
        ),
        change.delta === null ? null : round(change.delta, change.dec),
      ]),
    ),
    ...moi.map((one) => [...lot(one, 'Lô mới'), null, null, null, null]),
    ...mat.map((one) => [...lot(one, 'Không còn ở kỳ sau'), null, null, null, null]),
  ]
  await saveSheet([[...head, 'Chênh lệch'], ...cells], 'BienDong', `BienDong_${compact(tu)}_${compact(den)}.xlsx`)
}
