// `SanluongTraCuu`: lots of catalog and map by what people ask for; found ones are marked on the garden map.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { _loKeyOf } from '#sanluong/core/lot-key'
import { doiName, toName } from '#sanluong/core/names'
import { openLoDossier } from '#sanluong/dossier-opening'
import type { MergedLot } from '#sanluong/lots/core/merged-lots'
import { keptLots } from '#sanluong/lots/kept-lots'
import { switchTab } from '#sanluong/frame'
import { SanluongMap } from '#sanluong/map/lot-map'
import { mapParts, mapReady } from '#sanluong/map/map-layers'
import { publish } from '#utils/modules'
import { compareText } from '#utils/text'
import { type Criterion, fieldOf, groupsOf, inForce, lotsOf, NEW, operatorsOf } from './core/lot-query'

export const lotsNow = keptLots((lots) => lots)

export const MOST_CRITERIA = 5
export const tab = {
  criteria: [{ ...NEW }] as Criterion[],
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

export const teamName = (code?: string) => doiName(code) || (code ?? '')
export const pointName = (code?: string) => toName(code) || (code ?? '')

/** The reception points of the chosen team's lots. */
export function pointChoices() {
  const codes = new Set<string>()
  for (const { idphongban, idbophan } of lotsNow().values())
    if (idbophan && (!tab.team || idphongban === tab.team)) codes.add(idbophan)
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
    if (tab.criteria.length < MOST_CRITERIA) tab.criteria.push({ ...NEW })
    redraw()
  },
  delCrit(row: number) {
    if (tab.criteria.length < 2) return
    const [gone] = tab.criteria.splice(row, 1)
    // The list shows what is asked for.
    if (gone && inForce(gone) && tab.found) SanluongTraCuu.run()
    redraw()
  },
  /** The field of a row was chosen: its operators are others, and its value too unless it is kept. */
  onFieldChange(row: number, keepValue = false) {
    const criterion = tab.criteria[row]
    if (!criterion) return
    const operators = operatorsOf(fieldOf(criterion.f))
    if (!operators.some(([code]) => code === criterion.o)) criterion.o = operators[0]![0]
    if (keepValue) return redraw()
    criterion.v = ''
    SanluongTraCuu.run()
  },
  run() {
    const { criteria, team, point, area } = tab
    tab.found = lotsOf(lotsNow(), { team, point, criteria, area: area?.keys })
    tab.asked = criteria.filter(inForce).length
    SanluongMap.highlightLots(tab.found.map(({ _code }) => _code))
    redraw()
  },
  reset() {
    Object.assign(tab, { criteria: [{ ...NEW }], team: '', point: '', area: undefined, drawing: false })
    Object.assign(tab, { found: undefined, asked: 0 })
    SanluongMap.clearDraw()
    SanluongMap.highlightLots(null)
    redraw()
  },
  /** Another team has other reception points. */
  fillTo() {
    if (!pointChoices().some(({ value }) => value === tab.point)) tab.point = ''
    redraw()
  },

  async drawArea() {
    tab.drawing = true
    redraw()
    await switchTab('map')
    await mapReady
    SanluongMap.startDraw((codes, hectares) => {
      tab.area = { keys: new Set(codes.map(_loKeyOf)), hectares, count: codes.length }
      tab.drawing = false
      void switchTab('tracuu').then(() => SanluongTraCuu.run())
    })
  },
  clearArea() {
    Object.assign(tab, { area: undefined, drawing: false })
    SanluongMap.clearDraw()
    SanluongTraCuu.run()
  },

  stats: (key: string) => groupsOf(tab.found ?? [], key),
  setView(view: string) {
    tab.statistics = view === 'stats'
    redraw()
  },
  goLo: (code: string) => openLoDossier(code),
  exportXlsx: async () => (await import('./query-file')).exportXlsx(),
}

/** From another tab: the lots that meet one criterion, listed or counted by its field. */
export async function queryLots(criterion: Criterion, statistics = false) {
  if (!(await switchTab('tracuu'))) return
  SanluongTraCuu.reset()
  Object.assign(tab, { criteria: [criterion], statistics })
  SanluongTraCuu.run()
}

export const DRAWING = '✏️ Bấm từng đỉnh trên bản đồ, bấm đúp để khép vùng…'
async function stopDrawing() {
  SanluongTraCuu.clearArea()
  await switchTab('tracuu')
}
mapParts.drawing = () =>
  tab.drawing
    ? html`<p class="alert alert-info rounded-0 m-0 py-2 k-bar align-items-center" role="status">
        ${DRAWING}
        <button type="button" class="btn btn-outline-secondary btn-sm" @click=${stopDrawing}>✕ Thôi vẽ</button>
      </p>`
    : nothing

publish({ SanluongTraCuu })
