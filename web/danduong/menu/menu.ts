// The menu "Chức năng". An entry shows once its subject has named what it does: `menuActions.history = openHistory`.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { redraw } from '#components/screens'
import { alertCount } from '#danduong/map/alerts'
import { toggleAlertsOnly } from '#danduong/map/lot-layer'
import { checkOfflineData, mapUpdateFromMenu } from '#danduong/map/lot-map'
import { page } from '#danduong/page'
import { afterFrame } from '#utils/page/idle'
import { publish } from '#utils/modules'

/**
 * The order of the keys is the order on the screen, as the view walks them with `Object.keys`. An
 * entry marked `more` goes into the folded part. `sub` is the line shown until `menuStates` gives
 * another, and `subId` and `id` become ids of elements in the page.
 */
const entries = {
  prepare: { icon: '📥', label: 'Tải trước vùng đội', sub: 'để đi lô khi mất sóng', subId: 'prepOfflineSub' },
  readNames: { icon: '🗣️', label: 'Đọc tên lô khi đi ngang', sub: 'Đang tắt', subId: 'docLoSub' },
  receptionPoints: {
    icon: '⛟',
    label: 'Điểm tiếp nhận',
    sub: 'Đang ẩn — bấm để hiện',
    subId: 'diemGiaoSub',
    id: 'diemGiaoBtn',
  },
  alerts: { icon: '⚠️', label: 'Cảnh báo' },
  history: { icon: '🕘', label: 'Lịch sử' },
  share: { icon: '📤', label: 'Chia sẻ vị trí' },
  sos: { icon: '🆘', label: 'SOS Khẩn cấp' },
  mapStyle: { icon: '🗺️', label: 'Bản đồ', more: true },
  night: { icon: '🌙', label: 'Chế độ đêm', more: true },
  voice: { icon: '🔊', label: 'Giọng nói', more: true },
  measure: { icon: '📏', label: 'Đo khoảng cách', more: true },
  statistics: { icon: '📊', label: 'Thống kê', more: true },
  report: { icon: '🚧', label: 'Báo cáo', more: true },
  learn: { icon: '🧠', label: 'Học đường', more: true },
  learnedRoads: { icon: '🛤️', label: 'Đường đã học', more: true },
  compass: { icon: '🧭', label: 'La bàn', more: true },
  assistant: { icon: '🤖', label: 'Trợ lý AI', more: true },
  mapUpdate: { icon: '🔄', label: 'Cập nhật bản đồ', more: true },
  offlineCheck: { icon: '📶', label: 'Kiểm tra offline', more: true },
  voiceLog: { icon: '📝', label: 'Nhật ký giọng nói', more: true },
} satisfies Record<string, { icon: string; label: string; sub?: string; subId?: string; id?: string; more?: true }>
/**
 * Taken from the table itself, so an action or a state for a key without an entry does not
 * compile.
 */
export type MenuKey = keyof typeof entries

/** What each entry does. */
export const menuActions: Partial<Record<MenuKey, () => unknown>> = {
  alerts: toggleAlertsOnly,
  mapUpdate: mapUpdateFromMenu,
  offlineCheck: checkOfflineData,
}
/** What an entry says of its state: its line below the label, and whether it is switched on. Say `redraw()` after it. */
export const menuStates: Partial<Record<MenuKey, { sub?: string; on?: boolean }>> = {}

/**
 * Whether the sheet is open. `menuView` reads it at each draw, so a change needs a `redraw()` to
 * be seen.
 */
let shown = false
/**
 * Kept outside the view, so the part "Thêm chức năng" stays as the person left it when the sheet
 * is closed and opened again.
 */
let unfolded = false

/**
 * Without an argument it flips the sheet; the ways to close pass `false`, which does no harm when
 * it is closed already.
 */
