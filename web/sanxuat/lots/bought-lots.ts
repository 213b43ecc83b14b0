// Lots that were bought in finished: one, or a run of consecutive numbers, as one record of the book.
import { html } from 'lit-html'
import { askOnce } from '#components/dialog'
import { type Form, ModalForm } from '#components/forms/modal-form'
import { redraw } from '#components/screens'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { logChange } from '#sanxuat/audit'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { capacityOf, lotBales, lotCode, lotDay, lotGrade, lotYear, makeLotCode } from '#sanxuat/lots/core/finished-lots'
import { isTwin, sharesNumbers, twinText } from '#sanxuat/lots/core/known-by'
import { boughtIn } from '#sanxuat/lots/core/lot-ranges'
import { me } from '#utils/me'
import { baleTypeOf, catalogs, loadPackaging, loadWarehouses, suffixOf } from './lot-book'
import { SxPerm } from '#sanxuat/perm'
import { collection, db, doc, serverTimestamp, setDoc } from '#utils/db'
import { showDay, today } from '#utils/dates'
import { whenSent } from '#utils/network'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { compareText } from '#utils/text'
import { whenSaved } from '#utils/documents/when-saved'
import { sampledEarlier } from './earlier-samples'
import { getLots, loadFinishedLots, offeredGrades } from './factory-lots'
import {
  baleTypeChoices,
  nameOfType,
  palletChoices,
  sourceChoices,
  wrapChoices,
  PACKING_DAY,
} from './finished-lot-fields'
import { changed } from '#utils/news'

/** "200 đến 2009" for 209: that many lots are not bought at once. */
const MOST_LOTS = 400
const USUAL_LOTS = 40

let form: Form | undefined
/** Of the open form: what was asked already. */
let asked = {}
let warehouses: readonly { id: string; name: string }[] = []
const BACKWARDS = 'Đến lô phải ≥ Từ lô'
const HINT = 'Chọn Loại bành + nhập Từ/Đến lô để tự tính số bành & khối lượng.'
let hint = HINT

const numbers = ({ from, to }: Record<string, unknown>) => [wholeNumber(from), wholeNumber(to)] as const

/** Why the laboratory could not tell these lots from others in the book, as far as they are typed. */
function taken(data: Record<string, any> = form?.data() ?? {}): string {
  const [first, last] = numbers(data)
  if (!first || last < first) return ''
  const lot = {
    factory: modules.currentFactory,
    product: data.grade,
    materialSource: data.source,
    batchNM: String(first),
    toBatchNM: String(last),
    productionDate: data.day,
    origin: 'external',
  } as FinishedLot
  const other = getLots().find((one) => sharesNumbers(one, lot) && isTwin(one, lot))
  return other ? twinText(other, lot) : ''
}

/** Bales and weight follow the numbers and the bale type. */
export function extRecalc() {
  if (!form) return
  const data = form.data()
  const found = boughtIn(...numbers(data), baleTypeOf(data.baleTypeId))
  form.setValue('bales', found?.bales ?? null)
  form.setValue('weight', found?.weight ?? null)
  hint = found
    ? `${found.lots} lô × ${found.capacity} bành/lô × ${showNumber(found.baleWeight)} kg/bành = ${showNumber(found.bales)} bành · ${showNumber(found.weight)} kg`
    : HINT
  redraw()
}

