// An import of tapping panels as changes of records, and the way back. Every record that an import touches bears its id.
import type { PanelImport } from '#records/audit-log'
import type { Panel } from '#records/panels'
import type { NewAssignment } from '#sanluong/panels/assign'
import { addDays, showDay, thisMoment, today, dayOf } from '#utils/dates'
import { workerName } from '#sanluong/core/names'
import { panelKey, panelPeriodId, sessionOf } from './panel-code'
import { panelLastDay, type Period, type ImportPlan, type PlanItem, type PlanKind } from './panel-plan'

/** A record before and after; null: there is none. */
export interface Change {
  id: string
  before: Panel | null
  after: Panel | null
}

/** What belongs to one panel, and is written whole or not at all. */
export interface Step {
  ma: string
  changes: Change[]
  ledger: NewAssignment[]
}

export interface ImportMark {
  importId: string
  /** ISO text of the beginning: the stamp of all that the import writes. */
  importAt: string
  by: string
}
export const importSource = (importId: string) => `import-pc:${importId}`

const CLOSING = [
  'ngay_hethieuluc',
  'ketThucLyDo',
  'ngung_lydo',
  'closedByImport',
  'closedPrevHet',
  'updatedAt',
  'updatedBy',
] as const
const TRASH = ['la_archived', 'archivedAt', 'archivedBy', 'archiveReason', 'archivedByImport', 'updatedAt'] as const

function without(panel: Panel, fields: readonly (keyof Panel)[]): Panel {
  const rest = { ...panel }
  for (const field of fields) delete rest[field]
  return rest
}
/** What the import writes over, for its undo. */
const kept = (panel: Panel, fields: readonly (keyof Panel)[]) => ({
  prevFields: Object.fromEntries(fields.flatMap((field) => (field in panel ? [[field, panel[field]]] : []))),
})

const REASONS: Record<Exclude<PlanKind, 'giu'>, Panel['ketThucLyDo']> = {
  moi: 'moi',
  doicn: 'doi_cong_nhan',
  chuyento: 'chuyen_to',
  doitt: 'doi_thong_tin',
  ngung: 'ngung',
}

/** Older copies inside a copy: each level doubles the marks of the text, so a long row of corrections loses the oldest. */
const MAX_LENGTH = 20_000
const copyOf = (panel: Panel) =>
  JSON.stringify((panel.prevSnapJson?.length ?? 0) > MAX_LENGTH ? without(panel, ['prevSnapJson']) : panel)

/**
 * The changes of a plan. `stored` holds all records as they are stored, by id; `periods` those not in the trash.
 */
export function importSteps(
  { items }: ImportPlan,
  { stored, periods }: { stored: ReadonlyMap<string, Panel>; periods: readonly Period[] },
  { importId, importAt, by }: ImportMark,
): Step[] {
  const now = today()
  const own = new Map<string, Period[]>()
  for (const panel of periods) {
    const key = panelKey(panel.idvc_phancao)
    if (panelLastDay(panel) >= now) own.set(key, [...(own.get(key) ?? []), panel])
  }

  const closed = (before: Panel, { D, kind, why }: PlanItem): Panel => ({
    ...without(before, ['ngung_lydo']),
    ...kept(before, CLOSING),
    ngay_hethieuluc: addDays(D, -1),
    ketThucLyDo: REASONS[kind as 'moi'],
    closedByImport: importId,
    closedPrevHet: dayOf(before.ngay_hethieuluc) || null,
    updatedAt: importAt,
    updatedBy: by,
    ...(why && { ngung_lydo: why }),
  })
  const trashed = (before: Panel, { D }: PlanItem): Panel => ({
    ...before,
    ...kept(before, TRASH),
    la_archived: true,
    archivedAt: importAt,
    archivedBy: by,
    archiveReason: `Không có trong file nhập ${showDay(D)}`,
    archivedByImport: importId,
    updatedAt: importAt,
  })
  const begun = (before: Panel | null, { ma, D, nv, x, cur }: PlanItem): Panel => ({
    ...(before && without(before, [...CLOSING, ...TRASH, 'prevFields'])),
    idvc_phancao: ma,
    ten_phan: ma,
    ...nv!,
    ten_congnhan: nv!.idnhanvien && (workerName(nv!.idnhanvien) || x!.tencn),
    trongChoPhan: !nv!.idnhanvien,
    ngay_hieuluc: D,
    ngay_hethieuluc: null,
    // Whoever got the panel later than this period begins has it since then.
    ...(cur?.assignedAt && cur.idnhanvien === nv!.idnhanvien && { assignedAt: cur.assignedAt }),
    updatedAt: importAt,
    updatedBy: by,
    source: 'import-excel',
    importId,
    ...(before
      ? { prevSnapJson: copyOf(before), editedByImport: importId, la_archived: false }
      : { createdByImport: importId, createdAt: importAt, createdBy: by }),
  })

  return items.flatMap((item) => {
    const { kind, ma, D, cur, sameDay } = item
    if (kind === 'giu') return []
    const running = (own.get(panelKey(ma)) ?? []).filter((panel) => panelLastDay(panel) >= D)
    const target = kind === 'ngung' ? '' : sameDay ? cur!.id : panelPeriodId(ma, D)
    const changes = running.flatMap(({ id }): Change[] => {
      const before = stored.get(id)!
      if (id === target) return []
      if (dayOf(before.ngay_hieuluc) < D) return sameDay ? [] : [{ id, before, after: closed(before, item) }]
      return kind === 'ngung' ? [{ id, before, after: trashed(before, item) }] : []
    })
    if (target) {
      const before = stored.get(target) ?? null
      changes.push({ id: target, before, after: begun(before, item) })
    }
    return { ma, changes, ledger: ledgerOf(item, importId, by) }
  })
}

