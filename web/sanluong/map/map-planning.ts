// The lots of the map by the land-use planning roadmap, and the lots of one group outlined as one area.
import { html } from 'lit-html'
import { showAlert } from '#components/dialog'
import { redraw } from '#components/screens'
import {
  categoryColour,
  HANDOVER_COLOURS,
  handoverColour,
  KEPT_COLOUR,
  purposeColour,
} from '#sanluong/map/core/map-colours'
import {
  KEPT_GROUP,
  largestFirst,
  laterStages,
  planKey,
  type PlanKind,
  type PlanningAreas,
  planningAreas,
  yearsOfLot,
} from '#sanluong/map/core/planning-areas'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { SanluongQuyHoach } from '#sanluong/planning/planning'
import { SanluongMap } from './lot-map'
import type { ConnectedArea, MapCategories } from './map-layers'
import type { Plot } from '#records/plots'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { notify } from '#utils/notify'
import { showNumber } from '#utils/numbers'
import { plotCode } from './map-plots'
import { type Colouring, colourLots, currentColouring } from './map-colouring'

/**
 * Undefined counts as 0, so a group without a total can be passed in directly.
 */
const ha = (value = 0) => `${showNumber(value, 1)} ha`
const lotOf = (areas: PlanningAreas, plot: Plot) => areas.lots.get(lotKeyNow(plotCode(plot)))

/**
 * The keys are names of colourings; `kind` chooses which totals and keys of the roadmap are used.
 */
const themes = {
  __qh: { kind: 'nam', title: 'Quy hoạch — năm bàn giao' },
  __qhda: { kind: 'duan', title: 'Quy hoạch — dự án' },
  __qhmd: { kind: 'nhom', title: 'Quy hoạch — mục đích sử dụng' },
} as const
export type PlanningTheme = keyof typeof themes
/**
 * `hasOwn` rather than `in`, which would also accept inherited names such as "toString".
 */
export const isPlanningTheme = (theme: string): theme is PlanningTheme => Object.hasOwn(themes, theme)

/** Colours and places in the legend, for the lots and for the areas' outlines. */
function groupsOf({ totals }: PlanningAreas, kind: PlanKind) {
  const groups: MapCategories = {}
  if (kind === 'nam')
    for (const year of [...new Set([...Object.keys(HANDOVER_COLOURS), ...totals.nam.keys()])].sort()) {
      // The years come from the colour table as well as from the roadmap. One without hectares
      // keeps its place in the legend, only without a figure.
      const area = totals.nam.get(year)
      const label = `Bàn giao ${year}${area ? ` — ${ha(area)}` : ''}`
      groups[year] = { color: handoverColour(year), label, ord: Number(year) }
    }
  else
    for (const [rank, name] of largestFirst(totals[kind]).entries()) {
      // The rank in order of size gives both the colour and the place in the legend, so these can
      // change when the areas do.
      const color = kind === 'duan' ? categoryColour(rank) : purposeColour(name, rank)
      groups[name] = { color, label: `${name} — ${ha(totals[kind].get(name))}`, ord: rank }
    }
  // 9998 and 9999 put these two behind any year or rank. The dash is the key that `draw` gives to
  // lots without a group.
  groups[KEPT_GROUP] = { color: KEPT_COLOUR, label: '🌳 Cao su giữ lại', ord: 9998 }
  groups['—'] = { color: '#e2e8f0', label: 'Không có trong lộ trình', ord: 9999 }
  return groups
}

/** The name of a group and its figures. */
function sign(
  { totals, first, purpose, kept }: PlanningAreas,
  kind: PlanKind,
  group: string,
  { chinh, ha: own }: ConnectedArea,
) {
  const total = group === KEPT_GROUP ? kept : totals[kind].get(group)
  // The main block carries the total of the group, the others their own share of it. For 50 ha in
  // blocks of 40 and 10, the labels read "50 ha" and "10 ha / 50 ha".
  const figures = chinh ? ha(total) : `${ha(own)} / ${ha(total)}`
  const two = (name: string, more = '') => html`<b>${name}</b><span class="sl-cum-d2">${figures}${more}</span>`
  if (group === KEPT_GROUP) return two('🌳 Cao su giữ lại')
  if (kind === 'nam') return two(`Bàn giao ${group}`)
  const year = first[kind].get(group)
  if (kind === 'nhom') return two(group, year ? ` · từ ${year}` : '')
  // The purpose stands on the main block only; smaller blocks show name, figures and year.
  const use = chinh && purpose.get(group)
  return two(group, `${year ? ` · bàn giao ${year}` : ''}${use ? ` · ${use}` : ''}`)
}

