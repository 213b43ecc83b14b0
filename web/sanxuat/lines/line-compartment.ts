// A line that works coagulum takes a storage compartment in place of troughs.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { binLabel } from '#eudr/blending/core/compartments'
import { BLENDING, type Tank } from '#records/blending'
import type { LineRecord } from '#records/line-records'
import { TOLL_CATEGORIES } from '#records/toll'
import { selectInput } from '#sanxuat/processing/form-fields'
import { gradeChoices, proposeAnew } from '#sanxuat/processing/stage-parameters'
import { onFieldChange, formState, setField, fieldText } from '#sanxuat/processing/form-state'
import { daysBetween, thisMoment, today } from '#utils/dates'
import { answered, collection, db, doc, getDocs, query, type Transaction, where } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { round, showNumber } from '#utils/numbers'
import { gradeOfScrap, isCoagulumLine } from '#sanxuat/stages'
import { worksCoagulum } from '#sanxuat/page'

/** A compartment that can go into production. Weights in kg, DRC in percent, age in whole days. */
export interface WorkableCompartment {
  id: string
  name: string
  status: string
  weight: number
  dry: number
  drc: number | null
  category: string
  binCategory: string
  coc: 'PEFC' | 'XP' | '—'
  source: string
  aging: number | null
  binNumber: number | null
  binCycle: number
  deletedAt: Tank['deletedAt'] | null
}

/**
 * The dry share is computed from the two weights when both are above zero: 900 kg with 450 kg dry
 * gives 50 percent. Otherwise the stored DRC is used, or null when there is none. A non-empty
 * category must be a key of TOLL_CATEGORIES, because its label is read from there directly. A bin
 * number of 0 counts as no number, so the name falls back to the code and then to the id.
 */
export function compartmentRow(bin: Tank, now = today()): WorkableCompartment {
  const { id, code, status = 'filling', totalWeight: weight = 0, inputDryKg: dry = 0, drc, binNumber, binCycle } = bin
  const { binCategory = '', startDate, coc, origin, deletedAt = null } = bin
  return {
    id,
    name: binNumber ? binLabel(bin) : code || id,
    status,
    weight,
    dry,
    drc: weight > 0 && dry > 0 ? (dry / weight) * 100 : (drc ?? null),
    category: binCategory ? TOLL_CATEGORIES[binCategory].label : 'Mủ tạp',
    binCategory,
    coc: coc === 'PEFC' ? 'PEFC' : coc === 'CS' ? 'XP' : '—',
    source: origin === 'toll' ? 'Gia công/Thu mua' : 'Công ty',
    aging: startDate ? daysBetween(startDate, now) : null,
    binNumber: binNumber ?? null,
    binCycle: binCycle || 1,
    deletedAt,
  }
}

/**
 * What the last successful load brought. It is replaced as a whole and outlives the form;
 * compartmentById, options and info read from it and find nothing before the first load.
 */
let compartments: readonly WorkableCompartment[] = []
/**
 * True after fillCompartments failed to read the list. The view then offers to try again.
 */
let unread = false

/** Those of the factory that are full or being worked, full ones first, the oldest of each in front. */
export async function loadWorkableCompartments(): Promise<readonly WorkableCompartment[]> {
  // Those that were worked up stay stored for years.
  const inUse = [where('materialType', '==', 'coagulum'), where('status', 'in', ['full', 'processing'])]
  const { docs } = answered(await getDocs(query(collection(db, BLENDING), ...inUse)))
  // Full ones rank 0 and the others 1. Equal ranks subtract to 0, which hands the decision to the
  // age: full 3 days, processing 20 days and full 9 days come out as full 9, full 3, processing
  // 20. An unknown age sorts as 0 days.
  const place = ({ status }: WorkableCompartment) => (status === 'full' ? 0 : 1)
  // Assigned only once the read has succeeded, so a failed one leaves the former list in place. A
  // compartment that names no factory passes for whichever factory is current. The arrow around
  // compartmentRow keeps the index that map passes from landing in its second parameter, the date.
  compartments = docs
    .map((one) => ({ ...one.data(), id: one.id }) as Tank)
    .filter(({ factory }) => !factory || factory === modules.currentFactory)
    .map((bin) => compartmentRow(bin))
    .filter(({ deletedAt, status }) => !deletedAt && (status === 'full' || status === 'processing'))
    .sort((a, b) => place(a) - place(b) || (b.aging ?? 0) - (a.aging ?? 0))
  return compartments
}

