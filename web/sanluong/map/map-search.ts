// Finds a lot by its code, name or team, and shows it on the map.
import { html, nothing } from 'lit-html'
import { redraw, typed } from '#components/screens'
import { showToast } from '#components/toast'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { doiName, toName } from '#sanluong/core/names'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { loadLoYield } from '#sanluong/yield/lot-yield'
import { SanluongMap } from './lot-map'
import { mapParts } from './map-layers'
import { getPlots, LOS } from '#sanluong/page'
import { myTeams } from '#sanluong/rights'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { readNumber, showNumber } from '#utils/numbers'
import { pointLabel } from '#utils/map/reception-points'
import { compareText, unaccented } from '#utils/text'
import { openLoDossier } from '#sanluong/dossier-opening'
import { goToLot } from './map-kpis'
import { plotCode, lotsOnMap } from './map-plots'

/**
 * Id of the input, shared by the markup, `box` and `typed`.
 */
const BOX = 'slMapSearch'
const MAX_SHOWN = 12

export interface FoundLot {
  code: string
  ten: string
  doi: string
  to: string
  onMap: boolean
  /** Of the person's own team. */
  own?: boolean
  /** Hectares. */
  area: number
}

/** Every lot once, as the map has it where it does. */
function pool() {
  // Filled from the map first and then from the catalog, under the same kind of key, so a lot
  // known to both appears once.
  const lots = new Map<string, FoundLot>()
  const mine = myTeams()
  for (const plot of lotsOnMap())
    lots.set(lotKeyOf(plotCode(plot)), {
      code: plotCode(plot),
      ten: plot.name,
      doi: plot.team || doiName(plot.idphongban),
      to: pointLabel(plot.to),
      onMap: true,
      own: mine.some((team) => team === plot.idphongban || doiName(team) === plot.team),
      area: plot.area,
    })
  // A lot whose piece on the map has no outline is not among `lotsOnMap`; it enters here with
  // `onMap: false` if the catalog has it.
  for (const { id, idvc_danhmuc_lo, ten_lo = '', idphongban, idbophan, dienTich } of LOS) {
    const code = idvc_danhmuc_lo || id
    const key = lotKeyOf(code)
    // The map's entry wins, with its name, team and area.
    if (lots.has(key)) continue
    const [doi, to] = [doiName(idphongban), toName(idbophan)]
    lots.set(key, {
      code,
      ten: ten_lo,
      doi,
      to,
      onMap: false,
      own: mine.includes(idphongban ?? ''),
      area: readNumber(dienTich) ?? 0,
    })
  }
  return lots
}

export function findLots(search: string, lots = pool()): FoundLot[] {
  const text = unaccented(search)
  // Without this, an empty text would be contained in every name and so match every lot.
  if (!text) return []
  // Typed like any code: "va-10_1" is "va10.1".
  const code = lotKeyOf(text)
    .toLowerCase()
    .replace(/[^a-z0-9.]/g, '')
  const bearer = lotKeyNow(text) // the whole code from before a correction
  // `at` is where the typed code begins in the key: for "VA10.1", "va10" gives 0, "10.1" gives 2,
  // and −1 means not found. An empty code has to give −1, because `indexOf('')` is 0 for
  // everything. Lots with −1 stay if name or team contains the text. Keys that begin with the code
  // come first, then lots of the person's own team, then those on the map, then by code. The cut
  // comes after sorting, so the best matches survive it.
  return [...lots]
    .map(([key, lot]) => ({ lot, at: key === bearer ? 0 : code ? key.toLowerCase().indexOf(code) : -1 }))
    .filter(({ lot, at }) => at >= 0 || unaccented(lot.ten).includes(text) || unaccented(lot.doi).includes(text))
    .sort(
      (a, b) =>
        Number(b.at === 0) - Number(a.at === 0) ||
        Number(!!b.lot.own) - Number(!!a.lot.own) ||
        Number(b.lot.onMap) - Number(a.lot.onMap) ||
        compareText(a.lot.code, b.lot.code),
    )
    .slice(0, MAX_SHOWN)
    .map(({ lot }) => lot)
}

let hits: FoundLot[] = []
let open = false
/** The hit under the arrow keys; −1: none. */
let cursor = -1

const box = () => document.getElementById(BOX) as HTMLInputElement | null

/**
 * Runs at typing, at focus and at news of the plots. The list is open whenever there is text, so
 * that "no lot matches" can be seen too. The cursor is reset because its index belonged to the
 * former hits.
 */
function slSearchLo() {
  hits = findLots(typed(BOX))
  open = !!typed(BOX)
  cursor = -1
  redraw()
}

