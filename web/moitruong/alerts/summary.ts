// What the readings themselves say of a window of days: every parameter that broke its limit or came close to it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { currentTab } from '#components/page/frame'
import { table } from '#components/tables/plain-table'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { alChart } from '#moitruong/charts/chart-tab'
import { buildSummary, type Episode, episodes, type SummaryItem } from '#moitruong/core/episodes'
import { durText, type Judge, PARAMS, thText, unitOf } from '#moitruong/core/limits'
import { loadReadings, page, stName } from '#moitruong/page'
import { addDays, showDayTime, today } from '#utils/dates'
import { mean, showNumber } from '#utils/numbers'
import { compareText } from '#utils/text'
import { alSetKind, alToggle, curKind, curStation, isOpen } from './filters'
import { foldedCard, KINDS, remedy } from './kinds'
import { badge } from './register'
import { afterAlerts } from './store'

/** Days that the window may show. */
export const WINDOWS = [1, 3, 7, 14, 30]
/**
 * A shared object, so that the choice of days can be changed from outside. The next
 * renderExceedSummary notices the change by comparing it with the days kept in the cache.
 */
export const exWindow = { days: 7 }
const MAX_EPISODES = 10

/**
 * The cache carries the days and the judge it was built with, which is how an outdated summary is
 * recognised. `stale` says that alerts have been loaded since, so the readings may have moved on
 * as well.
 */
const state = {
  loading: false,
  problem: '',
  cache: null as { days: number; items: SummaryItem[]; judge: Judge } | null,
  stale: true,
}
const read = readerOf(state)

/** Builds the summary where that is needed; `force`: from fresh readings. */
export async function renderExceedSummary(force = false) {
  const { days } = exWindow
  const { judge } = page
  // The judge is compared by identity: replacing the object makes the summary outdated, changing
  // it in place would not. Without a cache the first comparison is already true, so the second
  // never touches null.
  const isOther = state.cache?.days !== days || state.cache.judge !== judge
  if (!force && !state.stale && !isOther) return redraw()
  // Figures for other days or other limits are dropped at once, and view shows a skeleton in the
  // meantime. A refresh for the same window and judge doesn't clear them here.
  if (isOther) state.cache = null
  await read(async () => {
    // Both ends are included, hence the 1: seven days start at today - 6. Zero or less is treated
    // as one day, which is today alone.
    const docs = await loadReadings(addDays(today(), 1 - Math.max(1, days)), today())
    // `days` and `judge` were taken at the start of the call, so the result is labelled with what
    // it was really built from, even if the choice changed during the reading.
    return { cache: { days, items: buildSummary(docs, judge), judge }, stale: false }
  })
}

// The readings of many days are read only for those who look at them.
afterAlerts.load = () => {
  // This replaces the empty hook in the store, which therefore needn't import the summary; it
  // would be a circle, since the summary reaches the store itself. The mark is set on every tab,
  // so that the next visit reads afresh although nothing is read now.
  state.stale = true
  if (currentTab() === 'alerts') void renderExceedSummary(true)
}

/**
 * A share of the upper limit: 165 against 150 gives 110 %. It is an empty string when there is no
 * upper limit or when every hit lies below the lower one, and callers use that to leave the share
 * out.
 */
const shareOf = (item: SummaryItem, v: number) => {
  const max = page.judge.THRESHOLDS[item.param]?.max ?? null
  return max && !isUnder(item) ? `${showNumber((v / max) * 100, 1)}%` : ''
}
/** Every hit lies below the lower limit. */
const isUnder = ({ kind, under, count }: SummaryItem) => kind === 'exceed' && under === count

function why(item: SummaryItem) {
  const { kind, param: p, under, count } = item
  const { judge } = page
  const { label } = PARAMS[p]
  const { min = null, max = null } = judge.THRESHOLDS[p] ?? {}
  const [formula, limit] = judge.cmaxText(p)
  const cmax = html`${formula}<b>${limit}</b>`
  const low = showNumber(min, 2)
  if (kind === 'prealarm') {
    const level = judge.prePct(p)
    // A parameter with its own `pre` is described as having its own level, the others as following
    // the common one.
    const whose = judge.THRESHOLDS[p]?.pre ? `riêng của ${label}` : 'chung'
    return html`Số đo ${label} đạt <b>≥ ${level}% Cmax</b> = ${showNumber(judge.prePctOf(p) * max!, 2)}${unitOf(p)}
      nhưng <b>chưa vượt</b> ${cmax}. Mức ${level}% là giới hạn cảnh báo sớm ${whose} cài trong Cấu hình — báo trước để
      kịp xử lý.`
  }
  if (isUnder(item)) return html`Số đo ${label} <b>thấp hơn giới hạn dưới ${low}</b> theo QCVN 40:2011 cột A.`
  // Reached only when not all hits are low. With 5 hits of which 2 are low, the sentence adds that
  // 2 of them were under the lower limit; with none low, nothing is added.
  const some = under && under < count ? ` (trong đó ${under} lần thấp hơn ${low})` : ''
  return html`Số đo ${label} <b>lớn hơn 100% giới hạn cho phép</b> — ${cmax}${some} theo QCVN 40:2011 cột A.`
}

