// How the container form looks: the plan of the instruction and the open container; the lots to pick from are `container-lots`.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { openDialog } from '#components/dialog'
import { valueOf } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { starred } from '#components/fields/starred'
import { showToast } from '#components/toast'
import { type ContainerStatus, containerStatus } from '#records/containers'
import { placeText, slotQuota } from '#eudr/containers/core/container-plan'
import { lotBook, lotStore, materialSources } from '#eudr/lots/lot-store'
import { EudrAccess } from '#eudr/access'
import { settledNotice } from '#eudr/settled-notice'
import { instructionBook } from '#eudr/delivery/instruction-store'
import { orderBook } from '#eudr/orders/contract-store'
import { EudrPlots } from '#eudr/plots/plots'
import { showNumber } from '#utils/numbers'
import {
  declaredFault,
  type Draft,
  form as state,
  instructionNow,
  isLatex,
  offeredInstructions,
  packing as act,
  packedTotals,
  unitWord,
} from './container-form'
import { beginList, lotList } from './container-lots'
import { saveContainers } from './container-save'
import { containerStore } from './container-store'

function strip() {
  const { plan, drafts, open } = state!
  if (!plan) return nothing
  const { units } = packedTotals()
  return html`<div
    class="d-flex flex-wrap gap-2 my-2"
    id="containerPlan"
    role="group"
    aria-label="Các container của chỉ thị"
  >
    ${plan.slots.map(({ seq, container }) => {
      const now = seq === open.seq
      const draft = drafts.get(seq)
      const held = draft && [...draft.entries.values()].reduce((sum, one) => sum + one, 0)
      const filled = now ? units : (held ?? container?.totalBales ?? 0)
      const quota = plan.bpc ? slotQuota(plan, seq) : 0
      const look = now ? 'btn-primary' : quota && filled === quota ? 'btn-outline-success' : 'btn-outline-secondary'
      return html`<button type="button" class="btn btn-sm ${look}" aria-pressed=${now} @click=${() => act._moO(seq)}>
        CONT ${seq}
        <small class="d-block fw-normal"
          >${showNumber(filled)}${quota ? `/${showNumber(quota)}` : ''}${!now && draft ? ' · nháp' : ''}</small
        >
      </button>`
    })}
  </div>`
}

const text = (id: string, label: string, key: 'code' | 'seal' | 'contNo' | 'bill' | 'dest') =>
  html`<div class="col-6 col-md-4">
    <label class="form-label" for=${id}>${starred(label)}</label>
    <input
      class=${key === 'contNo' || key === 'bill' ? 'form-control text-uppercase' : 'form-control'}
      id=${id}
      autocomplete="off"
      ?disabled=${key === 'code' && !!state!.open.settled}
      .value=${live(state!.open[key])}
      @input=${(event: Event) => (state!.open[key] = valueOf(event))}
    />
  </div>`

function progress() {
  const { plan, open } = state!
  const { units } = packedTotals()
  const target = plan?.target ?? 0
  const share = target ? Math.min(100, Math.round((units / target) * 100)) : 0
  const place = placeText(open.seq, plan?.soCont)
  const look = !target ? 'bg-secondary' : units === target ? 'bg-success' : units > target ? 'bg-danger' : 'bg-primary'
  const state_ =
    units === target
      ? '✓ đủ cont'
      : units > target
        ? `THỪA ${showNumber(units - target)} — quá sức chứa`
        : `còn thiếu ${showNumber(target - units)}`
  const whole = plan ? plan.khac + units : 0
  return html`<div class="my-2">
    <div class="progress" role="progressbar" aria-valuenow=${share} aria-valuemin="0" aria-valuemax="100">
      <div class="progress-bar ${look}" style="width:${target ? share : 100}%"></div>
    </div>
    <div id="containerTarget">
      ${
        target
          ? `${place} — đã chọn ${showNumber(units)}/${showNumber(target)} ${unitWord()} (${share}%) ${state_}`
          : `Đã chọn ${showNumber(units)} ${unitWord()}`
      }
    </div>
    ${
      plan?.tong
        ? html`<div class="text-secondary">
            Cả chỉ thị: ${showNumber(whole)}/${showNumber(plan.tong)} ${unitWord()}
            (${Math.round((whole / plan.tong) * 100)}%) ·
            ${whole < plan.tong ? `còn ${showNumber(plan.tong - whole)}` : 'đã đủ'}
          </div>`
        : nothing
    }
  </div>`
}

