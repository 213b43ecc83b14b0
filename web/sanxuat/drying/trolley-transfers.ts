// Trolleys come into the drying section from the crumbing of the record, or from other records of the day.
import { stillInOven, type TransferTrolley, transferableTrolleys } from '#sanxuat/crumbing/core/filled-trolleys'
import { productionDay } from '#sanxuat/lines/core/line-days'
import { openedSheet } from '#sanxuat/processing/form-rows'
import { fieldText } from '#sanxuat/processing/form-state'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { numberingOfForm, recordsBeside } from './drying-neighbours'
import { crumbedHere, rowOf, dryingRows } from './drying-sheet'

/**
 * Read afresh at each call, so a trolley pushed a moment ago already counts as being here.
 */
const here = () => dryingRows().map(({ trolleyNo }) => trolleyNo)

/**
 * Built anew at each call from the neighbouring records and the table as it stands, with nothing
 * cached. A sheet opened as a batch gets an empty list, so acceptTransferTrolley finds nothing
 * there either.
 */
export const getTransferableTrolleys = (): TransferTrolley[] =>
  openedSheet.batch
    ? []
    : transferableTrolleys(
        recordsBeside(),
        {
          recordId: openedSheet.record?.id,
          factory: modules.currentFactory ?? '',
          day: fieldText('lineRecordProductionDate'),
          worked: productionDay({
            taodongDate: fieldText('lineRecordTaodongDate'),
            shiftStartDate: fieldText('lineRecordShiftStartDate'),
          }),
        },
        here(),
      )

export function acceptTransferTrolley(trolleyNo: number, fromRecordId: string) {
  // Looked up again at the moment of acceptance, since the offer on screen may be older than the
  // table. Number and record must both match: trolley 5 of one record is not trolley 5 of another.
  const found = getTransferableTrolleys().find(
    (one) => one.trolleyNo === trolleyNo && one.fromRecordId === fromRecordId,
  )
  if (!found) return notify('Thùng không còn khả dụng', 'warning')
  const { fromDCLine, muongs, xhTime } = found
  dryingRows().push(rowOf({ trolleyNo, muongNos: muongs, xhTime, transferred: true, fromRecordId, fromDCLine }))
  notify(`Nhận thùng #${trolleyNo} từ ${fromDCLine}`, 'success')
}

/** Every trolley that crumbing filled and that is not in another oven. */
export function autoPopulateDryingTrolleys() {
  // Compared as numbers, because the default sort goes by text and would put 10 before 9.
  const filled = [...crumbedHere().keys()].sort((one, other) => one - other)
  if (!filled.length) return notify('Chưa có dữ liệu thùng sấy từ Bước 5', 'warning')
  const known = new Set(here())
  const elsewhere = stillInOven(recordsBeside(), numberingOfForm())
  // With 1, 2, 3 and 4 filled, 1 in the table and 3 in another oven, missing is 2, 3, 4, skipped
  // is 3 and added is 2, 4.
  const missing = filled.filter((number) => !known.has(number))
  const skipped = missing.filter((number) => elsewhere.has(number))
  const added = missing.filter((number) => !elsewhere.has(number))
  for (const trolleyNo of added) dryingRows().push(rowOf({ trolleyNo }))
  // The set of known numbers was taken before the rows were pushed, so its size is the count of
  // old trolleys in both messages.
  if (!missing.length) return notify(`Tất cả ${known.size} thùng đã có trong bảng`, 'info')
  if (!skipped.length) return notify(`Thêm ${added.length} thùng mới (giữ nguyên ${known.size} thùng cũ)`, 'success')
  const list = skipped.map((number) => `#${number} (đang trong lò, chưa ra)`).join(', ')
  notify(`Thêm ${added.length} thùng mới. Bỏ qua ${skipped.length} thùng đang trong lò: ${list}`, 'warning')
}

publish({ getTransferableTrolleys, acceptTransferTrolley, autoPopulateDryingTrolleys })
