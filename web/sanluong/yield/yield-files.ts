// Excel files of the yield tab.
import { showAlert } from '#components/dialog'
import { teamName, pointName } from '#sanluong/core/names'
import { showToast } from '#components/toast'
import type { Loai } from '#records/weighings'
import { saveSheet, type Cell } from '#utils/papers/excel'
import { today } from '#utils/dates'
import { publish } from '#utils/modules'
import { round } from '#utils/numbers'
import { unallocatedRubber, shownLots, yieldTab, lotsToSupervise } from './yield-state'

/**
 * Makes the tab's Excel files: the yield of the lots, accepted rubber that reached no lot, and the
 * lots to supervise. Each export takes its rows from the tab's state, stops with an alert when
 * there is nothing to write, and hands a heading and cells to `save`. Heading and cells are
 * matched by position alone, so a column has to be added or moved in both.
 */
export const KIND_NAMES: Record<Loai, string> = { nuoc: 'Mủ nước', chen: 'Mủ chén', dong: 'Mủ đông', day: 'Mủ dây' }
/**
 * An empty kind stays empty, and a kind without a name here is shown as it was stored.
 */
export const kindName = (kind: Loai | '') => (kind && KIND_NAMES[kind]) || kind

async function save(head: string[], rows: Cell[][], sheet: string, file: string) {
  await saveSheet([head, ...rows], sheet, file)
  // Comes after the awaited write, so a file that failed is not reported as exported. The heading
  // is not counted.
  showToast(`Đã xuất ${rows.length} dòng`, 'success')
}

export async function exportYield() {
  if (!yieldTab.lots.length) return showAlert('Chưa có dữ liệu — bấm Xem trước')
  const head = ['Mã lô', 'Tên lô', 'Đội', 'Điểm tiếp nhận', 'Diện tích (ha)', 'QK nước', 'QK chén', 'QK đông', 'QK dây']
  head.push('Quy khô nghiệm thu (kg)', 'Năng suất (kg/ha)', 'Số phiếu')
  // The workers' column exists only while a search is on. The same condition adds its cell at the
  // end of each row, which keeps both in step.
  if (yieldTab.search) head.push('Công nhân có phần cạo (theo bộ lọc)')
  // An area of 0 or none becomes an empty cell, so that it does not read as a measured zero.
  const rows = shownLots().lots.map(
    ({ code, ten_lo, idphongban, idbophan, dienTich, byLoai, qk, nangsuat, n, _cn = '' }): Cell[] => [
      code,
      ten_lo,
      teamName(idphongban),
      pointName(idbophan),
      dienTich || null,
      ...[byLoai.nuoc, byLoai.chen, byLoai.dong, byLoai.day, qk].map((kg) => round(kg)),
      round(nangsuat, 1),
      n,
      ...(yieldTab.search ? [_cn] : []),
    ],
  )
  // The name carries `yieldTab.days`, not the `from` and `to` that the sync sends.
  return save(head, rows, 'NangSuatLo', `NangSuatTheoLo_${yieldTab.days.from}_${yieldTab.days.to}.xlsx`)
}

export async function exportUnalloc() {
  // Fetched again here and not taken from the open dialog. A row without a reception point is
  // marked as belonging to the team as a whole.
  const rows = unallocatedRubber()
  if (!rows.length) return showAlert('Không có dữ liệu.')
  return save(
    ['Ngày', 'Đội', 'Điểm tiếp nhận', 'Loại mủ', 'Biển số', 'Lý do', 'KG chưa qui trả'],
    rows.map(({ ngay, doi, to, loai, soXe, reason, kg }) => [
      ngay,
      teamName(doi),
      to ? pointName(to) : '(theo đội)',
      kindName(loai),
      soXe,
      reason,
      round(kg),
    ]),
    'NghiemThuChuaQuiTra',
    'Nghiem_thu_chua_qui_tra.xlsx',
  )
}

export async function gsExport() {
  const lots = lotsToSupervise()
  if (!lots.length) return showAlert('Chưa có lô nào trong danh sách.')
  const head = ['Mã lô', 'Tên lô', 'Đội', 'Nhóm vườn', 'Năm trồng', 'Diện tích (ha)', 'Số cây cạo']
  head.push('Quy khô cả kỳ (kg)', 'kg/cây', 'Chuẩn nhóm (kg/cây)', '% đạt chuẩn', 'kg/ha (tham khảo)')
  return save(
    head,
    lots.map(({ code, ten, doi, nhom, namTrong, dt, cay, qk, kgcay, chuan, dat, kgha }) => [
      code,
      ten,
      teamName(doi),
      nhom,
      namTrong,
      round(dt, 2),
      cay,
      round(qk),
      round(kgcay, 2),
      round(chuan, 2),
      round(dat),
      round(kgha),
    ]),
    'Lo can giam sat',
    `Lo_can_giam_sat_${today()}.xlsx`,
  )
}

publish({ exportYield, exportUnalloc, gsExport })
