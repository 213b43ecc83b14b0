// Units and reception points that go: only where nobody works any more, and whoever deletes reads what stays behind.
import { ask, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { COL } from '#records/garden'
import { RECEPTION_PLACES } from '#records/reception-places'
import { STATION_ACCOUNTS, type StationAccount } from '#records/stations'
import { FORMER_UNITS, type Unit, isProductionTeam } from '#records/units'
import { loadLo, loadMaster, loadPc, readNow } from '#sanluong/catalogs'
import { receptionPointOf, unitOf } from '#sanluong/core/names'
import { ALLDOIS, ENDED_TEAMS, LOS, PCS, refill, TOS, ENDED_POINTS, unreadCatalogs, WORKERS } from '#sanluong/page'
import { countPanels } from '#sanluong/panels/core/panel-code'
import { guardEdit } from '#sanluong/rights'
import { thisMoment } from '#utils/dates'
import {
  collection,
  db,
  doc,
  type DocumentReference,
  getDocFromServer,
  getDocsFromServer,
  query,
  runTransaction,
  where,
} from '#utils/db'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { pointLabel } from '#utils/map/reception-points'

import { unitsChanged, countSlipsOf } from './unit-forms'

/** Reads who still belongs there; what could not be read must not pass for empty. */
async function knowsWhoIsThere() {
  // The flags tested next are only worth reading once this wait is over, since the three loads
  // decide what is still unread.
  await readNow(loadMaster, loadPc, loadLo)
  // All five lists count: one unread among them would make a filter in the callers find nobody,
  // and an empty result there is what permits the deletion.
  if (!(['doi', 'to', 'workers', 'phancao', 'lo'] as const).some((catalog) => unreadCatalogs.has(catalog))) return true
  await showAlert('Chưa đọc được đủ danh mục công nhân và phần cạo nên chưa xóa. Kiểm tra mạng rồi thử lại.')
  return false
}

/** Never without a network: nobody knows then who has come meanwhile. */
const deleteAll = (gone: DocumentReference[], team?: Unit) =>
  runTransaction(db, async (transaction) => {
    // Everything goes in one transaction, so a unit never disappears while some of its points
    // remain, or the reverse.
    for (const one of gone) transaction.delete(one)
    if (!team) return
    const { idphongban, ten_doi = '', prefix = '', tenCu = [] } = team
    const stamps = { deletedAt: thisMoment().toISOString(), deletedBy: me.id }
    // The entry sits under the unit's own key and is merged, so the entries of units deleted
    // earlier stay in the same document.
    const map = { [idphongban]: { ten_doi, prefix, tenCu, ...stamps } }
    transaction.set(doc(db, COL.config, FORMER_UNITS), { map }, { merge: true })
  })

const sure = (name: string, what: string, left = '') =>
  ask({
    title: `XÓA ${name}?`,
    text: ['Không khôi phục được.', left].filter(Boolean).join('\n'),
    yes: `Xóa ${what}`,
    no: 'Giữ lại',
    danger: true,
  })

/** Lots and weighings that name the unit or point: they stay, and name nobody afterwards. */
async function leftBehind(field: 'idphongban' | 'idbophan', code: string) {
  // Lots are counted in the list that knowsWhoIsThere has just had read, slips on the server.
  const lots = LOS.filter((lot) => lot[field] === code).length
  const count = await countSlipsOf(field, code)
  // A zero is falsy and drops out: 3 lots and 12 slips give "3 lô và 12 phiếu cân", 3 lots alone
  // give "3 lô", and nothing at all gives an empty text, which callers take as no remark.
  const found = [lots && `${showNumber(lots)} lô`, count && `${showNumber(count)} phiếu cân`]
    .filter(Boolean)
    .join(' và ')
  return found && `Còn ${found} ghi ở đây: chúng được giữ, nhưng không còn thuộc đơn vị nào trong danh mục.`
}

/** Their stations would go on weighing for a point that is no more. Only who keeps the accounts may read them. */
async function stationsOf(point: string) {
  const own = query(collection(db, STATION_ACCOUNTS), where('defaultTo', '==', point))
  // A refused or failed read counts as no stations: the remark is then missing, but the deletion
  // can go on.
  const { docs } = await getDocsFromServer(own).catch(() => ({ docs: [] }))
  const names = docs.flatMap((one) => ((one.data() as StationAccount).deleted ? [] : one.id))
  return names.length ? `Tài khoản trạm cân ${names.join(', ')} còn mặc định cân cho điểm này: đổi sang điểm khác.` : ''
}

/** Drivers would be led there. */
const hasPlace = async (point: string) => (await getDocFromServer(doc(db, RECEPTION_PLACES, point))).exists()
const placesLeft = (where: string) => `Dẫn đường vẫn đưa tài xế đến ${where}: gỡ toạ độ ở Bản đồ vườn cây.`

/**
 * Refusals come first (right, catalogs, workers, panels), then the remarks are gathered for one
 * question, then the transaction runs. The lists in memory change only after it has succeeded.
 */
export async function deleteDoi(code: string) {
  if (!guardEdit() || !unitOf(code) || !(await knowsWhoIsThere())) return
  // Looked up a second time because the catalogs were read in between, and somebody else may have
  // deleted the unit by then.
  const gone = unitOf(code)
  if (!gone) return
  const name = gone.ten_doi || code
  const points = TOS.filter(({ idphongban }) => idphongban === code)
  const codes = new Set(points.map(({ idbophan }) => idbophan))
  // A worker counts through his unit or through one of its points, so one whose two fields
  // disagree still blocks the deletion. Archived workers are not filtered out.
  const workers = WORKERS.filter(({ idphongban, idbophan = '' }) => idphongban === code || codes.has(idbophan)).length
  if (workers)
    return showAlert(
      `Không xóa được "${name}": còn ${workers} công nhân gán đơn vị này (kể cả lưu trữ). Chuyển họ sang đơn vị khác trước.`,
    )
  // Only production teams are asked for panels; for other units the number is 0 without a look at
  // the list.
  const panels = isProductionTeam(gone) ? countPanels(PCS.filter(({ idphongban }) => idphongban === code)) : 0
  if (panels) return showAlert(`Không xóa được đội: còn ${panels} phần cạo. Xử lý phần cạo trước.`)
  // The first result is the text about lots and slips; the rest follow the order of the points, so
  // placed[at] belongs to points[at].
  const [left, ...placed] = await Promise.all([
    leftBehind('idphongban', code),
    ...points.map(({ idbophan }) => hasPlace(idbophan)),
  ])
  const led = points.flatMap(({ idbophan, ten_to }, at) => (placed[at] ? [pointLabel(ten_to) || idbophan] : []))
  const withPoints = `Đơn vị "${name}" có ${points.length} điểm tiếp nhận${left ? '' : ' (rỗng)'}. Xóa đơn vị sẽ xóa luôn các điểm tiếp nhận này.`
  const notes = [points.length && withPoints, left, led.length && placesLeft(led.join(', '))]
  if (!(await sure(`đơn vị "${name}"`, 'đơn vị', notes.filter(Boolean).join('\n')))) return
  try {
    // Documents are addressed by their id, not by the code that the lists are filtered with.
    const all = [...points.map(({ id }) => doc(db, COL.to, id)), doc(db, COL.doi, gone.id)]
    // Only a production team is handed on, so only such a unit leaves an entry among the former
    // ones.
    await deleteAll(all, isProductionTeam(gone) ? gone : undefined)
  } catch (error) {
    return notify(`Lỗi xóa đơn vị: ${reasonOf(error)}`, 'error')
  }
  // Entries with the same codes are taken out first, so a point that was closed before is not
  // listed twice. nextPointCode counts this list too, which keeps the numbers used up.
  refill(ENDED_POINTS, [...ENDED_POINTS.filter(({ idbophan }) => !codes.has(idbophan)), ...points])
  refill(
    TOS,
    TOS.filter(({ idbophan }) => !codes.has(idbophan)),
  )
  if (isProductionTeam(gone)) refill(ENDED_TEAMS, [...ENDED_TEAMS, gone])
  refill(
    ALLDOIS,
    ALLDOIS.filter(({ id }) => id !== gone.id),
  )
  unitsChanged()
  notify(`Đã xóa đơn vị "${name}".`, 'success')
}

/**
 * Works like deleteDoi for a single point, but leaves no entry among the former units and also
 * names the stations that still weigh for it.
 */
export async function deleteTo(code: string) {
  if (!guardEdit() || !receptionPointOf(code) || !(await knowsWhoIsThere())) return
  const gone = receptionPointOf(code)
  if (!gone) return
  const name = pointLabel(gone.ten_to) || code
  const workers = WORKERS.filter(({ idbophan }) => idbophan === code).length
  // Who goes first leaves his panels behind without a tapper.
  const order = LOS.some(({ idbophan }) => idbophan === code)
    ? '\nChuyển lô của điểm này trước (Danh mục lô), người cạo sau: như vậy họ giữ phần cạo của mình.'
    : ''
  if (workers) return showAlert(`Không xóa được "${name}": còn ${workers} công nhân. Chuyển họ trước.${order}`)
  const panels = countPanels(PCS.filter(({ idbophan }) => idbophan === code))
  if (panels) return showAlert(`Không xóa được điểm tiếp nhận: còn ${panels} phần cạo.`)
  // The three checks run side by side; whichever has nothing to say yields a falsy value and is
  // filtered out of the question.
  const left = await Promise.all([
    leftBehind('idbophan', code),
    stationsOf(code),
    hasPlace(code).then((is) => is && placesLeft('điểm này')),
  ])
  if (!(await sure(`"${name}"`, 'điểm tiếp nhận', left.filter(Boolean).join('\n')))) return
  try {
    await deleteAll([doc(db, COL.to, gone.id)])
  } catch (error) {
    return notify(`Lỗi xóa điểm tiếp nhận: ${reasonOf(error)}`, 'error')
  }
  refill(ENDED_POINTS, [...ENDED_POINTS.filter(({ idbophan }) => idbophan !== code), gone])
  refill(
    TOS,
    TOS.filter(({ id }) => id !== gone.id),
  )
  unitsChanged()
  notify(`Đã xóa "${name}".`, 'success')
}

publish({ deleteDoi, deleteTo })
