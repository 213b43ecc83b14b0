// The form of a delivery instruction: the contract gives channel, date and quantity, the stock is checked.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { askOnce, type Dialog, openDialog, showConfirm } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { redraw, valueOf } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import {
  CONT_TONS_MAC_DINH,
  type Instruction,
  INSTRUCTION_FIELDS,
  INSTRUCTIONS,
  type InstructionStatus,
  instructionStatus,
} from '#records/orders'
import { EudrChannels, randomSigns } from '#eudr/channels'
import { keptFrom } from '#eudr/containers/container-doubts'
import { containerBook } from '#eudr/containers/container-store'
import { tonsLeft, tonsNow } from '#eudr/delivery/core/contract-share'
import { EudrFactories } from '#eudr/factories'
import { inScope } from '#eudr/scope'
import { EudrAccess } from '#eudr/access'
import { hasLeft, instructionSettled } from '#eudr/settled'
import { settledNotice } from '#eudr/settled-notice'
import { type Settled, withoutSettled } from '#utils/documents/settled'
import { settledNow } from '#utils/documents/settled-now'
import { bounds, passesDeclaration } from '#components/forms/stands'
import { formField } from '#eudr/field'
import { orderBook } from '#eudr/orders/contract-store'
import { newCode } from '#utils/codes'
import { showDay, today } from '#utils/dates'
import { codeIn } from '#utils/documents/declared'
import { FirestoreService } from '#utils/documents/firestore-service'
import { merge } from '#utils/together/merge'
import { changedFields, tellOfBoth } from '#utils/together/merged-members'
import { modules } from '#utils/modules'
import { round, showNumber } from '#utils/numbers'
import { codeKey } from '#utils/text'
import { reasonOf } from '#utils/reason'
import { instructionBook, factoryOf } from './instruction-store'
import {
  contractLine,
  type DeliveryForm,
  form,
  gradeChoices,
  isLatex,
  orderNow,
  packingPlan,
  planText,
  readStock,
  renderProducts,
  show,
  stockLine,
  stockNow,
  TOLERANCE,
  unitWeight,
} from './instruction-plan'

/** It stays in the list, whatever month that shows, until another one is chosen. */
export const justSaved = { id: '' }

/** "CT2612-K7Q", "CTT2612-K7Q" for the ordinary channel. */
function newNumber(channel: string) {
  return `${channel === 'standard' ? 'CTT' : 'CT'}${today().slice(2, 7).replace('-', '')}-${randomSigns(3)}`
}
const isAutomatic = (code = '') => /^CTT?\d{4}-/.test(code)

function channelInfo() {
  const order = orderNow()
  if (!order) return html`<span class="text-secondary">Kênh sẽ kế thừa từ hợp đồng được chọn.</span>`
  const channel = EudrChannels.channelOf(order)
  const { icon, label, bg, color } = EudrChannels.profile(channel)
  return html`<span class="rounded px-2 py-1 d-inline-block" style="background:${bg};color:${color}"
    >Kênh: <b>${icon} ${label}</b> (kế thừa từ hợp đồng — muốn đổi thì sửa ở tab Hợp
    đồng)${
      EudrChannels.isEudr(channel)
        ? html` · container sẽ bị <b>chặn</b> nếu chứa lô chưa đủ điều kiện EUDR.`
        : ' · không áp dụng cổng tuân thủ EUDR, không cần DDS.'
    }</span
  >`
}

const stays = (name: string) => !!form?.settled?.fields.includes(name)

const text = (key: 'diCode' | 'vessel' | 'port' | 'approvedBy' | 'notes', label: unknown, width?: string) =>
  formField(
    `di-${key}`,
    label,
    html`<input
      class="form-control"
      id="di-${key}"
      autocomplete="off"
      ?disabled=${stays(key)}
      .value=${live(form![key] ?? '')}
      @input=${(event: Event) => (form![key] = valueOf(event))}
    />`,
    width,
  )
const select = (
  id: string,
  label: unknown,
  options: unknown,
  change: (value: string) => void,
  width = 'col-6 col-md-4',
  name = '',
) => selectField(id, label, options, change, { look: width, disabled: stays(name) })
const readonly = (id: string, label: unknown, value: string, width?: string) =>
  formField(
    id,
    label,
    html`<input class="form-control" id=${id} readonly tabindex="-1" .value=${live(value)} />`,
    width,
  )

