// Factories, departments and teams of the sample company, with their places on the map; how it signs.
import { type Department, DEPARTMENTS } from '#records/departments'
import { factories, shifts } from '#records/factories'
import { SIGNING_SETTINGS, type SigningSettings } from '#records/signing'
import { HEAD_OFFICE } from '#records/sites'
import { teams } from '#records/teams'
import { settings } from '#utils/settings'
import type { SampleRecords } from './index'

/** A place so many km north and east of the centre. */
function place(north: number, east: number) {
  const { lat, lng } = settings.centre
  const seven = (degrees: number) => Math.round(degrees * 1e7) / 1e7
  return { lat: seven(lat + north / 111.2), lng: seven(lng + east / 109.1), at: new Date(), by: 'admin' }
}

/** Kilometres north and east of the centre. */
export const factoryPlaces = { A1: [2.2, 1.7], A2: [1.3, 2.3], A3: [-3.6, -2.9], A4: [-3.4, -1.2] } as const
export const teamPlaces = {
  VA: [3.2, 0.8],
  SV: [1.3, 4.4],
  UB: [-1.3, 3.1],
  TR: [-2.6, -0.6],
  JV: [-0.6, -4.1],
  QB: [2.7, -3.3],
} as const
/** The shipped maps were drawn in this order. */
export const sampleTeams = Object.keys(teamPlaces) as (keyof typeof teamPlaces)[]
const departments: Record<string, string> = {
  'ky-thuat': 'Phòng Kỹ thuật',
  'chat-luong': 'Phòng Quản lý chất lượng',
  'nha-may': 'Khối chế biến',
  'ke-hoach': 'Phòng Kế hoạch',
  'ke-toan': 'Phòng Tài chính Kế toán',
  'hanh-chinh': 'Phòng Hành chính',
}

/** Abbreviations that stand in the numbers of documents. */
const codes: Record<string, string> = {
  'ky-thuat': 'KT',
  'chat-luong': 'QLCL',
  'ke-hoach': 'KHVT',
  'ke-toan': 'TCKT',
  'hanh-chinh': 'HCNS',
}

const ofTeam = (name: string) => `doi-${name.toLowerCase()}`
/** Below each factory: its production shifts, and who runs it. */
export const factoryDepartments = (): (Department & { id: string })[] =>
  (Object.keys(factories) as (keyof typeof factories)[]).flatMap((factory) => {
    const parentId = `nm-${factory.toLowerCase()}`
    const of = { factory, parentId }
    return [
      ...shifts.sanxuat.map(({ code, name }, at) => ({
        id: `${parentId}-ca-${at + 1}`,
        name,
        code,
        type: 'ca_sx' as const,
        ...of,
      })),
      { id: `${parentId}-tiep-nhan`, name: 'Tổ tiếp nhận', code: 'TN-1', type: 'ca_tn', ...of },
      { id: `${parentId}-dieu-hanh`, name: 'Ban điều hành', code: 'BDH', type: 'quan_ly', ...of },
    ]
  })

/** Offices and teams by the ids that people's records name. */
export const departmentNames: Record<string, string> = {
  ...departments,
  ...Object.fromEntries(Object.values(teams).map((name) => [ofTeam(name), `Đội sản xuất ${name}`])),
}

const department = () => ({ factory: '', description: '', createdAt: new Date(), updatedAt: new Date() })

/** The pages know the four factories by their codes. They are departments as well: so the laboratory names them. */
export function needed(): SampleRecords {
  const records: SampleRecords = {}
  for (const [order, [code, { name }]] of Object.entries(factories).entries()) {
    const stamps = { createdAt: new Date(), updatedAt: new Date() }
    records[`categoryFactories/${code}`] = { name, icon: '🏭', order: order + 10, ...stamps }
    records[`categoryDepartments/nm-${code.toLowerCase()}`] = { ...department(), name, code, factory: code }
  }
  return records
}

export function sample(): SampleRecords {
  const records: SampleRecords = {
    [`${HEAD_OFFICE.collection}/${HEAD_OFFICE.id}`]: { ten: HEAD_OFFICE.name, ...place(0, 0) },
    [SIGNING_SETTINGS]: {
      clientUsername: 'dorvan',
      endpoint: settings.signingAddress,
      useProxy: true,
    } satisfies SigningSettings,
  }
  const stamps = { createdAt: new Date(), updatedAt: new Date() }
  for (const code of Object.keys(factories) as (keyof typeof factories)[]) {
    const [north, east] = factoryPlaces[code]
    records[`categoryFactories/${code}`] = { truSo: place(north, east) }
  }
  for (const [order, [id, name]] of Object.entries(departments).entries())
    records[`categoryDepartments/${id}`] = { ...department(), name, code: codes[id] ?? '', order: order + 1 }
  for (const { id, ...one } of factoryDepartments())
    records[`${DEPARTMENTS}/${id}`] = { ...one, description: '', ...stamps }
  for (const [order, prefix] of sampleTeams.entries()) {
    const [north, east] = teamPlaces[prefix]
    const id = ofTeam(teams[prefix])
    records[`categoryDepartments/${id}`] = {
      ...department(),
      name: departmentNames[id],
      code: prefix,
      order: 20 + order,
      truSo: place(north, east),
    }
  }
  return records
}
