// A package goes to a colleague, who goes on with it: before a leave by its maker, later by an administrator.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import { personPicker } from '#components/fields/person-picker'
import { showToast } from '#components/toast'
import { henLuu, luuGoi, page, seesAllPackages } from '#hosomuasam/page'
import { canAct, type Personnel, PERSONNEL, roleOf, nameOfPerson } from '#records/personnel'
import type { DepartmentAccess } from '#records/rights'
import { db, doc, getDoc } from '#utils/db'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { reasonOf } from '#utils/reason'
import { byText } from '#utils/text'
import { closePackage } from './open-package'

/** Whoever may open this page: clerks go on with it, not only those who sign. */
async function colleagues(owner: string) {
  // If either read fails the whole call rejects; giaoGoi then shows a message and opens no dialog.
  const [people, access] = await Promise.all([
    CatalogCache.list<Personnel>(db, PERSONNEL),
    getDoc(doc(db, 'appPermissions/hosomuasam_department_access')),
  ])
  // Without the access document only administrators remain as possible receivers, since `allowAll`
  // is undefined and the list of departments empty.
  const { allowAll, departments = [] } = (access.data() ?? {}) as Partial<DepartmentAccess>
  const opens = (one: Personnel) => allowAll || roleOf(one) === 'admin' || departments.includes(one.department ?? '')
  // Post and department come from the first assignment; somebody without one is still listed, with
  // both undefined.
  return people
    .filter((one) => canAct(one) && opens(one) && one.id !== owner)
    .map(({ id, employeeCode: ma, assignments: [held] = [], ...one }) => ({
      uid: id,
      ten: nameOfPerson(one),
      ma,
      chucVu: held?.positionName,
      phong: held?.departmentName,
    }))
    .sort(byText(({ ten }) => ten))
}

export async function giaoGoi() {
  // Taken before the first wait, so that the later steps keep to this package and its id.
  const [pack, id] = [page.package, page.packageId]
  if (!pack) return
  const { tao_boi, tao_boi_ten } = pack
  let people: Awaited<ReturnType<typeof colleagues>>
  try {
    people = await colleagues(tao_boi)
  } catch (error) {
    return showToast(`Chưa tải được danh sách nhân sự: ${reasonOf(error)}`, 'error')
  }
  let chosen = ''
  openDialog({
    title: 'Giao gói cho người khác',
    body: () =>
      html`<p>
          Gói “${pack.ten_goi}” đang của ${tao_boi_ten || 'người khác'}. Người nhận thấy gói và làm
          tiếp${seesAllPackages() ? '' : '; gói không còn trong danh sách của bạn'}.
        </p>
        ${personPicker({ id: 'nguoiNhanGoi', label: 'Người nhận', people, chosen, choose: (uid) => (chosen = uid) })}`,
    save: {
      label: 'Giao gói',
      // An empty choice cannot be saved, which is what lets `run` count on finding the person in
      // the list.
      disabled: () => !chosen,
      async run() {
        const { ten } = people.find(({ uid }) => uid === chosen)!
        // `luuGoi` is given no package, so the new owner has to be in it beforehand.
        Object.assign(pack, { tao_boi: chosen, tao_boi_ten: ten })
        henLuu()
        if (!(await luuGoi())) {
          // A refused save puts the former owner back, or the open package would name a receiver
          // who never got it.
          Object.assign(pack, { tao_boi, tao_boi_ten })
          return false
        }
        showToast(`Đã giao gói cho ${ten}`, 'info')
        if (seesAllPackages()) return
        // For someone who sees only their own packages, the list must drop the row here: later
        // loads ask only for their own, but merge the answer with the rows already in
        // `page.packages`, so it would linger.
        page.packages = page.packages.filter((one) => one.id !== id)
        closePackage()
      },
    },
  })
}
