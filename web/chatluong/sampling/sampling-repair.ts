// Brings the quantities that samples carry in line with what the rules ask now, and takes the empty rows that a lower
// quantity leaves over out of the test sheets. Several devices may do it at the same moment: all reckon the same, and each
// record is read again before it is changed. A reading is never touched.
import { ask } from '#components/dialog'
import { showToast } from '#components/toast'
import { redraw } from '#components/screens'
import type { SvrFlag, SvrIndicator, SvrSample } from '#records/laboratory-samples'
import type { TestRow, TestSheet } from '#records/laboratory-sheets'
import { getGradeIndicatorsAt, hasFixedMooney } from '#chatluong/terms/core/constants'
import { hasValue, INDICATOR_KEYS, indicatorOf, namingFields, quantityOf } from '#chatluong/terms/core/indicators'
import { type LotKey, lotKey, lotNumber } from '#chatluong/terms/core/lot-identity'
import { labLots, sampleList, samples } from '#chatluong/samples/samples'
import { changeSheet } from '#chatluong/sheets/sheet-changes'
import { sheetLists, testsSVR } from '#chatluong/sheets/sheets'
import { isReducedSource } from '#chatluong/samples/sources'
import { thisMoment } from '#utils/dates'
import { db, doc, runTransaction, serverTimestamp } from '#utils/db'
import { keepInTab, tabText } from '#utils/device-store'
import { isUnsentId } from '#utils/lists/device-list'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { slicePause, mapInSlices } from '#utils/page/slices'
import { planLoaded } from './sampling-loaded'
import { sampTrackingData } from './sampling-plan'
import { requiredQty } from './sampling-quantities'

type Changes = Partial<Record<SvrFlag | `qty${SvrIndicator}`, number | boolean>>
/** Samples that each lot needs, by indicator. */
type Quantities = Map<LotKey, Partial<Record<string, number>>>

const isTested = ({ grade, sampleDate }: SvrSample, flag: SvrFlag) =>
  getGradeIndicatorsAt(grade, sampleDate)?.[flag] ?? true

// ---- samples

/** What the rules of a change rest on: when somebody has changed it meanwhile, it is reckoned anew the next time. */
const grounds = ['grade', 'factory', 'materialSource', 'sampleDate', 'batchNM', ...INDICATOR_KEYS] as const
const BATCH_SIZE = 100

type Change = readonly [SvrSample, Changes]

/** Answers those that were written: not what somebody else has changed meanwhile, nor what the server refuses this person. */
async function writeTogether(some: readonly Change[]): Promise<readonly Change[]> {
  try {
    return await runTransaction(
      db,
      async (transaction) => {
        const refs = some.map(([{ id }]) => doc(db, sampleList.name, id))
        const there = await Promise.all(refs.map((ref) => transaction.get(ref)))
        return some.filter(([sample, fields], nth) => {
          const stored = there[nth]!.data() as SvrSample | undefined
          if (!stored || grounds.some((field) => (stored[field] ?? '') !== (sample[field] ?? ''))) return false
          transaction.update(refs[nth]!, { ...fields, updatedAt: serverTimestamp() })
          return true
        })
      },
      { unasked: true },
    )
  } catch (error) {
    if ((error as { code?: string }).code !== 'permission-denied') throw error
    if (some.length < 2) {
      console.warn(`[số mẫu] P.KN ${some[0]?.[0].batchPKN}:`, (error as Error).message)
      return []
    }
    // One that is refused holds up none of the others.
    const half = Math.ceil(some.length / 2)
    return [...(await writeTogether(some.slice(0, half))), ...(await writeTogether(some.slice(half)))]
  }
}

/** Answers how many were written. */
async function writeSamples(changes: ReadonlyMap<SvrSample, Changes>) {
  const all = [...changes].filter(([{ id }]) => !isUnsentId(id))
  let count = 0
  for (let at = 0; at < all.length; at += BATCH_SIZE) {
    const written = await writeTogether(all.slice(at, at + BATCH_SIZE))
    for (const [sample, fields] of written) Object.assign(sample, fields)
    count += written.length
  }
  if (count) {
    changed('samples')
    redraw()
  }
  return count
}