/** Typed before the map was there: now it says which lots it has. */
onChanged('plots', () => {
  if (open) slSearchLo()
})

/**
 * Text and hits stay, so focusing the box again brings the list back through `slSearchLo`.
 */
function close() {
  open = false
  redraw()
}

function slSearchClear() {
  // The input's value is not bound in the markup, so a redraw would not empty it; it has to be
  // written here.
  const field = box()
  if (field) field.value = ''
  hits = []
  close()
}

/**
 * The index refers to the current `hits`; one outside them does nothing.
 */
function slSearchPick(index: number) {
  const lot = hits[index]
  if (!lot) return
  const { code, onMap } = lot
  const field = box()
  if (field) {
    field.value = code
    field.blur() // on phones the keyboard covers the map
  }
  close()
  // Three ways from here: with no plots loaded, `goToLot` takes over; with plots but no outline
  // for this lot, its dossier opens; otherwise the map goes to it.
  if (!onMap && !getPlots().length) return void goToLot(code) // waits for the map
  if (!onMap) {
    showToast(`Lô "${code}" chưa có ranh trên bản đồ — mở hồ sơ lô thay thế.`, 'info')
    return openLoDossier(code)
  }
  void loadLoYield()
  // The yields are not waited for. If the map cannot focus the lot after all, the dossier opens
  // instead.
  if (!SanluongMap.focusPlot(code)) return openLoDossier(code)
}

function slSearchKey(event: KeyboardEvent) {
  const { key, isComposing } = event
  if (isComposing) return // Vietnamese input methods end a word with Enter
  if (key === 'Escape') return slSearchClear()
  // Other keys, and arrows without a list, keep their usual effect in the input, because
  // `preventDefault` comes only after this.
  if (!open || !hits.length || !/^(ArrowDown|ArrowUp|Enter)$/.test(key)) return
  event.preventDefault()
  // Enter without a chosen hit takes the first one.
  if (key === 'Enter') return slSearchPick(Math.max(cursor, 0))
  // Goes round at both ends. With three hits, Down leads from −1 to 0 and from 2 to 0; Up leads
  // from 0 or −1 to 2, and from 2 to 1.
  cursor = key === 'ArrowDown' ? (cursor + 1) % hits.length : (cursor > 0 ? cursor : hits.length) - 1
  redraw()
}

/**
 * The id has to match `aria-activedescendant` of the input, which names the hit under the cursor
 * while the focus stays in the box. The badge for a missing outline waits until plots are loaded,
 * since before that no lot has one. An area of 0 is left out.
 */
const row = ({ code, ten, doi, to, area, onMap }: FoundLot, index: number) =>
  html`<div
    id="slHit${index}"
    role="option"
    aria-selected=${index === cursor}
    class=${index === cursor ? 'dropdown-item on active' : 'dropdown-item'}
    @mousedown=${(event: Event) => {
      event.preventDefault() // the box would lose the focus, and the list would close before the click
      slSearchPick(index)
    }}
  >
    <b>${code}</b> ${ten ? `lô ${ten}` : nothing}
    ${onMap || !getPlots().length ? nothing : html`<span class="k-st warn">chưa có ranh</span>`}
    <small class="d-block">${[doi, to, area && `${showNumber(area, 2)} ha`].filter(Boolean).join(' · ')}</small>
  </div>`

mapParts.search = () =>
  html`<div class="sl-search">
    <input
      class="form-control"
      id=${BOX}
      type="text"
      role="combobox"
      autocomplete="off"
      placeholder="🔍 Tìm lô: mã, tên, đội…"
      aria-label="Tìm lô theo mã, tên hoặc đội"
      aria-controls="slSearchList"
      aria-expanded=${open}
      aria-activedescendant=${cursor < 0 ? nothing : `slHit${cursor}`}
      @input=${slSearchLo}
      @focus=${slSearchLo}
      @blur=${close}
      @keydown=${slSearchKey}
    />
    <button
      type="button"
      class="btn btn-link"
      id="slSearchClear"
      title="Xoá tìm kiếm"
      ?hidden=${!typed(BOX)}
      @click=${slSearchClear}
    >
      ✕
    </button>
    <div id="slSearchList" role="listbox" aria-label="Lô tìm thấy" class="dropdown-menu show" ?hidden=${!open}>
      ${hits.length ? hits.map(row) : html`<div class="px-3 py-1">Không có lô nào khớp.</div>`}
    </div>
  </div>`

publish({ slSearchLo, slSearchKey, slSearchPick, slSearchClear })
