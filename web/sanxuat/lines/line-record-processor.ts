// Line records: reading and saving them, their way through the five stages, and the batches that their troughs come from.
import { LINE_RECORDS, type LineRecord, type TroughLink } from '#records/line-records'
import { nameOfPerson } from '#records/personnel'
import { LINE_STAGES, type LineStage, type TimelineEntry } from '#records/production-stages'
import {
  answered,
  arrayUnion,
  collection,
  db,
  doc,
  type DocumentData,
  type DocumentReference,
  FieldPath,
  getDocs,
  getDocsFromServer,
  query,
  runTransaction,
  serverTimestamp,
  setDoc,
  updateDoc,
  where,
} from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { batchesOfDay } from '#sanxuat/batches/batch-processor'
import { batchLinks } from '#sanxuat/rolling/core/troughs'

export interface RecordFilters {
  /** Keeps records that have reached the stage or hold data of it. */
  stage?: string
  line?: string
  shift?: string
  status?: string
  keyword?: string
}

type Person = { id?: string | null; hoTen?: string; name?: string } | null | undefined
/** The record as the page holds it. */
type Loaded = Pick<LineRecord, 'currentStage' | 'status'>

/** A transaction or a batch. */
interface Writer {
  set: (ref: DocumentReference, data: DocumentData) => unknown
  update: (ref: DocumentReference, data: DocumentData) => unknown
}

const indexOf = (stage: unknown) => (LINE_STAGES as readonly unknown[]).indexOf(stage)
const stageAt = (stage: unknown, step: 1 | -1): LineStage | null =>
  indexOf(stage) < 0 ? null : (LINE_STAGES[indexOf(stage) + step] ?? null)

/** Moves a record unless somebody else did so since the page read it. */
async function move(
  id: string,
  { currentStage }: Loaded,
  changes: [string | FieldPath, unknown][],
  history?: TimelineEntry,
) {
  const ref = doc(db, LINE_RECORDS, id)
  await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(ref)).data() as LineRecord | undefined
    if (!stored || stored.deletedAt) throw new Error('Phiếu đã bị xóa trên máy khác.')
    if (stored.currentStage && stored.currentStage !== currentStage)
      throw new Error('Phiếu đã được chuyển bước trên máy khác. Tải lại rồi thử lại.')
    const all = history ? [...changes, ['timeline', arrayUnion(history)]] : changes
    const [[field, value], ...rest] = all as [[string, unknown], ...[string, unknown][]]
    transaction.update(ref, field, value, ...rest.flat())
  })
}

const stamps = (user: Person): [string, unknown][] => [
  ['updatedAt', serverTimestamp()],
  ['updatedBy', user?.id ?? null],
]

const completion = (stage: string, user: Person): [FieldPath, unknown][] => [
  [new FieldPath('stageData', stage, 'completedAt'), serverTimestamp()],
  [new FieldPath('stageData', stage, 'completedBy'), user?.id ?? null],
  [new FieldPath('stageData', stage, 'completedByName'), nameOfPerson(user)],
]

