// The bales that the shifts pressed from a storage compartment. They stand on its main campaign: each write takes what other
// campaigns still hold along, so that no bale is counted twice.
import { askOnce } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import type { ExtraBales } from '#records/production-stages'
import { type CompartmentBales, compartmentBales, wholeNumber, usualBaleType } from '#sanxuat/bales/core/bales'
import { type CountedShift, countedShifts } from '#sanxuat/campaigns/core/campaign-clock'
import { compartmentTrolleys } from '#sanxuat/compartments/core/compartment-trolleys'
import { compartmentKey } from '#sanxuat/lines/core/line-days'
import { shiftKey, splitKey } from '#sanxuat/bales/core/tank-balance'
import { SxPerm } from '#sanxuat/perm'
import { productionShiftsNow, readShiftsAgain } from '#sanxuat/shifts/shift-plans'
import { countedNow } from '#sanxuat/timeline'
import { baleWeightOf, balanceSettings, tooHeavy } from '#sanxuat/bales/day-tanks'
import {
  balesIn,
  followNetwork,
  countCell,
  askedCounts,
  extraCell,
  type ExtraField,
  lineNow,
  placeOfLine,
  sayHeld,
  settleCount,
  tellCounts,
  typedCounts,
} from '#sanxuat/bales/balance-save'
import { weekSheets } from '#sanxuat/bales/week-sheets'
import type { LateSheets } from '#sanxuat/lines/late-sheets'
import { holdSheets } from '#sanxuat/processing/day-entries'
import { processing } from '#sanxuat/processing/processing-state'
import { lateSheet } from '#sanxuat/processing/table-saving'
import { whileThere } from '#utils/offline/outbox'
import { db, deleteField, doc, serverTimestamp } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { showNumber, sum } from '#utils/numbers'
import { coagulumLines } from '#sanxuat/stages'
import { changed } from '#utils/news'

// ---- campaigns

export const coagulumLine = () => coagulumLines()[0]?.id ?? ''

/** All that the page knows of the line, closed ones too. */
export const campaignsHere = (): LineRecord[] => {
  // Without a line the answer is empty; comparing with '' could let in records that carry no line.
  const line = coagulumLine()
  return line ? weekSheets().filter(({ productionLine }) => productionLine === line) : []
}
/**
 * The filter hands on the same objects that weekSheets gave, not copies. changeBales relies on
 * that when it writes a saved result into them.
 */
export const campaignsOfCompartment = (key: string) =>
  campaignsHere().filter((record) => compartmentKey(record) === key)

// ---- shifts

/** A day without a plan is asked for again after this, ms. */
const RETRY_MS = 30_000
/**
 * When a day was first seen with an empty plan, by factory and day.
 */
const withoutPlan = new Map<string, number>()

/** The shifts of a production day; undefined while the plan is being read: the page is drawn again then. */
export function shiftsOfDay(day: string): readonly CountedShift[] | undefined {
  const line = coagulumLine()
  if (!day || !line) return []
  const shifts = productionShiftsNow(line, day)
  // The factory is part of the key, so that the same day in two factories has two separate waiting
  // times.
  const key = `${modules.currentFactory}|${day}`
  // A plan with shifts, or one still being read, clears the mark. For an empty plan without a mark
  // the subtraction gives -Infinity, so the first sight only notes the time: marked at 0 s, a call
  // at 10 s does nothing, and one at 31 s reads again.
  if (!shifts || shifts.length) withoutPlan.delete(key)
  else if (Date.now() - (withoutPlan.get(key) ?? Infinity) > RETRY_MS) {
    // Removed before the call to itself below: the second round finds no mark, cannot come into
    // this branch again, and so ends.
    withoutPlan.delete(key)
    readShiftsAgain(day)
    return shiftsOfDay(day)
  } else if (!withoutPlan.has(key)) withoutPlan.set(key, Date.now())
  return shifts && countedShifts(day, shifts)
}

// ---- counts

type Bales = Omit<CompartmentBales, 'main'>
/**
 * The fields that move to the main campaign and are taken off the others. The bale type is not
 * among them and stays where it is.
 */
