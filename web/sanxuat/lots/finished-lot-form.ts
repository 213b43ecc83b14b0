// The form of a finished lot: made by hand or out of the packing stage of a line record, and changed later.
import { html } from 'lit-html'
import { askOnce } from '#components/dialog'
import { type Form, ModalForm } from '#components/forms/modal-form'
import { drawNow, redraw } from '#components/screens'
import { lotSettled } from '#eudr/settled'
import { gradeKey, products } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { logChange } from '#sanxuat/audit'
import {
  capacityOf,
  lotBales,
  lotDay,
  lotNumber,
  lotWeight,
  makeLotCode,
  regradedTo,
  renumberedBy,
  yearAfter,
} from '#sanxuat/lots/core/finished-lots'
import { twinText } from '#sanxuat/lots/core/known-by'
import { me } from '#utils/me'
import { sampledEarlier } from './earlier-samples'
import { nextLotNumber, baleTypeOf, bookRead, catalogs, doubleOf, loadLots, loadPackaging } from './lot-book'
import { farNumber, suffixOf, takeNumbers } from './lot-book'
import { balesAfter } from './bales-of-tanks'
import { balesOfRecords, missingOrigin } from './rubber-source'
import { mineStays } from '#utils/together/both-told'
import { SxPerm } from '#sanxuat/perm'
import { collection, db, doc, serverTimestamp } from '#utils/db'
import { today } from '#utils/dates'
import { modules } from '#utils/modules'
import { reasonOf } from '#utils/reason'
import { notify } from '#utils/notify'
import { round, showNumber } from '#utils/numbers'
import { type Settled, withoutSettled } from '#utils/documents/settled'
import { settledNow } from '#utils/documents/settled-now'
import { lotBookState, hasShipped, liveLot, loadFinishedLots, productLabel } from './factory-lots'
import {
  baleTypeChoices,
  nameOfType,
  palletChoices,
  sourceChoices,
  wrapChoices,
  PACKING_DAY,
} from './finished-lot-fields'
import { getFactoryProducts } from '#sanxuat/page'
import { EudrBales } from '#eudr/lots/bales'

let form: Form | undefined
/** Of the open form: what was asked already. */
let asked = {}
let stored: FinishedLot | undefined
/** The lot has left, or was declared. */
let settled: Settled | undefined
/** Line records that the new lot comes from. */
let pending: readonly string[] = []

export const setSourceRecords = (lineRecords: readonly string[]) => void (pending = [...lineRecords])
/** The code is part of the form, which draws what it holds. */
export const updateLotCodePreview = redraw

interface Typed {
  day: string
  product: string
  materialSource: string
  batchNM: string
  grade: string
  bales: number | null
  weight: number | null
  baleTypeId: string
  wrapTypeId: string
  palletTypeId: string
  viTriKho: string
  notes: string
}

function codeOf({ batchNM = '', materialSource = '' }: Partial<Typed>) {
  const suffix = suffixOf(materialSource)
  if (stored?.isRange) return makeLotCode(stored.fromBatchNM ?? '', stored.toBatchNM, suffix)
  return makeLotCode(batchNM.trim(), undefined, suffix)
}

function fieldsOf(typed: Typed) {
  const { day, bales, weight, baleTypeId, wrapTypeId, palletTypeId } = typed
  const type = baleTypeOf(baleTypeId)
  // A type that the catalog has lost: the lot still knows how it was packed.
  const same = !type && !!baleTypeId && baleTypeId === stored?.baleTypeId ? stored : undefined
  const lost = (id: string, before?: string, name = '') => (id && id === before ? name : '')
  const { perPackage, packages, baleWeight } = capacityOf(type ?? same)
  const code = codeOf(typed)
  return {
    factory: stored?.factory || modules.currentFactory || '',
    product: typed.product,
    batchNM: typed.batchNM,
    materialSource: typed.materialSource,
    materialSuffix: suffixOf(typed.materialSource),
    code,
    lotCode: code,
    productionDate: day,
    packDate: day,
    year: yearAfter(stored, day),
    totalBales: bales,
    soBanh: bales,
    totalWeight: weight,
    weightKg: weight,
    baleTypeId,
    baleTypeName: type?.name ?? same?.baleTypeName ?? '',
    balesPerPackage: perPackage,
    packagesPerLot: packages,
    baleWeight: baleWeight || (weight && bales ? round(weight / bales, 2) : 0),
    wrapTypeId,
    wrapTypeName:
      nameOfType(catalogs.wrapTypes, wrapTypeId) || lost(wrapTypeId, stored?.wrapTypeId, stored?.wrapTypeName),
    palletTypeId,
    palletTypeName:
      nameOfType(catalogs.palletTypes, palletTypeId) ||
      lost(palletTypeId, stored?.palletTypeId, stored?.palletTypeName),
    grade: typed.grade.trim(),
    viTriKho: typed.viTriKho.trim(),
    notes: typed.notes.trim(),
    // A lot that was shipped or bought in stays so.
    status: stored?.status || 'packed',
    source: stored?.source || 'sanxuat',
  }
}

