// The lots by the weather that their reception points declared for a day; today's declarations are followed live.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { showAlert } from '#components/dialog'
import { redraw } from '#components/screens'
import { doiName, receptionPointOf, pointName } from '#sanluong/core/names'
import { SanluongMap } from './lot-map'
import { type ConnectedArea, type MapCategories, mapParts } from './map-layers'
import type { Plot } from '#records/plots'
import {
  SEVERE_IMPACTS,
  WEATHER,
  WEATHER_IMPACTS,
  WEATHER_KINDS,
  type WeatherDeclaration,
  type WeatherKind,
} from '#records/weather'
import { showDay, timeNow, today } from '#utils/dates'
import { collection, db, getDocs, limit, onSnapshot, orderBy, query, where } from '#utils/db'
import { publish } from '#utils/modules'
import { NHAN_DTN } from '#utils/map/reception-points'
import { lotsOnMap } from './map-plots'
import { barButton } from './map-button'
import { type Colouring, colourLots, currentColouring } from './map-colouring'

/**
 * Typed with plain string keys, because the keys come from stored declarations and may be unknown.
 */
export const weatherKinds: Record<string, WeatherKind> = WEATHER_KINDS
export const weatherKind = (key = ''): WeatherKind | undefined =>
  Object.hasOwn(weatherKinds, key) ? weatherKinds[key] : undefined
/**
 * Undefined when nothing or 'khong' was declared. An unknown impact shows its own key. A share of
 * 0 still reads '0%', as only undefined and '' count as not given.
 */
export const weatherImpact = ({ anh_huong = '', pct_anh_huong }: WeatherDeclaration) =>
  anh_huong && anh_huong !== 'khong'
    ? {
        label: WEATHER_IMPACTS[anh_huong] ?? anh_huong,
        share: pct_anh_huong === undefined || pct_anh_huong === '' ? '' : `${pct_anh_huong}%`,
        severe: SEVERE_IMPACTS.includes(anh_huong),
      }
    : undefined

/**
 * For lots without a reception point, as opposed to '—' for lots whose point has declared nothing.
 */
const NO_POINT = '__noto'
const EVERY_MINUTE = 60_000

/**
 * Shared with the panel. setWeatherLayer writes the day; the answers of the listener write the
 * rest, so `day` can be ahead of `toldOf` for a while.
 */
export const weatherLayer = {
  day: '',
  /** The day shown was today when it was chosen: it moves on at midnight. */
  followsToday: true,
  /** By reception point, and the day of which they tell: after a change of the day the map keeps the old ones a while. */
  told: new Map<string, WeatherDeclaration>(),
  toldOf: '',
  /** When the last ones came, `HH:MM`; '' for those that the device had kept. */
  at: '',
  trouble: '',
}

/**
 * Ends the running listener; at most one is open at a time.
 */
let close: (() => void) | undefined
let clock: ReturnType<typeof setInterval> | undefined

const layer: Colouring = {
  name: 'weather',
  // Paints only if the declarations at hand are those of the chosen day; otherwise _wxVe paints as
  // soon as they arrive.
  draw: () => weatherLayer.toldOf === weatherLayer.day && paint(),
  end: _wxOff,
}
export const isWeatherShown = () => currentColouring() === layer

/**
 * The clock must become undefined again, not just stop, because setWeatherLayer starts one only
 * where there is none.
 */
function _wxOff() {
  close?.()
  close = undefined
  clearInterval(clock)
  clock = undefined
  SanluongMap.setCumOutlines(null)
}

/**
 * Without a day it shows today, or the past day chosen before if today is not being followed. It
 * also serves to change the day while the layer is on: then the listener is replaced, while the
 * layer and its clock stay.
 */
export function setWeatherLayer(day?: string) {
  const now = today()
  weatherLayer.day = day || (weatherLayer.followsToday ? now : weatherLayer.day)
  // Today picked by hand in the date field turns the following on again.
  weatherLayer.followsToday = weatherLayer.day === now
  weatherLayer.trouble = ''
  // Declarations from an earlier showing may be out of date, so `draw` must wait for a new answer.
  if (!isWeatherShown()) weatherLayer.toldOf = ''
  // Comes before `listen`, whose callbacks drop each answer that arrives while this layer is not
  // the current one.
  if (!isWeatherShown()) void colourLots(layer)
  clock ??= setInterval(() => {
    if (weatherLayer.followsToday && today() !== weatherLayer.day) setWeatherLayer(today())
  }, EVERY_MINUTE)
  listen(weatherLayer.day)
  redraw()
}

