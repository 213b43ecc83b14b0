// Trolleys on a drying sheet whose entry lies far from its day: they came from another one, and are taken out for good.
import { showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { LINE_RECORDS, type DryingTrolley, type LineRecord } from '#records/line-records'
import { dryingTrolleys } from '#sanxuat/lines/core/line-days'
import { strayTrolleys } from '#sanxuat/drying/core/drying-days'
import { STRAY_DAYS } from '#sanxuat/rolling/core/rolling-windows'
import { SxPerm } from '#sanxuat/perm'
import { thisMoment } from '#utils/dates'
import { arrayUnion, db, doc, runTransaction, serverTimestamp } from '#utils/db'
import { notify } from '#utils/notify'
import { dryingBlocks } from './drying-block'

const MAX_SHOWN = 6
/**
 * Limits the sample in the log of the sheet; the full number is stored beside it as `removed`.
 */
const MAX_LOGGED = 10

/**
 * Sheets without strays are left out, so an empty result means there is nothing to purge. The
 * table uses that to decide whether to show the button.
 */
export const straysOf = (sheets: readonly LineRecord[]) =>
  sheets.flatMap((record) => {
    const strays = strayTrolleys(record)
    return strays.length ? [{ record, strays }] : []
  })

const name = ({ recordCode, id }: LineRecord) => recordCode || id.slice(0, 8)
/**
 * The number alone does not tell two trolleys apart, since it can occur again on another day. A
 * missing day or time gives the same text on both sides of the comparison and so still matches.
 */
const same = (one: DryingTrolley) => `${one.trolleyNo}|${one.dateIn}|${one.timeIn}`

export async function purgeStrays(line: string) {
  if (!SxPerm.guard('mes', 'edit', 'say')) return
  const block = dryingBlocks().find((one) => one.line.id === line)
  if (!block) return
  // The plans are fixed before the question, and the transaction removes exactly what they list.
  const plans = straysOf(block.sheets)
  if (!plans.length) return notify('Không có thùng lạc ngày', 'info')
  const paragraphs = plans.map(({ record, strays }) => {
    const examples = strays
      .slice(0, MAX_SHOWN)
      .map(({ trolleyNo, dateIn, timeIn }) => `#${trolleyNo} vào ${dateIn || '?'} ${timeIn || '?'}`)
    const more = strays.length > MAX_SHOWN ? ' …' : ''
    // With 12 trolleys on a sheet and 8 strays, this says 8 are deleted and 4 stay, and names 6 of
    // the 8 followed by an ellipsis.
    return `· ${name(record)} (ngày phiếu ${record.date || '—'}): xóa ${strays.length} thùng, còn lại ${dryingTrolleys(record).length - strays.length}\n    ${examples.join(', ')}${more}`
  })
  const question = `XÓA THÙNG LẠC NGÀY khỏi phiếu (lệch > ${STRAY_DAYS} ngày so với ngày phiếu):\n\n${paragraphs.join('\n')}\n\nKHÔNG khôi phục được. Tiếp tục?`
  if (!(await showConfirm(question))) return

  const user = me.record
  // A text from the clock, because Firestore does not accept a server timestamp inside
  // `arrayUnion`.
  const at = thisMoment().toISOString()
  try {
    // Others may have entered trolleys meanwhile: only those that were shown go.
    await runTransaction(db, async (transaction) => {
      const refs = plans.map(({ record }) => doc(db, LINE_RECORDS, record.id))
      // Firestore wants all reads of a transaction before its first write, so the sheets are read
      // together. `refs`, `stored` and `plans` share their positions.
      const stored = await Promise.all(refs.map((ref) => transaction.get(ref)))
      for (const [place, { strays }] of plans.entries()) {
        const now = stored[place]!.data() as LineRecord
        const gone = new Set(strays.map(same))
        // Filters the list just read, not the one on the screen, so a trolley entered while the
        // question was open is kept.
        const rest = dryingTrolleys(now).filter((trolley) => !gone.has(same(trolley)))
        const sample = strays
          .slice(0, MAX_LOGGED)
          .map(({ trolleyNo, timeIn = '', dateIn = '' }) => ({ trolleyNo, timeIn, dateIn }))
        // The copy under `params` is rewritten only where the sheet has one; otherwise the spread
        // adds no field.
        transaction.update(refs[place]!, {
          'stageData.say.trolleyDrying': rest,
          ...(now.stageData?.say?.params?.trolleyDrying && { 'stageData.say.params.trolleyDrying': rest }),
          updatedAt: serverTimestamp(),
          updatedBy: user?.id ?? null,
          sayPurgeLog: arrayUnion({ at, by: user?.id ?? null, byName: me.name, removed: strays.length, sample }),
        })
      }
    })
  } catch (error) {
    // A failed transaction writes nothing, so no sheet is left half purged.
    return notify(`Lỗi xóa thùng lạc ngày: ${reasonOf(error)}`, 'error')
  }
  const total = plans.reduce((sum, { strays }) => sum + strays.length, 0)
  notify(`Đã xóa ${total} thùng lạc ngày khỏi ${plans.length} phiếu`, 'success')
}
