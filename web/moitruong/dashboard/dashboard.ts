// The stations as they stand now: latest values against their limits, the last 24 hours, and when a limit will be reached.
import { html, nothing, svg } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { drawLater } from '#components/tables/behind'
import { busyButton } from '#components/busy-button'
import { reasonOf } from '#utils/reason'
import { failure, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { PARAM_KEYS, type ParamKey } from '#records/environment'
import { addDays, showDayTime, today } from '#utils/dates'
import { changed } from '#utils/news'
import { rightNow } from '#utils/server/server-clock'
import { mapInSlices } from '#utils/page/slices'
import { byText } from '#utils/text'
import { showNumber } from '#utils/numbers'
import { cameraStrip, loadCamStrips } from '#moitruong/cameras/cameras'
import { stations } from '#moitruong/constants'
import { compliance, forecastETA, since, sparkPoints, type StationStatus, stStatus } from '#moitruong/core/analytics'
import { durText, flattenInTurns, PARAMS, plausible, thText } from '#moitruong/core/limits'
import { callRefresh, fillStationSelects, loadReadings, page, stName } from '#moitruong/page'

declare module '#utils/news' {
  interface News {
    /** The latest readings of all stations have been read. */
    waterReadings: void
  }
}

interface Summary {
  tag: string
  /** By parameter: hours to its limit, and the line of the last 24 hours. */
  eta: Partial<Record<ParamKey, number | null>>
  line: Partial<Record<ParamKey, string>>
  /** Null: nothing was sent in the last 24 hours. */
  day: ReturnType<typeof compliance> | null
}

const state = { summaries: [] as Summary[], loaded: false, problem: '', days: '7' }
let run = 0

/** Reads the last 24 hours of all stations; what is shown stays when that fails. */
export async function loadDashboard() {
  const mine = ++run
  try {
    const byTag = await flattenInTurns(await loadReadings(addDays(today(), -1), today()))
    if (mine !== run) return
    const dayAgo = rightNow() - 24 * 3_600_000
    // The company's own stations are there also when they send nothing.
    const tags = [...new Set([...byTag.keys(), ...Object.keys(stations), ...Object.keys(page.stationNames)])]
    const found = tags.map((tag) => ({ tag, name: stName(tag) })).sort(byText(({ name }) => name))
    const summaries = await mapInSlices(found, ({ tag }) => {
      const list = since(byTag.get(tag) ?? [], dayAgo)
      const each = <Value>(of: (p: ParamKey) => Value) =>
        Object.fromEntries(PARAM_KEYS.map((p) => [p, of(p)])) as Record<ParamKey, Value>
      return {
        tag,
        eta: each((p) => forecastETA(list, p, page.judge)),
        line: each((p) => sparkPoints(list, p)),
        day: list.length ? compliance(list, page.judge) : null,
      }
    })
    if (mine !== run) return
    page.STATIONS = found
    page.lastByTag = Object.fromEntries([...byTag].flatMap(([tag, list]) => (list.length ? [[tag, list.at(-1)!]] : [])))
    Object.assign(state, { summaries, loaded: true, problem: '' })
    fillStationSelects()
    changed('waterReadings')
    void loadCamStrips()
  } catch (error) {
    console.error('[dashboard]', error)
    if (mine === run) state.problem = reasonOf(error)
  }
  redraw()
}

/** Set by the page: the alerts follow fresh readings. */
export const afterRefresh = { sync: () => Promise.resolve() as Promise<unknown> }

export async function forceRefresh() {
  try {
    const { written = 0 } = await callRefresh(0)
    showToast(`Đã đồng bộ ${written} bản ghi`, 'success')
  } catch (error) {
    return showToast(`Lỗi đồng bộ: ${reasonOf(error)}`, 'error')
  }
  await loadDashboard()
  await afterRefresh.sync()
}

/** A whole number of days that the server takes; 7 for an empty field. */
export const daysOf = (typed: string) => {
  const days = Number.parseInt(typed, 10)
  return Number.isNaN(days) ? 7 : Math.min(60, Math.max(1, days))
}

export async function backfill() {
  const days = daysOf(state.days)
  showToast(`Đang nạp ${days} ngày…`, 'info')
  try {
    const { written = 0 } = await callRefresh(days)
    showToast(`Đã nạp ${written} bản ghi (${days} ngày)`, 'success')
  } catch (error) {
    return showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  await loadDashboard()
}

// ---- the view

export const statusWords: Record<StationStatus, string> = {
  off: 'Mất tín hiệu',
  danger: 'Có chỉ tiêu vượt ngưỡng',
  ok: 'Đạt chuẩn',
}
/** Hours; what is nearer stands in red. */
const SOON_HOURS = 6
const looks: Record<StationStatus, string> = { off: 'k-st', danger: 'k-st bad', ok: 'k-st ok' }
export const statusOf = (tag: string) => stStatus(page.lastByTag[tag], page.judge)

function row({ eta, line }: Summary, tag: string, p: ParamKey) {
  const v = page.lastByTag[tag]?.[p] ?? null
  const { label, color } = PARAMS[p]
  const { judge } = page
  const isBad = v !== null && judge.evalParam(p, v) === 'bad'
  const isEarly = v !== null && !isBad && plausible(p, v) && judge.preAlarm(p, v)
  const hours = eta[p]
  const look = isBad ? 'k-num text-danger fw-bold' : 'k-num'
  const mark = isBad ? '⚠ ' : isEarly ? '🟡 ' : ''
  const title = isBad ? 'Vượt ngưỡng' : isEarly ? `Từ ${judge.prePct(p)}% Cmax` : nothing
  return html`<tr>
    <td>${label}${PARAMS[p].unit && html` <small class="text-secondary">${PARAMS[p].unit}</small>`}</td>
    <td class="${look} k-lead" title=${title}>
      ${v === null ? '–' : plausible(p, v) ? `${mark}${showNumber(v, 2)}` : html`<span class="k-st warn">Lỗi đầu đo</span>`}
    </td>
    <td class="k-num text-secondary" data-label="Ngưỡng">${thText(judge, p)}</td>
    <td class="flex-fill" style="width:35%;min-width:6rem">
      ${
        line[p] &&
        html`<svg viewBox="0 0 100 22" preserveAspectRatio="none" style="width:100%;height:22px" aria-hidden="true">
          ${svg`<polyline points=${line[p]} fill="none" stroke=${color} stroke-width="1.4" vector-effect="non-scaling-stroke" />`}
        </svg>`
      }
      ${
        hours &&
        html`<small class=${hours < SOON_HOURS ? 'text-danger d-block' : 'text-secondary d-block'}
          >⏱ Chạm ngưỡng sau ~${durText(hours * 60)}</small
        >`
      }
    </td>
  </tr>`
}

function card(summary: Summary) {
  const { tag, day } = summary
  const last = page.lastByTag[tag]
  const status = statusOf(tag)
  const share = (value: number) => `${showNumber(value, 1)}%`
  return html`<div class="col-12 col-xl-6">
    <section class="card h-100">
      <div class="card-header k-bar align-items-center">
        <h2 class="h6 m-0">🏭 ${stName(tag)}</h2>
        <span class=${looks[status]}>${statusWords[status]}</span>
        <span class="k-push text-secondary">${last ? showDayTime(last.ts) : 'Chưa có số liệu trong 24 giờ'}</span>
      </div>
      ${
        last &&
        html`<div class="k-scroll">
          <table class="table k-table k-stack k-led">
            <thead>
              <tr>
                <th>Chỉ tiêu</th>
                <th class="k-num">Mới nhất</th>
                <th class="k-num">Ngưỡng</th>
                <th>24 giờ qua</th>
              </tr>
            </thead>
            <tbody>
              ${PARAM_KEYS.map((p) => row(summary, tag, p))}
            </tbody>
          </table>
        </div>`
      }
      ${
        day &&
        html`<div class="card-body k-bar py-2">
          <span>Tuân thủ 24 giờ <b>${share(day.rate)}</b></span>
          <span>Hoạt động <b>${share(day.uptime)}</b></span>
          <span class=${day.exceed ? 'text-danger' : ''}>Số lần vượt <b>${showNumber(day.exceed, 0)}</b></span>
        </div>`
      }
      ${cameraStrip(tag)}
    </section>
  </div>`
}

const openAlerts = () => {
  const open = page.alertsCache.filter(({ status }) => status === 'open').length
  const look = open ? 'text-danger' : 'text-success'
  return html`<div class="k-kpi" id="statOpenAl">
    Cảnh báo đang mở<b class=${page.alertsLoaded ? look : ''}>${page.alertsLoaded ? open : '–'}</b>
    ${page.alertsFailed ? html`<span class="text-danger">Không tải được, có thể đã cũ</span>` : nothing}
  </div>`
}

export const view = () => {
  const count = (status: StationStatus) => page.STATIONS.filter(({ tag }) => statusOf(tag) === status).length
  return html`<div class="k-bar">
      <h2 class="h5 m-0 me-auto">Nước thải các nhà máy</h2>
      ${
        page.mayWork
          ? html`<div>
                <label class="form-label" for="backfillDays">Nạp lại số ngày qua</label>
                <div class="input-group">
                  <input
                    class="form-control text-end"
                    style="width:5rem"
                    id="backfillDays"
                    inputmode="numeric"
                    .value=${state.days}
                    @input=${({ target }: Event) => (state.days = (target as HTMLInputElement).value)}
                  />
                  ${busyButton('Nạp lại', backfill, { look: 'btn btn-outline-secondary', busy: 'Đang nạp…' })}
                </div>
              </div>
              ${busyButton('⟳ Đồng bộ ngay', forceRefresh, { id: 'btnRefresh', busy: 'Đang đồng bộ' })}`
          : nothing
      }
    </div>
    ${
      state.problem &&
      failure('Không tải được số liệu quan trắc.', `${state.problem}${state.loaded ? ' Số đang hiện là của lần tải trước.' : ''}`, () => void loadDashboard()) // prettier-ignore
    }
    ${
      state.loaded
        ? html`<section class="k-kpis" aria-label="Các trạm">
              <div class="k-kpi">
                Trạm đạt chuẩn<b>${count('ok')} <small>/ ${page.STATIONS.length}</small></b>
              </div>
              <div class="k-kpi">
                Trạm vượt ngưỡng<b class=${count('danger') ? 'text-danger' : ''}>${count('danger')}</b>
              </div>
              <div class="k-kpi">Trạm mất tín hiệu<b>${count('off')}</b></div>
              ${page.alertsLoaded || page.alertsFailed ? openAlerts() : nothing}
            </section>
            <div class="row g-3">
              ${repeat(
                state.summaries,
                ({ tag }) => tag,
                (summary) => drawLater(() => card(summary)),
              )}
            </div>`
        : state.problem
          ? nothing
          : skeleton()
    }`
}