const plain = (value: unknown) => JSON.stringify(value ?? '')
/** Only what was changed is written: somebody else may have filled up the lot meanwhile. */
const changes = (now: Record<string, unknown>, before: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(now).filter(([name, value]) => plain(value) !== plain(before[name])))

/** A lot out of line records knows its gardens, and its bales are no longer left in the tanks. */
async function sourceOf({ totalBales, product, grade, materialSource }: ReturnType<typeof fieldsOf>) {
  if (!pending.length) return {}
  const sourceLineRecordIds = [...pending]
  const [origin, hoBanh] = await Promise.all([
    missingOrigin({ product, grade, materialSource, sourceLineRecordIds }),
    balesOfRecords(sourceLineRecordIds, totalBales ?? 0),
  ])
  return { ...origin, hoBanh, sourceLineRecordIds }
}

/** A number far from the others, or a count or a weight that does not go with the bale type: 1.440 bales for 144. */
function doubtsOf({ bales, weight, baleTypeId, batchNM, product, materialSource, day }: Typed) {
  const number = Number(batchNM)
  const far =
    stored && lotNumber(stored) === number
      ? renumberedBy(day, stored)
      : farNumber(number, product, materialSource, yearAfter(stored, day))
  const { lot: capacity, baleWeight } = capacityOf(baleTypeOf(baleTypeId))
  if (stored?.isRange || (stored && bales === lotBales(stored) && weight === lotWeight(stored)))
    return [far].filter(Boolean)
  if (!bales) return [far, weight ? `${showNumber(weight)} kg mà chưa có số bành` : ''].filter(Boolean)
  const off = weight && baleWeight ? Math.abs(weight / (bales * baleWeight) - 1) : 0
  const more = stored?.sampled ? bales - (lotBales(stored) ?? bales) : 0
  return [
    far,
    more > 0 ? `Lô đã lấy mẫu: ${showNumber(more)} bành thêm vào chưa được kiểm nghiệm` : '',
    capacity && bales > capacity ? `${showNumber(bales)} bành, mà một lô đủ là ${showNumber(capacity)}` : '',
    off > 0.1 ? `${showNumber(weight)} kg cho ${showNumber(bales)} bành ${showNumber(baleWeight)} kg` : '',
  ].filter(Boolean)
}

const shared = { totalWeight: 'Khối lượng', grade: 'Cấp hạng', viTriKho: 'Vị trí kho', notes: 'Ghi chú' }
/** Where somebody else has written something else since the form was opened. */
function enteredByBoth(current: object, shown: object, mine: object): string[] {
  const text = (one: object, name: string) => String((one as Record<string, unknown>)[name] ?? '')
  return Object.entries(shared).flatMap(([name, label]) => {
    const theirs = text(current, name)
    const isNews = name in mine && ![shown, mine].some((one) => text(one, name) === theirs)
    return isNews ? `${label} “${theirs}”` : []
  })
}

