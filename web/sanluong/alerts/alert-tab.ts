// The alerts of the gardens: open ones, late ones, and those that are done.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { empty, failure, redraw } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { unroll } from '#components/tables/unroll'
import type { AlertStatus } from '#records/alerts'
import { me } from '#utils/me'
import { type Alert, SanluongAlerts } from './alerts'
import { alertHolder } from './core/alert-rules'
import { seesOnlyOwnTeams, isInScope } from '#sanluong/rights'
import { onAlertChange } from './alert-badges'
import { openAlertDetail } from './alert-detail'
import { isAssignedToMe, alertProgress, alertStatusBadge, thumbnail } from './alert-parts'
import { openAlertForm } from './alert-report'
import { openAlRoute } from './alert-routing'
import { showDay, showDayTime } from '#utils/dates'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'

const MAX_RESOLVED = 150

/**
 * Held outside view(), so the choices survive each redraw and a return to the tab. An empty status
 * means open and done ones together.
 */
const filter = { status: 'open', type: '', mine: false }
/**
 * The list of active alerts does not supply the done ones. They are read separately, and only when
 * the filter asks for them.
 */
let resolved: Alert[] = []
/** Somebody may have approved one since they were read. */
let stale = true
/** What was asked for could not be read. */
let failed = false

/**
 * 'open' and 'overdue' are not stored statuses: listed() works them out. The other values are
 * compared with the status of the alert.
 */
const statuses = [
  { value: 'open', label: 'Đang mở' },
  { value: 'overdue', label: '⏰ Quá hạn' },
  ...(['active', 'assigned', 'inprogress', 'pending', 'resolved'] as AlertStatus[]).map((status) => ({
    value: status as string,
    label: `${SanluongAlerts.statusOf(status).i} ${SanluongAlerts.statusOf(status).n}`,
  })),
]

/** Mine to handle, reported by me, or in the gardens in my charge. */
const isMine = (alert: Alert) =>
  isAssignedToMe(alert) ||
  alert.createdBy === me.id ||
  (seesOnlyOwnTeams() && isInScope({ idphongban: alert.doiId, idbophan: alert.toId }))

const wantsResolved = () => filter.status === '' || filter.status === 'resolved'

/**
 * Brings in what the filter needs and then draws, whether or not that worked. If the done alerts
 * cannot be read, stale stays true and the next call tries again.
 */
export async function renderAlerts() {
  try {
    if (wantsResolved() && stale) {
      resolved = await SanluongAlerts.loadResolved(MAX_RESOLVED)
      stale = false
    }
    if (!SanluongAlerts.isLoaded()) {
      await SanluongAlerts.load()
      // The load may end without the list being there, so this is asked again before the news goes
      // out. The news comes back to the listener below and may start renderAlerts() once more;
      // that ends there, because the list is loaded by then.
      if (SanluongAlerts.isLoaded()) onAlertChange()
    }
    failed = !SanluongAlerts.isLoaded()
  } catch (error) {
    console.warn('[alerts]', error)
    failed = true
  }
  redraw()
}

function listed() {
  const { status, type, mine } = filter
  // An alert that was just approved can be in both lists for a while. It is dropped from the open
  // ones, so with the filter on everything it appears once, as done.
  const done = new Set(wantsResolved() ? resolved.map(({ id }) => id) : [])
  const open = SanluongAlerts.getActive().filter(({ id }) => !done.has(id))
  const all = status === 'resolved' ? resolved : status === '' ? [...open, ...resolved] : open
  // For '', 'open' and 'resolved' the choice of the list above has already settled the status;
  // 'overdue' and the single statuses are tested alert by alert.
  return all.filter(
    (alert) =>
      (!type || alert.alertType === type) &&
      (!mine || isMine(alert)) &&
      (['', 'open', 'resolved'].includes(status) ||
        (status === 'overdue' ? SanluongAlerts.isOverdue(alert) : alert.status === status)),
  )
}

/**
 * Goes through renderAlerts() and not just a redraw, because the new status may need the done
 * alerts to be read first.
 */
const change = (name: 'status' | 'type') => (value: string) => {
  filter[name] = value
  void renderAlerts()
}

function inCharge(alert: Alert) {
  const { assignedTeam, cooperations = [], dueDate } = alert
  const { assignedToName } = alertHolder(alert)
  if (!assignedToName && !assignedTeam) return nothing
  // Missing parts are '', undefined or, with no cooperation, 0; the filter drops them, so no stray
  // separator or zero shows. With two people cooperating the part reads "🤝 +2 phối hợp".
  const parts = [
    assignedToName && `👤 ${assignedToName}`,
    assignedTeam,
    cooperations.length && `🤝 +${cooperations.length} phối hợp`,
    dueDate && `hạn ${showDay(dueDate)}`,
  ]
  return html`<div class="small">${parts.filter(Boolean).join(' · ')}</div>`
}

