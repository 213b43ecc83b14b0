// The material balance as a spreadsheet in the form of the company's papers.
import { statusLabel } from '#eudr/blending/core/tanks'
import type { TankStatus } from '#records/blending'
import { sourceOf } from '#sanxuat/lots/lot-book'
import { showDay } from '#utils/dates'
import type { ReportColumn } from '#utils/papers/excel-report'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { round, sum } from '#utils/numbers'
import { balance, type BalanceReport } from './balance'
import { compartmentTotals } from './core/compartment-rows'
import { balanceOf, isInWork, type MergedRow } from './core/tank-balance'
import { getFactoryName, worksCoagulum } from '#sanxuat/page'

/**
 * Keys are in lower case because `sourceText` lowers the id before it looks here.
 */
const older: Record<string, string> = {
  cngty: 'Công ty',
  congty: 'Công ty',
  company: 'Công ty',
  thumua: 'Thu mua',
  purchase: 'Thu mua',
  toll: 'Gia công',
  giacong: 'Gia công',
}
/**
 * The lot book's name goes first, then the older spellings, then the id as it is: "CongTy",
 * unknown to the lot book, becomes "Công ty".
 */
const sourceText = (id: string) => sourceOf(id)?.name ?? older[id.toLowerCase()] ?? id

/**
 * The order decides: a closed tank is called closed even without product. `!(tp > 0)` also catches
 * a missing or invalid weight, which `tp <= 0` would let through.
 */
export const tankState = ({ status, tp, tpSrc }: Pick<MergedRow, 'status' | 'tp' | 'tpSrc'>) => {
  if (status === 'done') return 'Đã đóng hồ'
  if (!(tp > 0)) return 'Đang chế biến'
  return tpSrc === 'lô' ? 'Đã ra lô' : 'Đã có bành (chưa xếp lô)'
}
/**
 * `||` and not `??`, so that an empty label falls back to the raw status, too.
 */
export const compartmentState = (status: string) =>
  statusLabel({ date: '', materialType: 'coagulum', status: status as TankStatus }, false) || status

const column = (ten: string, rong: number, kieu: ReportColumn['kieu'], nhom?: string): ReportColumn => ({
  ten,
  rong,
  kieu,
  nhom,
})
const DRY = 'QUY KHÔ (kg)'
/**
 * `kind` brings its own underscore at the end. Factory A2 from 2026-03-01 to 2026-03-05 gives
 * `CanDoi_NL-TP_A2_2026-03-01_den_2026-03-05.xlsx`; a single day has no `_den_` part.
 */
const fileName = (kind: string, { factory, date, dateTo }: BalanceReport) =>
  `CanDoi_NL-TP_${kind}${factory}_${date}${dateTo && dateTo !== date ? `_den_${dateTo}` : ''}.xlsx`

async function write(make: (excel: typeof import('#utils/papers/excel-report')) => Promise<unknown>) {
  // Loaded at the first export, not with the page. Only a failed load is reported here; an error
  // while the sheet is made goes on to the caller.
  const excel = await import('#utils/papers/excel-report').catch(() => undefined)
  if (!excel) return notify('Thư viện Excel chưa sẵn sàng', 'error')
  await make(excel)
}

const WAIT = 'Đang tải số liệu — thử lại sau giây lát'
/**
 * An empty text means that nothing stands in the way. `refreshing` blocks as well, although a
 * report is there: it is still the previous one.
 */
const notYet = { quiet: '', loading: WAIT, refreshing: WAIT, failed: 'Không tính được cân đối.' } as const
/** Until the report is there, the one before it would go out under another factory's name. */
function isThere() {
  const words = notYet[balance.state]
  if (words) notify(words, 'warning')
  return !words
}

