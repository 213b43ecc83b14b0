// Lots that are not full yet, and those that existed before the system was used: new bales go into them first.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { type Dialog, openDialog, showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { numberField } from '#components/fields/number-field'
import { empty, failure, redraw } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { FINISHED_LOT_FIELDS, FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { logChange } from '#sanxuat/audit'
import {
  bookOrder,
  capacityOf,
  lotBales,
  lotCode,
  lotDay,
  makeLotCode,
  mayGrow,
  storeOf,
} from '#sanxuat/lots/core/finished-lots'
import { baleTypeOf, bookRead, catalogs, doubleOf, loadPackaging, suffixOf, takeNumbers } from './lot-book'
import { SxPerm } from '#sanxuat/perm'
import { collection, db, doc, serverTimestamp } from '#utils/db'
import { followCurrent, showDay, today } from '#utils/dates'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { round, showNumber } from '#utils/numbers'
import {
  lotBookState,
  capacityNow,
  getLots,
  type Grade,
  loadFinishedLots,
  offeredGrades,
  sourceName,
} from './factory-lots'
import { baleTypeChoices, sourceChoices } from './finished-lot-fields'
import { binLot } from './finished-lot-trash'

/**
 * Blank form values. The lot number is kept as text, because leading zeros and stray characters
 * are dealt with only on saving, and `bales` is null until a figure is entered.
 */
const nothingTyped = () => ({
  day: today(),
  product: '',
  source: '',
  baleTypeId: '',
  number: '',
  bales: null as number | null,
})
/**
 * Outlives the dialog: closing empties only the day, so product, source and bale type are still
 * chosen when it is opened again.
 */
let typed = nothingTyped()
const follow = followCurrent(today)
/**
 * Empty until the dialog has been open long enough to load them; saving looks up the name of the
 * chosen product here and falls back to its code.
 */
let grades: readonly Grade[] = []
let dialog: Dialog | undefined

/** Lots of exactly this factory that more bales may go into. */
const incompleteLots = (): FinishedLot[] =>
  getLots()
    .filter((lot) => (!lot.factory || lot.factory === modules.currentFactory) && mayGrow(lot, capacityNow(lot)))
    .sort(bookOrder)

/**
 * Checks the typed values, builds the lot, then claims its number and writes it in one
 * `takeNumbers` run. Each failed check ends in a notice and leaves `typed` as it is, so the person
 * can correct and save again.
 */
export async function saveOpeningLot() {
  if (!SxPerm.guard('donggoi', 'create')) return
  const { day, product, source, baleTypeId, bales } = typed
  // Drops leading zeros but keeps the last digit: "007" becomes "7" and "000" becomes "0". The
  // same number therefore gives the same code however it was typed, which the search for a double
  // needs.
  const number = typed.number.trim().replace(/^0+(?=\d)/, '')
  const type = baleTypeOf(baleTypeId)
  if (!day || !product || !type || !number) return notify('Nhập đủ: Ngày, Sản phẩm, Loại bành, Số lô', 'error')
  if (!/^\d+$/.test(number)) return notify('Số lô chỉ gồm chữ số', 'error')
  // `!bales` covers both an empty field (null) and 0.
  if (!bales || bales < 0) return notify('Số bành hiện có phải > 0', 'error')
  const { lot: capacity, perPackage, packages, baleWeight } = capacityOf(type)
  // A lot holding exactly its capacity is already full: with room for 144, 144 is refused and 143
  // passes. A bale type with capacity 0 skips this check.
  if (capacity && bales >= capacity)
    return notify(`Số bành (${bales}) ≥ sức chứa lô (${capacity}) → lô đã ĐỦ, không phải lô dở.`, 'warning')

  const factory = modules.currentFactory ?? ''
  // The numbering year is that of the typed day, not of the day of saving: a lot dated 31 December
  // but declared in January takes its number in the old year.
  const year = Number(day.slice(0, 4))
  const materialSuffix = suffixOf(source)
  const code = makeLotCode(number, undefined, materialSuffix)
  // Null rather than 0 when the bale type has no weight, so an unknown weight is not stored as a
  // real one. Otherwise 7 bales of 33.333 give 233.33.
  const weight = baleWeight ? round(bales * baleWeight, 2) : null
  // Several values are stored under two names: `code` and `lotCode`, `totalBales` and `soBanh`,
  // `totalWeight` and `weightKg`. Change both of a pair together. `openingSeed` is what later lets
  // the lot be deleted from this dialog.
  const lot = {
    factory,
    warehouse: storeOf(factory),
    product,
    batchNM: number,
    materialSource: source,
    materialSuffix,
    code,
    lotCode: code,
    productionDate: day,
    packDate: day,
    year,
    totalBales: bales,
    soBanh: bales,
    totalWeight: weight,
    weightKg: weight,
    baleTypeId,
    baleTypeName: type.name ?? '',
    balesPerPackage: perPackage,
    packagesPerLot: packages,
    baleWeight,
    grade: grades.find((grade) => grade.code === product)?.name ?? product,
    viTriKho: '',
    notes: 'Lô dở đầu kỳ — khai báo khi bắt đầu dùng app',
    status: 'packed',
    source: 'sanxuat',
    openingSeed: true,
    origin: 'opening' as const,
  }
  try {
    // Only makes the reference with its new id; nothing is stored until `transaction.set`.
    const place = doc(collection(db, FINISHED_LOTS))
    const series = { factory, year, product, materialSource: source }
    const saved = await takeNumbers(series, { count: 1, start: Number(number), entered: lot }, async (transaction) => {
      // The empty string stands for "already there": it returns before the set, and the falsy
      // `saved` below turns it into the notice about another number.
      if (await doubleOf(lot)) return ''
      const at = serverTimestamp()
      const by = me.id
      transaction.set(place, { ...lot, createdAt: at, createdBy: by, updatedAt: at, updatedBy: by })
      return place.id
    })
    if (!saved) return notify(`Lô "${code}" đã tồn tại năm ${year} — đổi số lô khác.`, 'error')
    // Not awaited, so the person need not wait for the log entry before the form is cleared.
    void logChange('create', FINISHED_LOTS, saved, null, lot)
    const filled = `${bales}/${capacity}`
    notify(`Đã khai báo lô dở "${code}" (${filled} bành). Lô mới sẽ tự dồn đầy lô này trước.`, 'success')
    // Day, product, source and bale type stay, since several lots of one kind are often declared
    // in a row.
    Object.assign(typed, { number: '', bales: null })
    // Also the field that has the focus: Enter saves.
    for (const id of ['olSoBanh', 'olBatchNM']) {
      // Typing a number changes `typed` without a redraw, so lit may still have '' as the value it
      // last rendered and would skip setting '' again, leaving the old digits visible. The field
      // is missing if the dialog was closed during the save.
      const field = document.getElementById(id) as HTMLInputElement | null
      if (field) field.value = ''
    }
    if (dialog) dialog.changed = false
    await loadFinishedLots()
  } catch (error) {
    console.error('[lots]', error)
    notify(`Lỗi lưu lô dở: ${reasonOf(error)}`, 'error')
  }
}

/**
 * Deletes only lots declared here. An id that is not in the loaded book fails the same
 * `openingSeed` check as a lot from production.
 */
export async function deleteOpeningLot(id: string) {
  if (!SxPerm.guard('donggoi', 'delete')) return
  const lot = getLots().find((one) => one.id === id)
  if (!lot?.openingSeed)
    return notify('Chỉ xóa được lô KHAI BÁO ĐẦU KỲ tại đây (lô từ sản xuất quản lý ở Sổ Lô).', 'error')
  if (!(await showConfirm(`Xóa lô dở đầu kỳ "${lotCode(lot) || id}"? (lô này sẽ không còn được dồn đầy)`))) return
  try {
    await binLot(lot)
    notify('Đã xóa lô dở đầu kỳ.', 'success')
    await loadFinishedLots()
  } catch (error) {
    console.error('[lots]', error)
    notify(`Lỗi xóa: ${reasonOf(error)}`, 'error')
  }
}

// ---- dialog

const select = (
  id: string,
  label: string,
  options: Parameters<typeof choices>[0],
  key: 'product' | 'source' | 'baleTypeId',
  wide = '',
) =>
  html`<div class=${wide || 'col-6 col-md-3'}>
    <label class=${key === 'source' ? 'form-label' : 'form-label k-req'} for=${id}>${label}</label>
    <select
      class="form-select"
      id=${id}
      @change=${({ target }: Event) => {
        typed[key] = (target as HTMLSelectElement).value
        redraw()
      }}
    >
      ${choices(options, typed[key])}
    </select>
  </div>`

function fields() {
  // Worked out at each drawing: choosing another bale type redraws, so the "/ 144" beside the bale
  // field follows the choice.
  const capacity = capacityOf(baleTypeOf(typed.baleTypeId)).lot
  return html`<div class="row g-2 mb-3">
    <div class="col-6 col-md-3">
      <label class="form-label k-req" for="olPackDate">Ngày</label>
      ${dateField({ id: 'olPackDate', value: typed.day, change: (day) => (typed.day = day), ...bounds(FINISHED_LOT_FIELDS, 'packDate') })}
    </div>
    ${select(
      'olProduct',
      'Sản phẩm',
      grades.map(({ code, name }) => ({ value: code, label: name })),
      'product',
    )}
    ${select('olSource', 'Nguồn nguyên liệu', sourceChoices(), 'source', 'col-12 col-md-6')}
    ${select('olBaleType', 'Loại bành', baleTypeChoices(), 'baleTypeId', 'col-12 col-md-6')}
    <div class="col-6 col-md-3">
      <label class="form-label k-req" for="olBatchNM">Số lô</label>
      <div class="input-group">
        <input
          class="form-control"
          id="olBatchNM"
          inputmode="numeric"
          autocomplete="off"
          .value=${typed.number}
          @input=${({ target }: Event) => (typed.number = (target as HTMLInputElement).value)}
        />
        ${suffixOf(typed.source) ? html`<span class="input-group-text">${suffixOf(typed.source)}</span>` : nothing}
      </div>
    </div>
    <div class="col-6 col-md-3">
      <label class="form-label k-req" for="olSoBanh">Số bành hiện có</label>
      ${numberField({
        id: 'olSoBanh',
        decimals: 0,
        unit: capacity ? `/ ${capacity}` : undefined,
        value: typed.bales,
        change: (bales) => (typed.bales = bales),
      })}
    </div>
  </div>`
}

const row = (lot: FinishedLot) => {
  // A lot without a bale count is shown as 0, so its whole capacity counts as lacking; 100 of 144
  // leaves 44.
  const [bales, capacity] = [lotBales(lot) ?? 0, capacityNow(lot)]
  return html`<tr>
    <td>
      <strong>${lotCode(lot) || '—'}</strong>
      ${lot.openingSeed ? html`<span class="badge text-bg-warning">đầu kỳ</span>` : nothing}
    </td>
    <td>${sourceName(lot.materialSource) || '-'}</td>
    <td>${lot.product}</td>
    <td>${lot.baleTypeName}</td>
    <td class="k-num">${showNumber(bales)} / ${showNumber(capacity)}</td>
    <td class="k-num">${showNumber(capacity - bales)}</td>
    <td>${showDay(lotDay(lot))}</td>
    <td class="text-end">
      ${
        lot.openingSeed
          ? html`<button
              type="button"
              class="btn btn-link text-danger"
              title="Xóa lô dở đầu kỳ"
              aria-label="Xóa lô dở đầu kỳ ${lotCode(lot)}"
              data-write
              ?hidden=${!SxPerm.offersDeletion('donggoi')}
              @click=${() => deleteOpeningLot(lot.id)}
            >
              🗑️
            </button>`
          : html`<span class="text-secondary" title="Lô từ sản xuất — quản lý ở Sổ Lô">SX</span>`
      }
    </td>
  </tr>`
}

function list() {
  // A failed load replaces the list only while `bookRead` is not set; otherwise the lots already
  // held stay on view.
  if (lotBookState.failed && !bookRead)
    return failure('Không tải được sổ lô.', 'Kiểm tra mạng rồi thử lại.', () => void loadFinishedLots())
  const found = incompleteLots()
  if (!found.length) return empty('Chưa có lô dở. Khai báo lô chưa đủ ở trên, hoặc mọi lô đã đầy.')
  // The test for number columns below is case-sensitive: "Bành / đủ" and "Thiếu" match, while
  // "Loại bành" with its small b stays a text column.
  const heads = ['Số lô', 'Nguồn', 'SP', 'Loại bành', 'Bành / đủ', 'Thiếu', 'Ngày', '']
  return html`<div class="k-scroll">
    <table class="table table-hover k-table mb-0">
      <thead>
        <tr>
          ${heads.map((head) => html`<th class=${/Bành|Thiếu/.test(head) ? 'k-num' : ''}>${head}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${repeat(found, ({ id }) => id, row)}
      </tbody>
    </table>
  </div>`
}

/**
 * Opens the dialog at once and fills in grades and packaging afterwards. Without the right to
 * create, the form and the save button are left out and only the list shows.
 */
export async function openIncompleteLotsModal() {
  typed = { ...typed, day: follow(typed.day || today()) }
  const may = SxPerm.can('donggoi', 'create')
  dialog = openDialog({
    id: 'openingLotsModal',
    title: 'Lô dở & khai báo đầu kỳ',
    size: 'xl',
    cancel: 'Đóng',
    // A function, so that each redraw reads `typed`, `grades` and the lot book afresh.
    body: () =>
      html`${
          may
            ? html`<h3 class="h6">Khai báo lô chưa đủ bành có từ trước khi dùng phần mềm</h3>
                ${fields()}`
            : nothing
        }
        <h3 class="h6">Lô chưa đủ bành</h3>
        <div id="incompleteLotsList">${list()}</div>`,
    save: may
      ? {
          label: '+ Khai báo lô dở',
          async run() {
            await saveOpeningLot()
            return false // one after the other
          },
        }
      : undefined,
    // Letting go of the dialog here keeps a save that finishes later from touching a closed one.
    closed() {
      dialog = undefined
      typed.day = '' // the page may stay open over midnight
    },
  })
  // A failure to load the packaging is only logged, and the grades are still filled in.
  const found = await Promise.all([offeredGrades(), loadPackaging().catch(console.warn)])
  grades = found[0]
  // Defaults go only into empty choices, so what was picked at an earlier opening, or while this
  // was loading, is kept.
  typed.product ||= grades[0]?.code ?? ''
  typed.source ||= catalogs.sources[0]?.id ?? ''
  // The dialog was first drawn before the grades arrived; without this its product list would stay
  // empty.
  redraw()
}
