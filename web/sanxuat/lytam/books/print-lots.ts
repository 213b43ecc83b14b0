// The printed forms of storage lots and export slips.
import { html } from 'lit-html'
import type { ExportSlip, LotResult, SlipRow, StorageLot } from '#records/latex-workbook'
import { isComplete, kiemBo, nonRubber } from '#sanxuat/lytam/core/limits'
import { ngaySinhNhat } from '#sanxuat/lytam/core/stock'
import { showDay } from '#utils/dates'
import { type Column, type ColumnGroup, numberColumn, printTable, columnTotal } from '#sanxuat/lytam/print/columns'
import { printForm } from '#sanxuat/lytam/print/paper'
import { BAO_BI, standardLimits, tenLoai } from '#sanxuat/lytam/specification'
import { addToWorkbook, loById, TabLyTam } from '#sanxuat/lytam/workbook'
import { sum } from '#utils/numbers'

// ---- the book of one lot

export interface LotEvent {
  /**
   * Written year first, then month, then day: lotEvents compares these texts directly and gets the
   * order of time.
   */
  ngay: string
  /** Brought in, taken out, kg; from where, and to where. */
  vao?: number
  tu?: string
  /**
   * Held as a positive amount; a negative adjustment is turned round before it is put here.
   */
  ra?: number
  den?: string
  ghiChu?: string | null
  /** The adjustment that it is. */
  xl?: string
  /**
   * Its presence is what marks an event as a test. Both the sorting and the running stock in
   * lotEvents go by it.
   */
  kn?: LotResult
  /** Stock after it; tests change none. */
  ton?: number
}

/** All that happened to a lot, in the order of the days; tests come last on theirs. */
export function lotEvents({ nhap, xuat, xuLy, kn }: Pick<StorageLot, 'nhap' | 'xuat' | 'xuLy' | 'kn'>): LotEvent[] {
  // Lets a lot lack a map altogether, which then adds no events.
  const values = <Value>(map: Record<string, Value> | undefined) => Object.values(map ?? {})
  // The maps are keyed differently: nhap by the day itself, so a day has one intake at most, and
  // xuLy by the adjustment, whose key is kept as xl. The order of the groups matters, because
  // events of one day that tie in the sort stay in it: intake, export, adjustment.
  const events: LotEvent[] = [
    ...Object.entries(nhap ?? {}).map(([ngay, { kg, n }]) => ({ ngay, vao: kg, tu: `Bồn TC (${n} lượt)` })),
    ...values(xuat).map(({ ngay, kg, so, khach }) => ({
      ngay,
      ra: kg,
      den: [so, khach].filter(Boolean).join(' – '),
    })),
    ...Object.entries(xuLy ?? {}).map(([xl, { ngay, kgThayDoi, noiDung }]) => {
      const text = noiDung ?? ''
      // An adjustment that moves no mass still becomes an event, with its text as a note. It
      // leaves the stock as it was.
      if (!kgThayDoi) return { ngay, xl, ghiChu: text }
      // The sign chooses the side: 150 is entered as 150 kg brought in with its text as the
      // source, -150 as 150 kg taken out with its text as the destination.
      return kgThayDoi > 0 ? { ngay, xl, vao: kgThayDoi, tu: text } : { ngay, xl, ra: -kgThayDoi, den: text }
    }),
    ...values(kn).map((result) => ({ ngay: result.ngay, kn: result })),
  ]
  // On equal days the last term compares 0 for a movement with 1 for a test, which sends the test
  // behind. Two movements give 0 and keep their order.
  events.sort((a, b) => (a.ngay < b.ngay ? -1 : a.ngay > b.ngay ? 1 : Number(!!a.kn) - Number(!!b.kn)))
  let stock = 0
  // Needs the sorted list, since each stock builds on the one before. An intake of 1000, an export
  // of 400 and an adjustment of -50 show 1000, 600 and 550.
  return events.map((event) => {
    // A test goes through without ton, so its stock cell stays empty instead of repeating the last
    // figure.
    if (event.kn) return event
    stock += (event.vao ?? 0) - (event.ra ?? 0)
    return { ...event, ton: stock }
  })
}

/**
 * Takes a function that finds the result in a row, so the columns fit any kind of row. It may
 * return undefined, as for a movement of stock, and the stored readings are then undefined too.
 * Non is reckoned from the result by nonRubber.
 */
const readings = <Row>(of: (row: Row) => LotResult | undefined): Column<Row>[] => [
  numberColumn('pH', (row) => of(row)?.ph, 2),
  numberColumn('Mg', (row) => of(row)?.mg),
  numberColumn('VFA', (row) => of(row)?.vfa, 3),
  numberColumn('KOH', (row) => of(row)?.koh, 2),
  numberColumn('NH₃', (row) => of(row)?.nh3, 3),
  numberColumn('TSC', (row) => of(row)?.tsc, 2),
  numberColumn('DRC', (row) => of(row)?.drc, 2),
  numberColumn('Non', (row) => nonRubber(of(row)), 2),
  numberColumn('MST', (row) => of(row)?.mst),
]