function body() {
  if (!form) return nothing
  const mine = form
  const orders = orderBook.rows.filter(
    (order) => order.id === mine.stored?.orderId || (inScope(order) && EudrChannels.match(order)),
  )
  const { baleWeight } = stockNow()
  return html`${settledNotice(mine.settled, 'khối lượng, ngày giao, tàu, cảng, trạng thái')}
    <div class="row g-2">
      ${text('diCode', html`Số chỉ thị <span class="text-danger">*</span>`)}
      ${select(
        'di-order',
        html`Hợp đồng <span class="text-danger">*</span>`,
        choices(
          orders.map((order) => ({
            value: order.id,
            label: `${EudrChannels.profile(EudrChannels.channelOf(order)).icon} ${order.orderCode || order.id} · ${order.buyerName ?? ''}`,
          })),
          mine.orderId ?? '',
          '— Chọn hợp đồng —',
        ),
        (id) => {
          mine.orderId = id
          deliveryForm.onOrderPick()
        },
        'col-12 col-md-8',
        'orderId',
      )}
      <div class="col-12" id="diChannelInfo">${channelInfo()}</div>
      ${select(
        'di-factory',
        html`Nhà máy giao hàng <span class="text-danger">*</span>`,
        choices(
          EudrFactories.all().map((value) => ({
            value,
            label: `${EudrFactories.shortName(value)}${EudrFactories.isLatexLine(value) ? ' · Latex' : ''}`,
          })),
          mine.factory ?? '',
        ),
        (factory) => {
          mine.factory = factory
          renderProducts()
        },
        undefined,
        'factory',
      )}
      ${select(
        'di-product',
        'Cấp hạng',
        choices(gradeChoices(), mine.product ?? ''),
        (product) => {
          mine.product = product
          deliveryForm.onProductPick()
        },
        undefined,
        'product',
      )}
      ${readonly(
        'di-bale',
        isLatex() ? 'Bao bì' : 'Loại bành',
        isLatex()
          ? 'Latex (đóng phuy/flexitank)'
          : baleWeight
            ? `${String(baleWeight).replace('.', ',')} kg/bành`
            : '(chưa rõ)',
      )}
      ${formField(
        'di-tons',
        'Khối lượng giao',
        numberField({
          id: 'di-tons',
          unit: 'tấn',
          value: mine.tons,
          ...bounds(INSTRUCTION_FIELDS, 'tons'),
          change: (value) => {
            mine.tons = value ?? undefined
            redraw()
          },
        }),
        'col-6 col-md-3',
      )}
      ${formField(
        'di-cont',
        'Sức chứa 1 container',
        numberField({
          id: 'di-cont',
          unit: 'tấn',
          value: mine.contTons,
          ...bounds(INSTRUCTION_FIELDS, 'contTons'),
          change: (value) => {
            mine.contTons = value ?? CONT_TONS_MAC_DINH
            redraw()
          },
        }),
        'col-6 col-md-3',
      )}
      ${readonly('di-plan', 'Chia thành', planText(), 'col-12 col-md-6')}
      <div class="col-12" id="diStock">${stockLine()}${contractLine()}</div>
      ${formField(
        'di-date',
        'Ngày giao',
        dateField({
          id: 'di-date',
          value: mine.deliveryDate ?? '',
          ...bounds(INSTRUCTION_FIELDS, 'deliveryDate'),
          change: (day) => (mine.deliveryDate = day),
        }),
      )}
      ${text('vessel', 'Tàu')} ${text('port', 'Cảng')} ${text('approvedBy', 'Người duyệt')}
      ${select(
        'di-status',
        'Trạng thái',
        choices(
          Object.entries(instructionStatus).map(([value, { label }]) => ({ value, label })),
          mine.status ?? 'new',
        ),
        (status) => (mine.status = status as InstructionStatus),
      )}
      ${text('notes', 'Ghi chú')}
    </div>`
}

const packedFor = (id: string) =>
  containerBook.rows.filter((one) => one.diId === id && !hasLeft(one) && !!one.lotIds?.length)
