// What the two books of centrifuged latex have in common: search, buttons, table, deleting.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { failure, skeleton } from '#components/screens'
import { hasBeenRead } from '#components/tables/server-list'
import { searchField } from '#components/fields/search-field'
import { showToast } from '#components/toast'
import { unroll } from '#components/tables/unroll'
import type { LabList, LabRow } from '#chatluong/frame/lists'
import { getLatexSpecs } from '#chatluong/verdicts/standards'

/**
 * One instance, made when the module loads and shared by both books; each drawing hands it the
 * rows, the column count and the line to draw a row with.
 */
const more = unroll()

/**
 * Holds what differs between the two books. The frame keeps no data of its own: a book builds this
 * object anew on each drawing, while `search` has to be the same lasting object, because the typed
 * text is written into it.
 */
export interface LatexBook<Row extends LabRow> {
  list: LabList<Row>
  name: string
  /** Its search field. */
  search: { id: string; hint: string; text: string }
  /** Beside the search. */
  filters?: unknown
  /**
   * Already filtered by the book. The frame filters nothing, and its footer counts these rows, not
   * those of `list`.
   */
  shown: readonly Row[]
  /** Of a column of numbers or marks with its class. */
  head: readonly (string | readonly [label: string, look: string])[]
  bodyId: string
  /**
   * Has to return one cell more than `head` has entries, since the frame adds an unnamed last
   * column for the row's buttons.
   */
  line: (row: Row) => unknown
  nothingFound: string
  exported: () => unknown
  add: { label: string; open: () => unknown }
}

/**
 * The card has three states. A list that was read shows its table, even below a failure notice, so
 * old rows stay usable; one with a problem and no reading shows the notice alone; otherwise the
 * skeleton stands in.
 */
export function latexBook<Row extends LabRow>(book: LatexBook<Row>) {
  const { list, search, shown, head, add } = book
  return html`<div class="d-flex flex-column gap-2">
    <div class="k-bar">
      ${searchField(search.id, search.hint, search.text, (value) => (search.text = value))} ${book.filters}
      <span class="k-push d-flex gap-2 flex-wrap">
        <button type="button" class="btn btn-outline-secondary" @click=${book.exported}>📊 Xuất Excel</button>
        ${me.writes ? button(html`➕ ${add.label}`, () => add.open(), { look: 'btn btn-primary' }) : nothing}
      </span>
    </div>
    ${list.problem && failure(`Không đọc được ${book.name}.`, list.rows.length ? 'Số liệu dưới đây là bản trên máy.' : 'Kiểm tra mạng rồi thử lại.', () => void list.load())}
    <div class="card">
      ${
        hasBeenRead(list)
          ? html`<div class="k-scroll" style="max-height:70vh">
                <table class="table table-hover k-table k-stack k-led k-named">
                  <thead>
                    <tr>
                      ${head.map((one) => (typeof one === 'string' ? html`<th>${one}</th>` : html`<th class=${one[1]}>${one[0]}</th>`))}
                      <th></th>
                    </tr>
                  </thead>
                  <tbody id=${book.bodyId}>
                    ${
                      shown.length
                        ? more(shown, head.length + 1, book.line)
                        : html`<tr>
                            <td colspan=${head.length + 1} class="k-wrap py-4 text-center">${book.nothingFound}</td>
                          </tr>`
                    }
                  </tbody>
                </table>
              </div>
              <div class="card-footer bg-white">${shown.length} dòng</div>`
          : list.problem
            ? nothing
            : skeleton()
      }
    </div>
  </div>`
}

/** A button of a row; `of` names its record for those who hear the page. */
export const rowButton = (sign: string, title: string, of: string | undefined, run: () => unknown) =>
  html`<button type="button" class="btn btn-link" title=${title} aria-label="${title} ${of}" @click=${run}>
    ${sign}
  </button>`

/** Grades of the standard; one that it no longer has stays with its record. */
export const latexGrades = (stored?: string) =>
  [...new Set([...Object.keys(getLatexSpecs()), ...(stored ? [stored] : [])])].map((value) => ({ value, label: value }))

/**
 * Keeps just the named fields, as text. Null and undefined become an empty string: `{ batchNM: '
 * 12 ', note: null }` gives `{ batchNM: '12', note: '' }`.
 */
export const trimmedFields = (typed: Record<string, unknown>, ...fields: string[]) =>
  Object.fromEntries(fields.map((field) => [field, String(typed[field] ?? '').trim()]))

/** Asks first. The record stays where the trash could not take it. */
export async function removeRecord(list: LabList<any>, id: string, question: string, said?: string, label?: string) {
  if (!(await ask({ title: question, yes: 'Xóa', no: 'Giữ lại', danger: true }))) return
  try {
    // The two texts change places here: this function takes `said` before `label`, `remove` the
    // other way round. Both are strings, so a mix-up is easy to miss.
    await list.remove(id, label, said)
  } catch (error) {
    // The error ends here, so a caller cannot tell a failed removal from a declined or a finished
    // one.
    showToast(`Chưa xóa được: ${reasonOf(error)}`, 'error')
  }
}
