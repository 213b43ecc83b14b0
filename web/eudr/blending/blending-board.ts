// The board of the chosen factory's tanks or compartments.
import { factoryNow } from '#eudr/factories'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { openMenu } from '#components/page/menu'
import { empty, failure, skeleton, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { capped } from '#components/tables/unroll'
import type { Tank } from '#records/blending'
import { isCompartment, ofFactory, statusLabel, tankLabel } from '#eudr/blending/core/tanks'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { matchesQuery } from '#utils/text'
import { compartmentBoard } from './compartment-board'
import { containerKind, boardFrame } from './blending-frame'
import { mayWrite } from './blending-rights'
import { excessNote } from './excess-note'
import { sourceBadge } from './tank-sources'
import { statusLooks, statusSteps } from './tank-status'
import { isHeld, loadProblem, readDownTo, tanks } from './tank-list'
import { openTank } from './open-tank'
import { tankNotes } from './tank-notes'
import { removeTank } from './tank-removal'

/**
 * Keyed by what containerKind() answers for the chosen factory. The keys also type the argument of
 * list(), so a further kind of container needs an entry here before the board can draw it.
 */
const texts = {
  coagulum: {
    heading: '🟤 Ngăn Lưu Trữ',
    under: 'kho tích lũy mủ tạp — Ngăn → nhiều đợt nhập',
    search: 'Tìm số ngăn / đội...',
    add: '+ Thêm ngăn',
  },
  feed: {
    heading: '🛢️ Bồn Nạp Liệu',
    under: 'gom xe vào bồn nạp liệu (4 bồn) → chuyển sang Bồn tồn trữ',
    search: 'Tìm mã bồn nạp...',
    add: '+ Tạo bồn nạp',
  },
  latex: {
    heading: '🫙 Hồ Phối Liệu',
    under: 'gom xe → hồ, tự gom mã lô nguồn',
    search: 'Tìm mã hồ / tên ngăn...',
    add: '+ Tạo hồ',
  },
}

/**
 * Limit handed to capped(). With no work date chosen the filter below lets tanks of all dates
 * through, so the table could otherwise grow with each older day that is read.
 */
const MAX_SHOWN = 300

/** The tanks of the work date. */
function shown() {
  // Factory, day and search text are read anew at each call, so a redraw is enough to apply a
  // change to them. An empty day switches the date test off.
  const [factory, day] = [factoryNow(), boardFrame.getWorkDate()]
  const search = typed('blendingSearch')
  // Compartments are left out because compartmentBoard() draws them. The search also looks at team
  // and plate of each truck, so typing a plate finds the tank it was poured into; a tank without
  // vehicleRefs is matched by label and grade alone.
  return tanks.filter(
    (tank) =>
      ofFactory(tank, factory) &&
      !isCompartment(tank) &&
      (!day || tank.date === day) &&
      matchesQuery(
        search,
        tankLabel(tank),
        tank.grade,
        ...(tank.vehicleRefs ?? []).flatMap((one) => [one.doi, one.vehicleNo]),
      ),
  )
}

/**
 * Called in two steps: row() binds the tank while drawing, the click supplies the event. Rights
 * and status steps are therefore worked out when the menu opens, not when the row was drawn.
 */
const more = (tank: Tank) => (event: Event) => {
  // Garden lots and note are offered to readers too. Status steps need the right to edit and
  // deletion a right of its own; without the latter the last entry is false, which openMenu gets
  // among the entries.
  openMenu(event, [
    { label: '🌳 Lô nguồn', run: () => tankNotes.showBinPlots(tank.id) },
    { label: '📝 Ghi chú', run: () => tankNotes.openNote(tank.id) },
    ...(mayWrite(tank) ? statusSteps(tank) : []),
    mayWrite(tank, 'delete') && { label: '🗑 Xóa', danger: true, apart: true, run: () => removeTank(tank.id) },
  ])
}

const row = (tank: Tank) => {
  // These defaults stand in for fields that are undefined. A tank without a status counts as
  // filling, so statusLooks is asked for a key it has; the zeros end as blank cells below.
  const { status = 'filling', totalWeight = 0, inputDryKg = 0, drc = 0, plotCodes = [] } = tank
  // Joined with || so that an empty list falls through as well: no vehicleRefs but 3 allocations
  // gives 3, and neither gives 0, which is drawn as a blank.
  const trucks = tank.vehicleRefs?.length || tank.allocations?.length || 0
  // Eleven cells in the order of the heads in table(). The data-label texts repeat those heads, so
  // a column is renamed, added or moved in both places.
  return html`<tr>
    <td class="k-wrap">
      <strong>${tankLabel(tank)}</strong>${
        tank.note ? html` <span title=${tank.note} aria-label="Ghi chú: ${tank.note}">📝</span>` : nothing
      }
      ${excessNote(tank)}
    </td>
    <td>${showDay(tank.date)}</td>
    <td>${tank.grade}</td>
    <td>${sourceBadge(tank.sourceType)}</td>
    <td class="k-num" data-label="Số xe">${trucks || ''}</td>
    <td class="k-num" data-label="KL tươi (kg)">${totalWeight ? showNumber(totalWeight) : ''}</td>
    <td class="k-num" data-label="DRC %">${drc ? showNumber(drc, 1) : ''}</td>
    <td class="k-num" data-label="Quy khô (kg)">${inputDryKg ? showNumber(inputDryKg) : ''}</td>
    <td class="k-num" data-label="Số lô vườn" title=${plotCodes.join(', ')}>${plotCodes.length || ''}</td>
    <td><span class=${statusLooks[status]}>${statusLabel(tank, containerKind() === 'feed')}</span></td>
    <td>
      ${
        mayWrite(tank)
          ? html`<button
              type="button"
              class="btn btn-link"
              data-action="EudrBlending.openModal"
              @click=${() => openTank(tank.id)}
            >
              ✏️ Sửa
            </button>`
          : nothing
      }<button type="button" class="btn btn-link" aria-label="Việc khác với ${tankLabel(tank)}" @click=${more(tank)}>
        ⋯
      </button>
    </td>
  </tr>`
}

function list(kind: keyof typeof texts) {
  const held = isHeld(boardFrame.getWorkDate())
  // A function, so that nothing is built while the day is still unread, and the compartment board
  // is not computed for a factory with tanks.
  const board = () => (kind === 'coagulum' ? compartmentBoard() : html`<div class="card">${table(kind)}</div>`)
  // Without a problem there is either the board or, until the day is held, a skeleton. With one,
  // the message comes first and what is held stays below it.
  if (!loadProblem()) return held ? board() : html`<div class="card">${skeleton()}</div>`
  // Unread, a day has not "no tanks".
  const some = held && (kind === 'coagulum' || shown().length > 0)
  // The advice depends on whether anything remains on view: old rows call for a warning that they
  // may be incomplete, a bare message for another try.
  const todo = some ? 'Số đang hiển thị có thể thiếu hoặc cũ.' : 'Kiểm tra mạng rồi thử lại.'
  return html`${failure('Không tải được danh sách.', todo, () => void boardFrame.init())} ${some ? board() : nothing}`
}

/**
 * Coagulum never gets here, since list() sends it to compartmentBoard(); the wording below needs
 * to tell just two kinds apart.
 */
function table(kind: 'feed' | 'latex') {
  const found = shown()
  const day = boardFrame.getWorkDate()
  // Set while all days are wanted and readDownTo names how far back the reading has come. With a
  // chosen day it stays empty, and so do the two places that show it.
  const coming = !day && readDownTo ? `Đang tải những ngày trước ${showDay(readDownTo)}…` : ''
  // Must stand before the empty screen: as long as older days are on their way, a search without a
  // match is not yet proof that there is no such tank.
  if (!found.length && coming) return html`<p class="card-body m-0 text-secondary">${coming}</p>`
  // For a chosen day the way out is to drop the day, which reads and shows all of them; without a
  // day there is nothing left to widen.
  if (!found.length)
    return empty(
      `Chưa có ${kind === 'feed' ? 'bồn' : 'hồ'} nào${day ? ` ngày ${showDay(day)}` : ''}.`,
      day ? button('Xem mọi ngày', () => boardFrame.clearWorkDate()) : nothing,
    )
  // The length of this list is also the column span for capped() and for the loading row, so both
  // follow when a column is added.
  const heads = [
    'Mã',
    'Ngày',
    'Hạng',
    'Nguồn',
    'Số xe',
    'KL tươi (kg)',
    'DRC %',
    'Quy khô (kg)',
    'Số lô vườn',
    'Tình trạng',
    '',
  ]
  // A head is set as a number column when it contains "kg" or "%" or begins with "Số": "DRC %" and
  // "Số xe" are, "Tình trạng" is not. The loading row goes below the tanks already found.
  return html`<div class="k-scroll">
    <table class="table table-hover k-table k-stack">
      <thead id="blendingHead">
        <tr>
          ${heads.map((head) => html`<th class=${/kg|%|^Số/.test(head) ? 'k-num' : ''}>${head}</th>`)}
        </tr>
      </thead>
      <tbody id="blendingBody">
        ${capped(found, MAX_SHOWN, heads.length, row, 'hồ cũ hơn')}
        ${
          coming
            ? html`<tr>
                <td colspan=${heads.length} class="text-secondary">${coming}</td>
              </tr>`
            : nothing
        }
      </tbody>
    </table>
  </div>`
}

export function blendingBoard() {
  // The kind is taken once per draw and passed on, so toolbar, texts and list agree even though
  // the chosen factory can change between draws.
  const kind = containerKind()
  const { heading, under, search, add } = texts[kind]
  // The field ids are part of the logic: shown() and compartmentBoard() read the search by its id,
  // boardFrame the work date. Compartments get no date field because their board does not filter
  // by day. The right to add is asked without a factory, which makes mayWrite() fall back to the
  // chosen one.
  return html`<div class="k-bar align-items-center mb-2">
      <h2 class="h5 m-0" id="blendingHeading">${heading} <small class="text-secondary">(${under})</small></h2>
      <span class="k-push k-bar align-items-center">
        ${
          kind === 'feed'
            ? html`<span class="text-secondary" id="blendingLyTamNote"
                >Nhà máy Ve Zev I2 nhập ở app Quản Lý Sản Xuất › 🧪 Ly Tâm Latex (bước Cân xe → Hồ tiếp liệu)</span
              >`
            : nothing
        }
        ${filterSearch('blendingSearch', 'Tìm', search)}
        ${
          kind === 'coagulum'
            ? nothing
            : html`<span id="blendingDateFilterWrap" class="k-bar"
                >${dateField({
                  id: 'blendingWorkDate',
                  label: 'Ngày làm việc',
                  value: boardFrame.getWorkDate(),
                  change: () => boardFrame.onWorkDateChange(),
                })}</span
              >`
        }
        ${busyButton('↻ Làm mới', () => boardFrame.lamMoiNgay(), { look: 'btn btn-outline-secondary', busy: 'Đang tải…' })}
        ${
          kind === 'feed' || !mayWrite({ materialType: kind === 'coagulum' ? kind : 'latex' })
            ? nothing
            : html`<button
                type="button"
                class="btn btn-primary"
                id="blendingAddBtn"
                data-action="EudrBlending.openModal"
                @click=${() => openTank()}
              >
                ${add}
              </button>`
        }
      </span>
    </div>
    ${list(kind)}`
}