function ledgerOf({ kind, ma, D, cur, nv, x }: PlanItem, importId: string, by: string): NewAssignment[] {
  const line = { phanCaoId: ma, tuNgay: D, source: importSource(importId), by }
  const before = cur ? sessionOf(cur) : ''
  if (kind === 'ngung') return cur!.idnhanvien ? [{ ...line, phien: before, idnhanvien: '' }] : []
  if (kind === 'doitt' || (kind === 'moi' && !nv!.idnhanvien)) return []
  const { idnhanvien, idvc_danhmuc_lo: loId, idphongban: doiId, idbophan: toId, idphiencao: phien } = nv!
  const next = { ...line, phien, idnhanvien, tenNhanVien: workerName(idnhanvien) || x!.tencn, loId, doiId, toId }
  // The catalog had the panel under another session: its line there ends.
  return before && before !== phien ? [{ ...line, phien: before, idnhanvien: '' }, next] : [next]
}

export interface UndoPlan {
  steps: Step[]
  /** Periods deleted, put back, reopened, taken out of the trash. */
  counts: { created: number; edited: number; closed: number; archived: number }
  /** Ids of records that were changed since, or whose place another period has taken. */
  skip: string[]
  /** Codes of their panels. */
  kept: Set<string>
}

const startOf = (panel: Panel) => dayOf(panel.ngay_hieuluc)

/** The way back: what nobody has changed since becomes exactly what it was. */
export function undoSteps(
  stored: ReadonlyMap<string, Panel>,
  { importId, importAt }: Pick<PanelImport, 'importId' | 'importAt'>,
  parse: (json: string) => Panel,
): UndoPlan {
  const now = thisMoment().toISOString()
  const panels = new Map<string, { id: string; panel: Panel }[]>()
  for (const [id, panel] of stored) {
    const key = panelKey(panel.idvc_phancao) || id
    panels.set(key, [...(panels.get(key) ?? []), { id, panel }])
  }
  const undo: UndoPlan = {
    steps: [],
    counts: { created: 0, edited: 0, closed: 0, archived: 0 },
    skip: [],
    kept: new Set(),
  }
  const since = ({ updatedAt }: Panel) => !!importAt && !!updatedAt && updatedAt !== importAt

  /** What the record becomes; undefined: it was changed since. */
  const former = (panel: Panel): [keyof UndoPlan['counts'], Panel | null | undefined] | undefined => {
    if (panel.createdByImport === importId) return ['created', since(panel) ? undefined : null]
    if (panel.editedByImport === importId) {
      if (since(panel)) return ['edited', undefined]
      try {
        return ['edited', parse(panel.prevSnapJson!)]
      } catch {
        return ['edited', undefined]
      }
    }
    const untouched = !!panel.prevFields && panel.updatedAt === importAt
    if (panel.closedByImport === importId) {
      const before = { ngay_hethieuluc: panel.closedPrevHet ?? null, updatedAt: now, updatedBy: panel.updatedBy }
      const rest = without(panel, [...CLOSING, 'prevFields'])
      return ['closed', { ...rest, ...(untouched ? panel.prevFields : before) }]
    }
    // Somebody may have restored it already, or put it into the trash anew.
    if (panel.archivedByImport === importId && panel.la_archived && (!importAt || panel.archivedAt === importAt)) {
      const before = {
        la_archived: false,
        archivedAt: '',
        archiveReason: '',
        updatedAt: panel.updatedAt,
        restoredAt: now,
      }
      return ['archived', { ...without(panel, [...TRASH, 'prevFields']), ...(untouched ? panel.prevFields : before) }]
    }
    return undefined
  }

  for (const own of panels.values()) {
    const marked = own.flatMap(({ id, panel }) => {
      const back = former(panel)
      return back ? { id, before: panel, kind: back[0], after: back[1] } : []
    })
    if (!marked.length) continue
    const touched = new Set(marked.flatMap(({ id, after }) => (after === undefined ? [] : id)))
    const staying = own.filter(({ id, panel }) => !touched.has(id) && !panel.la_archived).map(({ panel }) => panel)
    /** Would the record run again in days that a period which stays has taken? */
    const taken = (before: Panel, after: Panel) => {
      const from = before.la_archived ? startOf(before) : addDays(panelLastDay(before), 1)
      return staying.some((panel) => startOf(panel) <= panelLastDay(after) && panelLastDay(panel) >= from)
    }
    const changes: Change[] = []
    for (const { id, kind, before, after } of marked) {
      const blocked = after && (kind === 'closed' || kind === 'archived') && taken(before, after)
      if (after === undefined || blocked) {
        undo.skip.push(id)
        undo.kept.add(before.idvc_phancao || id)
      } else {
        undo.counts[kind]++
        changes.push({ id, before, after })
      }
    }
    if (changes.length) undo.steps.push({ ma: own[0]!.panel.idvc_phancao, changes, ledger: [] })
  }
  return undo
}