const HELD = ['soBanhByCa', 'soBanhByCaGhi', 'banhExtra'] as const

/** One after the other: the next change begins with what the last one left. */
const turns = new Map<string, Promise<unknown>>()

/**
 * Shared by the transaction and by the way without a network, so both work out the same result.
 * The change edits the gathered bales in place; this function then gives them the names they are
 * stored under. It writes nothing itself.
 */
function changedIn(campaigns: readonly LineRecord[], change: (bales: Bales) => boolean | void) {
  const { main, ...bales } = compartmentBales(campaigns)
  if (!main) throw new Error('phiếu của ngăn vừa bị xóa.')
  // The lines are copied so that an edit to one does not reach into the record it came from, which
  // may be the page's own or be read again by a repeated transaction.
  bales.extra = bales.extra.map((line) => ({ ...line }))
  if (change(bales) === false) return undefined
  // An empty bale type is left out of the fields, so the stored one is not overwritten with ''.
  const { ca: soBanhByCa, ghi: soBanhByCaGhi, extra: banhExtra, bt: baleTypeId } = bales
  return { main, fields: { soBanhByCa, soBanhByCaGhi, banhExtra, ...(baleTypeId && { baleTypeId }) } }
}

/** The change is made on what is stored at that moment; with false it declines. `keys`: the shifts whose bales change. */
async function changeBales(
  key: string,
  change: (bales: Bales) => boolean | void,
  keys: readonly string[],
  cells: LateSheets['cells'] = [],
): Promise<boolean> {
  // Redrawn here because the redraw further down is not reached after a refusal.
  if (!SxPerm.guard('mes', 'edit', 'epbanh')) {
    redraw()
    return false
  }
  // Settles which campaigns are read, before the turn begins; their contents are read once the
  // turn has come.
  const campaigns = campaignsOfCompartment(key)
  if (!campaigns.length) {
    notify('Không tìm thấy phiếu của ngăn', 'error')
    return false
  }
  // Waits for the change before it on the same compartment. Failures are caught inside and become
  // false, so one that went wrong does not keep the next from running.
  const mine = (turns.get(key) ?? Promise.resolve()).then(async () => {
    try {
      // The answer wraps the result: no answer at all leads to the held sheets below, while an
      // answer whose result is undefined means that the change declined.
      const there = await whileThere(async (transaction) => {
        const stored: LineRecord[] = []
        for (const { id } of campaigns) {
          const record = (await transaction.get(doc(db, LINE_RECORDS, id))).data() as LineRecord | undefined
          if (record && !record.deletedAt) stored.push({ ...record, id })
        }
        // Worked out from the stored records and not from the page's, so counts that another
        // device entered for other shifts survive, although the fields are written whole.
        const next = changedIn(stored, change)
        if (!next) return undefined
        const { main, fields } = next
        transaction.update(doc(db, LINE_RECORDS, main.id), {
          ...fields,
          updatedAt: serverTimestamp(),
          updatedBy: me.id || null,
        })
        // Taking the fields off the others belongs to the same transaction as adding them to the
        // main campaign, so nobody reads a state in which bales stand on both or on neither.
        // Campaigns that hold none of the fields are not touched.
        for (const other of stored)
          if (other !== main && HELD.some((name) => other[name] !== undefined))
            transaction.update(doc(db, LINE_RECORDS, other.id), {
              ...Object.fromEntries(HELD.map((name) => [name, deleteField()])),
              updatedAt: serverTimestamp(),
            })
        return { main: main.id, fields }
      })
      if (!there) {
        // Without an answer the change is made on the records that the page knows. A declined
        // change ends here with nothing held.
        const next = changedIn(campaigns, change)
        if (!next) return false
        // The same move as in the transaction: the main campaign gets the fields, each other one
        // gets undefined for them. Sheets whose madeFrom stays empty are not held.
        const none = Object.fromEntries(HELD.map((name) => [name, undefined]))
        const late = campaigns.map((one) => lateSheet(one.id, one === next.main ? next.fields : none, one))
        const touched = late.filter(({ madeFrom }) => madeFrom.length)
        sayHeld(await holdSheets(typedCounts, touched, cells))
        return true
      }
      // The page's records are looked up anew below, since the list may have been replaced while
      // the transaction ran.
      const written = there.result
      if (!written) return false
      // What a transaction wrote comes back a moment later.
      for (const record of campaignsOfCompartment(key))
        if (record.id === written.main) Object.assign(record, written.fields)
        else for (const name of HELD) delete record[name]
      return true
    } catch (error) {
      console.error('[compartment]', error)
      notify(`Lỗi lưu bành theo ca: ${reasonOf(error)}`, 'error')
      return false
    } finally {
      redraw()
    }
  })
  // Set before the wait, so that a change arriving meanwhile lines up behind this one and not
  // behind the one before it.
  turns.set(key, mine)
  const saved = await mine
  // A line moved within one shift names it twice, and a line without a shift gives an empty key;
  // both are tidied here. A change of the bale type passes no keys, and so sends no news of
  // counts.
  const shifts = [...new Set(keys)].filter(Boolean)
  if (saved && shifts.length) changed('countedBales', shifts)
  return saved
}

