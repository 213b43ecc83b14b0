// The company's lots on a map, coloured by squad, with a legend that brings one squad out.
import { html, nothing } from 'lit-html'
import { type MapBase, baseButtons, type LotLayer, type MapHolder, openMap } from '#components/pictures/map'
import { mount } from '#components/page/mount'
import { failure, redraw, skeleton } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { hectaresOf, type MapPlot, NO_SQUAD, squadOf, squadsOf } from '#sanxuat/gardens/core/garden-plots'
import { teamColour } from '#sanxuat/labels'
import { showNumber } from '#utils/numbers'
import { loadMapPlots, mapPlots } from './company-plots'

const CENTRE = { lat: 11.75, lng: 106.88 }

/**
 * Both are set while a map is open in the page and emptied by the clean-up of begin(), so the
 * functions below must cope with undefined.
 */
let holder: MapHolder | undefined
let layer: LotLayer<MapPlot> | undefined
let chosen = 'all'
let state: 'quiet' | 'loading' | 'failed' = 'quiet'
let opening: Promise<void> | undefined

const colourOf = (plot: MapPlot) => teamColour(squadOf(plot))
/**
 * A lot without a squad is compared as NO_SQUAD, the same key that its legend button passes on.
 */
const isLit = (plot: MapPlot) => chosen === 'all' || squadOf(plot) === chosen
const style = (plot: MapPlot) => ({
  fillColor: colourOf(plot),
  fillOpacity: isLit(plot) ? 0.6 : 0.1,
  color: '#ffffff',
  weight: 2,
  opacity: 1,
})

function popup({ id, code, name, squad, team, area, variety, plantingYear, status }: MapPlot) {
  // A status outside these two is shown as it stands and an empty one as a dash. The colour below
  // is green for KD and amber for everything else.
  const states: Record<string, string> = { KD: 'Kinh doanh', KTCB: 'Kiến thiết CB' }
  const line = (label: string, value: unknown, colour = '') =>
    html`<dt>${label}</dt>
      <dd style=${colour ? `color:${colour}` : nothing}>${value}</dd>`
  return html`<strong>Lô ${name || code || id}</strong>
    <dl class="k-facts mt-2">
      ${line('Mã lô:', code || '-')} ${line('Đội SX:', squad || '-', teamColour(squad || '-'))}
      ${line('Tổ:', team ? `Tổ ${team}` : '-')}
      ${line('Diện tích:', `${area ? showNumber(hectaresOf([{ area }]), 2) : '-'} ha`)}
      ${line('Giống:', variety || '-')} ${line('Năm trồng:', plantingYear || '-')}
      ${line('Hiện trạng:', states[status] ?? (status || '-'), status === 'KD' ? '#22c55e' : '#f59e0b')}
      ${line('EUDR:', 'Tuân thủ', '#22c55e')}
    </dl>`
}

/** The newest drawing counts. */
let turn = 0
async function draw() {
  // Raised before the test below, so even a call that draws nothing makes a drawing still under
  // way out of date.
  const mine = ++turn
  if (!holder || !mapPlots.length) return
  const drawn = await holder.drawMany(mapPlots, { style, popup })
  // While drawMany was awaited, another draw() or the clean-up may have raised the turn. If this
  // call holds 3 and the turn is now 4, it takes away its own lots and leaves the layer alone.
  if (mine !== turn) return drawn.remove()
  // The old lots go once the new ones are there, so the map is not bare during the wait.
  layer?.remove()
  layer = drawn
  for (const [plot, path] of layer.paths) {
    path.on('mouseover', () => path.setStyle({ fillOpacity: 0.85, weight: 3 }))
    // The style is worked out again when the pointer leaves, because the chosen squad may have
    // changed since the drawing: a lot outside it goes back to an opacity of 0.1, not 0.6.
    path.on('mouseout', () => path.setStyle(style(plot)))
  }
}

/** The box is there: opens the map in it. */
function begin(box: HTMLElement) {
  // The box can leave the page before openMap is done. The clean-up has no holder to remove then,
  // so this flag tells the late map to remove itself.
  let gone = false
  opening = openMap(box, { bare: true, centre: CENTRE }).then(
    (opened) => {
      if (gone) return opened.remove()
      holder = opened
      holder.map.on('mousemove', ({ latlng }) => {
        const readout = document.getElementById('mapCoordsText')
        if (readout) readout.textContent = `${latlng.lat.toFixed(6)}°N, ${latlng.lng.toFixed(6)}°E`
      })
      // The buttons for the base map read the holder, which has just been set.
      redraw()
      // Returned, so that whoever awaits the opening also waits for the lots. When they have not
      // been read yet this draws nothing, and initGardenMap draws them later.
      return draw()
    },
    (error: unknown) => {
      console.error('[garden map]', error)
      state = 'failed'
      redraw()
    },
  )
  return () => {
    gone = true
    // Makes a drawing still under way out of date, so that it does not become the layer of a map
    // that is gone.
    turn++
    holder?.remove()
    holder = layer = undefined
  }
}

