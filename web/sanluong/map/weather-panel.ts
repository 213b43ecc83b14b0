// The summary of the weather layer, in the corner of the map.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { mapParts } from './map-layers'
import type { WeatherDeclaration } from '#records/weather'
import { showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { compareText } from '#utils/text'
import { pointName } from '#sanluong/core/names'
import {
  weatherImpact,
  weatherKind,
  weatherKinds,
  pointsOnMap,
  setWeatherLayer,
  teamOfPoint,
  weatherLayer,
  isWeatherShown,
  wxBayToi,
  wxNgayGanNhat,
} from './map-weather'

/**
 * Draws the corner panel of the weather layer: how many production points declared each kind of
 * weather, a row for each that did, and the names of those that did not. What it shows is read
 * from `weatherLayer` at each drawing; the only state kept here is whether the panel is folded.
 * `summary` chooses between failure, waiting and the day's figures and hands the points on to
 * `strip`, `row` and `silent`. Clicks change the state first and then call `redraw`, as nothing
 * else brings the change onto the screen.
 */
const narrow = () => matchMedia('(max-width:820px)').matches
/**
 * Measured once, when the module loads; turning or resizing the screen later does not fold or open
 * the panel by itself.
 */
let folded = narrow()

function wxThuGon() {
  folded = !folded
  redraw()
}

function fly(point: string) {
  // Folds but never opens: on a wide screen `narrow()` is false and the panel stays as it was.
  folded ||= narrow() // it covers the map there
  wxBayToi(point)
  redraw()
}

const header = (title: string, below: unknown = nothing) =>
  html`<button type="button" class="sl-wx-head" aria-expanded=${!folded} title="Thu gọn / mở" @click=${wxThuGon}>
    <span><b>${title}</b>${below}</span><span aria-hidden="true">${folded ? '▸' : '▾'}</span>
  </button>`

function strip(points: readonly string[]) {
  // Told by the key of `weatherKinds`, so a declaration with any other state is in no column,
  // though the header still counts it.
  const count = (key: string) => points.filter((point) => weatherLayer.told.get(point)?.tinh_trang === key).length
  return html`<div class="sl-wx-strip">
      ${Object.entries(weatherKinds).map(([key, { label, ico, color }]) => {
        const many = count(key)
        return html`<div class=${many ? '' : 'sl-wx-none'} title="${label}: ${many} điểm SX">
          <i style="background:${color}"></i><span aria-hidden="true">${ico}</span><small>${label}</small
          ><b>${many || ''}</b>
        </div>`
      })}
    </div>
    <div class="sl-wx-axis"><span>nhẹ</span><span>nặng →</span></div>`
}

function row(point: string) {
  // The cast holds because `summary` passes only points that `told` has.
  const told = weatherLayer.told.get(point) as WeatherDeclaration
  const { ico, label, color } = weatherKind(told.tinh_trang)!
  const impact = weatherImpact(told)
  return html`<button
    type="button"
    class="sl-wx-row"
    style="border-left-color:${color}"
    title="Bấm để bay tới vùng của điểm SX"
    @click=${() => fly(point)}
  >
    <span><span aria-hidden="true">${ico}</span> <b>${pointName(point)}</b> <small>${teamOfPoint(point)}</small></span>
    <span>${label}</span>
    ${
      told.thoi_gian || impact
        ? html`<span class="w-100"
            >${told.thoi_gian ? `🕒 ${told.thoi_gian} ` : nothing}${
              impact
                ? html`<span class=${impact.severe ? 'k-st bad' : 'k-st warn'}>${impact.label} ${impact.share}</span>`
                : nothing
            }</span
          >`
        : nothing
    }
    ${told.ghichu ? html`<i class="w-100">${told.ghichu}</i>` : nothing}
  </button>`
}

function silent(points: readonly string[]) {
  if (!points.length) return nothing
  const teams = new Map<string, string[]>()
  for (const point of points) {
    // Points without a team are gathered under one dash instead of an empty heading.
    const team = teamOfPoint(point) || '—'
    teams.set(team, [...(teams.get(team) ?? []), pointName(point)])
  }
  return html`<details>
    <summary>Chưa khai: ${points.length} điểm SX (lô để trong suốt)</summary>
    ${[...teams]
      .sort(([a], [b]) => compareText(a, b))
      .map(([team, names]) => html`<div><b>${team}:</b> ${names.sort(compareText).join(', ')}</div>`)}
  </details>`
}

function summary() {
  const { day, told, toldOf, at, trouble } = weatherLayer
  // Asked before `toldOf`: otherwise a failed reading could pass for one that is still under way.
  if (trouble)
    return html`${header('⚠ Không đọc được thời tiết')}
      <p class="m-2">
        ${trouble}
        <button type="button" class="btn btn-sm btn-outline-secondary" data-again @click=${() => setWeatherLayer(day)}>
          ↻ Thử lại
        </button>
      </p>`
  // `told` may still be that of the day looked at before; its figures must not stand under the new
  // date.
  if (toldOf !== day)
    return html`${header('🌦️ Đang đọc thời tiết…')}
    ${navigator.onLine ? nothing : html`<p class="m-2">Máy đang mất mạng. Thời tiết hiện ra khi có mạng lại.</p>`}`
  const { points, without } = pointsOnMap()
  // Higher `ord` comes first, 0 where the kind is unknown: with 3, 1 and 3 the two 3s lead,
  // ordered by team and then by name.
  const order = (point: string) => weatherKind(told.get(point)?.tinh_trang)?.ord ?? 0
  const declared = points
    .filter((point) => told.has(point))
    .sort(
      (a, b) =>
        order(b) - order(a) || compareText(teamOfPoint(a), teamOfPoint(b)) || compareText(pointName(a), pointName(b)),
    )
  const count = `${declared.length}/${points.length} điểm SX đã khai báo`
  const head = header(
    `🌦️ Thời tiết ${showDay(day)}`,
    html`<small class="d-block">${count}${at ? ` · ● tự cập nhật, lúc ${at}` : nothing}</small>`,
  )
  // Only the day's figures can be folded away; failure and waiting returned above and show their
  // text even when folded.
  if (folded) return head
  return html`${head}
    <div class="sl-wx-body">
      ${strip(declared)}
      ${
        declared.length
          ? declared.map(row)
          : html`<p>
              Chưa điểm SX nào khai thời tiết ngày ${showDay(day)} ở Nhật ký vườn cây (zid Oze / điện thoại).
              <button type="button" class="btn btn-sm btn-outline-secondary mt-2" @click=${wxNgayGanNhat}>
                Xem ngày gần nhất có khai báo
              </button>
            </p>`
      }
      ${silent(points.filter((point) => !told.has(point)))}
      ${
        without
          ? html`<p class="mb-0">
              ${without} lô trên bản đồ chưa gán điểm SX ở danh mục lô nên không tô theo điểm SX được.
            </p>`
          : nothing
      }
    </div>`
}

// A function, so that each call asks anew whether the layer is shown and what it holds.
mapParts.overMap = () =>
  isWeatherShown()
    ? html`<section class="k-over" id="slWxPanel" aria-label="Thời tiết của các điểm sản xuất">${summary()}</section>`
    : nothing

publish({ wxThuGon })