function summary() {
  const { plan, open } = state!
  const { units, kg, bad } = packedTotals()
  const target = plan?.target ?? 0
  const place = placeText(open.seq, plan?.soCont)
  const against = !target
    ? ''
    : units === target
      ? ` · ✓ Đủ ${showNumber(target)} ${unitWord()} cho ${place}`
      : units < target
        ? ` · còn THIẾU ${showNumber(target - units)} ${unitWord()} của cont này`
        : ` · THỪA ${showNumber(units - target)} ${unitWord()} so sức chứa`
  return html`<span class="order-first me-auto" id="containerTotals">
    ${isLatex() ? `${units} kg` : `${units} bành · ${showNumber(Math.round(kg))} kg`}${
      bad ? html` · <span class="text-danger">⚠ ${bad} lô chưa đủ ĐK</span>` : nothing
    }${against}
  </span>`
}

function body() {
  if (!state) return nothing
  const { open, diId, declared } = state
  const locked = !!open.settled
  return html`${open.settled?.by ? settledNotice(open.settled, 'seal, số container, vận đơn, nơi đến, trạng thái') : nothing}
    ${selectField(
      'containerDi',
      'Chỉ thị giao hàng',
      choices(
        offeredInstructions().map(({ id, diCode, product, tons, buyerName }) => ({
          value: id,
          label: [diCode, product, tons && `${showNumber(tons)} tấn`, buyerName].filter(Boolean).join(' · '),
        })),
        diId,
        '— Chọn chỉ thị —',
      ),
      (value) => act.onDiChange(value),
      { required: true, disabled: locked },
    )}
    ${declared && !locked ? html`<div class="alert alert-warning py-2 my-2">🔒 ${declaredFault(declared)}</div>` : nothing}
    ${strip()}
    <div class="row g-2 mt-1">
      ${text('containerCode', 'Mã container *', 'code')} ${text('containerSeal', 'Số seal', 'seal')}
      ${text('containerNo', 'Số container', 'contNo')} ${text('containerBill', 'Số vận đơn (B/L)', 'bill')}
      ${text('containerDest', 'Nơi đến', 'dest')}
      ${selectField(
        'containerStatus',
        'Trạng thái',
        choices(
          Object.entries(containerStatus).map(([value, label]) => ({ value, label })),
          open.status,
        ),
        (value) => (open.status = value as ContainerStatus),
        { look: 'col-6 col-md-4' },
      )}
    </div>
    ${
      instructionNow()
        ? html`${progress()}
            <fieldset ?disabled=${locked}>${lotList()}</fieldset>`
        : html`<p class="mt-3">Chọn chỉ thị để thấy kế hoạch container và các lô trong kho.</p>`
    }`
}

let dialog: ReturnType<typeof openDialog> | undefined

const title = ({ seq, saved }: Draft) =>
  `${saved ? 'Sửa Container' : 'Thêm Container'} — ${placeText(seq, state?.plan?.soCont)}`

export async function openModal(id?: string) {
  if (!EudrAccess.guard(id ? 'containers:edit' : 'containers:create')) return
  // What somebody else has just packed must not be offered.
  const [fresh] = await Promise.all([
    containerStore.lamTuoi(),
    instructionBook.ensureLoaded(),
    orderBook.ensureLoaded().catch(console.warn),
    lotBook.latest(), // and what has left by the factory's papers
    EudrPlots.ensureLoaded().catch(console.warn),
    materialSources().length || lotStore.loadMatSources().catch(console.warn), // the filter calls them by name
  ])
  if (!fresh) return showToast('Chưa đọc được sổ container mới nhất. Kiểm tra mạng rồi thử lại.', 'error')
  const saved = id ? containerStore.getById(id) : undefined
  if (id && !saved) return showToast('Container này vừa bị xóa.', 'warning')
  act.begin(saved)
  beginList()
  dialog = openDialog({
    id: 'containerModal',
    get title() {
      return state ? title(state.open) : ''
    },
    size: 'xl',
    body,
    buttons: () => (state ? summary() : nothing),
    save: {
      label: '💾 Lưu container',
      async run(dialog) {
        const problem = await saveContainers()
        if (problem) dialog.problem = `✕ ${problem}`
        return !problem
      },
    },
    closed() {
      act.end()
      dialog = undefined
    },
  })
  dialog.leave = huyModal
}

export const closeModal = () => dialog?.close()
export async function huyModal() {
  if (await act.mayClose()) closeModal()
}
