// Workers who go to another team or reception point, leave the company, or come back: their panels and lines go with it in one
// step. The log of transfers keeps what was moved.
import { TRANSFERS, type TransferRecord } from '#records/assignments'
import { COL } from '#records/garden'
import type { Panel } from '#records/panels'
import type { Worker } from '#records/workers'
import { addDays, dayOf, today } from '#utils/dates'
import { db, deleteField, doc, runTransaction, writeBatch, type WriteBatch } from '#utils/db'
import { holdsOn, isUsedOn, joinedId, lineId } from './core/former-line'
import { refuseFarDay, takenAfter } from './core/hand-over-day'
import { isVacant, sessionOf } from './core/panel-code'
import {
  closeLines,
  findOnServer,
  ledgerHistory,
  type LedgerLine,
  lineRef,
  linesOf,
  linesOfMany,
  timestamp,
  openLine,
  panelRef,
  panelsOfWorker,
  keepFormerLine,
} from './ledger'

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
  /** The worker gets back what `panelsLeftAt` finds at the new point. */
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

/** Panels that went to the new reception point before their tapper, with their lot: they remain his. */
export const panelsAlreadyAt = (panels: readonly Pick<Panel, 'idvc_phancao' | 'idbophan'>[], point = '') =>
  new Set(panels.flatMap(({ idvc_phancao, idbophan }) => (point && idbophan === point ? idvc_phancao : [])))

function free(to: WriteBatch, panel: string, freedAt: string, freedReason?: string) {
  const nobody = { idnhanvien: deleteField(), ten_congnhan: deleteField(), trongChoPhan: true }
  to.update(panelRef(panel), { ...nobody, freedAt, updatedAt: timestamp(), ...(freedReason && { freedReason }) })
}

const wasFreed = (panel: Panel | undefined, day: string) =>
  !!panel && !panel.la_archived && isVacant(panel) && panel.freedReason === 'nghi_viec' && panel.freedAt === day

/** `known`: the worker's earlier moves. A slip is put right on its day: then he came from where he was before it. */
function log(to: WriteBatch, record: Omit<TransferRecord, 'createdAt'>, known: readonly TransferRecord[]) {
  const { idnhanvien, ngayHieuLuc, loai } = record
  const first = known.find(
    (one) => one.idnhanvien === idnhanvien && one.ngayHieuLuc === ngayHieuLuc && one.loai === loai,
  )
  const from = first && { tuDoi: first.tuDoi, tuTo: first.tuTo }
  const place = doc(db, TRANSFERS, joinedId(idnhanvien, ngayHieuLuc, loai))
  to.set(place, { ...record, ...from, createdAt: timestamp() }, { merge: true })
}
const movesOf = (worker: string) => findOnServer<TransferRecord>(TRANSFERS, 'idnhanvien', worker)

const tapperOf = ({ idnhanvien, tenNhanVien = '' }: Move, day: string) => ({
  idnhanvien,
  ten_congnhan: tenNhanVien,
  trongChoPhan: deleteField(),
  assignedAt: day,
  updatedAt: timestamp(),
})

/** What the worker's transfers emptied, with the day since when. */
export async function panelsLeftBy(worker: string): Promise<ReadonlyMap<string, string>> {
  const lines = await ledgerHistory('idnhanvien', worker)
  const moved = lines.filter(({ lyDo, denNgay }) => !!denNgay && lyDo.startsWith('luanchuyen'))
  return new Map(moved.map(({ phanCaoId, denNgay }) => [phanCaoId, addDays(denNgay!, 1)]))
}

/** Panels at a reception point that the worker's transfers emptied, and nobody has got since. */
export async function panelsLeftAt(worker: string, point: string) {
  const left = await panelsLeftBy(worker)
  const codes = [...left.keys()].slice(-30) // as many as one question may name
  const panels = codes.length && point ? await findOnServer<Panel>(COL.phancao, 'idvc_phancao', codes) : []
  const isLeft = (panel: Panel) => !!panel.freedAt && left.get(panel.idvc_phancao) === panel.freedAt
  return panels.filter((panel) => panel.idbophan === point && !panel.la_archived && isVacant(panel) && isLeft(panel))
}

