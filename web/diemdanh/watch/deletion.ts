// Administrators delete stored positions: first they count, then exactly what was counted goes, and a log keeps who did it.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { ask, openDialog } from '#components/dialog'
import { nameOfPerson } from '#records/personnel'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { myRecord } from '#diemdanh/page'
import { DELETION_LOG, GUARD_POINTS, GUARD_STATUS, GUARD_TRACKS, OWN_POINTS } from '#records/guards'
import { daysBetween, daysFrom, showDay, today } from '#utils/dates'
import { addDoc, collection, db, doc, type DocumentReference, getDocsFromServer, serverTimestamp } from '#utils/db'
import { inTransactions } from '#utils/documents/batches'
import { publish } from '#utils/modules'
import { compareText } from '#utils/text'
import { readMany } from '#utils/lists/whole-collection'
import { MOST_DAYS } from './constants'
import { leaveFullscreen } from './map'
import { clearSecurityPolylines } from './routes'
import { employeeLocations } from './state'

const BATCH_SIZE = 400
/**
 * The order of counting and of deletion. The current positions go last, so a failure in one of the
 * histories leaves them in place. Found takes its keys from here: another collection also needs a
 * query in findPositionRecords and a zero in the counts of remove.
 */
const order = [GUARD_TRACKS, GUARD_POINTS, OWN_POINTS, GUARD_STATUS] as const
type Found = Record<(typeof order)[number], DocumentReference[]>

/** The documents about one person, or about all with an empty id, in these days. */
export async function findPositionRecords(id: string, from: string, to: string): Promise<Found> {
  // Without an id there is no condition on the person, and the queries below reach everybody.
  const whose = id ? [['employeeId', '==', id] as const] : []
  const found: Found = { [GUARD_TRACKS]: [], [GUARD_POINTS]: [], [OWN_POINTS]: [], [GUARD_STATUS]: [] }
  const refs = async (name: string, ...where: Parameters<typeof readMany>[1] & object) =>
    (await readMany(collection(db, name), [...whose, ...where])).map((one) => doc(db, name, one.id))
  // One query for each day and collection, one after the other: three days make six queries, so a
  // long range takes time.
  for (const name of [GUARD_TRACKS, OWN_POINTS] as const)
    for (const day of daysFrom(from, to)) found[name].push(...(await refs(name, ['date', '==', day])))
  // These records carry a moment instead of a day, so the days are turned into moments at a fixed
  // +07:00, whatever zone the device is in. 23 December begins at 17:00 UTC on the 22nd, and the
  // last millisecond of the final day still belongs to it.
  const ends = [new Date(`${from}T00:00:00+07:00`), new Date(`${to}T23:59:59.999+07:00`)] as const
  found[GUARD_POINTS] = await refs(GUARD_POINTS, ['timestamp', '>=', ends[0]], ['timestamp', '<=', ends[1]])
  // A status is the present position and is not looked up by day. It is taken when today lies in
  // the range, so clearing an older period leaves people on the map. Its document id is the
  // person's id.
  if (from <= today() && today() <= to) {
    const { docs } = await getDocsFromServer(collection(db, GUARD_STATUS))
    found[GUARD_STATUS] = docs.filter((one) => !id || one.id === id).map(({ ref }) => ref)
  }
  return found
}

/**
 * Goes through the list in slices and reports the running total after each: 1000 records give 400,
 * 800, 1000. An error ends the loop, and the slices before it stay deleted. An empty list reports
 * nothing and returns 0.
 */
export async function deleteRecords(refs: readonly DocumentReference[], progress: (done: number) => void) {
  for (let at = 0; at < refs.length; at += BATCH_SIZE) {
    await inTransactions(db, refs.slice(at, at + BATCH_SIZE), (batch, ref) => batch.delete(ref))
    progress(Math.min(at + BATCH_SIZE, refs.length))
  }
  return refs.length
}

interface Choice {
  id: string
  from: string
  to: string
}

