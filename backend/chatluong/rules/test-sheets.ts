// The laboratory's test sheets. Results are entered by who tests the indicator; a closed sheet is its administrators' alone.
// Everybody who works there keeps the sheets in order: the grades that the sample book gives, rows that nobody needs.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import { LATEX_SAMPLES, SAMPLES, TESTS_LATEX, TESTS_SVR } from '#records/laboratory'
import { type CellEdit, TEST_CHANGES } from '#records/laboratory-audit'
import { TEST_SHEET_HELD } from '#records/laboratory-held'
import { TRASH_COLLECTION } from '#records/lab-trash'
import type { LabSample, SvrSample } from '#records/laboratory-samples'
import type { EquipmentRun, TestRow } from '#records/laboratory-sheets'
import { PUBLISHED_LOTS, type PublishedLots } from '#records/quality-reports'
import type { StoredDate } from '#records/values'

import { _auditDiffRows, editKey, removedRows } from '#chatluong/sheets/core/edits'
import { filedAs } from '#chatluong/sheets/core/latex'
import { followsReadings, rowFaults } from '#chatluong/sheets/core/possible'
import { rowKey } from '#chatluong/sheets/core/sheet-merge'
import { sheetName } from '#chatluong/sheets/core/sheet-name'
import { isMeasured, isPractice } from '#chatluong/sheets/core/typing'
import { definitionOf, hasValue, type IndicatorDefinition } from '#chatluong/terms/core/indicators'
import { LotBook, productionYear } from '#chatluong/terms/core/lot-identity'
import { instantOf, isDay, showDay } from '#utils/dates'
import { signs } from '#backend/rules/authors'
import { binned } from '#backend/rules/bin'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { intoTrash, isInTrash, WITH_LISTS, worksInLab } from './laboratory'
import { testDays } from './lot-verdicts'
import { changed, isAdmin, staff } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'

type Kind = 'svr' | 'latex'

const tests = (ask: Ask) => {
  const { indicator = '' } = (ask.doc ?? ask.next ?? {}) as { indicator?: string }
  return ask.may(`laboratory.enters:${indicator}`)
}

const rowsOf = (sheet: Data | null) => (Array.isArray(sheet?.rows) ? (sheet.rows as TestRow[]) : [])

const kept = new Set(['rows', 'updatedAt', '_syncAt', 'trimReason'])
const lotLists = new Set(['equipAssignments', 'nungSessions'])
const order = new Set(['grade', 'archived', 'archivedAt', 'archivedReason'])
/** What a row says, whatever its order is. */
const readings = (row: TestRow) =>
  JSON.stringify(
    Object.entries(row)
      .filter(([field]) => !order.has(field))
      .sort(([one], [other]) => (one < other ? -1 : 1)),
  )

/**
 * Samples that get another number or day take their results along, in the same commit. Answers a row as it may stand after
 * it, with the day of its sheet.
 */
function placesIn(ask: Ask, kind: Kind) {
  const { doc, earlier, after, stored } = ask
  const name = samplesOf[kind]
  const testDate = String(doc?.testDate)
  const known = new Map<string, readonly { lot: string; day: string }[]>()
  const moves = stored(name).length > 0
  const samplesNow = (lot: string) =>
    earlier(name, 'batchPKN', '==', lot).flatMap(({ id }) => {
      const sample = after(`${name}/${String(id)}`) as LabSample | null
      const to = sample && filedAs(sample)
      return to ? [{ lot: to.lot, day: testDate }, to] : []
    })
  return (row: TestRow) => {
    const lot = String(row.lot)
    if (moves && !known.has(lot)) known.set(lot, samplesNow(lot))
    return [
      `${testDate} ${readings(row)}`,
      ...(known.get(lot) ?? []).map((to) => `${to.day} ${readings({ ...row, lot: to.lot })}`),
    ]
  }
}

