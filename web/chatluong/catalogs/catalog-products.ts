// The table of products and its form: grades are chosen from the standards, never typed.
import { me } from '#utils/me'
import { changedFields } from '#utils/together/merged-members'
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { type Choice, choices } from '#components/choices'
import { type Dialog, openDialog } from '#components/dialog'
import { redraw, valueOf } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import type { Standard } from '#records/laboratory-standards'
import type { Product } from '#records/products'
import { INTERNAL_GRADES, isInternalGrade } from '#chatluong/terms/core/constants'
import { shortLabels } from '#chatluong/verdicts/core/standards-rules'
import { productList } from './product-list'
import { getLatexSpecs, gradeTable } from '#chatluong/verdicts/standards'
import { type CatalogTable, statusText } from './catalog-table'
import { companyTag } from '#utils/settings'

/**
 * Keeps one product draft in a module variable and draws the product form from it. The group and
 * the ticked standards decide which grades are offered, and the chosen grade yields the product
 * code, so a change to either of the first two must pass through the settling step. Saving turns
 * the draft into a record; for a stored product that record is first compared with the snapshot
 * taken at opening. Closing the dialog drops the draft. The table description at the end hands the
 * list, the columns and the opener to the shared catalog table.
 */
const tests: Record<string, readonly string[]> = {
  SVR: ['CB (Chất bẩn)', 'TRO', 'BH (Bay hơi)', 'NI TƠ', 'P0 & PRI', 'MÀU (Lovibond)', 'ML (Mooney)'],
  Latex: ['TSC', 'DRC', 'NH3', 'MST', 'VFA', 'KOH', 'pH', 'Độ Nhớt'],
}
/**
 * The word before the first space is what a product stores: 'NI TƠ' gives 'NI', 'P0 & PRI' gives
 * 'P0' and 'TRO' stays whole. Rewording the start of a label therefore changes the stored code,
 * and two labels of one group must not begin with the same word.
 */
const codeOf = (label: string) => label.split(' ')[0]!
/**
 * These must match what codeOf makes of the SVR labels, because recordOf keeps only codes that it
 * finds there.
 */
const ofInternal = ['CB', 'TRO', 'BH', 'NI', 'P0']
/**
 * This order is used for the checkboxes, the offered grades and the stored text alike.
 */
const standards = Object.keys(shortLabels) as Standard[]

/**
 * Standards and indicators are sets while the form is open, so that a tick is a plain add or
 * delete; recordOf puts them back in order. A missing id means a new product, and save branches on
 * it.
 */
interface Draft {
  id?: string
  group: string
  name: string
  standards: Set<Standard>
  indicators: Set<string>
  status: string
  note: string
  /** The record as the form first had it; nothing for a new one. */
  shown: object
}
/**
 * Set only while the dialog is open.
 */
let draft: Draft | undefined

/**
 * Reads the comma-separated text of a record, with or without spaces around the commas. A key that
 * shortLabels doesn't know is left out, and a missing or empty text gives an empty set.
 */
const storedStandards = (tccs = '') =>
  new Set(standards.filter((key) => tccs.split(',').some((one) => one.trim() === key)))

/**
 * Latex grades come from its specs whatever is ticked. For SVR the ticked standards give their
 * grades, and the internal ones follow even when nothing is ticked. Without a group the list is
 * empty, so no grade can be held.
 */
function grades({ group, standards: ticked }: Draft): Choice[] {
  if (group === 'Latex') return Object.keys(getLatexSpecs()).map((value) => ({ value, label: value }))
  if (group !== 'SVR') return []
  // Going through standards rather than the ticked set keeps the grades in the same order however
  // the boxes were ticked. The Set lists a grade once when two standards share it.
  const named = new Set(standards.flatMap((key) => (ticked.has(key) ? Object.keys(gradeTable(key)) : [])))
  return [
    ...[...named].map((value) => ({ value, label: value })),
    ...INTERNAL_GRADES.map((value) => ({ value, label: `${value} — nội bộ${companyTag}` })),
  ]
}

/** A grade that is not offered any more has to be chosen anew. */
function settle(mine: Draft) {
  // Losing the grade also empties the code, which makes save refuse until another is picked. For
  // example, unticking the only standard that has the chosen grade sets the name to ''.
  if (!grades(mine).some((one) => typeof one === 'object' && one.value === mine.name)) mine.name = ''
  redraw()
}

