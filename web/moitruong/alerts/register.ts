// The alerts by station: why each was raised, what helps, and who dealt with it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { empty, failure, skeleton } from '#components/screens'
import { alChart } from '#moitruong/charts/chart-tab'
import { PARAMS, unitOf } from '#moitruong/core/limits'
import { page, stName } from '#moitruong/page'
import type { AlertKind, EnvAlert } from '#records/environment'
import { dayOf, showDay, showDayTime, today } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { compareText } from '#utils/text'
import { alToggle, curStation, filter, isOpen, isWanted } from './filters'
import { foldedCard, KINDS, remedy } from './kinds'
import { ackAlert, loadAlerts } from './store'

/**
 * The id is the document's own, added when the alerts are loaded. It keys the card in the list,
 * remembers whether it is open, and tells ackAlert which document to update.
 */
type Alert = EnvAlert & { id: string }

/**
 * A record without a kind counts as exceed. Sorting, counting, filtering and the texts all ask
 * this function, so they agree on such records.
 */
export const kindOf = ({ kind }: EnvAlert): AlertKind => kind ?? 'exceed'
/**
 * An empty tag falls back to the station too, because of `||`. With neither, the result is '',
 * which the list heads as "Không rõ trạm".
 */
const tagOf = ({ tag, station }: EnvAlert) => tag || station || ''
/**
 * Object.hasOwn rejects inherited names such as "toString", which a plain `in` would let through.
 * Undefined means that no label, unit or current limit can be looked up, and no chart is offered.
 */
const known = ({ param }: EnvAlert) => (param && Object.hasOwn(PARAMS, param) ? param : undefined)

/** Why it was raised, by the limit of its time. */
function why(alert: EnvAlert) {
  const { value, direction } = alert
  const p = known(alert)
  const label = p ? PARAMS[p].label : (alert.param ?? '')
  const unit = p ? unitOf(p) : ''
  const kind = kindOf(alert)
  const measured = html`<b>${typeof value === 'number' ? showNumber(value, 2) : value}${unit}</b>`
  const current = p && page.judge.THRESHOLDS[p]
  // The threshold stored with the alert wins, so a later change of limits doesn't rewrite its
  // explanation. Only without one does the current limit step in, min for 'under' and max
  // otherwise. `??` keeps a stored 0, and null is shown as a dash.
  const limit = alert.threshold ?? (direction === 'under' ? current?.min : current?.max) ?? null
  const bound = html`<b>${limit === null ? '–' : `${showNumber(limit, 2)}${unit}`}</b>`
  // A value of 180 against a limit of 150 gives 120 %. A limit of null or 0 gives a dash, which
  // also avoids dividing by zero.
  const share = limit && typeof value === 'number' ? `${showNumber((value / limit) * 100, 1)}%` : '–'
  // For this kind `value` is a number of minutes, so it is printed bare and not as `measured`,
  // which would add a parameter's unit.
  if (kind === 'offline')
    return html`Không nhận được bản ghi mới từ trạm trong <b>${value}</b> phút (quá 60 phút ⇒ coi là mất tín hiệu).`
  if (kind === 'sensor')
    return html`Thiết bị đo ${label} gửi giá trị <b>${value}</b> không hợp lý về vật lý (vd pH ≤ 0, nồng độ âm) hoặc gửi
      trạng thái lỗi — số này KHÔNG tính vượt ngưỡng.`
  if (kind === 'prealarm')
    return html`Số đo ${label} = ${measured} đã đạt ${share} Cmax ${bound} — chạm giới hạn cảnh báo sớm (≥
    ${page.judge.prePct(p)}% Cmax, cài trong Cấu hình) nhưng chưa vượt.`
  // What is left is exceed. A missing direction reads as too high, in line with the choice of
  // limit above.
  return direction === 'under'
    ? html`Số đo ${label} = ${measured} thấp hơn giới hạn dưới ${bound} (QCVN 40:2011 cột A).`
    : html`Số đo ${label} = ${measured} lớn hơn 100% giới hạn Cmax ${bound} — bằng ${share} Cmax (QCVN 40:2011 cột A).`
}

export function rtDetail(alert: EnvAlert) {
  const { since, status, resolvedBy, resolvedNote, resolvedAt } = alert
  const p = known(alert)
  // The chart opens on the day of the alert, or on today when `since` yields no day.
  const day = dayOf(since) || today()
  // The parts without a note or a time are falsy and are filtered out before joining, so no loose
  // dash or dot is left behind.
  const handled = [`✔ Xử lý: ${resolvedBy ?? ''}`, resolvedNote && ` — ${resolvedNote}`, resolvedAt && ` · ${showDayTime(resolvedAt)}`] // prettier-ignore
  return html`<h4 class="h6">Vì sao cảnh báo?</h4>
    <p class="mb-2">${why(alert)}</p>
    <p class="mb-2">
      Phát hiện lúc ${showDayTime(since) || '–'} (hệ thống kiểm tra 15 phút/lần; chỉ báo khi chuyển từ bình thường sang
      vi phạm).
    </p>
    ${remedy(kindOf(alert), p)}
    ${status === 'open' ? nothing : html`<p class="mb-2 text-success">${handled.filter(Boolean).join('')}</p>`}
    ${
      p
        ? button(`📈 Xem biểu đồ ${PARAMS[p].label} ngày ${showDay(day)}`, () => alChart(tagOf(alert), p, day, day))
        : nothing
    }`
}

