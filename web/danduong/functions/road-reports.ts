// The menu's "Báo cáo": obstacles on the way, reported from where one stands and seen by all drivers on their map.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { openDialog } from '#components/dialog'
import { redraw, typed } from '#components/screens'
import { mapFeature, LAYERS_WITH_TAPS, setSource, styleChanged, mapTaps } from '#danduong/map/map'
import { metresFromLine } from '#danduong/guidance/progress'
import { page } from '#danduong/page'
import { ownLngLat } from '#danduong/position/marker'
import { metresApart } from '#danduong/routing/geometry'
import type { LngLat } from '#danduong/routing/route'
import { openPopup } from '#danduong/search/popups'
import { formatTimeAgo } from '#danduong/search/words'
import { showToast } from '#danduong/toast'
import { formatDistance } from '#danduong/turns/words'
import { nameOfPerson } from '#records/personnel'
import { ROAD_REPORTS, type RoadReport, type RoadTrouble, roadTroubles } from '#records/road-reports'
import { thisMoment } from '#utils/dates'
import { readLater, whenSent } from '#utils/network'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { rightNow } from '#utils/server/server-clock'
import { whenSaved } from '#utils/documents/when-saved'

const DAYS_BACK = 30
const ID = 'road-reports'
type Report = RoadReport & { id: string }
let reports: Report[] = []
/**
 * Settled reports stay in the array and are filtered out here, so whatever shows obstacles has to
 * go through this function.
 */
const open = () => reports.filter(({ doneAt }) => !doneAt)

/** Metres: who reports an obstacle stands before it. */
const MAX_METRES = 50
/** By way; the panel asks at every position. */
let found = new WeakMap<LngLat[], string[]>()
/** What is reported on a way, the newest first. */
function troublesOn(line: LngLat[]): string[] {
  // The key is the array itself, not its contents: the same route array gets the stored answer, a
  // new one is worked out afresh. draw() throws the whole map away whenever reports may have
  // changed. Until then the "time ago" words stay as first computed.
  const known = found.get(line)
  if (known) return known
  // filter and map keep the order of reports, which is newest first from the query as well as
  // after send().
  const there = open()
    .filter(({ lat, lng }) => metresFromLine(lat, lng, line) <= MAX_METRES)
    .map(({ kind, at }) => `${nameOf(kind).icon} ${nameOf(kind).name} · ${formatTimeAgo(Date.parse(at))}`)
  found.set(line, there)
  return there
}

/** What is open, for who is signed in; what was there before stays when it cannot be read. */
async function loadRoadReports() {
  // When nobody is signed in, nothing is read and the list stays as it is.
  if (!page.currentUser) return
  try {
    const { answered, collection, db, getDocs, orderBy, query, where } = await import('#danduong/documents')
    // The limit follows the server's clock, so a wrongly set device does not shift the 30 days.
    // Times are stored as ISO text in UTC, whose alphabetical order is also the order in time;
    // that is why ">=" and orderBy work on strings.
    const since = new Date(rightNow() - DAYS_BACK * 86_400_000).toISOString()
    const found = await getDocs(query(collection(db, ROAD_REPORTS), where('at', '>=', since), orderBy('at', 'desc')))
    // The document's id is not among its fields and is added here; the map's click handler and
    // resolve() both need it.
    reports = answered(found).docs.map((one) => ({ ...(one.data() as RoadReport), id: one.id }))
  } catch (error) {
    console.warn('[Báo cáo đường]', error)
    // The error is passed along with the loader itself for another attempt. The old reports remain
    // and are drawn again below.
    readLater(loadRoadReports, error)
  }
  draw()
  redraw()
}

const about = ({ at, byName, note }: Report) =>
  `${formatTimeAgo(Date.parse(at))} · ${byName}${note ? ` · ${note}` : ''}`
/**
 * A kind that this version of the page does not know falls back to the entry "khac", so the
 * drawing does not break on it.
 */
const nameOf = (kind: RoadTrouble) => roadTroubles[kind] ?? roadTroubles.khac

/**
 * The click handler is bound to the layer's id and is registered once. draw() can add the layers
 * again after a change of style, and without this flag one tap would then be handled several
 * times.
 */
let listening = false
function draw() {
  // Before the early returns, so that troublesOn forgets old answers even when there is no map to
  // draw on.
  found = new WeakMap()
  const { map } = page
  // The reports wait for the lots' source. As long as there is something to show, this tries again
  // every second; with an empty list it gives up until the next call.
  if (!map?.getSource('lots')) {
    if (reports.length) setTimeout(draw, 1000)
    return
  }
  const features = open().map(({ id, kind, lng, lat }) =>
    mapFeature({ type: 'Point', coordinates: [lng, lat] }, { id, name: nameOf(kind).name }),
  )
  // When the source was already there, new data is enough and both layers stay. Only a newly made
  // source needs what follows.
  if (!setSource(ID, { type: 'FeatureCollection', features })) return
  map.addLayer({
    id: ID,
    type: 'circle',
    source: ID,
    paint: {
      'circle-radius': 9,
      'circle-color': '#f59e0b',
      'circle-stroke-color': '#7a4400',
      'circle-stroke-width': 3,
    },
  })
  map.addLayer({
    id: `${ID}-names`,
    type: 'symbol',
    source: ID,
    minzoom: 12,
    layout: {
      'text-field': ['get', 'name'],
      'text-size': 14,
      'text-font': ['Arial'],
      'text-offset': [0, 1.2],
      'text-anchor': 'top',
      'text-allow-overlap': true,
    },
    paint: { 'text-color': '#7a4400', 'text-halo-color': '#fff', 'text-halo-width': 2 },
  })
  if (listening) return
  listening = true
  LAYERS_WITH_TAPS.add(ID)
  map.on('click', ID, ({ features: hit }) => {
    // The feature on the map carries just id and name, so the full report is looked up in the
    // current list. It may be gone by then, hence the check.
    const report = reports.find(({ id }) => id === hit?.[0]?.properties.id)
    if (!report || mapTaps.take) return
    const { icon, name } = nameOf(report.kind)
    openPopup(
      [report.lng, report.lat],
      html`<div class="dd-lot">
        <h2 class="h5">${icon} ${name}</h2>
        <p>${about(report)}</p>
        ${button('✓ Đường đã thông', () => resolve(report), { look: 'btn btn-outline-secondary w-100' })}
      </div>`,
    )
  })
}
styleChanged.push(draw)

