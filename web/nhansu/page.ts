// `NhansuMain`: loads people and organisation, leaves whom the person may not see, and writes the list as a workbook.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { Personnel, PersonnelPrivate } from '#records/personnel'
import { thisMoment } from '#utils/dates'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { saveSheet } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import type { Employee, FactoryRow } from './core/people'
import { isInReach, reachOf } from './core/rights'
import { unitNow, unitTree } from './core/units'
import { NhansuPerms } from './permissions'
import { NhansuServices } from './services'
import { NhansuState } from './state'

/** What the panel says in place of people. */
export const loading = { state: 'loading' as 'loading' | 'ready' | 'failed' }

/** Before the first reading has ended, an empty company only means that nobody knows it yet. */
export const isUnread = () => loading.state !== 'ready' && !NhansuState.allPersonnel.length

/** A stored field goes before the built-in one. */
function mergedFactories(stored: readonly FactoryRow[]): FactoryRow[] {
  const all = new Map<string, FactoryRow>(NhansuState.DEFAULT_FACTORIES.map((one) => [one.id, one]))
  for (const one of stored) all.set(one.id, { ...all.get(one.id), ...one })
  return [...all.values()]
}

let run = 0

async function loadAll() {
  // The start failed before the page knew who is here, and whom he may see.
  if (!NhansuState.currentUser) return location.reload()
  const mine = ++run
  loading.state = 'loading'
  redraw()
  try {
    const [people, departments, positions, allTeams, factories] = await Promise.all([
      NhansuServices.loadPersonnel(),
      NhansuServices.loadDepartments(),
      NhansuServices.loadPositions(),
      NhansuServices.loadTeams(),
      NhansuServices.loadFactories().catch((error: unknown) => {
        console.warn('[personnel]', error)
        return []
      }),
    ])
    if (mine !== run) return // a later one brings newer rows
    Object.assign(NhansuState, { departments, positions, allTeams, factories: mergedFactories(factories) })
    NhansuState.allPersonnel = seen(people)
    // Somebody may have renamed or deleted the chosen unit; nobody is to be added to one that is gone.
    const organisation = { departments, teams: allTeams, factories: NhansuState.factories }
    NhansuState.selection = unitNow(unitTree(NhansuState.allPersonnel, organisation), NhansuState.selection)
    NhansuState.expanded.add('root')
    loading.state = 'ready'
  } catch (error) {
    if (mine === run) loading.state = 'failed'
    throw error
  } finally {
    redraw()
  }
}

function seen(people: Employee[]) {
  const { currentUser, managedTeams } = NhansuState
  if (NhansuPerms.canViewAll(currentUser!)) return people
  const led = managedTeams.map(({ id }) => id)
  const reach = reachOf(NhansuPerms.getScope(currentUser!), currentUser!, led)
  return people.filter((person) => isInReach(reach, person))
}

async function exportExcel() {
  const { allPersonnel, deptName, posName, teamName, fmtDate, ROLE_LABELS } = NhansuState
  const people = NhansuState.filterPersonnel(allPersonnel)
  let unread = 0
  const card = async ({ id }: Employee): Promise<PersonnelPrivate | undefined> => {
    try {
      return await NhansuServices.loadPersonnelPrivate(id)
    } catch (error) {
      if ((error as { code?: string }).code !== 'permission-denied') unread++
      return undefined
    }
  }
  const cards = await Promise.all(people.map(card))
  const rows = people.map((person: Personnel & { cccd?: string }, at) => ({
    'Mã NV': person.employeeCode,
    'Họ tên': person.hoTen,
    Username: person.username,
    Email: person.email || person.personalEmail,
    SĐT: person.phone,
    CCCD: cards[at]?.cccd || person.cccd,
    'Giới tính': { male: 'Nam', female: 'Nữ' }[person.gender as string],
    'Ngày sinh': fmtDate(person.dateOfBirth),
    'Nhà máy': person.factory,
    'Phòng ban': deptName(person.department),
    'Chức vụ': posName(person.position),
    Tổ: teamName(person.team),
    'Vai trò': ROLE_LABELS[person.role ?? ''] ?? person.role,
    'Trạng thái': person.disabled ? 'Nghỉ việc' : 'Đang làm',
    'Ngày vào': fmtDate(person.hireDate),
    'Loại HĐ': person.contractType,
    'Địa chỉ': person.permanentAddress,
  }))
  await saveSheet(rows, 'Nhân sự', `nhansu_${thisMoment().toISOString().slice(0, 10)}.xlsx`)
  if (unread) showToast(`Đã xuất Excel, nhưng không đọc được CCCD của ${unread} người`, 'warning')
  else showToast('Đã xuất Excel', 'success')
}

export const NhansuMain = {
  loadAll,
  async refresh() {
    CatalogCache.recheck()
    await NhansuMain.loadAll()
    showToast('Đã làm mới', 'success')
  },
  exportExcel,
}

publish({ NhansuMain })
