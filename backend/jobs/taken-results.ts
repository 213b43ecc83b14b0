// What the quality laboratory corrects reaches the storage lots that have taken its results over: by them latex leaves.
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

function follow({ documents }: Backend, number: string) {
  const sample = documents.get<LatexSample & { lyTamLoId?: string }>(`${LATEX_SAMPLES}/${number}`)
  const place = `${STORAGE_LOTS}/${sample?.lyTamLoId}`
  const lot = sample?.lyTamLoId && isDocumentId(sample.lyTamLoId) ? documents.get<StorageLot>(place) : null
  const taken = lot && resultsOf(lot).find(({ pkn }) => pkn === number)
  if (!taken) return
  const sheets = documents.list<TestSheet>(TESTS_LATEX, {
    where: [['testDate', '==', sample!.prepDate || sample!.sampleDate]],
  })
  const measured = takenOver(
    meansOf(
      sheets.map(({ data }) => data),
      number,
    ),
  )
  const keys = Object.keys(measured) as (keyof Means)[]
  if (keys.every((key) => (taken[key] ?? null) === measured[key])) return
  const { id, ...before } = taken
  const result: LotResult = { ...before, ...measured, suaLuc: new Date().toISOString(), suaBoi: 'Phòng QLCL' }
  // Latex left by the old one, which stays: for the rest of the lot the new one counts.
  const isHeld = !!resultHeld(lot, taken, today())
  if (isHeld) Object.assign(result, { ngay: today(), ghiChu: `Phòng QLCL sửa kết quả mã ${number} sau khi đã xuất` })
  documents.set(place, { kn: { [isHeld ? `kQLCL${number}_${today()}` : id]: result } }, { merge: true })
}

/** What the sheet says of each sample on its day; nothing once it is in the bin. */
const said = (sheet: TestSheet | null) =>
  new Set(
    (sheet && !sheet.deletedAt ? (sheet.rows ?? []) : []).map((row) => JSON.stringify([row.lot, sheet!.testDate, row])),
  )

onWrite(TESTS_LATEX, ({ backend, before, after }) => {
  const [was, is] = [before, after].map((sheet) => said(sheet as TestSheet | null)) as [Set<string>, Set<string>]
  const changed = [...was, ...is].filter((row) => !was.has(row) || !is.has(row))
  const numbers = new Set(changed.map((row) => String((JSON.parse(row) as unknown[])[0])))
  for (const number of numbers) if (isDocumentId(number)) follow(backend, number)
})
