// The container book's list, with the instructions that suit containers without one.
import { factoryNow } from '#eudr/factories'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { rowButton } from '#eudr/row-button'
import { busyButton } from '#components/busy-button'
import { showConfirm } from '#components/dialog'
import { shortNameList } from '#components/print/paper'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import { type Container, containerStatus } from '#records/containers'
import type { Instruction } from '#records/orders'
import { statementBook } from '#eudr/dds/statement-store'
import { EudrChannels } from '#eudr/channels'
import { containerPlan, placeText } from '#eudr/containers/core/container-plan'
import { suggestions } from '#eudr/containers/core/container-suggestions'
import { linesOf } from '#eudr/containers/core/shipped'
import { EudrToll } from '#eudr/toll/toll'
import { lotBook, lotById, lots } from '#eudr/lots/lot-store'
import { inScope } from '#eudr/scope'
import { containerSettled, hasLeft, isFiled } from '#eudr/settled'
import { EudrAccess } from '#eudr/access'
import { instructionBook, channelOf, factoryOf } from '#eudr/delivery/instruction-store'
import { orderBook } from '#eudr/orders/contract-store'
import { EudrPlots } from '#eudr/plots/plots'
import { showDay } from '#utils/dates'
import { me } from '#utils/me'
import { showNumber } from '#utils/numbers'
import { settledNow } from '#utils/documents/settled-now'
import { readSources } from './container-compliance'
import { channelOfContainer, unitWord } from './container-form'
import { containerBook, containers, containerStore, shippedStock } from './container-store'
import { deleteContainer } from './container-write'
import { failedMark, readFailedLots } from './failed-lots'

const looks = { packing: 'k-st', sealed: 'k-st info', shipped: 'k-st warn', delivered: 'k-st ok' }

async function initContainers() {
  await Promise.all([
    containerStore.load().catch(console.warn),
    instructionBook.ensureLoaded().catch(console.warn),
    orderBook.ensureLoaded().catch(console.warn),
  ])
  redraw()
  void Promise.all([lotBook.ensureLoaded(), EudrPlots.ensureLoaded(), statementBook.ensureLoaded().catch(console.warn)])
    .then(() => {
      redraw()
      return Promise.all([readSources(lots), readFailedLots()])
    })
    .then(redraw)
    .catch((error: Error) => console.warn('[EUDR] containers nạp nền:', error.message))
}

const may = (action: string) => me.writes && EudrAccess.canAt(`containers:${action}`)

const isDeclared = ({ id }: Instruction) => statementBook.rows.some((one) => one.diId === id && isFiled(one))

function suggestedInstructions(container: Container) {
  return suggestions(
    container,
    instructionBook.rows.filter((one) => inScope(one) && one.status !== 'cancelled'),
    containers,
    {
      factory: factoryNow(),
      factoryOf,
      channel: channelOfContainer(container),
      channelOf,
      isDeclared,
      grades: linesOf(container, lotById).flatMap(({ lotId }) => lotById(lotId)?.product ?? []),
      unit: unitWord(),
    },
  )
}

const openModal = async (id?: string) => (await import('./container-form-view')).openModal(id)
const printQR = async (id: string) => (await import('./container-label')).printQR(id)

/** Opens the form with the instruction chosen; nothing is written before somebody saves. */
async function ganDi(id: string, instruction: string) {
  const { packing, offeredInstructions, form } = await import('./container-form')
  await openModal(id)
  const now = form ?? (await import('./container-form')).form
  if (!now) return
  if (!offeredInstructions().some((one) => one.id === instruction))
    return showToast('Chỉ thị này không có trong danh sách của nhà máy / kênh đang chọn.', 'error')
  packing.onDiChange(instruction)
  showToast('Đã chọn sẵn chỉ thị — kiểm lại rồi bấm Lưu để gắn.', 'info')
}

async function remove(id: string) {
  const container = containerBook.byId(id)
  if (!container || !EudrAccess.guard('containers:delete')) return
  let lots: string[]
  try {
    const settled = await settledNow(containerSettled, container)
    if (settled) return showToast(`Không xóa được: ${settled.by}. ${settled.way}`, 'warning')
    if (!(await showConfirm('Xóa container này?'))) return
    lots = await deleteContainer(id)
  } catch (error) {
    return showToast(`Lỗi xóa: ${(error as Error).message}`, 'error')
  }
  const isBack = lots.length > 0 && EudrChannels.shipsWarehouse()
  showToast(`Đã xóa!${isBack ? ` Đã trả ${lots.length} lô về tồn kho.` : ''}`, 'success')
  await Promise.all([containerBook.refresh(), lotBook.refresh(), orderBook.refresh()]) // the server has told lots and contracts
  redraw()
}

export const containerList = {
  init: initContainers,
  render: redraw,
  openModal,
  printQR,
  ganDi,
  remove,
  _goiYDi: suggestedInstructions,
}

