// "Tổng hợp đất đai": figures of the whole company, each with a way to its details.
import { getPlots } from '#sanluong/page'
import { html, nothing } from 'lit-html'
import { drawLater } from '#components/tables/behind'
import { busyButton } from '#components/busy-button'
import { redraw, skeleton } from '#components/screens'
import { type Tile, tiles } from '#components/tables/tiles'
import { SanluongAlerts } from '#sanluong/alerts/alerts'
import { hasCount } from '#sanluong/conditions/core/condition-rules'
import { switchTab } from '#sanluong/frame'
import { SanluongSoDat } from '#sanluong/land-titles/land-titles'
import { queryLots } from '#sanluong/lot-query/lot-query'
import { countedArea, type MergedLot } from '#sanluong/lots/core/merged-lots'
import { conditionsAt, inventoriesOf } from '#sanluong/overview/core/overview-rows'
import { showConditions, showVisits } from '#sanluong/overview/overview'
import { whenPlotsRead } from '#sanluong/when-read'
import { lotYields } from '#sanluong/yield/lot-yield'
import { showDay } from '#utils/dates'
import { readNumber, showNumber } from '#utils/numbers'
import { companyYield } from './core/missing-boundaries'
import { lotsNow, SanluongDashDatDai, summaryState, visitsSince } from './land-summary'
import { missingSection } from './missing-section'
import { bars, doughnut } from './summary-charts'

/**
 * The tile for lots with a boundary depends on `getPlots()`, which may still be empty at this
 * point. The redraw is registered so that this tile gets its figure once the plots have been read.
 */
export function open() {
  whenPlotsRead(redraw)
  return SanluongDashDatDai.open()
}

/**
 * The skeleton shows only until the first load is complete. While `loaded` stays set during a
 * reload, the old figures remain on screen and `summary` merely adds a status text.
 */
export const view = () =>
  html`<div id="ddBody" class="d-grid gap-3">${summaryState.loaded ? summary() : waiting()}</div>`

const waiting = () => html`<section class="card">${skeleton('Đang tổng hợp…')}</section>`

function summary() {
  // One array feeds the land tiles and all four charts, so they describe the same lots within a
  // drawing. The charts and the missing section go to `drawLater` as functions, which leaves it to
  // decide when they are built.
  const lots = [...lotsNow().values()]
  return html`<div class="k-bar align-items-center">
      <h2 class="h5 m-0">📊 Tổng hợp đất đai và vườn cây</h2>
      <span class="text-secondary" role="status">${summaryState.loading ? 'Đang cập nhật…' : nothing}</span>
      <div class="k-push">
        ${busyButton('↻ Tải lại', () => SanluongDashDatDai.open(true), {
          look: 'btn btn-outline-secondary',
          busy: 'Đang tổng hợp…',
        })}
      </div>
    </div>
    ${tiles([...landTiles(lots), ...gardenTiles(), ...workTiles()])} ${drawLater(missingSection)}
    <div class="row g-3">
      ${drawLater(() => [
        doughnut(lots, 'ddLoaiVuon', 'loaiVuon', 'Diện tích theo loại vườn'),
        doughnut(lots, 'ddDoi', 'idphongban', 'Diện tích theo đội'),
        bars(lots, 'ddNamTrong', 'namTrong', 'Diện tích theo năm trồng (ha)'),
        bars(lots, 'ddGiong', 'giong', 'Diện tích theo giống (ha)'),
      ])}
    </div>`
}

const [LAND, GARDEN, WORK, BAD] = ['#1b7f49', '#2f6fb7', '#c77700', '#a61b14']
const details = 'Bấm để xem chi tiết'
/**
 * The hint about details is added only to a tile that can be clicked. Without `onClick` the spread
 * receives undefined and adds nothing.
 */
const tile = (one: Omit<Tile, 'title'>): Tile => ({ ...one, ...(one.onClick && { title: details }) })
const hectares = (lots: readonly MergedLot[]) => lots.reduce((sum, lot) => sum + countedArea(lot), 0)

