// Outlines above the lots: teams, groups of lots with their labels, land-title books.
import type * as Leaflet from 'leaflet'
import { html } from 'lit-html'
import { elementOf } from '#components/pictures/map'
import { redraw } from '#components/screens'
import { EudrPlots } from '#eudr/plots/plots'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import type { Clustering, TitledArea } from './map-layers'
import type { Plot } from '#records/plots'
import { centroid, metresBetween, hectares, type Outline, outlineParts, type Ring } from '#utils/map/geo'
import { JOINER_LIBRARY, type JoinedOutlines, isJoinerReady, joinOutlines, loadJoiner } from './joined-outlines'
import { onChanged } from '#utils/news'
import { notify } from '#utils/notify'
import { compareText } from '#utils/text'
import { MauDoi } from '#utils/map/team-colours'
import { drawing, drawnLots, putAbove, takeOff, theMap, whenDrawn } from './map-lots'
import { asMarkup } from './lot-popup'
import { type LabelBox, type GroupLabel, fitLabels } from './tidy-labels'

/** Without the geometry library nothing can be joined: says so, and asks for it once more. */
function ready() {
  // The load is not waited for: the caller gets false at once, and when the library arrives
  // `clustersAgain` draws the groups of lots that were asked for. Teams and land-title books are
  // not drawn from here.
  if (isJoinerReady()) return true
  notify(`Chưa tải thư viện bản đồ (${JOINER_LIBRARY})`, 'error')
  loadJoiner().then(clustersAgain, (error: unknown) => console.warn('[map]', error))
  return false
}

/**
 * One group of lots as it is drawn: all its rings in one colour, with corners in GeoJSON order,
 * longitude first.
 */
interface Line {
  rings: Ring[]
  colour: string
}

/** White below the colours: legible on any picture. */
function drawLines(group: Leaflet.FeatureGroup, lines: Line[], casing: number, opacity: number, more = {}) {
  // Callers must have checked that the map exists; the `!` here only tells the compiler so.
  const { L } = theMap()!
  const add = ({ rings }: Line, look: Leaflet.PolylineOptions) => {
    // Leaflet wants latitude first, so [106.5, 11.2] becomes [11.2, 106.5].
    const corners = rings.map((ring) => ring.map(([lng, lat]) => [lat, lng] as Leaflet.LatLngTuple))
    L.polyline(corners, { ...look, interactive: false, lineJoin: 'round' }).addTo(group)
  }
  // All the white goes down before the first colour. In a single pass, the white of a later group
  // would cover the coloured line of its neighbour along a shared border. A casing of 6.5 under a
  // line of 3.5 leaves 1.5 px of white on each side.
  for (const line of lines) add(line, { color: '#ffffff', weight: casing, opacity })
  // `more` is spread last, so a caller can replace the weight or add dashes to the colours while
  // the white stays whole.
  for (const line of lines) add(line, { color: line.colour, weight: 3.5, opacity: 1, ...more })
}

const SIGNS = 'signs'

/**
 * The marker comes back without being on the map; the caller adds it to its group, so that it is
 * shown and taken off together with the lines.
 */
function sign(at: Leaflet.LatLngExpression, content: unknown) {
  const { L, map } = theMap()!
  if (!map.getPane(SIGNS)) map.createPane(SIGNS).style.zIndex = '660' // above the lots' names, below popups
  const icon = L.divIcon({ className: 'sl-doi-tag', html: elementOf(content) })
  return L.marker(at, { icon, pane: SIGNS, interactive: false, keyboard: false })
}
const pill = (colour: string, text: string) => html`<span class="sl-tag" style="background:${colour}">${text}</span>`

/**
 * Takes all parts of all outlines as one shape. The result can be empty, for instance when there
 * are no outlines, so callers test it before placing a sign.
 */
const centreOf = (outlines: readonly Outline[]) =>
  centroid({ type: 'MultiPolygon', coordinates: outlines.flatMap(outlineParts) })

/**
 * Lots without an outline or with an empty key belong to no group. Groups keep the order in which
 * their first lot came, and lots keep their order inside the group.
 */
