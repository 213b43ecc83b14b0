// `SanluongTraCuu`: lots of catalog and map by what people ask for; found ones are marked on the garden map.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { pointName } from '#sanluong/core/names'
import { openLoDossier } from '#sanluong/dossier-opening'
import type { MergedLot } from '#sanluong/lots/core/merged-lots'
import { keptLots } from '#sanluong/lots/kept-lots'
import { switchTab } from '#sanluong/frame'
import { SanluongMap } from '#sanluong/map/lot-map'
import { mapParts, mapReady } from '#sanluong/map/map-layers'
import { publish } from '#utils/modules'
import { compareText } from '#utils/text'
import {
  type Criterion,
  schemaField,
  groupLots,
  isInForce,
  matchingLots,
  NEW_CRITERION,
  operatorsOf,
} from './core/lot-query'

export const lotsNow = keptLots((lots) => lots)

export const MOST_CRITERIA = 5
export const queryTab = {
  criteria: [{ ...NEW_CRITERION }] as Criterion[],
  team: '',
  point: '',
  area: undefined as { keys: ReadonlySet<string>; hectares: number; count: number } | undefined,
  drawing: false,
  /** Undefined before the first query. */
  found: undefined as MergedLot[] | undefined,
  /** Criteria that the shown result met. */
  asked: 0,
  statistics: false,
}

/** The reception points of the chosen team's lots. */
export function pointChoices() {
  const codes = new Set<string>()
  for (const { idphongban, idbophan } of lotsNow().values())
    if (idbophan && (!queryTab.team || idphongban === queryTab.team)) codes.add(idbophan)
  return [...codes]
    .map((value) => ({ value, label: pointName(value) }))
    .sort((one, other) => compareText(one.label, other.label))
}

export const SanluongTraCuu = {
  /** A name that others call; nothing is left to set up. */
  init: () => SanluongTraCuu,
  open: redraw,
  renderCriteria: redraw,
  addCrit() {
    if (queryTab.criteria.length < MOST_CRITERIA) queryTab.criteria.push({ ...NEW_CRITERION })
    redraw()
  },
  delCrit(row: number) {
    if (queryTab.criteria.length < 2) return
    const [gone] = queryTab.criteria.splice(row, 1)
    // The list shows what is asked for.
    if (gone && isInForce(gone) && queryTab.found) SanluongTraCuu.run()
    redraw()
  },
  /** The field of a row was chosen: its operators are others, and its value too unless it is kept. */
  onFieldChange(row: number, keepValue = false) {
    const criterion = queryTab.criteria[row]
    if (!criterion) return
    const operators = operatorsOf(schemaField(criterion.f))
    if (!operators.some(([code]) => code === criterion.o)) criterion.o = operators[0]![0]
    if (keepValue) return redraw()
    criterion.v = ''
    SanluongTraCuu.run()
  },
  run() {
    const { criteria, team, point, area } = queryTab
    queryTab.found = matchingLots(lotsNow(), { team, point, criteria, area: area?.keys })
    queryTab.asked = criteria.filter(isInForce).length
    SanluongMap.highlightLots(queryTab.found.map(({ _code }) => _code))
    redraw()
  },
  reset() {
    Object.assign(queryTab, { criteria: [{ ...NEW_CRITERION }], team: '', point: '', area: undefined, drawing: false })
    Object.assign(queryTab, { found: undefined, asked: 0 })
    SanluongMap.clearDraw()
    SanluongMap.highlightLots(null)
    redraw()
  },
  /** Another team has other reception points. */
  fillTo() {
    if (!pointChoices().some(({ value }) => value === queryTab.point)) queryTab.point = ''
    redraw()
  },

  async drawArea() {
    queryTab.drawing = true
    redraw()
    await switchTab('map')
    await mapReady
    SanluongMap.startDraw((codes, hectares) => {
      queryTab.area = { keys: new Set(codes.map(lotKeyOf)), hectares, count: codes.length }
      queryTab.drawing = false
      void switchTab('tracuu').then(() => SanluongTraCuu.run())
    })
  },
  clearArea() {
    Object.assign(queryTab, { area: undefined, drawing: false })
    SanluongMap.clearDraw()
    SanluongTraCuu.run()
  },

  stats: (key: string) => groupLots(queryTab.found ?? [], key),
  setView(view: string) {
    queryTab.statistics = view === 'stats'
    redraw()
  },
  goLo: (code: string) => openLoDossier(code),
  exportXlsx: async () => (await import('./query-file')).exportXlsx(),
}

/** From another tab: the lots that meet one criterion, listed or counted by its field. */
export async function queryLots(criterion: Criterion, statistics = false) {
  if (!(await switchTab('tracuu'))) return
  SanluongTraCuu.reset()
  Object.assign(queryTab, { criteria: [criterion], statistics })
  SanluongTraCuu.run()
}

export const DRAWING_HINT = '✏️ Bấm từng đỉnh trên bản đồ, bấm đúp để khép vùng…'
async function stopDrawing() {
  SanluongTraCuu.clearArea()
  await switchTab('tracuu')
}
mapParts.drawing = () =>
  queryTab.drawing
    ? html`<p class="alert alert-info rounded-0 m-0 py-2 k-bar align-items-center" role="status">
        ${DRAWING_HINT}
        <button type="button" class="btn btn-outline-secondary btn-sm" @click=${stopDrawing}>✕ Thôi vẽ</button>
      </p>`
    : nothing

publish({ SanluongTraCuu })