function landTiles(lots: readonly MergedLot[]): Tile[] {
  // The same `wanted` value filters the lots here and goes into the query on a click. Lots of any
  // other kind count only in the total, so the two kinds need not add up to it.
  const kind = (wanted: string, label: string) => {
    const found = lots.filter(({ loaiVuon }) => loaiVuon === wanted)
    return tile({
      label,
      value: hectares(found),
      decimals: 2,
      unit: 'ha',
      note: `${showNumber(found.length, 0)} lô`,
      colour: LAND,
      onClick: () => void queryLots({ f: 'loaiVuon', o: '=', v: wanted }),
    })
  }
  // No plots at all means that the map has not been read, not that no lot has a boundary, so the
  // value is then null instead of 0. With 118 of 120 lots drawn, the tile shows 118, notes the
  // 120, and takes the WORK colour because two are left.
  const hasMap = getPlots().length > 0
  const drawn = lots.filter(({ _mapArea }) => _mapArea > 0).length
  return [
    tile({
      label: '🌳 Tổng diện tích',
      value: hectares(lots),
      decimals: 2,
      unit: 'ha',
      note: `${showNumber(lots.length, 0)} lô`,
      colour: LAND,
      onClick: () => void queryLots({ f: 'idphongban', o: 'chua', v: '' }, true),
    }),
    kind('KD', '🪣 Vườn kinh doanh'),
    kind('KTCB', '🌱 Kiến thiết cơ bản'),
    tile({
      label: '🗺️ Lô có ranh',
      value: hasMap ? drawn : null,
      decimals: 0,
      note: hasMap ? `trên ${showNumber(lots.length, 0)} lô` : 'bản đồ chưa tải xong',
      colour: drawn < lots.length ? WORK : LAND,
      onClick: () => void switchTab('map'),
    }),
    titleTile(),
  ]
}

function titleTile() {
  const titles = SanluongSoDat.all()
  const known = SanluongSoDat.isLoaded()
  const ending = SanluongSoDat.expiring(90).length
  const covered = SanluongSoDat.covered(titles)
  // An area that cannot be read as a number counts as 0 here, so one bad record does not spoil the
  // sum.
  const written = titles.reduce((sum, { dienTich }) => sum + (readNumber(dienTich) ?? 0), 0)
  return tile({
    label: '📕 Giấy tờ đất',
    value: known ? titles.length : null,
    decimals: 0,
    note: known
      ? `${showNumber(written, 2)} ha · ${covered} lô${ending ? ` · ${ending} sắp hết hạn` : ''}`
      : 'chưa tải được',
    colour: ending ? BAD : LAND,
    onClick: () => void switchTab('sodat'),
  })
}

/**
 * Unlike the other tiles, these are left out entirely when there is nothing to show, so the result
 * holds none, one or two of them.
 */
function gardenTiles(): Tile[] {
  const found: Tile[] = []
  const { conditions = [] } = summaryState
  // Only the first period that `inventoriesOf` returns is used, and the click opens that same
  // period.
  const [period] = inventoriesOf(conditions, lotsNow().size)
  if (period) {
    const all = [...conditionsAt(conditions, period).values()]
    // Records without a count are filtered out first. A sum of 0 becomes null below, so it appears
    // as no figure and not as zero trees.
    const trees = all.filter(hasCount).reduce((sum, { caykk }) => sum + (readNumber(caykk) ?? 0), 0)
    found.push(
      tile({
        label: '📒 Cây kiểm kê',
        value: trees || null,
        decimals: 0,
        unit: 'cây',
        note: `kỳ ${showDay(period)}`,
        colour: GARDEN,
        onClick: () => void showConditions(period),
      }),
    )
  }
  const { table, asOf } = lotYields
  const dry = companyYield(table)
  if (dry) {
    found.push(
      tile({
        label: '📈 Quy khô năm',
        value: dry,
        decimals: 0,
        unit: 'kg',
        note: asOf ? `đến ${asOf}` : nothing,
        colour: GARDEN,
        onClick: () => void switchTab('sanluong'),
      }),
    )
  }
  return found
}

function workTiles(): Tile[] {
  const { visits } = summaryState
  // An unloaded list must stay undefined: an empty one would claim that nothing is overdue. With 7
  // active alerts of which 2 are late, the value is 7, the note names the 2 and the colour is BAD.
  const alerts = SanluongAlerts.isLoaded() ? SanluongAlerts.getActive() : undefined
  const late = alerts?.filter((alert) => SanluongAlerts.isOverdue(alert)).length
  // Undefined visits lead to the note that they could not be loaded, while an empty list gives 0
  // and the note without violations.
  const broken = visits?.filter(({ ketLuan }) => ketLuan === 'viham').length
  return [
    tile({
      label: '🥾 Đi lô 30 ngày',
      value: visits?.length,
      decimals: 0,
      note: visits ? (broken ? `${broken} vi phạm` : 'không có vi phạm') : 'chưa tải được',
      colour: broken ? BAD : WORK,
      // `visitsSince()` runs at the click, not while drawing, so the start is worked out afresh
      // for a page left open.
      onClick: () => void showVisits(visitsSince()),
    }),
    tile({
      label: '⚠️ Cảnh báo mở',
      value: alerts?.length,
      decimals: 0,
      note: alerts ? (late ? `${late} quá hạn` : 'không có quá hạn') : 'chưa tải được',
      colour: late ? BAD : WORK,
      onClick: () => void switchTab('alert'),
    }),
  ]
}