/**
 * Shared by the outlines, the year labels and the notice about stages. `draw` replaces it, and
 * until then it is empty.
 */
let areas = planningAreas([])

/** Outlines the areas of one kind; without a kind it takes them off. */
function toggleCumQH(kind?: PlanKind | '') {
  // No kind or an empty one makes `groups` falsy, which passes null on and takes the outlines off.
  const groups = kind && groupsOf(areas, kind)
  SanluongMap.setCumOutlines(
    groups
      ? {
          kieu: kind,
          // A lot for which `planKey` finds nothing gets no outline here, while `draw` still
          // colours it under the dash.
          khoa: (plot) => planKey(lotOf(areas, plot), kind),
          mau: (group) => groups[group]?.color ?? KEPT_COLOUR,
          nhan: (group, block) => sign(areas, kind, group, block),
        }
      : null,
  )
  redraw()
}

/** The first year of a lot, "…" when others follow. */
function yearOn(plot: Plot) {
  // Years 2026 and 2028 give "2026…", 2026 alone gives "2026". Without a year, a lot marked `giu`
  // shows "giữ" and others show nothing.
  const lot = lotOf(areas, plot)
  const [first, second] = lot ? yearsOfLot(lot) : []
  return first ? first + (second ? '…' : '') : lot?.giu ? 'giữ' : ''
}

function tellOfStages() {
  const { lots, hectares } = laterStages(areas.lots.values())
  if (lots)
    notify(
      `${lots} lô giao làm nhiều đợt — bản đồ tô theo đợt SỚM NHẤT, ${ha(hectares)} của các đợt sau chưa hiện màu riêng. Xem "Cụm theo năm bàn giao" hoặc bấm từng lô.`,
      'info',
    )
}

function draw(theme: PlanningTheme) {
  const { kind, title } = themes[theme]
  // Comes first: the colours, outlines and labels set below all read `areas`.
  areas = planningAreas(SanluongQuyHoach.getLinks())
  SanluongMap.setTheme(title, (plot) => planKey(lotOf(areas, plot), kind) ?? '—', groupsOf(areas, kind))
  toggleCumQH(kind)
  // Other kinds pass null, so year labels do not stay behind after a change of theme.
  SanluongMap.setNhanLo(kind === 'nam' ? yearOn : null)
}

/** The map keeps its colours while there is no roadmap to show. */
export async function showPlanningTheme(theme: PlanningTheme) {
  // Remembered before the wait and compared by identity, so a slow load cannot replace a layer
  // chosen in the meantime.
  const before = currentColouring()
  const planning = SanluongQuyHoach
  // A failure is only logged here; the second `isLoaded` test tells the user.
  if (!planning.isLoaded()) await planning.load().catch((error: unknown) => console.warn('[map] planning:', error))
  if (currentColouring() !== before) return // another layer was chosen meanwhile
  if (!planning.isLoaded()) return showAlert('Không tải được lộ trình quy hoạch. Kiểm tra mạng rồi chọn lại.')
  if (!planning.getLinks().length)
    return showAlert('Chưa có dữ liệu quy hoạch.\n\nVào tab 📐 Quy hoạch SDĐ để nhập lộ trình từ Excel trước.')
  // `end` takes the outlines off when the colouring is left. Without it they would stay above the
  // next layer.
  const own: Colouring = { name: theme, draw: () => draw(theme), end: () => toggleCumQH() }
  await colourLots(own)
  if (theme === '__qh') tellOfStages()
}

/** A corrected workbook was imported: the map that shows the roadmap still has the colours of the former one. */
onChanged('roadmap', async () => {
  const shown = currentColouring()
  if (!isPlanningTheme(shown.name)) return
  // `true` is passed although the roadmap may be loaded already, since the import has changed it.
  await SanluongQuyHoach.load(true)
  if (currentColouring() !== shown) return
  // Needed before drawing again: the outlines are compared by kind and drawing only, so without
  // clearing them those of the former workbook would stay.
  shown.end?.()
  shown.draw()
})

publish({ _themeQuyHoach: showPlanningTheme, toggleCumQH })