/**
 * Changes that reach beyond their own field. Both methods finish the draft before they redraw.
 */
const productForm = {
  group(mine: Draft, group: string) {
    // Has to come before settle, which reads the group to find the grades on offer.
    mine.group = group
    // The form hides the standards for Latex, so ticks left here would be saved without being
    // seen.
    if (group === 'Latex') mine.standards.clear()
    // Codes of one group mean nothing in another, so the ticks start again with all tests of the
    // new group, or with none when no group is chosen.
    mine.indicators = new Set((tests[group] ?? []).map(codeOf))
    settle(mine)
  },
  grade(mine: Draft, name: string) {
    mine.name = name
    // An internal grade belongs to no standard and brings its own default indicators; they can
    // still be changed afterwards. Picking any other grade leaves the ticks as they are.
    if (isInternalGrade(name)) {
      mine.standards.clear()
      mine.indicators = new Set(ofInternal)
    }
    // A plain redraw is enough: internal grades stay on offer after the standards are cleared, so
    // the name can't become invalid here.
    redraw()
  },
}

/**
 * The code is derived and never typed: 'SVR 20' becomes 'SVR20', and no grade gives ''.
 */
const codeNow = ({ name }: Draft) => name.replace(/\s/g, '')

/**
 * The browser flips the box itself, so live compares with the box on the page and not with the
 * last drawn value. Otherwise ticks that productForm clears could stay visible.
 */
const tick = (label: string, on: boolean, change: (on: boolean) => void) =>
  html`<label class="form-check me-3 d-inline-block">
    <input
      class="form-check-input"
      type="checkbox"
      .checked=${live(on)}
      @change=${(event: Event) => change((event.target as HTMLInputElement).checked)}
    />
    ${label}
  </label>`

/**
 * Changes the draft's own set and doesn't redraw. Standards need settle after it because the
 * grades depend on them; indicators affect no other field.
 */
const flip = <Key>(set: Set<Key>, key: Key, on: boolean) => {
  if (on) set.add(key)
  else set.delete(key)
}

function body() {
  if (!draft) return nothing
  // The handlers below hold on to this object, so they write to the draft they were drawn for even
  // if the module variable has changed.
  const mine = draft
  const internal = isInternalGrade(mine.name)
  return html`<div class="row g-2">
    ${selectField(
      'productGroup',
      'Nhóm',
      choices(Object.keys(tests), mine.group, '-- Chọn Nhóm --'),
      (value) => productForm.group(mine, value),
      { look: 'col-6', required: true },
    )}
    <div class="col-6">
      ${
        mine.group === 'Latex'
          ? nothing
          : html`<div class="form-label">Tiêu chuẩn</div>
              ${standards.map((key) =>
                tick(shortLabels[key], mine.standards.has(key), (on) => {
                  flip(mine.standards, key, on)
                  settle(mine)
                }),
              )}`
      }
    </div>
    ${selectField(
      'productGrade',
      'Hạng',
      choices(grades(mine), mine.name, '-- Chọn Hạng --'),
      (value) => productForm.grade(mine, value),
      { look: 'col-6', required: true },
    )}
    <div class="col-6">
      <label class="form-label" for="productCode">Mã sản phẩm</label>
      <input class="form-control" id="productCode" readonly tabindex="-1" .value=${live(codeNow(mine))} />
    </div>
    ${
      internal
        ? html`<div class="col-12">
            <div class="alert alert-warning mb-0">
              ⚠ <b>${mine.name} là hạng nội bộ${companyTag}</b> — không thuộc TCCS 112 hay TCVN 3769.<br />
              • Cố định <b>4 mẫu/lô</b> cho mọi chỉ tiêu, không xét quy tắc giảm mẫu<br />
              • Chỉ tiêu mặc định: CB, TRO, BH, NI TƠ, P0&PRI (giống SVR 20)<br />
              • <b>Tự động Đạt</b> khi nhập đủ kết quả — không xét theo spec
            </div>
          </div>`
        : nothing
    }
    <div class="col-12">
      <div class="form-label">Chỉ tiêu áp dụng</div>
      ${(tests[mine.group] ?? []).map((label) =>
        tick(label, mine.indicators.has(codeOf(label)), (on) => flip(mine.indicators, codeOf(label), on)),
      )}
    </div>
    ${selectField(
      'productStatus',
      'Trạng thái',
      choices(
        [
          { value: 'active', label: 'Sử dụng' },
          { value: 'inactive', label: 'Ngừng' },
        ],
        mine.status,
      ),
      (value) => (mine.status = value),
      { look: 'col-6' },
    )}
    <div class="col-6">
      <label class="form-label" for="productNote">Ghi chú</label>
      <input
        class="form-control"
        id="productNote"
        .value=${live(mine.note)}
        @input=${(event: Event) => (mine.note = valueOf(event))}
      />
    </div>
  </div>`
}

