// The plots of the garden, or of the chosen partner: map and table with their compliance, corrections, the screening.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { drawLater } from '#components/tables/behind'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { showConfirm } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { baseButtons } from '#components/pictures/map'
import { failure, redraw, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { tiles } from '#components/tables/tiles'
import { showToast } from '#components/toast'
import { unroll } from '#components/tables/unroll'
import { EudrCompliance } from '#eudr/compliance'
import { mapChange } from './core/map-change'
import { showCodeCheck } from './plot-code-check'
import { closePlotEdit, mayCorrect, openPlotEdit, savePlotEdit } from './plot-correction'
import * as map from './plot-map'
import { isScreening, runWhispCheck } from './plot-screening'
import { EudrPlots, plotsNow } from './plots'
import { messageRow, partnerNow } from '#eudr/toll/toll-parts'
import type { Plot } from '#records/plots'
import { showDay } from '#utils/dates'
import { mapBefore, readGardenMap, readMapFile } from '#utils/map/garden-map'
import { modules } from '#utils/modules'
import { onChanged } from '#utils/news'
import { round, showNumber } from '#utils/numbers'
import { pointLabel } from '#utils/map/reception-points'
import { companyTag, settings } from '#utils/settings'
import { matchesQuery } from '#utils/text'

/**
 * True while `open` waits for plots and map. The table says that it is loading only where this is
 * true and no plots are held yet.
 */
let reading = false
const ofCompany = () => modules.getEudrMode?.() !== 'toll'

// The map's layer is not part of the page's template, so it is drawn apart, and first:
// `renderPolygons` may clear the mark that the rows then read.
onChanged('plots', () => {
  map.renderPolygons()
  redraw()
})

/** With a lot's or plot's code that one is shown: `goToTab('vuon', code)`. */
export async function open(code?: string) {
  reading = true
  redraw()
  if (!plotsNow()) map.renderPolygons() // those of another partner go at once
  try {
    // A map that fails does not fail the tab, because `initMap` catches its error and resolves to
    // undefined. A failed load of the plots does reject here and leaves `open`, after `reading` is
    // set back.
    await Promise.all([EudrPlots.ensureLoaded(), map.initMap()])
  } finally {
    reading = false
  }
  // A drawing or fitting that was put off while the map was hidden is done now; if nothing was put
  // off, this does nothing.
  map.fitAgain()
  redraw()
  if (code) await highlightPlot(code)
}

// ---- filters

const chosen = { status: '', team: '', point: '' }

/**
 * Sorted by character codes, not by number: "Tổ 10" comes before "Tổ 2". Empty texts are dropped,
 * so a plot without a team or point adds no choice.
 */
const distinct = (texts: readonly string[]) => [...new Set(texts.filter(Boolean))].sort()

/** What can be chosen, and the choice where it is still offered. */
function offers(plots: readonly Plot[]) {
  const teams = distinct(plots.map(({ team }) => team))
  // A choice that these plots do not have counts as none, but `chosen` keeps it: team A picked in
  // the garden filters nothing among a partner's plots without a team A, and filters again back in
  // the garden.
  const team = teams.includes(chosen.team) ? chosen.team : ''
  // Points depend on the team in force. With plots A/P1, A/P2 and B/P3 and team A chosen, only P1
  // and P2 are offered, and an earlier choice of P3 is ignored for as long as A is chosen.
  const points = distinct(plots.filter((plot) => !team || plot.team === team).map(({ to }) => to))
  return { teams, team, points, point: points.includes(chosen.point) ? chosen.point : '' }
}

function filtered(plots: readonly Plot[]) {
  // Takes team and point from `offers`, not from `chosen`, so that the rows agree with what the
  // select fields show. The status needs no such check: its three values are offered whatever the
  // plots are.
  const { team, point } = offers(plots)
  const search = typed('eudrPlotSearch')
  // An empty filter lets every plot pass, and those that are set must all hold. The search looks
  // at the point's label as well as its stored name, because the label is what the filter shows.
  return plots.filter(
    (plot) =>
      (!chosen.status || plot.status === chosen.status) &&
      (!team || plot.team === team) &&
      (!point || plot.to === point) &&
      matchesQuery(search, plot.code, plot.name, plot.team, plot.to, pointLabel(plot.to)),
  )
}

const select = (id: string, label: string, name: keyof typeof chosen, options: unknown) =>
  filterSelect(id, label, options, (value) => {
    chosen[name] = value
    redraw()
  })

const STATUSES = ['compliant', 'non_compliant', 'pending'] as const

function filterBar(plots: readonly Plot[]) {
  const { teams, team, points, point } = offers(plots)
  const statuses = STATUSES.map((value) => ({ value, label: EudrCompliance.statusLabel(value) }))
  const places = points.map((value) => ({ value, label: pointLabel(value) }))
  return html`<div class="k-bar" role="search">
    ${filterSearch('eudrPlotSearch', 'Tìm lô', '🔍 Mã lô, tên lô, đội…', undefined, redraw)}
    ${select('eudrPlotStatusFilter', 'Lọc theo trạng thái', 'status', choices(statuses, chosen.status, 'Tất cả trạng thái'))}
    ${select('eudrPlotTeamFilter', 'Lọc theo đội', 'team', choices(teams, team, 'Tất cả đội'))}
    ${select('eudrPlotToFilter', 'Lọc theo điểm tiếp nhận', 'point', choices(places, point, 'Tất cả điểm tiếp nhận'))}
    <span class="k-push d-flex flex-wrap gap-2">
      ${button('🔎 Kiểm mã lô', () => showCodeCheck(plots, ofCompany(), focusPlot))}
      ${busyButton('📥 Xuất Excel', exportExcel, { busy: 'Đang xuất…', look: 'btn btn-outline-secondary' })}
      ${
        me.writes
          ? html`<button type="button" class="btn btn-primary" ?disabled=${isScreening()} @click=${runWhispCheck}>
              ${isScreening() ? '⏳ Đang kiểm Whisp…' : '🛰️ Kiểm mất rừng'}
            </button>`
          : nothing
      }
    </span>
  </div>`
}

// ---- table

const looks = {
  compliant: 'k-st ok compliant',
  non_compliant: 'k-st bad non-compliant',
  pending: 'k-st warn pending',
}
const certificates: Record<string, [look: string, text: string]> = {
  PEFC: ['badge text-bg-success', 'PEFC'],
  CS: ['badge text-bg-warning', 'XP'],
}
const none = html`<span class="text-secondary">—</span>`

/**
 * The button in the first cell has no handler of its own: its click, also one from the keyboard,
 * bubbles up to the row. Pieces of one lot share an id, so they are marked together. A plot
 * without a status counts as pending.
 */
function row(plot: Plot) {
  const { id, code, name, team, area, year, certificate = '', status = 'pending', reasons } = plot
  const [look, text] = certificates[certificate] ?? ['badge text-bg-light', '—']
  return html`<tr
    data-id=${id}
    class=${id === map.markedPlot() ? 'plot-row-active table-active' : ''}
    style="cursor:pointer"
    @click=${() => focusPlot(id)}
  >
    <td><button type="button" class="btn btn-link text-start ps-0">${code || id}</button></td>
    <td class="k-off">${name}</td>
    <td class="text-wrap">${team || none}</td>
    <td class="k-num" data-label="ha">${area ? showNumber(area, 2) : none}</td>
    <td class="k-num" data-label="trồng">${year || none}</td>
    <td class="text-center"><span class=${look}>${text}</span></td>
    <td class="k-lead"><span class=${looks[status]}>${EudrCompliance.statusLabel(status)}</span></td>
    <td class="text-wrap" style="min-width:9rem">${reasons?.[0]?.vi}</td>
  </tr>`
}

/** Not by their ids: a lot may lie in several pieces. */
const further = unroll(undefined, false)

const noPlots = () =>
  html`Không có dữ liệu lô. Import GeoJSON tại <a href="/app-sanluong">App Vườn Cây</a>.
    ${
      ofCompany()
        ? nothing
        : html`<div>${partnerNow() ? 'Lô của đối tác: xem mục 🤝 Đối tác gia công.' : 'Chọn đối tác trước.'}</div>`
    }`

const heads = [
  ['Mã lô'],
  ['Tên lô'],
  ['Đội'],
  ['Diện tích (ha)', 'k-num'],
  ['Năm trồng', 'k-num'],
  ['Chứng chỉ', 'text-center'],
  ['Trạng thái'],
  ['Lý do'],
] as const

/**
 * Without rows there are four cases: plots held but none match, a held list that is empty, nothing
 * held while `open` still reads, and nothing held at rest, where the body stays empty. Undefined
 * and an empty list must therefore stay distinct.
 */
function table(plots: readonly Plot[] | undefined) {
  const found = filtered(plots ?? [])
  // The index counts within the filtered rows, as `further` gets the same list below. It is -1
  // when no plot is marked or the filters hide it. Of several pieces the first counts, the same
  // row that `markPlot` scrolls to.
  further.reach(found.findIndex(({ id }) => id === map.markedPlot()))
  return html`<div class="card h-100">
    <div class="k-scroll h-100">
      <table class="table table-hover k-table k-tight k-stack k-led">
        <thead>
          <tr>
            ${heads.map(([name, look]) => html`<th class=${look ?? nothing}>${name}</th>`)}
          </tr>
        </thead>
        <tbody id="eudrPlotsBody">
          ${
            found.length
              ? further(found, heads.length, row, 'lô')
              : plots
                ? messageRow(plots.length ? 'Không có lô nào khớp bộ lọc.' : noPlots(), heads.length)
                : reading
                  ? messageRow('Đang tải lô…', heads.length)
                  : nothing
          }
        </tbody>
      </table>
    </div>
  </div>`
}

// ---- the tab

const key = (status: (typeof STATUSES)[number]) =>
  html`<span class="k-key" style="background:${EudrCompliance.statusColor(status)}"></span
    >${EudrCompliance.statusLabel(status)}`

/**
 * With no plots held the values are replaced by null, so that unknown can be told from a true
 * zero.
 */
function figures(known: boolean) {
  const { total, compliant, non_compliant, pending, area } = EudrPlots.getStats()
  return tiles(
    [
      { id: 'eudrStatTotal', label: '🌳 Tổng số lô', value: total },
      { id: 'eudrStatCompliant', label: key('compliant'), value: compliant },
      { id: 'eudrStatNon', label: key('non_compliant'), value: non_compliant },
      { id: 'eudrStatPending', label: key('pending'), value: pending },
      { id: 'eudrStatArea', label: 'Diện tích (ha)', value: area, decimals: 1 },
    ].map((tile) => (known ? tile : { ...tile, value: null })),
    'Tuân thủ của các lô',
  )
}

/**
 * The ids tie this to the map's own code: `create` looks up `eudrMap` for the map library, and
 * mouse moves write into `eudrMapCoords`. Both have no template expressions inside, so a redraw
 * leaves alone what was put there. Trying again works because a failed `initMap` forgets its
 * promise.
 */
const mapBox = () =>
  html`<div class="card h-100 overflow-hidden">
    <div class="k-map">
      <div id="eudrMap" class="h-100"></div>
      <div
        id="eudrTeamLegend"
        class="k-over k-scroll small"
        style="left:.6rem;bottom:.6rem;max-height:60%"
        ?hidden=${map.popupOpen || !plotsNow()?.some(({ team }) => team)}
      >
        ${map.teamLegend()}
      </div>
      ${
        map.failed
          ? html`<div class="k-over" style="inset:auto .6rem 40%">
              ${failure('Không tải được bản đồ.', 'Kiểm tra mạng rồi thử lại.', () => void map.initMap())}
            </div>`
          : nothing
      }
    </div>
    <div class="d-flex flex-wrap align-items-center justify-content-between gap-1 p-1">
      <span id="eudrMapCoords" class="px-2 small text-secondary"></span>
      ${baseButtons(map.baseShown(), map.toggleLayer, ['osm', 'satellite', 'hybrid'], 'btnEudrMap')}
    </div>
  </div>`

function garden(plots: readonly Plot[]) {
  // Counts plots, not lots: a lot drawn in three pieces adds three. Plots without an outline,
  // which a partner's list may hold, are left out.
  const outlined = plots.filter(({ hasGeometry }) => hasGeometry).length
  return html`<div class="card">
    <div class="card-body py-2 k-bar align-items-center">
      <span id="eudrGardenStatus"
        >${
          outlined
            ? `Hiện có ${showNumber(outlined)} lô có tọa độ trong bản đồ vườn${companyTag}.`
            : 'Chưa có bản đồ vườn — hãy tải lên file .geojson.'
        }</span
      >
      ${
        ofCompany()
          ? html`<span class="k-push d-flex flex-wrap gap-2">
              ${
                mayCorrect()
                  ? html`<input
                        class="form-control w-auto"
                        id="eudrGardenFile"
                        type="file"
                        accept=".geojson,.json,application/geo+json"
                        aria-label="Tệp bản đồ vườn"
                      />
                      ${busyButton('📤 Tải lên bản đồ', uploadGardenFromInput, { busy: 'Đang tải lên…', look: 'btn btn-outline-secondary' })}
                      ${busyButton('↩ Bản đồ trước', putMapBack, { busy: 'Đang đọc…', look: 'btn btn-outline-secondary' })}`
                  : nothing
              }
              ${busyButton('↻ Tải lại bản đồ', () => EudrPlots.taiLaiBanDo(), { busy: 'Đang tải lại…', look: 'btn btn-outline-secondary' })}
            </span>`
          : nothing
      }
    </div>
  </div>`
}

export const view = () => {
  // Undefined means not loaded, which leaves the figures unknown and the garden card out; an empty
  // list counts as loaded and shows the card with its invitation to upload.
  const plots = plotsNow()
  return html`${figures(!!plots)} ${filterBar(plots ?? [])}
    <div class="row g-3">
      <div class="col-lg-5" style="height:max(24rem, calc(100vh - 25rem))">${mapBox()}</div>
      <div class="col-lg-7" style="height:max(24rem, calc(100vh - 25rem))">${drawLater(() => table(plots))}</div>
    </div>
    ${plots ? drawLater(() => garden(plots)) : nothing}`
}

// ---- what the tab does

export async function focusPlot(id: string) {
  // Goes by the exact id, as the rows pass it, and does nothing if no plot has it. `showPlot`
  // gives false for a plot without an outline, and also where there is no map.
  const plot = EudrPlots.getPlots().find((one) => one.id === id)
  if (plot && !(await map.showPlot(plot))) notOnMap(plot.code || id)
}

const notOnMap = (code: unknown) => showToast(`Lô "${code}" chưa có tọa độ trên bản đồ`, 'warning')

export async function highlightPlot(code: unknown) {
  // This can be called without `open`, so it sees to plots and map itself: the search needs the
  // plots, and `showPlot` returns false without a map.
  await EudrPlots.ensureLoaded()
  await map.initMap()
  const plot = EudrPlots.findPlot(code)
  const others = EudrPlots.getPlots().slice(0, 6)
  console.debug(
    `[EUDR] highlightPlot(${code})`,
    plot ? `${plot.code || plot.id}, ${plot.geometry ? 'có' : 'chưa có'} polygon` : others.map((one) => one.code),
  )
  if (!plot) return showToast(`Không tìm thấy lô "${code}" trên bản đồ`, 'warning')
  if (!(await map.showPlot(plot))) return notOnMap(plot.code || code)
  showToast(`📍 Lô ${plot.name || plot.code} — ${plot.team}`, 'success')
}

export async function uploadGardenFromInput() {
  const input = document.getElementById('eudrGardenFile') as HTMLInputElement | null
  const file = input?.files?.[0]
  if (!file) return showToast('Chọn file .geojson trước', 'warning')
  const question = `Tải lên bản đồ vườn${companyTag} từ "${file.name}"?

Sẽ THAY bản đồ hiện tại (dùng chung với App Vườn Cây).`
  let change = ''
  try {
    // Reading and comparing come before the question, so a file that cannot be read ends here with
    // a message and nothing is replaced. The map in use is asked for fresh, since the comparison
    // is what the user decides by.
    change = mapChange(await readGardenMap({ fresh: true }), readMapFile(await file.text()))
  } catch (error) {
    return showToast(`Lỗi tải bản đồ: ${reasonOf(error)}`, 'error')
  }
  if (await showConfirm(`${question}\n\n${change}`)) await EudrPlots.uploadGardenGeoJson(file)
}

/** After a wrong upload. */
async function putMapBack() {
  try {
    const [now, before] = await Promise.all([readGardenMap({ fresh: true }), mapBefore()])
    if (!before) return showToast('Chưa có bản đồ nào trước bản hiện tại.', 'info')
    const question = `Đưa bản đồ trước (tải lên ngày ${showDay(before.since)}) trở lại cho mọi người?

${mapChange(now, before.map)}`
    // The earlier map goes the way of any upload, here as a map already read instead of a file. It
    // is awaited inside the `try`, so that a rejected upload reaches the message below.
    if (await showConfirm(question)) await EudrPlots.uploadGardenGeoJson(before.map)
  } catch (error) {
    showToast(`Lỗi tải bản đồ: ${reasonOf(error)}`, 'error')
  }
}

/** All plots that are held, whatever the filters show. */
export async function exportExcel() {
  // Loaded on demand, not with the tab. A module that cannot be loaded gives undefined instead of
  // an error, which leads to the message below.
  const service = (await import('#utils/papers/export-service').catch(() => undefined))?.ExportService
  if (!service) return showToast('Chưa tải ExportService', 'error')
  await service.toExcel<Plot>({
    data: plotsNow() ?? [],
    fileName: 'EUDR-Lo-TuanThu',
    sheetName: 'Lô EUDR',
    title: `DANH SÁCH LÔ & TUÂN THỦ EUDR - ${settings.brandName.toUpperCase()}`,
    columns: [
      { key: 'code', header: 'Mã lô', width: 15 },
      { key: 'name', header: 'Tên lô', width: 15 },
      { key: 'team', header: 'Đội', width: 20 },
      { key: 'to', header: 'Điểm tiếp nhận', width: 22, format: pointLabel },
      {
        key: 'area',
        header: 'Diện tích (ha)',
        width: 14,
        // An area of 0 stands for a missing one, as `partnerPlots` fills it in, so the cell stays
        // empty where the table shows a dash.
        format: (area: number) => (area ? round(area, 2) : ''),
      },
      { key: 'year', header: 'Năm trồng', width: 12 },
      { key: 'certificate', header: 'Chứng chỉ', width: 12 },
      { key: 'status', header: 'EUDR', width: 16, format: (status) => EudrCompliance.statusLabel(status) },
      { key: 'risk', header: 'Rủi ro', width: 12, format: (risk) => EudrCompliance.riskLabel(risk) },
    ],
  })
}

// The plot store's own screens, for the console and for other parts of the page.
Object.assign(EudrPlots, {
  init: open,
  render: redraw,
  initMap: map.initMap,
  toggleLayer: map.toggleLayer,
  renderPolygons: map.renderPolygons,
  fitBounds: map.fitBounds,
  focusPlot,
  highlightPlot,
  openPlotEdit,
  savePlotEdit,
  closePlotEdit,
  uploadGardenFromInput,
  runWhispCheck,
  exportExcel,
})
