// The forms and tables of bale, wrap and pallet types.
import { me } from '#utils/me'
import { changedFields } from '#utils/together/merged-members'
import { html } from 'lit-html'
import { type Form, type FormField, ModalForm } from '#components/forms/modal-form'
import { redraw } from '#components/screens'
import { BALE_TYPE_FIELDS, type BaleType, type PackingType } from '#records/packaging'
import type { LabList } from '#chatluong/frame/lists'
import { baleList, lotWeightTon, palletList, wrapList } from './packing-types'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { codeKey } from '#utils/text'
import { type CatalogTable, statusText } from './catalog-table'

const user = () => me.id || null

/**
 * This field, `code` and `name` are shared by all three forms, so a change here reaches each of
 * them.
 */
const status: FormField = {
  key: 'status',
  label: 'Trạng thái',
  type: 'select',
  defaultValue: 'active',
  options: [
    { value: 'active', label: 'Sử dụng' },
    { value: 'inactive', label: 'Ngừng' },
  ],
}
const code: FormField = { key: 'code', label: 'Mã', required: true }
const name: FormField = { key: 'name', label: 'Tên', required: true }

/**
 * Serves adding and editing alike: with an `id` it changes that record, without one it adds a new
 * one. `shown` is the record as the form displayed it. Texts are trimmed before anything is
 * compared or stored.
 */
async function save(list: LabList<any>, typed: Record<string, unknown>, id: string | undefined, shown: object = {}) {
  const record = Object.fromEntries(
    Object.entries(typed).map(([key, value]) => [key, typeof value === 'string' ? value.trim() : value]),
  )
  const key = codeKey(record.code)
  // Looks for a twin only if the code was changed. Otherwise a record would be found as its own
  // twin, and no edit could be saved.
  const twin = key !== codeKey((shown as PackingType).code) && list.rows.find((one) => codeKey(one.code) === key)
  if (twin) throw new Error(`Đã có mã ${twin.code} (${twin.name ?? ''}).`)
  // An edit sends just the fields that differ from what the form showed, so a field that a
  // colleague changed meanwhile is not put back to its old value. `createdBy` is written only when
  // adding.
  if (id) await list.save({ ...changedFields(record, shown), updatedBy: user() }, id, 'Cập nhật thành công!', shown)
  else await list.save({ ...record, updatedBy: user(), createdBy: user() }, undefined, 'Thêm thành công!')
}

/**
 * Gives true or the message to show. NaN is not greater than 0 and so gets the message too.
 */
const positive = (value: number) => value > 0 || 'Phải lớn hơn 0'
/**
 * 36 passes, while 2.5 and 0 are refused.
 */
const whole = (value: number) => (value > 0 && Number.isInteger(value)) || 'Phải là số nguyên lớn hơn 0'

/**
 * The form opened last, set in `onOpen`; before that `previews` reckons with zeros and shows
 * blanks.
 */
let typing: Form | undefined

/** Weights of a package and a lot while the form is filled in; '' where a number is missing. */
function previews() {
  const { baleWeight = 0, balesPerPackage = 0, packagesPerLot = 0 } = typing?.data() ?? {}
  // What is being typed has not been validated yet, so a fraction is cut off: 35 kg and 36.9 bales
  // give 35 × 36 = 1260 kg. An empty field counts as 0 and leaves the result blank.
  const [bale, bales, packages] = [number(baleWeight), Math.trunc(number(balesPerPackage)), number(packagesPerLot)]
  const lot = lotWeightTon(bale, bales, Math.trunc(packages))
  return { package: bale * bales ? showNumber(bale * bales, 2) : '', lot: lot ? showNumber(lot, 3) : '' }
}

