// What the register of workers shows: the node chosen in the tree of units, the filters, and what the personnel files say
// about workers without a unit.
import { redraw } from '#components/screens'
import { COL_HR, type PersonnelFile } from '#records/personnel-files'
import { isProductionTeam, type Unit } from '#records/units'
import type { Worker } from '#records/workers'
import { toName, teamName } from '#sanluong/core/names'
import { ALLDOIS, TOS, WORKERS } from '#sanluong/page'
import { collection, db } from '#utils/db'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { pointLabel } from '#utils/map/reception-points'
import { byText, compareText, unaccented } from '#utils/text'
import { readMany } from '#utils/lists/whole-collection'
import {
  codeStartOf,
  countWorkers,
  filterWorkers,
  isListed,
  NO_POINT,
  NO_UNIT,
  filterOfNode,
  type RegisterFilter,
  type UnitNode,
  unitNodes,
} from './core/unit-tree'
import { personnelFileId } from './core/worker-codes'
import { myHrGrant } from './hr-access'

const nowhere = { doi: '', to: '', department: '', section: '', dup: false }

export const register = {
  /** The chosen node, and the open branches. */
  chosen: '__all',
  open: new Set<string>(),
  crumb: '🏛️ Toàn công ty',
  filter: { ...nowhere, head: '', search: '', trash: false, hideNghi: false } as RegisterFilter,
}

// ---- what personnel files say

type Roster = Map<string, Pick<PersonnelFile, 'phongBan' | 'boPhan'>>
let unitsInFiles: Roster | undefined
let loading: Promise<void> | undefined
/** The files could not be read: people without a unit stand under "(Chưa phân đội)" meanwhile. */
export let rosterMissing = false

/** The files within the person's grant, once; after a failure the next opening tries again. */
export function ensureRoster() {
  const grant = myHrGrant()
  if (unitsInFiles || !grant) return
  const files = collection(db, COL_HR.nhansu)
  loading ??= (async () => {
    try {
      const parts =
        grant.scope === '*'
          ? [await readMany<PersonnelFile>(files)]
          : await Promise.all(grant.scope.map((unit) => readMany<PersonnelFile>(files, [['idphongban', '==', unit]])))
      unitsInFiles = new Map(parts.flat().map(({ id, data }) => [id, { phongBan: data.phongBan, boPhan: data.boPhan }]))
      rosterMissing = false
    } catch (error) {
      console.warn('[sanluong_nhansu]', (error as Error).message)
      rosterMissing = true
    }
    loading = undefined
    redraw()
  })()
  return loading
}
/** After an import, or a changed file. */
export function forgetRoster() {
  unitsInFiles = undefined
}

const inFile = (worker: Worker) => unitsInFiles?.get(personnelFileId(worker.idnhanvien))
export const workerDepartment = (worker: Worker) => worker.phongBanHS || inFile(worker)?.phongBan || ''
export const workerSection = (worker: Worker) => worker.boPhanHS || inFile(worker)?.boPhan || ''
const place = { department: workerDepartment, section: workerSection }

const distinct = (names: (string | undefined)[]) =>
  [...new Set(names.filter((name): name is string => !!name))].sort(compareText)

/** Departments of the personnel files that are no unit of the catalog. */
export function fileDepartments() {
  const units = new Set(ALLDOIS.map(({ ten_doi }) => unaccented(ten_doi)))
  const named = [
    ...[...(unitsInFiles?.values() ?? [])].map(({ phongBan }) => phongBan),
    ...WORKERS.map((one) => one.phongBanHS),
  ]
  return distinct(named).filter((name) => !units.has(unaccented(name)))
}
/** Sections of such a department. */
export const fileSections = (department: string) =>
  distinct([
    ...[...(unitsInFiles?.values() ?? [])].flatMap(({ phongBan, boPhan }) => (phongBan === department ? boPhan : [])),
    ...WORKERS.flatMap(({ phongBanHS, boPhanHS }) => (phongBanHS === department ? boPhanHS : [])),
  ])

// ---- selects of units

/** A department of the personnel files as the value of a select. */
export const FILE_UNIT_PREFIX = 'hs::'

