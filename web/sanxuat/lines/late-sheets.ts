// Sheets that a table of the factory saved without a network: only their changes are sent, on top of what others stored
// meanwhile. Where two entered the same, the stored value stays, and the later one goes back to the table that it was typed
// in. No screens in it: other pages send it, too.
import { theirsStays } from '#utils/together/both-told'
import { withFields } from '#utils/documents/field-at'
import type { TypedCells } from '#components/forms/entry-sheet'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import type { TimelineEntry } from '#records/production-stages'
import { parameterLabel } from '#sanxuat/core/parameters'
import { lotsOfRecord } from '#sanxuat/processing/record-uses'
import { thisMoment } from '#utils/dates'
import {
  arrayUnion,
  collection,
  db,
  deleteField,
  doc,
  getDocFromServer,
  getDocsFromServer,
  query,
  runTransaction,
  serverTimestamp,
  where,
} from '#utils/db'
import { notify } from '#utils/notify'
import { entryOf, type TypedForm } from '#utils/offline/outbox'
import { withLateChanges, type Choose, conflictText, type LateChanges, laidOver } from './core/late-changes'
import { besideOthers } from './core/late-campaigns'
import { DRIED_TROLLEYS, FILLED_TROLLEYS, trolleyFault, withFreeNumbers, withoutStrangers } from './core/late-trolleys'
import { type TakenTrough, withoutTaken } from './core/late-troughs'
import { isEqual } from '#utils/together/merge'

export interface LateSheet extends LateChanges {
  /** Without one a line record. */
  collection?: string
  /** Of the record; a new one has it from the start. */
  id: string
  /** What people call it. */
  name: string
  isNew: boolean
  /** Tells whether it has arrived. */
  history: readonly TimelineEntry[]
}

/** One press of "Lưu". */
export interface LateSheets {
  /** Where it was typed: the table, and factory and day ("A1|2026-02-14"); nothing for the form of a sheet. */
  table: string
  day: string
  cells: TypedCells
  /** Rows that were added or taken out. */
  beside?: object
  form?: TypedForm
  /** Refused, and in the table again. */
  isBack?: boolean
  by: string | null
  sheets: readonly LateSheet[]
}

const isIn = (record: LineRecord | undefined, { history }: LateSheet) =>
  history.some((one) =>
    record?.timeline?.some(({ timestamp, userId }) => timestamp === one.timestamp && userId === one.userId),
  )

const asNumber = (text: string) => Number(text.replaceAll('.', '').replace(',', '.'))
type Cell = LateSheets['cells'][number][1][number]
/** A trolley that goes in pushes another one out at the same time, and the oven goes off with the last one. */
const columns: Record<string, string> = { timeIn: 'in', timeOut: 'out', ovenShutdownTime: 'ovenShutdownTime' }
/** Ends, exits and shifts follow from what was typed; nobody is asked about them. */
const isTypedAs =
  (name: string, value: unknown) =>
  ([column, { text }]: Cell) =>
    (columns[name] ?? column) === column &&
    (typeof value === 'number' ? asNumber(String(text)) === value : !!value && text === value)

export const rowName = (row: { muong?: number; trolleyNo?: number } | undefined, field: string) =>
  row?.trolleyNo
    ? `thùng ${row.trolleyNo}`
    : row?.muong
      ? `mương ${row.muong}`
      : field.includes('|')
        ? `bành ca ${field.split('|')[1]}`
        : field.startsWith('param')
          ? parameterLabel(field)
          : field === 'count'
            ? 'bành cấp hạng khác'
            : 'thông số'

const stamps = /^updated(At|By|ByName)$/
/** Follow from other times: the end of a trough is the start of the next one. */
export const derivedFields = /^(tgKetThuc|paramTGXepHoc)$/

interface Clash {
  isOf: (cell: Cell) => boolean
  said: string
}
const heldElsewhere = ({ trough, time, by }: TakenTrough): Clash => ({
  isOf: isTypedAs('tgBatDau', time),
  said: conflictText(`mương ${trough}`, time, `đã cán ở phiếu ${by.recordCode ?? by.id}`),
})

