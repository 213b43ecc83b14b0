// Upkeep of the sampling plan's history: records that belong to nothing, the table as a file, and why a lot has its phase.
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import type { Tracking } from '#records/laboratory-plan'
import { gradeOfProduct, isInternalGrade } from '#chatluong/terms/core/constants'
import { INDICATOR_KEYS } from '#chatluong/terms/core/indicators'
import { lotKey } from '#chatluong/terms/core/lot-identity'
import { productionNumber } from '#chatluong/sampling/core/quantity-rules'
import { keyOfTracking, NEEDED_RUN } from '#chatluong/sampling/core/sampling-chain'
import { loadSamples, labLots, sampleList, samples } from '#chatluong/samples/samples'
import { sourceName } from '#chatluong/samples/sources'
import { softDeleteBatch } from '#chatluong/trash/trash'
import { inTransactions } from '#utils/documents/batches'
import { today } from '#utils/dates'
import { db, doc } from '#utils/db'
import { isUnsentId } from '#utils/lists/device-list'
import { publish } from '#utils/modules'
import { saveFile } from '#utils/papers/save-file'
import { csvCell } from '#utils/text'
import {
  isLotFullyTested,
  inspectionChain,
  getActiveSeasonStart,
  getCurrentInspectionMode,
  getPhaseForFactoryGrade,
  loadSampTracking,
  sampTrackingData,
  trackingList,
} from './sampling-plan'
import { getAutoSampleQty } from './sampling-quantities'

/** Nothing is deleted by lists that could not be read. */
async function listsRead() {
  // Reads both lists at the same time and answers true only if the user may delete and both are
  // fresh and without a problem. A sample list read in part would make good records look as if
  // their lot were gone.
  await Promise.all([loadSamples(), loadSampTracking()])
  if (!me.may('laboratory.canDelete')) showToast('Bạn không có quyền xóa dữ liệu theo dõi.', 'error')
  else if ([sampleList, trackingList].some(({ fresh, problem }) => !fresh || problem))
    showToast('Chưa đọc được số liệu từ máy chủ. Kiểm tra mạng rồi thử lại.', 'error')
  else return true
  return false
}

/**
 * Finds records whose lot no longer appears among the samples and, once confirmed, moves them to
 * the trash.
 */
export async function cleanOrphanedTracking() {
  if (!(await listsRead())) return
  if (!sampTrackingData.length) return showToast('Không có tracking record nào', 'info')
  // The material source isn't part of the name, so a record that differs from its sample only in
  // the source still counts as known.
  const nameOf = (factory: string, grade: string, key: string) => [factory, grade, key].join('|')
  const known = new Set(
    samples.flatMap((one) =>
      one.factory && one.grade && one.batchPKN ? [nameOf(one.factory, one.grade, lotKey(one))] : [],
    ),
  )
  // Records without lot, factory or grade can't be matched and are left alone, as are those with
  // an unsent id.
  const orphans = sampTrackingData.filter(
    (one) =>
      one.lotPKN &&
      one.factory &&
      one.grade &&
      !isUnsentId(one.id) &&
      !known.has(nameOf(one.factory, one.grade, keyOfTracking(one))),
  )
  if (!orphans.length) return showToast('Không có tracking mồ côi', 'success')
  // The question names ten at most. With 13 orphans, ten are listed and `rest` is 3; with ten or
  // fewer it is 0 and its line drops out.
  const shown = orphans.slice(0, 10).map((one) => `• ${one.factory} / ${one.grade} / Lô ${one.lotPKN} (${one.date})`)
  const rest = orphans.length - shown.length
  const text = [
    ...shown,
    ...(rest ? [`... và ${rest} bản ghi khác`] : []),
    '',
    'Xóa hết? (Có thể khôi phục trong Thùng Rác)',
  ]
  const title = `Tìm thấy ${orphans.length} tracking mồ côi (lô không còn trong soạn mẫu):`
  if (!(await ask({ title, text: text.join('\n'), yes: 'Xóa hết', no: 'Giữ lại', danger: true }))) return
  // A failure is reported here and not passed on, so the reload below runs either way and the list
  // shows what is really left.
  try {
    const { count } = await softDeleteBatch(
      trackingList.name,
      orphans.map(({ id }) => id),
    )
    showToast(`Đã dọn ${count} tracking mồ côi`, 'success')
  } catch (error) {
    showToast(`Chưa dọn hết: ${reasonOf(error)}`, 'error')
  }
  await loadSampTracking()
}

