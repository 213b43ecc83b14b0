// What teams say of a task: done, put off, and taken back.
import { html } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { askOnce, openDialog, showAlert, showConfirm } from '#components/dialog'
import { whenSent } from '#utils/network'
import { reasonOf } from '#utils/reason'
import { openFieldForm } from '#components/forms/field-form'
import { readTyped, typedNumber } from '#components/fields/number-field'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { currentLotKey } from '#sanluong/lots/lot-codes'
import { LOS } from '#sanluong/page'
import { showDay, today } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { notify } from '#utils/notify'
import { farmingYear, mayReportTask, reportTask, authorStamp, templateOf } from './calendar'
import { MINUTES_NAMES } from './constants'
import { reportFault, isByArea } from './core/tasks'
import { type TeamAnswer, answeredAt } from './task-entry'

/** The task, for those who have its lot in charge. */
function assigned(planId: string, code: string, lan: number) {
  const plan = farmingYear.plans.find(({ id }) => id === planId)
  const task = plan?.viec.find((one) => one.ma === code && one.lan === lan)
  if (!plan || !task) return undefined
  if (mayReportTask(plan)) return { plan, task, template: templateOf(code) }
  void showAlert('Bạn không được giao đội/điểm tiếp nhận của lô này.')
  return undefined
}

const said = () => {
  const { updatedAt: at, updatedBy: by, updatedByName: byName } = authorStamp()
  return { by, byName, at }
}

/** Says it as the page shows the task: what a colleague has said of it meanwhile is seen first. */
async function change({ plan, task, template }: NonNullable<ReturnType<typeof assigned>>, next: TeamAnswer) {
  const { ma, lan, tu } = task
  const title = `${template?.ten ?? ma} · lô ${plan.loCode}`
  try {
    const arrived = await reportTask(
      { planId: plan.id, ma, lan, tu, seen: answeredAt(task), now: authorStamp(), ...next },
      title,
    )
    if (arrived) notify(`Đã lưu: ${title}.`, 'success')
    else notify(`Đã lưu trên máy, sẽ gửi ${whenSent()}.`, 'info')
  } catch (error) {
    throw new Error(`Lỗi: ${reasonOf(error)}`, { cause: error })
  }
}

/** A report beyond its plan by more than this share is asked about. */
const MAX_SHARE = 1.02

export async function baoXong(planId: string, code: string, lan: number) {
  const found = assigned(planId, code, lan)
  if (!found) return
  const { plan, task, template } = found
  /** Trees and metres: "1.500" is 1500. */
  const isArea = isByArea(template)
  const lot = LOS.find((one) => lotKeyOf(one.idvc_danhmuc_lo || one.id) === currentLotKey(plan.loKey))
  const form = { ngay: today(), kl: task.kl ? typedNumber(task.kl, { amount: !isArea }) : '', ghiChu: '' }
  const unit = template?.dvt ?? ''
  const planned = task.kl ? ` · ${[showNumber(task.kl, 2), unit].filter(Boolean).join(' ')}` : ''
  const typed = {
    name: `nongvu/${planId}/${code}/${lan}`,
    read: () => ({ ...form }),
    restore: (state: typeof form) => Object.assign(form, state),
  }
  openFieldForm(typed, {
    title: `✓ Báo xong: ${template?.ten ?? code} — lô ${plan.loCode} (lần ${lan})`,
    body: () =>
      html`<p class="text-secondary">
          Kế hoạch ${showDay(task.tu)} –
          ${showDay(task.den)}${planned}.${
            template?.loaiBB
              ? html` Việc chỉ thành <b>Đã nghiệm thu</b> khi tổ giám sát lập biên bản
                  "${MINUTES_NAMES[template.loaiBB] ?? template.loaiBB}" ở app Giám sát.`
              : ''
          }
        </p>
        <label class="form-label d-block mb-3"
          >Ngày làm xong ${dateField({ value: form.ngay, past: true, change: (day) => (form.ngay = day) })}</label
        >
        <label class="form-label d-block mb-3"
          >Khối lượng thực hiện${unit && ` (${unit})`}
          <input
            class="form-control text-end"
            inputmode="decimal"
            .value=${form.kl}
            @input=${({ target }: Event) => (form.kl = (target as HTMLInputElement).value)}
        /></label>
        <label class="form-label d-block mb-3"
          >Ghi chú
          <textarea
            class="form-control"
            rows="2"
            placeholder="Công, vật tư, tồn tại…"
            .value=${form.ghiChu}
            @input=${({ target }: Event) => (form.ghiChu = (target as HTMLTextAreaElement).value)}
          ></textarea>
        </label>`,
    cancel: 'Huỷ',
    save: {
      label: 'Lưu',
      async run() {
        const { ngay, kl, ghiChu } = form
        const amount = readTyped(kl, { amount: !isArea })
        if (kl.trim() && amount === null) throw new Error('Khối lượng phải là số ≥ 0.')
        const fault = reportFault({ ngay, kl: amount }, today(), isArea && lot?.dienTich)
        if (fault) throw new Error(fault)
        const isMore = !!task.kl && !!amount && amount > task.kl * MAX_SHARE
        const doubts = [
          isMore && `Khối lượng ${showNumber(amount, 2)} ${unit} lớn hơn kế hoạch ${showNumber(task.kl, 2)} ${unit}.`,
          !ngay.startsWith(String(farmingYear.nam)) && `Ngày ${showDay(ngay)} không thuộc năm ${farmingYear.nam}.`,
        ]
        if (
          !(await askOnce(
            doubts.filter((doubt) => doubt !== false),
            form,
          ))
        )
          return false
        await change(found, { baoXong: { ngay, kl: amount, ghiChu: ghiChu.trim(), ...said() } })
      },
    },
  })
}

export async function hoan(planId: string, code: string, lan: number) {
  const found = assigned(planId, code, lan)
  if (!found) return
  let reason = ''
  openDialog({
    title: `⏸ Hoãn: ${found.template?.ten ?? code} — lô ${found.plan.loCode}`,
    body: () =>
      html`<label class="form-label d-block mb-3"
        >Lý do (bắt buộc)
        <textarea
          class="form-control"
          rows="2"
          placeholder="Mưa dầm, chưa có vật tư, lô đang thanh lý…"
          @input=${({ target }: Event) => (reason = (target as HTMLTextAreaElement).value)}
        ></textarea>
      </label>`,
    cancel: 'Huỷ',
    save: {
      label: 'Lưu',
      async run() {
        if (!reason.trim()) throw new Error('Ghi lý do hoãn.')
        await change(found, { baoXong: found.task.baoXong, hoan: { lyDo: reason.trim(), ...said() } })
      },
    },
  })
}

export async function boBao(planId: string, code: string, lan: number) {
  const found = assigned(planId, code, lan)
  if (!found) return
  const { plan, task, template } = found
  const what = task.baoXong ? 'báo xong' : 'hoãn'
  if (!(await showConfirm(`Bỏ ${what} của việc "${template?.ten ?? code}" lô ${plan.loCode}?`))) return
  try {
    await change(found, {})
  } catch (error) {
    await showAlert(reasonOf(error))
  }
}