export const compartmentById = (id: string) => compartments.find((one) => one.id === id)

/** The compartment of the open form. */
export function compartmentInForm(): { id: string; name: string } | null {
  const id = fieldText('lineRecordStorageBin')
  if (!id) return null
  // The label kept with the record belongs to the compartment that was saved. It may stand in only
  // while that same one is still selected; after another choice it would name the wrong one.
  const saved = id === fieldText('lineRecordStorageBinSaved') && fieldText('lineRecordStorageBinSavedLabel')
  return { id, name: compartmentById(id)?.name || saved || `Ngăn ${id}` }
}

/** Does the line in the form work coagulum? */
export function takesCompartment() {
  // The line chosen in the form decides. Without one, the page does.
  const line = fieldText('lineRecordDCLine')
  return line ? isCoagulumLine(line) : worksCoagulum()
}

export async function fillCompartments() {
  // A line that works troughs has no use for the list, so nothing is read or drawn.
  if (!takesCompartment()) return
  try {
    await loadWorkableCompartments()
    unread = false
  } catch (error) {
    console.error('[ngăn]', error)
    // The error ends here: the rest of the form stays usable, and callers need not catch anything.
    unread = true
  }
  redraw()
}

/** The grade that the coagulum usually makes, unless one was chosen. */
function suggestProduct() {
  const bin = compartmentById(fieldText('lineRecordStorageBin'))
  const grade = gradeOfScrap(bin?.binCategory)
  // Nothing is proposed for a compartment that is not in the list, for a category without a grade,
  // or over a product that is already in the field.
  if (!bin || !grade || fieldText('lineRecordTapProduct')) return
  setField('lineRecordTapProduct', grade)
  chooseProduct()
  const name = grade === 'SVR10' ? 'SVR 10' : 'SVR 20'
  formState.hints.lineRecordTapProductHint = `Gợi ý theo loại ngăn (${bin.category} → ${name}). Sửa lại nếu cần.`
}

function chooseProduct() {
  // The rest of the form reads the product from batchProduct, so the choice is copied there,
  // whether it was made by hand or by suggestProduct.
  setField('batchProduct', fieldText('lineRecordTapProduct'))
  proposeAnew()
}

/** What a record keeps of its compartment. */
export function compartmentOf(id: string, name: string, row: WorkableCompartment | undefined) {
  // Without a row, storageInfo is left out altogether instead of being written with empty figures.
  const { weight, dry, drc = null, category, coc, source } = row ?? {}
  return {
    storageCompartment: id,
    storageBinLabel: name,
    ...(row && { storageInfo: { binId: id, binLabel: name, weight, dry, drc, category, coc, source } }),
  }
}

export function compartmentFields(): Partial<LineRecord> {
  const bin = compartmentInForm()
  return bin ? compartmentOf(bin.id, bin.name, compartmentById(bin.id)) : {}
}

/** A full compartment is being processed from now on. For the transaction of the record that takes it. */
export async function takeCompartment(transaction: Transaction, id: string) {
  // Reads now and hands back a function that writes, because a transaction has to finish its reads
  // before its first write.
  const ref = doc(db, BLENDING, id)
  const stored = (await transaction.get(ref)).data() as Tank | undefined
  if (!stored || stored.deletedAt) throw new Error('Ngăn lưu trữ này đã bị xóa trên máy khác.')
  return () => {
    // The status is the one read in this transaction, not that of the list on the screen. A
    // compartment that is already being processed can be taken by a further sheet and needs no
    // write.
    if (stored.status !== 'full') return
    transaction.update(ref, { status: 'processing', updatedAt: thisMoment().toISOString() })
  }
}