function suggested(container: Container) {
  const found = may('edit') ? suggestedInstructions(container) : []
  return html`<span class="text-danger">chưa gắn chỉ thị</span> ${found.map(
      ({ instruction, free, planned, reasons }) =>
        html`<div class="text-secondary">
          Gợi ý: <b>${instruction.diCode}</b> (trống ${free}/${planned} cont · ${reasons.join(', ')})
          ${button('Gắn', () => ganDi(container.id, instruction.id), { look: 'btn btn-sm btn-outline-secondary' })}
        </div>`,
    )}`
}

function ofInstruction(container: Container, instruction: Instruction) {
  // Two people may have packed the same slot: the plan tells them apart, as in the form.
  const { seq, soCont } = containerPlan(instruction, containers, container.id)
  return html`<b>${instruction.diCode}</b>${container.contSeq ? ` · ${placeText(seq, soCont)}` : ''}
    <div class="text-secondary">${container.orderCode || instruction.orderCode}</div>`
}

function nameCell(container: Container) {
  const { containerCode, containerNo, sealCode, billNo, origin, tollPartnerId = '' } = container
  return html`<strong>${containerCode}</strong> ${EudrChannels.chip(channelOfContainer(container))}
    <span class="badge bg-secondary-subtle text-secondary-emphasis"
      >${origin === 'toll' ? `🤝 ${EudrToll.nameOf(tollPartnerId) || 'GC'}` : '🏭 Cty'}</span
    >
    <div class="text-secondary">
      ${[containerNo, sealCode && `seal ${sealCode}`, billNo && `B/L ${billNo}`].filter(Boolean).join(' · ')}
    </div>`
}

function lotsCell(container: Container) {
  const lots = linesOf(container, lotById)
  const codes = lots.flatMap(({ lotId }) => lotById(lotId)?.code ?? [])
  return html`<span title=${codes.join(', ')}
      >${lots.length} lô${codes.length ? `: ${shortNameList(codes, 4)}` : ''}</span
    >${hasLeft(container) ? nothing : failedMark(lots.map(({ lotId }) => lotById(lotId)))}`
}

function statusCell(container: Container) {
  const { status = 'packing', compliance } = container
  return html`<span class=${looks[status] ?? 'k-st'}>${containerStatus[status] ?? status}</span> ${
      compliance && !compliance.ok && EudrChannels.isEudr(channelOfContainer(container))
        ? html`<div class="text-danger">⚠ ${compliance.badCount} lô chưa đủ ĐK</div>`
        : nothing
    }`
}

const columns: PlainColumn<Container>[] = [
  { label: 'Container', long: true, show: nameCell },
  {
    label: 'Chỉ thị · hợp đồng',
    long: true,
    phone: 'bare',
    show(container) {
      const instruction = instructionBook.byId(container.diId)
      return instruction ? ofInstruction(container, instruction) : suggested(container)
    },
  },
  { label: 'Lô', long: true, phone: 'bare', show: lotsCell },
  {
    label: 'Số lượng',
    number: true,
    phone: 'first',
    show: ({ totalBales = 0, totalWeight = 0 }) =>
      html`<strong>${showNumber(totalBales)}</strong>
        <div class="text-secondary">${showNumber(totalWeight)} kg</div>`,
  },
  { label: 'Nơi đến', phone: 'bare', show: ({ destination }) => destination },
  { label: 'Ngày', phone: 'bare', show: ({ date }) => showDay(date) },
  { label: 'Trạng thái', phone: 'bare', show: statusCell },
  {
    label: '',
    end: true,
    show: ({ id, containerCode }) => [
      may('edit') ? rowButton('✏️', 'Sửa', containerCode, () => openModal(id)) : nothing,
      rowButton('🏷', 'In tem QR', containerCode, () => printQR(id)),
      may('delete') ? rowButton('🗑', 'Xóa', containerCode, () => remove(id)) : nothing,
    ],
  },
]
const more = unroll()

function list() {
  if (containerBook.problem && !containers.length)
    return failure('Không tải được sổ container.', 'Kiểm tra mạng rồi thử lại.', () => void initContainers())
  if (!containerBook.loadedAt()) return html`<div class="card">${skeleton()}</div>`
  const factory = factoryNow()
  const found = containers.filter((one) => {
    const instruction = instructionBook.byId(one.diId)
    const home = instruction ? factoryOf(instruction) : ''
    return EudrChannels.match({ channel: channelOfContainer(one) }) && (!factory || !home || home === factory)
  })
  const channel = EudrChannels.get()
  if (!found.length)
    return html`<div class="card">
      ${empty(
        `Chưa có container${channel === 'all' ? '' : ` ở kênh ${EudrChannels.profile(channel).label}`}. Bấm "+ Thêm container".`,
      )}
    </div>`
  return html`<div class="card">
    ${table({ columns, rows: found, more, rest: 'container', bodyId: 'containersBody' })}
  </div>`
}

export const containersView = () =>
  html`<div class="k-bar align-items-center mb-2">
      <span class="k-push k-bar">
        ${
          may('edit')
            ? busyButton('🔄 Tính lại tồn kho', () => shippedStock.recomputeAll(), {
                look: 'btn btn-outline-secondary',
                busy: 'Đang tính…',
              })
            : nothing
        }
        ${may('create') ? busyButton('+ Thêm container', () => openModal(), { busy: 'Đang mở…' }) : nothing}
      </span>
    </div>
    ${list()}`
