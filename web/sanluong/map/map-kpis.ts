// The key figures above the garden map, and the list of map lots that match no lot of the catalog.
import { html } from 'lit-html'
import { drawLater } from '#components/tables/behind'
import { openDialog } from '#components/dialog'
import { table } from '#components/tables/plain-table'
import { redraw, show } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { showToast } from '#components/toast'
import { SLArea } from '#sanluong/lots/core/lot-area'
import { panelsOn } from '#sanluong/catalogs'
import { doiName } from '#sanluong/core/names'
import { getPlots, catalogVersion, isUnread, LOS, PCS } from '#sanluong/page'
import type { Plot } from '#records/plots'
import { modules, publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { plotCode, lotsOnMap, slStatusKey, unmatchedPlots } from './map-plots'

interface Figures {
  lots: number
  hectares: number
  active: number
  ktcb: number
  unknown: number
}

/**
 * Before the map has any lots, the figures are taken from the catalog, so the tiles need not wait
 * for the outlines.
 */
export function kpiFigures(plots: Plot[]): Figures {
  const onMap = lotsOnMap(plots)
  if (!onMap.length) {
    // Several panels of one lot fall together in the set, so a lot counts once however many panels
    // it has.
    const tapped = new Set(PCS.map((panel) => lotKeyNow(panel.idvc_danhmuc_lo)))
    const active = LOS.filter((lot) => tapped.has(lotKeyNow(lot.idvc_danhmuc_lo))).length
    // A missing or unreadable area adds 0; otherwise one such lot would turn the whole sum into
    // NaN.
    const hectares = LOS.reduce((sum, lot) => sum + (Number(lot.dienTich) || 0), 0)
    // Every catalog lot without a panel goes to ktcb: of 10 lots with 7 tapped, 3 remain. Nothing
    // can be unmatched here, since the catalog is compared with itself.
    return { lots: LOS.length, hectares, active, ktcb: LOS.length - active, unknown: 0 }
  }
  const count = { active: 0, ktcb: 0, unknown: 0 }
  for (const plot of onMap) count[slStatusKey(plot)]++
  // The area total is given the full list of plots, while the number of lots comes from onMap.
  return { lots: onMap.length, hectares: SLArea.total(plots), ...count }
}

// Redraws are frequent, and a thousand lots are added up.
let state = ''
/**
 * Has no value until the first view: the empty state never equals a key with slashes in it, so
 * that view always fills it before a share is worked out.
 */
let now: Figures

function view() {
  const plots = getPlots()
  // The figures are added up again only when this key changes. Data that alters them must
  // therefore raise the catalog version or change one of the three lengths.
  const next = `${catalogVersion}/${plots.length}/${LOS.length}/${PCS.length}`
  if (next !== state) {
    state = next
    now = kpiFigures(plots)
  }
  // Without lots the share is 0% instead of a division by zero. Each share is rounded by itself, 3
  // of 8 to 38%, so together they need not make 100%.
  const share = (part: number) => `${now.lots ? Math.round((part * 100) / now.lots) : 0}%`
  // The panels come last: until then nobody may read 0.
  const ofPanels = (value: number, note = '') => (isUnread('phancao', PCS) ? { value: null } : { value, note })
  return tiles(
    [
      {
        label: 'Lô trên bản đồ',
        value: now.lots,
        note: now.hectares ? `${showNumber(now.hectares, 1)} ha` : '',
      },
      { label: '🟢 Kinh doanh (đang cạo)', ...ofPanels(now.active, share(now.active)) },
      { label: '🟠 KTCB / chưa cạo', ...ofPanels(now.ktcb, share(now.ktcb)) },
      {
        label: '⚪ Chưa khớp danh mục',
        ...(plots.length
          ? {
              value: now.unknown,
              note: `${share(now.unknown)} · bấm xem`,
              title: 'Bấm xem danh sách lô chưa khớp danh mục',
              onClick: showUnmatchedLots,
            }
          : { value: null }), // the map's own lots are still on their way
      },
      { label: 'Tổng phần cạo', ...ofPanels(panelsOn().length) },
    ],
    'Vườn cây',
    { line: true },
  )
}
show('mapKpis', () => html`${drawLater(view)}`)

/**
 * How far the loading for these figures has come; the plots inside view are a local list and have
 * nothing to do with it.
 */
let plots: 'none' | 'loading' | 'loaded' = 'none'

/** Draws the figures; the first time the map's lots are loaded for them. */
export function renderMapKpis() {
  redraw()
  // Loading starts only from "none", with the plots module present and no outline there yet.
  if (plots !== 'none' || !modules.EudrPlots || getPlots().some((plot) => plot.geometry)) return
  // Set before the call, so that another call of this function during the loading doesn't start a
  // second one.
  plots = 'loading'
  modules.EudrPlots.ensureLoaded().then(
    () => {
      plots = 'loaded'
      redraw()
    },
    () => {
      // Back to the start after a failure: the next call of renderMapKpis tries again, nothing
      // does so by itself.
      plots = 'none'
    },
  )
}

/** Brings the lot into view, once the map is there. */
export const goToLot = async (code: string) => (await import('#sanluong/ways')).goLoMap(code)
/**
 * The catalog's name for the team comes first; the team written on the plot steps in where that
 * name is empty.
 */
const teamOf = (plot: Plot) => doiName(plot.idphongban) || plot.team

function showUnmatchedLots() {
  const dialog = openDialog({
    id: 'unmatchedOv',
    title: '⚪ Lô chưa khớp danh mục',
    size: 'lg',
    guard: false,
    // The dialog closes before the map is asked for the lot, so it doesn't cover the place. The
    // variable is read only on a press, when openDialog has long returned.
    body: () => html`<div id="unmatchedBody">${unmatchedTable((code) => (dialog.close(), void goToLot(code)))}</div>`,
    buttons: () =>
      html`<button type="button" class="btn btn-outline-secondary" @click=${exportUnmatched}>📥 Xuất Excel</button>`,
  })
}

function unmatchedTable(look: (code: string) => void) {
  // Read anew at each drawing of the dialog; the count below the table is that of the full list,
  // whatever number of rows the table shows.
  const lots = unmatchedPlots()
  if (!lots.length) return '🎉 Không có lô chưa khớp danh mục.'
  return html`${table({
      columns: [
        { label: 'Mã lô (bản đồ)', show: (plot) => html`<b>${plotCode(plot)}</b>` },
        { label: 'Tên lô', show: (plot) => plot.name },
        { label: 'Đội (bản đồ)', show: (plot) => teamOf(plot) },
        { label: 'Diện tích', show: (plot) => (plot.area ? showNumber(plot.area, 2) : '—'), number: true },
        {
          label: '',
          show: (plot) =>
            html`<button type="button" class="btn btn-link" @click=${() => look(plotCode(plot))}>🗺 Xem</button>`,
        },
      ],
      rows: lots,
      most: 600,
      rest: 'lô',
      height: '60vh',
    })}
    <p class="mt-3 mb-0">
      ${lots.length} lô. Đa số là lô bản đồ thiếu thông tin (năm/diện tích) hoặc mã lô lệch so với danh mục/phần cạo.
    </p>`
}

async function exportUnmatched() {
  // The list is fetched again instead of taken from the table, so the sheet isn't bound by the
  // table's limit of 600 rows.
  const lots = unmatchedPlots()
  if (!lots.length) return showToast('Không có lô chưa khớp.', 'info')
  // The spreadsheet code is loaded only once there is something to write.
  const { saveSheet } = await import('#utils/papers/excel')
  const head = ['Mã lô (bản đồ)', 'Tên lô', 'Đội (bản đồ)', 'Diện tích (ha)', 'Năm trồng']
  // The order of the values must match the headings above. An area of 0 is written as null, like a
  // missing one.
  const rows = lots.map((plot) => [plotCode(plot), plot.name, teamOf(plot), plot.area || null, plot.year])
  await saveSheet([head, ...rows], 'LoChuaKhop', 'Lo_ChuaKhopDanhMuc.xlsx')
}

publish({ renderMapKpis, showUnmatchedLots, exportUnmatched })