async function resolve(report: Report) {
  page.currentPopup?.remove()
  const user = page.currentUser
  if (!user) return
  // Exactly these three fields are sent. A colleague may close a report but not alter its note, as
  // the test beside this file shows.
  const done = { doneAt: thisMoment().toISOString(), doneBy: user.id, doneByName: nameOfPerson(user) }
  try {
    const { db, doc, updateDoc } = await import('#danduong/documents')
    await updateDoc(doc(db, ROAD_REPORTS, report.id), done)
    // Marked only after the update went through. Changing the object in place makes open() drop it
    // at the next drawing; after a failure it stays open and the message gives the reason.
    Object.assign(report, done)
    showToast('✓ Đã báo: đường thông')
  } catch (error) {
    showToast(`Chưa lưu được: ${(error as Error).message}`, 5000)
  }
  draw()
  redraw()
}

async function send(kind: RoadTrouble) {
  // The position is taken at the moment of sending, not when the dialog was opened, so somebody
  // who walked on reports the new place.
  const [at, user] = [ownLngLat(), page.currentUser]
  if (!at || !user) throw new Error('Chưa có vị trí của bạn — bật định vị rồi gửi lại')
  const { collection, db, doc, setDoc } = await import('#danduong/documents')
  // doc() on a collection creates the id on the device, so the report can join the local list
  // under its final id without reading it back.
  const place = doc(collection(db, ROAD_REPORTS))
  const report: RoadReport = {
    kind,
    note: typed('roadNote'),
    lng: at[0],
    lat: at[1],
    at: thisMoment().toISOString(),
    by: user.id,
    byName: nameOfPerson(user),
  }
  // A falsy result means that the report is so far kept on the device. It is shown on the map
  // either way, and only the message differs.
  const sent = await whenSaved(setDoc.later(place, report))
  // Put in front, to keep the list newest first.
  reports = [{ ...report, id: place.id }, ...reports]
  draw()
  showToast(sent ? '🚧 Đã báo cho mọi người' : `🚧 Đã lưu trên máy — gửi ${whenSent()}`, 4000)
}

export function openRoadReports() {
  if (!page.currentUser) return showToast('Đăng nhập để báo cáo đường cho mọi người', 4000)
  // Not awaited: the dialog opens with the reports already known, and the redraw at the end of the
  // loading brings in the rest.
  void loadRoadReports()
  // Lives as long as this one opening, so no kind is preselected the next time.
  let kind: RoadTrouble | undefined
  openDialog({
    title: '🚧 Báo cáo đường',
    body() {
      const at = ownLngLat()
      // Nearest first when the own position is known. Without one every comparison gives 0, and as
      // sorting is stable the order stays newest first.
      const near = open()
        .map((report) => ({ report, away: at ? metresApart(at, [report.lng, report.lat]) : undefined }))
        .sort((a, b) => (a.away ?? 0) - (b.away ?? 0))
      return html`<p>Chỗ bạn đang đứng có gì?</p>
        <div class="dd-entries mt-0">
          ${(Object.keys(roadTroubles) as RoadTrouble[]).map(
            (one, i) =>
              html`<button
                type="button"
                ?autofocus=${!i}
                class=${one === kind ? 'dd-entry on' : 'dd-entry'}
                aria-pressed=${one === kind}
                @click=${() => {
                  kind = one
                  redraw()
                }}
              >
                <span aria-hidden="true">${roadTroubles[one].icon}</span> ${roadTroubles[one].name}
              </button>`,
          )}
        </div>
        <label class="form-label mt-3" for="roadNote">Ghi thêm</label>
        <input class="form-control" id="roadNote" maxlength="200" placeholder="VD: xe máy qua được" />
        ${
          near.length
            ? html`<h3 class="h6 mt-3">Đang có ${near.length} chỗ</h3>
                <ul class="dd-places">
                  ${near.map(
                    ({ report, away }) =>
                      html`<li class="dd-place">
                        <span class="flex-fill"
                          ><b>${nameOf(report.kind).icon} ${nameOf(report.kind).name}</b>
                          ${away === undefined ? nothing : `cách ${formatDistance(away)}`}
                          <small class="d-block text-secondary">${about(report)}</small></span
                        >
                        ${button('✓ Thông', () => resolve(report), { look: 'btn btn-sm btn-outline-secondary' })}
                      </li>`,
                  )}
                </ul>`
            : nothing
        }`
    },
    save: {
      label: 'Gửi báo cáo',
      busy: 'Đang gửi…',
      // The button needs a chosen kind and a position. The "!" on the next line relies on the
      // first of these; the second is checked again in send().
      disabled: () => !kind || !ownLngLat(),
      run: () => send(kind!),
    },
  })
}

onChanged('lotsKnown', loadRoadReports)

const names = { loadRoadReports, troublesOn }
// Other modules can reach both functions through the module registry. Its types are derived from
// the same object, so a function added to names is typed without further work.
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