/** Samples that move take their own rows along, with the names: to another number, or to the sheet of another day. */
function movedHere({ next, stored, earlier, find, get }: Ask, kind: Kind) {
  let sheets: Data[] | undefined
  return (one: TestRow) => {
    if (!stored(samplesOf[kind]).length) return false
    // Numbers begin again each year.
    sheets ??= earlier(nameOf[kind], 'indicator', '==', next?.indicator).filter(
      ({ testDate }) => Math.abs(Date.parse(String(testDate)) - Date.parse(String(next?.testDate))) <= NEAR,
    )
    const from = find(samplesOf[kind], 'batchPKN', '==', String(one.lot)).flatMap(({ id, ...sample }) => {
      const old = get(`${samplesOf[kind]}/${String(id)}`)
      const [was, is] = [old ?? sample, sample].map((each) => filedAs(each as Partial<LabSample>))
      // Readings that were left behind on another sheet come to that of their sample, too.
      return isDeepStrictEqual(was, is) && is!.day !== next?.testDate ? [] : was!.lot
    })
    return sheets.some((sheet) =>
      rowsOf(sheet).some(
        (old) => from.includes(String(old.lot)) && readings({ ...old, lot: one.lot }) === readings(one),
      ),
    )
  }
}

/** Does the write leave every result as it was? Who may delete takes rows out and gives lots other numbers. */
function keepsResults(ask: Ask, kind: Kind) {
  const { doc, next, stored, earlier } = ask
  const deletes = ask.may('laboratory.canDelete')
  if (!next) return deletes
  if (!doc) {
    // Brought back from the trash, or of samples that have another day now.
    const moved = () => earlier(nameOf[kind], 'indicator', '==', next.indicator).flatMap(rowsOf)
    const there = new Set(
      [...binnedRows(ask, kind), ...(stored(samplesOf[kind]).length ? moved() : [])].map(withoutLot),
    )
    return deletes && rowsOf(next).every((one) => there.has(withoutLot(one)))
  }
  if (!changed(ask).every((field) => kept.has(field) || (deletes && lotLists.has(field)))) return false
  const [before, after] = [rowsOf(doc), rowsOf(next)]
  if (!deletes)
    return before.length === after.length && after.every((one, at) => readings(one) === readings(before[at]!))
  const there = new Set(before.flatMap(placesIn(ask, kind)))
  const hasMoved = movedHere(ask, kind)
  return after.every((one) => there.has(`${String(next.testDate)} ${readings(one)}`) || hasMoved(one))
}
const withoutLot = ({ lot: _any, ...row }: TestRow) => readings(row as TestRow)

/** A sheet lies days from the production of its lots; the same number of another year, many months. */
const NEAR = 60 * 86_400_000

function isPublished({ get, earlier }: Ask, lot: string, testDate: string) {
  const reportsOf = (year: string | number) =>
    Object.values((get(`${PUBLISHED_LOTS}/${year}`) as PublishedLots | null)?.lots[lot] ?? {})
  const year = Number(testDate.slice(0, 4))
  const isNear = (day: string) => Math.abs(Date.parse(testDate) - Date.parse(day)) <= NEAR
  if ([year, year - 1].some((one) => reportsOf(one).some(isNear))) return true
  // Tests are repeated for months: the sample book says whose results these would be.
  const sample = new LotBook(earlier(SAMPLES, 'batchPKN', '==', lot) as unknown as SvrSample[]).ofRow(testDate, lot)
  return !!sample && reportsOf(productionYear(sample)).length > 0
}

/** Results that buyers have been told stay as they are, for administrators too: the lot is withdrawn first. */
function keepsPublished(ask: Ask) {
  const { doc, next } = ask
  const byLot = (sheet: Data | null) => {
    const lots = new Map<string, string[]>()
    for (const row of sheet?.deletedAt ? [] : rowsOf(sheet)) {
      if (!hasValue(row.result)) continue
      const { grade: _follows, ...own } = row
      const text = JSON.stringify(Object.entries(own).sort(([one], [other]) => (one < other ? -1 : 1)))
      lots.set(String(row.lot), [...(lots.get(String(row.lot)) ?? []), text].sort())
    }
    return lots
  }
  const [before, after] = [byLot(doc), byLot(next)]
  const touched = [...new Set([...before.keys(), ...after.keys()])].filter(
    (lot) => !isDeepStrictEqual(before.get(lot), after.get(lot)),
  )
  const day = String((doc ?? next)?.testDate ?? '')
  return touched.every((lot) => !isPublished(ask, lot, day))
}

