// The storage compartments as cards, with filters and a look at what is suspicious among them.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { keyed } from 'lit-html/directives/keyed.js'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { openMenu } from '#components/page/menu'
import { mount } from '#components/page/mount'
import { empty, redraw, typed } from '#components/screens'
import type { Tank } from '#records/blending'
import { auditBins, binKey, binLabel, categoryNames, platesOf, tripsOf } from '#eudr/blending/core/compartments'
import { statusLabel } from '#eudr/blending/core/tanks'
import { EudrToll } from '#eudr/toll/toll'
import { showDay } from '#utils/dates'
import { modules } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { mayWrite } from './blending-rights'
import { sourceBadge, sourceName } from './tank-sources'
import { statusLooks, statusSteps } from './tank-status'
import { readAt, tanks } from './tank-list'
import { askBalances } from './compartment-balances'
import { fillForm } from './fill-form'
import { openTank } from './open-tank'
import { reconciliation } from './reconcile'
import { tankNotes } from './tank-notes'
import { removeTank } from './tank-removal'

/** Category of records without one, as a choice: an empty value means all. */
const NONE = '-'
/**
 * Held at module level, so the choice outlives redraws. Empty strings mean no filter; finished
 * compartments are hidden until asked for.
 */
const filters = { loai: '', nguon: '', done: false }
/**
 * Uses || so that an empty string is treated like a missing value and both end up under the same
 * choice.
 */
const keyOf = (value: string | undefined) => value || NONE

/** Plates on a card; the rest is counted. */
const MAX_PLATES = 8

/**
 * Spread into EudrBlending, so the methods work on `filters` and not on `this`. Both redraw
 * themselves; a caller needs to do nothing more.
 */
export const boardFilters = {
  setLocNgan(which: 'loai' | 'nguon' | 'xoa', value = '') {
    // Clears category and source together but leaves the switch for finished compartments as it
    // is.
    if (which === 'xoa') filters.loai = filters.nguon = ''
    else filters[which] = value
    redraw()
  },
  // Without an argument it flips the switch; the checkbox passes its own state, so the two cannot
  // drift apart.
  toggleNganXong(on = !filters.done) {
    filters.done = on
    redraw()
  },
}

// ---- the audit

const shortId = ({ id }: Tank) => id.slice(0, 6)

/**
 * Gets the compartments that match the search, before category, source and the finished switch are
 * applied. A duplicate is therefore reported even when one of the pair is hidden from the cards
 * below.
 */
