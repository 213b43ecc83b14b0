// What the steps of people, trainings and assessments have in common.
import type { Training } from '#records/laboratory-people'
import { done, missing, type Step } from '#chatluong/next-steps/core/next-steps-rules'
import { staffAssignments } from '#chatluong/frame/page'
import { currentAssignment } from '#chatluong/frame/rights'
import { showDay } from '#utils/dates'

/**
 * Supplies what several lists of steps share: the procedure code, the check for a current
 * assignment and the actions behind the buttons. The actions load the people module only when one
 * is run, switch to the right tab and then open the record. Labels and actions are matched by key,
 * so a new action needs its label under the same one.
 */
export const PEOPLE_PROCEDURE = 'TT-QLCL-20/01'
export const HEAD_OF_DEPARTMENT = 'Trưởng phòng QLCL'

export const assignmentOf = (userId: string) => currentAssignment(staffAssignments, (one) => one.userId === userId)

export const buocPhanCong = <Row extends { userId: string }>(canCu: string): Step<Row> => ({
  ma: 'phancong',
  ten: 'Phân công nhiệm vụ chính thức theo Bảng phân công công việc (PL2)',
  ai: HEAD_OF_DEPARTMENT,
  canCu,
  // Without a current assignment the step is missing. With one it is done, and either day is named
  // only if set: a start alone gives 'từ …' and no 'đến'.
  kiem({ userId }) {
    const found = assignmentOf(userId)
    if (!found) return missing('phancong', 'Chưa có phân công đang hiệu lực cho người này — lập ở tab Phân Công.')
    const { validFrom, validTo } = found
    return done(
      `Phân công đang hiệu lực${validFrom ? ` từ ${showDay(validFrom)}` : ''}${validTo ? ` đến ${showDay(validTo)}` : ''}`,
    )
  },
})

const people = () => import('./people-module')

/**
 * The tab is awaited before the form is opened on it. Without an id the form gets `known` to start
 * from, as `daotaoMoi` does with the person and the content.
 */
async function training(id?: string, known?: Partial<Training>) {
  const { QlclHR } = await people()
  await QlclHR.showTab('training')
  QlclHR.openTraining(id, known)
}
export async function openAssessment(userId: string, year: number | string) {
  const { QlclHR } = await people()
  await QlclHR.showTab('assessment')
  QlclHR.openAssessment(userId, year)
}
export const peopleActions = {
  phancong: async () => (await people()).QlclHR.showTab('assignment'),
  daotaoSua: ({ id }: { id?: string }) => training(id),
  daotaoMoi: ({ userId, noiDung = '' }: { userId: string; noiDung?: string }) =>
    training(undefined, { userId, noiDung }),
}
export const peopleButtons = {
  phancong: '👥 Mở tab Phân Công',
  daotaoSua: '✏️ Mở hồ sơ đào tạo',
  daotaoMoi: '+ Hồ sơ đào tạo',
}
