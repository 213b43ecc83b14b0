// The form of a contract. Its channel decides what is asked; a due-diligence statement locks what it declares.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { button } from '#components/button'
import { type Choice, choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { openDialog } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { redraw, valueOf } from '#components/screens'
import { filterSelect, selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import type { ChannelKey } from '#records/channels'
import { factories, productsOf } from '#records/factories'
import {
  latexPackaging,
  type Order,
  ORDER_DOCUMENTS,
  ORDER_FIELDS,
  type OrderStatus,
  orderStatus,
} from '#records/orders'
import { EudrChannels } from '#eudr/channels'
import { EudrCompliance } from '#eudr/compliance'
import { LATEX_HS } from '#eudr/constants'
import { EudrFactories } from '#eudr/factories'
import { EudrSettings } from '#eudr/settings'
import { EudrAccess } from '#eudr/access'
import { statementBook } from '#eudr/dds/statement-store'
import { formField } from '#eudr/field'
import { lotStore } from '#eudr/lots/lot-store'
import { newCode } from '#utils/codes'
import { today } from '#utils/dates'
import { safeUrl } from '#utils/html'
import { compareText } from '#utils/text'
import { bounds } from '#components/forms/stands'
import { ddsOf, statementLabel } from './contract-lock'
import { saveContract } from './contract-save'
import { orderBook, buyers } from './contract-store'
import type { OrderForm } from './core/contract'

/**
 * The contract being edited, or undefined while no dialog is open. openModal fills it, the fields
 * write straight into it and the dialog's closed callback clears it, so the methods of orderForm
 * allow for it being missing.
 */
let form: OrderForm | undefined

/**
 * True when at least one latex line lists the product among its own. The answer decides between
 * packaging and bale types, and which default HS code belongs to the contract.
 */
const isLatex = (product = '') =>
  EudrFactories.all().some((code) => EudrFactories.isLatexLine(code) && productsOf(code).includes(product as never))

/**
 * A grade that several factories make appears once, because a Set gathers them. The chosen grade
 * is added even when no factory lists it now, so an old contract can still show its own.
 */
const grades = (chosen = '') => {
  const all = new Set<string>(Object.keys(factories).flatMap((code) => productsOf(code)))
  if (chosen) all.add(chosen)
  return [...all].sort(compareText)
}

/**
 * Latex is offered the packaging list, everything else the bale types of the lot store. A label
 * falls back from code to full name to id. A weight of 33.3 is written as '(33,3 kg/bành)', and
 * with a weight of 0 or none the bracket is left out.
 */
const baleChoices = (product: string | undefined, chosen: string | undefined, name: string | undefined): Choice[] => {
  const list = isLatex(product)
    ? Object.entries(latexPackaging).map(([value, label]) => ({ value, label }))
    : lotStore.getBaleTypes().map(({ id, code, name: full, baleWeight }) => ({
        value: id,
        label: `${code || full || id}${baleWeight ? ` (${String(baleWeight).replace('.', ',')} kg/bành)` : ''}`,
      }))
  // What the contract says stays, also when the catalog does not know it any more.
  return chosen && !list.some(({ value }) => value === chosen)
    ? [{ value: chosen, label: name || chosen }, ...list]
    : list
}

type TextKey = 'orderCode' | 'buyerName' | 'buyerCountry' | 'buyerEori' | 'hsCode'
/**
 * Typing changes the form without a redraw, except where the buyer's name matches the catalog.
 * live compares with what the input holds at that moment, not with the last drawn value, so a code
 * or country set by the program does replace typed text. A form must exist here; body sees to that
 * before it draws a field.
 */
const text = (key: TextKey, label: unknown, locked: boolean, more: { list?: string; width?: string } = {}) =>
  formField(
    `order-${key}`,
    label,
    html`<input
      class="form-control"
      id="order-${key}"
      autocomplete="off"
      list=${more.list ?? nothing}
      ?disabled=${locked}
      .value=${live(form![key] ?? '')}
      @input=${(event: Event) => {
        form![key] = valueOf(event)
        if (key === 'buyerName') orderForm.onBuyerInput()
      }}
    />`,
    more.width,
  )

const select = (
  key: keyof Order,
  label: unknown,
  options: unknown,
  disabled: boolean,
  change: (value: string) => void,
) => selectField(`order-${key}`, label, options, change, { look: 'col-6 col-md-4', disabled })

/**
 * The year and the certificates are read while drawing, so the text follows the channel picked in
 * the form before anything is saved.
 */
function hint(channel: ChannelKey) {
  const { icon, label, bg, color, requireCert } = EudrChannels.profile(channel)
  return html`<div class="rounded p-2 mb-3" style="background:${bg};color:${color}" id="orderChannelHint">
    <b>${icon} ${label}</b>${
      EudrChannels.isEudr(channel)
        ? html` — bắt buộc EORI, lô nguồn phải có tọa độ + năm trồng ≤ ${EudrCompliance.getCutoffYear()} + chứng chỉ
            ${requireCert.join('/')}, và phải lập <b>DDS</b> trước khi chốt giao hàng. Container không đạt sẽ bị
            <b>chặn</b>.`
        : html` — không yêu cầu hồ sơ EUDR (không cần DDS, không bắt buộc tọa độ lô/chứng chỉ). Vẫn được dùng hàng đạt
            chuẩn EUDR (hạ cấp), nhưng trang truy xuất công khai sẽ <b>không hiện tọa độ vườn</b>.`
    }
  </div>`
}

function notice(label: string) {
  return html`<div class="alert alert-warning" id="orderDdsLock">
    🔒 <b>Đã khoá — hợp đồng đã lập DDS ${label}</b><br />
    Thông tin khai báo (mã đơn, khách hàng, HS, khối lượng, ngày…) phải khớp đúng hồ sơ giải trình đã lập nên không sửa
    được. Muốn sửa: vào tab <b>DDS</b> xoá ${label}, sửa hợp đồng, rồi lập lại DDS.<br />
    Vẫn đổi được: <b>Trạng thái</b> và <b>đính kèm chứng từ</b>.
  </div>`
}

/**
 * Rows are edited in place, so the list must be the form's own copy and not the stored contract's.
 * A type that ORDER_DOCUMENTS lacks is put in front of the choices, or the row could not show it.
 * Removing works by position: with at = 1 the second row goes, and the redraw numbers the rest
 * again.
 */
const documents = (list: OrderForm['documents']) =>
  html`<h3 class="h6 mt-3">Chứng từ đính kèm</h3>
    ${list.map(
      (row, at) =>
        html`<div class="d-flex gap-2 mb-2">
          ${filterSelect(
            '',
            `Loại chứng từ ${at + 1}`,
            choices(ORDER_DOCUMENTS.includes(row.type) ? ORDER_DOCUMENTS : [row.type, ...ORDER_DOCUMENTS], row.type),
            (value) => (row.type = value),
          )}
          <input
            class="form-control"
            type="url"
            aria-label="Link chứng từ ${at + 1}"
            placeholder="Dán link chứng từ"
            .value=${live(row.url)}
            @input=${(event: Event) => (row.url = valueOf(event))}
          />
          ${
            safeUrl(row.url) !== '#'
              ? html`<a
                  class="btn btn-outline-secondary"
                  href=${safeUrl(row.url)}
                  target="_blank"
                  rel="noopener noreferrer"
                  aria-label="Mở chứng từ ${at + 1}"
                  >↗</a
                >`
              : nothing
          }
          <button
            type="button"
            class="btn btn-outline-secondary"
            aria-label="Bỏ chứng từ ${at + 1}"
            @click=${() => {
              list.splice(at, 1)
              redraw()
            }}
          >
            ✕
          </button>
        </div>`,
    )}
    ${button('+ Thêm chứng từ', () => orderForm.addDocRow())}`

/**
 * Handed to the dialog as a function, so the fields can be built again from the form at each
 * redraw. After closing there is no form and nothing is drawn.
 */
function body() {
  if (!form) return nothing
  // The handlers below hold on to this object rather than to form, which becomes undefined on
  // closing.
  const mine = form
  // The lock is judged by the contract as it was opened, not by what has been typed since.
  const statement = ddsOf(mine.stored)
  const locked = !!statement
  const profile = EudrChannels.profile(mine.channel)
  // The kind of goods at this drawing, which the grade handler compares with the newly picked
  // grade. When the kind changes, the bale type is emptied, as the two kinds have separate lists.
  // The HS code is swapped only if it is still the default of the old kind: coming from latex,
  // codes[1] gives way to codes[0], and the other way round. Another code typed by hand stays.
  const latex = isLatex(mine.product)
  // A bale type is stored with its label as baleTypeName beside the id, and baleChoices falls back
  // on that label once the catalog no longer knows the id. The EORI field is drawn only where the
  // channel's profile asks for it; hiding it does not empty the value. A cleared tonnage is kept
  // as undefined, not as 0.
  return html`${statement ? notice(statementLabel(statement)) : nothing} ${hint(mine.channel)}
    <div class="row g-2">
      ${select(
        'channel',
        'Kênh bán hàng',
        choices(
          EudrChannels.keys().map((value) => ({ value, label: EudrChannels.profile(value).label })),
          mine.channel,
        ),
        locked,
        (value) => {
          mine.channel = value as ChannelKey
          orderForm.onChannelChange()
        },
      )}
      ${text('orderCode', html`Số hợp đồng <span class="text-danger">*</span>`, locked)}
      ${select(
        'status',
        'Trạng thái',
        choices(
          Object.entries(orderStatus).map(([value, { label }]) => ({ value, label })),
          mine.status ?? 'pending',
        ),
        false,
        (value) => (mine.status = value as OrderStatus),
      )}
      ${text(
        'buyerName',
        EudrChannels.isEudr(mine.channel) ? 'Khách hàng / Buyer (nhập khẩu EU)' : 'Khách hàng / Buyer',
        locked,
        { list: 'orderBuyers' },
      )}
      <datalist id="orderBuyers">${buyers.map(({ name }) => html`<option value=${name}></option>`)}</datalist>
      ${text('buyerCountry', 'Quốc gia', locked)}
      ${profile.requireEori ? text('buyerEori', 'Số EORI', locked) : nothing}
      ${select(
        'product',
        'Cấp hạng',
        choices(grades(mine.product), mine.product ?? '', '— Chọn cấp hạng —'),
        locked,
        (value) => {
          if (isLatex(value) !== latex) {
            mine.baleTypeId = mine.baleTypeName = ''
            const codes = [EudrSettings.get().hsCode, LATEX_HS]
            if (mine.hsCode === codes[Number(latex)]) mine.hsCode = codes[Number(!latex)]
          }
          mine.product = value
        },
      )}
      ${select(
        'baleTypeId',
        latex ? 'Loại bao bì (latex)' : 'Loại bành (hợp đồng)',
        choices(
          baleChoices(mine.product, mine.baleTypeId, mine.baleTypeName),
          mine.baleTypeId ?? '',
          latex ? '— Chọn bao bì —' : '— Chọn loại bành —',
        ),
        locked,
        (value) => {
          const chosen = baleChoices(mine.product, mine.baleTypeId, mine.baleTypeName).find(
            (one) => typeof one !== 'string' && one.value === value,
          )
          mine.baleTypeId = value
          mine.baleTypeName = typeof chosen === 'object' ? String(chosen.label) : ''
        },
      )}
      ${text('hsCode', 'Mã HS', locked)}
      ${formField(
        'order-tons',
        'Khối lượng',
        numberField({
          id: 'order-tons',
          unit: 'tấn',
          value: mine.tons,
          disabled: locked,
          ...bounds(ORDER_FIELDS, 'tons'),
          change: (tons) => (mine.tons = tons ?? undefined),
        }),
      )}
      ${(
        [
          ['contractDate', 'Ngày hợp đồng'],
          ['deliveryDate', 'Ngày giao (ETD)'],
        ] as const
      ).map(([key, label]) =>
        formField(
          `order-${key}`,
          label,
          dateField({
            id: `order-${key}`,
            value: mine[key] ?? '',
            disabled: locked,
            ...bounds(ORDER_FIELDS, key),
            change: (day) => (mine[key] = day),
          }),
        ),
      )}
    </div>
    ${documents(mine.documents)}`
}

export const orderForm = {
  // With an id the contract is looked up after orderBook.latest has finished; without one a new
  // contract starts in the default channel. If the statements cannot be read, that is only warned
  // about and the form still opens, while a failed read of the contract rejects.
  async openModal(id?: string) {
    if (!EudrAccess.guard(id ? 'orders:edit' : 'orders:create')) return
    // A lock that is not known yet must not be missed.
    await Promise.all([statementBook.ensureLoaded().catch(console.warn), id && orderBook.latest()])
    const stored = orderBook.byId(id)
    // The contract may be gone after the wait above. Opening without it would turn the edit into a
    // new contract, since saving creates one when stored is missing.
    if (id && !stored) return showToast('Hợp đồng này vừa bị xóa.', 'warning')
    const channel = stored ? EudrChannels.channelOf(stored) : EudrChannels.defaultForNew()
    const proposed = stored ? '' : EudrChannels.genCode(channel)
    // The order matters: defaults come first so that the stored contract overrides them, and
    // channel, proposed and documents come last so that it cannot override those. stored is a copy
    // that saving compares with. Each document row is copied as well, because the fields write
    // into the rows and would otherwise change the shared list before anything is saved.
    form = {
      id: newCode(),
      hsCode: EudrSettings.get().hsCode,
      contractDate: today(),
      orderCode: proposed,
      ...stored,
      stored: stored && { ...stored },
      channel,
      proposed,
      documents: (stored?.documents ?? []).map((one) => ({ ...one })),
    }
    openDialog({
      id: 'orderModal',
      title: stored ? 'Sửa hợp đồng' : 'Thêm hợp đồng',
      size: 'lg',
      body,
      save: {
        // A getter, so the label is worked out at each reading and can follow statements that load
        // while the dialog is open.
        get label() {
          return ddsOf(stored) ? 'Lưu trạng thái' : 'Lưu'
        },
        run: (dialog) => saveContract(form!, dialog),
      },
      closed: () => (form = undefined),
    })
  },
  // requestSubmit goes through the form's validation and submit event, as a click on a submit
  // button does. There is nothing to await, and without an open dialog nothing happens.
  save: () => document.querySelector<HTMLFormElement>('#orderModal form')?.requestSubmit(),

  onChannelChange() {
    if (!form) return
    // Only a new contract whose code is still the proposed one gets another. Setting both keeps
    // them equal, so a second change of channel replaces the code again, while a code typed by
    // hand is kept.
    if (!form.stored && form.orderCode === form.proposed)
      form.orderCode = form.proposed = EudrChannels.genCode(form.channel)
    redraw()
  },
  onBuyerInput() {
    // The trimmed name must match exactly: 'Rheingummi' does not find 'Rheingummi SE'. On a match
    // both fields are overwritten, with '' where the catalog has nothing, so the number of another
    // buyer does not stay behind. Without a match they keep what they hold.
    const known = buyers.find(({ name }) => name === form?.buyerName?.trim())
    if (!known) return
    form!.buyerCountry = known.country ?? ''
    form!.buyerEori = known.eori ?? ''
    redraw()
  },
  // The new row starts with the first known type and an empty link. Pushing into a plain array
  // draws nothing by itself, hence the redraw.
  addDocRow(type = ORDER_DOCUMENTS[0]!, url = '') {
    form?.documents.push({ type, url })
    redraw()
  },
}
