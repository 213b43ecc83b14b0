// A compartment that is used up is closed with all its campaigns, and opened again for corrections. Lots stay as they are.
import { showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { BLENDING, type BlendingTank, type Tank, type TankStatus } from '#records/blending'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { logChange } from '#sanxuat/audit'
import { LineRecordProcessor } from '#sanxuat/lines/line-record-processor'
import { SxPerm } from '#sanxuat/perm'
import { lossOnClosing } from './compartment-balance'
import { compartmentOf, compartmentRow } from '#sanxuat/lines/line-compartment'
import { collection, db, doc, getDocsFromServer, query, runTransaction, where } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { deleteLineRecord } from '#sanxuat/processing/record-removal'
import { showStage } from '#sanxuat/processing/stage-in-view'
import { coagulumLines } from '#sanxuat/stages'
import { thisMoment } from '#utils/dates'
import { changed } from '#utils/news'

/**
 * Gives undefined when there is no coagulum line. Reopening and deleting then leave out their test
 * of the line, so that campaigns of whatever line match.
 */
const firstLine = () => coagulumLines()[0]?.id

/** Of all days: the server knows them better than the page. */
async function campaignsOf(compartment: string): Promise<LineRecord[]> {
  // The read goes past the local cache and fails without a network, which makes the whole move
  // fail. A Firestore transaction in the browser reads single documents and no queries, so this
  // list only supplies the ids that move reads again.
  const { docs } = await getDocsFromServer(
    query(collection(db, LINE_RECORDS), where('storageCompartment', '==', compartment)),
  )
  // The id is set after the spread, so the id of the document wins over a field of that name
  // inside it.
  return docs.map((one) => ({ ...one.data(), id: one.id }) as LineRecord).filter(({ deletedAt }) => !deletedAt)
}

/**
 * What sets closing and reopening apart; move does the rest for both. Both functions may run more
 * than once, because Firestore repeats a transaction on a conflict, so they should work out their
 * answer from the arguments and change nothing outside.
 */
interface Change {
  compartment: string
  next: (status: TankStatus) => TankStatus
  /** What a campaign gets; undefined for one that stays as it is. */
  change: (record: LineRecord, bin: Tank) => Partial<LineRecord> | undefined
}

/** Compartment and campaigns change together or not at all. Answers how many campaigns did. */
async function move({ compartment, next, change }: Change): Promise<number> {
  const ref = doc(db, BLENDING, compartment)
  const updatedAt = thisMoment().toISOString()
  const done = await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(ref)).data() as BlendingTank | undefined
    // Thrown inside the transaction, so neither the compartment nor a campaign is written. The
    // caller's catch turns it into the message on the screen.
    if (!stored || stored.deletedAt) throw new Error('ngăn này đã bị xóa trên máy khác.')
    const bin = { ...stored, id: compartment }
    const changes: [string, Partial<LineRecord>][] = []
    // Whoever opens a campaign writes the compartment, too: one that is begun meanwhile is not missed.
    for (const { id } of await campaignsOf(compartment)) {
      // Read again through the transaction: the decision rests on the record as it is now, and a
      // write by someone else before the commit makes the transaction start over.
      const record = (await transaction.get(doc(db, LINE_RECORDS, id))).data() as LineRecord | undefined
      const fields = record && !record.deletedAt && change({ ...record, id }, bin)
      if (fields) changes.push([id, fields])
    }
    // A compartment without a status counts as filling. The comparison uses the raw stored value,
    // so a missing status is written too: on reopening, undefined becomes 'filling' and differs
    // from undefined.
    const status = next(stored.status ?? 'filling')
    if (status !== stored.status) transaction.update(ref, { status, updatedAt })
    // The saves wait until the loop has read every campaign, because Firestore refuses a read that
    // follows a write in the same transaction.
    for (const [id, fields] of changes) await LineRecordProcessor.saveRecord(fields, id, me.record, { transaction, id })
    // The result is handed back and not collected outside, so that a repeated attempt leaves no
    // count of the earlier one behind.
    return { count: changes.length, status, before: stored.status }
  })
  // The page's own copy follows by hand, so that the redraw below shows the new status without
  // waiting for news from the database.
  const held = modules.EudrBlending?.getById(compartment) as Tank | undefined
  if (held) held.status = done.status
  changed('tanks')
  changed('compartments')
  // An unchanged status leaves no entry in the log, even if campaigns were changed. Nothing waits
  // for the log.
  if (done.status !== done.before)
    void logChange('update', BLENDING, compartment, { status: done.before }, { status: done.status })
  showStage('say')
  redraw()
  return done.count
}

