// `SanluongDashDatDai`: land and garden of the company at a glance. It counts what the other tabs hold, and leads there.
import { getPlots } from '#sanluong/page'
import { showAlert } from '#components/dialog'
import { redraw } from '#components/screens'
import { LOT_CONDITIONS, type LotCondition } from '#records/lot-conditions'
import { type LotVisit, GARDEN_VISITS } from '#records/lot-visits'
import { doiName, toName } from '#sanluong/core/names'
import { SanluongSoDat } from '#sanluong/land-titles/land-titles'
import { keptLots } from '#sanluong/lots/kept-lots'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { wholeInventories } from '#sanluong/overview/core/overview-rows'
import { loadLoYield, lotYields } from '#sanluong/yield/lot-yield'
import { addDays, today } from '#utils/dates'
import { collection, db } from '#utils/db'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { publish } from '#utils/modules'
import { readMany, type Conditions } from '#utils/lists/whole-collection'
import { type MissingBoundary, missingBoundaries, requirement } from './core/missing-boundaries'

export const lotsNow = keptLots((lots) => lots)

export const summaryState = {
  loaded: false,
  loading: false,
  /** Visits of the last 30 days; undefined when they could not be read. */
  visits: undefined as Pick<LotVisit, 'ketLuan'>[] | undefined,
  /** Undefined until they have been read. */
  conditions: undefined as LotCondition[] | undefined,
}
export const visitsSince = () => addDays(today(), -30)

const failed = (error: unknown) => console.warn('[DashDatDai]', error)

/** After a failure the next call reads again. Only the newest inventory of the garden is shown: as a rule it is no older. */
async function readConditions(force: boolean) {
  if (summaryState.conditions && !force) return
  const read = async (...since: Conditions) =>
    (await readMany<LotCondition>(collection(db, LOT_CONDITIONS), since)).map(({ data }) => data)
  const latest = await read(['asOf', '>=', addDays(today(), -800)])
  summaryState.conditions = wholeInventories(latest, lotsNow().size).length ? latest : await read()
}

/** Undefined while there is no yield table, or no map: without it every lot would lack its boundary. */
export function missingBoundariesNow(): MissingBoundary[] | undefined {
  const { table } = lotYields
  return Object.keys(table).length && getPlots().length
    ? missingBoundaries(lotsNow(), table, { doiName, toName, keyOf: lotKeyNow })
    : undefined
}

export const SanluongDashDatDai = {
  /** A name that others call; nothing is left to set up. */
  init: () => SanluongDashDatDai,
  async open(force = false) {
    if (!Object.keys(lotYields.table).length) loadLoYield().then(redraw, failed)
    if (summaryState.loaded && !force) {
      // A title was changed since, and its list could not be read again.
      if (!SanluongSoDat.isLoaded()) SanluongSoDat.load().then(redraw, failed)
      return redraw()
    }
    summaryState.loading = true
    redraw()
    const visits = readMany<LotVisit>(collection(db, GARDEN_VISITS), [['ngay', '>=', visitsSince()]])
    await Promise.all([
      SanluongSoDat.load(force).catch(failed),
      readConditions(force).catch(failed),
      visits.then((found) => (summaryState.visits = found.map(({ data }) => data)), failed),
    ])
    Object.assign(summaryState, { loaded: true, loading: false })
    redraw()
  },
  render: redraw,

  async xuatThieuRanh() {
    const rows = missingBoundariesNow()
    if (!rows?.length) return showAlert('Không có lô nào có sản lượng mà chưa có ranh.')
    const sum = (name: 'dt' | 'qk') => rows.reduce((total, row) => total + row[name], 0)
    const { asOf } = lotYields
    await BaoCaoExcel.xuat({
      tenTep: 'Lo_co_san_luong_chua_co_ranh.xlsx',
      sheet: 'LoChuaCoRanh',
      huong: 'ngang',
      tieuDe: 'DANH SÁCH LÔ CÓ SẢN LƯỢNG MÀ CHƯA CÓ RANH TRÊN BẢN ĐỒ',
      phuDe: `Sản lượng quy khô lũy kế năm${asOf && ` đến ngày ${asOf}`} · phục vụ truy xuất nguồn gốc EUDR`,
      donVi: 'Đơn vị tính: kg quy khô',
      cot: [
        { ten: 'STT', rong: 5, kieu: 'stt' },
        { ten: 'Mã lô', rong: 13, kieu: 'ma' },
        { ten: 'Lô', rong: 8, kieu: 'ma' },
        { ten: 'Đội', rong: 22, kieu: 'chu' },
        { ten: 'Điểm tiếp nhận', rong: 20, kieu: 'chu' },
        { ten: 'Diện tích (ha)', rong: 11, kieu: 'so2' },
        { ten: 'Quy khô (kg)', rong: 13, kieu: 'so' },
        { ten: 'Yêu cầu EUDR', rong: 30, kieu: 'chu', xuong: true },
      ],
      dong: rows.map((row, at) => [
        at + 1,
        row.code,
        row.ten,
        row.doi,
        row.to,
        row.dt,
        row.qk,
        requirement(row).join(''),
      ]),
      tong: { nhan: `TỔNG CỘNG (${rows.length} lô)`, gia: [null, null, null, null, null, sum('dt'), sum('qk'), null] },
      ghiChu: [
        'Quy tắc EUDR (Quy định (EU) 2023/1115): lô từ 4 ha trở lên phải có ranh giới (đa giác); lô dưới 4 ha được dùng 1 điểm toạ độ.',
        'Mủ của các lô trên đưa vào lô hàng thì Bản kê khai DDS bị đánh giá rủi ro cao và không xuất được tệp GeoJSON.',
      ],
      ky: ['NGƯỜI DUYỆT', 'NGƯỜI LẬP BIỂU'],
    })
  },
}

publish({ SanluongDashDatDai })
