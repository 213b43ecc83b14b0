// The assignment ledger: who is responsible for which tapping panel, and since when. Every write to the ledger and to the
// log of transfers goes through here; transfers and leaving also free the panels and move the worker, in one step.
import { ASSIGNMENTS, TRANSFERS, type AssignmentLine, type TransferRecord } from '#records/assignments'
import { COL } from '#records/garden'
import type { Panel } from '#records/panels'
import type { Worker } from '#records/workers'
import { inTransactions } from '#utils/documents/batches'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { addDays, dayOf, showDay, thisMoment, today } from '#utils/dates'
import {
  collection,
  db,
  deleteField,
  doc,
  getDocsFromServer,
  limit,
  query,
  runTransaction,
  where,
  writeBatch,
  type Firestore,
  type WriteBatch,
} from '#utils/db'
import { publish } from '#utils/modules'
import { byText } from '#utils/text'
import { formerLine, holdsOn, isUsedOn, joinedId, lineId } from './core/former-line'
import { leavingFault, mustBeNear } from './core/hand-over-day'
import { isVacant, sessionOf } from './core/panel-code'
import { readWhole } from '#utils/lists/whole-collection'

export interface NewAssignment {
  phanCaoId: string
  phien?: string
  /** Empty: the panel only loses whoever had it. */
  idnhanvien?: string
  tenNhanVien?: string
  loId?: string
  doiId?: string
  toId?: string
  /** Today, when missing. */
  tuNgay?: string
  /** Last day of the panel's period, when the next one is known already, and what ended it. */
  denNgay?: string
  closedSrc?: string
  lyDo?: string
  /** Reason on the lines that this one closes. */
  lyDoCu?: string
  source?: string
  by?: string
  /** The panel as it was, when its record keeps only the new worker: the former one gets a line if there was none. */
  before?: Panel
}

interface Move {
  idnhanvien: string
  tenNhanVien?: string
  /** Document of the worker; the worker's code, when missing. */
  workerDocId?: string
  tuTo?: string
  denTo?: string
  ngayHieuLuc?: string
  by?: string
}
export interface Transfer extends Move {
  loai: 'doi' | 'to'
  tuDoi?: string
  denDoi?: string
  capThucHien?: 'tochuc' | 'doi'
  ghiChu?: string
  /** False: the worker's panels stay with the worker. */
  freePhanCao?: boolean
  /** The worker gets back what `leftAt` finds at the new point. */
  takeBack?: boolean
}
export interface PairedTransfer extends Move {
  doiId: string
  /** Panels that the worker gives up. */
  srcs: { phanCaoId: string; phien?: string; docId: string }[]
  /** Vacant panels that the worker takes instead. */
  pairs: {
    srcPhanCaoId: string
    destPhanCaoId: string
    destPhien?: string
    destDocId?: string
    destLoId?: string
  }[]
}

type Line = AssignmentLine & { id: string }

let store: Firestore = db
const now = () => thisMoment().toISOString()
const lineRef = (id: string) => doc(store, ASSIGNMENTS, id)
const panelRef = (id: string) => doc(store, COL.phancao, id)

// What lies on the device may lack lines, and a line that is not seen stays open for ever: always ask the server.
async function find<Stored>(name: string, field: string, value: string | string[]) {
  const test = where(field, typeof value === 'string' ? '==' : 'in', value)
  const { docs } = await getDocsFromServer(query(collection(store, name), test))
  return docs.map((found) => ({ ...(found.data() as Stored), id: found.id }))
}
const linesOf = (field: keyof AssignmentLine, value: string) => find<AssignmentLine>(ASSIGNMENTS, field, value)
async function allLines(): Promise<Line[]> {
  const rows = await readWhole(collection(store, ASSIGNMENTS))
  return rows.map(({ id, data }) => ({ ...(data as unknown as AssignmentLine), id }))
}
/** A question names at most thirty panels or workers; for hundreds of them the whole ledger comes sooner. */
async function linesOfMany(field: 'phanCaoId' | 'idnhanvien', codes: readonly string[]) {
  const all = [...new Set(codes)]
  if (all.length > 300) return allLines()
  const parts = Array.from({ length: Math.ceil(all.length / 30) }, (_, at) => all.slice(at * 30, at * 30 + 30))
  return (await Promise.all(parts.map((part) => find<AssignmentLine>(ASSIGNMENTS, field, part)))).flat()
}