/** A shift may press what the one before left, but not several times what left the oven. */
const TOO_MANY = 3
/** Against what the compartment held when its campaigns began, and against the trolleys of the shift. */
function tooMany(key: string, shift: string, bales: number) {
  // Gives a text to ask about if the number looks too high. The first test is on the shift alone,
  // the second on the whole compartment; both compare weights, so a bale type must give the weight
  // per bale.
  const campaigns = campaignsOfCompartment(key)
  const { ca, bt } = compartmentBales(campaigns)
  const weight = baleWeightOf(bt || usualBaleType(balanceSettings.baleTypes)?.id)
  const { day, code } = splitKey(shift)
  const times = shiftsOfDay(day)?.find((one) => one.code === code)
  const out = times
    ? compartmentTrolleys(campaigns, new Map()).filter(({ abs }) => times.a <= abs && abs < times.b)
    : []
  // If one trolley of the shift has no dry weight, the sum would be too low and the question
  // unjustified, so left becomes 0 and the test is skipped. The same happens when no trolley came
  // out or the shift is not known.
  const left = out.every(({ dry }) => dry > 0) ? sum(out.map(({ dry }) => dry)) : 0
  // With bales of 35 kg and 1,000 kg of dry rubber, 90 bales weigh 3,150 kg and are asked about;
  // 85 weigh 2,975 kg and pass.
  if (left && bales * weight > left * TOO_MANY) {
    const [pressed, rubber] = [bales * weight, left].map((kg) => showNumber(kg, 0))
    return [`${showNumber(bales)} bành nặng ${pressed} kg, mà ${out.length} thùng ra lò trong ca có ${rubber} kg khô`]
  }
  const dry = Math.max(0, ...campaigns.map(({ storageInfo }) => Number(storageInfo?.dry) || 0))
  // The new number replaces the shift's old one before the sum: counts of 100 and 50, with the
  // second changed to 80, are tested as 180 bales.
  return tooHeavy(sum(Object.values({ ...ca, [shift]: bales })) * weight, dry)
}

/** An empty text takes the count away; 0 is a count. */
export async function saveCount(key: string, shift: string, text: string): Promise<boolean> {
  // Undefined means that the text is no usable number and nothing is saved; null stands for an
  // empty field and removes the count.
  const bales = balesIn(text)
  if (bales === undefined) return false
  // Neither 0 nor a removal is asked about, as they cannot be too many.
  if (bales && !(await askOnce(tooMany(key, shift, bales), askedCounts))) return false
  const { main, ca: known } = compartmentBales(campaignsOfCompartment(key))
  const shown = known[shift]
  // Sets the value and does not add to it, so a transaction that runs it a second time arrives at
  // the same count. The number shown before typing is passed along with the stored counts, for
  // tellCounts to compare.
  const count = ({ ca, ghi }: Bales) => {
    tellCounts(shift, { shown, mine: bales }, { soBanhByCa: ca, soBanhByCaGhi: ghi })
    if (bales === null) {
      delete ca[shift]
      delete ghi[shift]
    } else {
      // The count and the note of when it was made share a key and are set and removed together.
      ca[shift] = bales
      ghi[shift] = countedNow()
    }
  }
  const cells = countCell(main?.storageBinLabel ?? '', key, shift, bales)
  const saved = await changeBales(key, count, [shift], cells)
  if (saved) settleCount(key, shift)
  return saved
}