function audit(bins: readonly Tank[]) {
  const { dup, khoZero, rong } = auditBins(bins)
  // Says how many were looked at even when nothing is found, so a clear result can be told from a
  // check over hardly any compartments.
  if (!dup.length && !khoZero.length && !rong.length)
    return html`<div class="alert alert-success py-2 m-0">
      ✅ Rà soát ngăn: không thấy vấn đề nào — đã quét ${bins.length} ngăn (trùng số/lần, quy khô = 0, ngăn rỗng).
    </div>`
  // The sections are independent and keep their numbers: with empty compartments as the sole
  // finding, the list begins at 3. Ids are cut to six characters to tell apart two compartments
  // with the same label. Deletion is offered just for the empty ones, and where the right to
  // delete allows it.
  return html`<div class="alert alert-warning py-2 m-0">
    <strong>⚠ Rà soát ngăn — đã quét ${bins.length} ngăn</strong>
    ${
      dup.length
        ? html`<div class="mt-1">
            <strong>1. Trùng số ngăn + số lần (${dup.length} cặp)</strong> — cả hai cùng cộng vào cân đối ⇒ đếm đôi khối
            lượng.
            ${dup.map(
              (group) =>
                html`<div>
                  • ${binLabel(group[0]!)}:
                  ${group.map(
                    (bin, at) =>
                      html`${at ? '\u00a0vs\u00a0' : ''}${shortId(bin)} (${bin.fills?.length ?? 0} đợt · ${tripsOf(bin)}
                      xe · ${showNumber(bin.inputDryKg ?? 0)} kg khô)`,
                  )}
                </div>`,
            )}
            So biển số hai thẻ bên dưới trước khi xoá. Giống hệt = bản sao. Khác nhau = hai đợt thật bị đặt nhầm cùng
            lần — ĐỪNG xoá, sửa số lần.
          </div>`
        : nothing
    }
    ${
      khoZero.length
        ? html`<div class="mt-1">
            <strong>2. Có KL tươi nhưng quy khô = 0 (${khoZero.length} ngăn)</strong> — nguyên liệu này biến mất khỏi
            Cân Đối NL–TP. Thiếu DRC ngăn hoặc đợt nhập chưa gắn xe.
            <div>
              ${khoZero
                .map((bin) => `${binLabel(bin)} ${shortId(bin)} (${showNumber(bin.totalWeight)} kg tươi)`)
                .join(' · ')}
            </div>
          </div>`
        : nothing
    }
    ${
      rong.length
        ? html`<div class="mt-1">
            <strong>3. Ngăn rỗng — chưa có đợt nhập nào (${rong.length} ngăn)</strong> — thường là tạo nhầm. Ngăn vừa mở
            hôm nay thì bỏ qua.
            <div class="k-bar align-items-center">
              ${rong.map(
                (bin) =>
                  html`<span
                    >${binLabel(bin)}
                    ${shortId(bin)}${
                      mayWrite(bin, 'delete')
                        ? html`<button
                            type="button"
                            class="btn btn-link py-0"
                            title="Xoá ngăn rỗng này"
                            aria-label="Xoá ngăn rỗng này: ${binLabel(bin)}"
                            data-action="EudrBlending.remove"
                            @click=${() => removeTank(bin.id)}
                          >
                            🗑
                          </button>`
                        : nothing
                    }</span
                  >`,
              )}
            </div>
          </div>`
        : nothing
    }
  </div>`
}

// ---- filters

function filterBar(bins: readonly Tank[]) {
  // Builds the choices from the values that occur. Counting is done over the searched
  // compartments, not the filtered ones, so the figures stay put while somebody tries one filter
  // after another.
  const options = (field: 'binCategory' | 'sourceType', label: (key: string) => string) => {
    const counts = new Map<string, number>()
    // Two compartments with category x and one without give x = 2 and "-" = 1, which become two
    // choices with (2) and (1) behind their names.
    for (const bin of bins) counts.set(keyOf(bin[field]), (counts.get(keyOf(bin[field])) ?? 0) + 1)
    // Sorted by the stored key, not by the label shown. The placeholder key is turned back into an
    // empty string before it is named.
    return [...counts]
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(([value, count]) => ({
        value,
        label: `${label(value === NONE ? '' : value)} (${count})`,
      }))
  }
  // The extra choice for all carries the empty value, and setLocNgan() stores that as no filter.
  const select = (id: 'loai' | 'nguon', label: string, all: ReturnType<typeof options>) =>
    html`<label class="k-bar align-items-center"
      >${label}
      <select
        class="form-select w-auto"
        @change=${(event: Event) => boardFilters.setLocNgan(id, (event.target as HTMLSelectElement).value)}
      >
        ${choices(all, filters[id], 'Tất cả')}
      </select></label
    >`
  // A category without a name shows its key, and a source without one a dash, so no choice appears
  // blank. The reset button is there as long as one of the two filters is set.
  return html`${select(
    'loai',
    'Loại mủ:',
    options('binCategory', (key) => categoryNames[key as keyof typeof categoryNames] ?? key),
  )}
  ${select(
    'nguon',
    'Nguồn NL:',
    options('sourceType', (key) => sourceName(key) || '—'),
  )}
  ${filters.loai || filters.nguon ? button('✕ Bỏ lọc', () => boardFilters.setLocNgan('xoa')) : nothing}`
}

/**
 * Also drawn with a count of 0 while the switch is on; otherwise it would disappear and could not
 * be turned off. live() compares with the box's real state, which a click changes before the next
 * draw.
 */
