// A delivery instruction: customer, goods, and the lots that have passed.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { askOnce, openDialog } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { reasonOf } from '#utils/reason'

import { redraw } from '#components/screens'
import { passesDeclaration } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { SHIPPING_ORDER_FIELDS, type ShippingOrder } from '#records/quality-shipping'
import { lotNames } from '#chatluong/terms/core/lot-identity'
import { factoryChoices } from '#chatluong/frame/organisation'
import { formDraft, registerFields } from '#chatluong/register-frame/register-form'
import { getLatexSpecs, gradeTable } from '#chatluong/verdicts/standards'
import { showDay, today } from '#utils/dates'
import { round, showNumber, sum } from '#utils/numbers'
import { codeKey } from '#utils/text'
import { deliveryOf, notShippable, shippableLots, type ShippableLot } from './shipping-lots'
import { correctOrder, orders } from './shipping-store'
import { isEqual } from '#utils/together/merge'

/**
 * The order as the form edits it, without the id and the fields that status, certificate and
 * storage fill in. Here quantity may be null, which shows as an empty field; saving turns it into
 * 0.
 */
type Form = Omit<
  ShippingOrder,
  'id' | 'quantity' | 'status' | 'certNo' | 'certDate' | 'certRecipient' | 'createdAt' | 'updatedAt'
> & { quantity: number | null }

/**
 * Grades are the keys of the table for that product, in that table's order. The first one serves
 * as the default, both for a new order and after a change of product.
 */
const gradesOf = (type: ShippingOrder['productType']) =>
  Object.keys(type === 'Latex' ? getLatexSpecs() : gradeTable('TCCS112'))

/**
 * Adds or corrects an order in one dialog. The fields, the ticks and the loaded lots all work on
 * the closure's own state (row, lots, parts), and nothing reaches the store before run saves it.
 */
