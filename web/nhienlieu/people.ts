// The company's people as the fuel page chooses from them, read once.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { DEPARTMENTS, type Department, nameOfDepartment } from '#records/departments'
import { type Personnel, PERSONNEL, nameOfPerson, employeeNumber } from '#records/personnel'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { db } from '#utils/db'
import { whenNetworkReturns } from '#utils/network'
import { byText } from '#utils/text'

export interface Colleague {
  id: string
  hoTen: string
  maNV: string
  phong: string
}

/** Empty until `napNhanSu` has read them. */
export const dsNhanSu: Colleague[] = []
/** Who has left, or stays away for a time: his cards go on filling until somebody takes them off his wallet. */
export const away = new Set<string>()
let loading: Promise<Colleague[]> | undefined

const works = ({ disabled, status }: Personnel) => !(disabled ?? ['inactive', 'resigned'].includes(status ?? ''))

/** All who work here by name; read once, and again after a failure. */
function napNhanSu() {
  loading ??= load().catch((error) => {
    loading = undefined
    throw error
  })
  return loading
}

let missing = false
whenNetworkReturns(() => missing && napNhanSu().then(() => (missing = false), console.warn))

/** For a screen that opens: says when its finders have nobody to offer. */
export const loadPeople = () =>
  napNhanSu().catch((error) => {
    missing = true
    console.error('nhân sự', error)
    showToast('Không tải được danh sách nhân sự. Kiểm tra mạng rồi mở lại mục này.', 'error')
  })

async function load() {
  const [people, departments] = await Promise.all([
    CatalogCache.list<Personnel>(db, PERSONNEL),
    CatalogCache.list<Department>(db, DEPARTMENTS).catch(() => []),
  ])
  const names = new Map(departments.map((one) => [one.id, nameOfDepartment(one)]))
  const found = people.filter(works).flatMap((one): Colleague[] => {
    const hoTen = nameOfPerson(one)
    if (!hoTen) return []
    const phong = (one as { departmentName?: string }).departmentName || names.get(one.department ?? '') || ''
    return [{ id: one.id, hoTen, maNV: employeeNumber(one), phong }]
  })
  away.clear()
  for (const one of people) if (!works(one)) away.add(one.id)
  dsNhanSu.splice(0, Infinity, ...found.sort(byText(({ hoTen }) => hoTen)))
  redraw()
  return dsNhanSu
}