function grouped(plots: readonly Plot[], keyOf: (plot: Plot) => string | null | undefined) {
  const groups = new Map<string, Plot[]>()
  for (const plot of plots) {
    const key = plot.geometry && keyOf(plot)
    if (!key) continue
    if (!groups.has(key)) groups.set(key, [])
    groups.get(key)!.push(plot)
  }
  return groups
}
/**
 * One outline for each lot that has one, in the order of the lots. `sized` finds lots by their
 * index in this list.
 */
const outlinesOf = (plots: readonly Plot[]) => plots.flatMap(({ geometry }) => geometry ?? [])

// ---- teams

let teams: Leaflet.FeatureGroup | undefined
/** Whose each lot was when they were outlined. */
let teamsOf = ''
/**
 * Kept apart from `teams`, because the drawn group stays in memory when it is switched off.
 */
let teamsShown = false
export const areTeamsOutlined = () => teamsShown

/**
 * An empty team falls through to the next value, and the dash at the end gives every lot a key, so
 * `grouped` drops none for want of a team.
 */
const teamOf = ({ team, idphongban }: Plot) => team || idphongban || '—'

/**
 * Returns true when the wish was carried out, switching off included, and false when the map or
 * the geometry library is not there. The flag is cleared first, so that an early return leaves it
 * false.
 */
export function setDoiOutlines(on: boolean) {
  teamsShown = false
  if (!theMap()) return false
  if (!on) {
    takeOff(teams)
    return true
  }
  // The drawing and the team of each lot, in order, as one string. If one lot moves from A to B,
  // "…,A,A" becomes "…,A,B" and the outlines are built again; otherwise the group in memory is
  // simply put back.
  const wanted = [drawing, ...EudrPlots.getPlots().map(teamOf)].join()
  if (!teams || teamsOf !== wanted) {
    if (!ready()) return false
    takeOff(teams)
    teams = theMap()!.L.featureGroup()
    teamsOf = wanted
    const groups = grouped(EudrPlots.getPlots(), teamOf)
    const lines: Line[] = []
    // Sorted, so that the order in which colours are asked for and lines are drawn does not hang
    // on the order of the lots.
    for (const key of [...groups.keys()].sort(compareText)) {
      const outlines = outlinesOf(groups.get(key)!)
      const colour = MauDoi.of(key)
      lines.push({ rings: joinOutlines(outlines).rings, colour })
      const centre = centreOf(outlines)
      if (centre) sign(centre, pill(colour, key)).addTo(teams)
    }
    drawLines(teams, lines, 6.5, 0.85)
  }
  putAbove(teams)
  return (teamsShown = true)
}
/**
 * Runs after news of the garden lots and after each drawing. Calling it too often costs little:
 * `setDoiOutlines` compares its string before it joins anything.
 */
function teamsAgain() {
  if (teamsShown) setDoiOutlines(true)
}
onChanged('gardenLots', teamsAgain)
whenDrawn(teamsAgain)

// ---- groups of lots

interface Cluster {
  /**
   * Key of the group. Several labels share it when the group lies in separate blocks.
   */
  k: string
  /** Hectares of the block. */
  w: number
  marker: Leaflet.Marker
}
let clusters: Leaflet.FeatureGroup | undefined
let clusterLabels: Cluster[] = []
let clustersOf = ''
/**
 * The last wish, kept even when it could not be met, so that `clustersAgain` can try it again.
 */
let asked: Clustering | null = null
export const areClustersOutlined = () => !!clusters

/** They may have been asked for before the lots or the library were there. */
function clustersAgain() {
  if (!asked) return
  setCumOutlines(asked)
  redraw()
}
whenDrawn(clustersAgain)

/**
 * True means that the groups are outlined now. Taking them off with null returns false, as does a
 * missing map or library.
 */
