// A team's part of the map, to be stored on the device before somebody drives there without a network.
import { html } from 'lit-html'
import { forget } from '#components/page/drawing'
import { redraw, show } from '#components/screens'
import { lotRings, colourOfTeam, DOI_TEN, lettersOfTeam } from '#danduong/map/lots'
import { page } from '#danduong/page'
import { deviceText } from '#utils/device-store'
import { publish } from '#utils/modules'

/** Here the device keeps the person's team, or "ALL". */
export const OWN_TEAM = 'ddDoiCuaToi'
/**
 * Widens a lot's box on each side. From south to north this is about 220 m.
 */
const MARGIN_DEGREES = 0.002 // degrees
const ZOOMS = [12, 13, 14, 15, 16]

/**
 * Tile columns count eastwards from longitude -180. Longitude 108 at zoom 12 gives 0.8 × 4096 =
 * 3276.8, so column 3276.
 */
const column = (lng: number, zoom: number) => Math.floor(((lng + 180) / 360) * 2 ** zoom)
/**
 * Web Mercator rows count from the north down, so a greater latitude gives a smaller row. The
 * equator at zoom 12 lies at 0.5 × 4096, row 2048.
 */
const row = (lat: number, zoom: number) =>
  Math.floor(((1 - Math.asinh(Math.tan((lat * Math.PI) / 180)) / Math.PI) / 2) * 2 ** zoom)

/** The tiles around the lots of a team, each as "zoom/column/row". */
export function teamTiles(team: string): string[] {
  // Neighbouring lots share tiles, and the set keeps each once.
  const tiles = new Set<string>()
  for (const lot of page.geoJsonData?.features ?? []) {
    // Lots of other teams yield no points and are skipped, because no box can be drawn around an
    // empty list.
    const points = lettersOfTeam(lot) === team ? lotRings(lot).flat() : []
    if (!points.length) continue
    const [lngs, lats] = [points.map(([lng]) => lng), points.map(([, lat]) => lat)]
    const [west, east] = [Math.min(...lngs) - MARGIN_DEGREES, Math.max(...lngs) + MARGIN_DEGREES]
    const [south, north] = [Math.min(...lats) - MARGIN_DEGREES, Math.max(...lats) + MARGIN_DEGREES]
    // Both ends are included, so a box within one tile still yields that tile. Rows run from north
    // to south to go upwards; swapped, the loop would find nothing. A zoom 16 tile is about 0.0055
    // degrees wide, so the margin often brings in a neighbour.
    for (const zoom of ZOOMS)
      for (let x = column(west, zoom); x <= column(east, zoom); x++)
        for (let y = row(north, zoom); y <= row(south, zoom); y++) tiles.add(`${zoom}/${x}/${y}`)
  }
  return [...tiles]
}

/** Asks for a team: its code, "ALL", or nothing. */
export function chooseTeam(): Promise<string | undefined> {
  const lots = (page.geoJsonData?.features ?? []).map(lettersOfTeam)
  // Teams without a lot in the loaded data are not offered.
  const teams = Object.keys(DOI_TEN)
    .map((team) => ({ team, count: lots.filter((one) => one === team).length }))
    .filter(({ count }) => count)
  // Counts just the lots of the teams listed above, which is also what "ALL" downloads.
  const total = teams.reduce((sum, { count }) => sum + count, 0)
  const mine = deviceText(OWN_TEAM)
  const box = document.createElement('div')
  box.id = 'chonDoi'
  document.querySelector('.k-map')?.append(box)
  // Settles only by a press in the sheet, so the caller waits as long as it stays open.
  return new Promise((done) => {
    // Makes a click handler for one answer. The shade and "Để sau" give none, which resolves to
    // undefined. The drawing is forgotten before its box leaves the page.
    const choose = (answer?: string) => () => {
      forget(box.id)
      box.remove()
      redraw()
      done(answer)
    }
    const entry = (value: string, content: unknown) =>
      html`<button
        type="button"
        class=${value === mine ? 'dd-entry on' : 'dd-entry'}
        aria-pressed=${value === mine}
        @click=${choose(value)}
      >
        ${content}
      </button>`
    show(
      box.id,
      () =>
        html`<div class="dd-shade" @click=${choose()}></div>
          <section class="dd-sheet" role="dialog" aria-label="Tải trước vùng đội nào?">
            <h2 class="h5">Tải trước vùng đội nào?</h2>
            <p>Lưu ảnh nền quanh các lô của đội vào máy để vào vườn mất sóng vẫn xem được. Nên dùng wifi.</p>
            <div class="dd-entries">
              ${teams.map(({ team, count }) =>
                entry(
                  team,
                  html`<span class="k-key m-0" style="background:${colourOfTeam(team)}"></span>
                    <span>${DOI_TEN[team]}<small>${count} lô</small></span>`,
                ),
              )}
              ${entry('ALL', html`<span>Tất cả các đội<small>${total} lô</small></span>`)}
            </div>
            <button type="button" class="btn btn-outline-secondary w-100 mt-3" @click=${choose()}>Để sau</button>
          </section>`,
    )
  })
}

publish({ _oCuaDoi: teamTiles, _chonDoi: chooseTeam })
