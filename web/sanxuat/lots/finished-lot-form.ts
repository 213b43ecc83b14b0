// The form of a finished lot: made by hand or out of the packing stage of a line record, and changed later.
import { html } from 'lit-html'
import { type Form, ModalForm } from '#components/forms/modal-form'
import { redraw } from '#components/screens'
import { lotSettled } from '#eudr/settled'
import { gradeKey, products } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import { capacityOf, lotBales, lotDay, lotWeight, regradedTo } from '#sanxuat/lots/core/finished-lots'
import { nextLotNumber, baleTypeOf, bookRead, loadLots, loadPackaging } from './lot-book'
import type { TypedLot } from './core/typed-lot'
import { codeOf, saveTypedLot } from './finished-lot-save'
import { SxPerm } from '#sanxuat/perm'
import { today } from '#utils/dates'
import { notify } from '#utils/notify'
import { round } from '#utils/numbers'
import type { Settled } from '#utils/documents/settled'
import { settledNow } from '#utils/documents/settled-now'
import { hasShipped, liveLot, productLabel } from './factory-lots'
import { baleTypeChoices, palletChoices, sourceChoices, wrapChoices, PACKING_DAY } from './finished-lot-fields'
import { getFactoryProducts } from '#sanxuat/page'

let form: Form | undefined
/** Of the open form: what was asked already. */
let asked = {}
let stored: FinishedLot | undefined
/** The lot has left, or was declared. */
let settled: Settled | undefined
/** Line records that the new lot comes from. */
let pending: readonly string[] = []

export const setSourceRecords = (lineRecords: readonly string[]) => void (pending = [...lineRecords])

/** A lot that was weighed gets its weight after that. */
function weigh(_: unknown, { bales, baleTypeId }: Partial<TypedLot>, { setValue }: Form) {
  const { baleWeight } = capacityOf(baleTypeOf(baleTypeId))
  if (bales && baleWeight) setValue('weight', round(bales * baleWeight, 2))
}

/** What the form suggested: a number that somebody typed stays. */
let suggested = ''
const suggest = ({ product, materialSource, day }: Partial<TypedLot>) =>
  (suggested = nextLotNumber(product, materialSource, Number((day || today()).slice(0, 4))))
/** Each product and source has numbers of its own. */
function renumber(_: unknown, typed: Partial<TypedLot>, { setValue }: Form) {
  if (!stored && typed.batchNM === suggested) setValue('batchNM', suggest(typed))
}

/** A grade that repeats the product follows it; other words are somebody's own. */
function regrade(_: unknown, typed: Partial<TypedLot>, form: Form) {
  renumber(_, typed, form)
  if (Object.hasOwn(products, gradeKey(typed.grade))) form.setValue('grade', typed.product)
}

const shippedLot = () => !!stored && hasShipped(stored)
const packing = {
  get disabled() {
    return shippedLot()
  },
  get hint() {
    return shippedLot() ? 'Lô đã xuất — không đổi được Bọc/Palet' : undefined
  },
}
const allGone = () => !!settled?.fields.includes('totalBales')
const declared = {
  get disabled() {
    return !!settled
  },
}
/** By number and source the laboratory finds a lot: who leads the packing corrects them. */
const isSampled = () => !!stored?.sampled && !SxPerm.can('donggoi', 'delete')
const SAMPLED = '🔒 Đã lấy mẫu: ghi nhầm thì nhờ quản đốc sửa'
/** Spreading would read the getters once. */
const withPacking = <Field extends object>(field: Field) =>
  Object.defineProperties(field, Object.getOwnPropertyDescriptors(packing)) as Field & typeof packing
const asDeclared = <Field extends object>(field: Field) =>
  Object.defineProperties(field, Object.getOwnPropertyDescriptors(declared)) as Field & typeof declared

