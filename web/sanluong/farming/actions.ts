// What teams say of a task: done, put off, and taken back.
import { html } from 'lit-html'
import { dateField } from '#components/date-field'
import { openDialog, reasonOf, showAlert, showConfirm } from '#components/dialog'
import { typedNumber } from '#components/number-field'
import type { FarmingPlan, FarmingTask } from '#records/farming-calendar'
import { isDay, showDay, today } from '#utils/dates'
import { readNumber, showNumber } from '#utils/numbers'
import { changeTask, held, mayReport, stamp, templateOf } from './calendar'
import { MINUTES } from './constants'

/** The task, for those who have its lot in charge. */
function assigned(planId: string, ma: string, lan: number) {
  const plan = held.plans.find(({ id }) => id === planId)
  const task = plan?.viec.find((one) => one.ma === ma && one.lan === lan)
  if (!plan || !task) return undefined
  if (mayReport(plan)) return { plan, task, template: templateOf(ma) }
  void showAlert('Bạn không được giao đội/điểm tiếp nhận của lô này.')
  return undefined
}

const said = () => {
  const { updatedAt: at, updatedBy: by, updatedByName: byName } = stamp()
  return { by, byName, at }
}

/** What is said of a task gets a new time with every change. */
const saidAt = ({ baoXong, hoan }: FarmingTask) => [baoXong?.at, hoan?.at].join()

/** Changes a task as the page shows it: what a colleague has said of it meanwhile is seen first. */
async function change({ plan, task }: { plan: FarmingPlan; task: FarmingTask }, make: (task: FarmingTask) => void) {
  try {
    await changeTask(plan.id, task.ma, task.lan, (stored) => {
      const { byName = 'Người khác' } = stored.baoXong ?? stored.hoan ?? {}
      if (saidAt(stored) !== saidAt(task)) throw new Error(`${byName} vừa báo việc này — bấm ↻ để xem.`)
      make(stored)
    })
  } catch (error) {
    throw new Error(`Lỗi: ${reasonOf(error)}`, { cause: error })
  }
}

export async function baoXong(planId: string, ma: string, lan: number) {
  const found = assigned(planId, ma, lan)
  if (!found) return
  const { plan, task, template } = found
  const form = { ngay: today(), kl: task.kl ? typedNumber(task.kl) : '', ghiChu: '' }
  const unit = template?.dvt ?? ''
  const planned = task.kl ? ` · ${showNumber(task.kl, 2)} ${unit}` : ''
  openDialog({
    title: `✓ Báo xong: ${template?.ten ?? ma} — lô ${plan.loCode} (lần ${lan})`,
    body: () =>
      html`<p class="text-secondary">
          Kế hoạch ${showDay(task.tu)} –
          ${showDay(task.den)}${planned}.${
            template?.loaiBB
              ? html` Việc chỉ thành <b>Đã nghiệm thu</b> khi tổ giám sát lập biên bản
                  "${MINUTES[template.loaiBB] ?? template.loaiBB}" ở app Giám sát.`
              : ''
          }
        </p>
        <label class="form-label d-block mb-3"
          >Ngày làm xong ${dateField({ value: form.ngay, max: today(), change: (day) => (form.ngay = day) })}</label
        >
        <label class="form-label d-block mb-3"
          >Khối lượng thực hiện${unit && ` (${unit})`}
          <input
            class="form-control text-end"
            inputmode="decimal"
            .defaultValue=${form.kl}
            @input=${({ target }: Event) => (form.kl = (target as HTMLInputElement).value)}
        /></label>
        <label class="form-label d-block mb-3"
          >Ghi chú
          <textarea
            class="form-control"
            rows="2"
            placeholder="Công, vật tư, tồn tại…"
            @input=${({ target }: Event) => (form.ghiChu = (target as HTMLTextAreaElement).value)}
          ></textarea>
        </label>`,
    cancel: 'Huỷ',
    save: {
      label: 'Lưu',
      async run() {
        const { ngay, kl, ghiChu } = form
        if (!isDay(ngay)) throw new Error('Nhập ngày làm xong.')
        if (ngay > today()) throw new Error('Ngày không được sau hôm nay.')
        if (kl.trim() && !/^\d+(?:[.,]\d+)?$/.test(kl.trim())) throw new Error('Khối lượng phải là số ≥ 0.')
        if (
          !ngay.startsWith(String(held.nam)) &&
          !(await showConfirm(`Ngày ${showDay(ngay)} không thuộc năm ${held.nam} — vẫn lưu?`))
        )
          return false
        await change(found, (stored) => {
          stored.baoXong = { ngay, kl: readNumber(kl), ghiChu: ghiChu.trim(), ...said() }
          delete stored.hoan
        })
      },
    },
  })
}

export async function hoan(planId: string, ma: string, lan: number) {
  const found = assigned(planId, ma, lan)
  if (!found) return
  let lyDo = ''
  openDialog({
    title: `⏸ Hoãn: ${found.template?.ten ?? ma} — lô ${found.plan.loCode}`,
    body: () =>
      html`<label class="form-label d-block mb-3"
        >Lý do (bắt buộc)
        <textarea
          class="form-control"
          rows="2"
          placeholder="Mưa dầm, chưa có vật tư, lô đang thanh lý…"
          @input=${({ target }: Event) => (lyDo = (target as HTMLTextAreaElement).value)}
        ></textarea>
      </label>`,
    cancel: 'Huỷ',
    save: {
      label: 'Lưu',
      async run() {
        if (!lyDo.trim()) throw new Error('Ghi lý do hoãn.')
        await change(found, (stored) => (stored.hoan = { lyDo: lyDo.trim(), ...said() }))
      },
    },
  })
}

export async function boBao(planId: string, ma: string, lan: number) {
  const found = assigned(planId, ma, lan)
  if (!found) return
  const { plan, task, template } = found
  const what = task.baoXong ? 'báo xong' : 'hoãn'
  if (!(await showConfirm(`Bỏ ${what} của việc "${template?.ten ?? ma}" lô ${plan.loCode}?`))) return
  try {
    await change(found, (stored) => {
      delete stored.baoXong
      delete stored.hoan
    })
  } catch (error) {
    await showAlert(reasonOf(error))
  }
}