/** Production teams and other units as two groups, within a scope; with `files` the departments of the files too. */
export function unitChoices(inScope: (unit: Unit) => boolean = () => true, files = false) {
  const units = [...ALLDOIS].filter(inScope).sort(byText(({ ten_doi }) => ten_doi))
  const option = ({ idphongban, ten_doi }: Unit) => ({ value: idphongban, label: ten_doi || idphongban })
  const ofFiles = files ? fileDepartments().map((name) => ({ value: FILE_UNIT_PREFIX + name, label: name })) : []
  return [
    { group: '— Đội sản xuất —', items: units.filter(isProductionTeam).map(option) },
    { group: '— Phòng ban —', items: [...units.filter((unit) => !isProductionTeam(unit)).map(option), ...ofFiles] },
  ].filter(({ items }) => items.length)
}

/** The reception points of a unit, of all units without one. */
export const pointChoices = (unit: string) =>
  TOS.filter(({ idphongban }) => !unit || idphongban === unit)
    .sort(byText(({ ten_to }) => ten_to))
    .map(({ idbophan, ten_to }) => ({ value: idbophan, label: pointLabel(ten_to) || idbophan }))

// ---- tree and list

const workerCounts = () => countWorkers(WORKERS, register.filter, place)
export const registerNodes = () => unitNodes(workerCounts(), { units: ALLDOIS, points: TOS, pointName: pointLabel })
export const filteredWorkers = () => filterWorkers(WORKERS, register.filter, place)

/** Beginnings of codes with their numbers; a choice whose last worker has gone is dropped. */
export function codeStartChoices() {
  const { filter } = register
  const heads: Record<string, number> = {}
  for (const worker of WORKERS)
    if (isListed(worker, { ...filter, hideNghi: false })) {
      const head = codeStartOf(worker)
      heads[head] = (heads[head] ?? 0) + 1
    }
  if (!heads[filter.head]) filter.head = ''
  const all = Object.values(heads).reduce((sum, count) => sum + count, 0)
  const known = Object.keys(heads).filter(Boolean).sort()
  return { all, choices: known.map((head) => ({ value: head, label: `${head} · ${heads[head]}` })) }
}

function crumbOf({ type, icon, label, doi, to, section, department }: UnitNode) {
  const unit = `🏢 ${teamName(doi)}`
  if (type === 'doi') return unit
  if (type === 'to') return `${unit} › 👥 ${toName(to) || to}`
  if (type === 'vto') return `${unit} › 🛡️ ${pointLabel(section)}`
  if (type === 'noto') return `${unit} › ${NO_POINT}`
  if (type === 'vdoi') return `🏬 ${department} (hồ sơ)`
  if (type === 'vdto') return `🏬 ${department} › 🛡️ ${pointLabel(section)}`
  if (type === 'vdnoto') return `🏬 ${department} › ${NO_POINT}`
  return type === 'nodoi' ? NO_UNIT : `${icon} ${label}`
}

/** Shows the workers of a node, and what lies under it. */
export function wkTreeClick(node: UnitNode) {
  register.chosen = node.id
  register.crumb = crumbOf(node)
  Object.assign(register.filter, filterOfNode(node))
  if (node.children?.length) register.open.add(node.id)
  redraw()
}

/** The filters of unit and point go their own way: the tree then has no chosen node. */
export function choosePlace(doi: string, to: string) {
  Object.assign(register.filter, nowhere, { doi, to })
  const { filter } = register
  const at = registerNodes()
    .flatMap((node) => [node, ...(node.children ?? [])])
    .find((node) => {
      const places = filterOfNode(node)
      return (
        places.doi === filter.doi && places.to === filter.to && !places.department && !places.section && !places.dup
      )
    })
  register.chosen = at?.id ?? ''
  register.crumb = at ? crumbOf(at) : 'Theo bộ lọc'
  redraw()
}

/** At each opening of the tab: the whole company again; search, code and options stay. */
export function openRegister() {
  void ensureRoster()
  register.chosen = '__all'
  register.crumb = '🏛️ Toàn công ty'
  Object.assign(register.filter, nowhere)
  redraw()
}

onChanged('hrAccess', () => void ensureRoster())

// Tree, filters and list are views: one drawing shows all of them anew.
publish({ buildWkTree: redraw, fillWkDropdowns: redraw, renderWorkers: redraw })