export async function exportBalance() {
  // Asked before `isThere`, which the other export calls for itself; the other way round a warning
  // would come twice.
  if (worksCoagulum()) return exportCompartments()
  if (!isThere()) return
  const { report } = balance
  if (!report?.rows.length) return notify('Chưa có dữ liệu cân đối để xuất', 'warning')
  const { rows, date, dateTo } = report
  // The totals are rounded from these figures, not added up from the rounded cells, so they can
  // differ slightly from the column: 100.4 and 100.4 show as 100 each, yet 200.8 shows as 201.
  const { nl, tp, diff, hh, through } = balanceOf(rows)
  const period = showDay(date) + (dateTo && dateTo !== date ? ` đến ${showDay(dateTo)}` : '')
  const tpSources: Record<string, string> = { lô: 'Lô', hồ: 'Bành tại hồ' }
  // Cells go by position: `cot`, each row of `dong` and `gia` have 13 entries in one order, so a
  // new column needs a place in all three. A tank in work leaves difference and loss blank,
  // because a 0 would read as a perfect balance. Without raw material the state says that the DRC
  // is missing, whatever `tankState` would answer.
  await write(({ BaoCaoExcel }) =>
    BaoCaoExcel.xuat({
      tenTep: fileName('', report),
      sheet: 'CanDoi',
      huong: 'ngang',
      tieuDe: 'CÂN ĐỐI NGUYÊN LIỆU – THÀNH PHẨM THEO HỒ',
      phuDe: `${getFactoryName() || report.factory}${period && ` · Ngày ${period}`}`,
      cot: [
        column('STT', 4.5, 'stt'),
        column('Hồ', 16, 'chu'),
        column('Ngày SX', 10, 'ma'),
        column('Sản phẩm', 10, 'ma'),
        column('Nguồn', 13, 'chu'),
        column('Số xe', 6, 'so'),
        { ...column('Biển số xe', 22, 'chu'), xuong: true },
        column('Nguyên liệu', 11, 'so', DRY),
        column('Thành phẩm', 11, 'so', DRY),
        column('Nguồn TP', 10, 'ma'),
        column('Chênh lệch (kg)', 10, 'so'),
        column('Hao hụt (%)', 8, 'pt'),
        column('Trạng thái', 14, 'ma'),
      ],
      dong: rows.map((row, at) => [
        at + 1,
        row.label,
        showDay(row.date),
        row.product,
        sourceText(row.source),
        row.numXe,
        row.xeList.join(', '),
        round(row.nl),
        round(row.tp),
        tpSources[row.tpSrc] ?? '',
        isInWork(row) ? '' : round(row.diff),
        isInWork(row) ? '' : round(row.hh, 1),
        row.nl ? tankState(row) : 'Chưa có DRC',
      ]),
      tong: {
        nhan: `TỔNG CỘNG (${rows.length} hồ)`,
        gia: [
          '',
          '',
          '',
          '',
          '',
          sum(rows.map(({ numXe }) => numXe)),
          '',
          round(nl),
          round(tp),
          '',
          through ? round(diff) : '',
          through ? round(hh, 1) : '',
          '',
        ],
      },
      ghiChu: [
        'Chênh lệch = thành phẩm − quy khô nguyên liệu (âm = hao hụt). Hao hụt % = (NL − TP) / NL.',
        'Hồ đang chế biến hoặc chưa có DRC không tính vào chênh lệch và hao hụt.',
      ],
    }),
  )
}

/**
 * Also published under its own name, so it can be called without `exportBalance` and has to check
 * the report's state itself.
 */
async function exportCompartments() {
  if (!isThere()) return
  const { report } = balance
  if (!report?.compartments.length) return notify('Chưa có ngăn nào trong kỳ để xuất', 'warning')
  const { compartments: rows, date, dateTo, limit } = report
  const total = compartmentTotals(rows)
  const kg = (value: number) => round(value, 1)
  // Again by position, here with 12 entries. The sign is the reverse of the tank sheet's: for a
  // closed compartment a positive `D` is a loss, as the note under the table tells the reader. A
  // null `hh` stays blank, since 0 would claim that nothing was lost.
  await write(({ BaoCaoExcel }) =>
    BaoCaoExcel.xuat({
      tenTep: fileName('THEO_NGAN_', report),
      sheet: 'CanDoiNgan',
      huong: 'ngang',
      tieuDe: 'CÂN ĐỐI NGUYÊN LIỆU – THÀNH PHẨM THEO NGĂN (MỦ TẠP)',
      phuDe: `${getFactoryName() || report.factory} · Từ ${showDay(date)} đến ${showDay(dateTo)}`,
      cot: [
        column('STT', 4.5, 'stt'),
        column('Ngăn', 9, 'ma'),
        column('Nguồn', 11, 'chu'),
        column('Trạng thái', 14, 'ma'),
        column('Mở ngăn', 10, 'ma'),
        column('Nhập cuối', 10, 'ma'),
        column('NL đã nhập', 12, 'so', DRY),
        column('Đã ra lô', 12, 'so', DRY),
        column('Số lô', 6, 'so'),
        column('Đang chế biến', 12, 'so', DRY),
        column('Còn lại / Chênh lệch', 13, 'so', DRY),
        column('Hao hụt (%)', 9, 'pt'),
      ],
      dong: rows.map((row, at) => [
        at + 1,
        row.ngan,
        sourceText(row.source),
        compartmentState(row.status),
        showDay(row.mo),
        showDay(row.cuoi),
        kg(row.A),
        kg(row.B),
        row.lots,
        kg(row.C),
        kg(row.D),
        row.hh === null ? '' : round(row.hh, 1),
      ]),
      tong: {
        nhan: `TỔNG CỘNG (${rows.length} ngăn)`,
        gia: [
          null,
          null,
          null,
          null,
          null,
          null,
          kg(total.A),
          kg(total.B),
          total.lots,
          kg(total.C),
          kg(total.D),
          total.hh === null ? null : round(total.hh, 1),
        ],
      },
      ghiChu: [
        'Ngăn đang mở: "Còn lại" = quy khô dự kiến còn trong ngăn. Ngăn đã đóng: "Chênh lệch" = NL đã nhập − đã ra lô (dương = hao hụt, âm = dôi).',
        `Hao hụt (%) tổng = chỉ tính các ngăn đã đóng. Định mức hao hụt ${String(limit).replace('.', ',')} %.`,
      ],
    }),
  )
}

// The first name serves both kinds of factory and chooses by itself; the second goes straight to
// the compartments.
publish({ _exportCanDoiExcel: exportBalance, _exportCanDoiNganExcel: exportCompartments })