/** No other delivery is offered what the containers of one that is called off hold. */
export function stillPacked(id: string): string[] {
  const codes = packedFor(id).map(({ containerCode }) => containerCode)
  return codes.length
    ? [
        `${codes.join(', ')} còn giữ hàng theo chỉ thị này: chuyển sang chỉ thị khác, hoặc xóa container để trả hàng về kho.`,
      ]
    : []
}

const typedOf = ({ tons, contTons, factory, product, orderId }: Partial<Instruction>) => ({
  tons,
  contTons,
  factory,
  product,
  orderId,
})

/** The containers are planned from what this person typed and what somebody else has changed meanwhile. */
async function followOthers(mine: DeliveryForm) {
  const { stored, shown } = mine
  const now = stored && (await instructionBook.refresh()) && instructionBook.byId(stored.id)
  if (!now) return
  const theirs = changedFields(typedOf(now), typedOf(stored))
  const versions = { shown: typedOf(shown!), mine: typedOf(mine), stored: { ...typedOf(shown!), ...theirs } }
  Object.assign(mine, merge(versions, { both: () => {} })) // he is told before it is saved
  renderProducts()
}

/** What people type; the rest follows from it. */
const TYPED = ['diCode', 'tons', 'contTons', 'deliveryDate', 'vessel', 'port', 'approvedBy', 'notes', 'status']
const ids: Partial<Record<string, string>> = { tons: 'di-tons', contTons: 'di-cont', deliveryDate: 'di-date' }

async function save(dialog: Dialog) {
  const mine = form!
  await followOthers(mine)
  const order = orderNow()
  const stop = (message: string) => {
    dialog.problem = `✕ ${message}`
    showToast(message, 'error')
    return false
  }
  const diCode = codeIn(INSTRUCTION_FIELDS, 'diCode', mine.diCode ?? '', mine.stored?.diCode)
  if (!diCode) return stop('Nhập số chỉ thị')
  if (!mine.orderId) return stop('Chọn hợp đồng trước')
  if (!mine.factory) return stop('Chọn nhà máy giao hàng')
  if (!EudrAccess.guard(mine.stored ? 'delivery:edit' : 'delivery:create', mine.factory)) return false
  if (!mine.stockRead) await readStock(mine)
  const { kg, baleTypeId, baleTypeName } = stockNow()
  const wanted = mine.tons ?? 0
  // Bale type and container plan come from it, too.
  if (!mine.stockRead) return stop('Chưa đọc được tồn kho. Kiểm tra mạng rồi lưu lại')
  if (wanted - kg / 1000 > TOLERANCE) {
    const question = `⚠ Khối lượng giao (${showNumber(wanted)} tấn) VƯỢT tồn còn lại (${showNumber(round(kg / 1000, 3))} tấn) của ${mine.product}.

Vẫn lưu?`
    if (!(await showConfirm(question))) return false
  }
  const toll = modules.getEudrMode?.() === 'toll'
  const tollPartnerId = order ? (order.tollPartnerId ?? '') : toll ? (modules.getTollPartner?.() ?? '') : ''
  const data: Omit<Instruction, 'id'> = {
    diCode,
    orderId: mine.orderId,
    orderCode: order?.orderCode ?? mine.stored?.orderCode ?? '',
    buyerName: order?.buyerName ?? mine.stored?.buyerName ?? '',
    factory: mine.factory,
    product: mine.product ?? '',
    tons: wanted,
    isPart: !!order?.tons && wanted !== order.tons,
    quantity: round(wanted * 1000, 2),
    baleWeight: unitWeight(),
    baleTypeId,
    baleTypeName,
    contTons: mine.contTons || CONT_TONS_MAC_DINH,
    ...packingPlan(),
    deliveryDate: mine.deliveryDate ?? '',
    vessel: mine.vessel?.trim() ?? '',
    port: mine.port?.trim() ?? '',
    approvedBy: mine.approvedBy?.trim() ?? '',
    notes: mine.notes?.trim() ?? '',
    status: mine.status ?? 'new',
    origin: tollPartnerId ? 'toll' : order ? (order.origin ?? 'company') : toll ? 'toll' : 'company',
    tollPartnerId,
    channel: EudrChannels.channelOf(order ?? mine),
  }
  const fields = withoutSettled(changedFields(data, { ...mine.stored }), { ...mine.stored }, mine.settled)
  if (!(await passesDeclaration(dialog, INSTRUCTION_FIELDS, fields, (name) => ids[name], data))) return false
  const now = instructionBook.byId(mine.stored?.id)
  // Everybody speaks of a delivery by its number.
  const twin =
    'diCode' in fields &&
    instructionBook.rows.find((one) => one.id !== mine.id && codeKey(one.diCode) === codeKey(diCode))
  const doubt = twin ? [`Đã có chỉ thị ${twin.diCode} của hợp đồng ${twin.orderCode ?? ''}`] : []
  const [day, signed] = [fields.deliveryDate, order?.contractDate]
  if (day && signed && day < signed) doubt.push(`Ngày giao ${showDay(day)} trước ngày hợp đồng ${showDay(signed)}.`)
  const packed = packedFor(mine.id)
  const buyer = orderBook.byId(mine.stored?.orderId)?.buyerName
  if ('orderId' in fields) doubt.push(...packed.flatMap((one) => keptFrom(buyer, order?.buyerName, one, one)))
  if (fields.status === 'cancelled') doubt.push(...stillPacked(mine.id))
  if (!(await askOnce(doubt, dialog))) return false
  try {
    if (mine.stored) await FirestoreService.updateDoc(INSTRUCTIONS, mine.id, fields)
    else await FirestoreService.createDoc(INSTRUCTIONS, fields, mine.id)
  } catch (error) {
    return stop(`Lỗi lưu: ${reasonOf(error)}`)
  }
  const typed = Object.fromEntries(Object.entries(fields).filter(([name]) => TYPED.includes(name)))
  if (mine.stored && now) tellOfBoth({ shown: mine.stored, mine: typed, stored: now })
  justSaved.id = mine.id
  showToast('Đã lưu chỉ thị giao hàng!', 'success')
  await instructionBook.refresh()
}