function toggleMoreMenu(open = !shown) {
  shown = open
  redraw()
  // The lookup waits a frame, since the sheet must be in the page before it can be found. The
  // first button is the closing one in the header. With the focus inside the sheet, its `keydown`
  // handler hears Escape.
  if (open) afterFrame(() => document.querySelector<HTMLElement>('#moreMenu button')?.focus())
}

function entryView(key: MenuKey) {
  // The wider type lets the optional fields be read for any key; in the table's own type many
  // entries lack them.
  const entry: { icon: string; label: string; sub?: string; subId?: string; id?: string } = entries[key]
  // A state without `sub` falls back to the entry's line, while an empty string replaces it and so
  // hides the line.
  const { sub = entry.sub, on } = menuStates[key] ?? {}
  // Zero keeps the plain label. With 3 alerts the entry reads "Cảnh báo (3)".
  const count = key === 'alerts' ? alertCount() : 0
  // The sheet closes before the action starts, so whatever the action shows does not compete with
  // it. The action's result is not waited for.
  const press = () => {
    toggleMoreMenu(false)
    void menuActions[key]?.()
  }
  return html`<button
    type="button"
    class=${on || (key === 'alerts' && page.showAlertsOnly) ? 'dd-entry on' : 'dd-entry'}
    id=${entry.id ?? nothing}
    @click=${press}
  >
    <span aria-hidden="true">${entry.icon}</span>
    <span
      ><span id=${key === 'alerts' ? 'menuAlertsLabel' : nothing}>${count ? `Cảnh báo (${count})` : entry.label}</span>
      ${sub ? html`<small id=${entry.subId ?? nothing}>${sub}</small>` : nothing}</span
    >
  </button>`
}

export function menuView() {
  if (!shown) return nothing
  // Filtered anew at each draw: an action assigned later brings its entry in with the next redraw,
  // and entries without one stay hidden.
  const offered = (Object.keys(entries) as MenuKey[]).filter((key) => menuActions[key])
  // Tests that the field is there, not its value, so `more: false` would fold an entry too.
  const isMore = (key: MenuKey) => 'more' in entries[key]
  const more = offered.filter(isMore)
  return html`<div class="dd-shade" @click=${() => toggleMoreMenu(false)}></div>
    <section
      class="dd-sheet"
      id="moreMenu"
      role="dialog"
      aria-label="Chức năng"
      @keydown=${(event: KeyboardEvent) => event.key === 'Escape' && toggleMoreMenu(false)}
    >
      <header class="d-flex align-items-center">
        <h2 class="h5 m-0 flex-fill">Chức năng</h2>
        <button type="button" class="btn-close" aria-label="Đóng" @click=${() => toggleMoreMenu(false)}></button>
      </header>
      <div class="dd-entries">${offered.filter((key) => !isMore(key)).map(entryView)}</div>
      ${
        more.length
          ? html`<details
              ?open=${unfolded}
              @toggle=${(event: Event) => (unfolded = (event.target as HTMLDetailsElement).open)}
            >
              <summary>Thêm chức năng</summary>
              <div class="dd-entries">${more.map(entryView)}</div>
            </details>`
          : nothing
      }
    </section>`
}

/**
 * The round alert button exists only while there are alerts, and switches the same filter as the
 * menu's entry. The menu button is there in either case.
 */
export function menuButtons() {
  const count = alertCount()
  return html`${
    count
      ? html`<button
          type="button"
          id="alertsBtn"
          class=${page.showAlertsOnly ? 'btn dd-round active' : 'btn dd-round'}
          aria-pressed=${page.showAlertsOnly}
          title="${count} lô có cảnh báo"
          @click=${toggleAlertsOnly}
        >
          ⚠️<small>${count}</small>
        </button>`
      : nothing
  }
  ${button('☰', () => toggleMoreMenu(), { look: 'btn dd-round', id: 'moreBtn', title: 'Thêm' })}`
}

// The wrapper drops whatever a caller passes, so an event, for instance, cannot be taken for
// `open`.
publish({ toggleMoreMenu: () => toggleMoreMenu() })