/**
 * An id that matches no lot ends here without a form. Otherwise the lot's events become the rows,
 * and each fills only the group that concerns it: results, intake or export.
 */
export function inLo(id: string) {
  const lot = loById(id)
  if (!lot) return
  // Derived once from the intakes; it is shown in the line under the title and again on the rows
  // of tests.
  const birthday = showDay(ngaySinhNhat(lot.nhap))
  const table = printTable<LotEvent>(
    [
      { head: 'Ngày\nhoạt động', look: 'c', cell: ({ ngay }) => showDay(ngay) },
      { head: 'Ngày\nsinh nhật', look: 'c', cell: ({ kn }) => (kn ? birthday : '') },
      { head: 'KẾT QUẢ KIỂM NGHIỆM', columns: readings(({ kn }) => kn) },
      {
        head: 'NHẬP',
        columns: [{ head: 'Từ đâu', cell: ({ tu }) => tu }, numberColumn('S/lượng\n(kg)', ({ vao }) => vao)],
      },
      {
        head: 'XUẤT',
        columns: [{ head: 'Đến đâu', cell: ({ den }) => den }, numberColumn('S/lượng\n(kg)', ({ ra }) => ra)],
      },
      { head: 'TỒN', columns: [numberColumn('S/lượng\n(kg)', ({ ton }) => ton)] },
      { head: 'Số\nchứng chỉ', cell: ({ kn }) => kn?.soCC },
      { head: 'Ghi chú', cell: ({ ghiChu, kn }) => ghiChu ?? kn?.ghiChu },
    ],
    lotEvents(lot),
  )
  const under = `Bồn số ${lot.bon} · Lô ${lot.code} · ${tenLoai(lot.loai)} · Ngày sinh nhật ${birthday}`
  return printForm('Phụ lục 3f', 'SỔ THEO DÕI BỒN TỒN TRỮ', under, table)
}

// ---- the tests of a month

interface Test {
  lot: StorageLot
  result: LotResult
}
/**
 * Gathers the tests of all lots in the workbook, each paired with its lot, and keeps those of the
 * current month in order of day. Tests of one day stay in the order of the lots.
 */
function testsOfMonth(): Test[] {
  // The first seven characters hold the year and the month, and a result belongs to the month when
  // its day begins with them. A result without a day is left out.
  const month = TabLyTam._ngay.slice(0, 7)
  return TabLyTam._lots
    .flatMap((lot) => Object.values(lot.kn ?? {}).map((result) => ({ lot, result })))
    .filter(({ result }) => result.ngay?.startsWith(month))
    .sort((a, b) => (a.result.ngay < b.result.ngay ? -1 : Number(a.result.ngay > b.result.ngay)))
}
/**
 * Drops the first three characters of the shown day, so it relies on showDay writing a two-digit
 * day and one separator before the month.
 */
const ofMonth = () => `Tháng ${showDay(TabLyTam._ngay).slice(3)}`

export function inSN() {
  // Always three places, with undefined for a volume not taken, so that each index matches its
  // heading for depth. The total of 50, 50 and nothing is 100, while a total of 0 is passed on as
  // null.
  const volumes = ({ result: { mau } }: Test) => [mau?.v1, mau?.v2, mau?.v3]
  const table = printTable<Test>(
    [
      { head: 'Stt', look: 'c', cell: (_, place) => place + 1 },
      { head: 'Ngày, tháng, năm', look: 'c', cell: ({ result }) => showDay(result.ngay) },
      { head: 'Số lô', cell: ({ lot }) => `${lot.code} (bồn ${lot.bon})` },
      {
        head: 'Vị trí lấy mẫu - số lượng (ml)\n(độ cao chất lỏng từ trên xuống)',
        columns: ['1 (sâu 1/4)', '2 (sâu 1/2)', '3 (sâu 3/4)'].map((head, at) =>
          numberColumn(head, (test: Test) => volumes(test)[at]),
        ),
      },
      numberColumn('Tổng\nSố lượng\n(ml)', (test) => sum(volumes(test)) || null),
      { head: 'Người\nlấy mẫu', cell: ({ result }) => result.mau?.nguoiLay },
      { head: 'Người\ngiám sát', cell: ({ result }) => result.mau?.giamSat },
      { head: 'Ghi chú', cell: ({ result }) => (result.loaiMau === 'xuat' ? 'Xuất hàng' : '') },
    ],
    testsOfMonth(),
  )
  return printForm('Phụ lục 3j', 'SỔ THEO DÕI LẤY MẪU SINH NHẬT VÀ XUẤT HÀNG', ofMonth(), table)
}

/** The kind when the lot may leave as such, "Không" when not, '' when the test measured too little to tell. */
export function gradeOf({ lot, result }: Test): string {
  // The derived non is added to the stored readings because the limits are checked on one object.
  // The limits are those of the lot's own kind.
  const verdict = kiemBo({ ...result, non: nonRubber(result) }, standardLimits(lot.loai))
  // Failure is asked first: one reading outside its limit gives "Không" even if others are
  // missing. Only a complete verdict without failure gives the kind.
  return verdict.dat === false ? 'Không' : isComplete(verdict) ? lot.loai : ''
}

