// The comparison of plan and weighings as a paper form.
import { showAlert } from '#components/dialog'
import { pointName, teamName } from '#sanluong/core/names'
import { mayExportReports } from '#sanluong/rights'
import { showDay, today } from '#utils/dates'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { publish } from '#utils/modules'
import { notesOf, notYetText, type PlanStatus, planStatusName } from './core/plan-check'
import { planCheckData, shownRows, substitutionsOf, planUnits } from './plan-state'
import { planOrder } from './plan-view'

/**
 * Writes the loaded day's comparison of plan and weighings to an Excel form. It takes the rows
 * that the screen's filters leave, in the screen's order, and stops with a message when there are
 * none. Counts and sums come from those rows, while the substitution pairs and the untapped panels
 * come from the whole loaded day. The day must have been loaded into planCheckData before, since
 * nothing is read here.
 */
export async function ccExportKh() {
  const { data } = planCheckData
  // shownRows returns a fresh array, so sorting in place leaves the loaded data as it was.
  const rows = shownRows().sort(planOrder)
  if (!data || !rows.length) return showAlert('Không có dữ liệu.')
  if (!mayExportReports()) return
  const { ngay, choang, bo } = data
  const { team } = planUnits
  const now = today()
  // Counts follow the status filter too: with 'nghi' chosen, the subtitle gives 0 for 'dacan'. The
  // tiles on the screen ignore that filter.
  const count = (status: PlanStatus) => rows.filter(({ tt }) => tt === status).length
  const sum = (name: 'phieu' | 'nuoc' | 'tap') => rows.reduce((total, row) => total + row[name], 0)
  // Spread into neighbouring columns to give them one group heading. Without as const, 'chu' would
  // widen to string and no longer be a literal column kind.
  const substitutes = { nhom: 'CẠO CHOÀNG', kieu: 'chu', xuong: true } as const
  const weighed = { nhom: 'ĐÃ CÂN' } as const
  // Cells are matched to cot by position, so a new column needs a value in dong and in tong.gia as
  // well. The total row has 13 places: eight nulls up to 'Được cạo thay bởi', then phieu, nuoc,
  // null, tap, null. The TSC place stays empty because percentages of single workers cannot be
  // added up.
  await BaoCaoExcel.xuat({
    tenTep: `Ke_hoach_cao_${ngay}${team ? `_${team}` : ''}.xlsx`,
    sheet: `KeHoachCao_${ngay}`,
    huong: 'ngang',
    tieuDe: `BẢNG ĐỐI CHIẾU KẾ HOẠCH CẠO – PHIẾU CÂN NGÀY ${showDay(ngay)}`,
    phuDe: [
      team ? teamName(team) : 'Mọi đội',
      `${rows.length} công nhân`,
      `đã cân ${count('dacan')}`,
      `${notYetText(ngay, now).toLowerCase()} cân ${count('chuacan')}`,
      `nghỉ ${count('nghi')}`,
      `ngoài KH ${count('ngoaikh')}`,
      `cạo choàng ${choang.length} cặp`,
    ].join(' · '),
    cot: [
      { ten: 'STT', rong: 4, kieu: 'stt' },
      { ten: 'Mã NV', rong: 9, kieu: 'ma' },
      { ten: 'Họ và tên', rong: 19, kieu: 'chu' },
      { ten: 'Điểm tiếp nhận', rong: 13, kieu: 'chu' },
      { ten: 'Phần cạo theo kế hoạch', rong: 22, kieu: 'chu', xuong: true },
      { ten: 'Trạng thái', rong: 10, kieu: 'chu' },
      { ten: 'Cạo thay cho', rong: 20, ...substitutes },
      { ten: 'Được cạo thay bởi', rong: 18, ...substitutes },
      { ten: 'Số phiếu', rong: 6, kieu: 'so', ...weighed },
      { ten: 'Nước (kg)', rong: 8, kieu: 'so1', ...weighed },
      { ten: 'TSC %', rong: 6, kieu: 'so1', ...weighed },
      { ten: 'Tạp (kg)', rong: 7, kieu: 'so1', ...weighed },
      { ten: 'Ghi chú', rong: 24, kieu: 'chu', xuong: true },
    ],
    dong: rows.map((row, at) => {
      // The TSC cell divides the row's nt by its nuoc, so nt 3000 with nuoc 100 gives 30; a row
      // without nuoc gets 0 instead of a division by zero.
      const { cho, boi } = substitutionsOf(row)
      return [
        at + 1,
        row.id,
        row.ten,
        pointName(row.to),
        row.pcs.map(({ ma, phien }) => (phien ? `${ma} (${phien})` : ma)).join(', '),
        planStatusName(row.tt, ngay, now),
        cho.join('; '),
        boi.join('; '),
        row.phieu,
        row.nuoc,
        row.nuoc ? row.nt / row.nuoc : 0,
        row.tap,
        notesOf(row, data).join('; '),
      ]
    }),
    tong: {
      nhan: `TỔNG CỘNG (${rows.length} công nhân)`,
      gia: [...Array<null>(8).fill(null), sum('phieu'), sum('nuoc'), null, sum('tap'), null],
    },
    ghiChu: [
      'Trạng thái: Đã cân = có kế hoạch và có phiếu cân · Chưa/Không cân = có kế hoạch, không báo nghỉ, không có phiếu cân · Nghỉ = điểm tiếp nhận đánh nghỉ trên kế hoạch cạo · Cân ngoài KH = có phiếu cân nhưng không có trong kế hoạch.',
      'Cạo choàng lấy theo KẾ HOẠCH CẠO (điểm tiếp nhận đăng ký trên Zid Oze — hiện ngay) và phiếu cân thực tế (trường cạo choàng, hoặc cân trên phần của người khác — đánh dấu *). "đăng ký KH, chưa cân" = đã phân người choàng nhưng chưa có phiếu cân.',
      `Phần cạo bỏ trống trong ngày: ${bo.map(({ pc, ten }) => `${pc} (${ten})`).join(', ') || 'không có'}.`,
    ],
    ky: ['NGƯỜI DUYỆT', 'NGƯỜI LẬP BIỂU'],
  })
}

publish({ ccExportKh })