/** The lots are read once for the life of the page. */
export async function initGardenMap() {
  // With the lots already in memory the open map is just measured again. After a failure the whole
  // path below runs once more, even when lots are there.
  if (state !== 'failed' && mapPlots.length) return holder?.measure()
  state = 'loading'
  redraw()
  try {
    await loadMapPlots()
    await opening
    state = 'quiet'
    // Lots and map arrive in either order. If the map came last, begin() has drawn them already
    // and a second drawing is spared; if the lots came last, it found none and they are drawn
    // here.
    if (!layer?.paths.size) await draw()
  } catch (error) {
    console.warn('[garden map]', (error as Error).message)
    state = 'failed'
  }
  redraw()
}

export function toggleMapLayer(base: MapBase) {
  holder?.showBase(base)
  redraw()
}

/** A squad, "other", or "all". */
export function filterMapBySquad(squad: string) {
  // Set first, because the style of the lots and the legend both read it. It is kept outside the
  // map, so a map opened later starts with the same squad brought out.
  chosen = squad
  layer?.restyle()
  redraw()
}

/**
 * Pressing the squad that is already chosen goes back to all of them.
 */
const legendItem = ({ squad, count, hectares }: ReturnType<typeof squadsOf>[number]) =>
  html`<button
    type="button"
    class=${chosen === squad ? 'btn btn-outline-secondary text-start active' : 'btn btn-outline-secondary text-start'}
    aria-pressed=${chosen === squad}
    @click=${() => filterMapBySquad(chosen === squad ? 'all' : squad)}
  >
    <span class="k-key" style="background:${teamColour(squad)}"></span>${squad === NO_SQUAD ? 'Khác' : `Đội ${squad}`}
    <small class="d-block">${count} lô · ${showNumber(hectares, 1)} ha</small>
  </button>`

function legend() {
  // Lots already in memory stay in the legend during another load. Failure is tested before
  // emptiness, so a map that could not be read is not reported as one without lots.
  if (state === 'loading' && !mapPlots.length) return skeleton()
  if (state === 'failed')
    return failure('Không tải được bản đồ vườn.', 'Kiểm tra mạng rồi thử lại.', () => void initGardenMap())
  if (!mapPlots.length)
    return html`<p>Chưa có dữ liệu lô. Vui lòng import GeoJSON tại <a href="/app-sanluong">App Vườn Cây</a>.</p>`
  return html`${squadsOf(mapPlots).map(legendItem)}
    <button type="button" class="btn btn-link" ?hidden=${chosen === 'all'} @click=${() => filterMapBySquad('all')}>
      Xem tất cả
    </button>`
}

/**
 * The tile for squads leaves out lots without one, while the legend gives them a button of their
 * own: lots of squads 1, 1 and none make one squad in the tile and two buttons.
 */
export const mapView = () =>
  html`${tiles(
      [
        { label: 'Tổng diện tích', value: hectaresOf(mapPlots), decimals: 1, unit: 'ha', id: 'mapTotalArea' },
        { label: 'Số lô', value: mapPlots.length, id: 'mapTotalPlots' },
        { label: 'EUDR tuân thủ', value: mapPlots.filter((plot) => plot.eudrCompliant).length, id: 'mapEudrCompliant' },
        {
          label: 'Số đội',
          value: new Set(mapPlots.map(({ squad }) => squad).filter(Boolean)).size,
          id: 'mapTotalSquads',
        },
      ],
      undefined,
      { read: state === 'quiet' || mapPlots.length > 0 },
    )}
    <div class="row g-3">
      <div class="col-12 col-lg-9">
        <div class="mb-2">
          ${baseButtons(holder?.base ?? 'satellite', toggleMapLayer, ['satellite', 'osm', 'hybrid'])}
        </div>
        <div class="position-relative" style="height:min(65vh,40rem);min-height:20rem">
          <div id="gardenMap" class="h-100" ${mount(begin)}></div>
          <small class="k-over py-1" id="mapCoordsText" style="left:.6rem;bottom:.6rem">--</small>
        </div>
      </div>
      <div class="col-12 col-lg-3 d-grid gap-2 align-content-start" id="squadLegendGrid">${legend()}</div>
    </div>`
