// What complaints and nonconforming work have in common.
import { html } from 'lit-html'
import type { Complaint, NonconformingWork } from '#records/laboratory-registers'
import { SHARED_STATUSES } from '#records/shared-register'
import { CAR_TRANGTHAI } from '#chatluong/assurance/core/corrections-rules'
import { complete, done, missing, type Step, type StepResult } from '#chatluong/next-steps/core/next-steps-rules'
import { timHDKP } from './complaint-actions'

/**
 * The fields that both kinds of record share and the checks below read, so one check serves
 * either.
 */
type Filed = Pick<Complaint | NonconformingWork, 'maHDKP' | 'tep' | 'trangThai'>

/** Does the number that a record names belong to a corrective action? */
export function kiemHDKP({ maHDKP }: Filed, look = timHDKP): StepResult {
  // Spaces around the number are ignored, and a number made of spaces counts as not filled in.
  const number = maHDKP?.trim()
  if (!number)
    return missing(
      'phieu',
      'Chưa ghi số phiếu hành động khắc phục. Lập phiếu HĐKP (mục Hành động khắc phục / app Hồ sơ ISO) rồi ghi đúng số phiếu vào đây.',
    )
  // Two kinds of "nothing" are told apart: `undefined` means the answer is still awaited, any
  // other falsy result means no such sheet. The test for `undefined` must come first, or a running
  // lookup would be reported as a wrong number.
  const found = look(number)
  if (found === undefined) return { tt: 'cho', ghi: `Đang đối chiếu số ${number} với sổ khắc phục chung…` }
  if (!found)
    return missing(
      'phieu',
      html`Không có phiếu nào mang số <b>${number}</b> trong sổ khắc phục chung (isoNCRs). Kiểm lại số đã ghi, hoặc lập
        phiếu HĐKP.`,
    )
  const { ncrCode, labKind, labStatus, status } = found
  // Nonconforming work lies in the same shared register as corrective actions, so a number can
  // exist there and still name the wrong kind of sheet.
  if (labKind === 'nonconforming')
    return missing(
      'phieu',
      html`Số <b>${number}</b> là một phiếu công việc không phù hợp, không phải phiếu hành động khắc phục.`,
    )
  // A laboratory sheet with a status of its own shows that one; others show the shared `status`. A
  // code without a label is shown as it stands.
  const ofLab = labKind === 'car' && labStatus
  const labels: Record<string, string | undefined> = SHARED_STATUSES
  const states: Record<string, readonly [string, ...unknown[]] | undefined> = CAR_TRANGTHAI
  const state = ofLab ? (states[labStatus]?.[0] ?? labStatus) : (labels[status] ?? status)
  return done(
    html`Phiếu ${ncrCode || number} có trong sổ khắc phục chung${state ? html` · trạng thái: <b>${state}</b>` : ''}
    (theo dõi tiếp tại phiếu HĐKP theo TT-QL-02).`,
  )
}

export const luuHoSo = (canCu?: string): Step<Filed> => ({
  ma: 'luu',
  ten: 'Lưu hồ sơ tại Phòng QLCL: đính kèm bản phiếu / văn bản liên quan và đóng phiếu',
  ai: 'Nhân viên KSTL',
  canCu,
  // Both are needed: at least one file and the status 'dong'. The summary text is put together
  // before `complete` runs, so `tep` may still be absent at that point.
  kiem: ({ tep, trangThai }) =>
    complete(
      'phieu',
      [
        [tep?.length, 'tệp đính kèm'],
        [trangThai === 'dong', 'trạng thái "Đã đóng"'],
      ],
      `${tep?.length} tệp đính kèm · đã đóng`,
    ),
})

/** The first words of a description. */
export const shortened = (text: string | undefined) => (text && text.length > 160 ? `${text.slice(0, 160)}…` : text)

/** Opens a record in its register, whichever of the two was shown. */
export const openIn =
  (tab: 'kn' | 'kp') =>
  async ({ id }: { id?: string }) => {
    // Imported at the time of the call, so this module does not depend on the register's module
    // when it loads. The tab has to be switched before `mo`, because `mo` opens the record in the
    // register of the current tab.
    const { QlclKhieuNai } = await import('./complaints')
    QlclKhieuNai.doiTab(tab)
    QlclKhieuNai.mo(id)
  }