export const workerMoves = {
  async closeForWorker(worker: string, until = today(), reason = 'luanchuyen') {
    const lines = (await linesOf('idnhanvien', worker)).filter(({ trangThai }) => trangThai === 'active')
    const batch = writeBatch(db)
    closeLines(batch, lines, until, reason)
    if (lines.length) await batch.commit()
    return lines.length
  },

  /** The worker's panels stay behind, vacant, for the former team to give to somebody else. */
  async transferWorker(move: Transfer) {
    const { idnhanvien, loai, denDoi, denTo, ngayHieuLuc = today(), freePhanCao = true } = move
    refuseFarDay(ngayHieuLuc)
    const [ledger, held, moves] = await Promise.all([
      linesOf('idnhanvien', idnhanvien),
      freePhanCao ? panelsOfWorker(idnhanvien, ngayHieuLuc) : [],
      movesOf(idnhanvien),
    ])
    const own = move.takeBack ? await panelsLeftAt(idnhanvien, denTo ?? '') : []
    const kept = panelsAlreadyAt(held, denTo)
    const panels = held.filter(({ idvc_phancao }) => !kept.has(idvc_phancao))
    const known = ledger.filter(({ phanCaoId }) => !kept.has(phanCaoId))
    const lines = known.filter(holdsOn(ngayHieuLuc, panels))
    const batch = writeBatch(db)
    const [end, reason] = [addDays(ngayHieuLuc, -1), loai === 'doi' ? 'luanchuyen_doi' : 'luanchuyen_to']
    closeLines(batch, lines, end, reason)
    let closedCount = lines.length
    for (const panel of panels) closedCount += keepFormerLine(batch, panel, known, end, reason)
    const place = { ...(denDoi != null && { idphongban: denDoi }), ...(denTo != null && { idbophan: denTo }) }
    const worker = doc(db, COL.workers, move.workerDocId || idnhanvien)
    batch.set(worker, { ...place, updatedAt: timestamp(), updatedBy: move.by ?? '' }, { merge: true })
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
      openLine(batch, lineId(ledger, phanCaoId, phien, idnhanvien, tuNgay), {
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
  movesToday: () => findOnServer<TransferRecord>(TRANSFERS, 'ngayHieuLuc', today()),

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
    refuseFarDay(ngayHieuLuc)
    const pairs = move.pairs.flatMap((pair) => (pair.destDocId ? { ...pair, docId: pair.destDocId } : []))
    const chosen = new Set([...move.srcs, ...pairs].map(({ docId }) => docId))
    // A panel has two periods where the next year's are known already.
    const [all, beside, ledger, there, moves] = await Promise.all([
      panelsOfWorker(idnhanvien, ngayHieuLuc),
      Promise.all(pairs.map(({ destPhanCaoId }) => findOnServer<Panel>(COL.phancao, 'idvc_phancao', destPhanCaoId))),
      linesOf('idnhanvien', idnhanvien),
      linesOfMany(
        'phanCaoId',
        pairs.map(({ destPhanCaoId }) => destPhanCaoId),
      ),
      movesOf(idnhanvien),
    ])
    const kept = panelsAlreadyAt(all, denTo)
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
    const worker = doc(db, COL.workers, move.workerDocId || idnhanvien)
    return runTransaction(db, async (transaction) => {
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
      closeLines(change, [...lines, ...left], end, 'luanchuyen_to')
      let closedCount = lines.length
      for (const panel of given!)
        if (panel && !isOthers(panel)) closedCount += keepFormerLine(change, panel, known, end, 'luanchuyen_to')
      for (const { docId } of own) free(change, docId, ngayHieuLuc)
      for (const id of [...pairs.map(({ docId }) => docId), ...taking.map(({ id }) => id)])
        change.update(panelRef(id), tapperOf(move, ngayHieuLuc))
      for (const { destPhanCaoId, destPhien = '', destLoId = '', srcPhanCaoId } of pairs)
        openLine(change, lineId(there, destPhanCaoId, destPhien, idnhanvien, ngayHieuLuc), {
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
      change.set(worker, { idbophan: denTo, updatedAt: timestamp(), updatedBy: by }, { merge: true })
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

  /** What people who are said to leave took over after that day. */
  async takenAfter(leavers: readonly { idnhanvien: string; day: string }[]) {
    const codes = leavers.map(({ idnhanvien }) => idnhanvien)
    const lines = await linesOfMany('idnhanvien', codes)
    return leavers.flatMap(({ idnhanvien, day }) =>
      takenAfter(
        day,
        lines.filter((line) => line.idnhanvien === idnhanvien),
      ),
    )
  },

  /** The leaving day is the last day of the worker's lines. */
  async retireWorker(workerId: string, leavingDay?: string, by = '') {
    const day = leavingDay || today()
    const [known, panels, [worker]] = await Promise.all([
      linesOf('idnhanvien', workerId),
      panelsOfWorker(workerId, addDays(day, 1)), // what ends with him was his to the end
      findOnServer<Worker>(COL.workers, 'idnhanvien', workerId),
    ])
    const lines = known.filter(holdsOn(day, panels))
    const batch = writeBatch(db)
    closeLines(batch, lines, day, 'nghi_viec')
    let closedCount = lines.length
    for (const panel of panels) closedCount += keepFormerLine(batch, panel, known, day, 'nghi_viec')
    const left = { ngay_nghi_viec: day, updatedAt: timestamp(), updatedBy: by }
    batch.set(doc(db, COL.workers, worker?.id ?? workerId), left, { merge: true })
    for (const { id } of panels) free(batch, id, day, 'nghi_viec')
    await batch.commit()
    return { closedCount, freedPhanCao: panels.length }
  },

  /** Panels that stand empty because the worker was said to leave on that day, with his lines on them. */
  async leftEmpty(workerId: string, leavingDay: string) {
    const isEnded = ({ lyDo, denNgay }: LedgerLine) => lyDo === 'nghi_viec' && denNgay === leavingDay
    const lines = (await linesOf('idnhanvien', workerId)).filter(isEnded)
    const codes = [...new Set(lines.map(({ phanCaoId }) => phanCaoId))]
    const panels = await Promise.all(codes.map((code) => findOnServer<Panel>(COL.phancao, 'idvc_phancao', code)))
    return panels.flat().flatMap((panel) => {
      const isHis = ({ phanCaoId, tuNgay }: LedgerLine) =>
        phanCaoId === panel.idvc_phancao && dayOf(panel.ngay_hieuluc) <= tuNgay && isUsedOn(tuNgay)(panel)
      const line = wasFreed(panel, leavingDay) && lines.find(isHis)
      return line ? [{ panel, line }] : []
    })
  },

  /** He left on another day: the panels that are still empty became so on that one. Answers how many they are. */
  async leftOn(workerId: string, wasSaid: string, leavingDay: string) {
    const empty = await workerMoves.leftEmpty(workerId, wasSaid)
    const batch = writeBatch(db)
    for (const { panel, line } of empty) {
      batch.update(lineRef(line.id), { denNgay: leavingDay, updatedAt: timestamp() })
      batch.update(panelRef(panel.id), { freedAt: leavingDay, updatedAt: timestamp() })
    }
    if (empty.length) await batch.commit()
    return empty.length
  },

  /** He does not leave on that day after all: as if nobody had said so. Answers how many panels he has again. */
  async stay(workerId: string, tenNhanVien: string, leavingDay: string) {
    const empty = await workerMoves.leftEmpty(workerId, leavingDay)
    return runTransaction(db, async (transaction) => {
      const stored = await Promise.all(empty.map(({ panel }) => transaction.get(panelRef(panel.id))))
      const still = empty.filter((_, at) => wasFreed(stored[at]!.data() as Panel | undefined, leavingDay))
      for (const { panel, line } of still) {
        const end = dayOf(panel.ngay_hethieuluc) || null
        const again = { denNgay: end, trangThai: end ? 'closed' : 'active', lyDo: 'phancong', updatedAt: timestamp() }
        transaction.update(lineRef(line.id), again)
        transaction.update(panelRef(panel.id), {
          idnhanvien: workerId,
          ten_congnhan: tenNhanVien,
          trongChoPhan: deleteField(),
          freedAt: deleteField(),
          freedReason: deleteField(),
          updatedAt: timestamp(),
        })
      }
      return still.length
    })
  },
}
