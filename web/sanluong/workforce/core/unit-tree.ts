// The worker register as a tree of units with their numbers, and the workers that a node and the filters leave.
import type { ReceptionPoint, Unit } from '#records/units'
import { hasLeft, type Worker } from '#records/workers'
import { today } from '#utils/dates'
import { compareText, unaccented } from '#utils/text'

/** Chosen in a filter: workers without a unit, or without a reception point. */
export const UNASSIGNED = '__none__'
export const NO_POINT = '(Chưa có điểm tiếp nhận)'
export const NO_UNIT = '(Chưa phân đội)'
/**
 * Stands between unit and section in one counting key: 'V||Kho' is section 'Kho' of unit 'V'.
 */
const separator = '||'

/** Department and section by the personnel file, for people whom the catalog gives none. */
export interface FilePlace {
  department: (worker: Worker) => string
  section: (worker: Worker) => string
}

/** Which workers are looked at: archived ones in the trash, else the others, with or without those who left. */
export interface RegisterScope {
  trash: boolean
  hideNghi: boolean
}

/**
 * In the trash `hideNghi` plays no part: archived workers are shown whether they have left or not.
 */
export const isListed = (worker: Worker, { trash, hideNghi }: RegisterScope) =>
  trash ? !!worker.la_archived : !worker.la_archived && !(hideNghi && hasLeft(worker, today()))

const counter = () => {
  // Without a prototype, a unit or name such as 'constructor' starts at zero instead of finding an
  // inherited function.
  const counts: Record<string, number> = Object.create(null)
  return { counts, add: (key: string) => void (counts[key] = (counts[key] ?? 0) + 1) }
}

/**
 * Each listed worker goes down one branch: a unit of the register, else a department of the files,
 * else `noDoi`. So `total` equals the sums of `byDoi` and `vDoi` plus `noDoi`, and the entries
 * below a unit or department add up to its own count.
 */
export function countWorkers(workers: readonly Worker[], looking: RegisterScope, place: FilePlace) {
  const [byDoi, byTo, noTo, vTo] = [counter(), counter(), counter(), counter()]
  const [vDoi, vDoiTo, vDoiNoTo, names] = [counter(), counter(), counter(), counter()]
  let total = 0
  let noDoi = 0
  for (const worker of workers) {
    if (!isListed(worker, looking)) continue
    total++
    const name = unaccented(worker.ten_nhanvien)
    if (name) names.add(name)
    const { idphongban: unit, idbophan: point } = worker
    if (unit) {
      byDoi.add(unit)
      // A stored reception point goes before the section in the file, which is asked only when
      // there is none. `filterWorkers` keeps the same order, so that a node opens the people it
      // counted.
      const section = point ? '' : place.section(worker)
      if (point) byTo.add(point)
      else if (section) vTo.add(unit + separator + section)
      else noTo.add(unit)
      continue
    }
    const department = place.department(worker)
    if (!department) {
      noDoi++
      continue
    }
    vDoi.add(department)
    const section = place.section(worker)
    if (section) vDoiTo.add(department + separator + section)
    else vDoiNoTo.add(department)
  }
  // Counts people, not names: three called An, two called Bình and one Chi give 5. Names are
  // compared without accents, and empty ones were never added.
  const dup = Object.values(names.counts).reduce((sum, count) => (count > 1 ? sum + count : sum), 0)
  return {
    byDoi: byDoi.counts,
    byTo: byTo.counts,
    noTo: noTo.counts,
    vTo: vTo.counts,
    vDoi: vDoi.counts,
    vDoiTo: vDoiTo.counts,
    vDoiNoTo: vDoiNoTo.counts,
    total,
    noDoi,
    dup,
  }
}
export type Counts = ReturnType<typeof countWorkers>

export interface UnitNode {
  id: string
  type: 'all' | 'dup' | 'doi' | 'to' | 'vto' | 'noto' | 'vdoi' | 'vdto' | 'vdnoto' | 'nodoi'
  icon: string
  label: string
  count: number
  /** Unit and reception point; department and section of the personnel files. */
  doi?: string
  to?: string
  department?: string
  section?: string
  children?: UnitNode[]
}

export interface Units {
  units: readonly Unit[]
  points: readonly ReceptionPoint[]
  /** How a stored name of a reception point is shown. */
  pointName: (stored: string) => string
}

/**
 * Units and points come from the catalog and appear even with a count of 0. Departments, sections
 * and the nodes for people without a place come from the counts alone, so they appear only when
 * somebody is in them.
 */
