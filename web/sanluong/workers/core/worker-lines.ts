// Dry rubber by worker and tapping panel: what a day's weighings let expect, and what the factory's acceptance gave back.
import { LOAI, type Loai, type Weighing } from '#records/weighings'
import type { WorkerDay } from '#records/yield-tables'
import type { StoredDate } from '#records/values'
import { round } from '#utils/numbers'
import { compareText } from '#utils/text'
import { latexSourceOf } from './latex-sources'
import { workerPanelKey } from '#sanluong/yield/core/yield-allocate'
import { kgOf, zeroKg, measuredTsc, sumKinds, type KgByKind, type FieldRules } from '#sanluong/yield/core/yield-factors'

/** Lot and tapping session of a panel. */
export type PanelPlace = (panel: string) => { lo: string; phien: string }

export interface ExpectedLine {
  idnhanvien: string
  ten: string
  nguon: string
  doiId: string
  toId: string
  lo: string
  pc: string
  phien: string
  /** Who tapped in the owner's place. */
  choang: string
  /** Counted on the panel of an earlier session. */
  isTap: boolean
  /** Fresh kg. */
  kg: KgByKind
  tsc: number
  /** In percent; 0 where it is not known. */
  drc: KgByKind
  /** Dry kg, of each kind and in all. */
  dry: KgByKind
  qk: number
  time: StoredDate
}

/** Mixed rubber handed in alone comes from the panel of its session, unless it was tapped the same day. */
const isMixed = (weighing: Weighing, kg: KgByKind) =>
  (kg.chen > 0 || kg.dong > 0) &&
  !kg.nuoc &&
  !kg.day &&
  !!weighing.idvc_phancao_tap &&
  !Number(weighing.mu_tap_trong_ngay ?? 0)

export function expectedLine(weighing: Weighing, rules: FieldRules, placeOf: PanelPlace): ExpectedLine {
  const kg = zeroKg()
  for (const kind of LOAI) kg[kind] = kgOf(weighing[kind])
  const isTap = isMixed(weighing, kg)
  const pc = (isTap ? weighing.idvc_phancao_tap : weighing.idvc_phancao) ?? ''
  const place = placeOf(pc)
  const named = weighing.idvc_danhmuc_lo ?? ''
  const { idphongban: team, ngay } = weighing
  const tsc = Math.max(kgOf(weighing.nuoc_tsc), 0)
  const drcOf = (kind: Loai) => rules.getDrc(kind, team, ngay)
  const dry = rules.fieldQkByLoai(weighing)
  return {
    idnhanvien: weighing.idnhanvien ?? '',
    ten: weighing.ten_nvns ?? '',
    nguon: latexSourceOf(weighing),
    doiId: team ?? '',
    toId: weighing.idbophan ?? '',
    lo: isTap ? place.lo || named : named || place.lo,
    pc,
    phien: (isTap ? weighing.idphiencao_tap : weighing.idphiencao) || place.phien,
    choang: weighing.idnhanvien_caochoang ?? '',
    isTap,
    kg,
    tsc,
    drc: {
      nuoc: round(measuredTsc(weighing) * rules.tsc, 2),
      chen: drcOf('chen'),
      dong: drcOf('dong'),
      day: drcOf('day'),
    },
    dry,
    qk: sumKinds(dry),
    time: weighing.updatedAt || weighing.createdAt,
  }
}

// ---- given back

/** Dry kg of field latex, cup lump, coagulum and scrap, and in all. */
export interface ReturnedKg {
  /** Weighings. */
  n: number
  qkN: number
  qkC: number
  qkD: number
  qkY: number
  qk: number
}
export interface ReturnedLine extends ReturnedKg {
  idnhanvien: string
  ten: string
  doiId: string
  toId: string
  pc: string
  lo: string
  phien: string
}

type Pair = Omit<WorkerDay, 'ngay'>

/** The days of each worker on each panel together; team and reception point are those of the last one. */
export function sumPairs(days: Iterable<Pair>): Pair[] {
  const pairs = new Map<string, Pair>()
  for (const day of days) {
    const key = workerPanelKey(day.idnhanvien, day.phanCaoId)
    const sums = pairs.get(key)
    if (!sums) {
      pairs.set(key, { ...day })
      continue
    }
    for (const name of ['n', 'qk', 'qkNuoc', 'qkChen', 'qkDong', 'qkDay'] as const) sums[name] += day[name]
    Object.assign(sums, { doiId: day.doiId, toId: day.toId })
  }
  return [...pairs.values()]
}

export const returnedLine = (pair: Pair, nameOf: (worker: string) => string, placeOf: PanelPlace): ReturnedLine => ({
  idnhanvien: pair.idnhanvien,
  ten: nameOf(pair.idnhanvien),
  doiId: pair.doiId,
  toId: pair.toId,
  pc: pair.phanCaoId,
  ...placeOf(pair.phanCaoId),
  n: pair.n,
  qkN: pair.qkNuoc,
  qkC: pair.qkChen,
  qkD: pair.qkDong,
  qkY: pair.qkDay,
  qk: pair.qk,
})

export interface WorkerTotal extends ReturnedKg {
  idnhanvien: string
  ten: string
  dois: Set<string>
  tos: Set<string>
  pcs: Set<string>
}

/** One line for each worker, by code. */
export function totalsByWorker(lines: readonly ReturnedLine[]): WorkerTotal[] {
  const workers = new Map<string, WorkerTotal>()
  for (const { idnhanvien, ten, doiId, toId, pc, ...line } of lines) {
    let worker = workers.get(idnhanvien)
    if (!worker) {
      const sets = { dois: new Set<string>(), tos: new Set<string>(), pcs: new Set<string>() }
      worker = { idnhanvien, ten, ...sets, n: 0, qkN: 0, qkC: 0, qkD: 0, qkY: 0, qk: 0 }
      workers.set(idnhanvien, worker)
    }
    for (const name of ['n', 'qkN', 'qkC', 'qkD', 'qkY', 'qk'] as const) worker[name] += line[name]
    if (doiId) worker.dois.add(doiId)
    if (toId) worker.tos.add(toId)
    if (pc) worker.pcs.add(pc)
  }
  return [...workers.values()].sort((a, b) => compareText(a.idnhanvien, b.idnhanvien))
}