async function write(data: Record<string, any>) {
  if (!SxPerm.guard('donggoi', 'create', null, 'Bạn không có quyền nhập lô')) return false
  const [first, last] = numbers(data)
  const type = baleTypeOf(data.baleTypeId)
  const refuse = (problem: string) => {
    notify(problem, 'error')
    return false
  }
  if (!data.grade || !type || !first || !last || !data.day) return refuse('Nhập đủ: Hạng, Loại bành, Từ/Đến lô, Ngày')
  if (last < first) return refuse(BACKWARDS)
  if (!(data.weight > 0)) return refuse('Chưa tính được khối lượng — kiểm tra Loại bành đã có KL/bành chưa')
  const count = last - first + 1
  if (count > MOST_LOTS)
    return refuse(`${showNumber(count)} lô: mỗi lần nhập nhiều nhất ${MOST_LOTS}. Xem lại Từ/Đến lô`)
  const { bales } = data
  if (!bales) return refuse('Nhập số bành')
  const planned = boughtIn(first, last, type)
  const twins = getLots().filter(
    (lot) =>
      lot.origin === 'external' &&
      lot.factory === modules.currentFactory &&
      lotGrade(lot) === data.grade &&
      lot.materialSource === data.source &&
      lotYear(lot) === Number(data.day.slice(0, 4)) &&
      Number(lot.fromBatchNM ?? lot.batchNM) <= last &&
      Number(lot.toBatchNM ?? lot.batchNM) >= first,
  )
  const suffix = suffixOf(data.source)
  const code = makeLotCode(first, last, suffix)
  const lot = {
    factory: modules.currentFactory ?? '',
    product: data.grade,
    grade: data.grade,
    materialSource: data.source,
    materialSuffix: suffix,
    fromBatchNM: String(first),
    toBatchNM: String(last),
    batchNM: String(first),
    code,
    lotCode: code,
    isRange: first !== last,
    baleTypeId: type.id,
    baleTypeName: type.name ?? '',
    baleWeight: capacityOf(type).baleWeight,
    balesPerPackage: capacityOf(type).perPackage,
    packagesPerLot: capacityOf(type).packages,
    wrapTypeId: data.wrapTypeId,
    wrapTypeName: nameOfType(catalogs.wrapTypes, data.wrapTypeId),
    palletTypeId: data.palletTypeId,
    palletTypeName: nameOfType(catalogs.palletTypes, data.palletTypeId),
    totalBales: bales,
    soBanh: bales,
    totalWeight: data.weight,
    weightKg: data.weight,
    productionDate: data.day,
    packDate: data.day,
    year: Number(data.day.slice(0, 4)),
    viTriKho: warehouses.find(({ id }) => id === data.warehouseId)?.name ?? '',
    warehouseId: data.warehouseId,
    origin: 'external',
    source: 'nhap_ngoai',
    status: 'packed',
    notes: data.notes.trim(),
  }
  const doubts = [
    ...twins.map(
      (lot) => `Đã nhập lô ${lotCode(lot)} (${showNumber(lotBales(lot))} bành) ngày ${showDay(lotDay(lot))}`,
    ),
    count > USUAL_LOTS && `Nhập ${showNumber(count)} lô, ${showNumber(data.weight, 0)} kg vào kho`,
    planned && bales > planned.bales && `${showNumber(bales)} bành, mà ${count} lô đủ là ${showNumber(planned.bales)}`,
    planned?.baleWeight &&
      Math.abs(data.weight / (bales * planned.baleWeight) - 1) > 0.1 &&
      `${showNumber(data.weight)} kg cho ${showNumber(bales)} bành ${showNumber(planned.baleWeight)} kg`,
    await sampledEarlier(lot as FinishedLot),
  ].filter((doubt) => !!doubt) as string[]
  if (!(await askOnce(doubts, asked))) return false
  const place = doc(collection(db, FINISHED_LOTS))
  const [at, by] = [serverTimestamp(), me.id]
  const arrived = await whenSaved(
    setDoc.later(place, { ...lot, createdAt: at, createdBy: by, updatedAt: at, updatedBy: by }),
  )
  void logChange('create', FINISHED_LOTS, place.id, null, lot)
  notify(
    arrived ? `Đã nhập lô ngoài ${code} vào kho.` : `Lô ngoài ${code} đã lưu trên máy, sẽ gửi ${whenSent()}.`,
    arrived ? 'success' : 'info',
  )
  if (arrived) void loadFinishedLots()
  changed('boughtLots')
}

declare module '#utils/news' {
  interface News {
    /** A lot of somebody else came into the warehouse. */
    boughtLots: void
  }
}

const wholeLot = (value: string) => /^\d{1,6}$/.test(value.trim()) || 'Số lô chỉ gồm chữ số'
/** Backwards there are no bales to reckon, and their empty field would be all that the form complains of. */
const lastLot = (value: string, data: Record<string, unknown>) => {
  const [first, last] = numbers(data)
  if (first && last && last < first) return BACKWARDS
  return taken(data) ? 'Trùng lô đã có' : wholeLot(value)
}

