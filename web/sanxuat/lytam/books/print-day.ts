// The printed forms of a day's books: trucks, feed tanks, machines, transfers, quality.
import { html } from 'lit-html'
import type { FeedBatch, TransferRow, TruckRow } from '#records/latex-workbook'
import { feedMass } from '#sanxuat/lytam/core/balance'
import { truckMass, transferTotals } from '#sanxuat/lytam/core/masses'
import { gioTuPhut, tongMay } from '#sanxuat/lytam/core/times'
import { pointLabel } from '#utils/map/reception-points'
import { showDay } from '#utils/dates'
import { whenDayKnown } from '#sanxuat/lytam/parts'
import { type Column, numberColumn, printTable, columnTotal } from '#sanxuat/lytam/print/columns'
import { printForm } from '#sanxuat/lytam/print/paper'
import { LATEX_KINDS, N_MAY } from '#sanxuat/lytam/specification'
import { addToWorkbook, bookRows, TabLyTam } from '#sanxuat/lytam/workbook'

/**
 * Read anew at every printing, so the heading follows whichever day the workbook holds at that
 * moment.
 */
const ofDay = () => `Ngày ${showDay(TabLyTam._ngay)}`
/** The day stands in the first row only. */
const dayColumn = (head: string): Column<unknown> => ({
  head,
  look: 'c',
  // Places count from 0, so only the first row takes the date branch; later rows get an empty
  // cell.
  cell: (_, place) => (place ? '' : showDay(TabLyTam._ngay)),
})
/**
 * Sorts the given array in place and returns it. A row without stt counts as 0 and so comes before
 * row 1, and rows with equal numbers keep the order in which they arrived.
 */
const inOrder = <Row extends { stt?: number | null }>(rows: Row[]) => rows.sort((a, b) => (a.stt ?? 0) - (b.stt ?? 0))

/**
 * The figures at the foot are summed from the same rows array that fills the table, so both must
 * come from one reading of the book. The 4 beside 'Cộng' matches the four columns that stand
 * before the first total; a column added there calls for a new number.
 */
export function inXe() {
  const rows = inOrder(bookRows('xe'))
  // Shared by the cells and by the total of the received column, so that the two cannot be worked
  // out in different ways.
  const received = (row: TruckRow) => truckMass(row).nhan
  const table = printTable<TruckRow>(
    [
      dayColumn('Ngày'),
      { head: 'Đội\nS.xuất', cell: ({ doi }) => doi },
      { head: 'Điểm tiếp nhận', cell: ({ to }) => pointLabel(to) },
      { head: 'Xe\nsố', look: 'c', cell: ({ xe }) => xe },
      {
        head: 'Số lượng đội giao',
        columns: [
          numberColumn('(lít)', ({ lit }) => lit, undefined, columnTotal(rows.map(({ lit }) => lit))),
          numberColumn('(kg)', ({ kgGiao }) => kgGiao, undefined, columnTotal(rows.map(({ kgGiao }) => kgGiao))),
        ],
      },
      numberColumn('Cân lần 1\n(kg)', ({ can1 }) => can1),
      numberColumn('Cân lần 2\n(kg)', ({ can2 }) => can2),
      numberColumn('Nhà máy\nnhận (kg)', received, undefined, columnTotal(rows.map(received))),
      numberColumn('TSC', ({ tsc }) => tsc, 2),
      numberColumn('DRC', ({ drc }) => drc, 2),
      numberColumn('NH₃', ({ nh3 }) => nh3, 3),
      numberColumn('VFA', ({ vfa }) => vfa, 3),
      numberColumn('pH', ({ ph }) => ph, 2),
      numberColumn('KOH*', ({ koh }) => koh, 2),
      numberColumn('Mg*', ({ mg }) => mg),
      { head: 'Ghi chú', cell: ({ ghiChu }) => ghiChu },
    ],
    rows,
    ['Cộng', 4],
  )
  return printForm('Phụ lục 3b', 'SỔ THEO DÕI CÂN XE – CHẤT LƯỢNG THEO XE', ofDay(), table)
}

/**
 * A batch's mass is not read from the batch alone: feedMass works it out from the batch together
 * with the day's trucks. The truck rows are therefore fetched once and handed to each call, for
 * the fresh mass (kg) and for the dry one (qk).
 */