/** Does what was written down stand there still? What was left empty may be filled in. */
function stands(before: unknown, now: unknown): boolean {
  if (!before || typeof before !== 'object') return !hasValue(before) || before === now
  return Object.entries(before).every(([name, one]) => stands(one, (now as Data | undefined)?.[name]))
}
/** With which instruments and when lots were tested, buyers' auditors read on the sheet. */
function keepsInstruments(ask: Ask) {
  const { doc, next } = ask
  // Older forms are written anew when their dialog is opened.
  const runsOf = (sheet: Data | null, lot: string) =>
    ((sheet?.equipAssignments ?? []) as EquipmentRun[]).flatMap(
      ({ lots = [], equipName: _name, startTime: _start, endTime: _end, ...run }) =>
        lots.map(String).includes(lot) ? run : [],
    )
  if (!doc || isDeepStrictEqual(doc.equipAssignments, next?.equipAssignments)) return true
  const lots = new Set(((doc.equipAssignments ?? []) as EquipmentRun[]).flatMap((run) => (run.lots ?? []).map(String)))
  const changed = [...lots].filter((lot) => {
    const now = runsOf(next, lot)
    return !runsOf(doc, lot).every((run) => now.some((one) => stands(run, one)))
  })
  const out = changed.filter((lot) => isPublished(ask, lot, String(doc.testDate)))
  return insist(!out.length, `Lô ${out.join(', ')} đã công bố: giữ nguyên thiết bị và thời gian đã ghi.`)
}

/** Under another day or indicator its results would be nobody's, and open to changes again. */
const keepsPlace = ({ doc, next }: Ask) =>
  !doc || !next || (next.testDate === doc.testDate && next.indicator === doc.indicator)

const nameOf = { svr: TESTS_SVR, latex: TESTS_LATEX } as const
const samplesOf = { svr: SAMPLES, latex: LATEX_SAMPLES } as const
const live = (sheet: Data | null) => (sheet?.deletedAt ? [] : rowsOf(sheet))
const row = (one: unknown): one is TestRow => !!one && typeof one === 'object'

/** What the bin keeps of the sheet: what comes back from it was judged in its time. */
const binnedRows = (ask: Ask, kind: Kind) => binned(ask, nameOf[kind]).flatMap(rowsOf)

/** One sheet has the results of an indicator and a day: those of a second one would stand in their place. */
function hasOwnPlace(ask: Ask, kind: Kind) {
  const { id, doc, next } = ask
  if (doc || !next) return true
  const { indicator, testDate } = next
  const own = isDay(testDate) && id === sheetName(kind === 'svr' ? 'SVR' : 'LATEX', String(indicator), testDate)
  return own || binned(ask, nameOf[kind]).some((one) => one.indicator === indicator && one.testDate === testDate)
}

/** Pages look for a lot in these lists. */
const namesLots = ({ next }: Ask) =>
  [...lotLists].every((name) => {
    const runs = next?.[name] ?? []
    return Array.isArray(runs) && (runs as (Data | null)[]).every((run) => Array.isArray(run?.lots ?? []))
  })

/** Administrators bring whole backups back as they were. */
const isBackup = (ask: Ask) =>
  isAdmin(ask) && String(ask.next?.trimReason).startsWith('restore-') && ask.next?.trimReason !== ask.doc?.trimReason

const isOut = ({ archived, generated }: TestRow) => !!archived || !!generated
/** What was measured counts: only empty rows are taken out, or filled in for practice. */
const counts = (definition: IndicatorDefinition, one: TestRow, was: TestRow | undefined) =>
  !isOut(one) || !was || isOut(was) || !isMeasured(definition, was)

/** Cells hold figures and texts: from a list or a map no page could reckon, and the sheet would open for nobody. */
const OTHERS = new Set(['testers', 'measured'])
const isPlain = (one: TestRow) =>
  Object.entries(one).every(([field, value]) => !value || typeof value !== 'object' || OTHERS.has(field))

