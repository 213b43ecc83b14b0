// What the laboratory goes by: catalogs, forms, limits, and who does what in it.
import { isCompanys, type MaterialSource } from '#records/material-sources'
import { FORM_TEMPLATES, type FormTemplate, TEMPLATES } from '#records/form-templates'
import { ASSIGNMENTS_FIELDS, LAB_ASSIGNMENTS, LAB_RIGHTS, PRODUCTS, SYNC_EPOCH } from '#records/laboratory'
import { COMPANY_PROFILE } from '#records/laboratory-assurance'
import { ISSUED_JOBS, JOBS_FIELDS } from '#records/laboratory-jobs'
import { LAB_SETTINGS, UNCERTAINTY_SETTINGS } from '#records/laboratory-plan'
import { UNCERTAINTY_FIELDS } from '#records/laboratory-standards'
import { faultsOf } from '#utils/documents/declared'
import { isCaller, signsNow } from '#backend/rules/authors'
import { isRenamed, twins, withCode } from '#backend/rules/codes'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { colleagues, isAdmin } from '#backend/rules/people'
import { insist, noFault } from '#backend/rules/refusal'
import { intoTrash, labRecord } from './laboratory'

/** The grades that are made, how they are packed, and the like: kept by administrators. */
export const labCatalog: Rule = { read: colleagues, write: isAdmin }

/** By its source a lot has its name, and its owner. */
export function keepsSources(ask: Ask): boolean {
  const [before, now] = [ask.doc, ask.next].map((one) => (one?.sources ?? []) as MaterialSource[])
  const partnerNow = (id: string) => now!.find((one) => one.id === id)?.partnerId
  const lost = before!.find(({ id, partnerId }) => partnerId && partnerNow(id) !== partnerId)
  const taken = before!.find((one) => !one.partnerId && isCompanys(one) && partnerNow(one.id))
  return (
    insist(now!.length, 'Cần ít nhất 1 nguồn nguyên liệu.') &&
    insist(!lost || isAdmin(ask), `Nguồn ${lost?.name} là của đối tác: nhờ quản trị viên đổi.`) &&
    insist(!taken, `Nguồn "${taken?.name}" là của công ty: thêm một nguồn riêng, có hậu tố, cho đối tác.`)
  )
}

const hasOwnCode = (ask: Ask) =>
  insist(!twins(ask, PRODUCTS, 'code', true).length, `Đã có sản phẩm ${String(ask.next?.code)}: hãy sửa sản phẩm đó.`)

/** Prints take the form that is in force: one for each code. */
function isAloneInForce(ask: Ask) {
  const { code, status } = (ask.next ?? {}) as Partial<FormTemplate>
  if (status !== 'active' || (ask.doc?.status === 'active' && !isRenamed(ask, 'code'))) return true
  return insist(
    !withCode(ask, FORM_TEMPLATES, 'code', code, true).some((one) => one.status === 'active'),
    `Biểu mẫu ${code} đang có bản khác còn hiệu lực: cho bản đó hết hiệu lực hoặc xóa nó trước.`,
  )
}

/** Who manages people issues the table of jobs under the next number; what is issued stays, and the latest is in force. */
function issuesJobs(ask: Ask) {
  const { id, doc, next, find } = ask
  if (!id.startsWith(ISSUED_JOBS) || doc || !next || !ask.may('laboratory.canManageHR')) return false
  const isTaken = find(LAB_SETTINGS, 'so', '==', next.so).some(({ deleted }) => !deleted)
  return (
    faultsOf(JOBS_FIELDS, next).every(noFault) &&
    insist(!isTaken, `Bảng phân công số ${String(next.so)} vừa có người ban hành. Xem lại rồi lấy số tiếp theo.`) &&
    (!next.createdBy || signsNow(ask, next.createdBy, next.createdByName, next.ngayLap))
  )
}

/** Nobody gives rights to himself. */
const assigns = (ask: Ask) =>
  isAdmin(ask) || (ask.may('laboratory.canManageHR') && ![ask.doc, ask.next].some((one) => isCaller(ask, one?.userId)))

export const rules: Rules = {
  // The factory's lots take their grades from it.
  [PRODUCTS]: { ...labCatalog, write: (ask) => isAdmin(ask) && hasOwnCode(ask) },
  [COMPANY_PROFILE.split('/')[0]!]: labCatalog,
  // What stands on controlled forms is the administrators' to say, as are standards and the rules of judgement.
  [FORM_TEMPLATES]: { ...labCatalog, holds: TEMPLATES, write: (ask) => isAdmin(ask) && isAloneInForce(ask) },
  [LAB_SETTINGS]: { ...labCatalog, write: (ask) => isAdmin(ask) || issuesJobs(ask) },
  [UNCERTAINTY_SETTINGS.split('/')[0]!]: { ...labCatalog, holds: UNCERTAINTY_FIELDS },
  [SYNC_EPOCH.split('/')[0]!]: labRecord,
  [LAB_ASSIGNMENTS]: { holds: ASSIGNMENTS_FIELDS, ...intoTrash(LAB_ASSIGNMENTS, { ...labCatalog, write: assigns }) },
  [LAB_RIGHTS]: { ...labCatalog, write: () => false },
}
