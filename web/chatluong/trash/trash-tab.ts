// The trash: everybody who works here puts records back, administrators end them.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { searchField } from '#components/fields/search-field'
import { selectField } from '#components/fields/select-field'
import type { TrashEntry } from '#records/lab-trash'
import { showDay, showDayTime } from '#utils/dates'
import { backupCard } from '#chatluong/backup/backup-restore'
import { me } from '#utils/me'
import { trashLabel } from './trash-labels'
import {
  deleteChosenForGood,
  deleteForGood,
  isExpired,
  trashKinds,
  loadTrash,
  MOST_SHOWN,
  nameInTrash,
  purgeExpiredTrash,
  restoreChosen,
  restoreOne,
  shownTrash,
  trash,
} from './trash-list'

/**
 * Choosing a kind loads the list again, which is how entries beyond the MOST_SHOWN newest come
 * within reach. New search words start no load here, but they empty the choice, so ticks made
 * under the earlier words do not carry over to rows that the new words may hide.
 */
const filters = () =>
  html`${selectField('trashKind', 'Loại dữ liệu', choices(trashKinds(), trash.kind, 'Tất cả loại dữ liệu'), (value) => {
    trash.kind = value
    void loadTrash()
  })}
  ${searchField('trashSearch', 'Bản ghi, người xóa…', trash.words, (words) => {
    trash.words = words
    trash.chosen.clear()
  })}`

const buttons = () => {
  const other = { look: 'btn btn-outline-secondary' }
  const danger = { look: 'btn btn-outline-danger', busy: 'Đang xóa…' }
  // The number of ticked entries goes into both labels that act on the choice: three ticks give "
  // (3)", none give no suffix at all.
  const count = trash.chosen.size ? ` (${trash.chosen.size})` : ''
  // Restoring depends on me.writes and the two deleting buttons on me.isAdmin, each tested apart.
  // Hiding a button is only display; permanentDeleteFromTrash makes its own check for an
  // administrator.
  return html`<div class="k-push d-flex flex-wrap gap-2">
    ${me.writes ? busyButton(`↩ Khôi phục đã chọn${count}`, restoreChosen, { ...other, busy: 'Đang khôi phục…' }) : ''}
    ${
      me.isAdmin
        ? [
            busyButton(`✕ Xóa vĩnh viễn đã chọn${count}`, deleteChosenForGood, danger),
            busyButton('Dọn mục hết hạn', purgeExpiredTrash, danger),
          ]
        : ''
    }
  </div>`
}

/**
 * The first and last cells are drawn only for those who may write, under the same condition as
 * their headings in table(): seven columns for them, five for the others. Change both places
 * together, or cells and headings no longer line up. The ✕ lies inside the last cell, so it takes
 * both me.writes and me.isAdmin.
 */
function row(entry: TrashEntry) {
  const { id, originalCollection, deletedByName, deletedAt, expiresAt } = entry
  // An expired entry is dimmed and its date marked, but it keeps its tick box and buttons until it
  // is purged.
  const over = isExpired(entry)
  // Set.delete answers false when the id was not ticked, and only then is it added, so one handler
  // serves both directions. A click changes the box without the template knowing; live() compares
  // with the box as it stands, so box and trash.chosen agree after each redraw.
  return html`<tr class=${over ? 'opacity-50' : ''}>
    ${
      me.writes
        ? html`<td>
            <input
              type="checkbox"
              class="form-check-input"
              aria-label="Chọn ${nameInTrash(entry)}"
              .checked=${live(trash.chosen.has(id))}
              @change=${() => {
                if (!trash.chosen.delete(id)) trash.chosen.add(id)
                redraw()
              }}
            />
          </td>`
        : nothing
    }
    <td><span class="badge text-bg-light border" style="font-size:.875rem">${trashLabel(originalCollection)}</span></td>
    <td class="k-wrap">${nameInTrash(entry)}</td>
    <td>${deletedByName}</td>
    <td>${showDayTime(deletedAt)}</td>
    <td class=${over ? 'text-danger fw-bold' : ''}>${showDay(expiresAt)}${over ? ' (đã hết hạn)' : ''}</td>
    ${
      me.writes
        ? html`<td>
            <button type="button" class="btn btn-link" title="Khôi phục" @click=${() => restoreOne(id)}>↩</button>
            ${
              me.isAdmin
                ? button('✕', () => deleteForGood(id), { look: 'btn btn-link text-danger', title: 'Xóa vĩnh viễn' })
                : nothing
            }
          </td>`
        : nothing
    }
  </tr>`
}

function table() {
  const rows = shownTrash()
  // The order of these three checks matters: a failed load must show its problem and a way to
  // retry, not pass for an empty trash.
  if (trash.problem) return failure(`Lỗi tải dữ liệu: ${trash.problem}`, '', () => void loadTrash())
  // Only a first load shows the skeleton; while a later one runs, the entries already held stay on
  // screen.
  if (trash.loading && !trash.items.length) return skeleton('Đang tải...')
  if (!rows.length) return empty('Thùng rác trống', nothing, '🗑️')
  // Only the shown rows count. With two of three ticked this is false, so the heading's box ticks
  // all three; the next click finds it true and empties the choice. The set is replaced whole, so
  // ids of rows not shown drop out of it. every() would be true for no rows, but that case has
  // returned above.
  const all = rows.every(({ id }) => trash.chosen.has(id))
  // The note at the foot looks at trash.items, not at the rows, because the limit concerns what
  // was loaded: it stays even when a search leaves few rows.
  return html`<div class="k-scroll" style="max-height:65vh">
      <table class="table table-hover k-table">
        <thead>
          <tr>
            ${
              me.writes
                ? html`<th>
                    <input
                      type="checkbox"
                      class="form-check-input"
                      aria-label="Chọn tất cả"
                      .checked=${live(all)}
                      @change=${() => {
                        trash.chosen = new Set(all ? [] : rows.map(({ id }) => id))
                        redraw()
                      }}
                    />
                  </th>`
                : nothing
            }
            <th>Loại dữ liệu</th>
            <th>Bản ghi</th>
            <th>Người xóa</th>
            <th>Ngày xóa</th>
            <th>Hết hạn</th>
            ${me.writes ? html`<th>Thao tác</th>` : nothing}
          </tr>
        </thead>
        <tbody>
          ${repeat(rows, ({ id }) => id, row)}
        </tbody>
      </table>
    </div>
    ${
      trash.items.length >= MOST_SHOWN
        ? html`<p class="small text-secondary m-0 p-3">
            Đang xem ${MOST_SHOWN} mục mới nhất. Chọn một loại dữ liệu để thấy những mục cũ hơn của loại đó.
          </p>`
        : nothing
    }`
}

export const view = () =>
  html`<div class="card">
      <div class="card-header k-bar">${filters()} ${buttons()}</div>
      ${table()}
    </div>
    ${backupCard()}`
/**
 * view only draws what `trash` holds at that moment, so opening the tab has to start the load.
 */
export const open = loadTrash
