// The assignment ledger: who is responsible for which tapping panel, and since when. `worker-moves` has what follows when a worker
// moves or leaves.
import { ASSIGNMENTS, TRANSFERS, type AssignmentLine } from '#records/assignments'
import { COL } from '#records/garden'
import type { Panel } from '#records/panels'
import { inTransactions } from '#utils/documents/batches'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { addDays, dayOf, showDay, today } from '#utils/dates'
import { collection, db, deleteField, getDocsFromServer, limit, query, writeBatch, type WriteBatch } from '#utils/db'
import { publish } from '#utils/modules'
import { byText } from '#utils/text'
import { isUsedOn, joinedId, lineId } from './core/former-line'
import {
  wholeLedger,
  closeLines,
  ledgerHistory,
  type LedgerLine,
  lineRef,
  linesOf,
  linesOfMany,
  timestamp,
  openLine,
  keepFormerLine,
} from './ledger'
import { workerMoves } from './worker-moves'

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

/** What one assignment writes, when these are the lines of its panel. */
function prepared(entry: NewAssignment, known: LedgerLine[]) {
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
    closeLines(to, ended, end, reason, source)
    if (entry.before) keepFormerLine(to, entry.before, known, end, reason)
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
    openLine(to, id, line, entry)
    return id
  }
}

export const SanluongAssign = {
  ...workerMoves,
  /** A name that others call; nothing is left to set up. */
  init: () => {},

  /** The id of the worker's open line; null when nobody was named. */
  async openAssignment(entry: NewAssignment): Promise<string | null> {
    const batch = writeBatch(db)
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
    const known = new Map<string, LedgerLine[]>()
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
      if (current) to.update(lineRef(current.id), { tuNgay: day, updatedAt: timestamp() })
      if (former) to.update(lineRef(former.id), { denNgay: addDays(day, -1), updatedAt: timestamp() })
    }
  },

  /** Begins the ledger from the panel catalog. What the ledger already knows about a panel stays as it is. */
  async seedCurrent({ defaultStart = `${today().slice(0, 4)}-01-01`, by = '' } = {}) {
    const [panels, lines] = await Promise.all([CatalogCache.list<Panel>(db, COL.phancao), wholeLedger()])
    const known = new Map<string, LedgerLine[]>()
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
    return inTransactions(db, wanted, (batch, { id, panel, tuNgay }) =>
      openLine(batch, id, {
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
      getDocsFromServer(collection(db, ASSIGNMENTS)),
      getDocsFromServer(query(collection(db, TRANSFERS), limit(1))),
    ])
    const seeded = ({ source, trangThai }: AssignmentLine) => source === 'seed' && trangThai === 'active'
    return moves.empty && docs.every((found) => seeded(found.data() as AssignmentLine))
  },

  /** Empties the ledger, unless it holds the history of a panel or a worker: that stands nowhere else. */
  async clearAll() {
    if (!(await SanluongAssign.isOnlySeeded()))
      throw new Error('Sổ phân công đã có lịch sử đổi người hoặc luân chuyển — không được xóa.')
    const { docs } = await getDocsFromServer(collection(db, ASSIGNMENTS))
    return inTransactions(db, docs, (batch, { ref }) => batch.delete(ref))
  },

  /**
   * Takes back what one source wrote: its lines go, and those it closed open again, unless a newer one follows.
   * The lines of panels in `kept` stay: what the source wrote there still holds.
   */
  async undoSource(source: string, kept: ReadonlySet<string> = new Set()) {
    if (!source) return { removed: 0, reopened: 0 }
    const panels = new Map<string, LedgerLine[]>()
    for (const line of await wholeLedger())
      if (!kept.has(line.phanCaoId)) panels.set(line.phanCaoId, [...(panels.get(line.phanCaoId) ?? []), line])
    const removed: LedgerLine[] = []
    const reopened: LedgerLine[] = []
    for (const lines of panels.values()) {
      const staying = lines.filter((line) => line.source !== source)
      const follows = (line: LedgerLine) => (other: LedgerLine) =>
        other !== line && other.phien === line.phien && (other.trangThai === 'active' || other.tuNgay > line.tuNgay)
      removed.push(...lines.filter((line) => line.source === source))
      reopened.push(...staying.filter((line) => line.closedSrc === source && !staying.some(follows(line))))
    }
    const again = { trangThai: 'active', denNgay: null, closedSrc: deleteField(), updatedAt: timestamp() }
    await inTransactions(db, [...removed, ...reopened], (batch, line) =>
      line.source === source ? batch.delete(lineRef(line.id)) : batch.update(lineRef(line.id), again),
    )
    return { removed: removed.length, reopened: reopened.length }
  },

  historyByWorker: (worker: string) => ledgerHistory('idnhanvien', worker),
  historyByPhanCao: (panel: string) => ledgerHistory('phanCaoId', panel),

  async countAll() {
    const [phancong, luanchuyen] = await Promise.all(
      ([ASSIGNMENTS, TRANSFERS] as const).map((name) => CatalogCache.list(db, name)),
    )
    return { phancong: phancong!.length, luanchuyen: luanchuyen!.length }
  },
}

publish({ SanluongAssign })
