// What the balance cards of the tanks write. Several devices count the same tank: each write changes only its own entries.
import { withFields } from '#utils/documents/field-at'
import { askOnce, showConfirm } from '#components/dialog'
import { whenSent } from '#utils/network'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { readTyped } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { takeBackMessages } from '#components/toast'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import type { ExtraBales } from '#records/production-stages'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { balesOf, wholeNumber, usualBaleType } from '#sanxuat/bales/core/bales'
import { heldOf, lotsOfTanks } from '#sanxuat/bales/core/tank-lots'
import { lotCode } from '#sanxuat/lots/core/finished-lots'
import { hasLeft, splitKey, withoutShift } from '#sanxuat/bales/core/tank-balance'
import { expectedTrolleys } from '#sanxuat/bales/core/tank-trolleys'
import { SxPerm } from '#sanxuat/perm'
import { countedNow } from '#sanxuat/timeline'
import type { LateSheets } from '#sanxuat/lines/late-sheets'
import { dayEntries, holdSheets } from '#sanxuat/processing/day-entries'
import { processing } from '#sanxuat/processing/processing-state'
import { lateSheet } from '#sanxuat/processing/table-saving'
import { tellOfBoth } from '#utils/together/merged-members'
import { whileThere } from '#utils/offline/outbox'
import { collection, db, deleteField, doc, FieldPath, getDocs, query, serverTimestamp, where } from '#utils/db'
import { publish } from '#utils/modules'
import { showShortDay, thisMoment } from '#utils/dates'
import { notify } from '#utils/notify'
import { sum } from '#utils/numbers'
import { balanceSettings, shiftGroupsOf, tankChanged, tankName, tankOf, tanksOfWeek, tooManyBales } from './day-tanks'
import { changed } from '#utils/news'

const place = (id: string) => doc(db, PRODUCTION_BATCHES, id)

/**
 * The redraw after a refusal puts the stored value back into the field that was just changed.
 */
function mayCount() {
  if (SxPerm.guard('mes', 'edit', 'epbanh')) return true
  redraw()
  return false
}

/** Counts that the server refused after they had waited, by tank or compartment, and shift (`2026-02-14|SX-1`, or `total`). */
export const typedCounts = dayEntries('bales', 'Số bành')

/** The field of a count, for `holdSheets`. `name`: of the tank or compartment. */
export function countCell(
  name: string,
  row: string,
  shift: string,
  bales: number | null,
  column = shift,
): LateSheets['cells'] {
  // A key such as `2026-03-04|1` splits into its day and its code. `total` and bare codes lack a
  // day, and then the label is the name alone.
  const { day, code } = splitKey(shift)
  const label = `${name}${day && code ? `, ca ${code} ngày ${showShortDay(day)}` : ''}`
  // One row with one column in it, the nesting that `holdSheets` takes. A count taken away becomes
  // an empty text, while 0 stays `0`.
  return [[row, [[column, { kind: 'number', decimals: 0, label, text: String(bales ?? '') }]]]]
}
/** Of a line of another grade. */
export const extraCell = (
  name: string,
  row: string,
  { key }: ExtraBales,
  at: number,
  change: Partial<ExtraBales> | null,
) => (change?.count === undefined ? [] : countCell(name, row, key, change.count, `extra|${at}`))
/** Counted anew: it follows the store again. */
export const settleCount = (row: string, shift: string) => typedCounts().put(row, shift, null, null)

/** By path; undefined takes a value away. */
type Fields = Record<string, unknown>
/**
 * Gives path and value by turns, as `update` takes them. Splitting at the dots makes
 * `soBanhByCa.2026-03-04|1` a path of two parts; written as one text, the dashes and the bar would
 * not be allowed. No key may therefore hold a dot itself. Null takes a value away just as
 * undefined does.
 */
const pairs = (fields: Fields) =>
  Object.entries(fields).flatMap(([path, value]) => [new FieldPath(...path.split('.')), value ?? deleteField()])

type Batch = ReturnType<typeof tankOf>
/**
 * Keeps a write on the device that could not be sent, with its cells, so a later refusal can be
 * shown at the field where the number was typed.
 */
