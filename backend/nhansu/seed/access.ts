// Which departments of the sample company use which applications; the others are open to everybody.
import type { DepartmentAccess } from '#records/rights'
import { teams } from '#records/teams'
import type { SampleRecords } from '#backend/seed/index'
import { factoryDepartments } from '#backend/seed/organisation'

const garden = [...Object.values(teams).map((name) => `doi-${name.toLowerCase()}`), 'ky-thuat']
const factory = ['nha-may', 'chat-luong', ...factoryDepartments().map(({ id }) => id)]
const office = ['hanh-chinh', 'ke-hoach', 'ke-toan']

const departments: Record<string, string[]> = {
  sanluong: [...garden, ...office],
  giamsatmu: garden,
  danduong: [...garden, 'nha-may'],
  sanxuat: factory,
  chatluong: factory,
  eudr: ['nha-may', ...office],
  hosomuasam: office,
  kiemsoatvanban: ['chat-luong', ...office],
  moitruong: factory,
  nortanegreen: ['nha-may', ...office],
}

export const sample = (): SampleRecords =>
  Object.fromEntries(
    Object.entries(departments).map(([appId, named]) => [
      `appPermissions/${appId}_department_access`,
      { appId, allowAll: false, departments: named } satisfies DepartmentAccess,
    ]),
  )