const modal = ModalForm.create<Record<string, unknown>>('extLotModal', {
  titleConfig: { create: 'Nhập lô ngoài vào kho', edit: 'Nhập lô ngoài vào kho' },
  missing: 'Nhập đủ: Hạng, Loại bành, Từ/Đến lô, Ngày',
  failed: 'Lỗi nhập lô:',
  holds: PACKING_DAY,
  saveLabel: '📥 Nhập vào kho',
  fields: [
    { key: 'grade', id: 'ext_grade', label: 'Hạng', type: 'select', required: true },
    { key: 'source', id: 'ext_src', label: 'Nguồn nguyên liệu', type: 'select' },
    { key: 'from', id: 'ext_fromNM', label: 'Từ lô', required: true, validate: wholeLot, onChange: extRecalc },
    {
      key: 'to',
      id: 'ext_toNM',
      label: 'Đến lô',
      required: true,
      validate: lastLot,
      onChange: extRecalc,
      get hint() {
        return taken() && html`<span class="text-danger">⚠ ${taken()}</span>`
      },
    },
    {
      key: 'baleTypeId',
      id: 'ext_bale',
      label: 'Loại bành',
      type: 'select',
      required: true,
      full: true,
      onChange: extRecalc,
    },
    { key: 'bales', id: 'ext_soBanh', label: 'Số bành', type: 'number', decimals: 0, required: true },
    {
      key: 'weight',
      id: 'ext_weight',
      label: 'Khối lượng',
      type: 'number',
      unit: 'kg',
      decimals: 2,
      amount: true,
      min: 0,
      get hint() {
        return hint
      },
    },
    { key: 'wrapTypeId', id: 'ext_wrap', label: 'Bọc', type: 'select' },
    { key: 'palletTypeId', id: 'ext_pallet', label: 'Palet', type: 'select' },
    { key: 'warehouseId', id: 'ext_wh', label: 'Kho', type: 'select' },
    { key: 'day', id: 'ext_date', label: 'Ngày', type: 'date', required: true },
    { key: 'notes', id: 'ext_note', label: 'Ghi chú', full: true },
  ],
  onOpen(_record, _id, opened) {
    form = opened
    asked = {}
  },
  onChange: redraw,
  onSave: write,
  onClose: () => void (form = undefined),
})

/** Of the last purchase: the first of the list is the company's own. */
const lastSource = () =>
  getLots()
    .filter(({ origin, deletedAt }) => origin === 'external' && !deletedAt)
    .sort((one, other) => compareText(lotDay(other), lotDay(one)))[0]?.materialSource

export async function openBoughtLots() {
  if (!SxPerm.guard('donggoi', 'create', null, 'Bạn không có quyền nhập lô')) return
  const [grades, stored] = await Promise.all([offeredGrades(), loadWarehouses(), loadPackaging()]).catch(
    (error: unknown) => {
      console.error('[lots]', error)
      notify('Chưa đọc được danh mục kho và loại bành. Kiểm tra mạng rồi thử lại.', 'error')
      return []
    },
  )
  if (!grades || !stored) return
  warehouses = stored
  hint = HINT
  modal.setFieldOptions(
    'grade',
    grades.map(({ code, name }) => ({ value: code, label: name })),
  )
  modal.setFieldOptions('source', sourceChoices())
  modal.setFieldOptions('baleTypeId', baleTypeChoices())
  modal.setFieldOptions('wrapTypeId', wrapChoices())
  modal.setFieldOptions('palletTypeId', palletChoices())
  modal.setFieldOptions('warehouseId', [
    { value: '', label: '— Kho —' },
    ...warehouses.map(({ id, name }) => ({ value: id, label: name, data: { name } })),
  ])
  modal.open({
    grade: grades[0]?.code,
    source: lastSource() ?? catalogs.sources[0]?.id,
    day: today(),
    ...Object.fromEntries(
      ['from', 'to', 'baleTypeId', 'wrapTypeId', 'palletTypeId', 'warehouseId', 'notes'].map((key) => [key, '']),
    ),
  })
}
export const saveExternalLot = () => form?.save()
export const closeExtLotModal = () => form?.close()