async function hold(id: string, batch: Batch, fields: Fields, cells: LateSheets['cells'] = []) {
  sayHeld(await holdSheets(typedCounts, [lateSheet(id, fields, batch ?? {}, PRODUCTION_BATCHES)], cells))
}
export const sayHeld = (sent: boolean) =>
  sent || notify(`Chưa gửi được: đã lưu tạm trên máy, sẽ gửi ${whenSent()}.`, 'warning')

/** False: it was refused, and `failed` told why. */
async function write(
  id: string,
  fields: Fields,
  failed: string,
  cells?: LateSheets['cells'],
  compare?: (stored: Partial<ProductionBatch>) => void,
): Promise<boolean> {
  try {
    // Taken before the write, so the copy changed below is the one that the page showed when the
    // user saved.
    const batch = tankOf(id)
    // What it gives back tells whether the transaction ran. If it did not, the fields are held on
    // the device instead, and that counts as saved too.
    const written = await whileThere(async (transaction) => {
      // The read has to come before the update: a transaction takes no reads after its first
      // write.
      if (compare) compare((await transaction.get(place(id))).data() ?? {})
      // `update` wants its first path and value apart from the rest, hence the split.
      const [first, value, ...more] = pairs(fields)
      transaction.update(place(id), first as FieldPath, value, ...more, 'updatedAt', serverTimestamp())
    })
    if (written) {
      // What a transaction wrote comes back a moment later.
      const next = withFields(batch ?? {}, fields)
      // `Object.assign` only adds and replaces, so a field that was taken away as a whole, like
      // `soBanhThucTe`, has to be deleted by hand.
      for (const name of Object.keys(fields)) if (batch && !(name in next)) delete batch[name as keyof typeof batch]
      // Changes the page's own object in place, so that all who hold it see the new count before
      // the live list brings it.
      Object.assign(batch ?? {}, next)
    } else await hold(id, batch, fields, cells)
    await tankChanged(id)
    takeBackMessages(failed)
    return true
  } catch (error) {
    console.error('[balance]', error)
    // A failure ends here as a message and false, so callers need no catch of their own, and the
    // redraw that follows shows the stored value again.
    notify(`${failed}${reasonOf(error)}`, 'error')
    return false
  } finally {
    redraw()
  }
}

/** Null for an empty field, undefined for what is no number of bales. */
export function balesIn(text: string): number | null | undefined {
  // An empty field gives null and `12` gives 12, while `-1` and `hai` give undefined after a
  // message. Callers must keep null and undefined apart: the one takes a count away, the other
  // stops the save.
  if (!text.trim()) return null
  const bales = readTyped(text, { decimals: 0 })
  if (bales !== null && bales >= 0 && Number.isInteger(bales)) return bales
  notify(`"${text.trim()}" không phải là số bành.`, 'warning')
  return undefined
}

declare module '#utils/news' {
  interface News {
    /** Shifts ("2026-02-14|SX-1") whose bales were counted anew. */
    countedBales: readonly string[]
  }
}

// ---- counts

/** What was asked about counts already. */
export const askedCounts = {}

/**
 * The counts by shift, or the older total, together with the lines of other grades: all bales that
 * came from the tank.
 */
const pressed = ({ hoBanhExtra = [], ...batch }: ProductionBatch) =>
  balesOf(batch) + sum(hoBanhExtra.map(({ count }) => wholeNumber(count)))

/** Lots would hold more bales of the tank than it gave. Without a network what the device knows of them has to do. */
async function fewerThanPacked(batch: ProductionBatch, next: ProductionBatch): Promise<string[]> {
  const bales = pressed(next)
  // Only a count that goes down can leave the lots short, so a higher one spares the query.
  if (bales >= pressed(batch)) return []
  // `hoBanh` maps tank ids to bales. The id goes in as its own part of the path, whatever
  // characters it has.
  const holding = where(new FieldPath('hoBanh', batch.id), '>', 0)
  // A failed query counts as no lots. The count is then saved without this question and is not
  // blocked by it.
  const found = await getDocs(query(collection(db, FINISHED_LOTS), holding)).catch(() => undefined)
  const lots = found?.docs.map((one) => ({ ...one.data(), id: one.id }) as FinishedLot) ?? []
  const held = heldOf(next, lotsOfTanks(lots).get(batch.id))
  const packed = sum(held.map((one) => one.bales))
  const codes = held.map(({ lot }) => lotCode(lot)).join(', ')
  // If lots took 18 bales and the tank goes from 20 to 15, the user is asked; at 18 he is not. It
  // is a question and no ban, as the lots may be what is wrong.
  return packed > bales
    ? [`Lô ${codes} đã lấy ${packed} bành của hồ này, mà hồ chỉ còn ${bales} bành. Lưu xong, xem lại số bành của lô.`]
    : []
}

