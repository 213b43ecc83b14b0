// The history of an order: who did what, and what an edit changed.
import { html, nothing } from 'lit-html'
import { type HistoryEntry, type LineChanges, SUPPLY_ORDERS } from '#records/supplies'
import { instantOf, showDay, showDayTime, thisMoment, timeOf } from '#utils/dates'
import { arrayUnion, db, doc, updateDoc } from '#utils/db'
import { myRecord } from '#vpp/page'

/**
 * What a step may add to its entry. Who and when are not among these: historyEntry sets them
 * itself.
 */
type Details = Partial<Pick<HistoryEntry, 'level' | 'notes' | 'changes' | 'oldStatus' | 'newStatus'>>

/** For transactions that write it together with the step: `history: arrayUnion(historyEntry('edited', { changes }))`. */
export function historyEntry(action: string, details: Details = {}): HistoryEntry {
  // Defaults for what the caller leaves out, so that these fields are never undefined, which
  // Firestore refuses by default in stored data.
  const { level = '', notes = '', changes = null, oldStatus = '', newStatus = '' } = details
  const { id: userId, name } = myRecord()
  // Taken on this device and stored as text, because serverTimestamp() is not allowed inside
  // arrayUnion.
  const timestamp = thisMoment().toISOString()
  return { action, timestamp, userId, userName: name || 'Hệ thống', level, notes, changes, oldStatus, newStatus }
}

/** Adds an entry after a step; the step stands, also when this fails. */
export async function addOrderHistory(orderId: string, action: string, details?: Details) {
  try {
    // A write of its own, apart from the step it records. Where both must stand or fall together,
    // a transaction should carry historyEntry itself, as the editor's save does.
    await updateDoc(doc(db, SUPPLY_ORDERS, orderId), { history: arrayUnion(historyEntry(action, details)) })
  } catch (error) {
    // Swallowed on purpose of the rule above: a caller that awaits this cannot learn that the
    // entry is missing.
    console.error('[VPP] Error adding order history:', error)
  }
}

/**
 * Keyed by the `action` stored in an entry. An action that is not listed is still drawn, with a
 * general icon and its raw name as the label.
 */
const actions: Record<string, [icon: string, label: string, colour: string]> = {
  created: ['📝', 'Tạo đơn', 'var(--bs-info)'],
  approved: ['✅', 'Duyệt', 'var(--bs-success)'],
  rejected: ['❌', 'Từ chối', 'var(--bs-danger)'],
  routed: ['📤', 'Trình duyệt', 'var(--k-c5)'],
  edited: ['✏️', 'Chỉnh sửa', 'var(--bs-warning)'],
  issued: ['📦', 'Cấp phát', 'var(--k-c2)'],
  received: ['✔️', 'Đã nhận', 'var(--bs-success)'],
}

/**
 * An entry without a usable time counts as 0 and so sinks to the end of a list sorted newest
 * first.
 */
const msOf = ({ timestamp }: HistoryEntry) => instantOf(timestamp ?? null)?.getTime() ?? 0
function timeText({ timestamp }: HistoryEntry) {
  // Entries written here hold ISO text, but other values are handled too. The trim removes the
  // stray space when the time or the day comes out empty.
  return typeof timestamp === 'string' ? `${timeOf(timestamp)} ${showDay(timestamp)}`.trim() : showDayTime(timestamp)
}

/** The timeline, newest first. */
export function renderOrderHistory(history: readonly HistoryEntry[] | undefined) {
  if (!history?.length) return html`<p class="text-center text-secondary">Chưa có lịch sử</p>`
  // Sorted as a copy, since sort() works in place and the history belongs to the order. With times
  // 100 for a and 200 for b the result is +100, which puts b, the newer, first.
  const entries = [...history].sort((a, b) => msOf(b) - msOf(a))
  return html`<ol class="list-unstyled m-0">
    ${entries.map((entry, at) => {
      const [icon, label, colour] = actions[entry.action] ?? ['📋', entry.action, 'var(--bs-secondary)']
      const { level, userName, notes, changes, oldStatus, newStatus } = entry
      return html`<li class="d-flex gap-2" style=${at ? 'opacity:.85' : nothing}>
        <div class="d-flex flex-column align-items-center">
          <span
            class="rounded-circle d-flex align-items-center justify-content-center flex-shrink-0"
            style="width:2rem;height:2rem;border:2px solid ${colour}"
            aria-hidden="true"
            >${icon}</span
          >
          ${at < entries.length - 1 ? html`<span class="flex-fill border-start" aria-hidden="true"></span>` : nothing}
        </div>
        <div class="flex-fill ps-2 mb-3" style="border-left:3px solid ${colour}">
          <div class="d-flex flex-wrap justify-content-between gap-2">
            <strong style="color:${colour === 'var(--bs-warning)' ? 'inherit' : colour}"
              >${label}${level ? ` (${level})` : ''}</strong
            >
            <span class="text-secondary">${timeText(entry)}</span>
          </div>
          <div>Bởi: <strong>${userName}</strong></div>
          ${notes ? html`<em>"${notes}"</em>` : nothing} ${renderHistoryChanges(changes)}
          ${oldStatus && newStatus ? html`<small class="text-secondary">${oldStatus} → ${newStatus}</small>` : nothing}
        </div>
      </li>`
    })}
  </ol>`
}

/**
 * Changes come in two shapes: a single itemsChanged list whose entries name their type, or three
 * lists of added, removed and modified lines. The first shape wins as soon as its field is there.
 */
function renderHistoryChanges(changes: LineChanges | null | undefined) {
  if (!changes) return nothing
  const box = (heading: string, lines: unknown) =>
    html`<div class="border rounded p-2 my-1"><strong>${heading}</strong>${lines}</div>`
  if (changes.itemsChanged)
    return box(
      'Thay đổi sản phẩm:',
      changes.itemsChanged.map(({ type, name, oldQty, newQty, qty }) => {
        if (type === 'quantity') return html`<div>• ${name}: ${oldQty} → ${newQty}</div>`
        if (type === 'added') return html`<div class="text-success">+ Thêm: ${name} (SL: ${qty})</div>`
        // A type that is none of the three draws nothing, so an unknown entry does not break the
        // timeline.
        return type === 'removed' ? html`<div class="text-danger">- Xóa: ${name}</div>` : nothing
      }),
    )
  // A list that is absent counts as empty, so a record with just one of the three can be drawn.
  const { added = [], removed = [], modified = [] } = changes
  // Without this, an edit with three empty lists would show a heading over an empty box.
  if (!added.length && !removed.length && !modified.length) return nothing
  return box('Chi tiết thay đổi:', [
    added.map(
      ({ name, quantity, unit }) =>
        html`<div class="text-success">➕ Thêm: ${name} (${`${quantity} ${unit ?? ''}`.trim()})</div>`,
    ),
    removed.map(
      ({ name, quantity, unit }) =>
        html`<div class="text-danger">➖ Xóa: ${name} (${`${quantity} ${unit ?? ''}`.trim()})</div>`,
    ),
    modified.map(({ name, oldQuantity, newQuantity, unit }) => {
      // The sign is shown: 3 → 5 gives "+2" and is highlighted, 5 → 3 gives "-2", where the minus
      // comes with the number itself.
      const more = newQuantity - oldQuantity
      return html`<div>
        📝 ${name}: ${oldQuantity} → ${newQuantity} ${unit}
        <span class=${more > 0 ? 'text-warning-emphasis' : 'text-secondary'}>(${more > 0 ? `+${more}` : more})</span>
      </div>`
    }),
  ])
}
