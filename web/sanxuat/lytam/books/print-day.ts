// The printed forms of a day's books: trucks, feed tanks, machines, transfers, quality.
import { html } from 'lit-html'
import type { FeedBatch, TransferRow, TruckRow } from '#records/latex-workbook'
import { feedMass } from '#sanxuat/lytam/core/balance'
import { _xeTinh, transferTotals } from '#sanxuat/lytam/core/masses'
import { gioTuPhut, tongMay } from '#sanxuat/lytam/core/times'
import { dmy, dtn } from '#sanxuat/lytam/cells'
import { whenKnown } from '#sanxuat/lytam/parts'
import { type Column, number, printTable, total } from '#sanxuat/lytam/print/columns'
import { _in } from '#sanxuat/lytam/print/paper'
import { KINDS, N_MAY } from '#sanxuat/lytam/specification'
import { addToWorkbook, hang, TabLyTam } from '#sanxuat/lytam/workbook'

const ofDay = () => `Ngày ${dmy(TabLyTam._ngay)}`
/** The day stands in the first row only. */
const dayColumn = (head: string): Column<unknown> => ({
  head,
  look: 'c',
  cell: (_, place) => (place ? '' : dmy(TabLyTam._ngay)),
})
const inOrder = <Row extends { stt?: number | null }>(rows: Row[]) => rows.sort((a, b) => (a.stt ?? 0) - (b.stt ?? 0))

export function inXe() {
  const rows = inOrder(hang('xe'))
  const received = (row: TruckRow) => _xeTinh(row).nhan
  const table = printTable<TruckRow>(
    [
      dayColumn('Ngày'),
      { head: 'Đội\nS.xuất', cell: ({ doi }) => doi },
      { head: 'Điểm tiếp nhận', cell: ({ to }) => dtn(to) },
      { head: 'Xe\nsố', look: 'c', cell: ({ xe }) => xe },
      {
        head: 'Số lượng đội giao',
        columns: [
          number('(lít)', ({ lit }) => lit, undefined, total(rows.map(({ lit }) => lit))),
          number('(kg)', ({ kgGiao }) => kgGiao, undefined, total(rows.map(({ kgGiao }) => kgGiao))),
        ],
      },
      number('Cân lần 1\n(kg)', ({ can1 }) => can1),
      number('Cân lần 2\n(kg)', ({ can2 }) => can2),
      number('Nhà máy\nnhận (kg)', received, undefined, total(rows.map(received))),
      number('TSC', ({ tsc }) => tsc, 2),
      number('DRC', ({ drc }) => drc, 2),
      number('NH₃', ({ nh3 }) => nh3, 3),
      number('VFA', ({ vfa }) => vfa, 3),
      number('pH', ({ ph }) => ph, 2),
      number('KOH*', ({ koh }) => koh, 2),
      number('Mg*', ({ mg }) => mg),
      { head: 'Ghi chú', cell: ({ ghiChu }) => ghiChu },
    ],
    rows,
    ['Cộng', 4],
  )
  return _in('Phụ lục 3b', 'SỔ THEO DÕI CÂN XE – CHẤT LƯỢNG THEO XE', ofDay(), table)
}

export function inHo() {
  const trucks = hang('xe')
  const rows = hang('ho').sort((a, b) => Number(a.hoSo) - Number(b.hoSo))
  const table = printTable<FeedBatch>(
    [
      dayColumn('Ngày SX'),
      { head: 'Hồ\nsố', look: 'c', cell: ({ hoSo }) => hoSo },
      {
        head: 'Số lượng hồ tiếp liệu',
        columns: [
          number('Mủ nước\n(kg)', (batch) => feedMass(batch, trucks).kg, 0),
          number('Quy khô\n(kg)', (batch) => feedMass(batch, trucks).qk, 0),
        ],
      },
      number('TG\nkhuấy\n(phút)', ({ tgKhuayPh }) => tgKhuayPh),
      number('TG\nlắng\n(phút)', ({ tgLangPh }) => tgLangPh),
      {
        head: 'Lượng hóa chất thêm vào (lượng khô-kg)',
        columns: [
          number('Nước', ({ hc }) => hc?.nuoc),
          number('NH₃', ({ hc }) => hc?.nh3, 1),
          number('DAHP', ({ hc }) => hc?.dahp, 1),
          number('TMTD/\nZnO', ({ hc }) => hc?.tmtd, 2),
        ],
      },
      number('TG\nkhuấy\n(giờ)', ({ tgKhuayGio }) => tgKhuayGio, 1),
      number('TG\nlắng\n(giờ)', ({ tgLangGio }) => tgLangGio, 1),
      { head: 'TSC', columns: [number('TL', ({ tl }) => tl?.tsc, 2), number('NL', ({ nl }) => nl?.tsc, 2)] },
    ],
    rows,
  )
  return _in('Phụ lục 3c', 'SỔ TÍNH TOÁN – GHI NHẬN SỐ LIỆU TẠI HỒ TIẾP LIỆU, NẠP LIỆU', ofDay(), table)
}