export function unitNodes(counts: Counts, { units, points, pointName }: Units): UnitNode[] {
  const byLabel = (one: UnitNode, other: UnitNode) => compareText(one.label, other.label)
  const sections = (of: Record<string, number>, above: string, type: 'vto' | 'vdto', carried: Partial<UnitNode>) =>
    Object.keys(of)
      .filter((key) => key.startsWith(above + separator))
      .sort()
      .map((key): UnitNode => {
        // For 'V||Kho' below 'V' this cuts off 1 + 2 signs and leaves 'Kho'. The node carries this
        // stored text, not the label, because the filter compares it with what `place.section`
        // gives.
        const section = key.slice(above.length + separator.length)
        return {
          id: `${type}_${key}`,
          type,
          icon: '🛡️',
          label: pointName(section),
          count: of[key]!,
          section,
          ...carried,
        }
      })
  const without = (count: number | undefined, type: 'noto' | 'vdnoto', key: string, carried: Partial<UnitNode>) =>
    count ? [{ id: `${type}_${key}`, type, icon: '❔', label: NO_POINT, count, ...carried }] : []

  const ofUnit = ({ idphongban: doi, ten_doi }: Unit): UnitNode => ({
    id: `doi_${doi}`,
    type: 'doi',
    icon: '🏢',
    label: ten_doi || doi,
    count: counts.byDoi[doi] ?? 0,
    doi,
    children: [
      ...points
        .filter(({ idphongban }) => idphongban === doi)
        .map(({ idbophan: to, ten_to }): UnitNode => {
          // A point whose name comes out empty is shown by its code.
          const label = pointName(ten_to ?? '') || to
          return { id: `to_${to}`, type: 'to', icon: '👥', label, count: counts.byTo[to] ?? 0, doi, to }
        })
        .sort(byLabel),
      ...sections(counts.vTo, doi, 'vto', { doi }),
      ...without(counts.noTo[doi], 'noto', doi, { doi }),
    ],
  })
  const ofFiles = (department: string): UnitNode => ({
    id: `vdoi_${department}`,
    type: 'vdoi',
    icon: '🏬',
    label: department,
    count: counts.vDoi[department]!,
    department,
    children: [
      ...sections(counts.vDoiTo, department, 'vdto', { department }),
      ...without(counts.vDoiNoTo[department], 'vdnoto', department, { department }),
    ],
  })
  // Fixed order: the whole company, doubtful names, units by label, departments of the files, and
  // last those without either.
  return [
    { id: '__all', type: 'all', icon: '🏛️', label: 'Toàn công ty', count: counts.total },
    ...(counts.dup
      ? [{ id: '__dup', type: 'dup' as const, icon: '⚠️', label: 'Nghi trùng tên', count: counts.dup }]
      : []),
    ...units.map(ofUnit).sort(byLabel),
    ...Object.keys(counts.vDoi).sort(compareText).map(ofFiles),
    ...(counts.noDoi
      ? [{ id: '__nodoi', type: 'nodoi' as const, icon: '❔', label: NO_UNIT, count: counts.noDoi }]
      : []),
  ]
}

// ---- the list

export interface RegisterFilter extends RegisterScope {
  /** Unit and reception point, or `UNASSIGNED`; '' for all. */
  doi: string
  to: string
  /** Department and section of the personnel files, chosen in the tree. */
  department: string
  section: string
  /**
   * As `codeStartOf` gives it; '' for all.
   */
  head: string
  /** Only names that occur more than once. */
  dup: boolean
  search: string
}

/** What a press on a node sets; all else about places is cleared. */
export function filterOfNode({ type, doi = '', to = '', department = '', section = '' }: UnitNode) {
  // Only these three types need the mark for "none"; the others pass on what the node carries. A
  // 'noto' node of unit V gives V with `UNASSIGNED`, a 'vto' node gives V with '' and its section.
  const [unit, point] = { nodoi: [UNASSIGNED, ''], noto: [doi, UNASSIGNED], vdnoto: ['', UNASSIGNED] }[
    type as string
  ] ?? [doi, to]
  return { doi: unit!, to: point!, department, section, dup: type === 'dup' }
}

/** The beginning of a code by which the list is narrowed: its letters, else its first four signs. */
export const codeStartOf = ({ idnhanvien }: Pick<Worker, 'idnhanvien'>) => {
  const code = idnhanvien?.trim().toUpperCase() ?? ''
  // 'CN012' gives 'CN', 'ABCDE1' gives 'ABCD', '01234' gives '0123'; a missing code gives ''.
  return /^\p{L}+/u.exec(code)?.[0].slice(0, 4) ?? code.slice(0, 4)
}

/**
 * Scope, code and place narrow first, then repeated names, then the search. The order matters: a
 * search for the code of one namesake still finds him, because names were counted before it.
 */
export function filterWorkers<One extends Worker>(workers: readonly One[], filter: RegisterFilter, place: FilePlace) {
  const { doi, to, department, section, head } = filter
  const isHere = (worker: Worker) => {
    const { idphongban: unit, idbophan: point } = worker
    // Neither a point in the register nor a section in the file: the people counted in `noTo` and
    // `vDoiNoTo`.
    const noPlace = () => !point && !place.section(worker)
    if (department) {
      // Departments of the files hold only people without a unit, as in `countWorkers`; whoever
      // has one is found under it.
      if (unit || place.department(worker) !== department) return false
      if (section) return !point && place.section(worker) === section
      return to !== UNASSIGNED || noPlace()
    }
    // `UNASSIGNED` also leaves out those whose file names a department, since they have a node of
    // their own. An empty `doi` lets everybody through.
    if (doi === UNASSIGNED ? unit || place.department(worker) : doi && unit !== doi) return false
    if (to === UNASSIGNED ? !noPlace() : to && point !== to) return false
    return !section || (!point && place.section(worker) === section)
  }
  let found = workers.filter(
    (worker) => isListed(worker, filter) && (!head || codeStartOf(worker) === head) && isHere(worker),
  )
  if (filter.dup) {
    const names = counter()
    for (const { ten_nhanvien } of found) names.add(unaccented(ten_nhanvien))
    // Nameless workers all share the key '', and without the first check they would pass as
    // namesakes of each other.
    found = found.filter(({ ten_nhanvien }) => unaccented(ten_nhanvien) && names.counts[unaccented(ten_nhanvien)]! > 1)
  }
  const search = unaccented(filter.search)
  return search
    ? found.filter(
        ({ ten_nhanvien, idnhanvien }) =>
          unaccented(ten_nhanvien).includes(search) || unaccented(idnhanvien).includes(search),
      )
    : found
}
