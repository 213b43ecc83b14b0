// The theme of the map: planning, field work, satellites, or any field of the lots.
import { html } from 'lit-html'
import { choices } from '#components/choices'
import { redraw } from '#components/screens'
import { EudrPlots } from '#eudr/plots/plots'
import { SanluongNongVu } from '#sanluong/farming/calendar'
import { banDo as fertiliserMap } from '#sanluong/fertiliser'
import { plantingYear } from '#sanluong/lots/core/lot-entries'
import { categoryColour, orderedColour } from '#sanluong/map/core/map-colours'
import { SanluongVeTinh } from '#sanluong/satellite/satellite'
import { SanluongMap } from './lot-map'
import { SchemaRender, SL_SCHEMA, type SchemaField } from '#sanluong/lots/lot-schema'
import { type MapCategories, mapParts } from './map-layers'
import type { Plot } from '#records/plots'
import { modules, publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { notify } from '#utils/notify'
import { MauDoi } from '#utils/map/team-colours'
import { catalogLot, lotsOnMap } from './map-plots'
import { type Colouring, colourLots, currentColouring, giveBack } from './map-colouring'
import { setMapLayer } from './map-fill'
import { showPlanningTheme, isPlanningTheme } from './map-planning'

/** A value of fewer lots, and those after the most frequent ones, share a colour. */
const LEAST_LOTS = 3
/**
 * With the two shared entries a legend therefore has at most 32 lines.
 */
const MAX_VALUES = 30
/** Longer labels would cover the lots. */
const MAX_LABEL_LENGTH = 8
const NONE = '—'
/**
 * A control character, so that the shared entry does not fall together with a value that somebody
 * typed.
 */
const OTHER = '\0'

/**
 * Themes that are not fields of a lot. setThemeLayer hands these keys to the planning themes or to
 * `guests` before it looks for a field.
 */
const inFront = [
  { value: '__qh', label: '📐 Quy hoạch — năm bàn giao' },
  { value: '__qhda', label: '🏗️ Quy hoạch — dự án' },
  { value: '__qhmd', label: '🎯 Quy hoạch — mục đích sử dụng' },
  { value: '__bonphan', label: '🧪 Bón phân — tiến độ năm nay' },
  { value: '__nongvu', label: '🌱 Lịch nông vụ — việc theo lô' },
  { value: '__vetinh', label: '🛰 Vệ tinh — tán vườn cây' },
]
const offered = [...inFront, ...SchemaRender.themes('lo').map(({ k, n }) => ({ value: k, label: n }))]
/**
 * Only an explicit `false` hides the planning themes; while the switch is undefined they are
 * offered.
 */
const mayShow = (theme: string) => !isPlanningTheme(theme) || modules.CAN_QUYHOACH !== false
const present = () => offered.filter(({ value }) => mayShow(value))

// ---- a field of the lots

/** From the catalog, else from the map; '' for none. */
function _cdValue(plot: Plot, key: string): string {
  const lot = catalogLot(plot)
  // The planting year is worked out by plantingYear; every other field is read from the catalog
  // lot under its own key.
  const own = lot && (key === 'namTrong' ? plantingYear(lot) : (lot as object as Record<string, unknown>)[key])
  const { year, giong, idphongban, certificate } = plot
  // The map's own data under the field keys of the catalog; a field outside these four has no
  // fallback.
  const onMap: Record<string, unknown> = { namTrong: year, giong, idphongban, chung_chi: certificate }
  // `||` lets an empty or zero catalog value give way to the map: '' in the catalog and 2008 on
  // the map give '2008'.
  return String(own || onMap[key] || '')
}

/** The colours of a field whose values are these, one for each lot. */
export function fieldCategories(
  { k, t }: Pick<SchemaField, 'k' | 't'>,
  values: readonly string[],
  label: (value: string) => string,
): MapCategories {
  const counts = new Map<string, number>()
  for (const value of values) if (value) counts.set(value, (counts.get(value) ?? 0) + 1)
  // Frequency decides which values keep a colour; equally frequent ones stay in the order in which
  // they were first met.
  const main = [...counts]
    .filter(([, count]) => count >= LEAST_LOTS)
    .sort((a, b) => b[1] - a[1])
    .slice(0, MAX_VALUES)
    .map(([value]) => value)
  const numeric = t === 'year' || t === 'num'
  // After the choice by frequency the rank must follow the number, since it picks the colour: 2007
  // nine times, 2004 four times and 2010 three times become 2004, 2007, 2010.
  if (numeric) main.sort((a, b) => Number(a) - Number(b))
  const categories: MapCategories = {}
  for (const [rank, value] of main.entries()) {
    const name = label(value)
    const number = Number(value)
    // `ord` is set only for a finite number, so a value that does not parse still gets a colour
    // but no place on the axis.
    categories[value] = numeric
      ? { color: orderedColour(rank, main.length), label: name, ...(Number.isFinite(number) && { ord: number }) }
      : { color: k === 'idphongban' ? MauDoi.of(name) : categoryColour(rank), label: name }
  }
  // Both shared entries are added even if no lot needs them, so each key that showField's keyOf
  // returns has a category.
  categories[OTHER] = { color: '#94a3b8', label: 'Khác' }
  categories[NONE] = { color: '#e2e8f0', label: 'Không có dữ liệu' }
  return categories
}

/**
 * Loads the plots, then builds a `draw` that can be repeated, and hands it to colourLots. If
 * loading fails, the map keeps the layer it had.
 */
async function showField(field: SchemaField) {
  const before = currentColouring()
  try {
    await EudrPlots.ensureLoaded()
  } catch {
    return notify('Không tải được ranh các lô. Kiểm tra mạng rồi chọn lại.', 'error')
  }
  if (currentColouring() !== before) return // another layer was chosen meanwhile
  const valueOf = (plot: Plot) => _cdValue(plot, field.k)
  const label = (value: string) => SchemaRender.fmt(field, value) || value
  const draw = () => {
    // Counted anew at each drawing, so a corrected value can gain or lose its own colour.
    const categories = fieldCategories(field, lotsOnMap().map(valueOf), label)
    const keyOf = (plot: Plot) => {
      const value = valueOf(plot)
      // A value of two lots has no category and becomes OTHER; '' becomes NONE. `hasOwn` keeps a
      // value such as 'constructor' from matching an inherited property.
      return value ? (Object.hasOwn(categories, value) ? value : OTHER) : NONE
    }
    SanluongMap.setTheme(field.n, keyOf, categories)
    SanluongMap.setNhanLo((plot) => {
      const value = valueOf(plot)
      const text = value && label(value)
      return text.length <= MAX_LABEL_LENGTH ? text : ''
    })
  }
  fieldShown = { name: field.k, draw }
  return colourLots(fieldShown)
}
let fieldShown: Colouring | undefined
/** Values that were corrected, and teams that have another name now, have no colour of their own yet. */
onChanged('plots', () => {
  // Compared by identity: when another layer is on the map, a change of the plots must not paint
  // this field over it.
  if (fieldShown && currentColouring() === fieldShown) fieldShown.draw()
})

// ---- the choice

/** Layers of other modules, which colour the map themselves. */
const guests: Record<string, () => unknown> = {
  __bonphan: fertiliserMap,
  __nongvu: () => SanluongNongVu.banDo(),
  __vetinh: () => SanluongVeTinh.banDo(),
}

/** While a theme is on its way. */
let coming = ''

/**
 * Tries planning, then guests, then the fields of a lot; an unknown key changes nothing on the
 * map. An empty choice goes back to the status layer. `coming` disables the select meanwhile, and
 * `finally` frees it after a failure, too.
 */
export async function setThemeLayer(theme: string) {
  if (!theme) return setMapLayer('status')
  coming = theme
  redraw()
  try {
    // Without this `await` the `finally` below would run at once and free the select before the
    // theme is there.
    if (isPlanningTheme(theme)) return await showPlanningTheme(theme)
    const guest = guests[theme]
    if (guest) {
      const own: Colouring = { name: theme, draw: guest }
      await colourLots(own)
      return giveBack(own)
    }
    const field = SL_SCHEMA.field('lo', theme)
    if (field) await showField(field)
  } finally {
    coming = ''
    redraw()
  }
}

/**
 * The theme on its way comes first, then the layer on the map if the select offers it; for others,
 * such as 'status', the placeholder shows.
 */
const chosen = () =>
  coming || (offered.some(({ value }) => value === currentColouring().name) ? currentColouring().name : '')

mapParts.theme = () =>
  html`<select
    class="form-select sl-theme"
    id="mlChuyenDe"
    aria-label="Chuyên đề tô màu lô"
    title="Tô màu lô theo một trường bất kỳ: giống · hạng đất · chế độ cạo · loại vườn…"
    ?disabled=${!!coming}
    @change=${({ target }: Event) => void setThemeLayer((target as HTMLSelectElement).value)}
  >
    ${choices(present(), chosen(), '🎨 Chuyên đề…')}
  </select>`

publish({ fillThemeSelect: redraw, setThemeLayer })