/** The laboratory's own grades take no part in the plan. Answers how many records were removed. */
export async function cleanupInternalGradeTracking(): Promise<number> {
  if (!(await listsRead())) return 0
  // Chosen by the grade alone; whether the lot still has a sample plays no part.
  const own = sampTrackingData.filter(({ grade, id }) => isInternalGrade(grade) && !isUnsentId(id))
  if (!own.length) {
    console.warn('✓ Không có tracking record nào của hạng nội bộ.')
    showToast('Không có tracking record nào của hạng nội bộ.', 'info')
    return 0
  }
  const title = `Xóa ${own.length} tracking record của SVR 20* (hạng nội bộ không xét chuyển GĐ)?`
  const text = 'Các bản ghi này bị xóa hẳn, không vào Thùng rác.'
  if (!(await ask({ title, text, yes: 'Xóa hẳn', no: 'Giữ lại', danger: true }))) return 0
  let count = 0
  try {
    // Deletes the documents themselves, unlike the orphans above, which go through the trash. This
    // can't be taken back.
    count = await inTransactions(db, own, (batch, { id }) => batch.delete(doc(db, trackingList.name, id)))
    showToast(`Đã dọn ${count} tracking record của SVR 20*.`, 'success')
  } catch (error) {
    showToast(`Chưa dọn hết: ${reasonOf(error)}`, 'error')
  }
  await loadSampTracking()
  return count
}

// ---- the table as a file

const head = 'STT,Ngày,Nhà Máy,Hạng SVR,Nguồn NL,Số Lô PKN,Số Lô NM,Giai Đoạn,PP,Chế Độ KT,Kết Quả,Ghi Chú'
/**
 * Only the modes that differ from the normal one; the export writes 'Thường' for anything not
 * found here.
 */
const modes: Record<string, string> = { tight: 'Ngặt', reduced: 'Giảm' }

/**
 * The factory's lot number as the sample has it now, for example '12' and 'A' as '12A'. Several
 * samples can share a lot key, so factory, grade and source must match too, a missing source
 * counting as ''. Without a match the number kept in the record is used.
 */
function factoryLot(record: Tracking) {
  const { factory, grade, materialSource = '' } = record
  const sample = labLots()
    .all(keyOfTracking(record))
    .find((one) => one.factory === factory && one.grade === grade && (one.materialSource ?? '') === materialSource)
  return sample ? `${sample.batchNM ?? ''}${sample.materialSuffix ?? ''}` : record.lotNM
}

/** Oldest first, hidden records too. */
export function trackingCsv(records: readonly Tracking[]) {
  // Sorts a copy. Records without a date count as '' and come first, and the running number is
  // given after sorting.
  const lines = [...records]
    .sort((one, other) => (one.date ?? '').localeCompare(other.date ?? ''))
    .map((one, at) => {
      // The order must follow `head`, whose first column is the running number. A phase other than
      // 2 is written as GĐ1 and a method other than 'sigma' as s.
      const fields = [
        one.date,
        one.factoryName || one.factory,
        one.grade && gradeOfProduct(one.grade),
        sourceName(one.materialSource),
        one.lotPKN,
        factoryLot(one),
        one.phase === 2 ? 'GĐ2' : 'GĐ1',
        one.method === 'sigma' ? 'σ' : 's',
        modes[one.mode ?? ''] ?? 'Thường',
        one.result,
        one.note,
      ]
      return [at + 1, ...fields.map(csvCell)].join(',')
    })
  // The byte order mark at the front lets spreadsheet programs recognise UTF-8, without which the
  // Vietnamese letters may come out garbled. The last line ends with a break too.
  return `\uFEFF${[head, ...lines].map((line) => `${line}\n`).join('')}`
}