// ---- surplus rows

/** Nobody has written anything into it. The vessel's number alone is nothing; a remark is something. */
const isEmpty = (row: TestRow) =>
  Object.entries(row).every(
    ([field, value]) => !hasValue(value) || (field !== 'note' && namingFields.includes(field)) || value === false,
  )

async function removeExcessRows(quantities: Quantities) {
  const numbers = new Set<string>()
  /** What any lot needs of an indicator: no row up to there is one too many, whichever lot it belongs to. */
  const least = new Map<string, number>()
  const pause = slicePause()
  for (const [key, needed] of quantities) {
    await pause()
    numbers.add(lotNumber(key))
    for (const [indicator, quantity = 0] of Object.entries(needed))
      least.set(indicator, Math.min(quantity, least.get(indicator) ?? Infinity))
  }
  const isSurplus = ({ indicator, testDate }: TestSheet, row: TestRow) => {
    const number = Number.parseInt(String(row.sampleNo), 10) || 0
    if (row.archived || !number || number <= (least.get(indicator) ?? Infinity)) return undefined
    if (!numbers.has(String(row.lot))) return undefined
    const needed = quantities.get(labLots().keyOfRow(testDate, row.lot))?.[indicator]
    return needed !== undefined && number > needed ? { number, needed } : undefined
  }
  let [archived, filled] = [0, 0]
  // Ten years have half a million rows.
  const sheets = await mapInSlices(testsSVR.slice(), (sheet) => ({
    sheet,
    surplus: (sheet.rows ?? []).filter((row) => isSurplus(sheet, row)),
  }))
  for (const { sheet, surplus } of sheets) {
    filled += surplus.filter((row) => !isEmpty(row)).length
    // A closed sheet stays as its tester has closed it.
    if (sheet.submittedBy || isUnsentId(sheet.id) || !surplus.some(isEmpty)) continue
    try {
      let count = 0
      await changeSheet('SVR', sheet.id, (stored) => {
        count = 0
        if (stored.submittedBy || stored.deletedAt) return undefined
        const rows = (stored.rows ?? []).map((row) => {
          const found = isEmpty(row) && isSurplus(stored, row)
          if (!found) return row
          count++
          const archivedReason = `auto: sampleNo=${found.number} > liveQty=${found.needed}`
          return { ...row, archived: true, archivedAt: thisMoment().toISOString(), archivedReason }
        })
        return count ? { rows } : undefined
      })
      archived += count
    } catch (error) {
      console.warn(`[số mẫu] phiếu ${sheet.id}:`, (error as Error).message)
    }
  }
  if (filled) console.warn(`[số mẫu] ${filled} mẫu vượt số mẫu yêu cầu nhưng đã có số liệu: giữ nguyên.`)
  return archived
}

// ---- repairs

interface Options {
  /** An indicator that the grade is not tested for counts as none, instead of being passed over. */
  untested?: boolean
}

/** Answers how many samples were corrected, and how many rows taken out. */
async function reconcile(of: readonly SvrSample[], { untested }: Options = {}) {
  const quantities: Quantities = new Map()
  const changes = new Map<SvrSample, Changes>()
  const pause = slicePause()
  for (const sample of of) {
    await pause()
    const needed: Partial<Record<string, number>> = {}
    const fields: Changes = {}
    for (const flag of INDICATOR_KEYS) {
      if (!sample[flag] || (!isTested(sample, flag) && !untested)) continue
      const quantity = isTested(sample, flag) ? requiredQty(sample, flag) : 0
      if (quantity === undefined) continue
      needed[indicatorOf(flag)] = quantity
      const isFixed = flag === 'chkML' && hasFixedMooney(sample.grade, sample.sampleDate)
      if (!isFixed && sample[quantityOf(flag)] !== quantity) fields[quantityOf(flag)] = quantity
    }
    if (Object.keys(fields).length) changes.set(sample, fields)
    // A hidden twin of a living lot does not decide over its rows.
    if (sample.batchPKN && labLots().get(lotKey(sample)) === sample) quantities.set(lotKey(sample), needed)
  }
  const corrected = await writeSamples(changes)
  return { corrected, archived: await removeExcessRows(quantities) }
}