/** From 1, as it is written: 0 or "01" would be one more sample, and be taken before the others. */
const isNumbered = ({ sampleNo }: TestRow) => /^[1-9]\d{0,2}$/.test(String(sampleNo))

/** Only what somebody changes is judged. Throws what the person reads. */
function isMeasurable(ask: Ask, kind: Kind) {
  const { next, doc } = ask
  const definition = definitionOf(kind === 'svr' ? 'SVR' : 'LATEX', String(next?.indicator))
  if (!next || !definition) return true
  const old = live(doc)
  const same = new Set(old.map(withoutLot))
  const standing = (one: TestRow) => `${!!one.archived} ${withoutLot(one)}`
  const stands = new Set(old.map(standing))
  const there = new Map(old.filter(row).map((one) => [rowKey(one), one]))
  const numbers = definition.columns.flatMap(({ field, type }) => (type === 'number' || type === 'result' ? field : []))
  for (const one of rowsOf(next)) {
    const was = there.get(rowKey(one))
    const name = `Lô ${String(one.lot)}, mẫu ${String(one.sampleNo)}`
    insist(isPlain(one) || stands.has(standing(one)), `${name}: có ô không phải là số hoặc chữ.`)
    insist(
      stands.has(standing(one)) || counts(definition, one, was),
      `${name}: đã có kết quả, không bỏ ra khỏi phiếu được.`,
    )
    if (one.generated || same.has(withoutLot(one))) continue
    const before = (field: string) => (isPractice(was, field) ? null : (was?.[field] ?? null))
    const fields = numbers.filter((field) => !isDeepStrictEqual(before(field), one[field] ?? null))
    const fault = rowFaults(definition, one, fields).find(({ unlikely }) => !unlikely)
    const why =
      fault?.text ?? (fields.length && !followsReadings(definition, one, was) ? 'kết quả không khớp số đọc.' : '')
    const numbered = kind === 'latex' || !hasValue(one.result) || isNumbered(one)
    const isOld = () => binnedRows(ask, kind).some((kept) => withoutLot(kept) === withoutLot(one))
    insist((!why && numbered) || isOld(), `${name}: ${why || 'số mẫu đếm từ 1.'}`)
  }
  return true
}

/** A sample has one row on a sheet: with its good result twice, the mean would forget the one that failed. */
function standsOnce({ doc, next }: Ask) {
  const count = (rows: readonly TestRow[]) => {
    const found = new Map<string, number>()
    for (const one of rows.filter(row))
      if (one.lot && hasValue(one.result) && !isOut(one)) found.set(rowKey(one), (found.get(rowKey(one)) ?? 0) + 1)
    return found
  }
  const before = count(live(doc))
  const [twice] = [...count(rowsOf(next))].find(([key, rows]) => rows > Math.max(1, before.get(key) ?? 0)) ?? []
  return insist(!twice, `Lô ${twice?.replace('|', ', mẫu ')} có hai dòng kết quả trên phiếu: giữ một dòng.`)
}

/** Who typed readings stands beside them, and nobody names another. Samples that move take their rows along as they are. */
function isSigned(ask: Ask, kind: Kind) {
  const { doc, next, stored, earlier } = ask
  const testersIn = (rows: readonly unknown[]) =>
    new Map(rows.filter(row).flatMap(({ testers }) => Object.entries(testers ?? {}).map((one) => [String(one), one])))
  const known = testersIn(live(doc))
  const others = [...testersIn(rowsOf(next))].filter(([key, [uid, name]]) => !known.has(key) && !signs(ask, uid, name))
  if (!others.length) return true
  const moves = stored(samplesOf[kind]).length > 0
  const older = moves ? earlier(nameOf[kind], 'indicator', '==', next?.indicator).flatMap(rowsOf) : []
  const there = testersIn([...binnedRows(ask, kind), ...older])
  return others.every(([key]) => there.has(key))
}

/** Older rows are printed as the work of whoever began their sheet: that name stays. */
function keepsTester(ask: Ask, kind: Kind) {
  const { doc, next, caller, stored, earlier } = ask
  const tester = next?.tester ?? ''
  if (!next || tester === (doc?.tester ?? '')) return true
  if ((!doc?.tester || doc.deletedAt) && signs(ask, caller?.uid, tester)) return true
  const moves = !doc && stored(samplesOf[kind]).length > 0
  const older = moves ? earlier(nameOf[kind], 'indicator', '==', next.indicator) : []
  return [...binned(ask, nameOf[kind]), ...older].some((one) => (one.tester ?? '') === tester)
}

