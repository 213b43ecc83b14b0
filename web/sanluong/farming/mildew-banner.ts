// While powdery mildew is sprayed: on which of the next mornings the weather favours it, and how many lots still wait.
import { getPlots } from '#sanluong/page'
import { html, nothing } from 'lit-html'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showShortDay, today, thisYear } from '#utils/dates'
import { settings } from '#utils/settings'
import { teamName } from '#sanluong/core/names'
import { farmingYear, taskRows, SanluongNongVu, calendarView } from './calendar'
import { type HourlyForecast, type RiskDay, riskDays } from './core/mildew'
import { templateCode, monthWindows } from './core/tasks'

const DISEASE = 'Phấn trắng'
const MOST_PLOTS = 400
const HOUR = 3_600_000
/** A forecast is asked for again after three hours, a failed one after a minute. */
const MAX_AGE_MS = 3 * HOUR
const AGAIN = HOUR / 60

/** Of the last point that was asked for. */
let last = { key: '', at: 0, days: undefined as RiskDay[] | undefined, problem: '', asking: false }

/** The middle of all corners of the plots in view. */
function centre(): string {
  const sum = { lng: 0, lat: 0, count: 0 }
  const add = (part: unknown): void => {
    if (!Array.isArray(part)) return
    if (typeof part[0] !== 'number') return part.forEach(add)
    sum.lng += part[0]
    sum.lat += part[1]
    sum.count++
  }
  getPlots()
    .filter(({ geometry, idphongban }) => geometry && (!calendarView.doi || idphongban === calendarView.doi))
    .slice(0, MOST_PLOTS)
    .forEach(({ geometry }) => add(geometry!.coordinates))
  const { lat, lng } = sum.count ? { lat: sum.lat / sum.count, lng: sum.lng / sum.count } : settings.centre
  return `${lat.toFixed(3)},${lng.toFixed(3)}`
}

async function forecast(key: string): Promise<RiskDay[]> {
  const [latitude, longitude] = key.split(',')
  const response = await fetch(
    `${settings.forecast}/v1/forecast?latitude=${latitude}&longitude=${longitude}&hourly=temperature_2m,relative_humidity_2m&forecast_days=3&timezone=Asia%2FBangkok`,
  )
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  return riskDays(((await response.json()) as { hourly: HourlyForecast }).hourly)
}

function ask(key: string) {
  const age = Date.now() - last.at
  if (last.asking || (last.key === key && age < (last.problem ? AGAIN : MAX_AGE_MS))) return
  last = { key, at: Date.now(), days: last.key === key ? last.days : undefined, problem: '', asking: true }
  forecast(key)
    .then(
      (days) => (last.days = days),
      (error: unknown) => (last.problem = reasonOf(error)),
    )
    .finally(() => {
      last.asking = false
      redraw()
    })
}

export function mildewBanner() {
  const month = Number(today().slice(5, 7))
  const sprays = farmingYear.templates.filter(
    (template) =>
      !template.an &&
      template.bbBenh === DISEASE &&
      monthWindows(template).some(({ tu, den }) => tu <= month && month <= den),
  )
  if (farmingYear.nam !== thisYear() || !sprays.length) return nothing
  const key = centre()
  ask(key)
  if (last.problem)
    return html`<p class="text-secondary">
      ⚡ Không lấy được dự báo thời tiết để xét nguy cơ phấn trắng (${last.problem}).
    </p>`
  if (!last.days || last.key !== key) return nothing
  const codes = new Set(sprays.map(templateCode))
  const sprayings = taskRows().filter(({ task }) => codes.has(task.ma))
  const open = new Set(
    sprayings.filter(({ status }) => ['denhan', 'quahan', 'chuaden'].includes(status)).map(({ plan }) => plan.loKey),
  ).size
  // Before the year's plan is made, or where it could not be read, nobody knows that.
  const done = sprayings.length && !farmingYear.problem ? ' Các lô đã phun xong.' : nothing
  if (!last.days.length)
    return html`<p class="text-secondary">
      ⚡ 3 ngày tới chưa có buổi sáng nào thuận lợi cho bệnh phấn trắng (quy tắc app Thời
      tiết).${open ? ` Còn ${open} lô chưa xong việc phun.` : nothing}
    </p>`
  const days = last.days.map(({ ngay, cao }) => `${showShortDay(ngay)}${cao ? ' (ẩm ≥ 90%)' : ''}`).join(', ')
  const alarm = last.days.some(({ cao }) => cao)
  return html`<button
    type="button"
    class="alert ${alarm ? 'alert-danger' : 'alert-warning'} d-block w-100 text-start"
    @click=${() => SanluongNongVu.moViec(templateCode(sprays[0]!))}
  >
    ⚡ <b>Thời tiết thuận lợi cho bệnh phấn trắng</b> các sáng ${days} — nhiệt 20–28 °C, ẩm ≥ 80% trước 9 giờ (cùng quy
    tắc app Thời
    tiết).${
      open
        ? html` <b>${open} lô</b>${calendarView.doi && ` của ${teamName(calendarView.doi)}`} còn việc phun phấn trắng
            chưa xong — bấm để xem.`
        : done
    }
  </button>`
}