/** By its time the record tells whether it has this. */
const sentAnew = (sheet: LateSheet): LateSheet => {
  const timestamp = thisMoment().toISOString()
  return { ...sheet, history: sheet.history.map((one) => ({ ...one, timestamp })) }
}

/** What goes over the stored record, and what of it somebody else has entered in another way. */
function overStored(stored: LineRecord, sheet: LateSheet, typed: readonly Cell[], ofForm: boolean) {
  const clashes: Clash[] = []
  const next = withLateChanges(stored, sheet)
  const theirs: Choose = (mine, other, name, row) => {
    if (stamps.test(name)) return mine
    const isOf = isTypedAs(name, mine)
    if (!derivedFields.test(name) && (ofForm ? typeof mine !== 'object' : typed.some(isOf)))
      clashes.push({ isOf, said: conflictText(rowName(row, name), mine, other) })
    return other
  }
  const now = thisMoment().toISOString()
  const fields = { ...sheet.fields, ...laidOver(stored, next, theirs) }
  for (const field of Object.keys(fields)) if (field.endsWith('.updatedAt')) fields[field] = now
  if (!clashes.length) return { fields, clashes }
  // Sent again, it has been seen: then it goes over the other one.
  const insisting = laidOver(stored, next, (mine) => mine)
  const changed = Object.keys(insisting).filter((field) => !isEqual(insisting[field], fields[field]))
  const again: LateSheet = {
    ...sheet,
    isNew: false,
    fields: Object.fromEntries(changed.map((field) => [field, insisting[field]])),
    madeFrom: changed.map((field) => ({ field, before: fields[field] ?? null })),
    history: sentAnew(sheet).history,
  }
  return { fields, clashes, again }
}

/** Sheets of the same latex share its troughs, and the numbers of its trolleys. */
async function sharing(sheets: readonly LateSheet[]) {
  const concerned = sheets.filter(({ fields }) =>
    Object.keys(fields).some(
      (field) => field === FILLED_TROLLEYS || field === 'muongNumbers' || DRIED_TROLLEYS.test(field),
    ),
  )
  if (!concerned.length) return []
  const ids = new Set(sheets.map(({ id }) => id))
  const dayOf = async ({ id, fields }: LateSheet) =>
    fields.taodongDate ??
    ((await getDocFromServer(doc(db, LINE_RECORDS, id))).data() as LineRecord | undefined)?.taodongDate
  const days = new Set((await Promise.all(concerned.map(dayOf))).filter(Boolean))
  const found = await Promise.all(
    [...days].map((day) => getDocsFromServer(query(collection(db, LINE_RECORDS), where('taodongDate', '==', day)))),
  )
  return found
    .flatMap(({ docs }) => docs.map((one) => ({ ...one.data(), id: one.id }) as LineRecord))
    .filter(({ id, deletedAt }) => !ids.has(id) && !deletedAt)
}

/** What finished lots of a record declare as their origin. */
export const ORIGIN_FIELDS = ['taodongDate', 'muongNumbers', 'storageCompartment'] as const

/** Without a network the form cannot ask for the lots. Tables add what is rolled later. */
async function keepsOrigin({ form, sheets }: LateSheets) {
  for (const { id, isNew, name, fields } of form ? sheets : []) {
    const lots = !isNew && ORIGIN_FIELDS.some((field) => field in fields) ? await lotsOfRecord(id) : []
    if (lots.length)
      throw new Error(`Phiếu ${name} đã tạo lô ${lots.join(', ')}: không đổi được ngày tạo đông, mương hay ngăn.`)
  }
}

/** The record as the page shows it until it has arrived. */
export const withLate = (stored: LineRecord | undefined, sheet: LateSheet): LineRecord =>
  stored
    ? withFields(stored, { ...sheet.fields, ...laidOver(stored, withLateChanges(stored, sheet)) })
    : ({ ...withFields({}, sheet.fields), id: sheet.id, timeline: sheet.history } as LineRecord)