/**
 * Readings that nobody answers for would be printed as the work of whoever began the sheet: whoever types them puts his name
 * there, and it stays as long as they do.
 */
function answersFor(ask: Ask, kind: Kind) {
  const { doc, next, caller } = ask
  const definition = definitionOf(kind === 'svr' ? 'SVR' : 'LATEX', String(next?.indicator))
  if (!definition) return true
  const measured = definition.columns.filter(
    ({ field, type }) => field !== 'sampleNo' && (type === 'number' || type === 'result'),
  )
  const read = (one: TestRow) => JSON.stringify(measured.map(({ field }) => one[field] ?? null))
  const names = ({ testers = {} }: TestRow) => Object.entries(testers).map(String).sort().join()
  const before = new Set<string>()
  const ofLot = new Set<string>()
  /** Another sample of the lot may well have the same colour, measured by somebody else. */
  const ofSample = (one: TestRow) => `${rowKey(one)} ${read(one)}`
  const standing = live(doc).filter(row)
  // What was taken out may be found again, by whoever measures it anew.
  for (const one of standing) if (!one.generated) before.add(ofSample(one))
  for (const one of [...standing, ...binnedRows(ask, kind)]) {
    if (!one.generated) before.add(`${one.lot} ${read(one)} ${names(one)}`)
    for (const uid of Object.keys(one.testers ?? {})) ofLot.add(`${one.lot} ${uid}`)
  }
  const hasMoved = movedHere(ask, kind)
  return live(next)
    .filter(row)
    .every((one) => {
      if (one.generated || !(isMeasured(definition, one) || hasValue(one.result))) return true
      if (before.has(`${one.lot} ${read(one)} ${names(one)}`) || hasMoved(one)) return true
      // Beside him stand those who typed other readings of the lot.
      const { [caller!.uid]: own, ...others } = one.testers ?? {}
      return !before.has(ofSample(one)) && !!own && Object.keys(others).every((uid) => ofLot.has(`${one.lot} ${uid}`))
    })
}

/** A stored value changes, or goes, only with its entry in the log: who, why, what stood there and what stands there now. */
function isExplained(ask: Ask, kind: Kind) {
  const { id, doc, next, stored } = ask
  const old = live(doc)
  const now = live(next)
  const indicator = String(doc?.indicator)
  const places = placesIn(ask, kind)
  const kept = new Set(old.flatMap(places))
  const goneFrom = (rows: readonly TestRow[], sheets: readonly (Data | null)[]) => {
    const there = new Set(
      sheets.flatMap((sheet) => live(sheet).map((one) => `${String(sheet?.testDate)} ${readings(one)}`)),
    )
    return rows.filter((one) => !places(one).some((place) => there.has(place)))
  }
  let left = goneFrom(old, [next])
  // Samples that get another day take their results to its sheet.
  if (left.length && stored(samplesOf[kind]).length)
    left = goneFrom(
      left,
      stored(nameOf[kind]).filter((sheet) => sheet.indicator === doc?.indicator),
    )
  const other = now.filter((one) => !kept.has(`${String(next?.testDate)} ${readings(one)}`))
  // Who may delete clears the lots of a day; the bin keeps their sheets as they were.
  if (!other.length && ask.may('laboratory.canDelete') && isInTrash(nameOf[kind], ask)) return true
  const said = new Set(
    stored(TEST_CHANGES).flatMap((entry) =>
      entry.docId === id && String(entry.reason ?? '').trim() ? told(entry as unknown as CellEdit) : [],
    ),
  )
  const edits = [..._auditDiffRows(old, other, indicator), ...removedRows(left, other, indicator)]
  return edits.every((edit) => said.has(told(edit)))
}
const told = (edit: CellEdit) => [editKey(edit), edit.oldValue, edit.newValue ?? null].map(String).join('|')

