// The form of a delivery instruction: the contract gives channel, date and quantity, the stock is checked.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { openDialog } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { redraw, valueOf } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { CONT_TONS_MAC_DINH, INSTRUCTION_FIELDS, type InstructionStatus, instructionStatus } from '#records/orders'
import { EudrChannels, randomSigns } from '#eudr/channels'
import { tonsLeft, tonsNow } from '#eudr/delivery/core/contract-share'
import { EudrFactories, factoryNow } from '#eudr/factories'
import { inScope } from '#eudr/scope'
import { EudrAccess } from '#eudr/access'
import { instructionSettled } from '#eudr/settled'
import { settledNotice } from '#eudr/settled-notice'
import type { Settled } from '#utils/documents/settled'
import { settledNow } from '#utils/documents/settled-now'
import { bounds } from '#components/forms/stands'
import { formField } from '#eudr/field'
import { orderBook } from '#eudr/orders/contract-store'
import { newCode } from '#utils/codes'
import { today } from '#utils/dates'
import { saveInstruction, typedOf } from './instruction-save'
import { instructionBook, factoryOf } from './instruction-store'
import {
  contractLine,
  form,
  gradeChoices,
  isLatex,
  orderNow,
  planText,
  readStock,
  offerStock,
  show,
  stockLine,
  stockNow,
} from './instruction-plan'

/** "CT2612-K7Q", "CTT2612-K7Q" for the ordinary channel. */
function newNumber(channel: string) {
  // The day 2026-12-05 is cut to "26-12" and becomes "2612". The number isn't compared with the
  // stored ones here; doubtsOf asks about a twin on saving.
  return `${channel === 'standard' ? 'CTT' : 'CT'}${today().slice(2, 7).replace('-', '')}-${randomSigns(3)}`
}
/**
 * Looks only at the start: CT or CTT, four digits and a hyphen. A number typed in another form is
 * therefore kept when a contract is picked.
 */
const isAutomatic = (code = '') => /^CTT?\d{4}-/.test(code)

/**
 * The channel is read from the contract at each drawing and not kept in the form; recordOf takes
 * it from the same contract on saving.
 */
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

/**
 * Locks the inputs of fields that are settled. A new instruction has no settled state, so nothing
 * is locked there, and saving drops settled fields from the changes once more.
 */
const stays = (name: string) => !!form?.settled?.fields.includes(name)

/**
 * `live` compares with what the input holds now, not with what was drawn last, so a value set by
 * code, such as a new number after a contract is picked, replaces typed text. Typing needs no
 * redraw, as nothing else in the form is reckoned from these fields.
 */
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
/**
 * For values that follow from others. Nothing is read back from the input: recordOf reckons bale
 * weight and plan anew. The tab key passes it by.
 */
const readonly = (id: string, label: unknown, value: string, width?: string) =>
  formField(
    id,
    label,
    html`<input class="form-control" id=${id} readonly tabindex="-1" .value=${live(value)} />`,
    width,
  )

/**
 * Draws from the form and the stock in instruction-plan. Changing the tonnage or the container
 * load redraws, because plan, stock line and contract line depend on them; an emptied container
 * load falls back to the default.
 */
function body() {
  if (!form) return nothing
  // A constant, so the handlers of the selects, numbers and date below write to the form they were
  // drawn for, while `form` changes with each opening and closing.
  const mine = form
  // The contract stored with the instruction is listed even where scope or channel filter would
  // hide it; otherwise the select would have no entry for it.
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
          offerStock()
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

/**
 * The two pick handlers take no value: the select writes its choice to the form first, and they
 * work from there.
 */
export const deliveryForm = {
  // Without an id it starts a new instruction; an unknown id opens nothing. Permission and settled
  // state are looked at before show() replaces the form, so a refusal leaves the module's state as
  // it was.
  async openModal(id?: string) {
    const stored = instructionBook.byId(id)
    if (id && !stored) return
    if (!EudrAccess.guard(stored ? 'delivery:edit' : 'delivery:create')) return
    let settled: Settled | undefined
    try {
      settled = stored && (await settledNow(instructionSettled, stored))
    } catch {
      // Without the answer the form could not tell which fields to lock, so it isn't opened at
      // all.
      return showToast('Chưa biết chỉ thị đã khai hay đã giao chưa. Kiểm tra mạng rồi thử lại.', 'error')
    }
    const order = orderBook.byId(stored?.orderId)
    // Defaults stand before `...stored` and give way to it; what comes after it wins over the
    // stored value. So a sole delivery stored with 100 tonnes opens with 120 once its contract
    // says 120, while `stored` keeps 100 and saving finds the difference. The id is given now, so
    // saving again after an error uses the same one.
    show({
      id: newCode(),
      deliveryDate: today(),
      status: 'new',
      ...stored,
      stored: stored && { ...stored },
      settled,
      diCode: stored?.diCode ?? newNumber(EudrChannels.defaultForNew()),
      contTons: stored?.contTons || CONT_TONS_MAC_DINH,
      factory: (stored && factoryOf(stored)) || factoryNow() || EudrFactories.all()[0],
      tons: stored && tonsNow(order, stored, instructionBook.rows),
    })
    // Taken after the defaults are filled in: followOthers needs it to tell what was typed from
    // what the form itself had put there.
    form!.shown = typedOf(form!)
    openDialog({
      id: 'deliveryModal',
      title: stored ? 'Sửa Chỉ thị giao hàng' : 'Thêm Chỉ thị giao hàng',
      size: 'lg',
      body,
      save: { label: '💾 Lưu chỉ thị', run: (dialog) => saveInstruction(form!, dialog) },
      closed: show,
    })
    // Not awaited, so the form can be filled in while lots and containers load. A failed load ends
    // up in stockProblem, and if the form was closed meanwhile, the result is not drawn.
    void readStock(form!)
  },
  // Goes through the form's own check and submit event, which a plain submit() would skip. Does
  // nothing while no dialog is open.
  save: () => document.querySelector<HTMLFormElement>('#deliveryModal form')?.requestSubmit(),

  onOrderPick() {
    const order = orderNow()
    if (!form || !order) return redraw()
    // The prefix depends on the channel, so a new instruction gets another number with each pick.
    // A stored one keeps its number, which people already use.
    if (!form.stored && isAutomatic(form.diCode)) form.diCode = newNumber(EudrChannels.channelOf(order))
    form.deliveryDate = order.deliveryDate || form.deliveryDate
    // The form goes in with its id, so its own stored tonnes are not counted as another's.
    const left = tonsLeft(order, form, instructionBook.rows)
    // Of 100 tonnes with 40 and 35.5 given to others, 24.5 are offered. Where the others take 120,
    // the rest is -20, which becomes 0 and then an empty field. A contract without tonnes leaves
    // the field as it was.
    form.tons = left === undefined ? form.tons : Math.max(left, 0) || undefined
    form.product = order.product || form.product
    redraw()
  },
  /** Stock, bale type and container plan are drawn from the form. */
  onProductPick: redraw,
}