/**
 * Expects the episodes from oldest to newest. Of 14 episodes, the slice keeps the 5th to the 14th,
 * reverse puts the 14th on top, and the line below the table tells that there are 14 in all.
 */
function episodeTable(item: SummaryItem, all: readonly Episode[]) {
  const under = isUnder(item)
  // The worst point of an episode is its lowest value when the item is under the limit, and its
  // highest otherwise. Column heading and share follow the same choice.
  const value = ({ mn, mx }: Episode) => (under ? mn : mx)
  // The end shows only the time: slice(11) cuts off the ten characters of the day and the
  // separator after them.
  return html`<div class="mb-2">
      ${table({
        columns: [
          { label: 'Bắt đầu', show: (one) => showDayTime(one.start) },
          { label: 'Kết thúc', show: (one) => one.end.slice(11) },
          { label: 'Kéo dài', show: (one) => durText(one.dur), number: true },
          { label: 'Số lần', show: (one) => one.n, number: true },
          {
            label: under ? 'Thấp nhất' : 'Cao nhất',
            show: (one) => showNumber(value(one), 2),
            number: true,
            phone: 'first',
          },
          { label: '% Cmax', show: (one) => shareOf(item, value(one)) || '–', number: true },
        ],
        rows: all.slice(-MAX_EPISODES).reverse(),
      })}
    </div>
    ${all.length > MAX_EPISODES ? html`<p class="mb-2">10 đợt gần nhất / ${all.length} đợt.</p>` : nothing}`
}

function sumDetail(item: SummaryItem) {
  const { tag, param: p, kind, hits, count, worst, last } = item
  const all = episodes(hits)
  // Relies on an item having at least one hit, the earliest first. Its day opens the chart's
  // range, and the day of `last` closes it.
  const first = hits[0]!
  const share = shareOf(item, worst.v)
  // The durations of the episodes are added up, so quiet time between them isn't counted.
  const total = durText(all.reduce((sum, { dur }) => sum + dur, 0))
  return html`<h4 class="h6">Vì sao cảnh báo?</h4>
    <p class="mb-2">${why(item)}</p>
    <dl class="k-facts mb-2">
      <dt>Số lần đo chạm</dt>
      <dd><b>${count}</b> lần (mỗi phút 1 số)</dd>
      <dt>Số đợt</dt>
      <dd><b>${all.length}</b> đợt · tổng ${total}</dd>
      <dt>${isUnder(item) ? 'Thấp nhất' : 'Cao nhất'}</dt>
      <dd>${showNumber(worst.v, 2)}${unitOf(p)}${share && ` (${share} Cmax)`} lúc ${showDayTime(worst.ts)}</dd>
      <dt>Trung bình các lần chạm</dt>
      <dd>${showNumber(mean(hits.map(({ v }) => v)), 2)}${unitOf(p)}</dd>
      <dt>Lần đầu</dt>
      <dd>${showDayTime(first.ts)}</dd>
      <dt>Gần nhất</dt>
      <dd>${showDayTime(last.ts)}</dd>
    </dl>
    ${episodeTable(item, all)} ${remedy(kind, p)}
    ${button(`📈 Xem biểu đồ ${PARAMS[p].label}`, () => alChart(tag, p, first.ts.slice(0, 10), last.ts.slice(0, 10)))}`
}

function sumCard(item: SummaryItem) {
  const { key, kind, param: p, count, worst, last } = item
  const under = isUnder(item)
  const share = shareOf(item, worst.v)
  // `under` is asked first because such an item is of kind exceed too and would otherwise be said
  // to be above the limit.
  const what = under ? 'thấp hơn ngưỡng' : kind === 'exceed' ? 'vượt quy chuẩn' : 'chạm vùng cảnh báo sớm'
  return foldedCard({
    kind,
    heading: html`${KINDS[kind].label} ${PARAMS[p].label}: ${what} <b>${count}</b> lần`,
    below: html`${under ? 'Thấp nhất' : 'Cao nhất'} <b>${showNumber(worst.v, 2)}${unitOf(p)}</b>${
        share && ` (${share} Cmax)`
      }
      · ngưỡng ${thText(page.judge, p)} · gần nhất ${showDayTime(last.ts)}`,
    isOpen: isOpen(key),
    toggle: () => alToggle(key),
    detail: () => sumDetail(item),
  })
}

