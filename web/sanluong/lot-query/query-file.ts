// The result of a query as a workbook: what the statistics show, and always every lot.
import { showAlert } from '#components/dialog'
import { isExcelReady } from '#sanluong/excel-ready'
import { SchemaRender } from '#sanluong/lots/lot-schema'
import { type PlainSheet, saveSheets } from '#utils/papers/excel'
import { readNumber, round } from '#utils/numbers'
import { groupingField, groupLots } from './core/lot-query'
import { lotsNow, queryTab } from './lot-query'
import { lotColumns, fieldValue } from './query-list'

/**
 * No query yet and a query that found nothing end in the same alert, so a workbook has at least
 * one lot.
 */
export async function exportXlsx() {
  if (!(await isExcelReady('Chưa tải xong thư viện Excel.'))) return
  const { found } = queryTab
  if (!found?.length) return showAlert('Chưa có kết quả để xuất.')
  const sheets: PlainSheet[] = []
  // Chosen from all lots, as on the screen, so that sheet and table group by the same field. In
  // the list view this is false and `ThongKe` is left out.
  const field = queryTab.statistics && groupingField(lotsNow(), queryTab.criteria)
  if (field) {
    const groups = groupLots(found, field.k).map(({ label, n, ha }) => [label, n, round(ha, 2)])
    sheets.push({ name: 'ThongKe', rows: [[field.n, 'Số lô', 'Diện tích (ha)'], ...groups] })
  }
  // The two areas at the end must stay in the order in which each row below adds them.
  const head = [...lotColumns.map(({ n }) => n), 'DT sổ kiểm kê (ha)', 'DT bản đồ (ha)']
  const lots = found.map((lot) => [
    ...lotColumns.map((one) => {
      // Numbers and years go in as numbers, other fields as the text people read.
      const value = fieldValue(lot, one.k)
      return one.t === 'num' || one.t === 'year' ? readNumber(value) : SchemaRender.fmt(one, value)
    }),
    readNumber(lot.dienTich) || null,
    round(lot._mapArea, 2) || null,
  ])
  sheets.push({ name: 'DanhSachLo', rows: [head, ...lots] })
  await saveSheets(sheets, 'TraCuuLo.xlsx')
}