/** Two count the bales of a shift in the same moment: who comes second hears it. His own count of just now is no colleague's. */
export function tellCounts(
  key: string,
  { shown, mine }: { shown: number | undefined; mine: number | null },
  { soBanhByCa = {}, soBanhByCaGhi = {} }: Pick<ProductionBatch, 'soBanhByCa' | 'soBanhByCaGhi'>,
) {
  // Compares what the user saw, what he typed and what is stored now. Called within the
  // transaction, before its update, while the store still holds the other one's count.
  if (soBanhByCaGhi[key]?.boiId !== countedNow().boiId)
    tellOfBoth({ shown: { bales: shown }, mine: { bales: mine }, stored: { bales: soBanhByCa[key] } })
}

/** An empty text takes the count of the shift away; 0 is a count. */
export async function saveHoBanhCa(id: string, key: string, text: string): Promise<boolean> {
  // Checks the right, the number and the doubts in this order, and only then writes. False means
  // that nothing was saved.
  if (!mayCount()) return false
  const bales = balesIn(text)
  if (bales === undefined) return false
  const batch = tankOf(id)
  // Remembered before any question is asked, since the batch may change while the dialog is open.
  const shown = batch?.soBanhByCa?.[key]
  if (batch) {
    // A copy: the page's batch must not show the new count while the user can still say no.
    const next = { ...batch, soBanhByCa: { ...batch.soBanhByCa, [key]: bales ?? 0 } }
    const doubts = [...tooManyBales(next), ...(await fewerThanPacked(batch, next))]
    if (!(await askOnce(doubts, askedCounts))) return false
  }
  const { day, code } = splitKey(key)
  // Touches only the paths of this shift, so counts of other shifts, written by other devices,
  // stay. For `2026-03-04|1` the older entry `1` goes in the same write; otherwise both would be
  // counted. Taking the count away also takes away who made it.
  const fields: Fields = {
    [`soBanhByCa.${key}`]: bales ?? undefined,
    [`soBanhByCaGhi.${key}`]: bales === null ? undefined : countedNow(),
    updatedBy: me.id || null,
    // The same shift in an older count without a day.
    ...(day && code && { [`soBanhByCa.${code}`]: undefined, [`soBanhByCaGhi.${code}`]: undefined }),
  }
  const cells = countCell(batch ? tankName(batch) : '', id, key, bales)
  const compare = (stored: Partial<ProductionBatch>) => tellCounts(key, { shown, mine: bales }, stored)
  const saved = await write(id, fields, 'Lỗi lưu bành theo ca: ', cells, compare)
  // Only now is a refused entry of this field forgotten and the news told; after a failed write
  // the typed number must not be lost.
  if (saved) settleCount(id, key)
  if (saved) changed('countedBales', [key])
  return saved
}

/** The total that was counted without day and shift, in older records. */
export async function saveHoBanh(id: string, text: string): Promise<boolean> {
  if (!mayCount()) return false
  const bales = balesIn(text)
  if (bales === undefined) return false
  const batch = tankOf(id)
  const cells = countCell(batch ? tankName(batch) : '', id, 'total', bales)
  // Writes beside the counts by shift and leaves them as they are. An empty text takes the total
  // away.
  const saved = await write(id, { soBanhThucTe: bales ?? undefined }, 'Lỗi lưu số bành: ', cells)
  if (saved) settleCount(id, 'total')
  return saved
}