/**
 * The expected grade is the lot's kind, and gradeOf answers with that same kind or "Không"; it
 * never proposes another grade.
 */
export function inKQ() {
  const table = printTable<Test>(
    [
      { head: 'Ngày', look: 'c', cell: ({ result }) => showDay(result.ngay) },
      { head: 'Hạng\ndự kiến', look: 'c', cell: ({ lot }) => lot.loai },
      { head: 'Lô KN', look: 'c', cell: ({ lot }) => lot.code },
      { head: 'Bồn số', look: 'c', cell: ({ lot }) => lot.bon },
      {
        head: 'Kết quả kiểm nghiệm',
        columns: [
          numberColumn('TSC', ({ result }) => result.tsc, 2),
          numberColumn('DRC', ({ result }) => result.drc, 2),
          numberColumn('Non', ({ result }) => nonRubber(result), 2),
          numberColumn('NH₃', ({ result }) => result.nh3, 3),
          numberColumn('PH', ({ result }) => result.ph, 2),
          numberColumn('VFA', ({ result }) => result.vfa, 3),
          numberColumn('KOH', ({ result }) => result.koh, 2),
          numberColumn('MST', ({ result }) => result.mst),
          numberColumn('Độ nhớt', ({ result }) => result.nhot),
        ],
      },
      { head: 'Đạt hạng', look: 'c', cell: gradeOf },
      { head: 'Ghi chú', cell: ({ result }) => (result.soCC ? `CC ${result.soCC}` : '') },
    ],
    testsOfMonth(),
  )
  return printForm('Phụ lục 3a15', 'BẢNG TỔNG HỢP KẾT QUẢ KIỂM NGHIỆM', ofMonth(), table, [
    'Lập bảng',
    'Trưởng phòng QLCL',
  ])
}

// ---- an export slip

const order = ({ chiThi, khachHang, hanGio, hanNgay, congNhan, kyMaHieu }: ExportSlip) => {
  // An empty text is replaced by dots as well as a missing one, leaving room to write by hand.
  const given = (value: string | null | undefined) => html`<b>${value || '……'}</b>`
  return html`<div class="text">
    Theo chỉ thị giao hàng số: ${given(chiThi)} &emsp;Chuẩn bị cho khách hàng: ${given(khachHang)}<br />
    Hoàn tất và giao hàng trước ${given(hanGio)} giờ, ngày ${given(showDay(hanNgay))}<br />
    Công nhân thực hiện: <b>${congNhan}</b><br />
    Nội dung ký mã hiệu (nếu có): ${kyMaHieu}
  </div>`
}

/**
 * Prints nothing for an unknown slip. A slip without rows still gives its order text and an empty
 * table.
 */
export function inXuat(id: string) {
  const slip = TabLyTam._xuat.find((one) => one.id === id)
  if (!slip) return
  const rows = slip.rows ?? []
  // The lot's present code is looked up by loId, and the code kept on the row serves only when
  // that lot is not found. Three columns stand before the mass, which is why the total row is
  // given 3.
  const columns: (Column<SlipRow> | ColumnGroup<SlipRow>)[] = [
    { head: 'Số xe', cell: ({ soXe }) => soXe },
    {
      head: 'Sản phẩm',
      columns: [
        { head: 'Loại', look: 'c', cell: ({ loai }) => loai },
        { head: 'Lô', look: 'c', cell: ({ loId, code }) => loById(loId)?.code ?? code },
      ],
    },
    numberColumn('Khối lượng tươi\n(kg)', ({ kg }) => kg, undefined, columnTotal(rows.map(({ kg }) => kg))),
    {
      head: 'Hình thức bao bì',
      columns: Object.entries(BAO_BI).map(([key, head]) => ({
        head,
        look: 'c',
        // One column for each packaging in BAO_BI; the row's key puts the mark in the matching
        // one, and a key outside the list marks none.
        cell: ({ baoBi }) => (baoBi === key ? 'x' : ''),
      })),
    },
    {
      head: 'Mô tả chi tiết',
      // Missing parts are dropped before joining, so no separator is left over when only one of
      // the two is present.
      cell: ({ moTa, mau }) => [moTa, mau && `Mẫu TC: ${mau}`].filter(Boolean).join(' · '),
    },
  ]
  return printForm(
    'Phụ lục 3h',
    'PHIẾU KIỂM TRA XUẤT HÀNG LATEX',
    `Số: ${slip.so ?? ''} — ngày ${showDay(slip.ngay)}`,
    [order(slip), printTable(columns, rows, ['Cộng', 3])],
    ['Nhân viên QLCL', 'Thủ kho KHVT', 'Bảo vệ', 'Tổ trưởng NLTP'],
  )
}

// inLo and inXuat need the id of their lot or slip, while the other two take their month from the
// workbook's day.
addToWorkbook({ inLo, inSN, inKQ, inXuat })