/**
 * The dialog lives on three variables: the choice, what was counted for it, and the text shown
 * below. Counting fills counted, which enables the delete button; deleting accepts it only while
 * its key still equals that of the choice.
 */
export async function deleteGpsHistoryToday() {
  await leaveFullscreen()
  const choice: Choice = { id: '', from: today(), to: today() }
  let counted: { found: Found; total: number; key: string } | undefined
  let result: unknown = nothing
  const key = () => JSON.stringify(choice)
  // Asked anew: on a slow network the list comes after the dialog, which would offer to delete those of everybody alone.
  const people = () => [...employeeLocations].sort((a, b) => compareText(a.name, b.name))
  // Someone who is not in the list of positions is shown by id.
  const nameOf = () => people().find(({ id }) => id === choice.id)?.name ?? (choice.id || 'TẤT CẢ nhân viên')
  const say = (text: unknown) => {
    result = text
    redraw()
  }
  // Leaves counted alone: remove compares the keys, so a choice that is changed and then changed
  // back still fits its count.
  const choose = (part: Partial<Choice>) => {
    Object.assign(choice, part)
    redraw()
  }

  async function count() {
    const { id, from, to } = choice
    // Dropped first, so that a refused range, an empty result or an error leaves nothing to delete
    // and the button disabled.
    counted = undefined
    if (!from || !to || from > to) return say('Khoảng ngày không hợp lệ (Từ ngày phải ≤ Đến ngày).')
    if (daysBetween(from, to) >= MOST_DAYS) return say('Mỗi lần xoá tối đa 92 ngày (3 tháng) — chia nhỏ khoảng ngày.')
    // Taken before the first wait, together with id, from and to. If the choice changes while the
    // counting runs, the result carries the old key and remove turns it down.
    const of = key()
    say('⏳ Đang đếm…')
    try {
      const found = await findPositionRecords(id, from, to)
      const total = order.reduce((sum, name) => sum + found[name].length, 0)
      if (!total) return say('Không có dữ liệu GPS nào trong khoảng này — không có gì để xoá.')
      counted = { found, total, key: of }
      const days = from === to ? `ngày ${showDay(from)}` : `${showDay(from)} → ${showDay(to)}`
      const live = found[GUARD_STATUS].length
      say(
        html`<strong>${nameOf()}</strong>, ${days}:
          <div>• Lộ trình dày: <strong>${found[GUARD_TRACKS].length}</strong> gói (mỗi gói ≤150 điểm)</div>
          <div>• Điểm vị trí: <strong>${found[GUARD_POINTS].length}</strong></div>
          <div>• Lịch sử: <strong>${found[OWN_POINTS].length}</strong></div>
          ${live ? html`<div>• Vị trí hiện tại: <strong>${live}</strong></div>` : nothing}
          <strong class="text-danger">Xoá rồi KHÔNG khôi phục được.</strong>`,
      )
    } catch (error) {
      console.error('[Xoá GPS] đếm lỗi', error)
      say(`Lỗi khi đếm: ${reasonOf(error)}`)
    }
  }

  /** False keeps the dialog open. */
  async function remove() {
    // The fields can change after a count. Deleting then would remove records other than those the
    // dialog now names, so a new count is demanded.
    if (!counted || counted.key !== key()) {
      counted = undefined
      say(html`Bấm <strong>Đếm</strong> lại trước khi xoá.`)
      return false
    }
    // These are the very references that were counted; nothing is queried again, so records stored
    // since then stay.
    const { found, total } = counted
    const [name, { from, to }] = [nameOf(), choice]
    const text = `XOÁ VĨNH VIỄN ${total} bản ghi GPS của ${name}\ntừ ${showDay(from)} đến ${showDay(to)}?\n\nKhông khôi phục được.`
    if (!(await ask({ title: 'Xóa lịch sử GPS', text, yes: 'Xóa vĩnh viễn', no: 'Giữ lại', danger: true })))
      return false
    // Raised after each finished slice, so the numbers hold even when a later one fails: with 1000
    // records and an error in the third slice, 800 stands here. The value handed over is a running
    // total and is therefore set, not added.
    const counts = { [GUARD_TRACKS]: 0, [GUARD_POINTS]: 0, [OWN_POINTS]: 0, [GUARD_STATUS]: 0 }
    let failure: unknown
    try {
      for (const kind of order)
        await deleteRecords(found[kind], (done) => {
          counts[kind] = done
          say(`⏳ Đang xoá ${kind}: ${done}/${found[kind].length}`)
        })
    } catch (error) {
      console.error('[Xoá GPS] lỗi', error)
      // Kept instead of thrown on, because the log has to be written before the failure is told.
      failure = error
    }
    // Used up either way: after a failure part of these references is gone, and another attempt
    // has to count first.
    counted = undefined
    const gone = Object.values(counts).reduce((sum, one) => sum + one, 0)
    if (gone) await writeLog(choice, name, counts) // also of what went before a failure
    if (failure) {
      // Compares the end of the code, so it fits with or without a service name in front.
      const refused = (failure as { code?: string }).code?.endsWith('permission-denied')
      const reason = refused ? 'Máy chủ từ chối — tài khoản không có quyền admin.' : `Lỗi khi xoá: ${reasonOf(failure)}`
      say(gone ? `${reason} (đã xoá được ${gone} bản ghi trước khi lỗi)` : reason)
      return false
    }
    // Reached when everything counted is gone: the drawn routes would show deleted points. After a
    // partial failure they stay, and so does the dialog.
    clearSecurityPolylines()
    showToast(`Đã xoá ${total} bản ghi GPS của ${name}`, 'success')
    return true
  }

  // body and disabled are functions, so each redraw reads the current choice, people, result and
  // count.
  openDialog({
    title: '🗑️ Xoá lịch sử di chuyển GPS',
    guard: false,
    body: () =>
      html`${selectField(
          'xgEmp',
          'Nhân viên',
          html`<option value="">TẤT CẢ nhân viên</option>
            ${people().map(
              ({ id, name, departmentName }) =>
                html`<option value=${id} ?selected=${id === choice.id}>${name} · ${departmentName}</option>`,
            )}`,
          (value) => choose({ id: value }),
          { look: 'mb-3' },
        )}
        <div class="row g-2 mb-3">
          <div class="col">
            <label class="form-label" for="xgTu">Từ ngày</label>
            ${dateField({ id: 'xgTu', value: choice.from, max: today(), change: (from) => choose({ from }) })}
          </div>
          <div class="col">
            <label class="form-label" for="xgDen">Đến ngày</label>
            ${dateField({ id: 'xgDen', value: choice.to, max: today(), change: (to) => choose({ to }) })}
          </div>
        </div>
        ${busyButton('Đếm', count, { id: 'xgDem', look: 'btn btn-outline-secondary', busy: 'Đang đếm…' })}
        <div id="xgKq" class="mt-3" role="status">${result}</div>`,
    save: { label: 'Xóa', id: 'xgXoa', danger: true, busy: 'Đang xóa…', run: remove, disabled: () => !counted },
  })
}

/**
 * Handles its own error: the records are already gone, and a failed log entry must not hide from
 * the administrator how the deletion went. Without a single person chosen the target is written as
 * ALL.
 */
async function writeLog({ id, from, to }: Choice, name: string, counts: Record<string, number>) {
  const { uid = '' } = myRecord() ?? {}
  try {
    await addDoc.later(collection(db, DELETION_LOG), {
      app: 'diemdanh',
      action: 'gps_history_delete',
      targetEmployeeId: id || 'ALL',
      targetEmployeeName: name,
      dateFrom: from,
      dateTo: to,
      counts,
      actorUid: uid,
      actorName: nameOfPerson(myRecord()),
      timestamp: serverTimestamp(),
    })
  } catch (error) {
    console.error('[Xoá GPS] không ghi được nhật ký:', error)
  }
}

publish({ deleteGpsHistoryToday })