async function write(data: Record<string, any>) {
  const typed = { ...(data as Typed), batchNM: stored?.isRange ? String(stored.batchNM) : numberOf(data.batchNM) }
  const lot = stored
  if (!SxPerm.guard('donggoi', lot ? 'edit' : 'create')) return false
  if (!lot && typed.bales && !typed.weight) {
    notify('Chọn loại bành, hoặc nhập khối lượng: lô chưa có khối lượng', 'error')
    return false
  }
  const now = fieldsOf(typed)
  const early = lot ? '' : await sampledEarlier(now as unknown as FinishedLot)
  if (!(await askOnce([...doubtsOf(typed), ...(early ? [early] : [])], asked))) return false
  const { factory, product, materialSource, year, code } = now
  const data_ = lot ? changes(withoutSettled(now, lot, settled), lot as unknown as Record<string, unknown>) : now
  const renamed = !lot || ['code', 'product', 'year'].some((name) => name in data_)
  const place = lot ? doc(db, FINISHED_LOTS, lot.id) : doc(collection(db, FINISHED_LOTS))
  const series = { factory, product, materialSource, year }
  const count = lot ? 0 : 1
  const source = lot ? {} : await sourceOf(now)

  // Thrown, so that a refused lot takes no number.
  let refused = ''
  let both: string[] = []
  const refuse = (why: string): never => {
    refused = why
    throw new Error(why)
  }
  const entered = lot ? undefined : { ...now, pending: [...pending] }
  const id = await takeNumbers(series, { count, start: lotNumber(now), entered }, async (transaction) => {
    const twin = renamed && (await doubleOf({ ...now, id: place.id }))
    if (twin) refuse(twin.deletedAt ? twinText(twin, now) : `Lô "${code}" đã tồn tại trong năm ${year}`)
    const stamps = { updatedAt: serverTimestamp(), updatedBy: me.id }
    if (!lot) {
      transaction.set(place, { ...now, ...source, createdAt: serverTimestamp(), createdBy: me.id, ...stamps })
      return place.id
    }
    const current = (await transaction.get(place)).data() as FinishedLot | undefined
    if (!current || current.deletedAt) return refuse('Lô này vừa bị xóa.')
    if ('totalBales' in data_ && lotBales(current) !== lotBales(lot))
      refuse(`Lô vừa được máy khác sửa: nay có ${lotBales(current) ?? 0} bành. Đóng rồi mở lại để sửa tiếp.`)
    both = enteredByBoth(current, lot, data_)
    const counted = 'totalBales' in data_ && current.hoBanh
    const hoBanh = counted && (await balesAfter(transaction, current, typed.bales ?? 0))
    transaction.update(place, { ...data_, ...(hoBanh && { hoBanh }), ...stamps })
    return place.id
  }).catch((error: unknown) => {
    if (!refused) throw error
    refused = reasonOf(error)
    return ''
  })
  if (refused) {
    notify(refused, 'error')
    return false
  }
  void logChange(lot ? 'update' : 'create', FINISHED_LOTS, id, lot ?? null, data_)
  // Lots that were packed have packages already; those of others are made with their labels.
  if (lot?.packedTrolleys?.length && 'totalBales' in data_)
    await EudrBales.generateForLot({ ...lot, ...data_ } as FinishedLot, { added: [] }).catch((error: unknown) =>
      console.error('[packages]', error),
    )
  if (both.length) notify(mineStays(both), 'warning')
  else notify(lot ? 'Cập nhật lô thành phẩm thành công!' : `Tạo lô thành phẩm "${code}" thành công!`, 'success')
  lotBookState.made = lot ? '' : id
  void loadFinishedLots().then(() => {
    drawNow()
    document.querySelector('#finishedLotsBody .table-active')?.scrollIntoView({ block: 'center' })
  })
}

/** "055" is lot 55. */
const numberOf = (typed: unknown) =>
  String(typed)
    .trim()
    .replace(/^0+(?=\d)/, '')

/** A lot that was weighed gets its weight after that. */
function weigh(_: unknown, { bales, baleTypeId }: Partial<Typed>, { setValue }: Form) {
  const { baleWeight } = capacityOf(baleTypeOf(baleTypeId))
  if (bales && baleWeight) setValue('weight', round(bales * baleWeight, 2))
}

/** What the form suggested: a number that somebody typed stays. */
let suggested = ''
const suggest = ({ product, materialSource, day }: Partial<Typed>) =>
  (suggested = nextLotNumber(product, materialSource, Number((day || today()).slice(0, 4))))
/** Each product and source has numbers of its own. */
function renumber(_: unknown, typed: Partial<Typed>, { setValue }: Form) {
  if (!stored && typed.batchNM === suggested) setValue('batchNM', suggest(typed))
}

/** A grade that repeats the product follows it; other words are somebody's own. */
function regrade(_: unknown, typed: Partial<Typed>, form: Form) {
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
        const code = codeOf(form?.data() ?? {})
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
  onSave: write,
  onClose: () => {
    form = undefined
    pending = []
  },
})

/** Without an id for a new lot, of which something may be known. */
export async function openLotModal(id?: string, known: Partial<Typed> = {}) {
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