function rtCard(alert: Alert) {
  const { id, status, message, since } = alert
  const key = `r|${id}`
  const kind = kindOf(alert)
  // Any status but 'open' counts as handled: the card is dimmed and loses its button.
  const isHandled = status !== 'open'
  return foldedCard({
    kind,
    heading: html`<b>${KINDS[kind].label}</b> ${message}`,
    below: html`${showDayTime(since)}${isHandled ? html`<span class="text-success"> · đã xử lý</span>` : nothing}`,
    isOpen: isOpen(key),
    toggle: () => alToggle(key),
    // Passed as a function, so that the detail is built only for cards that are open.
    detail: () => rtDetail(alert),
    dim: isHandled,
    action:
      isHandled || !page.mayWork
        ? nothing
        : button('✓ Đã xử lý', () => ackAlert(id), { look: 'btn btn-outline-secondary flex-shrink-0' }),
  })
}

/** By station, and within it by kind, the newest first. */
export function groupsOf(alerts: readonly Alert[]) {
  const groups = new Map<string, Alert[]>()
  // Each step builds a new array, so the sorting below reorders these lists and not the cache they
  // came from.
  for (const alert of alerts) groups.set(tagOf(alert), [...(groups.get(tagOf(alert)) ?? []), alert])
  // Equal kinds subtract to 0, and `||` then lets the time decide. An exceed alert (0) against a
  // sensor one (2) gives -2 and stands first, however old it is.
  for (const list of groups.values())
    list.sort((a, b) => KINDS[kindOf(a)].order - KINDS[kindOf(b)].order || b.createdAtMs - a.createdAtMs)
  // Sorted by the name that is shown, not by the tag.
  return [...groups].sort(([a], [b]) => compareText(stName(a), stName(b)))
}

/** Counts of what is still open. */
export function openCounts(alerts: readonly EnvAlert[]) {
  // Handled alerts never count here, even when the filter lists them. Sensor and offline are added
  // up as one number, matching the 'device' filter.
  const count = (...kinds: AlertKind[]) =>
    alerts.filter((one) => one.status === 'open' && kinds.includes(kindOf(one))).length
  return { exceed: count('exceed'), prealarm: count('prealarm'), device: count('sensor', 'offline') }
}

/**
 * An alert must pass all three filters: handled or not, station, and kind.
 */
const shownAlerts = () =>
  page.alertsCache.filter(
    (alert) =>
      (filter.handled !== 'open' || alert.status === 'open') &&
      (curStation() === 'all' || tagOf(alert) === curStation()) &&
      isWanted(kindOf(alert)),
  )

export const badge = (count: number, words: string, look: string) =>
  count ? html`<span class=${look}>${count} ${words}</span>` : nothing

function list() {
  const alerts = shownAlerts()
  const place = curStation() === 'all' ? '' : ` tại ${stName(curStation())}`
  // After a failed load an empty list stays blank, because "no events" would claim something that
  // isn't known; the failure message already stands above it.
  if (!alerts.length) return page.alertsFailed ? nothing : empty(`Không có sự kiện nào${place}.`, nothing, '✅')
  return repeat(
    groupsOf(alerts),
    ([tag]) => tag,
    ([tag, own]) => {
      // Counted from the filtered alerts of this station, so a badge shows only for kinds that the
      // filter lets through.
      const { exceed, prealarm, device } = openCounts(own)
      return html`<section class="d-grid gap-2">
        <div class="k-bar align-items-center">
          <h3 class="h6 m-0">🏭 ${tag ? stName(tag) : 'Không rõ trạm'}</h3>
          ${badge(exceed, 'vượt đang mở', 'k-st bad')} ${badge(prealarm, 'sớm đang mở', 'k-st warn')}
          ${badge(device, 'thiết bị', 'k-st info')}
        </div>
        ${repeat(
          own,
          ({ id }) => id,
          (alert) => rtCard(alert),
        )}
      </section>`
    },
  )
}

/**
 * A failed reload keeps the earlier list below the message. A failure before the first success
 * shows the message alone, and until either outcome there is a skeleton.
 */
export const renderAlerts = () => [
  page.alertsFailed
    ? failure(
        'Không tải được cảnh báo.',
        page.alertsLoaded ? 'Danh sách bên dưới là của lần tải trước.' : 'Chưa biết có cảnh báo nào hay không.',
        () => void loadAlerts(),
      )
    : nothing,
  page.alertsLoaded ? list() : page.alertsFailed ? nothing : skeleton(),
]