/**
 * A sample has one result of an indicator: on a second sheet a better one would stand in its place, without a word. One that
 * was prepared anew has the same on both.
 */
function isFirst(ask: Ask) {
  const { id, doc, next, find, after } = ask
  const rows = (sheet: Data | null) => live(sheet).filter((one) => hasValue(one.result) && !isOut(one))
  const places = placesIn(ask, 'svr')
  const known = new Set(rows(doc).flatMap((one) => [rowKey(one), ...places(one)]))
  const day = String(next?.testDate)
  // What comes back from the bin was judged in its time; whatever else stands on that sheet was not, nor rows that did not count.
  const back = new Set(binnedRows(ask, 'svr').flatMap((one) => (isOut(one) ? [] : readings(one))))
  const fresh = rows(next).filter(
    (one) => !known.has(rowKey(one)) && !known.has(`${day} ${readings(one)}`) && !back.has(readings(one)),
  )
  const books = new Map<string, LotBook<SvrSample>>()
  const sampleOf = (testDate: string, lot: string) => {
    if (!books.has(lot)) books.set(lot, new LotBook(find(SAMPLES, 'batchPKN', '==', lot) as unknown as SvrSample[]))
    return books.get(lot)!.ofRow(testDate, lot)
  }
  const samples = new Map(fresh.map((one) => [rowKey(one), sampleOf(day, String(one.lot))]))
  const results = new Map(fresh.map((one) => [rowKey(one), Number(one.result)]))
  for (const testDate of testDays([...samples.values()].filter((one) => one !== undefined))) {
    const name = sheetName('SVR', String(next?.indicator), testDate)
    if (name === id) continue
    const other = after(`${TESTS_SVR}/${name}`)
    for (const one of rows(other)) {
      const sample = samples.get(rowKey(one))
      const isOther = Number(one.result) !== results.get(rowKey(one))
      const isTwice = !!sample && isOther && sampleOf(testDate, String(one.lot)) === sample
      insist(!isTwice, `Lô ${one.lot}, mẫu ${one.sampleNo} đã có kết quả ở phiếu ngày ${showDay(testDate)}.`)
    }
  }
  return true
}

/**
 * Numbers are given again once a day's samples are deleted: what comes back from the bin would be the results of other lots. Who
 * measures the new lot may well find the same colour; that is his own reading, and the bin keeps the older one.
 */
function findsItsLots({ id, doc, next, earlier, find, after, caller }: Ask, kind: Kind) {
  const there = new Set(live(doc).map(readings))
  const coming = live(next).filter((one) => hasValue(one.result) && !there.has(readings(one)))
  if (!coming.length) return true
  const leftAt = new Map<string, Date | undefined>()
  for (const entry of earlier(TRASH_COLLECTION, 'originalId', '==', id)) {
    if (entry.originalCollection !== nameOf[kind]) continue
    const isKept = !!after(`${TRASH_COLLECTION}/${String(entry.id)}`)
    for (const one of rowsOf(entry.originalData as Data))
      if (!isKept || !one.testers?.[caller!.uid]) leftAt.set(readings(one), instantOf(entry.deletedAt as StoredDate))
  }
  const back = new Map(coming.flatMap((one) => (leftAt.has(readings(one)) ? [[String(one.lot), one]] : [])))
  for (const [lot, one] of back) {
    const samples = find(samplesOf[kind], 'batchPKN', '==', lot) as unknown as SvrSample[]
    const now = new LotBook(samples).ofRow(String(next?.testDate), lot)
    const left = leftAt.get(readings(one))
    if (!now || !left || !((instantOf(now.createdAt) ?? left) > left)) continue
    const before = earlier(TRASH_COLLECTION, 'originalData.batchPKN', '==', lot)
      .filter(({ originalCollection }) => originalCollection === samplesOf[kind])
      .map(({ originalData }) => originalData as SvrSample)
      .filter((was) => productionYear(was) === productionYear(now))
    const isSame = (was: SvrSample) => was.batchNM === now.batchNM && (was.factory ?? '') === (now.factory ?? '')
    insist(
      !before.length || before.some(isSame),
      `Số P.KN ${lot} nay là của lô NM ${now.batchNM}, phiếu này ghi kết quả của lô NM ${before[0]?.batchNM}: đổi số P.KN của mẫu mới rồi khôi phục lại.`,
    )
  }
  return true
}