export const deliveryForm = {
  async openModal(id?: string) {
    const stored = instructionBook.byId(id)
    if (id && !stored) return
    if (!EudrAccess.guard(stored ? 'delivery:edit' : 'delivery:create')) return
    let settled: Settled | undefined
    try {
      settled = stored && (await settledNow(instructionSettled, stored))
    } catch {
      return showToast('Chưa biết chỉ thị đã khai hay đã giao chưa. Kiểm tra mạng rồi thử lại.', 'error')
    }
    const order = orderBook.byId(stored?.orderId)
    show({
      id: newCode(),
      deliveryDate: today(),
      status: 'new',
      ...stored,
      stored: stored && { ...stored },
      settled,
      diCode: stored?.diCode ?? newNumber(EudrChannels.defaultForNew()),
      contTons: stored?.contTons || CONT_TONS_MAC_DINH,
      factory: (stored && factoryOf(stored)) || modules.getEudrFactory?.() || EudrFactories.all()[0],
      tons: stored && tonsNow(order, stored, instructionBook.rows),
    })
    form!.shown = typedOf(form!)
    openDialog({
      id: 'deliveryModal',
      title: stored ? 'Sửa Chỉ thị giao hàng' : 'Thêm Chỉ thị giao hàng',
      size: 'lg',
      body,
      save: { label: '💾 Lưu chỉ thị', run: save },
      closed: show,
    })
    void readStock(form!)
  },
  save: () => document.querySelector<HTMLFormElement>('#deliveryModal form')?.requestSubmit(),

  onOrderPick() {
    const order = orderNow()
    if (!form || !order) return redraw()
    if (!form.stored && isAutomatic(form.diCode)) form.diCode = newNumber(EudrChannels.channelOf(order))
    form.deliveryDate = order.deliveryDate || form.deliveryDate
    const left = tonsLeft(order, form, instructionBook.rows)
    form.tons = left === undefined ? form.tons : Math.max(left, 0) || undefined
    form.product = order.product || form.product
    redraw()
  },
  /** Stock, bale type and container plan are drawn from the form. */
  onProductPick: redraw,
}