/**
 * The whole card opens the alert, and the button inside does the same for the keyboard. The button
 * stops its click, else the card would open the alert a second time. The 1f added to the colour is
 * its alpha, 31 of 255 or about 12 %, which works only with colours written as #rrggbb.
 */
function card(alert: Alert) {
  const { i, n, c } = SanluongAlerts.typeOf(alert.alertType)
  const open = () => void openAlertDetail(alert.id)
  return html`<article class="card al-card" style="cursor:pointer" @click=${open}>
    <div class="card-body d-flex gap-3 align-items-start p-2">
      <span
        class="rounded d-grid flex-shrink-0 fs-4"
        style="width:2.75rem;height:2.75rem;place-items:center;background:${c}1f"
        aria-hidden="true"
        >${i}</span
      >
      <div class="flex-fill" style="min-width:0">
        <button
          type="button"
          class="btn btn-link p-0 text-start text-body fw-semibold text-decoration-none"
          @click=${(event: Event) => {
            event.stopPropagation()
            open()
          }}
        >
          ${n} · Lô ${alert.lotName || alert.lotId}
        </button>
        ${alertStatusBadge(alert)} ${alert.note ? html`<div class="k-lines">${alert.note}</div>` : nothing}
        ${inCharge(alert)}
        <div class="mt-1">${alertProgress(alert)}</div>
        <small class="text-secondary">${alert.createdByName} · ${showDayTime(alert.createdAt)}</small>
      </div>
      ${thumbnail(alert.imageUrl)}<span class="text-secondary fs-4" aria-hidden="true">›</span>
    </div>
  </article>`
}

/**
 * Made once, outside view(), which runs at each redraw.
 */
const more = unroll()

/**
 * After a failure with nothing to show, the count and the list are hidden, so that "0 cảnh báo"
 * does not pass for an answer. If some alerts are known, they stay visible under the failure
 * notice.
 */
export function view() {
  const alerts = listed()
  return html`<div class="k-bar mb-2">
      ${filterSelect('alFilterStatus', 'Trạng thái', choices(statuses, filter.status, 'Tất cả'), change('status'))}
      ${filterSelect(
        'alFilterType',
        'Loại cảnh báo',
        choices(
          SanluongAlerts.types().map(({ k, i, n }) => ({ value: k, label: `${i} ${n}` })),
          filter.type,
          'Mọi loại',
        ),
        change('type'),
      )}
      <label class="form-check m-0">
        <input
          class="form-check-input"
          type="checkbox"
          id="alMine"
          .checked=${filter.mine}
          @change=${({ target }: Event) => {
            filter.mine = (target as HTMLInputElement).checked
            redraw()
          }}
        />
        Của tôi
      </label>
      <span class="text-secondary" id="alCount"
        >${failed && !alerts.length ? nothing : `${alerts.length} cảnh báo`}</span
      >
      <span class="k-push"></span>
      ${
        me.isAdmin
          ? busyButton('🧭 Phân công theo loại', openAlRoute, {
              id: 'alRouteBtn',
              look: 'btn btn-outline-secondary',
              busy: 'Đang mở…',
            })
          : nothing
      }
      ${me.writes ? button('⚠️ Báo cảnh báo', () => openAlertForm(), { look: 'btn btn-primary' }) : nothing}
    </div>
    ${failed ? failure('Chưa tải được cảnh báo.', 'Kiểm tra mạng rồi thử lại.', renderAlerts) : nothing}
    <div class="d-grid gap-2" id="alList" ?hidden=${failed && !alerts.length}>
      ${alerts.length ? more(alerts, 0, card, 'cảnh báo') : empty('Không có cảnh báo khớp lọc. 🎉')}
    </div>`
}

onChanged('gardenAlerts', () => {
  // The mark is set under any filter, but the reading waits until the done alerts are wanted; a
  // later change of the filter then finds it.
  stale = true
  if (wantsResolved()) void renderAlerts()
})

/** What is known shows at once; others report and approve meanwhile. */
export function open() {
  stale = true
  // A list that is already there is read again in the background while renderAlerts() draws the
  // known one. If it is not there yet, renderAlerts() loads it itself, so this line leaves it
  // alone and the list is not requested twice.
  if (SanluongAlerts.isLoaded()) void SanluongAlerts.load().then(onAlertChange)
  return renderAlerts()
}

publish({ renderAlerts })