export async function closeCompartment(compartment: string): Promise<void> {
  if (!compartment) return notify('Ngăn không xác định', 'warning')
  if (!SxPerm.guard('mes', 'edit', 'say')) return
  const question =
    'Đóng ngăn này? Ngăn "Đã xong" sẽ KHÔNG còn hiện để tạo đợt mới. Chỉ đóng khi đã rút hết nguyên liệu (phần còn dư sẽ tính là hao hụt).'
  // The loss only adds a paragraph to the question. If it cannot be worked out the text is empty,
  // and the filter below drops it.
  const loss = await lossOnClosing(compartment).catch(() => '') // without a network it cannot be closed anyhow
  if (!(await showConfirm([question, loss].filter(Boolean).join('\n\n')))) return
  try {
    // Taken once, before the transaction, so that all campaigns closed together carry the same
    // time.
    const nganClosedAt = thisMoment().toISOString()
    await move({
      compartment,
      // Closing does not look at the status before. For a compartment that is done already nothing
      // is written to it, but campaigns still open are closed.
      next: () => 'done',
      // A campaign that was closed earlier gives undefined and so keeps its first closing time.
      change: ({ lineGroup, nganClosed }) =>
        lineGroup === 'muTap' && !nganClosed ? { nganClosed: true, nganClosedAt } : undefined,
    })
    notify('Đã đóng ngăn', 'success')
  } catch (error) {
    console.error('[compartment]', error)
    notify(`Lỗi đóng ngăn: ${reasonOf(error)}`, 'error')
  }
}

export async function reopenCompartment(compartment: string): Promise<void> {
  if (!compartment) return notify('Ngăn không xác định', 'warning')
  if (!SxPerm.guard('mes', 'edit', 'say')) return
  const question =
    'Mở lại ngăn này? Ngăn quay về "Đầy", các đợt của ngăn hiện lại ở bước Gia Công & Sấy để sửa/thêm thùng. Lô đã chốt KHÔNG bị ảnh hưởng.'
  if (!(await showConfirm(question))) return
  try {
    const nganMoLaiAt = thisMoment().toISOString()
    const line = firstLine()
    const count = await move({
      compartment,
      // Only a closed compartment goes back to full; one that is filling, for instance, keeps its
      // status while its campaigns are still opened.
      next: (status) => (status === 'done' ? 'full' : status),
      change({ lineGroup, productionLine }, bin) {
        // A record without a line group is accepted and gets 'muTap' below; one of another group
        // or another line stays as it is.
        if ((lineGroup && lineGroup !== 'muTap') || (line && productionLine !== line)) return undefined
        // The compartment's present data are put on the campaign again. With a null drc the spread
        // receives false and adds nothing, so the campaign keeps what it had.
        const row = compartmentRow(bin)
        return {
          lineGroup: 'muTap',
          nganClosed: false,
          nganMoLaiAt,
          ...(row.drc !== null && compartmentOf(row.id, row.name, row)),
        }
      },
    })
    // A count of 0 is no failure: the compartment itself may have been opened, but no campaign
    // will appear, so the user gets a warning in place of the success.
    if (count) notify(`Đã mở lại ngăn (${count} phiếu) — vào bước Gia Công & Sấy để sửa`, 'success')
    else notify('Ngăn đã mở lại nhưng KHÔNG tìm thấy phiếu nào của ngăn này trên dây chuyền mủ tạp', 'warning')
  } catch (error) {
    console.error('[compartment]', error)
    notify(`Lỗi mở lại ngăn: ${reasonOf(error)}`, 'error')
  }
}

/** One after the other, each with its own question: a lot may rest on one of them. */
export async function deleteCampaigns(compartment: string): Promise<void> {
  if (!compartment) return notify('Ngăn không xác định', 'warning')
  if (!SxPerm.guard('mes', 'delete', 'say')) return
  try {
    const line = firstLine()
    const found = (await campaignsOf(compartment)).filter(({ productionLine }) => !line || productionLine === line)
    if (!found.length) return notify('Không còn phiếu nào của ngăn này', 'info')
    // If one deletion throws, the loop ends there and the campaigns after it are not asked about.
    for (const { id } of found) await deleteLineRecord(id)
  } catch (error) {
    notify(`Lỗi xoá phiếu: ${reasonOf(error)}`, 'error')
  } finally {
    // Runs after a failure as well, because campaigns earlier in the loop may be gone already and
    // the cards must show that.
    changed('compartments')
    redraw()
  }
}

publish({ _dongNgan: closeCompartment, _moLaiNgan: reopenCompartment, _xoaDotNgan: deleteCampaigns })