export async function clearTypedTotal(id: string) {
  if (!mayCount()) return
  const batch = tankOf(id)
  if (!batch) return notify('Không tìm thấy hồ', 'error')
  // Older records may hold the total as text, and both `12` and 12 are read. A total of 0 passes
  // and can be cleared as well.
  const total = Number.parseInt(String(batch.soBanhThucTe ?? ''), 10)
  if (Number.isNaN(total)) return notify('Hồ không có số bành nhập tay', 'info')
  // The question depends on it: with counts by shift these take over, without them the tank has no
  // bales at all.
  const counts = Object.keys(batch.soBanhByCa ?? {}).length
  const after = counts
    ? `Hồ vẫn còn ${counts} ô bành theo ca — thành phẩm sẽ tính theo các ô đó.`
    : 'Hồ CHƯA có bành theo ca nào → sau khi xoá, hồ về trạng thái "đang chế biến" cho tới khi ca nhập bành.'
  const question = `XOÁ số bành nhập tay của hồ ${batch.batchNo || id}: ${total} bành.

Số này không gắn ngày/ca nên không truy được ai nhập lúc nào.
${after}

Tiếp tục?`
  if (!(await showConfirm(question))) return
  // The removed number stays on the batch with its time and user, so the clearing can be traced
  // later.
  const cleared = { at: thisMoment().toISOString(), by: me.id || null, value: total }
  const saved = await write(id, { soBanhThucTe: undefined, soBanhManualCleared: cleared }, 'Lỗi xoá số bành nhập tay: ')
  if (saved) notify(`Đã xoá số bành nhập tay (${total}) của hồ ${tankName(batch)}`, 'success')
}

export const saveHoBaleType = async (id: string, type: string) =>
  mayCount() && write(id, { baleTypeId: type }, 'Lỗi lưu loại bành: ')

// ---- bales of other grades

const named = ({ count, ...line }: ExtraBales) =>
  JSON.stringify([
    ...(['key', 'grade', 'baleTypeId', 'luc', 'boiId'] as const).map((name) => line[name] || ''),
    wholeNumber(count),
  ])
/**
 * Lines have no id, so they are told apart by their content. A missing field equals an empty one,
 * and a count is compared as a whole number, so records that were stored differently still match.
 */
const isSame = (one: ExtraBales | undefined, other: ExtraBales) => !!one && named(one) === named(other)

/**
 * What became of a line that somebody still sees as it was: after a write the page may show an earlier state for a moment, in
 * records that it has read anew. `row`: the tank or compartment.
 */
const later = new Map<string, ExtraBales>()
/**
 * Follows the changes made on this device from the state that is shown to the latest one. A line
 * without an entry is already the latest.
 */
export function lineNow(row: string, line: ExtraBales): ExtraBales {
  const next = later.get(row + named(line))
  return next ? lineNow(row, next) : line
}
/**
 * Remembers that `line` became `next`, under the row's id, so that equal lines of two tanks are
 * not mixed up.
 */
export function followNetwork(row: string, line: ExtraBales, next: ExtraBales) {
  later.set(row + named(line), next)
  // Without this a line changed from 5 to 6 and back to 5 would lead from 5 to 6 to 5 without end,
  // and `lineNow` would never return.
  later.delete(row + named(next)) // typed as it was before
}

/** Where the line stands now that the page showed as number `at`; −1 after a change by somebody else. */
export const placeOfLine = (lines: readonly ExtraBales[], line: ExtraBales, at: number) =>
  isSame(lines[at], line) ? at : lines.findIndex((one) => isSame(one, line))

/** One after the other: the next change begins with what the last one left. */
const turns = new Map<string, Promise<unknown>>()

