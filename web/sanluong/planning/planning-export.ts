// The chosen parts of the roadmap as a workbook.
import { showAlert } from '#components/dialog'
import { saveSheets } from '#utils/papers/excel'
import { round } from '#utils/numbers'
import { groupByProject, filterLinks } from './core/planning-groups'
import { SanluongQuyHoach, planningChoice } from './planning'

/**
 * Works on the same filtered rows as the tab, so the workbook holds what is on screen, not the
 * whole roadmap.
 */
export async function exportPlanning() {
  const rows = filterLinks(SanluongQuyHoach.getLinks(), planningChoice.filter)
  if (!rows.length) return showAlert('Bộ lọc đang chọn không có phần lô nào để xuất.')
  // One record for each part, so a lot cut for two projects gives two. The handover year as
  // written, such as 2030-2032, goes before the number read from it.
  const parts = rows.map((row) => ({
    'Mã lô': row.maLo,
    'Tên lô': row.tenLo,
    Đội: row.doi,
    'Dự án': row.laConLai ? 'Cao su giữ lại' : row.duAn,
    Nhóm: row.nhom,
    'Năm bàn giao': row.laConLai ? '' : row.namBanGiaoRaw || row.namBanGiao || '',
    'DT phần (ha)': row.dienTich || 0,
    'Số mảnh': row.soManh || 1,
    'Năm trồng': row.namTrong,
    Giống: row.giong,
    'Hạng đất': row.hangDat,
    Xã: row.xa,
    Huyện: row.huyen,
    'Xã mới': row.xaMoi,
  }))
  // Totals are rounded only here, after grouping, while the parts keep their stored areas.
  const projects = groupByProject(rows).map(({ duAn, nhom, kept, nam, soLo, dt }) => ({
    'Dự án': duAn,
    Nhóm: nhom,
    'Năm bàn giao': kept ? '' : nam || '',
    'Số lô': soLo,
    'Diện tích (ha)': round(dt, 2),
  }))
  await saveSheets(
    [
      { name: 'Chi tiết lô', rows: parts },
      { name: 'Theo dự án', rows: projects },
    ],
    'quy-hoach-su-dung-dat.xlsx',
  )
}