interface Combination {
  factory: string
  grade: string
  source: string
}
type Combined = Pick<SvrSample, 'factory' | 'grade' | 'materialSource'>
/** Each once, in the order in which they first appear. */
function combinationsOf(records: readonly Combined[]): Combination[] {
  const found = new Map<string, Combination>()
  for (const { factory, grade, materialSource: source = '' } of records)
    if (factory && grade) found.set([factory, grade, source].join('|'), { factory, grade, source })
  return [...found.values()]
}
const living = () => samples.filter(({ deletedAt }) => !deletedAt)

const said = (corrected: number, archived: number, one: (n: number) => string, other: (n: number) => string) =>
  [corrected && one(corrected), archived && other(archived)].filter(Boolean)

/** Without a source all samples of the factory and grade; a sample without one belongs to any. */
export async function autoUpdateReducedSampleQty(factory: string, grade: string, source = '') {
  const of = living().filter(
    (one) =>
      one.factory === factory &&
      one.grade === grade &&
      (!source || !one.materialSource || one.materialSource === source),
  )
  if (!of.length || !me.writes) return
  if (!(await planLoaded())) throw new Error('Chưa đọc được đủ số liệu từ máy chủ.')
  const { corrected, archived } = await reconcile(of)
  const done = said(
    corrected,
    archived,
    (n) => `Đã đồng bộ số mẫu cho ${n} lô`,
    (n) => `cắt bớt ${n} giá trị thừa`,
  )
  if (done.length) showToast(`${done.join('; ')} → theo bảng số mẫu (${grade})`, 'info')
}

/** One after the other; answers how many went well. */
async function updateAll(combinations: readonly Combination[]) {
  let done = 0
  for (const { factory, grade, source } of combinations)
    try {
      await autoUpdateReducedSampleQty(factory, grade, source)
      done++
    } catch (error) {
      console.error(`[số mẫu] ${factory} ${grade} ${source}:`, error)
    }
  return done
}

/** After the material sources were saved: lots of those that begin with reduced inspection. */
export async function updateReducedSources() {
  if (!(await planLoaded())) return 0
  const straight = combinationsOf([...living(), ...sampTrackingData]).filter(({ source }) => isReducedSource(source))
  await updateAll(straight)
  return straight.length
}

/** After a change of a factory's seasons. */
export async function updateAfterSeasonChange(factory: string) {
  await planLoaded()
  const own = combinationsOf(sampTrackingData.filter((one) => one.factory === factory))
  const done = await updateAll(own)
  redraw()
  if (done === own.length) showToast(`Đã cập nhật qty samples cho NM ${factory} (phase tính live).`, 'success')
  else
    showToast(
      `Mới cập nhật số mẫu cho ${done}/${own.length} tổ hợp của NM ${factory}. Kiểm tra mạng rồi thử lại.`,
      'error',
    )
}

async function sheetsLoaded() {
  if (!sheetLists.SVR.fresh) showToast('⚠️ Đang tải kết quả KN SVR... vui lòng thử lại sau vài giây.', 'warning')
  if (await planLoaded()) return true
  showToast('❌ Không tải được testsSVR — không thể đồng bộ. Kiểm tra kết nối.', 'error')
  return false
}