function listen(day: string) {
  close?.()
  // Guards against an answer or error for a day that has been left, or after another layer was
  // chosen.
  const current = () => isWeatherShown() && weatherLayer.day === day
  close = onSnapshot(
    query(collection(db, WEATHER), where('ngay', '==', day)),
    { includeMetadataChanges: true }, // else nobody says that an empty answer has been confirmed
    ({ docs, metadata: { fromCache } }) => {
      // An empty answer from the cache does not prove that nobody has declared; it is skipped
      // until the server confirms it. A cached answer with documents is shown at once.
      if (!current() || (fromCache && !docs.length)) return
      weatherLayer.at = fromCache ? '' : timeNow()
      _wxVe(
        day,
        docs.map((one) => one.data() as WeatherDeclaration),
      )
    },
    (error) => {
      if (!current()) return
      // The declarations already on the map stay; only the trouble is added.
      weatherLayer.trouble = error.message
      redraw()
    },
  )
}

// ---- on the map

/** Changes whenever a declaration does. */
let signature = ''

function _wxVe(day: string, declarations: WeatherDeclaration[]) {
  // The time of the update is part of it, so a declaration that was saved again changes the
  // signature even with the same weather.
  const said = declarations.map(({ idbophan, tinh_trang, updatedAt }) => `${idbophan}:${tinh_trang}:${updatedAt ?? ''}`)
  // Sorted, so that the order of the documents does not matter. For example:
  // 'wx|2031-05-01|to1:mua_to:|to2:am_u:'.
  signature = `wx|${day}|${said.sort().join('|')}`
  // Unknown kinds are left out here, which lets `sign` and the popup use weatherKind(...)! without
  // a check. Of two declarations for one point the later in the list wins.
  weatherLayer.told = new Map(
    declarations.filter((one) => weatherKind(one.tinh_trang)).map((one) => [one.idbophan, one]),
  )
  weatherLayer.toldOf = day
  paint()
  redraw()
}

const toldOf = ({ idbophan }: Plot) => weatherLayer.told.get(idbophan)

/**
 * The keys are what the key function in `paint` can return: a kind of weather, NO_POINT or '—'.
 */
const categories: MapCategories = {
  ...Object.fromEntries(
    Object.entries(weatherKinds).map(([key, { label, ico, color, ord }]) => [
      key,
      { color, label: `${ico} ${label}`, ord, op: 0.62 },
    ]),
  ),
  [NO_POINT]: { color: '#ffffff', label: 'Lô chưa gán điểm SX', ord: 98, mo: true },
  '—': { color: '#ffffff', label: 'Điểm SX chưa khai báo', ord: 99, mo: true },
}

function paint() {
  SanluongMap.setPopupExtra(_wxPopup)
  SanluongMap.setTheme(
    'Thời tiết',
    (plot) => (plot.idbophan ? (toldOf(plot)?.tinh_trang ?? '—') : NO_POINT),
    categories,
  )
  SanluongMap.setCumOutlines({
    kieu: signature,
    // Null for a point without a declaration gives its lots no outline, so `sign` finds an entry
    // for each point it is asked about.
    khoa: (plot) => (toldOf(plot) ? plot.idbophan : null),
    mau: (point) => weatherKind(weatherLayer.told.get(point)?.tinh_trang)?.color ?? '#ffffff',
    nhan: sign,
  })
}

export const teamOfPoint = (point: string) => doiName(receptionPointOf(point)?.idphongban)

/**
 * The first part of the point's name is split off when it is the word in NHAN_DTN.don; the pattern
 * also matches names without it. Only an area with `chinh` set gets the team, the weather and the
 * time, the others just icon and name.
 */
function sign(point: string, { chinh }: ConnectedArea) {
  const { tinh_trang, thoi_gian } = weatherLayer.told.get(point)!
  const { ico, label } = weatherKind(tinh_trang)!
  // What `sl-cum-far` holds is left out where many labels stand close together.
  const [, kind, own] = new RegExp(`^(${NHAN_DTN.don} )?(.*)`).exec(pointName(point))!
  const name = html`<b>${ico} ${kind ? html`<span class="sl-cum-far">${kind}</span>` : nothing}${own}</b>`
  if (!chinh) return name
  const team = teamOfPoint(point)
  return html`${name}${team ? html`<span class="sl-cum-far"> · ${team}</span>` : nothing}<span class="sl-cum-d2"
      >${label}${thoi_gian ? ` · ${thoi_gian}` : nothing}</span
    >`
}

