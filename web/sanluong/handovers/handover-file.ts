// The hand-overs of a day as an Excel file.
import { showAlert } from '#components/dialog'
import { LOAI } from '#records/weighings'
import { teamName, pointName } from '#sanluong/core/names'
import { saveSheet } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { round } from '#utils/numbers'
import { answerCells } from './handover-answers'
import { shownRows, handoverTab } from './handover-state'

/**
 * Split at '|' into 26 headings that must keep the order of the cells below: six of the trip, four
 * kinds, two measures, eight by certificate, two of status and four from `answerCells`.
 */
const HEAD =
  'Ngày|Ký hiệu|Biển số|Đội|Điểm tiếp nhận|Chuyến|Nước|Chén|Đông|Dây|TSC nước|Amoniac|Nước PEFC|Nước CS|Chén PEFC|Chén CS|Đông PEFC|Đông CS|Dây PEFC|Dây CS|Chứng chỉ|Khớp WEX|Tài xế nhận|Tài xế|Giờ ký|Thực nhận / lý do'

export async function giaoxeExport() {
  const rows = shownRows()
  if (!rows.length) return showAlert('Không có dữ liệu để xuất.')
  const { day, unanswered } = handoverTab
  // PEFC and CS alternate within each kind, as the headings do. A `tsc` of 0 goes out as null.
  // `unanswered` makes the driver's columns say that answers could not be read, instead of that
  // they are awaited.
  const cells = rows.map((row) => [
    day,
    row.code,
    row.plate,
    teamName(row.idphongban),
    pointName(row.idbophan),
    row.trip,
    ...LOAI.map((kind) => round(row.kg[kind], 2)),
    row.tsc || null,
    round(row.ammonia, 2),
    ...LOAI.flatMap((kind) => [round(row.pefc[kind], 2), round(row.cs[kind], 2)]),
    row.mix,
    row.matched ? 'Khớp' : 'Chưa',
    ...answerCells(row, unanswered),
  ])
  await saveSheet([HEAD.split('|'), ...cells], 'GiaoXe', `Giao_xe_${day}.xlsx`)
}

publish({ giaoxeExport })
