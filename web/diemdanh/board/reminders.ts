// The guards who must be reminded to install or update the application, as an Excel sheet.
import type { Tracked } from '#diemdanh/watch/core/entries'
import { saveStyled, type StyledColumn } from '#diemdanh/watch/styled-sheet'
import { showDayTime, thisMoment } from '#utils/dates'
import { settings } from '#utils/settings'
import { type AppInfo, type LatestApp, dayText } from './core/devices'

type Row = Tracked & { app: AppInfo }

/**
 * The colour hangs on the wording that appInfo puts into `text`: 'Cần cập nhật lên 2.4.10'
 * contains 'cập nhật' and gives FEF3C7. Whoever rewords those texts must change these tests too,
 * or the cell loses its fill.
 */
function fillOf(text: string | number) {
  const state = String(text)
  if (state.includes('app cũ')) return 'FFEDD5'
  if (state.includes('cập nhật')) return 'FEF3C7'
  return state === 'Chưa cài Dorvan Hiện trường' ? 'F1F5F9' : ''
}

/**
 * The order here is the order in the sheet. The first column numbers the rows from their index, so
 * the first row gets 1.
 */
const columns: readonly StyledColumn<Row>[] = [
  { title: 'STT', width: 6, value: (_, at) => at + 1 },
  { title: 'Họ và tên', width: 28, left: true, value: ({ name }) => name },
  { title: 'Đơn vị', width: 26, left: true, value: ({ departmentName }) => departmentName },
  { title: 'Điện thoại', width: 14, left: true, value: ({ phone }) => phone },
  { title: 'Tình trạng', width: 40, left: true, wrap: true, value: ({ app }) => app.text, fill: fillOf },
  { title: 'Phiên bản trên máy', width: 12, left: true, value: ({ app }) => app.v },
  { title: 'Máy', width: 22, left: true, value: ({ app }) => app.device },
  { title: 'Lần cuối thấy', width: 14, left: true, value: ({ app }) => dayText(app.at) },
]

/**
 * Nobody is filtered out here: the caller hands over just the guards to be reminded, each with its
 * `app` already worked out. Without a known release the title leaves out the newest version.
 */
export function saveReminders(rows: readonly Row[], latest: LatestApp | null) {
  const now = thisMoment()
  const newest = latest ? ` (bản mới nhất ${latest.v})` : ''
  return saveStyled(
    `Bao-ve-can-cai-app-${now.toISOString().slice(0, 10)}.xlsx`,
    'Can cai app',
    [
      `DANH SÁCH BẢO VỆ CẦN CÀI / CẬP NHẬT APP DORVAN HIỆN TRƯỜNG${newest}`,
      `Xuất lúc ${showDayTime(now)} · Tải app: ${settings.releaseSite}`,
    ],
    columns,
    rows,
  )
}