/** The change is made on the list as it is stored at that moment. */
function saveExtraBales(
  id: string,
  change: (lines: ExtraBales[]) => ExtraBales[],
  cells?: LateSheets['cells'],
): Promise<boolean> {
  // Waits for the change before it on the same tank; other tanks do not wait. All errors are
  // caught within, so this promise never fails and one refused change does not stop the next.
  const mine = (turns.get(id) ?? Promise.resolve()).then(async () => {
    try {
      const written = await whileThere(async (transaction) => {
        const stored = (await transaction.get(place(id))).data() as ProductionBatch | undefined
        // Thrown inside the transaction, so nothing is written, and the catch below shows the text
        // as the reason.
        if (!stored || stored.deletedAt) throw new Error('Hồ này vừa bị xóa.')
        // `change` gets a copy and must begin from the list it is given each time, because a
        // transaction may run again when somebody else wrote in between.
        const lines = change([...(stored.hoBanhExtra ?? [])])
        transaction.update(place(id), { hoBanhExtra: lines, updatedAt: serverTimestamp() })
        return lines
      })
      // Looked up after the write, as the page may have read its batches anew while the
      // transaction ran.
      const batch = tankOf(id)
      // What a transaction wrote comes back a moment later.
      if (written) Object.assign(batch ?? {}, { hoBanhExtra: written.result })
      else await hold(id, batch, { hoBanhExtra: change([...(batch?.hoBanhExtra ?? [])]) }, cells)
      return true
    } catch (error) {
      console.error('[balance]', error)
      notify(`Lỗi lưu cấp hạng khác: ${reasonOf(error)}`, 'error')
      return false
    } finally {
      redraw()
    }
  })
  // Set without an await in between, so a second call in the same moment already finds this one to
  // wait for.
  turns.set(id, mine)
  return mine
}

async function changeLine(id: string, line: ExtraBales, at: number, change: Partial<ExtraBales> | null) {
  // `known` starts as the line that was shown, `next` as undefined; both are filled in when the
  // change runs.
  let [known, next]: (ExtraBales | undefined)[] = [line]
  const batch = tankOf(id)
  const cells = extraCell(batch ? tankName(batch) : '', id, line, at, change)
  const saved = await saveExtraBales(
    id,
    (lines) => {
      // Asked here and not before, because an earlier change in the queue may only just have told
      // what became of the line.
      known = lineNow(id, line)
      const now = placeOfLine(lines, known, at)
      // Somebody else changed or removed the line. Better to refuse than to overwrite the line
      // that now stands at this position.
      if (now < 0) throw new Error('dòng này vừa được máy khác sửa hoặc xóa.')
      // Built on the stored line, so fields that this change does not name stay. With null for
      // `change` the line is cut out and nothing takes its place.
      next = change ? { ...lines[now]!, ...change } : undefined
      lines.splice(now, 1, ...(next ? [next] : []))
      return lines
    },
    cells,
  )
  // Only after the save, so a refused change leaves no trail to a line that does not exist. A
  // deleted line has no successor to follow.
  if (saved && next) followNetwork(id, known!, next)
  if (saved) settleCount(id, `extra|${at}`)
  return saved
}

export async function addHoExtra(id: string) {
  if (!mayCount()) return
  // A tank that the sheets do not know yet gives no groups, and the new line starts without a
  // shift.
  const { groups } = shiftGroupsOf(tanksOfWeek()[id] ?? { thungs: {}, muongThung: {} })
  // Proposes the last shift of the day in view that trolleys left in, else the last one known.
  // Left empty, the user has to choose before he can enter bales.
  const key = groups.filter(({ day }) => day === processing.date).at(-1)?.key ?? groups.at(-1)?.key ?? ''
  // Starts with 0 bales, which is allowed without a shift, and goes to the end, so the positions
  // of the other lines stay.
  await saveExtraBales(id, (lines) => [...lines, { key, baleTypeId: '', count: 0, ...countedNow() }])
}

export type ExtraField = 'key' | 'grade' | 'baleTypeId' | 'count'