const modal = ModalForm.create<Record<string, unknown>>('finishedLotModal', {
  titleConfig: { create: 'Tạo Lô Thành Phẩm', edit: 'Sửa Lô Thành Phẩm' },
  missing: 'Nhập đủ Ngày đóng gói, Sản phẩm, Số lô NM',
  failed: 'Lỗi lưu:',
  holds: PACKING_DAY,
  fields: [
    asDeclared({
      key: 'day',
      id: 'flPackDate',
      label: 'Ngày đóng gói',
      type: 'date' as const,
      required: true,
      // Numbers begin again each year: in January people still enter lots of December.
      onChange: renumber,
      get hint() {
        return settled && `🔒 Đã khoá — ${settled.by}`
      },
    }),
    asDeclared({
      key: 'product',
      id: 'flProduct',
      label: 'Sản phẩm',
      type: 'select' as const,
      required: true,
      onChange: regrade,
    }),
    {
      key: 'materialSource',
      id: 'flMaterialSource',
      label: 'Nguồn nguyên liệu',
      type: 'select',
      get disabled() {
        return !!settled || isSampled()
      },
      onChange: renumber,
    },
    {
      key: 'batchNM',
      id: 'flBatchNM',
      label: 'Số lô NM',
      required: true,
      get disabled() {
        return !!stored?.isRange || !!settled || isSampled()
      },
      get hint() {
        const code = codeOf(form?.data() ?? {}, stored)
        return html`Mã lô: <strong id="flCodePreview">${code || '—'}</strong>${
            !settled && isSampled() ? html`<br />${SAMPLED}` : ''
          }`
      },
      validate: (number) => !!stored?.isRange || /^\d+$/.test(number.trim()) || 'Số lô chỉ gồm chữ số',
    },
    asDeclared({
      key: 'baleTypeId',
      id: 'flBaleType',
      label: 'Loại bành',
      type: 'select' as const,
      full: true,
      onChange: weigh,
    }),
    {
      key: 'bales',
      id: 'flSoBanh',
      label: 'Số bành',
      type: 'number',
      decimals: 0,
      min: 0,
      onChange: weigh,
      get hint() {
        return stored?.hoBanh && 'Bành bớt ra không trở về hồ. Muốn đóng lại: ↩ Hoàn tác lấp, hoặc xóa lô.'
      },
      get disabled() {
        return allGone()
      },
    },
    {
      key: 'weight',
      id: 'flWeight',
      label: 'Khối lượng',
      type: 'number',
      unit: 'kg',
      decimals: 2,
      amount: true,
      min: 0,
      usual: [0, 25_000],
      get disabled() {
        return allGone()
      },
    },
    withPacking({ key: 'wrapTypeId', id: 'flWrapType', label: 'Bọc', type: 'select' as const }),
    withPacking({ key: 'palletTypeId', id: 'flPalletType', label: 'Palet', type: 'select' as const }),
    asDeclared({ key: 'grade', id: 'flGrade', label: 'Cấp hạng' }),
    { key: 'viTriKho', id: 'flViTriKho', label: 'Vị trí kho' },
    { key: 'notes', id: 'flNotes', label: 'Ghi chú', type: 'textarea', rows: 2, full: true },
  ],
  onChange: redraw,
  onOpen: (_record, _id, opened) => {
    form = opened
    asked = {}
    redraw()
  },
  onSave: (typed) => saveTypedLot(typed as unknown as TypedLot, { stored, settled, pending, asked }),
  onClose: () => {
    form = undefined
    pending = []
  },
})

/** Without an id for a new lot, of which something may be known. */
export async function openLotModal(id?: string, known: Partial<TypedLot> = {}) {
  try {
    // A number may not be suggested, nor a lot changed, from an old book.
    await Promise.all([bookRead || loadLots(), loadPackaging()])
  } catch (error) {
    console.error('[lots]', error)
    return notify('Chưa đọc được Sổ Lô Thành Phẩm. Kiểm tra mạng rồi thử lại.', 'error')
  }
  const lot = id ? liveLot(id) : undefined
  if (id && !lot) return notify('Không tìm thấy lô', 'error')
  try {
    settled = lot && (await settledNow(lotSettled, lot))
  } catch {
    return notify('Chưa biết lô đã xuất hay đã khai chưa. Kiểm tra mạng rồi thử lại.', 'error')
  }
  stored = lot
  const made: string[] = [...getFactoryProducts()]
  const { product = made[0] ?? '', materialSource: own } = lot ?? known
  if (product && !made.includes(product)) made.unshift(product)
  // Latex that failed its grade leaves as one that is otherwise made of coagulum.
  const regraded = lot ? regradedTo(lot) : ''
  if (regraded && !made.includes(regraded)) made.push(regraded)
  modal.setFieldOptions(
    'product',
    made.map((value) => ({
      value,
      label: value === regraded ? `${productLabel(value)} (hạng theo Phòng QLCL)` : productLabel(value),
    })),
  )
  const sources = sourceChoices()
  if (own && !sources.some(({ value }) => value === own)) sources.unshift({ value: own, label: own })
  modal.setFieldOptions('materialSource', sources)
  modal.setFieldOptions('baleTypeId', baleTypeChoices(lot?.baleTypeId))
  modal.setFieldOptions('wrapTypeId', wrapChoices(lot?.wrapTypeId))
  modal.setFieldOptions('palletTypeId', palletChoices(lot?.palletTypeId))
  pending = [] // of a form that never came
  const materialSource = own || sources[0]?.value || ''
  const { baleWeight } = capacityOf(baleTypeOf(known.baleTypeId))
  const empty = { baleTypeId: '', wrapTypeId: '', palletTypeId: '', grade: '', viTriKho: '', notes: '' }
  modal.open(
    lot
      ? {
          ...empty,
          ...lot,
          day: lotDay(lot),
          product,
          materialSource,
          batchNM: String(lot.batchNM ?? ''),
          bales: lotBales(lot),
          weight: lotWeight(lot) || null,
        }
      : {
          ...empty,
          ...known,
          day: today(),
          product,
          materialSource,
          batchNM: suggest({ product, materialSource }),
          weight: known.bales && baleWeight ? round(known.bales * baleWeight, 2) : null,
        },
  )
}
export const saveLot = () => form?.save()
export const closeLotModal = () => form?.close()