const doneSwitch = (count: number) =>
  count || filters.done
    ? html`<label class="k-bar align-items-center"
        ><input
          class="form-check-input m-0"
          type="checkbox"
          .checked=${live(filters.done)}
          @change=${(event: Event) => boardFilters.toggleNganXong((event.target as HTMLInputElement).checked)}
        />Hiện ${count} ngăn đã sản xuất
        xong${filters.done ? nothing : html` <span class="text-secondary">đang ẩn</span>`}</label
      >`
    : nothing

// ---- cards

const more = (bin: Tank) => (event: Event) => {
  // Asked when the menu opens and used twice, for adding a fill and for the status steps; deletion
  // has a right of its own.
  const write = mayWrite(bin)
  // A fill belongs to an open compartment, so the fill form waits until openTank() is through.
  // Comparing with weighing slips is left out for partners. The id is encoded because it becomes
  // part of an address.
  openMenu(event, [
    write && { label: '➕ Thêm đợt nhập', run: () => openTank(bin.id).then(() => fillForm.openFillModal()) },
    !modules.eudrIsPartner && { label: '⚖️ Đối chiếu phiếu cân', run: () => reconciliation.doiChieuNgan(bin.id) },
    { label: '🌳 Lô nguồn', run: () => tankNotes.showBinPlots(bin.id) },
    { label: '📝 Ghi chú', run: () => tankNotes.openNote(bin.id) },
    { label: '🏷️ In nhãn QR', run: () => tankNotes.inQR(bin.id) },
    { label: '📱 Xem trang ngăn', run: () => window.open(`/ngan?id=${encodeURIComponent(bin.id)}`, '_blank') },
    ...(write ? statusSteps(bin) : []),
    mayWrite(bin, 'delete') && { label: '🗑 Xóa ngăn', danger: true, apart: true, run: () => removeTank(bin.id) },
  ])
}

/**
 * Takes the set of duplicate keys first and returns the function that repeat() calls for each
 * compartment, so the set is worked out once per draw.
 */
const card = (twice: ReadonlySet<string>) => (bin: Tank) => {
  const { status = 'filling', totalWeight = 0, inputDryKg = 0, drc = 0, plotCodes = [], fills = [] } = bin
  const plates = platesOf(bin)
  // The balance element is left empty here and filled by the factory page. Its key is the time of
  // the last read: new data brings a fresh element, and mounting it asks for the balances again.
  // askBalances() merges the requests of all cards into one per frame. Of 11 plates 8 are listed
  // and the rest become "3 xe nữa", with the full list in the title.
  return html`<article class="card" data-bin=${bin.id}>
    <div class="card-body py-2 d-flex flex-column gap-2">
      <div class="k-bar align-items-center">
        <h3 class="h6 m-0">${binLabel(bin)}</h3>
        <span class="k-push"><span class=${statusLooks[status]}>${statusLabel(bin, false)}</span></span>
      </div>
      <div class="k-bar align-items-center">
        ${sourceBadge(bin.sourceType)}
        <span class="text-secondary">${categoryNames[bin.binCategory ?? ''] ?? bin.binCategory}</span>
        ${bin.noTrace ? html`<span class="k-st warn">chưa truy xuất</span>` : nothing}
        ${twice.has(binKey(bin)) ? html`<span class="k-st bad">trùng số + lần</span>` : nothing}
      </div>
      <div>
        <strong class="fs-5">${showNumber(inputDryKg)} <small>kg khô</small></strong>
        <span class="text-secondary"
          >· ${showNumber(totalWeight)} kg tươi${drc ? ` · DRC ${showNumber(drc, 1)}%` : ''}</span
        >
        ${keyed(readAt(), html`<div data-bin-balance=${bin.id} ${mount(askBalances)}></div>`)}
      </div>
      <div class="text-secondary">
        ${fills.length} đợt nhập${bin.lastInputDate ? `, gần nhất ${showDay(bin.lastInputDate)}` : ''} ·
        ${plotCodes.length} lô vườn
      </div>
      ${
        plates.length
          ? html`<div class="text-secondary" title=${plates.join(', ')}>
              🚛
              ${plates.slice(0, MAX_PLATES).join(', ')}${
                plates.length > MAX_PLATES ? ` … và ${plates.length - MAX_PLATES} xe nữa` : ''
              }
            </div>`
          : nothing
      }
      ${bin.note ? html`<div class="k-lines">📝 ${bin.note}</div>` : nothing}
      <div class="k-bar mt-auto">
        ${
          mayWrite(bin)
            ? html`<button
                type="button"
                class="btn btn-outline-secondary"
                data-action="EudrBlending.openModal"
                @click=${() => openTank(bin.id)}
              >
                ✏️ Mở ngăn
              </button>`
            : nothing
        }
        <button
          type="button"
          class="btn btn-outline-secondary k-push"
          aria-label="Việc khác với ${binLabel(bin)}"
          @click=${more(bin)}
        >
          ⋯
        </button>
      </div>
    </div>
  </article>`
}

