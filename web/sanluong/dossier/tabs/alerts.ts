// The lot's open alerts, the most urgent first.
import { html, nothing } from 'lit-html'
import { ALERTS, type GardenAlert } from '#records/alerts'
import { type Alert, SanluongAlerts } from '#sanluong/alerts/alerts'
import { alertHolder } from '#sanluong/alerts/core/alert-rules'
import { showDay } from '#utils/dates'
import { answered, collection, db, getDocs, query, where } from '#utils/db'
import { me } from '#utils/me'
import type { DossierRecord } from '#sanluong/dossier/record'
import { addDossierTab } from '#sanluong/dossier/state'

/**
 * Registers the tab that lists a lot's open alerts as cards and gives the diary the history of its
 * alerts. Two sources feed it. The badge and the cards read `alerts` from the dossier record, so
 * they answer from memory at every redraw, while `events` queries the database itself and also
 * finds alerts that are already resolved. Kind, status and lateness come from `SanluongAlerts`,
 * and `byUrgency` puts the cards in order before `card` draws them.
 */
const late = (alert: Alert) => SanluongAlerts.isOverdue(alert)
const kindOf = ({ alertType }: GardenAlert) => SanluongAlerts.typeOf(alertType)
const statusOf = ({ status }: GardenAlert) => SanluongAlerts.statusOf(status)

/** Overdue, in work, the rest; else as they were. */
export function byUrgency(alerts: readonly Alert[], isLate = late) {
  // Lateness is tested first, so an overdue alert in work ranks 3, not 2. The pattern is anchored
  // at both ends: only the exact words count.
  const rank = (alert: Alert) => (isLate(alert) ? 3 : /^(inprogress|pending)$/.test(alert.status) ? 2 : 1)
  // Sorts a copy, as the list belongs to the dossier record. Equal ranks keep their order: new A,
  // pending B, late C, new D becomes C, B, A, D.
  return [...alerts].sort((one, other) => rank(other) - rank(one))
}

addDossierTab({
  id: 'canhbao',
  icon: '⚠️',
  label: 'Cảnh báo',
  order: 5,
  // Zero becomes an empty text, so the label does not carry a 0.
  badge: ({ alerts }) => alerts.length || '',
  render,
  async events({ code, plots }) {
    // An alert may be stored under the lot's code or that of a piece, so both are asked for,
    // without duplicates. The lot's code stands first, so the cut to ten drops only codes of
    // pieces.
    const codes = [...new Set([code, ...plots.map((plot) => plot.code)])].slice(0, 10)
    // A failed read rejects the promise; the diary then names this tab as unread and still shows
    // the others.
    const found = answered(await getDocs(query(collection(db, ALERTS), where('lotId', 'in', codes))))
    return found.docs.flatMap((one) => {
      const alert = one.data() as GardenAlert
      const { i, n } = kindOf(alert)
      // Built for each alert, but passed on below only when `resolvedAt` is set. One alert thus
      // gives one event or two.
      const done = { day: alert.resolvedAt, icon: '✅', text: `Xử lý xong: ${n}`, by: alert.resolvedByName }
      return [
        { day: alert.createdAt, icon: i, text: `Cảnh báo: ${n}`, note: alert.note, by: alert.createdByName },
        ...(alert.resolvedAt ? [done] : []),
      ]
    })
  },
})

const newAlert = (label: string) =>
  me.writes
    ? html`<button type="button" class="btn btn-outline-secondary" data-act="alert-new">⚠️ ${label}</button>`
    : nothing

function render({ alerts }: DossierRecord) {
  if (!alerts.length)
    return html`<p>✅ Lô này <b>không có cảnh báo nào đang mở</b>.</p>
      ${newAlert('Báo cảnh báo cho lô này')}`
  const overdue = alerts.filter(late).length
  return html`<p>
      Đang mở
      <b>${alerts.length}</b>${overdue ? html` · <span class="text-danger">Quá hạn <b>${overdue}</b></span>` : nothing}
    </p>
    <div class="d-grid gap-2">${byUrgency(alerts).map(card)}</div>
    <p class="text-secondary mt-3">
      Bấm vào một cảnh báo để mở <b>Quá trình xử lý</b> (giao việc · thực hiện · duyệt · hoàn thành).
    </p>
    ${newAlert('Báo cảnh báo mới')}`
}

function card(alert: Alert) {
  const [kind, status, isLate] = [kindOf(alert), statusOf(alert), late(alert)]
  // If `showDay` makes nothing of the due date, the stored text is shown as it is.
  const due = alert.dueDate && (showDay(alert.dueDate) || alert.dueDate)
  const inCharge = alertHolder(alert).assignedToName
  // Parts without a value are falsy and are filtered out, so the joining dots never stand beside a
  // gap.
  const foot = [
    alert.createdAt && `📅 ${showDay(alert.createdAt)}`,
    due && `⏳ hạn ${due}`,
    inCharge && `👤 ${inCharge}`,
    alert.executor?.assignedToName && `🔧 ${alert.executor.assignedToName}`,
    alert.imageUrl && '📷 có ảnh',
  ].filter(Boolean)
  return html`<button
    type="button"
    class=${isLate ? 'sld-card sld-late' : 'sld-card'}
    data-act="alert-detail"
    data-arg=${alert.id}
  >
    <span class="k-bar">
      <b style="color:${kind.c}">${kind.i} ${kind.n}</b>
      <span style="color:${status.c}">${status.i} ${status.n}</span>
      ${isLate ? html`<b class="text-danger">⏰ Quá hạn</b>` : nothing}
    </span>
    ${alert.note ? html`<span class="k-lines">${alert.note}</span>` : nothing}
    <small class="text-secondary">${foot.join(' · ')}</small>
  </button>`
}
