// What all parts of the personnel page share: people, organisation, the chosen unit, and small helpers.
import { showToast } from '#components/toast'
import { nameOfDepartment, nameOfPosition } from '#records/departments'
import type { CurrentUser } from '#utils/current-user'
import { showDay, type StoredDate } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { publish } from '#utils/modules'
import { unaccented } from '#utils/text'
import { builtInFactories, roleLabels, teamTypes } from './constants'
import {
  ageFrom,
  type DepartmentRow,
  type Employee,
  type FactoryRow,
  factoryOf,
  isFound,
  orderIn,
  type PositionRow,
  type TeamRow,
} from './core/people'
import { peopleIn, sortByOrder, type Unit, WHOLE } from './core/units'

const letters: Record<string, string> = { male: 'bg-primary-subtle', female: 'bg-danger-subtle' }

/**
 * One shared object that its users change in place. Nothing here notices an assignment, so whoever
 * changes a field has to call for a redraw, as the search box and the tree do.
 */
export const NhansuState = {
  currentUser: null as CurrentUser | null,
  /** The teams that the signed-in person leads. */
  managedTeams: [] as TeamRow[],
  /** Within the person's reach. */
  allPersonnel: [] as Employee[],
  departments: [] as DepartmentRow[],
  positions: [] as PositionRow[],
  allTeams: [] as TeamRow[],
  factories: [] as FactoryRow[],
  selection: WHOLE as Unit,
  expanded: new Set(['root']),
  searchTerm: '',
  /** `active`, `inactive`, or everybody. */
  statusFilter: 'active',
  editingDeptId: null as string | null,
  editingPosId: null as string | null,
  editingTeamId: null as string | null,

  ROLE_LABELS: roleLabels,
  TEAM_TYPES: teamTypes,
  DEFAULT_FACTORIES: builtInFactories,

  esc: escapeHtml,
  // Passes on the value alone, so extra arguments from a callback, such as an index, do not reach
  // `showDay`.
  fmtDate: (value: StoredDate) => showDay(value),
  getInitials: (name: string | undefined) => {
    // An empty or missing name still splits into one empty word, which leads to the question mark
    // below.
    const words = (name ?? '').trim().split(/\s+/)
    // First letters of the first and the last word: "Nguyễn Văn An" gives NA, "An" gives A, no
    // name gives "?".
    return ((words.length > 1 ? words[0]![0]! : '') + (words.at(-1)?.[0] ?? '?')).toUpperCase()
  },
  genderClass: (gender: string | undefined) => letters[gender ?? ''] ?? 'bg-secondary-subtle',
  boDau: unaccented,

  // Refers to `NhansuState` by name and not through `this`, so lookups such as `deptName` can be
  // handed on as bare functions, as the services do.
  dept: (id: string | undefined) => NhansuState.departments.find((one) => one.id === id),
  team: (id: string | undefined) => NhansuState.allTeams.find((one) => one.id === id),
  deptName: (id: string | undefined) => nameOfDepartment(NhansuState.dept(id)),
  posName: (id: string | undefined) => nameOfPosition(NhansuState.positions.find((one) => one.id === id)),
  teamName: (id: string | undefined) => NhansuState.team(id)?.name ?? '',
  getFactories: () => NhansuState.factories,
  effFactory: (person: Employee) => factoryOf(person, NhansuState.departments),
  sortByOrder,
  ageFrom: (born: StoredDate) => ageFrom(born),
  effOrder: orderIn,

  // Reads the selection and departments at each call, so the result follows the tree without being
  // told.
  filterBySelection: (people: readonly Employee[]) => peopleIn(NhansuState.selection, people, NhansuState.departments),

  /** A search covers the whole company, whatever unit is chosen. */
  filterPersonnel(people: readonly Employee[]) {
    const { searchTerm, statusFilter } = NhansuState
    // The test is on the term after `unaccented`; if that leaves nothing, the chosen unit applies
    // again.
    const found = unaccented(searchTerm)
      ? people.filter((person) => isFound(person, searchTerm))
      : NhansuState.filterBySelection(people)
    // The status narrows search results as well. Any value but these two lets everybody through.
    if (statusFilter !== 'active' && statusFilter !== 'inactive') return found
    // A strict comparison, so `disabled` has to be a real boolean: undefined would match neither
    // filter.
    return found.filter(({ disabled }) => disabled === (statusFilter === 'inactive'))
  },

  toast: showToast,
}

publish({ NhansuState })