const bookNote = () =>
  modules.eudrIsPartner
    ? nothing
    : html`<p class="text-secondary m-0">
        Mủ ghi ở Tiếp nhận → Ngăn mủ tạp không tự sang đây: nhập vào ngăn ở trang này thì mới cân đối và đóng gói được.
      </p>`

export function compartmentBoard() {
  const search = typed('blendingSearch').toLowerCase()
  // Neither factory nor work date is tested. Code, number and partner name are joined into one
  // text, where missing parts become empty, so an empty search matches all compartments.
  const base = tanks.filter(
    (tank) =>
      tank.materialType === 'coagulum' &&
      [tank.code, tank.binNumber, tank.tollPartnerId && EudrToll.nameOf(tank.tollPartnerId)]
        .join(' ')
        .toLowerCase()
        .includes(search),
  )
  // Both filters must hold. Comparing through keyOf() lets "-" select the records without a value.
  const chosen = base.filter(
    ({ binCategory, sourceType }) =>
      (!filters.loai || keyOf(binCategory) === filters.loai) && (!filters.nguon || keyOf(sourceType) === filters.nguon),
  )
  // Counted before the finished ones are taken out, so the switch can say how many it would bring
  // back.
  const done = chosen.filter(({ status }) => status === 'done').length
  const shown = filters.done ? chosen : chosen.filter(({ status }) => status !== 'done')
  // Tests the searched list, not the filtered one: when the filters alone exclude everything, the
  // filter bar has to stay so they can be taken back.
  if (!base.length)
    return html`${bookNote()}
      <div class="card" id="blendingBody">${empty('Chưa có ngăn lưu trữ. Bấm "+ Thêm ngăn".')}</div>`
  const keys = shown.map(binKey)
  // A key is a duplicate when its first position is not the current one: for a, b, a the third has
  // index 2 but is first found at 0, so a is kept. Just the compartments on view are compared.
  const twice = new Set(keys.filter((key, at) => keys.indexOf(key) !== at))
  // Lowest number first, then the newest year, then the highest cycle, with a missing cycle taken
  // as 1. Number 3 thus runs 2026 cycle 2, 2026 cycle 1, 2025 cycle 4. It sorts a copy because
  // sort() rearranges its array.
  const order = [...shown].sort(
    (a, b) =>
      Number(a.binNumber) - Number(b.binNumber) ||
      Number(b.binYear ?? 0) - Number(a.binYear ?? 0) ||
      (b.binCycle || 1) - (a.binCycle || 1),
  )
  // Cards are keyed by id, so an element moves along with its compartment when the order changes.
  // A balance written into it from outside would otherwise end up under a different one.
  return html`<div id="blendingBody" class="d-grid gap-2">
    ${bookNote()} ${audit(base)}
    <div class="k-bar align-items-center" style="column-gap:1.2rem">${filterBar(base)} ${doneSwitch(done)}</div>
    ${
      shown.length
        ? html`<div
            class="d-grid gap-2"
            style="grid-template-columns:repeat(auto-fill,minmax(min(340px,100%),1fr));align-items:stretch"
          >
            ${repeat(order, ({ id }) => id, card(twice))}
          </div>`
        : html`<div class="card">${empty('Không có ngăn nào khớp bộ lọc.')}</div>`
    }
  </div>`
}