function close(to: WriteBatch, lines: Line[], denNgay: string, lyDo: string, source?: string) {
  for (const { id, closedSrc } of lines) {
    const by = source ? { closedSrc: source } : closedSrc && { closedSrc: deleteField() }
    to.update(lineRef(id), { trangThai: 'closed', denNgay, lyDo, updatedAt: now(), ...by })
  }
}

type Opened = Omit<AssignmentLine, 'denNgay' | 'trangThai' | 'createdAt' | 'closedSrc'>
function open(to: WriteBatch, id: string, line: Opened, { denNgay, closedSrc }: Partial<AssignmentLine> = {}) {
  const end = denNgay ? { denNgay, trangThai: 'closed' } : { denNgay: null, trangThai: 'active' }
  const fresh = { ...end, createdAt: now(), closedSrc: (denNgay && closedSrc) || deleteField() }
  to.set(lineRef(id), { ...line, ...fresh }, { merge: true })
}

const panelsOf = async (worker: string, day: string) =>
  (await find<Panel>(COL.phancao, 'idnhanvien', worker)).filter(isUsedOn(day))

/** Panels that went to the new reception point before their tapper, with their lot: they remain his. */
export const alreadyAt = (panels: readonly Pick<Panel, 'idvc_phancao' | 'idbophan'>[], point = '') =>
  new Set(panels.flatMap(({ idvc_phancao, idbophan }) => (point && idbophan === point ? idvc_phancao : [])))

function free(to: WriteBatch, panel: string, freedAt: string, freedReason?: string) {
  const nobody = { idnhanvien: deleteField(), ten_congnhan: deleteField(), trongChoPhan: true }
  to.update(panelRef(panel), { ...nobody, freedAt, updatedAt: now(), ...(freedReason && { freedReason }) })
}

const wasFreed = (panel: Panel | undefined, day: string) =>
  !!panel && !panel.la_archived && isVacant(panel) && panel.freedReason === 'nghi_viec' && panel.freedAt === day

/** Answers how many lines that makes. */
function remember(to: WriteBatch, panel: Panel, known: Line[], denNgay: string, lyDo: string): number {
  const [id, line] = formerLine(panel, known, denNgay, lyDo) ?? []
  if (id) to.set(lineRef(id), line)
  return Number(!!id)
}

/** `known`: the worker's earlier moves. A slip is put right on its day: then he came from where he was before it. */
function log(to: WriteBatch, record: Omit<TransferRecord, 'createdAt'>, known: readonly TransferRecord[]) {
  const { idnhanvien, ngayHieuLuc, loai } = record
  const first = known.find(
    (one) => one.idnhanvien === idnhanvien && one.ngayHieuLuc === ngayHieuLuc && one.loai === loai,
  )
  const from = first && { tuDoi: first.tuDoi, tuTo: first.tuTo }
  const place = doc(store, TRANSFERS, joinedId(idnhanvien, ngayHieuLuc, loai))
  to.set(place, { ...record, ...from, createdAt: now() }, { merge: true })
}
const movesOf = (worker: string) => find<TransferRecord>(TRANSFERS, 'idnhanvien', worker)

