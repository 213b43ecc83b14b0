// What the quality laboratory corrects reaches the storage lots that have taken its results over: by them latex leaves.
import { failedIn, limitsOf } from '#backend/rules/latex-lots'
import type { Backend } from '#backend/services'
import { LATEX_SAMPLES, TESTS_LATEX } from '#records/laboratory'
import type { LatexSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { type LotResult, STORAGE_LOTS, type StorageLot } from '#records/latex-workbook'
import { resultsOf } from '#sanxuat/lytam/calculations'
import { resultHeld } from '#sanxuat/lytam/lot-rules'
import { type Means, meansOf, takenOver } from '#sanxuat/lytam/quality-results'
import { today } from '#utils/dates'
import { isDocumentId } from '#utils/text'
import { onWrite } from './index'

const OWN = 'kQLCL' // with the sample's number behind it: the entry of a lot into which its results were taken

/** `sheet` as it was. A value that the factory has typed over is its own. */
function follow({ documents }: Backend, number: string, id: string, sheet: TestSheet | null) {
  const sample = documents.get<LatexSample>(`${LATEX_SAMPLES}/${number}`)
  const place = `${STORAGE_LOTS}/${sample?.lyTamLoId}`
  const lot = sample?.lyTamLoId && isDocumentId(sample.lyTamLoId) ? documents.get<StorageLot>(place) : null
  const own = lot ? resultsOf(lot).filter((one) => one.pkn === number || one.id.split('_')[0] === OWN + number) : []
  if (!lot || !own.length) return
  const day = sample!.prepDate || sample!.sampleDate
  const stored = documents.list<TestSheet>(TESTS_LATEX, { where: [['testDate', '==', day]] })
  const others = stored.flatMap((one) => (one.id === id ? [] : [one.data]))
  const measured = (sheets: TestSheet[]) => takenOver(meansOf(sheets, number))
  const earlier = sheet && sheet.testDate === day ? [...others, sheet] : others
  const before = measured(earlier)
  const now = measured(stored.map(({ data }) => data))
  // A reading that failed counts until there is another one: a lot that lacks it would pass.
  const failed = failedIn(
    earlier,
    number,
    limitsOf((path) => documents.get(path), lot),
  )
  for (const key of Object.keys(failed) as (keyof Means)[]) now[key] ??= failed[key]!
  const corrected = (Object.keys(now) as (keyof Means)[]).filter((key) => now[key] !== before[key])
  for (const { id: entry, ...taken } of own) {
    const isOwn = (key: keyof Means) => (taken[key] ?? null) === before[key] || (!!taken.pkn && before[key] === null)
    const changes = corrected.filter(isOwn).map((key) => [key, now[key]])
    if (!changes.length) continue
    const stamps = { suaLuc: new Date().toISOString(), suaBoi: 'Phòng QLCL' }
    const result: LotResult = { ...taken, ...Object.fromEntries(changes), ...stamps }
    // Latex left by the old one, which stays: for the rest of the lot the new one counts.
    const isHeld = !!resultHeld(lot, taken, today())
    if (isHeld) Object.assign(result, { ngay: today(), ghiChu: `Phòng QLCL sửa kết quả mã ${number} sau khi đã xuất` })
    const at = isHeld ? `${OWN}${number}_${today()}` : entry
    documents.set(place, { kn: { [at]: result } }, { merge: true })
  }
}

/** What the sheet says of each sample on its day; nothing once it is in the bin. */
const said = (sheet: TestSheet | null) =>
  new Set(
    (sheet && !sheet.deletedAt ? (sheet.rows ?? []) : []).map((row) => JSON.stringify([row.lot, sheet!.testDate, row])),
  )

onWrite(TESTS_LATEX, ({ backend, id, before, after }) => {
  const [was, is] = [before, after].map((sheet) => said(sheet as TestSheet | null)) as [Set<string>, Set<string>]
  const changed = [...was, ...is].filter((row) => !was.has(row) || !is.has(row))
  const numbers = new Set(changed.map((row) => String((JSON.parse(row) as unknown[])[0])))
  for (const number of numbers) if (isDocumentId(number)) follow(backend, number, id, before as TestSheet | null)
})