export function openShippingOrderModal(id?: string) {
  const known = orders.byId(id)
  // A copy, so that saving compares with the fields as they were when the dialog opened. It is
  // falsy when no order has this id, and that alone decides between correcting and adding.
  const stored = known && { ...known }
  const row: Form = {
    orderNo: stored?.orderNo ?? '',
    orderDate: stored?.orderDate ?? today(),
    customer: stored?.customer ?? '',
    contract: stored?.contract ?? '',
    productType: stored?.productType ?? 'SVR',
    grade: stored?.grade ?? '',
    factory: stored?.factory ?? '',
    quantity: stored?.quantity || null,
    shippingType: stored?.shippingType ?? 'withCert',
    selectedLots: [], // ticked anew, among those that pass today
    lotNamePallet: stored?.lotNamePallet ?? '',
    lotNameLoose: stored?.lotNameLoose ?? '',
    note: stored?.note ?? '',
  }
  // Covers a new order as well as a stored one with an empty grade. It stays '' only if the
  // product has no grades.
  row.grade ||= gradesOf(row.productType)[0] ?? ''
  // Undefined means not loaded yet, an empty array means loaded with nothing that passed; the list
  // and the warnings tell the two apart.
  let lots: ShippableLot[] | undefined
  /** In the containers, but not among the lots. */
  let unfit: string[] = []
  /** Whose delivery bears this number. */
  let buyer = ''
  /** Tonnes that the delivery takes of a lot, where that is not what its containers hold, or all of it. */
  const parts = new Map(stored?.lotTons?.map((tonnes, at) => [stored.selectedLots[at], tonnes]))
  // Tonnes taken of a lot: a part that was stored or typed comes first, then what the containers
  // hold, then the whole lot. For a lot of 20 t with 12.5 t in containers that gives 12.5, and 8
  // once 8 is typed. A lot of weight 0 gives 0 whatever its part says.
  const takes = ({ id, loaded, weight }: ShippableLot) => weight && (parts.get(id) ?? loaded ?? weight)
  const form = formDraft('ctgh', row, (field) => {
    // Only these three decide which lots qualify, so a change of customer or note keeps the list
    // and its ticks.
    if (!['productType', 'grade', 'factory'].includes(field)) return
    // The other product has other grades, so the old one would not be among the options.
    if (field === 'productType') row.grade = gradesOf(row.productType)[0] ?? ''
    lots = undefined // they are others now
    row.selectedLots = []
  })

  // Follows the order of the loaded list and leaves out ids that are not in it, so it is empty
  // until lots are loaded.
  const ticked = () => (lots ?? []).filter((lot) => row.selectedLots.includes(lot.id))
  // Rounded to hundredths, since container tonnes come with three decimals: 12.5 and 7.333 make
  // 19.83. The check on saving therefore allows a difference of 0.01.
  const total = () => round(sum(ticked().map(takes)), 2)
  /** Lots that no book weighs yet are in the delivery, but not in the sum. */
  const unweighed = () => (row.productType === 'Latex' ? [] : ticked().filter(({ weight }) => !weight))
  const notCounted = () =>
    `chưa tính lô ${unweighed()
      .map(({ name }) => name)
      .join(', ')} (chưa rõ khối lượng)`
  // Changes one lot and keeps the ticks of the others. The old selection can be read inside the
  // test because choose replaces it only after filtering.
  function tick(lot: ShippableLot, on: boolean) {
    choose((id) => (id === lot.id ? on : row.selectedLots.includes(id)))
  }
  // Sets the whole selection and what follows from it. The pallet name is written anew each time,
  // so a text typed there lasts only until the next tick.
  function choose(isChosen: (id: string) => boolean) {
    // Ids come in the order of the list, not of the ticking. ticked() has the same order, which
    // matters because lotTons is matched with selectedLots by position.
    row.selectedLots = (lots ?? []).map(({ id }) => id).filter(isChosen)
    row.lotNamePallet = lotNames(row.selectedLots)
      .map((name) => `Lô ${name}`)
      .join(', ')
    // Latex lots have weight 0 here, so their sum would wipe the quantity that was typed. For
    // other goods a sum of 0 empties the field.
    if (row.productType !== 'Latex') row.quantity = total() || null
    redraw()
  }
  // Reads the delivery first, then the lots with its container tonnes, then the container lots
  // missing among them; each step needs the result of the one before.
  async function loadLots() {
    // Kept as text because row is changed in place while the reads are under way; a reference to
    // it would always equal itself.
    const asked = JSON.stringify([row.productType, row.grade, row.factory])
    const delivery = await deliveryOf(row.orderNo, row.customer)
    // Latex lots carry no bookId, so with a filled map notShippable would report every lot in the
    // containers as unfit.
    const loaded = row.productType === 'Latex' ? new Map<string, number>() : delivery.loaded
    const found = await shippableLots(row, stored, loaded)
    const others = await notShippable(loaded, found)
    // Without this, a slow answer for the former grade would fill the list under the new one.
    if (asked !== JSON.stringify([row.productType, row.grade, row.factory])) return // others were chosen meanwhile
    ;[lots, unfit] = [found, others]
    // Customer and contract are filled in only where they are empty. What was typed stays, and a
    // buyer who differs from it brings up a warning in the body.
    buyer = delivery.buyerName ?? ''
    row.customer ||= buyer
    row.contract ||= delivery.orderCode ?? ''
    // On loading again, ticks survive only for lots that are still found; one that no longer
    // passes drops out.
    row.selectedLots = row.selectedLots.filter((id) => found.some((one) => one.id === id))
    const inContainers = new Set(found.flatMap(({ id, loaded: tonnes }) => (tonnes ? id : [])))
    // With nothing ticked, the containers win over the stored order: if it names A and B but B and
    // C are packed, B and C get ticked. This goes through choose, so quantity and pallet name
    // follow. The branch below sets the ids alone, which leaves the stored quantity and name
    // untouched.
    if (!row.selectedLots.length && inContainers.size) choose((id) => inContainers.has(id))
    // Whoever corrects something else finds the lots of the order ticked.
    else if (!row.selectedLots.length) row.selectedLots = found.flatMap(({ id, own }) => (own ? id : []))
    redraw()
  }

  /** A container rarely ends with a whole lot. */
  const partField = (lot: ShippableLot) =>
    html`<span class="flex-shrink-0" style="width:5rem"
      >${numberField({
        id: `ctgh-part-${lot.id}`,
        label: `Số tấn giao của lô ${lot.name}`,
        value: takes(lot),
        max: lot.weight,
        change(value) {
          if (value) parts.set(lot.id, value)
          else parts.delete(lot.id)
          row.quantity = total() || null
          redraw()
        },
      })}</span
    >`

  // The tonnes field appears only beside ticked lots with a known weight. Clearing it deletes the
  // part, and the lot falls back to its container tonnes or its full weight.
  const lotList = () => {
    if (!lots) return html`<p class="text-secondary">Bấm "Tải lô đạt" để xem danh sách lô</p>`
    if (!lots.length) return html`<p class="text-secondary">Không có lô nào đạt cho hạng này trong 12 tháng qua.</p>`
    return html`<div class="k-scroll border rounded p-2" style="max-height:14rem">
      <div class="row row-cols-1 row-cols-sm-2 row-cols-lg-3 g-1">
        ${lots.map(
          (lot) =>
            html`<div class="col d-flex gap-2 align-items-start">
              <label class="d-flex gap-2 flex-grow-1">
                <input
                  class="form-check-input"
                  type="checkbox"
                  .checked=${row.selectedLots.includes(lot.id)}
                  @change=${({ target }: Event) => tick(lot, (target as HTMLInputElement).checked)}
                />
                <span
                  ><b>${lot.name}</b> ${lot.nm && `(${lot.nm})`} · ${showDay(lot.day)} ·
                  ${lot.weight ? `${showNumber(lot.weight)} tấn` : lot.inTank ? `bồn có ${showNumber(lot.inTank)} tấn` : 'chưa rõ khối lượng'}
                  ${lot.warned ? html`<span class="k-st warn">Đạt, cần theo dõi (B)</span>` : nothing}
                  ${lot.own ? html`<i>· trong chỉ thị này</i>` : lot.taken ? html`<i>· đã ở CTGH ${lot.taken}</i>` : nothing}
                  ${lot.loaded ? html`<span class="k-st ok">trong container</span>` : nothing}</span
                >
              </label>
              ${lot.weight && row.selectedLots.includes(lot.id) ? partField(lot) : nothing}
            </div>`,
        )}
      </div>
    </div>`
  }
  // Returns false so that a check in run can warn and stop the save in one statement.
  const warn = (text: string, kind: 'warning' | 'error' = 'warning'): false => {
    showToast(text, kind)
    return false
  }
  openDialog({
    id: 'shippingOrderModal',
    size: 'xl',
    title: stored ? 'Sửa Chỉ Thị Giao Hàng' : 'Thêm Chỉ Thị Giao Hàng',
    // A function, so that each call reads the current state: grades follow the product, and the
    // quantity set by a tick shows in the second group of fields, which shares the same form.
    body: () =>
      html`${registerFields(form, [
          { name: 'orderNo', label: 'Số CTGH', required: true },
          { name: 'orderDate', label: 'Ngày', kind: 'date', required: true },
          { name: 'customer', label: 'Khách hàng', required: true },
          { name: 'contract', label: 'Hợp đồng' },
          {
            name: 'productType',
            label: 'Sản phẩm',
            options: [
              { value: 'SVR', label: 'SVR' },
              { value: 'Latex', label: 'Latex' },
            ],
          },
          { name: 'grade', label: 'Hạng', options: gradesOf(row.productType) },
          { name: 'factory', label: 'Nhà máy', options: [{ value: '', label: 'Mọi nhà máy' }, ...factoryChoices()] },
          {
            name: 'shippingType',
            label: 'Chứng chỉ',
            options: [
              { value: 'withCert', label: 'Có CC' },
              { value: 'noCert', label: 'Không CC' },
            ],
          },
        ])}
        <div class="k-bar align-items-center my-3">
          <h3 class="h6 m-0">Lô hàng <span class="text-danger">*</span></h3>
          ${busyButton('Tải lô đạt', loadLots, { look: 'btn btn-outline-primary', busy: 'Đang tải…' })}
          ${
            lots
              ? html`<span
                  >${row.selectedLots.length} lô đã
                  chọn${row.productType === 'Latex' ? nothing : ` · ${showNumber(total())} tấn`}${unweighed().length ? `, ${notCounted()}` : nothing}</span
                >`
              : nothing
          }
        </div>
        ${
          lots && buyer && codeKey(buyer) !== codeKey(row.customer)
            ? html`<p class="text-danger">⚠ Chỉ thị số này giao cho ${buyer}: xem lại số CTGH, khách hàng.</p>`
            : nothing
        }
        ${
          lots && unfit.length
            ? html`<p class="text-danger">
                ⚠ Container của chỉ thị này còn lô ${unfit.join(', ')}: chưa đạt, hoặc khác hạng, khác nhà máy đang
                chọn.
              </p>`
            : nothing
        }
        ${lotList()}
        <div class="mt-3">
          ${registerFields(form, [
            { name: 'quantity', label: 'Số lượng', kind: 'number', unit: 'tấn' },
            { name: 'lotNamePallet', label: 'Tên lô hàng pallet' },
            { name: 'lotNameLoose', label: 'Tên lô hàng rời' },
            { name: 'note', label: 'Ghi chú', width: 'full' },
          ])}
        </div>`,
    save: {
      label: '💾 Lưu',
      // Missing entries and a wrong sum refuse the save, doubts only ask; all of that comes before
      // the record is built.
      async run(dialog) {
        if (!row.orderNo.trim()) return warn('Vui lòng nhập số CTGH')
        if (!row.orderDate) return warn('Vui lòng chọn ngày')
        if (!row.customer.trim()) return warn('Vui lòng nhập khách hàng')
        if (!row.selectedLots.length) return warn('Vui lòng chọn ít nhất 1 lô')
        const weight = total()
        const quantity = row.quantity || 0
        // Tonnes must match the ticked lots when a certificate will state them: with lots of 32.5
        // t, 32.51 passes and 32.52 does not. The 1e-9 takes up binary rounding, as 1.01 - 1 comes
        // out slightly above 0.01.
        if (
          row.shippingType === 'withCert' &&
          row.productType !== 'Latex' &&
          !unweighed().length && // else the sum is not that of the delivery
          Math.abs(weight - quantity) > 0.01 + 1e-9
        )
          return warn(
            `Số lượng không khớp! Đã nhập: ${showNumber(quantity)} tấn, tổng KL lô chọn: ${showNumber(weight)} tấn`,
            'error',
          )
        // The second doubt arises when the weighed lots already use up the quantity: with 20 t
        // weighed and one lot unweighed, 20 asks and 25 does not, since 5 t remain for that lot.
        const doubt =
          !quantity && row.shippingType === 'withCert'
            ? 'Chưa ghi số lượng: khi cấp chứng chỉ sẽ cần.'
            : unweighed().length && quantity <= weight + 0.01 && `Số lượng ${showNumber(quantity)} tấn ${notCounted()}`
        if (doubt && !(await askOnce([doubt], row))) return false
        const texts = ['orderNo', 'customer', 'contract', 'lotNamePallet', 'lotNameLoose', 'note'] as const
        // Lots that no book weighs yet give what the others leave.
        const rest = (quantity - weight) / (unweighed().length || 1)
        // With 50 t ordered, 30 t weighed and two lots unweighed, each of the two gets 10 t. If
        // nothing is left for them, no shares are stored at all.
        const isShared = row.productType !== 'Latex' && (!unweighed().length || rest > 0.01)
        // Only changed fields go to correctOrder, so shares that no longer hold must be replaced
        // by an empty array; leaving the field out would pass on no change. Without earlier shares
        // nothing is added.
        const lotTons = isShared
          ? { lotTons: ticked().map((lot) => (lot.weight ? takes(lot) : rest)) }
          : stored?.lotTons && { lotTons: [] }
        // Later entries win: the numeric quantity replaces a null from the form, and trimmed texts
        // replace the typed ones.
        const record = {
          ...row,
          ...lotTons,
          quantity,
          ...Object.fromEntries(texts.map((key) => [key, row[key].trim()])),
        }
        // Starting values for a new order only. A correction never passes them, so it cannot set
        // the status or the certificate back.
        const first = { status: 'pending', certNo: '', certDate: '', certRecipient: '' }
        // For a new order each value is compared with undefined. For a stored one, only what
        // differs from the copy taken on opening remains.
        const changed = Object.entries(record).filter(
          ([field, value]) => !isEqual(value, stored?.[field as keyof ShippingOrder]),
        )
        if (!(await passesDeclaration(dialog, SHIPPING_ORDER_FIELDS, Object.fromEntries(changed)))) return false
        // A correction sends just the changed fields along with the opening copy; a new order
        // sends the full record.
        const saving = stored
          ? correctOrder(stored, Object.fromEntries(changed))
          : orders.save({ ...record, ...first }, undefined, 'Đã thêm chỉ thị giao hàng')
        // Throws again with a readable reason, so that run fails instead of ending as if the order
        // were saved.
        await saving.catch((error: unknown) => {
          throw new Error(`Lỗi lưu dữ liệu: ${reasonOf(error)}`)
        })
      },
    },
  })
}