export function setCumOutlines(clustering: Clustering | null) {
  asked = clustering
  // Only the kind and the drawing are compared. New figures or colours under the same kind count
  // as already drawn, so a caller with changed data must pass null first.
  const wanted = clustering ? `${clustering.kieu}/${drawing}` : ''
  if (clusters && wanted === clustersOf) return true
  // Tested before anything is taken off, so outlines already on the map stay when new ones cannot
  // be made. Null skips the test, because clearing needs no library.
  if (clustering && (!theMap() || !ready())) return false
  takeOff(clusters)
  clusters = undefined
  clusterLabels = []
  clustersOf = wanted
  if (!clustering) return false
  const { map, L } = theMap()!
  clusters = L.featureGroup()
  const lines: Line[] = []
  // Lots for which `khoa` gives no key are left without an outline.
  for (const [key, plots] of grouped(drawnLots(), clustering.khoa)) {
    const outlines = outlinesOf(plots)
    const { rings, blocks } = joinOutlines(outlines)
    const colour = clustering.mau(key)
    lines.push({ rings, colour })
    // Blocks come largest first, so order 0 is the main one. A group with blocks of 40 and 5 ha
    // gets `chinh: true` for the 40 and `chinh: false` for the 5.
    for (const [order, { at, ha }] of sized(outlines, blocks).entries()) {
      const text = asMarkup(clustering.nhan(key, { chinh: !order, ha }))
      const marker = sign(at, html`<span class="sl-cum-tag" style="border-left-color:${colour}">${text}</span>`)
      clusterLabels.push({ k: key, w: ha, marker: marker.addTo(clusters) })
    }
  }
  drawLines(clusters, lines, 5.5, 0.85, { weight: 3 })
  putAbove(clusters)
  // Removing the listener first keeps it single, however often the groups are built.
  map.off('moveend', tidyLabels).on('moveend', tidyLabels)
  // Has to follow `putAbove`: a Leaflet marker has no element until it is on the map, and
  // `tidyLabels` skips those without one.
  tidyLabels()
  return true
}

/** The blocks of a group, largest first, with a place for the label: the lot nearest to the middle. */
function sized(outlines: readonly Outline[], blocks: JoinedOutlines['blocks']) {
  // Each block is a list of indexes into `outlines`, so this must be the same array that was given
  // to `joinOutlines`.
  return blocks
    .flatMap((members) => {
      const own = members.map((index) => outlines[index]!)
      const middle = centreOf(own)
      if (!middle) return []
      // The middle of a curved block can lie outside it, so the label goes to the centre of the
      // lot nearest to that middle.
      const [at] = own
        .flatMap((outline) => centroid(outline) ?? [])
        .map((place) => ({ place, away: metresBetween(place, middle) }))
        .sort((a, b) => a.away - b.away)
      // The area is the sum of the lots, not measured on the joined outline: lots of 12.5 and 7.5
      // ha make 20.
      return { at: at!.place, ha: own.reduce((sum, outline) => sum + hectares(outline), 0) }
    })
    .sort((a, b) => b.ha - a.ha)
}

/** Where the signs of offices and factories stand, with their names. */
function siteSigns(container: HTMLElement): LabelBox[] {
  // Page coordinates are turned into those of the map container, the same in which `tidyLabels`
  // places its labels.
  const { left: x, top: y } = container.getBoundingClientRect()
  return [...container.querySelectorAll('.k-site *')].flatMap((part) => {
    const { left, right, top, bottom, width } = part.getBoundingClientRect()
    // Only innermost elements that have a width count. A wrapper would block more room than its
    // visible contents take.
    return width && !part.childElementCount
      ? [{ left: left - x, right: right - x, top: top - y, bottom: bottom - y }]
      : []
  })
}