/** False: nothing was saved. */
export async function saveHoExtra(id: string, at: number, field: ExtraField, typed: string): Promise<boolean> {
  if (!mayCount()) return false
  const shown = tankOf(id)?.hoBanhExtra?.[at]
  if (!shown) return false
  // The shown line may be a step behind; the check below needs the key that was chosen a moment
  // ago.
  const line = lineNow(id, shown)
  // For a count, an empty field becomes 0, because a line always has one, and a text that is no
  // number stays undefined and ends the save. The other fields take the chosen value as it is.
  const value = field === 'count' ? (balesIn(typed) ?? (typed.trim() ? undefined : 0)) : typed
  if (value === undefined) return false
  const next = { ...line, [field]: value }
  const batch = tankOf(id)
  if (field === 'count' && value && batch) {
    // The line is replaced by identity in a copy of the list, just to ask whether the tank would
    // give too many bales.
    const hoBanhExtra = batch.hoBanhExtra!.map((one) => (one === shown ? (next as ExtraBales) : one))
    if (!(await askOnce(tooManyBales({ ...batch, hoBanhExtra }), askedCounts))) return false
  }
  // Looks at the line as it would become, so it also stops the shift from being taken away from a
  // line that has bales already.
  if (wholeNumber(next.count) > 0 && !next.key) {
    notify('Chọn NGÀY · CA ép ra số bành này trước (ô viền đỏ đầu dòng), rồi mới nhập số bành.', 'error')
    redraw()
    return false
  }
  const saved = await changeLine(id, line, at, { [field]: value, ...countedNow() })
  // A new shift moves the bales, so both the shift that loses them and the one that gets them are
  // told. Equal or empty keys fall out.
  const keys = [...new Set([line.key, next.key])].filter(Boolean)
  if (saved && keys.length) changed('countedBales', keys)
  return saved
}

export async function delHoExtra(id: string, at: number) {
  if (!mayCount()) return
  const line = tankOf(id)?.hoBanhExtra?.[at]
  if (!line) return
  // The shift is told only if the line was really removed and had one.
  if ((await changeLine(id, line, at, null)) && line.key) changed('countedBales', [line.key])
}

// ---- closing

export async function saveHoChot(id: string, close: boolean) {
  if (!mayCount()) return
  const batch = tankOf(id)
  if (!batch) return notify('Không tìm thấy hồ', 'error')
  // Opening again needs no checks; it just takes the mark and its time away, and the counts become
  // editable.
  if (!close) {
    if (await write(id, { hoChot: undefined, hoChotAt: undefined }, 'Lỗi chốt hồ: '))
      notify('🔓 Đã mở khóa hồ', 'success')
    return
  }
  // Bales without a shift could not be given one once the tank is locked, so they are asked for
  // first.
  const lost = withoutShift(batch.hoBanhExtra)
  if (lost) {
    notify(
      `Chưa chốt được: ${lost} dòng "Cấp hạng khác" chưa chọn NGÀY · CA (ô viền đỏ). Chọn ngày·ca cho từng dòng rồi chốt lại.`,
      'error',
    )
    return redraw()
  }
  const tank = tanksOfWeek()[id]
  const expected = tank ? expectedTrolleys(tank) : 0
  const out = Object.values(tank?.thungs ?? {}).filter((trolley) => hasLeft(trolley, '')).length
  const early = `⚠ Hồ mới ra lò ${out}/${expected} thùng, chưa đủ.\nVẫn CHỐT cân đối hồ này?`
  // Missing trolleys are only a question, as the user may know better: 18 of 20 asks, 20 of 20
  // does not.
  if (out < expected && !(await showConfirm(early))) return
  // A type that was chosen stays. Otherwise the usual one, which the card already shows as
  // selected, is now stored, so that a later change of the catalogue does not change the weight
  // type of a closed tank.
  const type = batch.baleTypeId ? undefined : usualBaleType(balanceSettings.baleTypes)
  if (!batch.baleTypeId && !type)
    return notify('Chưa có danh mục loại bành — vào Quản Trị khai báo trước khi chốt hồ.', 'error')
  // Lock, time, user and, if needed, the bale type go in one write, so no tank is closed without a
  // type.
  const fields = {
    hoChot: true,
    hoChotAt: thisMoment(),
    hoChotBy: me.record?.email ?? '',
    ...(type && { baleTypeId: type.id }),
  }
  if (!(await write(id, fields, 'Lỗi chốt hồ: '))) return
  const fixed = type
    ? ` · ghi loại bành: ${type.name || type.code || ''} (${Number(type.baleWeight) || 0}kg)`.replace('.', ',')
    : ''
  notify(`🔒 Đã chốt hồ${fixed}`, 'success')
}

// Published for callers that reach these by name; note that `clearTypedTotal` goes by another one
// there.
publish({
  saveHoBanhCa,
  saveHoBanh,
  _hoClearManualBanh: clearTypedTotal,
  saveHoBaleType,
  addHoExtra,
  saveHoExtra,
  delHoExtra,
  saveHoChot,
})
