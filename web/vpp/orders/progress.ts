// How far an order is, and why it was refused.
import { html, nothing } from 'lit-html'
import type { Stage, StageEntry, SupplyOrder } from '#records/supplies'
import { showDayTime } from '#utils/dates'
import { AWAITS_SIGNATURE, AWAITS_ISSUE } from '#vpp/constants'

/** Also older records, with a status of their own. */
type Order = Partial<Omit<SupplyOrder, 'status'>> & { status?: string }

/** The first stage with a reason. */
function refusal({ approvals = {} }: Order, stages: readonly Stage[]): [Stage, StageEntry] | undefined {
  for (const stage of stages) if (approvals[stage]?.reason) return [stage, approvals[stage]]
}
const isRefused = ({ status = '' }: Order) => status.includes('Từ chối')

type State = 'done' | 'now' | 'later' | 'issue'
const looks: Record<State, string> = {
  done: 'text-success',
  now: 'text-warning-emphasis fw-semibold',
  later: 'text-secondary',
  issue: 'text-primary fw-semibold',
}

/** The stages that an order has passed, and where it stands. */
function progressSteps({ status = '', approvals = {}, vanBanKy }: Order) {
  const steps: [text: string, state: State][] = []
  if (status === AWAITS_SIGNATURE)
    steps.push(['✓ Đăng ký', 'done'], ['⏳ Ký số eOffice', 'now'], ['Văn thư nhận', 'later'])
  else if (vanBanKy) steps.push(['✓ Đã ký eOffice', 'done'], ['✓ Văn thư nhận', 'done'])
  const older: [Stage, string][] = [
    ['unitLeader', 'LĐĐV'],
    ['ldkhoi', 'LĐ Khối'],
    ['cvp', 'CVP'],
    ['director', 'LĐ'],
  ]
  for (const [stage, name] of older)
    if (approvals[stage]?.approvedAt) steps.push([`✓ ${name}`, 'done'])
    else if (status === `Chờ ${name}`) steps.push([`⏳ ${name}`, 'now'])
  if (status.toLowerCase() === AWAITS_ISSUE.toLowerCase()) steps.push(['📦 Chờ xuất', 'issue'])
  return steps
}

/** The strip on an order's card. */
export function getApprovalProgressHtml(order: Order) {
  const { status = '', approvals = {} } = order
  if (isRefused(order)) {
    const entry = refusal(order, ['unitLeader', 'ldkhoi', 'cvp', 'director'])?.[1]
    if (!entry) return nothing
    return html`<div class="alert alert-danger p-2 m-0">
      <strong>❌ Lý do từ chối:</strong> ${entry.reason}
      <div>Bởi: ${entry.rejectedByName || 'N/A'}</div>
    </div>`
  }
  if (status.includes('Xuất') && status.toLowerCase() !== AWAITS_ISSUE.toLowerCase()) {
    const by = approvals.warehouse?.issuedByName
    return html`<div class="alert alert-info p-2 m-0">
      <strong>✅ Đã xuất kho</strong>${by ? html`<div>Bởi: ${by}</div>` : nothing}
    </div>`
  }
  const steps = progressSteps(order)
  if (!steps.length) return nothing
  return html`<div class="text-center">
    ${steps.map(([text, state], at) => html`${at ? ' → ' : nothing}<span class=${looks[state]}>${text}</span>`)}
  </div>`
}

const stages: Partial<Record<Stage, string>> = {
  unitLeader: 'LĐĐV',
  ldkhoi: 'LĐ Khối',
  cvp: 'CVP',
  director: 'Lãnh đạo',
  warehouse: 'Kho',
}

/** Decided together with its department's other orders: the reason stands in the order itself. */
function sentBack({ status = '', rejectionReason, approvals = {} }: Order) {
  const isOpen = /^cần chỉnh sửa$/i.test(status)
  if (!rejectionReason || !(isOpen || /từ chối/i.test(status))) return nothing
  const by = Object.values(approvals).find((one) => one?.reason === rejectionReason)
  return html`<div class="alert ${isOpen ? 'alert-warning' : 'alert-danger'}">
    <strong>${isOpen ? '📝 Đơn hàng cần chỉnh sửa' : '❌ Đơn hàng bị từ chối'}</strong>
    ${by?.userName ? html`<div>Người quyết định: ${by.userName}${by.role ? ` (${by.role})` : ''}</div>` : nothing}
    <div>Lý do: ${rejectionReason}</div>
  </div>`
}

/** The box in the order's own view. */
export function getRejectReasonHtml(order: Order) {
  const found = isRefused(order) && refusal(order, Object.keys(stages) as Stage[])
  if (!found) return sentBack(order)
  const [stage, { rejectedByName, rejectedAt, reason }] = found
  return html`<div class="alert alert-danger">
    <strong>❌ Đơn hàng bị từ chối</strong>
    <div>Người từ chối: ${rejectedByName || 'Không rõ'} (${stages[stage]})</div>
    ${rejectedAt ? html`<div>Thời gian: ${showDayTime(rejectedAt)}</div>` : nothing}
    <div>Lý do: ${reason}</div>
  </div>`
}