/** What the table's filters leave. */
export function exportSampTracking() {
  // Reads the two filters from the page by their ids, which `tracking-view` sets. If the tracking
  // panel isn't drawn, the fields are missing, both values are '' and nothing is filtered out.
  const chosen = (id: string) => (document.getElementById(id) as HTMLSelectElement | null)?.value ?? ''
  const [factory, grade] = [chosen('sampTrackFactory'), chosen('sampTrackGrade')]
  // Neither the switch for hidden records nor the row limit of the table counts here.
  const records = sampTrackingData.filter(
    (one) => (!factory || one.factory === factory) && (!grade || one.grade === grade),
  )
  saveFile(`Thong_ke_giam_mau_${today()}.csv`, trackingCsv(records), 'text/csv;charset=utf-8;')
}

// ---- for the console

/** Why does the lot have its phase? By its number, or "2026/57". */
export async function debugLotPhase(lot: string | number) {
  // Prints what the phase of a lot rests on: its season start, the records of its combination, the
  // chain before it, and finally what the plan itself answers.
  if (!trackingList.fresh) await loadSampTracking()
  const sample = String(lot).includes('/') ? labLots().get(String(lot)) : labLots().latest(lot)
  if (!sample) return console.warn(`Không tìm thấy sample PKN=${lot}`)
  const { factory = '', grade = '', materialSource: source = '', batchNM } = sample
  // The day of sampling comes first, the day of preparation stands in for it, and '' remains if
  // both are missing.
  const day = sample.sampleDate || sample.prepDate || ''
  const key = lotKey(sample)
  console.warn({ factory, grade, source, day, season: getActiveSeasonStart(factory, day) })
  // The records of the same factory, grade and source, without regard to the season, to be held
  // against the chain printed next.
  console.table(
    sampTrackingData
      .filter((one) => one.factory === factory && one.grade === grade && (one.materialSource ?? '') === source)
      .sort(
        (one, other) =>
          (one.date ?? '').localeCompare(other.date ?? '') ||
          productionNumber(one.lotPKN) - productionNumber(other.lotPKN),
      )
      .map(({ lotPKN, date, phase, result, mode }) => ({ lotPKN, date, phase, result, mode })),
  )
  const before = inspectionChain(factory, grade, source, day, key)
  console.table(before)
  // The place of the last lot that isn't 'A', a pending one included. For A, NA, A, A it is 1, so
  // the run starts at 2 and has two lots. If nothing breaks the chain it is -1 and the run is the
  // whole chain.
  const broken = before.map(({ result }) => result === 'A').lastIndexOf(false)
  const run = before.slice(broken + 1)
  console.warn(`Chuỗi lô "A" liền trước: ${run.length}`)
  if (run.length < NEEDED_RUN) console.warn(`→ GĐ1: còn thiếu ${NEEDED_RUN - run.length} lô "A" để đủ ${NEEDED_RUN}.`)
  else {
    // A long enough run isn't sufficient: its last `NEEDED_RUN` lots must also be fully tested.
    // Those that aren't are named.
    const short = run.slice(-NEEDED_RUN).filter((one) => !isLotFullyTested(one.key))
    console.warn(
      short.length
        ? `→ GĐ1: chưa đủ 13 mẫu ở các lô ${short.map(({ lotPKN }) => lotPKN).join(', ')}.`
        : '→ Phải là GĐ2.',
    )
  }
  // The answers of the plan's own functions for the same lot and day, to compare with the
  // reasoning printed above.
  console.warn({
    phase: getPhaseForFactoryGrade(factory, grade, source, day, key),
    mode: getCurrentInspectionMode(factory, grade, source, day, key),
  })
  console.table(
    INDICATOR_KEYS.map((flag) => ({
      flag,
      qty: getAutoSampleQty(factory, grade, flag, source, day, sample.batchPKN, batchNM),
    })),
  )
}

publish({ cleanOrphanedTracking, cleanupInternalGradeTracking, exportSampTracking, debugLotPhase })