function _wxPopup(plot: Plot) {
  // Between a change of the day and its answer the map still has the old colours; the popup then
  // says nothing rather than the weather of another day.
  if (weatherLayer.toldOf !== weatherLayer.day) return nothing
  const { idbophan } = plot
  const told = toldOf(plot)
  if (!told)
    return html`<div class="sl-wx-pop">
      <b>Thời tiết</b>
      ${idbophan ? `${pointName(idbophan)} chưa khai báo ngày này` : 'lô chưa gán điểm SX trong danh mục lô'}
    </div>`
  const { ico, label, color } = weatherKind(told.tinh_trang)!
  const impact = weatherImpact(told)
  // A spell without an end counts as still going on: from 14:00 to 15:30 reads '14:00–15:30',
  // without `den` '14:00 (chưa tạnh)'.
  const spells = (told.dot_mua ?? []).map(
    ({ tinh_trang, tu, den }) =>
      `${weatherKind(tinh_trang)?.ico ?? '🌧️'} ${tu ?? ''}${den ? `–${den}` : ' (chưa tạnh)'}`,
  )
  return html`<div class="sl-wx-pop">
    <div>
      <b><i class="sl-wx-dot" style="background:${color}"></i>${ico} ${label}</b> · ${pointName(idbophan)} khai báo
    </div>
    ${spells.length ? html`<div>${spells.join(' · ')}</div>` : nothing}
    ${
      impact
        ? html`<div class=${impact.severe ? 'text-danger' : 'sl-wx-mild'}>
            ⚠ ${impact.label}${impact.share ? ` · ${impact.share} cây` : ''}
          </div>`
        : nothing
    }
    ${told.ghichu ? html`<div><i>${told.ghichu}</i></div>` : nothing}
  </div>`
}

// ---- points and days

/** Reception points that have lots on the map, and how many lots have none. */
export function pointsOnMap() {
  // Lots of to1, to2 and none give two points and a `without` of 1.
  const lots = lotsOnMap()
  const points = [...new Set(lots.map(({ idbophan }) => idbophan).filter(Boolean))]
  return { points, without: lots.filter(({ idbophan }) => !idbophan).length }
}

export const wxBayToi = (point: string) => SanluongMap.fitPlots(({ idbophan }) => idbophan === point)

export async function wxNgayGanNhat() {
  // Kept before the wait, so that the message names the day the search began from.
  const { day } = weatherLayer
  try {
    // Strictly before the day shown, latest first: each further call goes one declared day back.
    const before = query(collection(db, WEATHER), where('ngay', '<', day), orderBy('ngay', 'desc'), limit(1))
    const { docs, metadata } = await getDocs(before)
    const [last] = docs
    if (last) return setWeatherLayer((last.data() as WeatherDeclaration).ngay)
    // Without a network an empty answer proves nothing, so it goes to the `catch` below instead of
    // being told as 'no earlier day'.
    if (metadata.fromCache) throw new Error('Không có mạng.')
    await showAlert(`Chưa có ngày nào trước ${showDay(day)} có điểm SX khai báo thời tiết.`)
  } catch (error) {
    await showAlert(`Không tìm được: ${(error as Error).message}`)
  }
}

// The press is wrapped so that the click event is not taken for a day. A date field that was
// emptied goes back to today.
mapParts.weather = () =>
  html`${barButton({
    id: 'mlThoiTiet',
    label: '🌦️ Thời tiết',
    on: isWeatherShown(),
    press: () => setWeatherLayer(),
    title: 'Tô lô theo thời tiết ĐIỂM SX đã khai báo ở Nhật ký vườn cây (zid Oze)',
  })}
  ${
    isWeatherShown()
      ? html`<span class="sl-wx-day"
          >${dateField({ id: 'mlWxNgay', label: 'Ngày xem thời tiết', value: weatherLayer.day, change: (day) => setWeatherLayer(day || today()) })}</span
        >`
      : nothing
  }`

publish({ setWeatherLayer, wxNgayGanNhat, wxBayToi })