async function store(data: LateSheets) {
  const { by, cells, sheets, form } = data
  await keepsOrigin(data)
  const others = await sharing(sheets)
  const typed = cells.flatMap(([, row]) => row)
  const found = await runTransaction(db, async (transaction) => {
    const places = sheets.map((one) => doc(db, one.collection ?? LINE_RECORDS, one.id))
    const records = await Promise.all(places.map((place) => transaction.get(place)))
    // Those of one press share the numbers of trolleys with each other, too.
    const next = sheets.map((late, index) => {
      const stored = records[index]!.data() as LineRecord | undefined
      return { ...withLate(stored, late), id: late.id }
    })
    return sheets.map((late, index) => {
      const stored = records[index]!.data() as LineRecord | undefined
      if (stored ? stored.deletedAt : !late.isNew) throw new Error(`Phiếu ${late.name} đã bị xóa trên máy khác.`)
      // A form goes back as a whole.
      const { sheet, taken } = form ? { sheet: late, taken: [] } : withoutTaken(late, stored, others)
      const elsewhere = { clashes: taken.map(heldElsewhere), ...(taken.length && { again: sentAnew(late) }) }
      const stamp = { updatedAt: serverTimestamp(), updatedBy: by }
      if (!stored) {
        const created = { createdAt: serverTimestamp(), createdBy: by, timeline: sheet.history }
        if (!taken.length || (sheet.fields.muongNumbers as number[]).length)
          transaction.set(places[index]!, { ...withFields({}, sheet.fields), ...stamp, ...created })
        return elsewhere
      }
      const isNews = !isIn(stored, sheet)
      const beside = [...others, ...next.filter(({ id }) => id !== sheet.id)]
      const counted = besideOthers(sheet, stored)
      const numbered =
        isNews && !form
          ? withFreeNumbers(counted.late, stored, next[index]!, beside)
          : { late: counted.late, renumbered: [] }
      const own = numbered.late
      const { fields, ...open } = overStored(stored, own, typed, !!form)
      next[index] = { ...withFields(stored, fields), id: sheet.id }
      const fault = isNews && trolleyFault(own, stored, next[index], beside)
      if (fault) throw new Error(fault)
      if (isNews)
        transaction.update(places[index]!, {
          ...Object.fromEntries(
            Object.entries(withoutStrangers(fields, next[index]!)).map(([field, value]) => [
              field,
              value ?? deleteField(),
            ]),
          ),
          ...(sheet.history.length && { timeline: arrayUnion(...sheet.history) }),
          ...stamp,
        })
      return {
        ...open,
        ...elsewhere,
        clashes: [...elsewhere.clashes, ...open.clashes],
        renumbered: [...counted.renumbered, ...numbered.renumbered],
      }
    })
  })
  const anew = found.flatMap((one) => ('renumbered' in one ? one.renumbered : []))
  if (anew.length) {
    const now = anew.map(({ from, to, known }) => `#${from} (${known}) nay là #${to}`)
    notify(`Máy khác vừa ghi thêm thùng, nên thùng bạn nhập khi mất mạng đổi số: ${now.join(', ')}.`, 'warning')
  }
  const clashes = found.flatMap((one) => one.clashes)
  if (!clashes.length) return
  data.sheets = found.flatMap((one) => ('again' in one && one.again) || [])
  data.cells = cells.flatMap(([row, all]) => {
    const open = all.filter((cell) => clashes.some(({ isOf }) => isOf(cell)))
    return open.length ? [[row, open] as (typeof cells)[number]] : []
  })
  // Rows beside the table that have arrived do not come back.
  const places = new Set(data.cells.map(([row]) => row))
  const isOpen = (row: unknown) => places.has((row as { place?: string }).place ?? '')
  data.beside = Object.fromEntries(
    Object.entries(data.beside ?? {}).flatMap(([name, rows]) =>
      Array.isArray(rows) ? [[name, rows.filter(isOpen)]] : [],
    ),
  )
  throw theirsStays(clashes.map(({ said }) => said))
}

export const LATE_SHEETS = 'phieudaychuyen'
export const lateSheets = entryOf<LateSheets>(LATE_SHEETS, store)