/** What one assignment writes, when these are the lines of its panel. */
function prepared(entry: NewAssignment, known: Line[]) {
  const { phanCaoId, phien = '', idnhanvien, toId = '', tuNgay = today(), denNgay, source } = entry
  const holder = entry.before?.idnhanvien ?? idnhanvien
  const lines = known.filter((line) => {
    if (phien && line.phien !== phien) return false
    if (!denNgay) return line.trangThai === 'active'
    return (
      line.tuNgay <= denNgay &&
      (line.trangThai === 'active' || (line.idnhanvien === holder && line.denNgay === denNgay))
    )
  })
  const kept = lines.filter((line) => line.idnhanvien === idnhanvien && (!line.toId || !toId || line.toId === toId))
  const ended = lines.filter((line) => !idnhanvien || !kept.includes(line))
  return (to: WriteBatch) => {
    const [end, reason] = [addDays(tuNgay, -1), entry.lyDoCu || 'taiphancong']
    close(to, ended, end, reason, source)
    if (entry.before) remember(to, entry.before, known, end, reason)
    if (!idnhanvien) return null
    if (kept.length) return kept.at(-1)!.id
    const id = lineId(known, phanCaoId, phien, idnhanvien, tuNgay)
    const line = {
      phanCaoId,
      phien,
      idnhanvien,
      tenNhanVien: entry.tenNhanVien ?? '',
      loId: entry.loId ?? '',
      doiId: entry.doiId ?? '',
      toId,
      tuNgay,
      lyDo: entry.lyDo || 'phancong',
      source: source || 'manual',
      createdBy: entry.by ?? '',
    }
    open(to, id, line, entry)
    return id
  }
}

const tapperOf = ({ idnhanvien, tenNhanVien = '' }: Move, day: string) => ({
  idnhanvien,
  ten_congnhan: tenNhanVien,
  trongChoPhan: deleteField(),
  assignedAt: day,
  updatedAt: now(),
})

/** What the worker's transfers emptied, with the day since when. */
export async function leftBy(worker: string): Promise<ReadonlyMap<string, string>> {
  const lines = await history('idnhanvien', worker)
  const moved = lines.filter(({ lyDo, denNgay }) => !!denNgay && lyDo.startsWith('luanchuyen'))
  return new Map(moved.map(({ phanCaoId, denNgay }) => [phanCaoId, addDays(denNgay!, 1)]))
}

/** Panels at a reception point that the worker's transfers emptied, and nobody has got since. */
export async function leftAt(worker: string, point: string) {
  const left = await leftBy(worker)
  const codes = [...left.keys()].slice(-30) // as many as one question may name
  const panels = codes.length && point ? await find<Panel>(COL.phancao, 'idvc_phancao', codes) : []
  const isLeft = (panel: Panel) => !!panel.freedAt && left.get(panel.idvc_phancao) === panel.freedAt
  return panels.filter((panel) => panel.idbophan === point && !panel.la_archived && isVacant(panel) && isLeft(panel))
}

const history = async (field: 'idnhanvien' | 'phanCaoId', value: string) =>
  (await linesOf(field, value)).sort((one, other) => (one.tuNgay < other.tuNgay ? -1 : 1))