const baleForm = ModalForm.create<BaleType>('baleType', {
  holds: BALE_TYPE_FIELDS,
  titleConfig: { create: 'Thêm Loại Bành', edit: 'Chỉnh Sửa Loại Bành' },
  missing: 'Vui lòng nhập đầy đủ thông tin',
  fields: [
    code,
    name,
    { key: 'baleWeight', label: 'KL bành', type: 'number', unit: 'kg', required: true, validate: positive },
    { key: 'balesPerPackage', label: 'Bành / kiện', type: 'number', required: true, validate: whole },
    { key: 'packagesPerLot', label: 'Kiện / lô', type: 'number', required: true, validate: whole },
    status,
    {
      key: 'weights',
      type: 'custom',
      // A getter, so that each reading reckons the weights from what is typed by then. It must not
      // be read while this module is still loading, as `number` is defined further down.
      get html() {
        const { package: kg, lot } = previews()
        return html`<dl class="k-facts" id="baleTypePreview">
          <dt>KL kiện</dt>
          <dd><output id="baleTypePackageWeight">${kg}</output>${kg && ' kg'}</dd>
          <dt>KL lô</dt>
          <dd><output id="baleTypeLotWeight">${lot}</output>${lot && ' tấn'}</dd>
        </dl>`
      },
    },
  ],
  onChange: redraw,
  onOpen(_record, _id, opened) {
    // Kept before redrawing, because the drawing takes the typed values from it.
    typing = opened
    redraw()
  },
  onSave: (typed, id, shown) => save(baleList, typed, id, shown),
})

/**
 * Wraps and pallets differ only in their noun and list; both save through the same check for
 * twins.
 */
const plainForm = (id: string, noun: string, list: LabList<PackingType>) =>
  ModalForm.create<PackingType>(id, {
    titleConfig: { create: `Thêm Loại ${noun}`, edit: `Chỉnh Sửa Loại ${noun}` },
    missing: 'Vui lòng nhập Mã và Tên',
    fields: [code, name, { key: 'description', label: 'Mô tả', full: true }, status],
    onSave: (typed, key, shown) => save(list, typed, key, shown),
  })
const wrapForm = plainForm('wrapType', 'Bọc', wrapList)
const palletForm = plainForm('palletType', 'Palet', palletList)

/**
 * Missing values and text that is no number become 0, so the products below are never NaN because
 * of them.
 */
const number = (value: unknown) => Number(value) || 0
/**
 * A zero is shown as a dash, which also covers figures that are missing.
 */
const shown = (value: number, decimals?: number) => (value ? showNumber(value, decimals) : '-')
const perPackage = (row: BaleType) => number(row.baleWeight) * number(row.balesPerPackage)

export const baleTable: CatalogTable<BaleType> = {
  title: 'Loại bành',
  list: baleList,
  add: 'Thêm loại bành',
  // A call without a row opens the form for adding. For editing it gets a copy, so setting a field
  // there does not touch the row in the list.
  open: (row) => baleForm.open(row && { ...row }),
  removing: 'Xóa loại bành này?',
  empty: 'Chưa có loại bành nào',
  nameOf: (row) => row.name ?? row.code,
  columns: [
    { label: 'Mã', show: (row) => row.code },
    { label: 'Tên', show: (row) => row.name },
    { label: 'KL bành (kg)', number: true, show: (row) => shown(number(row.baleWeight), 2) },
    { label: 'Bành/kiện', number: true, show: (row) => shown(number(row.balesPerPackage)) },
    { label: 'Kiện/lô', number: true, show: (row) => shown(number(row.packagesPerLot)) },
    { label: 'KL kiện (kg)', number: true, show: (row) => shown(perPackage(row), 2) },
    {
      label: 'KL lô (tấn)',
      number: true,
      // Rounded to two decimals here, while the form's preview shows three.
      show: (row) =>
        shown(lotWeightTon(number(row.baleWeight), number(row.balesPerPackage), number(row.packagesPerLot)), 2),
    },
    { label: 'Trạng thái', show: (row) => statusText(row.status) },
  ],
}

/**
 * Takes the form as an argument, because each table must open the one that saves into its own
 * list.
 */
const plainTable = (
  noun: string,
  list: LabList<PackingType>,
  form: { open: (row?: PackingType) => void },
): CatalogTable<PackingType & { description?: string }> => ({
  title: `Loại ${noun}`,
  list,
  add: `Thêm loại ${noun}`,
  open: (row) => form.open(row && { ...row }),
  removing: `Xóa loại ${noun} này?`,
  empty: `Chưa có loại ${noun} nào`,
  nameOf: (row) => row.name ?? row.code,
  columns: [
    { label: 'Mã', show: (row) => row.code },
    { label: 'Tên', show: (row) => row.name },
    { label: 'Mô tả', show: (row) => row.description || '-', long: true },
    { label: 'Trạng thái', show: (row) => statusText(row.status) },
  ],
})
export const wrapTable = plainTable('bọc', wrapList, wrapForm)
export const palletTable = plainTable('palet', palletList, palletForm)

// A redraw is all the calculation needs, since `previews` works out the weights while the form is
// drawn.
publish({ calcBaleTypePreview: redraw })