/**
 * `items` are those of the chosen station before the filter by kind, so choosing one tile doesn't
 * turn the other's count to zero. A second press on the chosen tile lifts the filter again.
 */
function tile(kind: SummaryItem['kind'], items: readonly SummaryItem[], label: string, note: string) {
  const isChosen = curKind() === kind
  return html`<button
    type="button"
    class="k-kpi text-start"
    style="border-left-color:${KINDS[kind].edge}${isChosen ? ';background:var(--k-green-soft)' : ''}"
    aria-pressed=${isChosen}
    @click=${() => alSetKind(kind)}
  >
    <b>${items.filter((one) => one.kind === kind).length}</b>${label}<small class="d-block text-secondary"
      >${note}</small
    >
  </button>`
}

function groups(items: readonly SummaryItem[]) {
  const tags = [...new Set(items.map(({ tag }) => tag))].sort((a, b) => compareText(stName(a), stName(b)))
  return repeat(
    tags,
    (tag) => tag,
    (tag) => {
      // filter returns a new array, so the sort below leaves the cached items in their order.
      const own = items.filter((one) => one.tag === tag)
      // Kind first, then the number of hits: an exceed item with 3 hits stands above a prealarm
      // with 40.
      own.sort((a, b) => KINDS[a.kind].order - KINDS[b.kind].order || b.count - a.count)
      const count = (kind: SummaryItem['kind']) => own.filter((one) => one.kind === kind).length
      return html`<section class="d-grid gap-2">
        <div class="k-bar align-items-center">
          <h3 class="h6 m-0">🏭 ${stName(tag)}</h3>
          ${badge(count('exceed'), 'vượt quy chuẩn', 'k-st bad')}
          ${badge(count('prealarm'), 'cảnh báo sớm', 'k-st warn')}
        </div>
        ${repeat(
          own,
          ({ key }) => key,
          (item) => sumCard(item),
        )}
      </section>`
    },
  )
}

export const view = () => {
  const { cache, problem } = state
  // A problem is asked for before the cache, so after a failure the message takes the place of any
  // earlier summary.
  if (problem)
    return failure('Không tổng hợp được số liệu.', 'Chưa biết có lần vượt nào hay không.', () => {
      void renderExceedSummary(true)
    })
  if (!cache) return skeleton('Đang tổng hợp…')
  const { judge } = page
  const here = cache.items.filter(({ tag }) => curStation() === 'all' || tag === curStation())
  const kind = curKind()
  const shown = here.filter((one) => kind === 'all' || one.kind === kind)
  // Taken from the cache and not from exWindow, so the words fit the figures that are on screen.
  const time = cache.days <= 1 ? 'hôm nay' : `${cache.days} ngày qua`
  // When parameters have levels of their own, no single percentage holds for all of them, and
  // words replace the number.
  const level = judge.preMixed() ? 'mức riêng từng chỉ tiêu' : `${judge.prePct()}%`
  const what =
    kind === 'exceed' ? 'vượt quy chuẩn' : kind === 'prealarm' ? 'cảnh báo sớm' : 'vượt quy chuẩn hay cảnh báo sớm'
  const place = curStation() === 'all' ? '' : ` tại ${stName(curStation())}`
  return html`<div class="k-kpis">
      ${tile('exceed', here, '🔴 Vượt quy chuẩn', 'số đo > 100% Cmax QCVN 40:2011')}
      ${tile('prealarm', here, '🟡 Cảnh báo sớm', `số đo ≥ ${level} Cmax, chưa vượt (giới hạn cài đặt)`)}
    </div>
    <p class="text-secondary m-0">
      Tổng hợp ${time}, mỗi thẻ = 1 chỉ tiêu tại 1 trạm. Đã loại số cảm biến lỗi. Bấm vào thẻ để xem vì sao cảnh báo.
    </p>
    ${
      shown.length
        ? groups(shown)
        : html`<section class="card">
            ${empty(`Không có chỉ tiêu nào ${what} ${time}${place}.`, nothing, '✅')}
          </section>`
    }`
}