export function inHo() {
  const trucks = bookRows('xe')
  // Compared as numbers, since as text tank 10 would come before tank 2.
  const rows = bookRows('ho').sort((a, b) => Number(a.hoSo) - Number(b.hoSo))
  const table = printTable<FeedBatch>(
    [
      dayColumn('Ngày SX'),
      { head: 'Hồ\nsố', look: 'c', cell: ({ hoSo }) => hoSo },
      {
        head: 'Số lượng hồ tiếp liệu',
        columns: [
          numberColumn('Mủ nước\n(kg)', (batch) => feedMass(batch, trucks).kg, 0),
          numberColumn('Quy khô\n(kg)', (batch) => feedMass(batch, trucks).qk, 0),
        ],
      },
      numberColumn('TG\nkhuấy\n(phút)', ({ tgKhuayPh }) => tgKhuayPh),
      numberColumn('TG\nlắng\n(phút)', ({ tgLangPh }) => tgLangPh),
      {
        head: 'Lượng hóa chất thêm vào (lượng khô-kg)',
        columns: [
          numberColumn('Nước', ({ hc }) => hc?.nuoc),
          numberColumn('NH₃', ({ hc }) => hc?.nh3, 1),
          numberColumn('DAHP', ({ hc }) => hc?.dahp, 1),
          numberColumn('TMTD/\nZnO', ({ hc }) => hc?.tmtd, 2),
        ],
      },
      numberColumn('TG\nkhuấy\n(giờ)', ({ tgKhuayGio }) => tgKhuayGio, 1),
      numberColumn('TG\nlắng\n(giờ)', ({ tgLangGio }) => tgLangGio, 1),
      {
        head: 'TSC',
        columns: [numberColumn('TL', ({ tl }) => tl?.tsc, 2), numberColumn('NL', ({ nl }) => nl?.tsc, 2)],
      },
    ],
    rows,
  )
  return printForm('Phụ lục 3c', 'SỔ TÍNH TOÁN – GHI NHẬN SỐ LIỆU TẠI HỒ TIẾP LIỆU, NẠP LIỆU', ofDay(), table)
}

/**
 * The rows of this table are bare cycle indexes, not records. Each machine's pair of columns keeps
 * its own list of cycles and looks the index up there. Machines with 3 and 5 cycles give 5 rows,
 * and the first machine's cells stay blank in the last two.
 */
export function inMay() {
  // The stored machines are keyed from 1 while the array counts from 0, hence at + 1. A machine
  // without an entry gets an empty list and so keeps its columns on the paper.
  const machines = Array.from({ length: N_MAY }, (_, at) => TabLyTam._doc.may?.[at + 1]?.cyc ?? [])
  // The leading 0 matters when the spread yields nothing: Math.max without arguments gives
  // -Infinity, which cannot be the length of an array.
  const longest = Math.max(0, ...machines.map((cycles) => cycles.length))
  const columns = machines.map((cycles, at) => {
    // Totals over the whole list, used only in the last row. When n is 0 both totals are left
    // blank instead of showing a zero time.
    const all = tongMay(cycles)
    const worked = (cycle: number) => {
      // Past the end of this machine's list there is no cycle, and the empty object makes both
      // times undefined, which leads to the blank cell below.
      const { bd, kt } = cycles[cycle] ?? {}
      if (!bd && !kt) return ''
      // The single cycle goes through the same sum as the whole list, so its duration follows the
      // same rules as the total. If tongMay does not count it, n is 0 and the times stand without
      // a duration in brackets.
      const { n, hd } = tongMay([{ bd, kt }])
      return [`${bd ?? ''}–${kt ?? ''}`, n ? html`<br />(${gioTuPhut(hd)})` : '']
    }
    // By the totals up to each cycle, so that the stops of the rows make up the last row.
    const stopped = (cycle: number) =>
      cycle < cycles.length
        ? tongMay(cycles.slice(0, cycle + 1)).vs - tongMay(cycles.slice(0, cycle)).vs || undefined
        : undefined
    return {
      head: `Máy ${at + 1}`,
      columns: [
        {
          head: 'Thời gian hoạt động',
          look: 'c',
          cell: (cycle) => worked(cycle),
          total: all.n ? gioTuPhut(all.hd) : '',
        },
        {
          head: 'Thời gian ngừng vệ sinh',
          look: 'c',
          // If the stops summed up to cycles one, two and three are 0, 20 and 50, the rows get
          // nothing, 20 and 30, and the last row 50. A difference of 0 is passed on as undefined.
          cell: (cycle) => gioTuPhut(stopped(cycle)),
          total: all.n ? gioTuPhut(all.vs) : '',
        },
      ] satisfies Column<number>[],
    }
  })
  const table = printTable<number>(
    [
      {
        head: 'Ngày\n(giờ bắt đầu, giờ kết thúc, chu kỳ)',
        // Index 0 is falsy, so the date stands before the first cycle only; the number shown is
        // one higher than the index.
        cell: (cycle) => `${cycle ? '' : `${showDay(TabLyTam._ngay)} — `}chu kỳ ${cycle + 1}`,
      },
      ...columns,
    ],
    Array.from({ length: longest }, (_, cycle) => cycle),
    ['Tổng', 1],
  )
  return printForm('Phụ lục 3d', 'SỔ THEO DÕI VẬN HÀNH MÁY LY TÂM', ofDay(), table)
}

/**
 * The stored turn wins, even if it is 0. A row without one shows its place in the printed list, so
 * the third row shows 3.
 */
const turn: Column<TransferRow>['cell'] = ({ stt }, place) => stt ?? place + 1