// ---- the view

const statusNames: Record<string, string> = { full: 'Đã đầy', processing: 'Đang chế biến' }
const aged = (days: number | null, before: string) => (days === null ? '' : `${before}ũ ${days} ngày`)
const kg = (weight: number) => showNumber(round(weight, 0))

function options() {
  const all = compartments.map(({ id, name, status, category, weight, aging }) => ({
    value: id,
    label: `${name} — ${status === 'full' ? 'Đã đầy' : 'Đang CB'} · ${category} (${kg(weight)} kg${aged(aging, ', ')})`,
  }))
  const saved = fieldText('lineRecordStorageBinSaved')
  // A saved compartment that has left the list, or whose list could not be read, is still offered.
  // Otherwise the select would have no option for the value it holds.
  if (saved && !compartmentById(saved))
    all.push({ value: saved, label: `${fieldText('lineRecordStorageBinSavedLabel') || saved} (không còn khả dụng)` })
  return all
}

/**
 * Empty for a compartment that is saved but no longer listed, since its figures come from the
 * loaded list.
 */
function info() {
  const bin = compartmentById(fieldText('lineRecordStorageBin'))
  if (!bin) return nothing
  const { name, status, aging, category, source, coc, weight, dry, drc } = bin
  return html`<div class="alert alert-info py-2 m-0" id="lineRecordStorageBinInfo">
    <b>${name}</b> · ${statusNames[status]}${aged(aging, ' · ')}<br />
    Loại mủ: <b>${category}</b> · Nguồn: ${source}${coc === '—' ? '' : ` · CoC ${coc}`}<br />
    KL tươi: <b>${kg(weight)} kg</b> · Quy khô: ${kg(dry)} kg${drc === null ? '' : ` · DRC ${showNumber(drc, 1)}%`}
  </div>`
}

/**
 * Locking concerns the compartment alone; the product can still be changed.
 */
export const compartmentView = (locked: boolean) =>
  html`<div class="col-12 col-md-8 col-lg-6">
      <label class="form-label k-req" for="lineRecordStorageBin">Ngăn lưu trữ</label>
      ${selectInput('lineRecordStorageBin', options(), '-- Chọn ngăn lưu trữ --', { disabled: locked })}
      <div class="form-text">Chọn ngăn lưu trữ đưa vào sản xuất</div>
      ${
        unread
          ? html`<div class="text-danger" role="alert">
              Chưa đọc được danh sách ngăn.
              <button type="button" class="btn btn-link p-0" data-again @click=${() => void fillCompartments()}>
                ↻ Thử lại
              </button>
            </div>`
          : nothing
      }
    </div>
    <div class="col-12 col-md-4 col-lg-3" id="lineRecordTapProductRow">
      <label class="form-label k-req" for="lineRecordTapProduct">Sản phẩm</label>
      ${selectInput(
        'lineRecordTapProduct',
        gradeChoices().map((value) => ({ value, label: value })),
        '-- Chọn --',
      )}
      <div class="form-text" id="lineRecordTapProductHint">${formState.hints.lineRecordTapProductHint}</div>
    </div>
    <div class="col-12">${info()}</div>`

// Registered when the module is imported, so the import alone makes the two fields react.
onFieldChange({ lineRecordStorageBin: suggestProduct, lineRecordTapProduct: chooseProduct })

publish({
  _loadMuTapCompartments: loadWorkableCompartments,
  _getStorageBinData: compartmentById,
  _currentTapBin: compartmentInForm,
  _applyMuTapDateUI: fillCompartments,
})