export function inMay() {
  const machines = Array.from({ length: N_MAY }, (_, at) => TabLyTam._doc.may?.[at + 1]?.cyc ?? [])
  const longest = Math.max(0, ...machines.map((cycles) => cycles.length))
  const columns = machines.map((cycles, at) => {
    const all = tongMay(cycles)
    const worked = (cycle: number) => {
      const { bd, kt } = cycles[cycle] ?? {}
      if (!bd && !kt) return ''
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
        cell: (cycle) => `${cycle ? '' : `${dmy(TabLyTam._ngay)} — `}chu kỳ ${cycle + 1}`,
      },
      ...columns,
    ],
    Array.from({ length: longest }, (_, cycle) => cycle),
    ['Tổng', 1],
  )
  return _in('Phụ lục 3d', 'SỔ THEO DÕI VẬN HÀNH MÁY LY TÂM', ofDay(), table)
}

const turn: Column<TransferRow>['cell'] = ({ stt }, place) => stt ?? place + 1

export function inTC() {
  const table = printTable<TransferRow>(
    [
      { head: 'Thứ tự\nT.Chuyển', look: 'c', cell: turn },
      { head: 'Loại\nLatex', look: 'c', cell: ({ loai }) => loai },
      { head: 'Giờ đầy\nT.Chuyển', look: 'c', cell: ({ gioDay }) => gioDay },
      number('Sản lượng\n(Lít)', ({ lit }) => lit),
      number('NH₃ bổ\nsung (Kg)', ({ nh3BoSung }) => nh3BoSung, 1),
      number('Laurat 10%\n(Lít)', ({ laurat }) => laurat, 1),
      number('TMTD-ZnO\n25% (Kg)', ({ tmtd }) => tmtd, 2),
      {
        head: 'Kiểm tra NH₃',
        columns: [number('Lần 1', ({ nh3L1 }) => nh3L1, 3), number('Lần 2', ({ nh3L2 }) => nh3L2, 3)],
      },
      { head: 'Bồn trữ', look: 'c', cell: ({ bonTT }) => bonTT },
      { head: 'Ca trưởng\n(Ký bàn giao)', cell: ({ caTruong }) => caTruong },
    ],
    inOrder(hang('tc')),
  )
  return _in('Phụ lục 4b', 'PHIẾU BÁO THÀNH PHẨM NHẬP KHO', ofDay(), table)
}

export function inNH3() {
  const table = printTable<TransferRow>(
    [
      dayColumn('Ngày\nkiểm tra'),
      { head: 'Số TT mẫu\nkiểm tra', look: 'c', cell: turn },
      number('TSC kiểm tra theo\nphương pháp nhanh', ({ tscNhanh }) => tscNhanh, 2),
      { head: '% NH₃ kiểm tra', columns: [number('Lần 1', ({ nh3L1 }) => nh3L1, 3)] },
      { head: '% NH₃ kiểm tra', columns: [number('Lần 2', ({ nh3L2 }) => nh3L2, 3)] },
      { head: 'Ghi chú', cell: ({ ghiChu }) => ghiChu },
    ],
    inOrder(hang('tc')),
  )
  return _in('Phụ lục 3g', 'SỔ THEO DÕI KIỂM TRA NHANH NH3 TẠI BỒN TRUNG CHUYỂN', ofDay(), table, null, true)
}

export function inCL() {
  const transfers = hang('tc')
  const rows = KINDS.map((kind) => ({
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
          number('Lít', ({ made }) => made.lit),
          number('Kg', ({ made }) => made.kg),
        ],
      },
      number('%Laurat/\nlatex', ({ made }) => made.pLau, 4),
      number('%TMTD-\nZnO/latex', ({ made }) => made.pTm, 4),
      { head: 'Bồn tồn\ntrữ', look: 'c', cell: ({ made }) => made.bon.join(', ') },
      { head: 'Ngày\nsản xuất', look: 'c', cell: () => dmy(TabLyTam._ngay) },
      number('pH', ({ result }) => result?.ph, 2),
      number('Mg', ({ result }) => result?.mg),
      number('VFA', ({ result }) => result?.vfa, 3),
      number('KOH', ({ result }) => result?.koh, 2),
      number('NH₃', ({ result }) => result?.nh3, 3),
      number('TSC', ({ result }) => result?.tsc, 2),
      number('DRC', ({ result }) => result?.drc, 2),
      number('MST', ({ result }) => result?.mst),
    ],
    rows,
  )
  return _in('Phụ lục 3e', 'SỔ KIỂM TRA CHẤT LƯỢNG MỦ LY TÂM HÀNG NGÀY', ofDay(), table)
}

const forms = { inXe, inHo, inMay, inTC, inNH3, inCL }
addToWorkbook(Object.fromEntries(Object.entries(forms).map(([name, print]) => [name, whenKnown(print)])))