export const LineRecordProcessor = {
  COLLECTION: LINE_RECORDS,
  LINE_STAGE_ORDER: LINE_STAGES,

  /**
   * The live records of a factory, of one day or of all. All days are read to decide deletions and reverts: that answer
   * comes from the server or fails. A failure is never an empty list.
   */
  async loadRecords(factoryId: string, dateStr?: string | null, filters?: RecordFilters | null): Promise<LineRecord[]> {
    if (!factoryId) return []
    try {
      const ofFactory = query(collection(db, LINE_RECORDS), where('factory', '==', factoryId))
      const { docs } = dateStr
        ? answered(await getDocs(query(ofFactory, where('date', '==', dateStr))))
        : await getDocsFromServer(ofFactory)
      const records = docs.map((one) => ({ ...one.data(), id: one.id }) as LineRecord)
      return LineRecordProcessor.filterRecords(
        records.filter(({ deletedAt }) => !deletedAt),
        filters,
      )
    } catch (error) {
      console.error('LineRecordProcessor.loadRecords error:', error)
      throw error
    }
  },

  /**
   * Gives the record's id. In an update, keys may be paths into the record: "stageData.say.trolleyDrying". `within` writes
   * as part of a transaction or batch; its `id` is that of a new record.
   */
  async saveRecord(
    data: Record<string, any>,
    recordId?: string | null,
    currentUser?: Person,
    within?: { transaction: Writer; id: string },
  ): Promise<string> {
    const records = collection(db, LINE_RECORDS)
    const stamped = { ...data, ...Object.fromEntries(stamps(currentUser)) }
    if (recordId) {
      const ref = doc(records, recordId)
      if (within) within.transaction.update(ref, stamped)
      else await updateDoc(ref, stamped)
      return recordId
    }
    const ref = within ? doc(records, within.id) : doc(records)
    const created = { ...stamped, createdAt: serverTimestamp(), createdBy: currentUser?.id ?? null }
    if (within) within.transaction.set(ref, created)
    else await setDoc(ref, created)
    return ref.id
  },

  /** Into the bin. Whether the record may go there is the caller's question. */
  async deleteRecord(recordId: string | null | undefined): Promise<void> {
    if (!recordId) return
    const deletedBy = me.id || null
    await updateDoc(doc(db, LINE_RECORDS, recordId), { deletedAt: serverTimestamp(), deletedBy })
  },

  filterRecords(
    records: readonly LineRecord[] | null | undefined,
    filters: RecordFilters | null | undefined,
  ): LineRecord[] {
    if (!records || !filters) return (records as LineRecord[]) ?? []
    const { stage, line, shift, status, keyword } = filters
    const reached = indexOf(stage)
    const word = keyword?.toLowerCase()
    return records.filter(
      (record) =>
        (reached < 0 || indexOf(record.currentStage) >= reached || !!record.stageData?.[LINE_STAGES[reached]!]) &&
        (!line || record.productionLine === line) &&
        (!shift || record.shift === shift) &&
        (!status || record.status === status) &&
        (!word || [record.recordCode, record.productionLine].some((text) => text?.toLowerCase().includes(word))),
    )
  },

  /**
   * The batches that hold these troughs of a day of coagulation. A trough that two batches name is linked to both.
   * Fails when the batches cannot be read: a record saved without its links would lose its origin.
   */
  async autoLinkMuongsToBatches(
    troughNumbers: readonly number[] | null | undefined,
    dateStr: string,
    factoryId: string,
  ): Promise<TroughLink[]> {
    if (!troughNumbers?.length || !dateStr || !factoryId) return []
    return batchLinks(await batchesOfDay(factoryId, dateStr), troughNumbers)
  },

  /**
   * Closes the current stage. Gives the next one, or null when the record is completed with it. `history`, here and below,
   * is written with the move.
   */
  async advanceRecord(
    recordId: string,
    record: Loaded,
    currentUser?: Person,
    history?: TimelineEntry,
  ): Promise<LineStage | null> {
    const stage = record.currentStage
    if (indexOf(stage) < 0) throw new Error(`Bước không hợp lệ: ${stage}`)
    const next = stageAt(stage, 1)
    const changes = [...stamps(currentUser), ...completion(stage!, currentUser)]
    await move(recordId, record, [...changes, next ? ['currentStage', next] : ['status', 'completed']], history)
    return next
  },

  /** Gives the stage before, or null, without a write, at the first one. What was entered stays stored. */
  async revertRecord(
    recordId: string,
    record: Loaded,
    currentUser?: Person,
    history?: TimelineEntry,
  ): Promise<LineStage | null> {
    const previous = stageAt(record.currentStage, -1)
    if (!previous) return null
    const reopened: [string, unknown][] = record.status === 'completed' ? [['status', 'processing']] : []
    await move(recordId, record, [...stamps(currentUser), ['currentStage', previous], ...reopened], history)
    return previous
  },

  /** From whatever stage it is at to the end of the last one. */
  async completeRecord(recordId: string, record: Loaded, currentUser?: Person, history?: TimelineEntry): Promise<void> {
    const last = LINE_STAGES.at(-1)!
    const changes: [string, unknown][] = [
      ['status', 'completed'],
      ['currentStage', last],
    ]
    await move(recordId, record, [...stamps(currentUser), ...completion(last, currentUser), ...changes], history)
  },

  calculateStats(records: readonly LineRecord[] | null | undefined) {
    const all = records ?? []
    const count = (name: (record: LineRecord) => string | undefined) => {
      const counts: Record<string, number> = {}
      for (const record of all) counts[name(record) || 'unknown'] = (counts[name(record) || 'unknown'] ?? 0) + 1
      return counts
    }
    const completed = all.filter(({ status }) => status === 'completed').length
    return {
      total: all.length,
      processing: all.length - completed,
      completed,
      byLine: count(({ productionLine }) => productionLine),
      byStage: count(({ currentStage }) => currentStage),
    }
  },

  /** "MN1-SX1-20260214" */
  generateRecordCode: (line: string, shift?: string | null, dateStr?: string | null) =>
    `${line}-${(shift ?? '').replace('-', '')}-${(dateStr ?? '').replaceAll('-', '')}`,

  getLineStageIndex: (stage: unknown) => indexOf(stage),
  getNextLineStage: (stage: unknown) => stageAt(stage, 1),
  getPrevLineStage: (stage: unknown) => stageAt(stage, -1),
  isLineStage: (stage: unknown): stage is LineStage => indexOf(stage) >= 0,
}

publish({ LineRecordProcessor })