/** What is found in latex whose sample is hidden, or in the bin, would keep none of it from leaving by an older sample. */
function hasItsSample(ask: Ask) {
  const { doc, next, find, earlier } = ask
  const old = new Set([...live(doc), ...binnedRows(ask, 'latex')].map(readings))
  const isNew = (one: TestRow) => hasValue(one.result) && !one.generated && !old.has(readings(one))
  for (const lot of new Set(
    live(next)
      .filter(row)
      .flatMap((one) => (isNew(one) ? String(one.lot) : [])),
  )) {
    const samples = find(LATEX_SAMPLES, 'batchPKN', '==', lot)
    if (samples.some(({ deletedAt }) => !deletedAt)) continue
    insist(!samples.length, `Mẫu ${lot} đã ẩn khỏi sổ mẫu: hiện lại mẫu rồi nhập kết quả.`)
    const isBinned = earlier(TRASH_COLLECTION, 'originalData.batchPKN', '==', lot).some(
      ({ originalCollection }) => originalCollection === LATEX_SAMPLES,
    )
    insist(!isBinned, `Mẫu ${lot} đã xóa: khôi phục mẫu từ thùng rác rồi nhập kết quả.`)
  }
  return true
}

const sheets = (kind: Kind): Rule => ({
  holds: TEST_SHEET_HELD,
  read: (ask) => !!staff(ask),
  write(ask) {
    const { doc, next } = ask
    if (!worksInLab(ask, WITH_LISTS) || !noted(keepsPlace(ask), 'a sheet of another day or indicator')) return false
    if (!noted(namesLots(ask), 'instruments without a list of lots')) return false
    // Readings do not get lost by an old copy of a sheet: who takes rows out says why, each time anew.
    const isShorter = !!next && rowsOf(next).length < rowsOf(doc).length
    if (isShorter && (!next.trimReason || next.trimReason === doc?.trimReason)) return false
    // Nobody closes a sheet on readings that were made up for practice.
    const closes = !!next?.submittedBy && next.submittedBy !== doc?.submittedBy
    if (closes && rowsOf(next).some(({ generated }) => generated)) return false
    // Of a day to come nobody could open it again but an administrator.
    if (closes)
      insist(
        rowsOf(next).some(({ result }) => hasValue(result)),
        'Phiếu chưa có kết quả nào để hoàn tất.',
      )
    if (kind === 'svr' && !(keepsPublished(ask) && keepsInstruments(ask))) return false
    if (isBackup(ask)) return true
    if (!findsItsLots(ask, kind)) return false
    if (!standsOnce(ask) || !isMeasurable(ask, kind) || !noted(isSigned(ask, kind), 'readings in another name'))
      return false
    if (!noted(keepsTester(ask, kind), 'a sheet in another name')) return false
    if (isAdmin(ask)) return true
    if (!noted(hasOwnPlace(ask, kind), 'a second sheet of the day')) return false
    if (doc?.submittedBy) return false
    if (next?.submittedBy && !signs(ask, next.submittedBy, next.submittedByName)) return false
    const mayWrite = tests(ask) || keepsResults(ask, kind)
    if (!mayWrite && !ask.stored(samplesOf[kind]).length) return false
    insist(
      mayWrite,
      'Mẫu đã có kết quả của chỉ tiêu do người khác phụ trách: nhờ người có quyền xóa số liệu đổi ngày hoặc số P.KN.',
    )
    if (!noted(answersFor(ask, kind), 'readings without the name of who typed them')) return false
    insist(isExplained(ask, kind), 'Số liệu đã lưu chỉ đổi hoặc xóa được khi có lý do.')
    return kind === 'latex' ? hasItsSample(ask) : isFirst(ask)
  },
})

export const rules: Rules = {
  [TESTS_SVR]: intoTrash(TESTS_SVR, sheets('svr')),
  [TESTS_LATEX]: intoTrash(TESTS_LATEX, sheets('latex')),
}
