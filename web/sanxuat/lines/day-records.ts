// The line records of the processing date, kept in step with other machines.
import { redraw } from '#components/screens'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { lineRecords, liveLists, processing } from '#sanxuat/processing/processing-state'
import { formOpen, isBatchStage, showStage } from '#sanxuat/processing/stage-in-view'
import { collection, db, query, where } from '#utils/db'
import { liveList } from '#utils/lists/live-list'
import { me } from '#utils/me'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'

/** Their dashboards are tables in which several records are typed at once. */
const TYPING_STAGES: readonly string[] = ['canmu', 'taohat', 'say']

/** Line records do not change in the page while somebody types in them. Who only watches sees them as they come. */
export const busyWithRecords = () =>
  formOpen() ||
  (me.writes &&
    TYPING_STAGES.includes(processing.stage) &&
    !(processing.stage === 'say' && processing.dryingTab === 'ho'))

/** Factory and day. */
let listed = ''

/** Line records of the processing date; a new date or factory replaces the former list. */
export async function loadLineRecords() {
  if (!processing.date || !modules.currentFactory) return
  const wanted = `${modules.currentFactory} ${processing.date}`
  if (liveLists.records?.live && listed === wanted) return
  liveLists.records?.stop()
  lineRecords.length = 0
  listed = wanted
  const ofDay = [where('factory', '==', modules.currentFactory), where('date', '==', processing.date)]
  const list = liveList<LineRecord>(query(collection(db, LINE_RECORDS), ...ofDay), {
    rows: lineRecords,
    keep: ({ deletedAt }) => !deletedAt,
    takes: ({ factory, date }, path) => path.startsWith(LINE_RECORDS) && `${factory} ${date}` === wanted,
    busy: busyWithRecords,
    changed(elsewhere) {
      if (elsewhere && !isBatchStage(processing.stage)) showStage()
      redraw()
    },
    failed(error) {
      console.error('[line records]', error)
      notify('Lỗi đồng bộ phiếu dây chuyền (mạng?) — giữ dữ liệu cũ.', 'error')
    },
  })
  liveLists.records = list
  await list.ready
}