export function inTC() {
  const table = printTable<TransferRow>(
    [
      { head: 'Thứ tự\nT.Chuyển', look: 'c', cell: turn },
      { head: 'Loại\nLatex', look: 'c', cell: ({ loai }) => loai },
      { head: 'Giờ đầy\nT.Chuyển', look: 'c', cell: ({ gioDay }) => gioDay },
      numberColumn('Sản lượng\n(Lít)', ({ lit }) => lit),
      numberColumn('NH₃ bổ\nsung (Kg)', ({ nh3BoSung }) => nh3BoSung, 1),
      numberColumn('Laurat 10%\n(Lít)', ({ laurat }) => laurat, 1),
      numberColumn('TMTD-ZnO\n25% (Kg)', ({ tmtd }) => tmtd, 2),
      {
        head: 'Kiểm tra NH₃',
        columns: [numberColumn('Lần 1', ({ nh3L1 }) => nh3L1, 3), numberColumn('Lần 2', ({ nh3L2 }) => nh3L2, 3)],
      },
      { head: 'Bồn trữ', look: 'c', cell: ({ bonTT }) => bonTT },
      { head: 'Ca trưởng\n(Ký bàn giao)', cell: ({ caTruong }) => caTruong },
    ],
    inOrder(bookRows('tc')),
  )
  return printForm('Phụ lục 4b', 'PHIẾU BÁO THÀNH PHẨM NHẬP KHO', ofDay(), table)
}

/**
 * Takes the same transfer rows in the same order as inTC and numbers them with the same turn
 * column, so a sample here carries the number of its transfer on the other form.
 */
export function inNH3() {
  const table = printTable<TransferRow>(
    [
      dayColumn('Ngày\nkiểm tra'),
      { head: 'Số TT mẫu\nkiểm tra', look: 'c', cell: turn },
      numberColumn('TSC kiểm tra theo\nphương pháp nhanh', ({ tscNhanh }) => tscNhanh, 2),
      { head: '% NH₃ kiểm tra', columns: [numberColumn('Lần 1', ({ nh3L1 }) => nh3L1, 3)] },
      { head: '% NH₃ kiểm tra', columns: [numberColumn('Lần 2', ({ nh3L2 }) => nh3L2, 3)] },
      { head: 'Ghi chú', cell: ({ ghiChu }) => ghiChu },
    ],
    inOrder(bookRows('tc')),
  )
  // The null fills the place where other forms pass the names under the signatures, so that the
  // flag after it can be given.
  return printForm('Phụ lục 3g', 'SỔ THEO DÕI KIỂM TRA NHANH NH3 TẠI BỒN TRUNG CHUYỂN', ofDay(), table, null, true)
}

/**
 * Joins two sources for each kind of latex: totals reckoned from the day's transfers, and the
 * quality result stored in the day's document. Either may be absent without the other.
 */
export function inCL() {
  const transfers = bookRows('tc')
  // Follows the order of LATEX_KINDS. A kind stays if it has mass or a result: 0 kg with a result
  // is printed, 0 kg without one is dropped. The result columns therefore read through an optional
  // result.
  const rows = LATEX_KINDS.map((kind) => ({
    kind,
    made: transferTotals(transfers, kind),
    result: TabLyTam._doc.clNgay?.[kind],
  })).filter(({ made, result }) => made.kg > 0 || result)
  type Row = (typeof rows)[number]
  const table = printTable<Row>(
    [
      {
        head: 'Thành phẩm latex',
        columns: [
          { head: 'Loại', look: 'c', cell: ({ kind }) => kind },
          numberColumn('Lít', ({ made }) => made.lit),
          numberColumn('Kg', ({ made }) => made.kg),
        ],
      },
      numberColumn('%Laurat/\nlatex', ({ made }) => made.pLau, 4),
      numberColumn('%TMTD-\nZnO/latex', ({ made }) => made.pTm, 4),
      { head: 'Bồn tồn\ntrữ', look: 'c', cell: ({ made }) => made.bon.join(', ') },
      { head: 'Ngày\nsản xuất', look: 'c', cell: () => showDay(TabLyTam._ngay) },
      numberColumn('pH', ({ result }) => result?.ph, 2),
      numberColumn('Mg', ({ result }) => result?.mg),
      numberColumn('VFA', ({ result }) => result?.vfa, 3),
      numberColumn('KOH', ({ result }) => result?.koh, 2),
      numberColumn('NH₃', ({ result }) => result?.nh3, 3),
      numberColumn('TSC', ({ result }) => result?.tsc, 2),
      numberColumn('DRC', ({ result }) => result?.drc, 2),
      numberColumn('MST', ({ result }) => result?.mst),
    ],
    rows,
  )
  return printForm('Phụ lục 3e', 'SỔ KIỂM TRA CHẤT LƯỢNG MỦ LY TÂM HÀNG NGÀY', ofDay(), table)
}

/**
 * The property names are the function names, and they become the names under which the workbook
 * holds the forms. Renaming a function here changes what its callers must ask for.
 */
const forms = { inXe, inHo, inMay, inTC, inNH3, inCL }
// Each form reads the day and its document straight from TabLyTam, so all of them are wrapped in
// whenDayKnown before they are registered.
addToWorkbook(Object.fromEntries(Object.entries(forms).map(([name, print]) => [name, whenDayKnown(print)])))
