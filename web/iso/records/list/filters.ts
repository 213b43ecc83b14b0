// The filters of the records tab: their values are read at every drawing.
import { html, nothing } from 'lit-html'
import { type Choice, choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { redraw, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { STANDARD_LABELS, STANDARDS } from '#iso/constants'
import { getPersonName } from '#iso/names'
import { allDocs, allPersonnel, allRecords, seesAllRecords } from '#iso/page'
import { fillerOf, filterRecords, type RecordChoice } from '#iso/records/core/filter'
import type { IsoRecord } from '#records/iso-records'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { cachedResultInTurns } from '#utils/lists/reckoned'
import { byText } from '#utils/text'

/**
 * Ids of the fields behind the button for more filters. The count on that button and the reset
 * both go by MORE, so a new folded field has to be entered here as well as drawn in folded().
 */
const SELECTS = ['recordsFilterDoc', 'recordsFilterAttachment', 'recordsFilterCreator', 'recordsFilterStd']
const DATES = ['recordsDateFrom', 'recordsDateTo']
const MORE = [...SELECTS, ...DATES]

/** A choice that is no longer offered counts as none. */
const valid = (id: string, offered: Choice[]) => {
  // Matters when one choice narrows another: after a change of document, an annex of the former
  // one is no longer in the list and must not filter any more, or the table would be empty for no
  // visible reason.
  const value = typed(id)
  return value && offered.some((one) => one.value === value) ? value : ''
}

/** Some have a thousand options: they are drawn once somebody looks at them. */
let moreSeen = false
/**
 * Stands in until the folded filters have been opened once and their lists are worked out.
 * Document, annex and creator count as not chosen for that time, as valid() finds nothing in empty
 * lists.
 */
const NONE = { documents: [], annexes: [], creators: [] }

type Filters = ReturnType<typeof readFilters>
let drawn: Filters | undefined
/** Bar and list of one drawing read them once. */
function read() {
  // The microtask runs once the present synchronous work is over, so all callers within it share
  // one reading and the next drawing starts afresh. Without it the first reading would stay for
  // good and later input would have no effect.
  if (!drawn) queueMicrotask(() => (drawn = undefined))
  return (drawn ??= readFilters())
}

/** Ten years of records are gone through between drawings: the selects are there at once, and what they offer follows. */
const offered = cachedResultInTurns(
  [allRecords, allDocs, allPersonnel],
  () => [typed('recordsFilterDoc')],
  function* () {
    const [chosen, records] = [typed('recordsFilterDoc'), [...allRecords]] // they may change between two turns
    const docs = new Map(allDocs.map((doc) => [doc.id, doc]))
    // The document narrows the annexes only if it is known and a record uses it. valid() cannot be
    // asked here, because the list that it would check against is only now being made.
    const documentId =
      chosen && records.some((record) => record.documentId === chosen) && docs.has(chosen) ? chosen : ''
    // Sets and map remove duplicates: a hundred records of one annex give one option. The map is
    // keyed by the annex id, so where labels differ the last record gone through gives the label.
    const [used, fillers, annexes] = [new Set<string>(), new Set<string>(), new Map<string, string>()]
    for (const record of records) {
      if (record.documentId) used.add(record.documentId)
      const filler = fillerOf(record)
      if (filler) fillers.add(filler)
      // Those of the chosen document.
      if (record.attachmentId && record.attachmentCode && (!documentId || record.documentId === documentId))
        annexes.set(record.attachmentId, `${record.attachmentCode} — ${record.attachmentName ?? ''}`)
      // A stop after each record lets the work be cut into turns, so that the page can respond in
      // between.
      yield
    }
    // Ids without a known document are dropped, as there is no code or title to show for them.
    const documents = [...used].flatMap((value): Choice[] => {
      const doc = docs.get(value)
      return doc ? [{ value, label: `${doc.docCode} — ${doc.title}` }] : []
    })
    yield
    return {
      documents,
      annexes: [...annexes].map(([value, label]) => ({ value, label })).sort(byText(({ value }) => value)),
      creators: [...fillers].map((value): Choice => ({ value, label: getPersonName(value) })),
    }
  },
  redraw,
)

function readFilters() {
  // The folded filters rest on all records: they are gone through once somebody looks at them.
  const { documents, annexes, creators } = (moreSeen && offered()) || NONE
  // Only document, annex and creator pass through valid(), since their options come from the data.
  // The other fields are taken as they stand.
  const choice: RecordChoice = {
    search: typed('searchRecords'),
    status: typed('recordsFilterStatus'),
    scope: typed('recordsFilterScope'),
    documentId: valid('recordsFilterDoc', documents),
    attachmentId: valid('recordsFilterAttachment', annexes),
    creator: valid('recordsFilterCreator', creators),
    standard: typed('recordsFilterStd'),
    from: typed('recordsDateFrom'),
    to: typed('recordsDateTo'),
  }
  return { documents, annexes, creators, choice }
}

/** In the order of `records`. */
export const shownRecords = (records: readonly IsoRecord[] = allRecords): IsoRecord[] =>
  filterRecords(records, allDocs, read().choice, {
    uid: me.id,
    seesAll: seesAllRecords(),
    department: me.record?.department,
  })

/**
 * Differs from moreSeen: this one goes back and forth with the button, while moreSeen stays true
 * after the first opening. Filters that are folded away again therefore keep working.
 */
let moreOpen = false
function toggleRecordFilters() {
  moreOpen = !moreOpen
  moreSeen = true
  redraw()
}

function resetRecordFilters() {
  // The scope is not reset. Fields that have not been drawn yet are skipped. A value set from code
  // raises no change event, so the redraw has to be asked for.
  for (const id of [...MORE, 'searchRecords', 'recordsFilterStatus']) {
    const field = document.getElementById(id) as HTMLInputElement | null
    if (field) field.value = ''
  }
  redraw()
}

/**
 * No present value is handed to choices(): the field in the page holds it, and typed() reads it
 * from there.
 */
const select = (id: string, label: string, items: Choice[], first?: string) =>
  filterSelect(id, label, choices(items, undefined, first))

const statuses: Choice[] = [
  { value: 'active', label: 'Hiệu lực' },
  { value: 'warn', label: 'Sắp hết hạn' },
  { value: 'expired', label: 'Hết hạn' },
  { value: 'pending_disposal', label: 'Chờ duyệt thanh lý' },
  { value: 'disposed', label: 'Đã thanh lý' },
]
const scopes: Choice[] = [
  { value: 'all', label: 'Tất cả hồ sơ' },
  { value: 'mine', label: 'Hồ sơ của tôi' },
  { value: 'dept', label: 'Phòng ban của tôi' },
]

export const mainFilters = () =>
  html`${filterSearch('searchRecords', 'Tìm hồ sơ', '🔍 Tìm mã, tên, nội dung…')}
  ${select('recordsFilterStatus', 'Trạng thái', statuses, 'Mọi trạng thái')}
  ${select('recordsFilterScope', 'Phạm vi', scopes)} ${moreButton()}`

/** Says how many of the folded filters hold something: else people take the others for lost records. */
function moreButton() {
  // Counts the fields that are not empty: a document and a start date give '(2)'.
  const count = MORE.filter(typed).length
  return html`<button
    type="button"
    class=${count || moreOpen ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
    aria-expanded=${moreOpen}
    aria-controls="recordsMoreFilters"
    @click=${toggleRecordFilters}
  >
    ⚙️ Bộ lọc khác${count ? ` (${count})` : nothing}
  </button>`
}

/**
 * Folding only hides the fields. If they were taken out of the page, their values would go with
 * them and the filters would silently stop.
 */
export const moreFilters = () =>
  html`<div class="k-bar align-items-center" id="recordsMoreFilters" ?hidden=${!moreOpen}>
    ${moreSeen ? folded() : nothing}
  </div>`

function folded() {
  // The same reading that the list uses in this drawing, so the options and the filtered records
  // agree.
  const { documents, annexes, creators } = read()
  const standards = STANDARDS.map((value) => ({ value, label: STANDARD_LABELS[value]! }))
  return html`${select('recordsFilterDoc', 'Tài liệu', documents, '— Tất cả tài liệu —')}
    ${select('recordsFilterAttachment', 'Phụ lục', annexes, '— Tất cả phụ lục —')}
    ${select('recordsFilterCreator', 'Người tạo', creators, '— Tất cả người tạo —')}
    ${select('recordsFilterStd', 'Tiêu chuẩn', standards, 'Mọi tiêu chuẩn')}
    <div class="d-flex align-items-center gap-1">
      ${dateField({ id: 'recordsDateFrom', label: 'Lập từ ngày', change: redraw })} –
      ${dateField({ id: 'recordsDateTo', label: 'Lập đến ngày', change: redraw })}
    </div>
    <button type="button" class="btn btn-outline-secondary" @click=${resetRecordFilters}>Xoá lọc</button>`
}

publish({
  _filterRecords: shownRecords,
  _populateRecordsFilters: redraw,
  _updateRecFilterBtn: redraw,
  toggleRecordFilters,
  resetRecordFilters,
})