/** After every move: which labels fit into what can be seen. */
export function tidyLabels() {
  const map = theMap()?.map
  if (!map || !clusterLabels.length) return
  const size = map.getSize()
  const inView: (Cluster & { element: HTMLElement; x: number; y: number })[] = []
  for (const cluster of clusterLabels) {
    const element = cluster.marker.getElement()
    if (!element) continue
    // The shift of the former pass is cleared here, since the end of this method writes a margin
    // only when it is not zero.
    element.style.marginTop = ''
    const { x, y } = map.latLngToContainerPoint(cluster.marker.getLatLng())
    // The label's anchor point decides, not its box: on a map 800 px wide, x = 800 stays and 801
    // is hidden.
    if (x < 0 || y < 0 || x > size.x || y > size.y) element.classList.add('an')
    else inView.push({ ...cluster, element, x, y })
  }
  // Both conditions must hold: 15 labels at zoom 12 get the class, 14 labels or zoom 13 do not. It
  // is set before the sizes are read below, so these are measured with it in place.
  const short = map.getZoom() < 13 && inView.length > 14
  for (const { element } of inView) element.querySelector('.sl-cum-tag')?.classList.toggle('gon', short)
  const labels = inView.map(({ element, x, y, k, w }): GroupLabel & { element: HTMLElement } => {
    // An element without a size yet counts as 120 by 26 px, so it still takes up room.
    const { offsetWidth, offsetHeight } = element
    return { element, x, y, width: offsetWidth || 120, height: offsetHeight || 26, group: k, weight: w }
  })
  // The result is keyed by the label objects themselves, so the lookups below need these same
  // objects. `has` decides on showing, because a shift of 0 also means that the label fits.
  const shown = fitLabels(labels, size.y, siteSigns(map.getContainer()))
  for (const label of labels) {
    label.element.classList.toggle('an', !shown.has(label))
    const shift = shown.get(label)
    if (shift) label.element.style.marginTop = `${shift}px`
  }
}

// ---- land-title books

const palette = ['#b42318', '#6941c6', '#0e7490', '#b54708', '#c11574', '#3f6212', '#7a2e0e', '#155eef']
let parcels: Leaflet.FeatureGroup | undefined
let parcelsShown = false
export const hasThuaOutlines = () => parcelsShown

/**
 * `setThuaOutlines` does not compare books with those already drawn. Only after this reset does it
 * build the outlines from a new list.
 */
export function resetThuaOutlines() {
  takeOff(parcels)
  parcels = undefined
  parcelsShown = false
}

/**
 * `books` matters only while no group is in memory. Switching off keeps the group, and switching
 * on again puts the same one back.
 */
export function setThuaOutlines(on: boolean, books: readonly TitledArea[] = []) {
  parcelsShown = false
  if (!theMap()) return false
  if (!on) {
    takeOff(parcels)
    return true
  }
  if (!parcels) {
    if (!ready()) return false
    // Returns before `parcels` is set, so the next call looks at the books again instead of
    // showing an empty group.
    if (!books.length) {
      notify('Chưa có sổ nào gắn lô — thêm ở mục Sổ đất trước.', 'info')
      return false
    }
    parcels = theMap()!.L.featureGroup()
    // Lots are filed under `lotKeyNow`, so the keys of a book find their lots only in that same
    // form. Keys without a lot on the map add nothing.
    const lots = grouped(drawnLots(), ({ loCode, code }) => lotKeyNow(loCode || code))
    const lines: Line[] = []
    for (const [index, { label, keys, ring }] of books.entries()) {
      // A book's own ring is preferred. A closed GeoJSON ring needs at least four points, a
      // triangle with its first corner repeated; with fewer, the outlines of the book's lots are
      // used.
      const outlines: Outline[] =
        ring && ring.length > 3
          ? [{ type: 'Polygon', coordinates: [ring] }]
          : outlinesOf(keys.flatMap((key) => lots.get(key) ?? []))
      const centre = centreOf(outlines)
      if (!centre) continue
      // The colour follows the place in the list, skipped books included. With eight colours, the
      // ninth book (index 8) has the first one again.
      const colour = palette[index % palette.length]!
      lines.push({ rings: joinOutlines(outlines).rings, colour })
      sign(centre, pill(colour, `📕 ${label}`)).addTo(parcels)
    }
    // The dashes apply to the colour only; the white beneath runs on between them.
    drawLines(parcels, lines, 7, 0.9, { dashArray: '9 5' })
  }
  putAbove(parcels)
  return (parcelsShown = true)
}