export async function forceResyncAllSampleQty() {
  if (!samples.length) return showToast('Không có dữ liệu samples để đồng bộ.', 'info')
  if (!(await sheetsLoaded())) return
  const text = `Thao tác sẽ:
- Compute live phase/mode tại sampleDate cho từng lô
- Cập nhật samples[].qtyXX nếu sai
- Ghi vào Firestore

Không xóa data testsSVR.`
  const title = 'Tính lại số mẫu kế hoạch (qtyXX) cho TẤT CẢ lô trong samples[] dựa vào phase/mode LIVE?'
  if (!(await ask({ title, text, yes: 'Tính lại' }))) return
  const all = combinationsOf(living())
  showToast(`Bắt đầu đồng bộ ${all.length} combo...`, 'info')
  const done = await updateAll(all)
  showToast(
    `Hoàn tất đồng bộ ${done}/${all.length} combo. Reload trang để thấy thay đổi.`,
    done === all.length ? 'success' : 'warning',
  )
  redraw()
}

export async function repairSampleQuantities() {
  if (!(await sheetsLoaded())) return
  if (!samples.length) return showToast('Không có mẫu soạn nào!', 'error')
  const { corrected, archived } = await reconcile(
    samples.filter(({ factory, grade }) => factory && grade),
    { untested: true },
  )
  const done = said(
    corrected,
    archived,
    (n) => `Đã sửa số mẫu cho ${n} lô`,
    (n) => `${corrected ? '' : 'Đã '}cắt bớt ${n} giá trị thừa trong testsSVR`,
  )
  showToast(done.length ? `${done.join('; ')}!` : 'Không có lô nào cần sửa chữa.', 'info')
}

const DONE = 'qcAutoRepairDone'
/** Once in a browser session, behind the first tab. */
export async function repairOncePerSession() {
  if (tabText(DONE) || !samples.length || !me.writes) return
  if (!(await planLoaded())) return
  if (!sampTrackingData.length) return console.warn('[Auto-repair] Chưa có dữ liệu theo dõi lấy mẫu, để lần tải sau.')
  try {
    const { corrected, archived } = await reconcile(living().filter(({ factory, grade }) => factory && grade))
    const done = said(
      corrected,
      archived,
      (n) => `đồng bộ ${n} lô`,
      (n) => `dọn ${n} dòng trống thừa`,
    )
    if (done.length) showToast(`Auto-repair: ${done.join(', ')}`, 'info')
    keepInTab(DONE, '1')
  } catch (error) {
    console.warn('[Auto-repair] (không nghiêm trọng)', error)
  }
}

/** Takes indicators off the samples whose grade is not tested for them. */
export async function fixSampleIndicatorMismatch() {
  if (!samples.length) {
    console.warn('Chưa load samples')
    return []
  }
  const changes = new Map<SvrSample, Changes>()
  const fixed = samples.flatMap((sample) => {
    const fields: Changes = {}
    for (const flag of INDICATOR_KEYS) {
      if (!sample[flag] || isTested(sample, flag)) continue
      fields[flag] = false
      if (sample[quantityOf(flag)]) fields[quantityOf(flag)] = 0
    }
    if (!Object.keys(fields).length) return []
    changes.set(sample, fields)
    const was = { ...sample } as Record<string, unknown>
    const diff = Object.fromEntries(Object.entries(fields).map(([field, now]) => [field, { was: was[field], now }]))
    return [{ pkn: sample.batchPKN, grade: sample.grade, diff, id: sample.id }]
  })
  const count = await writeSamples(changes)
  console.info('=== fixSampleIndicatorMismatch ===')
  console.table(fixed)
  showToast(
    fixed.length
      ? `Đã dọn ${count} sample có flag chk sai. Reload trang để thấy kết quả đánh giá.`
      : 'Không có sample nào cần sửa.',
    'info',
  )
  return fixed
}

publish({
  autoUpdateReducedSampleQty,
  _recomputeStraightReducedCombos: updateReducedSources,
  _cascadeFactorySeasonChange: updateAfterSeasonChange,
  forceResyncAllSampleQty,
  repairSampleQuantities,
  _autoRepairOnLoad: repairOncePerSession,
  fixSampleIndicatorMismatch,
})
