// What the quality laboratory corrects reaches the storage lots that have taken its results over: by them latex leaves. A result
// by which it may not leave comes into its lot by itself.
import { isDeepStrictEqual } from 'node:util'
import { tankOf } from '#backend/chatluong/rules/tanks-of-samples'
import { limitsOf } from '#backend/sanxuat/rules/latex-results'
import { readerFor } from '#backend/rules/reader'
import type { Backend } from '#backend/services'
import { readAll } from '#backend/eudr/trace/records'
import { LATEX_SAMPLES, TESTS_LATEX } from '#records/laboratory'
import type { TestSheet } from '#records/laboratory-sheets'
import { type LotResult, STORAGE_LOTS } from '#records/latex-workbook'
import { kiemBo, nonRubber } from '#sanxuat/lytam/core/limits'
import { enteredAt, resultsOf, type StoredResult } from '#sanxuat/lytam/core/lot-tests'
import { resultHeld } from '#sanxuat/lytam/lot-rules'
import { type Means, meansOf, takenOver } from '#sanxuat/lytam/quality-results'
import { today } from '#utils/dates'
import { onChange, onWrite } from '#backend/jobs/index'

const OWN = 'kQLCL' // with the sample's number behind it: the entry of a lot into which its results were taken

const isTakenFrom =
  (number: string) =>
  ({ id, pkn, nguon }: StoredResult) =>
    id.split('_')[0] === OWN + number || (pkn === number && nguon === 'QLCL')

/** `sheet` as it was. A value that the factory has typed over is its own. */
function follow({ documents }: Backend, number: string, id: string, sheet: TestSheet | null) {
  const from = readerFor(documents)
  const [sample] = readAll(documents, LATEX_SAMPLES, { where: [['batchPKN', '==', number]] })
  const lot = tankOf(from, sample)
  if (!lot?.nhap) return
  const place = `${STORAGE_LOTS}/${lot.id}`
  const own = resultsOf(lot).filter((one) => one.pkn === number || one.id.split('_')[0] === OWN + number)
  const day = sample!.prepDate || sample!.sampleDate
  const stored = documents.list(TESTS_LATEX, { where: [['testDate', '==', day]] })
  const others = stored.flatMap((one) => (one.id === id ? [] : [one.data]))
  const measured = (sheets: TestSheet[]) => takenOver(meansOf(sheets, number))
  const before = measured(sheet && sheet.testDate === day ? [...others, sheet] : others)
  const now = measured(stored.map(({ data }) => data))
  const limits = limitsOf((path) => documents.get(path), lot)
  const stamps = { suaLuc: new Date().toISOString(), suaBoi: 'Phòng QLCL' }
  const isFailed = (means: Means) => kiemBo({ ...means, non: nonRubber(means) }, limits).dat === false
  if (!own.length) {
    if (!day || !isFailed(now)) return
    const loaiMau = sample!.lyTamLoaiMau === 'xuat' ? 'xuat' : 'sinhnhat'
    const told = { pkn: number, nguon: 'QLCL', nguoiTest: 'Phòng QLCL', ghiChu: `Từ app Chất lượng, mã ${number}` }
    const result: LotResult = { ngay: day, loaiMau, ...told, ...now, ...stamps, taoLuc: stamps.suaLuc }
    documents.set(place, { kn: { [OWN + number]: result } }, { merge: true })
    return
  }
  // A reading that failed counts until there is another one: a lot that lacks it would pass.
  if (isFailed(before)) for (const key of Object.keys(before) as (keyof Means)[]) now[key] ??= before[key]
  const corrected = (Object.keys(now) as (keyof Means)[]).filter((key) => now[key] !== before[key])
  for (const { id: entry, ...taken } of own) {
    const isOwn = (key: keyof Means) => (taken[key] ?? null) === before[key] || (!!taken.pkn && before[key] === null)
    const changes = corrected.filter(isOwn).map((key) => [key, now[key]])
    if (!changes.length) continue
    const result: LotResult = { ...taken, ...Object.fromEntries(changes), ...stamps, taoLuc: enteredAt(taken) }
    // Latex left by the old one, which stays: for the rest of the lot the new one counts.
    const isHeld = !!resultHeld(lot, taken, today())
    const ghiChu = `Phòng QLCL sửa kết quả mã ${number} sau khi đã xuất`
    if (isHeld) Object.assign(result, { ngay: today(), taoLuc: stamps.suaLuc, ghiChu })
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
  for (const number of numbers) if (number) follow(backend, number, id, before)
})

/** Somebody had named the wrong tank: its latex would stay, or leave, by what was found in another's. */
onChange(LATEX_SAMPLES, ['batchNM', 'lyTamLoId', 'sampleDate'], ({ backend, before, after }) => {
  if (!after.batchPKN) return
  const from = readerFor(backend.documents)
  const lot = tankOf(from, before)
  if (lot?.id === tankOf(from, after)?.id) return
  const isTaken = isTakenFrom(after.batchPKN)
  const tell = (tank: typeof lot, change: (id: string, result: LotResult) => LotResult | undefined) => {
    const kn = Object.entries(tank?.kn ?? {}).flatMap(([id, result]) => {
      const now = isTaken({ ...result, id }) ? change(id, result) : result
      return now ? [[id, now]] : []
    })
    if (!isDeepStrictEqual(Object.fromEntries(kn), tank?.kn ?? {}))
      backend.documents.update(`${STORAGE_LOTS}/${tank!.id}`, { kn: Object.fromEntries(kn) })
  }
  // By a result by which latex has left that stays, for what has left alone.
  tell(lot, (_, result) => (resultHeld(lot!, result, today()) ? { ...result, cuaLoKhac: true } : undefined))
  tell(tankOf(from, after), (_, { cuaLoKhac: _mark, ...result }) => result)
  follow(backend, after.batchPKN, '', null)
})
