// The sample book of block rubber: its list with filters, and what can be done with a sample.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { dayPicker } from '#chatluong/frame/day-picker'
import { type MenuItem, menuButton } from '#components/page/menu'
import { keptOverReload } from '#components/page/place'
import { failure, redraw, skeleton, type View } from '#components/screens'
import { hasBeenRead } from '#components/tables/server-list'
import { searchField } from '#components/fields/search-field'
import { selectField } from '#components/fields/select-field'
import { unroll } from '#components/tables/unroll'
import type { SvrSample } from '#records/laboratory-samples'
import { SVR10_ML_FIXED_QTY, SVR10_ML_FROM_DATE } from '#chatluong/terms/core/constants'
import { INDICATOR_KEYS, INDICATOR_LABELS, indicatorOf, quantityOf } from '#chatluong/terms/core/indicators'
import { liquidationOf, searchedBook, sampleStatus, sampleStatusTexts } from '#chatluong/samples/core/sample-book'
import { lotKey } from '#chatluong/terms/core/lot-identity'
import { lotVerdicts } from '#chatluong/verdicts/verdict-year'
import { factoryFullName } from '#chatluong/frame/organisation'
import { me } from '#utils/me'
import { dayAlone, dayStands } from './day-first'
import { loadSamples, labLots, sampleList, samples } from './samples'
import { showDay, today } from '#utils/dates'
import { db, doc, serverTimestamp, updateDoc } from '#utils/db'
import { isUnsentId } from '#utils/lists/device-list'
import { whenOthersRest } from '#utils/page/idle'
import { later, publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { sampleFilter } from './sample-state'

const further = unroll()

/** More in the menu of a sample, and more buttons above the list; who builds one adds it here. */
export const sampleActions: ((sample: SvrSample) => MenuItem | false | undefined)[] = []
/**
 * Each is called anew at every drawing of the bar, in the order in which they were added.
 */
export const bookButtons: View[] = []

export const { printNhanMauLuu } = later(() => import('./sample-labels'), 'printNhanMauLuu')

/**
 * The searchable form of all samples, shared by the drawing and the idle work below. Undefined
 * means that the samples have changed since it was built, and whoever needs it next builds it.
 */
let book: ReturnType<typeof searchedBook> | undefined
let isPlanned = false
// The old book is dropped at once, so no search can run on outdated samples, but the new one waits
// for a quiet moment. Several changes in a row share one such wait.
onChanged('samples', () => {
  book = undefined
  if (isPlanned) return
  isPlanned = true
  void whenOthersRest().then(() => {
    isPlanned = false
    // A drawing may have built the book during the wait, and then that one is used instead of
    // building it twice.
    return (book ??= searchedBook(samples, factoryFullName)).enter()
  })
})
/** What the four filters leave, hidden samples too, in the order of the book. */
export const filteredSamples = () => (book ??= searchedBook(samples, factoryFullName)).find(sampleFilter, lotVerdicts())

/**
 * More than one, because the sample itself is among the lots with its key. Deleted samples neither
 * get the mark nor cause it, so deleting one of two doubles clears the other.
 */
const isDouble = (sample: SvrSample) =>
  !sample.deletedAt &&
  !!sample.batchPKN &&
  labLots()
    .all(lotKey(sample))
    .filter(({ deletedAt }) => !deletedAt).length > 1

/** The list follows by itself; others say that something has changed. */
const _applyAllSampleFilters = () => redraw()

/** Lots of SVR 10 are tested for their viscosity, from a production day on. Samples from before the rule are mended. */
function addViscosityToSvr10() {
  // Without the right to write nothing is changed, not even in memory, so the screen does not show
  // a test that the server lacks.
  if (!me.writes) return
  const wanted = { chkML: true, qtyML: SVR10_ML_FIXED_QTY }
  // Days are compared as text, which works for year-month-day; a sample without a day counts as ''
  // and stays out. The quantity goes through Number, so a right value that was stored as text is
  // not written again. Samples already mended drop out here, which is why this can run after every
  // read of the list.
  const late = samples.filter(
    ({ grade, sampleDate = '', chkML, qtyML }) =>
      grade === 'SVR 10' &&
      sampleDate >= SVR10_ML_FROM_DATE &&
      !(chkML === true && Number(qtyML) === SVR10_ML_FIXED_QTY),
  )
  let written = 0
  for (const sample of late) {
    // The copy in memory is mended first, for deleted and unsent samples too, so that the list
    // shows the test without waiting for the server.
    Object.assign(sample, wanted)
    // An unsent sample has no document on the server yet that could be updated, and a deleted one
    // is not worth a write.
    if (isUnsentId(sample.id) || sample.deletedAt) continue
    // Counts the writes that were started, not those that the server has confirmed.
    written++
    // Not awaited, so one slow or refused write does not hold up the rest. A failure is logged
    // with the id of the sample, and the loop goes on.
    updateDoc
      .unasked(doc(db, sampleList.name, sample.id), { ...wanted, updatedAt: serverTimestamp() })
      .catch((error: unknown) => console.warn('[SVR10-ML] chưa ghi được lô', sample.id, error))
  }
  if (!written) return
  console.info(`[SVR10-ML] Bổ sung Mooney cho ${written} lô SVR 10 (NSX >= ${SVR10_ML_FROM_DATE}).`)
}
onChanged('samplesRead', (kind) => kind === 'SVR' && addViscosityToSvr10())

// ---- the table

const badges = { pending: 'k-st warn', testing: 'k-st info', completed: 'k-st ok' }

/**
 * Deleted goes before everything else and hides the other badges. Otherwise the state comes first,
 * and the marks for unsent and for a double number can both follow it.
 */
function status(sample: SvrSample) {
  if (sample.deletedAt) return html`<span class="k-st">Đã xóa</span>`
  const state = sampleStatus(sample, lotVerdicts())
  return html`<span class=${badges[state]}>${sampleStatusTexts[state]}</span>
    ${isUnsentId(sample.id) ? html`<span class="k-st warn">Chưa gửi</span>` : nothing}
    ${isDouble(sample) ? html`<span class="k-st bad" title="Hai mẫu cùng số P.KN trong năm sản xuất">Trùng P.KN</span>` : nothing}`
}

/**
 * The form is loaded when a sample is first edited, so the list can be shown without it.
 */
const edit = async (sample: SvrSample) => (await import('./sample-entry-form')).openSampleForm(sample)

const line = (sample: SvrSample) => {
  const { batchNM, materialSuffix, batchPKN, grade, factory, sampleDate, prepDate, preparer, deletedAt } = sample
  dayStands()
  // Until the whole book has been read, the rows may come from the reading of a single day. They
  // can be looked at, but the edit button is disabled and the menu stays empty.
  const isWhole = hasBeenRead(sampleList)
  // An action that does not suit a sample returns false or undefined and drops out here.
  const more = isWhole ? sampleActions.map((action) => action(sample)).filter(Boolean) : []
  return html`<tr class=${deletedAt ? 'text-secondary' : ''}>
    <td><b>${batchPKN}</b></td>
    <td data-label="Lô NM">${batchNM}${materialSuffix}</td>
    <td>${grade}</td>
    <td>${factoryFullName(factory)}</td>
    <td data-label="NSX">${showDay(sampleDate)}</td>
    <td data-label="Soạn">${showDay(prepDate)}</td>
    ${INDICATOR_KEYS.map((flag) => {
      const quantity = sample[flag] && sample[quantityOf(flag)]
      return html`<td class=${quantity ? 'k-num' : 'k-num k-off'} data-label=${indicatorOf(flag)}>
        ${quantity || ''}
      </td>`
    })}
    <td data-label="Thanh lý">${showDay(liquidationOf(sample))}</td>
    <td>${preparer}</td>
    <td class="k-lead">${status(sample)}</td>
    <td class="text-end">
      ${
        me.writes && !deletedAt
          ? html`<button
              type="button"
              class="btn btn-link"
              aria-label="Sửa mẫu ${batchPKN}"
              title="Sửa mẫu"
              ?disabled=${!isWhole}
              @click=${() => edit(sample)}
            >
              ✏️
            </button>`
          : nothing
      }
      ${menuButton(`Việc khác với mẫu ${batchPKN}`, more)}
    </td>
  </tr>`
}

/**
 * Ten fixed columns, six before the indicators and four after them, the last of which holds the
 * buttons. With eight indicators, for example, the row would span 18. A column added to the head
 * and to the rows must be added here too, or the full-width rows no longer fit.
 */
const columns = 10 + INDICATOR_KEYS.length

/**
 * Called when no row is left to show, with the number that the filters found. Anything above zero
 * therefore means deleted samples that the checkbox hides, and this is said before the other
 * reasons, since changing the day would not help.
 */
function nothingFound(hidden: number) {
  dayStands()
  const { prepDate, sampleDate, status, search } = sampleFilter
  // An unread list has no samples either, so the book is called empty only once it has been read.
  const isEmpty = hasBeenRead(sampleList) && !samples.length
  const what = hidden
    ? `${hidden} mẫu đã xóa đang ẩn.`
    : !isEmpty
      ? prepDate === today() && !sampleDate && !status && !search
        ? 'Hôm nay chưa soạn mẫu nào.'
        : 'Không có mẫu nào theo bộ lọc này.'
      : 'Sổ soạn mẫu còn trống.'
  return html`<tr>
    <td colspan=${columns} class="k-wrap py-4 text-center">
      <strong>${what}</strong> ${
        !isEmpty && !hidden ? button('Xem tất cả các ngày', showAll, { look: 'btn btn-link' }) : nothing
      }
    </td>
  </tr>`
}
/** Of all days first those that were looked for. */
function showAll() {
  const { prepDate, sampleDate, status, search } = sampleFilter
  // If a day or a status narrowed the list, the search text is kept and now looks through all
  // days. If the text was the only filter, it is what found nothing, and it goes. With today and
  // "CV60" set, the first press leaves "CV60" and a second one clears it. The checkbox for deleted
  // samples is not touched.
  const isNarrow = !!(prepDate || sampleDate || status)
  Object.assign(sampleFilter, { prepDate: '', sampleDate: '', status: '', search: isNarrow ? search : '' })
  redraw()
}

/**
 * Makes the handler for one field. The filters are a shared object that is changed in place, so
 * nothing shows until the redraw.
 */
const change = (field: 'prepDate' | 'sampleDate' | 'status' | 'search') => (value: string) => {
  sampleFilter[field] = value
  redraw()
}

/**
 * The days that the day picker marks. Deleted samples do not count, so a day on which everything
 * was deleted stays unmarked, and the set leaves each day once.
 */
const preparationDays = () =>
  new Set(samples.flatMap(({ deletedAt, prepDate }) => (prepDate && !deletedAt ? [prepDate] : [])))

const filters = () =>
  html`<div>
      <label class="form-label" for="samplePrepDateFilter">Ngày soạn mẫu</label>
      ${dayPicker(
        keptOverReload({
          id: 'samplePrepDateFilter',
          value: sampleFilter.prepDate,
          marked: preparationDays,
          hint: 'Có dữ liệu',
          optional: true,
          change: change('prepDate'),
        }),
      )}
    </div>
    <div>
      <label class="form-label" for="sampleDateFilter">Ngày sản xuất</label>
      ${dateField({ id: 'sampleDateFilter', value: sampleFilter.sampleDate, change: change('sampleDate') })}
    </div>
    ${selectField(
      'sampleStatusFilter',
      'Trạng thái',
      choices(
        Object.entries(sampleStatusTexts).map(([value, label]) => ({ value, label })),
        sampleFilter.status,
        'Tất cả',
      ),
      (value) => change('status')(value),
    )}
    ${searchField('sampleSearch', 'Số lô, P.KN, hạng, nhà máy, người soạn', sampleFilter.search, change('search'))}
    <label class="form-check mb-2">
      <input
        class="form-check-input"
        type="checkbox"
        .checked=${sampleFilter.deleted}
        @change=${({ target }: Event) => {
          sampleFilter.deleted = (target as HTMLInputElement).checked
          redraw()
        }}
      />
      Hiển thị đã xóa
    </label>`

/**
 * Draws one of three states: the table as soon as there are rows to trust for the chosen day or
 * the whole book, just the failure if reading failed before that, and otherwise a skeleton.
 */
export function bookView() {
  // While the whole book is still on its way, the samples of the chosen preparation day may
  // already be there, and they are shown first.
  const early = hasBeenRead(sampleList) ? undefined : dayAlone(sampleFilter.prepDate)
  // The early samples get a book of their own for this one drawing. Put into the shared one, a
  // single day would pass for the whole book in later searches.
  const found = early ? searchedBook(early, factoryFullName).find(sampleFilter) : filteredSamples()
  // Deleted samples are taken out here and not in the search, because the difference between found
  // and shown tells the empty table how many are hidden.
  const shown = found.filter(({ deletedAt }) => sampleFilter.deleted || !deletedAt)
  return html`<div class="d-flex flex-column gap-2">
    <div class="k-bar">
      ${filters()}<span class="k-push d-flex gap-2 flex-wrap">${bookButtons.map((button) => button())}</span>
    </div>
    ${sampleList.problem && failure('Không đọc được sổ soạn mẫu.', samples.length ? 'Số liệu dưới đây là bản trên máy.' : 'Kiểm tra mạng rồi thử lại.', () => void loadSamples())}
    <div class="card">
      ${
        early || hasBeenRead(sampleList)
          ? html`<div class="k-scroll" style="max-height:70vh">
                <table class="table table-hover k-table k-stack k-led">
                  <thead>
                    <tr>
                      <th>P.KN</th>
                      <th>Lô NM</th>
                      <th>Hạng Dự Kiến</th>
                      <th>Nhà máy</th>
                      <th>Ngày SX</th>
                      <th>Ngày SM</th>
                      ${INDICATOR_KEYS.map((flag) => html`<th class="k-num" title=${INDICATOR_LABELS[flag]}>${indicatorOf(flag)}</th>`)}
                      <th>Thanh lý</th>
                      <th>Người soạn</th>
                      <th>Trạng thái</th>
                      <th></th>
                    </tr>
                  </thead>
                  <tbody id="samplesTableBody">
                    ${shown.length ? further(shown, columns, line, 'mẫu') : nothingFound(found.length)}
                  </tbody>
                </table>
              </div>
              <div class="card-footer bg-white">
                ${shown.length} mẫu${early && !sampleList.problem ? ' · Đang đọc cả sổ…' : nothing}
              </div>`
          : sampleList.problem
            ? nothing
            : skeleton()
      }
    </div>
  </div>`
}

publish({ _getFilteredSamples: filteredSamples, _applyAllSampleFilters, _normalizeSvr10ML: addViscosityToSvr10 })
