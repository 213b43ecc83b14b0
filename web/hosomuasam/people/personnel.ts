// The company's departments and people, read once for the life of the page.
import { html, render } from 'lit-html'
import { redraw } from '#components/screens'
import { dsNhanSu, departmentEntries, tenCd, namesOfLeavers } from '#hosomuasam/core/people'
import { page } from '#hosomuasam/page'
import { type Department, DEPARTMENTS } from '#records/departments'
import { EMPLOYEE_POSITIONS, type EmployeePosition, type Personnel, PERSONNEL } from '#records/personnel'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { answered, collection, db, getDocs } from '#utils/db'
import { me } from '#utils/me'
import { breathe } from '#utils/page/slices'

let reading: Promise<typeof page.people> | undefined

async function rowsOf<Row>(name: string) {
  const found = answered(await getDocs(collection(db, name)))
  return found.docs.map((one) => ({ ...(one.data() as Row), id: one.id }))
}

export function taiNhanSu() {
  return (reading ??= read().catch((error: unknown) => {
    reading = undefined // the next one tries again
    throw error
  }))
}

let background = false
/** For blocks that also work without suggestions: reads the lists once behind them. */
export function loadPersonnelLater() {
  if (background || page.people.length) return
  background = true
  taiNhanSu().then(redraw, (error: unknown) => console.error('[hosomuasam] danh sách nhân sự', error))
}

async function read() {
  const orNone = <Row>(rows: Promise<Row[]>) => rows.catch((error: unknown) => (console.warn(error), [] as Row[]))
  const [people, positions, departments] = await Promise.all([
    CatalogCache.list<Personnel>(db, PERSONNEL),
    orNone(rowsOf<EmployeePosition>(EMPLOYEE_POSITIONS)),
    orNone(CatalogCache.list<Department>(db, DEPARTMENTS)),
  ])
  page.departments = departmentEntries(departments)
  await breathe() // a weak phone needs a while for each step
  page.people = dsNhanSu(people, positions)
  page.leavers = namesOfLeavers(people)
  await breathe()
  suggest()
  await breathe()
  return page.people
}

/** Name fields offer them: `<input list="dsNhanSu">`. */
function suggest() {
  let list = document.getElementById('dsNhanSu')
  if (!list) {
    list = document.createElement('datalist')
    list.id = 'dsNhanSu'
    document.body.append(list)
  }
  render(
    page.people.map(
      ({ ten, positions }) => html`<option value=${ten} label=${positions.map(tenCd).join('; ')}></option>`,
    ),
    list,
  )
}

/** Departments of the signed-in person, the main one first. */
export function phongCuaToi() {
  const user = me.record
  const held = page.people.find(({ id }) => id === user?.uid)?.positions ?? []
  const ids = [
    user?.department,
    ...(user?.assignments ?? []).map((one) => one.departmentId),
    ...held.map((cd) => cd.dept),
  ]
  return [...new Set(ids)].flatMap((id) => page.departments.find((one) => one.id === id) ?? [])
}
