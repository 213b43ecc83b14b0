// Dry rubber that is returned to teams outside the weighings: the card `qtSlCard` of the settings, for administrators of the page.
import { html, nothing } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { ask, showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { numberField } from '#components/fields/number-field'
import { table } from '#components/tables/plain-table'
import { redraw, show } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { bounds } from '#components/forms/stands'
import { RUBBER_RETURNS, RETURNED_RUBBER_FIELDS, type ReturnedRubber } from '#records/plans'
import { addDoc, collection, db, deleteDoc, doc, getDocsFromServer, query, where } from '#utils/db'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { keepPresent } from '#utils/page/present'
import { byText } from '#utils/text'
import { doiName, teamName } from '#sanluong/core/names'
import { DOIS } from '#sanluong/page'
import { showMonth, thisMoment, thisMonth, thisYear } from '#utils/dates'
import {
  yearCardBody,
  yearCard,
  yearCardHead,
  loadYearCard,
  refuseNonAdmin,
  monthNow,
  MONTHS,
  yearSelect,
} from './year-card'

type Returned = ReturnedRubber & { id: string }
/**
 * The form and the list share this state, including the `year` that `yearCard` adds. The month
 * stays empty until `initQuiTra` fills it.
 */
const returned = yearCard({
  rows: [] as Returned[],
  amount: null as number | null,
  note: '',
  team: '',
  month: '',
  /** Entries made on this page: each begins with empty fields. */
  entered: 0,
})

/**
 * Reads the whole chosen year from the server, so an entry just added or deleted shows up
 * correctly in the list.
 */
export const loadReturnedRubber = () =>
  loadYearCard(
    returned,
    async (year) => (await getDocsFromServer(query(collection(db, RUBBER_RETURNS), where('year', '==', year)))).docs,
    (docs) => {
      // The document's id is written last, so that a stored field of the same name cannot replace
      // it; deleting relies on it.
      const rows = docs.map((found) => ({ ...(found.data() as ReturnedRubber), id: found.id }))
      returned.rows = rows.sort(byText((row) => `${row.month} ${row.tenDoi}`))
    },
  )

/**
 * Checks the fields, settles the year with the user if the month is still to come, saves, then
 * empties the amount and note and reads the list again. Any refusal or failure returns early and
 * leaves what was typed in place.
 */
export async function addReturnedRubber() {
  if (refuseNonAdmin()) return
  const { year, month, team, amount, note } = returned
  if (!team) return notify('Chọn đội.', 'warning')
  // Zero is refused as well as an empty field.
  if (!amount) return notify('Nhập số lượng (kg).', 'warning')
  // In January the year is the new one, and what is entered is often December's.
  if (`${year}-${month}` > thisMonth()) {
    // Takes the latest year in which this month has already come. In January 2026, with 2026 and
    // month 12 chosen, "2026-12" is after "2026-01", so 2025 is proposed. With 2027 and month 01
    // chosen, "2026-01" is not after it, so 2026 is proposed.
    const last = `${thisYear()}-${month}` > thisMonth() ? thisYear() - 1 : thisYear()
    const meant = showMonth(`${last}-${month}`)
    const title = `${showMonth(`${year}-${month}`)} chưa tới`
    if (!(await ask({ title, text: `Thêm vào ${meant.toLowerCase()}?`, yes: meant, no: 'Xem lại' }))) return
    // The card itself moves to that year, so the list read after saving is the one that contains
    // the new entry.
    returned.year = last
  }
  // The year is read from the state again because the question may just have changed it; month,
  // team, amount and note are those from before the question.
  const entry: ReturnedRubber = {
    year: returned.year,
    month,
    idphongban: team,
    tenDoi: doiName(team),
    amount,
    note: note.trim(),
    createdAt: thisMoment().toISOString(),
    createdBy: me.id,
  }
  try {
    await addDoc(collection(db, RUBBER_RETURNS), entry)
  } catch (error) {
    return notify(`Lỗi lưu qui trả: ${reasonOf(error)}`, 'error')
  }
  // Reached only once the entry is stored. Team and month stay chosen for the next entry.
  returned.amount = null
  returned.note = ''
  // A new number makes `keyed` build the amount and note fields afresh, so no typed text is left
  // in the old inputs.
  returned.entered++
  await loadReturnedRubber()
}

/**
 * The right is checked before the question, so someone without it is never asked to confirm. If
 * the deletion fails, the list stays as it was.
 */
export async function deleteReturnedRubber(id: string) {
  if (refuseNonAdmin() || !(await showConfirm('Xóa dòng qui trả này?'))) return
  try {
    await deleteDoc(doc(db, RUBBER_RETURNS, id))
  } catch (error) {
    return notify(`Lỗi xóa: ${reasonOf(error)}`, 'error')
  }
  await loadReturnedRubber()
}

/**
 * The team's name stored with the entry comes first; the current name is looked up only where none
 * was stored.
 */
const returnedRows = () =>
  table({
    columns: [
      { label: 'Tháng', show: ({ month, year }) => html`${month}/${year}` },
      { label: 'Đội', show: ({ tenDoi, idphongban }) => tenDoi || teamName(idphongban) },
      { label: 'Quy khô (kg)', show: ({ amount }) => showNumber(amount, 2), number: true },
      { label: 'Ghi chú', show: ({ note }) => note, long: true },
      {
        label: '',
        show: ({ id }) =>
          me.writes ? button('Xóa', () => deleteReturnedRubber(id), { look: 'btn btn-link text-danger' }) : nothing,
      },
    ],
    rows: returned.rows,
    none: html`<p class="card-body m-0">Chưa có qui trả bổ sung năm ${returned.year}.</p>`,
    key: ({ id }) => id,
  })

/**
 * Month values have two digits because `addReturnedRubber` compares year and month as text:
 * "2026-9" would count as later than "2026-10".
 */
const returnedForm = () =>
  html`<div class="card-body k-bar align-items-end" id="qtSlForm">
    ${selectField(
      'qtThang',
      'Tháng',
      choices(
        MONTHS.map((month) => ({ value: month.padStart(2, '0'), label: `Tháng ${month}` })),
        returned.month,
      ),
      (value) => (returned.month = value),
    )}
    ${selectField(
      'qtDoi',
      'Đội',
      choices(
        [...DOIS]
          .sort(byText((team) => team.ten_doi))
          .map(({ idphongban, ten_doi }) => ({ value: idphongban, label: ten_doi || idphongban })),
        returned.team,
        '— Chọn đội —',
      ),
      (value) => (returned.team = value),
    )}
    <div>
      <label class="form-label" for="qtKg">Số lượng</label>
      ${keyed(
        returned.entered,
        numberField({
          amount: true,
          decimals: 2,
          ...bounds(RETURNED_RUBBER_FIELDS, 'amount'),
          id: 'qtKg',
          value: returned.amount,
          unit: 'kg',
          change: (value) => Object.assign(returned, { amount: value, changed: value !== null }),
        }),
      )}
    </div>
    <div class="flex-fill">
      <label class="form-label" for="qtGhiChu">Ghi chú</label>
      ${keyed(
        returned.entered,
        html`<input
          class="form-control"
          id="qtGhiChu"
          .value=${returned.note}
          @input=${({ target }: Event) => (returned.note = (target as HTMLInputElement).value)}
        />`,
      )}
    </div>
    ${busyButton('➕ Thêm qui trả', addReturnedRubber)}
  </div>`

/** The month goes with its year: December of the old one is not that of the new one. */
const isEntering = () => returned.amount !== null
// The year is held back while an amount is being entered, or while a month other than December is
// chosen. It stands before the month's rule for a reason: once the month has become 01, this
// condition would hold the old year.
keepPresent(returned, 'year', thisYear, {
  unless: () => isEntering() || !['', '12'].includes(returned.month),
  read: loadReturnedRubber,
})
// Redrawing is enough here, as the list covers the whole year whatever month is chosen.
keepPresent(returned, 'month', monthNow, { unless: isEntering, read: redraw })

export function initQuiTra() {
  // A month that is already chosen survives a second call.
  returned.month ||= monthNow()
  show(
    'qtSlCard',
    () =>
      html`${yearCardHead('➕ Qui trả quy khô bổ sung', yearSelect(returned, 'qtNam', loadReturnedRubber))}
      ${me.writes ? returnedForm() : nothing} ${yearCardBody(returned, loadReturnedRubber, returnedRows)}`,
  )
  return loadReturnedRubber()
}

publish({
  initQuiTra,
  loadQuiTraList: loadReturnedRubber,
  addQuiTra: addReturnedRubber,
  delQuiTra: deleteReturnedRubber,
})