/**
 * Filters the fixed lists by the sets, so equal ticks give equal records: TRO ticked before CB is
 * still stored as CB, TRO. Without that, the order of clicking would look like an edit when
 * compared with the snapshot. Indicators outside the group's tests drop out.
 */
const recordOf = (mine: Draft) => ({
  code: codeNow(mine),
  group: mine.group,
  name: mine.name,
  tccs: standards.filter((key) => mine.standards.has(key)).join(','),
  status: mine.status as Product['status'],
  note: mine.note.trim(),
  indicators: (tests[mine.group] ?? []).map(codeOf).filter((one) => mine.indicators.has(one)),
})

async function save(dialog: Dialog) {
  const mine = draft!
  // The code is made from the name, so this catches a missing grade as well.
  if (!codeNow(mine) || !mine.group) {
    dialog.problem = '✕ Vui lòng nhập Mã, Nhóm và Tên sản phẩm'
    showToast('Vui lòng nhập Mã, Nhóm và Tên sản phẩm', 'error')
    return false
  }
  const record = recordOf(mine)
  const updatedBy = me.id || null
  if (!mine.id) await productList.save({ ...record, updatedBy }, undefined, 'Thêm sản phẩm thành công!')
  else {
    // The snapshot has no updatedBy, so it is added after the comparison and goes along with every
    // edit.
    const changed = { ...changedFields(record, mine.shown), updatedBy }
    await productList.save(changed, mine.id, 'Cập nhật sản phẩm thành công!', mine.shown)
  }
}

export function openProductModal(product?: Product) {
  draft = {
    id: product?.id,
    group: product?.group ?? '',
    name: product?.name ?? '',
    standards: storedStandards(product?.tccs),
    indicators: new Set(product?.indicators),
    status: product?.status ?? 'active',
    note: product?.note ?? '',
    shown: {},
  }
  // Taken before settle, so a stored grade that is no longer offered, and is cleared there, counts
  // as a change. The stored code replaces the derived one, so a product whose code was written
  // differently gets the derived code at its next save.
  if (product) draft.shown = { ...recordOf(draft), code: product.code }
  settle(draft)
  openDialog({
    id: 'productModal',
    title: product ? 'Chỉnh Sửa Sản Phẩm' : 'Thêm Sản Phẩm',
    size: 'lg',
    body,
    save: { label: '💾 Lưu', run: save },
    // A save under way keeps its own reference to the draft, so closing doesn't disturb it.
    closed: () => (draft = undefined),
  })
}

export const productTable: CatalogTable<Product> = {
  title: 'Sản phẩm',
  list: productList,
  add: 'Thêm sản phẩm',
  open: openProductModal,
  removing: 'Xóa sản phẩm này?',
  empty: 'Chưa có sản phẩm nào',
  nameOf: ({ code }) => code,
  columns: [
    { label: 'Mã', show: ({ code }) => html`<b>${code}</b>` },
    { label: 'Nhóm', show: ({ group }) => group },
    { label: 'Hạng', show: ({ name }) => name },
    {
      label: 'Tiêu chuẩn',
      // A key without a short label is shown as it is stored, and blank parts are dropped. A dash
      // stands for a product with no standards.
      show: ({ tccs = '' }) =>
        tccs
          .split(',')
          .map((key) => shortLabels[key.trim() as Standard] ?? key.trim())
          .filter(Boolean)
          .join(', ') || '-',
    },
    { label: 'Chỉ tiêu', show: ({ indicators = [] }) => indicators.join(', ') || '-', long: true },
    { label: 'Trạng thái', show: ({ status }) => statusText(status) },
  ],
}