export const SanluongAssign = {
  init(context: { db: Firestore }) {
    store = context.db
  },

  /** The id of the worker's open line; null when nobody was named. */
  async openAssignment(entry: NewAssignment): Promise<string | null> {
    const batch = writeBatch(store)
    const id = (await SanluongAssign.prepareAssignment(entry))(batch)
    await batch.commit()
    return id
  },

  /** The same as a part of your own batch or transaction, which also changes the panel. */
  async prepareAssignment(entry: NewAssignment): Promise<(to: WriteBatch) => string | null> {
    return (await SanluongAssign.prepareAssignments([entry]))[0]!
  },

  /** The same for many panels, with few questions to the server; no panel and session twice. */
  async prepareAssignments(entries: readonly NewAssignment[]) {
    const known = new Map<string, Line[]>()
    for (const line of await linesOfMany(
      'phanCaoId',
      entries.map(({ phanCaoId }) => phanCaoId),
    ))
      known.set(line.phanCaoId, [...(known.get(line.phanCaoId) ?? []), line])
    return entries.map((entry) => prepared(entry, known.get(entry.phanCaoId) ?? []))
  },

  /** Another day for when the panel came to whoever has it: that line begins there, and the one before ends the day before. */
  async prepareOtherDay(phanCaoId: string, session: string, worker: string, was: string, day: string) {
    const lines = (await linesOf('phanCaoId', phanCaoId)).filter((line) => !session || line.phien === session)
    const own = lines.filter((line) => !!worker && line.idnhanvien === worker)
    const current =
      own.find((line) => line.tuNgay === was && (line.denNgay ?? was) >= was) ??
      own.find((line) => line.trangThai === 'active')
    const end = addDays(current?.tuNgay ?? was, -1)
    const former = lines
      .filter((line) => line.trangThai === 'closed' && line.denNgay === end && line.tuNgay <= end)
      .sort((one, other) => (one.tuNgay < other.tuNgay ? 1 : -1))[0]
    if (former && day <= former.tuNgay)
      throw new Error(
        `${former.tenNhanVien || former.idnhanvien} nhận phần cạo này từ ${showDay(former.tuNgay)}: chọn ngày sau đó.`,
      )
    return (to: WriteBatch) => {
      if (current) to.update(lineRef(current.id), { tuNgay: day, updatedAt: now() })
      if (former) to.update(lineRef(former.id), { denNgay: addDays(day, -1), updatedAt: now() })
    }
  },

  async closeForWorker(worker: string, until = today(), reason = 'luanchuyen') {
    const lines = (await linesOf('idnhanvien', worker)).filter(({ trangThai }) => trangThai === 'active')
    const batch = writeBatch(store)
    close(batch, lines, until, reason)
    if (lines.length) await batch.commit()
    return lines.length
  },

  /** The worker's panels stay behind, vacant, for the former team to give to somebody else. */
  async transferWorker(move: Transfer) {
    const { idnhanvien, loai, denDoi, denTo, ngayHieuLuc = today(), freePhanCao = true } = move
    mustBeNear(ngayHieuLuc)
    const [ledger, held, moves] = await Promise.all([
      linesOf('idnhanvien', idnhanvien),
      freePhanCao ? panelsOf(idnhanvien, ngayHieuLuc) : [],
      movesOf(idnhanvien),
    ])
    const own = move.takeBack ? await leftAt(idnhanvien, denTo ?? '') : []
    const kept = alreadyAt(held, denTo)
    const panels = held.filter(({ idvc_phancao }) => !kept.has(idvc_phancao))
    const known = ledger.filter(({ phanCaoId }) => !kept.has(phanCaoId))
    const lines = known.filter(holdsOn(ngayHieuLuc, panels))
    const batch = writeBatch(store)
    const [end, reason] = [addDays(ngayHieuLuc, -1), loai === 'doi' ? 'luanchuyen_doi' : 'luanchuyen_to']
    close(batch, lines, end, reason)
    let closedCount = lines.length
    for (const panel of panels) closedCount += remember(batch, panel, known, end, reason)
    const place = { ...(denDoi != null && { idphongban: denDoi }), ...(denTo != null && { idbophan: denTo }) }
    const worker = doc(store, COL.workers, move.workerDocId || idnhanvien)
    batch.set(worker, { ...place, updatedAt: now(), updatedBy: move.by ?? '' }, { merge: true })
    const record = {
      idnhanvien,
      tenNhanVien: move.tenNhanVien ?? '',
      loai,
      tuDoi: move.tuDoi ?? '',
      tuTo: move.tuTo ?? '',
      denDoi: denDoi ?? '',
      denTo: denTo ?? '',
      ngayHieuLuc,
      capThucHien: move.capThucHien ?? '',
      nguoiThucHien: move.by ?? '',
      ghiChu: move.ghiChu ?? '',
      soPhanCaoDong: closedCount,
    } as const
    log(batch, record, moves)
    for (const { id } of panels) free(batch, id, ngayHieuLuc)
    // Until he left they were his anyway.
    const since = ({ freedAt = '' }: Panel) => (freedAt > ngayHieuLuc ? freedAt : ngayHieuLuc)
    for (const panel of own) batch.update(panelRef(panel.id), tapperOf(move, since(panel)))
    for (const panel of new Map(own.map((one) => [one.idvc_phancao, one])).values()) {
      const [phanCaoId, phien, tuNgay] = [panel.idvc_phancao, sessionOf(panel), since(panel)]
      open(batch, lineId(ledger, phanCaoId, phien, idnhanvien, tuNgay), {
        phanCaoId,
        phien,
        idnhanvien,
        tenNhanVien: move.tenNhanVien ?? '',
        loId: panel.idvc_danhmuc_lo ?? '',
        doiId: denDoi ?? '',
        toId: denTo ?? '',
        tuNgay,
        lyDo: reason,
        source: 'transfer',
        createdBy: move.by ?? '',
      })
    }
    await batch.commit()
    return { closedCount, freedPhanCao: panels.length }
  },

  /** Everybody's moves of today. */
  movesToday: () => find<TransferRecord>(TRANSFERS, 'ngayHieuLuc', today()),

  /**
   * Into your own batch, which moves the worker today; panels and their lines stay his until they are given to others.
   * `known`: the moves of today before this.
   */
  logMove(to: WriteBatch, move: Omit<Transfer, 'ngayHieuLuc'>, known: readonly TransferRecord[]) {
    const { idnhanvien, tenNhanVien = '', loai, tuDoi = '', tuTo = '', denDoi = '', denTo = '' } = move
    const { capThucHien = '', by: nguoiThucHien = '', ghiChu = '' } = move
    const places = { loai, tuDoi, tuTo, denDoi, denTo, ngayHieuLuc: today() }
    log(to, { idnhanvien, tenNhanVien, ...places, capThucHien, nguoiThucHien, ghiChu, soPhanCaoDong: 0 }, known)
  },

  /** To another reception point of the same team, with vacant panels there for those given up. */
  async transferWorkerPaired(move: PairedTransfer) {
    const { idnhanvien, tenNhanVien = '', doiId, denTo = '', ngayHieuLuc = today(), by = '' } = move
    mustBeNear(ngayHieuLuc)
    const pairs = move.pairs.flatMap((pair) => (pair.destDocId ? { ...pair, docId: pair.destDocId } : []))
    const chosen = new Set([...move.srcs, ...pairs].map(({ docId }) => docId))
    // A panel has two periods where the next year's are known already.
    const [all, beside, ledger, there, moves] = await Promise.all([
      panelsOf(idnhanvien, ngayHieuLuc),
      Promise.all(pairs.map(({ destPhanCaoId }) => find<Panel>(COL.phancao, 'idvc_phancao', destPhanCaoId))),
      linesOf('idnhanvien', idnhanvien),
      linesOfMany(
        'phanCaoId',
        pairs.map(({ destPhanCaoId }) => destPhanCaoId),
      ),
      movesOf(idnhanvien),
    ])
    const kept = alreadyAt(all, denTo)
    const held = all.filter(({ idvc_phancao }) => !kept.has(idvc_phancao))
    const known = ledger.filter(({ phanCaoId }) => !kept.has(phanCaoId))
    const isOther = ({ id, la_archived }: Panel & { id: string }) => !chosen.has(id) && !la_archived
    const others = held.filter(isOther).map(({ id, idvc_phancao }) => ({ phanCaoId: idvc_phancao, docId: id }))
    const srcs = [...move.srcs.filter(({ phanCaoId }) => !kept.has(phanCaoId)), ...others]
    const lines = known.filter(holdsOn(ngayHieuLuc, held))
    const taking = beside.flat().filter((panel) => isOther(panel) && isUsedOn(ngayHieuLuc)(panel) && isVacant(panel))
    // A panel that was emptied by hand may still have the line of whoever left it.
    const left = there.filter(
      (line) =>
        line.trangThai === 'active' &&
        line.idnhanvien !== idnhanvien &&
        pairs.some(({ destPhanCaoId, destPhien = '' }) => line.phanCaoId === destPhanCaoId && line.phien === destPhien),
    )
    const worker = doc(store, COL.workers, move.workerDocId || idnhanvien)
    return runTransaction(store, async (transaction) => {
      const { idbophan = '' } = ((await transaction.get(worker)).data() ?? {}) as Partial<Worker>
      if (move.tuTo !== undefined && idbophan !== move.tuTo)
        throw new Error('Công nhân này vừa được chuyển điểm tiếp nhận ở máy khác — đóng rồi mở lại để xem.')
      // Somebody else may have given these panels away since the dialog was opened.
      const panelNow = async ({ docId }: { docId: string }) =>
        (await transaction.get(panelRef(docId))).data() as Panel | undefined
      const [given, taken] = await Promise.all([srcs, pairs].map((panels) => Promise.all(panels.map(panelNow))))
      const isOthers = (panel: Panel | undefined) => (panel?.idnhanvien || idnhanvien) !== idnhanvien
      const gone = pairs.filter((_, at) => isOthers(taken![at])).map(({ destPhanCaoId }) => destPhanCaoId)
      if (gone.length) throw new Error(`Phần cạo ${gone.join(', ')} vừa được giao cho người khác — chọn phần cạo khác.`)
      const own = srcs.filter((_, at) => !isOthers(given![at]))
      const freed = new Set(own.map(({ phanCaoId }) => phanCaoId)).size

      const change = transaction as unknown as WriteBatch // the same writes
      const end = addDays(ngayHieuLuc, -1)
      close(change, [...lines, ...left], end, 'luanchuyen_to')
      let closedCount = lines.length
      for (const panel of given!)
        if (panel && !isOthers(panel)) closedCount += remember(change, panel, known, end, 'luanchuyen_to')
      for (const { docId } of own) free(change, docId, ngayHieuLuc)
      for (const id of [...pairs.map(({ docId }) => docId), ...taking.map(({ id }) => id)])
        change.update(panelRef(id), tapperOf(move, ngayHieuLuc))
      for (const { destPhanCaoId, destPhien = '', destLoId = '', srcPhanCaoId } of pairs)
        open(change, lineId(there, destPhanCaoId, destPhien, idnhanvien, ngayHieuLuc), {
          phanCaoId: destPhanCaoId,
          phien: destPhien,
          idnhanvien,
          tenNhanVien,
          loId: destLoId,
          doiId,
          toId: denTo,
          tuNgay: ngayHieuLuc,
          lyDo: 'luanchuyen_to',
          thaythePhanCao: srcPhanCaoId,
          source: 'transfer',
          createdBy: by,
        })
      change.set(worker, { idbophan: denTo, updatedAt: now(), updatedBy: by }, { merge: true })
      const record = {
        idnhanvien,
        tenNhanVien,
        loai: 'to',
        tuDoi: doiId,
        tuTo: move.tuTo ?? '',
        denDoi: doiId,
        denTo,
        ngayHieuLuc,
        capThucHien: 'doi',
        nguoiThucHien: by,
        soPhanCaoDong: closedCount,
        soGiaiPhong: freed,
        soNhan: pairs.length,
        pairs: pairs.map(({ srcPhanCaoId, destPhanCaoId }) => ({ tu: srcPhanCaoId, den: destPhanCaoId })),
      } as const
      log(change, record, moves)
      return { freed, acquired: pairs.length, closedCount }
    })
  },

  /** Who would leave before he took over a panel that he still has. */
  async leavingFaults(leavers: readonly { idnhanvien: string; day: string }[]) {
    const codes = leavers.map(({ idnhanvien }) => idnhanvien)
    const lines = await linesOfMany('idnhanvien', codes)
    return leavers.flatMap(
      ({ idnhanvien, day }) =>
        leavingFault(
          day,
          lines.filter((line) => line.idnhanvien === idnhanvien),
        ) || [],
    )
  },

  /** The leaving day is the last day of the worker's lines. */
  async retireWorker(workerId: string, leavingDay?: string, by = '') {
    const day = leavingDay || today()
    const [known, panels, [worker]] = await Promise.all([
      linesOf('idnhanvien', workerId),
      panelsOf(workerId, addDays(day, 1)), // what ends with him was his to the end
      find<Worker>(COL.workers, 'idnhanvien', workerId),
    ])
    const fault = leavingFault(day, known)
    if (fault) throw new Error(fault)
    const lines = known.filter(holdsOn(day, panels))
    const batch = writeBatch(store)
    close(batch, lines, day, 'nghi_viec')
    let closedCount = lines.length
    for (const panel of panels) closedCount += remember(batch, panel, known, day, 'nghi_viec')
    const left = { ngay_nghi_viec: day, updatedAt: now(), updatedBy: by }
    batch.set(doc(store, COL.workers, worker?.id ?? workerId), left, { merge: true })
    for (const { id } of panels) free(batch, id, day, 'nghi_viec')
    await batch.commit()
    return { closedCount, freedPhanCao: panels.length }
  },

  /** Panels that stand empty because the worker was said to leave on that day, with his lines on them. */
  async leftEmpty(workerId: string, leavingDay: string) {
    const isEnded = ({ lyDo, denNgay }: Line) => lyDo === 'nghi_viec' && denNgay === leavingDay
    const lines = (await linesOf('idnhanvien', workerId)).filter(isEnded)
    const codes = [...new Set(lines.map(({ phanCaoId }) => phanCaoId))]
    const panels = await Promise.all(codes.map((code) => find<Panel>(COL.phancao, 'idvc_phancao', code)))
    return panels.flat().flatMap((panel) => {
      const isHis = ({ phanCaoId, tuNgay }: Line) =>
        phanCaoId === panel.idvc_phancao && dayOf(panel.ngay_hieuluc) <= tuNgay && isUsedOn(tuNgay)(panel)
      const line = wasFreed(panel, leavingDay) && lines.find(isHis)
      return line ? [{ panel, line }] : []
    })
  },

  /** He left on another day: the panels that are still empty became so on that one. Answers how many they are. */
  async leftOn(workerId: string, wasSaid: string, leavingDay: string) {
    const empty = await SanluongAssign.leftEmpty(workerId, wasSaid)
    const batch = writeBatch(store)
    for (const { panel, line } of empty) {
      batch.update(lineRef(line.id), { denNgay: leavingDay, updatedAt: now() })
      batch.update(panelRef(panel.id), { freedAt: leavingDay, updatedAt: now() })
    }
    if (empty.length) await batch.commit()
    return empty.length
  },

  /** He does not leave on that day after all: as if nobody had said so. Answers how many panels he has again. */
  async stay(workerId: string, tenNhanVien: string, leavingDay: string) {
    const empty = await SanluongAssign.leftEmpty(workerId, leavingDay)
    return runTransaction(store, async (transaction) => {
      const stored = await Promise.all(empty.map(({ panel }) => transaction.get(panelRef(panel.id))))
      const still = empty.filter((_, at) => wasFreed(stored[at]!.data() as Panel | undefined, leavingDay))
      for (const { panel, line } of still) {
        const end = dayOf(panel.ngay_hethieuluc) || null
        const again = { denNgay: end, trangThai: end ? 'closed' : 'active', lyDo: 'phancong', updatedAt: now() }
        transaction.update(lineRef(line.id), again)
        transaction.update(panelRef(panel.id), {
          idnhanvien: workerId,
          ten_congnhan: tenNhanVien,
          trongChoPhan: deleteField(),
          freedAt: deleteField(),
          freedReason: deleteField(),
          updatedAt: now(),
        })
      }
      return still.length
    })
  },

  /** Begins the ledger from the panel catalog. What the ledger already knows about a panel stays as it is. */
  async seedCurrent({ defaultStart = `${today().slice(0, 4)}-01-01`, by = '' } = {}) {
    const [panels, lines] = await Promise.all([CatalogCache.list<Panel>(store, COL.phancao), allLines()])
    const known = new Map<string, Line[]>()
    for (const line of lines) {
      const key = joinedId(line.phanCaoId, line.phien?.toUpperCase())
      known.set(key, [...(known.get(key) ?? []), line])
    }
    const current = new Map<string, { panel: Panel; since: string }>()
    const day = today()
    const isUsed = isUsedOn(day)
    const used = panels
      .filter((panel) => panel.idnhanvien && !panel.la_archived && isUsed(panel))
      .map((panel) => ({
        panel: { ...panel, idvc_phancao: panel.idvc_phancao || panel.id },
        since: dayOf(panel.ngay_hieuluc),
      }))
      .sort(byText(({ since }) => since))
    for (const one of used) {
      const key = joinedId(one.panel.idvc_phancao, one.panel.idphiencao?.toUpperCase())
      const kept = current.get(key)
      // Who goes on in the next year, which is known beforehand, has the panel already.
      const goesOn =
        one.since > day &&
        kept?.panel.idnhanvien === one.panel.idnhanvien &&
        kept?.panel.idbophan === one.panel.idbophan
      if (!goesOn && kept?.since !== one.since) current.set(key, one)
    }
    const wanted = [...current].flatMap(([key, { panel, since }]) => {
      const lines = known.get(key) ?? []
      const opened = lines.find(({ trangThai }) => trangThai === 'active')
      // An open line knows more than the catalog; only the one that an earlier seeding wrote is written again.
      if (opened && (opened.id !== key || opened.idnhanvien !== panel.idnhanvien)) return []
      const ends = lines.flatMap(({ denNgay }) => denNgay ?? [])
      const tuNgay = [since || defaultStart, ...ends.map((end) => addDays(end, 1))].sort().at(-1)!
      const id = lines.some((line) => line.id === key && line !== opened)
        ? joinedId(key, panel.idnhanvien, tuNgay)
        : key
      return { id, panel, tuNgay }
    })
    return inTransactions(store, wanted, (batch, { id, panel, tuNgay }) =>
      open(batch, id, {
        phanCaoId: panel.idvc_phancao,
        phien: panel.idphiencao?.toUpperCase() ?? '',
        idnhanvien: panel.idnhanvien!,
        tenNhanVien: panel.ten_congnhan ?? '',
        loId: panel.idvc_danhmuc_lo ?? '',
        doiId: panel.idphongban ?? '',
        toId: panel.idbophan ?? '',
        tuNgay,
        lyDo: 'seed_current',
        source: 'seed',
        createdBy: by,
      }),
    )
  },

  /** Is there nothing in the ledger but lines from the panel catalog, which can be made anew? */
  async isOnlySeeded() {
    const [{ docs }, moves] = await Promise.all([
      getDocsFromServer(collection(store, ASSIGNMENTS)),
      getDocsFromServer(query(collection(store, TRANSFERS), limit(1))),
    ])
    const seeded = ({ source, trangThai }: AssignmentLine) => source === 'seed' && trangThai === 'active'
    return moves.empty && docs.every((found) => seeded(found.data() as AssignmentLine))
  },

  /** Empties the ledger, unless it holds the history of a panel or a worker: that stands nowhere else. */
  async clearAll() {
    if (!(await SanluongAssign.isOnlySeeded()))
      throw new Error('Sổ phân công đã có lịch sử đổi người hoặc luân chuyển — không được xóa.')
    const { docs } = await getDocsFromServer(collection(store, ASSIGNMENTS))
    return inTransactions(store, docs, (batch, { ref }) => batch.delete(ref))
  },

  /**
   * Takes back what one source wrote: its lines go, and those it closed open again, unless a newer one follows.
   * The lines of panels in `kept` stay: what the source wrote there still holds.
   */
  async undoSource(source: string, kept: ReadonlySet<string> = new Set()) {
    if (!source) return { removed: 0, reopened: 0 }
    const panels = new Map<string, Line[]>()
    for (const line of await allLines())
      if (!kept.has(line.phanCaoId)) panels.set(line.phanCaoId, [...(panels.get(line.phanCaoId) ?? []), line])
    const removed: Line[] = []
    const reopened: Line[] = []
    for (const lines of panels.values()) {
      const staying = lines.filter((line) => line.source !== source)
      const follows = (line: Line) => (other: Line) =>
        other !== line && other.phien === line.phien && (other.trangThai === 'active' || other.tuNgay > line.tuNgay)
      removed.push(...lines.filter((line) => line.source === source))
      reopened.push(...staying.filter((line) => line.closedSrc === source && !staying.some(follows(line))))
    }
    const again = { trangThai: 'active', denNgay: null, closedSrc: deleteField(), updatedAt: now() }
    await inTransactions(store, [...removed, ...reopened], (batch, line) =>
      line.source === source ? batch.delete(lineRef(line.id)) : batch.update(lineRef(line.id), again),
    )
    return { removed: removed.length, reopened: reopened.length }
  },

  historyByWorker: (worker: string) => history('idnhanvien', worker),
  historyByPhanCao: (panel: string) => history('phanCaoId', panel),

  async countAll() {
    const [phancong, luanchuyen] = await Promise.all(
      ([ASSIGNMENTS, TRANSFERS] as const).map((name) => CatalogCache.list(store, name)),
    )
    return { phancong: phancong!.length, luanchuyen: luanchuyen!.length }
  },
}

publish({ SanluongAssign })
