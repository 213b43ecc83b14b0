// The storage tanks of a latex factory.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { showConfirm } from '#components/dialog'
import { empty, failure, redraw, skeleton, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { showToast } from '#components/toast'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { EudrFactories, factoryNow } from '#eudr/factories'
import { bookLabels } from '#sanxuat/core/rights'
import { lotBook } from '#eudr/lots/lot-store'
import { EudrAccess } from '#eudr/access'
import { containerBook, shippedStock } from '#eudr/containers/container-store'
import { showDay } from '#utils/dates'
import { FirestoreService } from '#utils/documents/firestore-service'
import { me } from '#utils/me'
import { showNumber } from '#utils/numbers'
import { matchesQuery } from '#utils/text'
import { latexForm } from './storage-form'
import { isMirrored, storageTanks, tankStore } from './storage-store'

/**
 * Asked while the screen is drawn, to decide which buttons appear. Both halves must hold: the user
 * may write at all, and `keeps` accepts the lot action for 'lytam' together with every key of
 * `bookLabels`.
 */
const may = (action: 'create' | 'edit' | 'delete') =>
  me.writes && EudrAccess.keeps(`lots:${action}`, 'lytam', ...Object.keys(bookLabels))
/**
 * The check at the moment of the click, against the factory chosen then. `markDone` and `remove`
 * stop when it answers falsy.
 */
const guarded = (action: string) => EudrAccess.guard(`lots:${action}`, factoryNow())

/**
 * The shared path of both changes: ask, write, reload the book, then report. The reload comes
 * before the success message, so the message appears once the rows are fresh. An error from the
 * write or from the reload ends in the same red message and goes no further.
 */
async function changeTank(question: string, run: () => Promise<unknown>, said: string) {
  if (!(await showConfirm(question))) return
  try {
    await run()
    await lotBook.refresh()
    showToast(said, 'success')
  } catch (error) {
    showToast(`Lỗi: ${(error as Error).message}`, 'error')
  }
}

export const tankList = {
  // A failed load is only logged, so the redraw still happens; `table` then picks the failure card
  // from `lotBook.problem`.
  async init() {
    await tankStore.load().catch(console.warn)
    redraw()
  },
  render: redraw,
  search: redraw,
  async markDone(id: string) {
    const tank = tankStore.getById(id)
    // The lookup covers only storage tanks of the chosen factory, so an id from another one stops
    // here. A mirrored tank stops too, since it is edited in the production app. The guard comes
    // last and is asked only about a tank that could be changed.
    if (!tank || isMirrored(tank) || !guarded('edit')) return
    await changeTank(
      'Đánh dấu bồn tồn trữ này ĐÃ XONG (sẵn sàng đóng container)?',
      () => FirestoreService.updateDoc(FINISHED_LOTS, id, { status: 'done' }),
      'Đã đánh dấu xong',
    )
  },
  async remove(id: string) {
    const tank = tankStore.getById(id)
    if (!tank || isMirrored(tank) || !guarded('delete')) return
    // The check below counts bales in containers, so the containers are brought up to date first.
    await containerBook.latest().catch(console.warn)
    // Any shipped bales end the removal before the question is even shown.
    if (shippedStock.lotShippedBales(id))
      return showToast('Bồn này đã có mủ trong container: bỏ khỏi container trước khi xóa.', 'warning')
    await changeTank('Xóa bồn tồn trữ này?', () => FirestoreService.deleteDoc(FINISHED_LOTS, id), 'Đã xóa')
  },
}

const button = (label: string, run: () => unknown) =>
  html`<button type="button" class="btn btn-link" @click=${run}>${label}</button>`

/**
 * A mirrored tank offers viewing only. For the others the first button opens the same form under
 * either name: 'Xem' when the tank is done or the user may not edit, otherwise 'Ghi nhật ký'.
 */
const row = (tank: FinishedLot) => {
  const { id, code, dailyFills = [], plotCodes = [], status } = tank
  const done = status === 'done'
  return html`<tr>
    <td><strong>${code}</strong> ${isMirrored(tank) ? html`<span class="k-st info">Ly Tâm</span>` : nothing}</td>
    <td>${tank.product}</td>
    <td>${showDay(tank.date)}</td>
    <td class="k-num">${dailyFills.length}</td>
    <td class="k-num"><strong>${showNumber(tank.totalKg ?? 0)}</strong></td>
    <td>
      <span class=${done ? 'k-st ok' : 'k-st warn'}>${done ? 'Đã xong' : 'Đang chứa'}</span>
      ${isMirrored(tank) ? html`<small class="text-secondary">${plotCodes.length} lô vườn</small>` : nothing}
    </td>
    <td>
      ${
        isMirrored(tank)
          ? html`${button('Xem', () => latexForm.openModal(id))}
              <small class="text-secondary">sửa ở app Sản xuất › Ly Tâm</small>`
          : html`${button(done || !may('edit') ? 'Xem' : 'Ghi nhật ký', () => latexForm.openModal(id))}
            ${!done && may('edit') ? button('Xong', () => tankList.markDone(id)) : nothing}
            ${may('delete') ? button('Xóa', () => tankList.remove(id)) : nothing}`
      }
    </td>
  </tr>`
}

function table() {
  // A load problem replaces the table only when there are no rows at all; rows already held stay
  // on screen.
  if (lotBook.problem && !lotBook.rows.length)
    return failure('Không tải được bồn tồn trữ.', 'Kiểm tra mạng rồi thử lại.', () => void tankList.init())
  // Without this step a book that has not loaded yet would look like a factory without tanks.
  if (!lotBook.loadedAt()) return html`<div class="card">${skeleton()}</div>`
  // `filter` makes a new array, so sorting leaves the book's own rows in place. Later dates come
  // first, compared as text, and a tank without a date counts as '' and sinks to the end.
  const found = storageTanks()
    .filter(({ code }) => matchesQuery(typed('latexSearch'), code))
    .sort((one, other) => ((one.date ?? '') < (other.date ?? '') ? 1 : -1))
  if (!found.length)
    return html`<div class="card">
      ${empty(
        EudrFactories.isLatexLine(factoryNow())
          ? 'Chưa có bồn tồn trữ. Bấm "+ Tạo bồn tồn trữ".'
          : 'Nhà máy này không làm latex. Chọn nhà máy ly tâm trên thanh công cụ.',
      )}
    </div>`
  // These must stay in the order of the cells in `row`. The pattern below gives 'Số lần nhập' and
  // 'Tổng KL (kg)' the number class that their cells carry.
  const heads = ['Mã Bồn', 'Sản Phẩm', 'Bắt đầu', 'Số lần nhập', 'Tổng KL (kg)', 'Trạng Thái', 'Thao Tác']
  return html`<div class="card k-scroll">
    <table class="table table-hover k-table">
      <thead>
        <tr>
          ${heads.map((head) => html`<th class=${/^Số|kg/.test(head) ? 'k-num' : ''}>${head}</th>`)}
        </tr>
      </thead>
      <tbody id="latexTanksBody">
        ${repeat(found, ({ id }) => id, row)}
      </tbody>
    </table>
  </div>`
}

export const latexStorageView = () =>
  html`<div class="k-bar align-items-center mb-2">
      <h2 class="h5 m-0">
        🛢️ Bồn Tồn Trữ
        <small class="text-secondary"
          >(latex — ${EudrFactories.shortName(factoryNow())}; 18 bồn, nhận từ các bồn nạp liệu)</small
        >
      </h2>
      <span class="k-push k-bar align-items-center">
        ${filterSearch('latexSearch', 'Tìm mã bồn', 'Tìm mã bồn...')}
        ${
          may('create') && EudrFactories.isLatexLine(factoryNow())
            ? html`<button type="button" class="btn btn-primary" @click=${() => latexForm.openModal()}>
                + Tạo bồn tồn trữ
              </button>`
            : nothing
        }
      </span>
    </div>
    <p class="text-secondary">
      Bồn tồn trữ tự đồng bộ từ app Quản Lý Sản Xuất › 🧪 Ly Tâm Latex (1 bồn = 1 lô) — nhập / sửa ở đó
    </p>
    ${table()}`