export const saveBaleType = (key: string, type: string) => changeBales(key, (bales) => void (bales.bt = type), [])

// ---- bales of other grades

export const extraLines = (key: string) => compartmentBales(campaignsOfCompartment(key)).extra

/** For the last shift of the day in view: people correct it where it was another one. */
export function addExtra(key: string) {
  // While the plan is being read, or if there is none, the line starts without a shift; setExtra
  // then accepts no bales until one is chosen.
  const last = shiftsOfDay(processing.date)?.at(-1)
  const line: ExtraBales = { key: last ? shiftKey(processing.date, last.code) : '', count: 0, ...countedNow() }
  return changeBales(key, ({ extra }) => void extra.push(line), [])
}

/**
 * Replaces or, with null, removes one line. The place on the page may be out of date by the time
 * the change runs, so the line is looked for again among the stored ones, and the given place is
 * only a hint.
 */
async function changeLine(key: string, at: number, change: Partial<ExtraBales> | null, keys: readonly string[]) {
  const line = extraLines(key)[at]!
  const { main } = compartmentBales(campaignsOfCompartment(key))
  let [known, next]: (ExtraBales | undefined)[] = [line]
  const saved = await changeBales(
    key,
    ({ extra }) => {
      // Asked inside the change, when its turn has come, because an earlier change in the queue
      // may have altered this same line.
      known = lineNow(key, line)
      const now = placeOfLine(extra, known, at)
      // Throwing ends the transaction without a write; going on with a place of -1 would make
      // splice hit the last line.
      if (now < 0) throw new Error('dòng này vừa được máy khác sửa hoặc xóa.')
      next = change ? { ...extra[now]!, ...change } : undefined
      // With a new line the splice swaps it in at the same place; without one it just takes the
      // old line out.
      extra.splice(now, 1, ...(next ? [next] : []))
    },
    keys,
    extraCell(main?.storageBinLabel ?? '', key, line, at, change),
  )
  // After a removal next is undefined, and there is no line left to follow.
  if (saved && next) followNetwork(key, known!, next)
  if (saved) settleCount(key, `extra|${at}`)
  return saved
}

/** False: nothing was saved. */
export async function setExtra(key: string, at: number, field: ExtraField, typed: string): Promise<boolean> {
  const shown = extraLines(key)[at]
  if (!shown) return false
  // Starts from the line as last changed, which may be ahead of the one on the page, so that the
  // check below sees its present shift and count.
  const line = lineNow(key, shown)
  // For a count, an empty field means 0, while a text that is no number gives undefined and saves
  // nothing. The other fields are taken as typed.
  const value = field === 'count' ? (balesIn(typed) ?? (typed.trim() ? undefined : 0)) : typed
  if (value === undefined) return false
  const next = { ...line, [field]: value }
  // Tested on the line as it would become, so taking the shift away from a line with bales is
  // refused just like typing bales without a shift.
  if (wholeNumber(next.count) > 0 && !next.key) {
    notify('Chọn CA ép ra số bành này trước, rồi mới nhập số bành.', 'error')
    redraw()
    return false
  }
  // Both the old and the new shift are named, because moving a line changes the bales of both.
  return changeLine(key, at, { [field]: value, ...countedNow() }, [line.key, next.key])
}

export const dropExtra = (key: string, at: number) => {
  // A line that is gone gives undefined and starts no change.
  const line = extraLines(key)[at]
  return line && changeLine(key, at, null, [line.key])
}

publish({
  _mtCaOfDay: shiftsOfDay,
  _mtBinDots: campaignsOfCompartment,
  _mtBanhExSet: setExtra,
  _nganThungList: compartmentTrolleys,
})
