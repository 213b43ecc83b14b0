// Codes, names and planting years of a partner's plots, corrected in one table.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { openDialog, showConfirm } from '#components/dialog'
import { redraw, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { showToast } from '#components/toast'
import {
  areaOf,
  codeOf,
  nameOf,
  type PartnerFeature,
  plotPrefix,
  withCodes,
  yearOf,
} from '#eudr/toll/core/partner-plots'
import { newPlaces, onCompanyLand } from '#eudr/toll/core/plot-places'
import { EudrToll } from './toll'
import { PLOT_OVERRIDE_FIELDS } from '#records/plots'
import { faultOf } from '#utils/documents/declared'
import { readGardenMap } from '#utils/map/garden-map'
import { outlinesMeet, type Outline } from '#utils/map/geo'
import { modules } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { matchesQuery, normCode } from '#utils/text'
import { tableHead, trySave } from './toll-parts'

/**
 * Corrects the codes, names and planting years of a partner's plots in one table, and guards the
 * replacement of a partner's plot map. openPlotEditor copies the features into editable rows;
 * typing changes the rows, and savePlots turns them back into features for replacePlots. Uploaded
 * maps pass through replacePlots too, so the questions about lost codes, moved plots and company
 * land are asked in one place. The map is written only after each question that applies was
 * confirmed.
 */
const named = (codes: readonly string[]) => codes.slice(0, 8).join(', ') + (codes.length > 8 ? '…' : '')

/** Codes whose land shares nothing with where it was. */
export function movedAway(before: readonly PartnerFeature[], after: readonly PartnerFeature[], prefix: string) {
  const outlines = (features: readonly PartnerFeature[]) => {
    const found = new Map<string, Outline[]>()
    for (const [at, feature] of features.entries()) {
      const code = codeOf(feature, at, prefix)
      // One code may stand on several features, so their outlines are gathered in a list. Features
      // without geometry are left out, and a code that has no outline on either map can't count as
      // moved.
      if (feature.geometry) found.set(code, [...(found.get(code) ?? []), feature.geometry as Outline])
    }
    return found
  }
  const now = outlines(after)
  // A code counts as moved only if it is on both maps and no old piece meets a new one. With old
  // pieces p and q and new piece r, q meeting r is enough to keep it out. Codes missing from the
  // new map are left to the check for lost ones.
  return [...outlines(before)].flatMap(([code, old]) => {
    const pieces = now.get(code)
    return pieces && !old.some((one) => pieces.some((other) => outlinesMeet(one, other))) ? code : []
  })
}

/** Asks first when receipts or reception points name plots that would be gone. True once it is saved. */
export async function replacePlots(
  id: string,
  features: readonly PartnerFeature[],
  changedFrom?: readonly PartnerFeature[],
): Promise<boolean> {
  const [{ features: stored }, used] = await Promise.all([EudrToll.getGeojson(id), EudrToll.usedCodes(id)])
  const prefix = plotPrefix(EudrToll.getById(id))
  // next serves the questions below, which compare its codes with used and stored; saveGeojson
  // gets the features as they came.
  const next = withCodes(features, { prefix, stored, used })
  const lost = [...used].filter((code) => !next.some((feature, at) => codeOf(feature, at, prefix) === code))
  if (lost.length) {
    const question = `⚠ ${lost.length} mã lô đang dùng trong phiếu nhập hoặc phiên cạo sẽ không còn: ${named(lost)}. Truy xuất sẽ không tìm thấy vườn của các phiếu đó. Vẫn lưu?`
    if (!(await showConfirm(question))) return false
  }
  const moved = movedAway(stored, next, prefix).filter((code) => used.has(code))
  if (moved.length) {
    const question = `⚠ ${moved.length} mã lô đang dùng trong phiếu nhập hoặc phiên cạo nằm ở chỗ khác trên bản đồ mới: ${named(moved)}. Mủ đã nhập từ các lô đó sẽ được truy về khu đất mới. Vẫn lưu?`
    if (!(await showConfirm(question))) return false
  }
  // The company's map is not for partners: the server looks for them.
  const places = modules.eudrIsPartner ? [] : newPlaces(next, stored, prefix)
  // The company's map is read only when there are places to compare. If that read fails, the error
  // leaves replacePlots before the save.
  const taken = places.length ? onCompanyLand(places, (await readGardenMap()).features) : []
  if (taken.length) {
    const plots = named(taken.map(({ code, lot }) => `${code} (lô ${lot})`))
    const question = `⚠ ${taken.length} lô của đối tác nằm trên vườn của công ty: ${plots}. Mủ của đối tác sẽ được khai là từ đất này. Vẫn lưu?`
    if (!(await showConfirm(question))) return false
  }
  await EudrToll.saveGeojson(id, features, changedFrom)
  return true
}

export async function openPlotEditor(id: string) {
  const read = await trySave(() => EudrToll.getGeojson(id, true), 'Lỗi tải lô')
  if (!read) return
  const { features } = read as { features: PartnerFeature[] }
  if (!features.length) return showToast('Đối tác chưa có GeoJSON', 'error')
  const prefix = plotPrefix(EudrToll.getById(id))
  // The rows hold the edits until saving. at is the place in features, which codeOf, given and the
  // labels rely on, so it must stay as it was at loading.
  const rows = features.map((feature, at) => {
    const code = codeOf(feature, at, prefix)
    return { at, feature, code, name: nameOf(feature) || code, year: String(yearOf(feature)), area: areaOf(feature) }
  })
  type Row = (typeof rows)[0]
  // Years as they were loaded, so that savePlots checks just the changed ones: an old year the
  // rules refuse doesn't block correcting a name.
  const given = rows.map(({ year }) => year)

  // live() compares with what the input shows, not with the last drawn value. Say 2010 was drawn
  // and 2015 typed, without a redraw: filling in 2010 for all plots would otherwise find nothing
  // new and leave 2015 on screen.
  const input = (row: Row, name: 'code' | 'name' | 'year', label: string) =>
    html`<input
      class=${name === 'code' ? 'form-control form-control-sm fw-bold' : 'form-control form-control-sm'}
      inputmode=${name === 'year' ? 'numeric' : nothing}
      placeholder=${name === 'year' ? 'năm' : nothing}
      autocomplete="off"
      aria-label="${label} của lô ${row.at + 1}"
      .value=${live(row[name])}
      @input=${({ target }: Event) => (row[name] = (target as HTMLInputElement).value)}
    />`

  async function savePlots() {
    const wrong = rows.flatMap(({ at, code, year }) => {
      const fault = year.trim() !== given[at] && faultOf(PLOT_OVERRIDE_FIELDS, 'year', year.trim())
      return fault ? `Lô ${code.trim() || at + 1}: ${fault.text}` : []
    })
    if (wrong.length) {
      showToast(wrong.slice(0, 5).join(' · '), 'error')
      return false
    }
    // Finds a code that was edited into one another row has; duplicates that were loaded and left
    // alone raise no question. Codes are compared through normCode, and blank ones are passed over
    // below.
    const twin = rows.find(({ at, code, feature }) => {
      const isSame = (other: string) => normCode(other) === normCode(code)
      return !isSame(codeOf(feature, at, prefix)) && rows.some((other) => other.at !== at && isSame(other.code))
    })
    const question = `⚠ Mã ${twin?.code.trim()} đã có ở lô khác của đối tác: hai lô sẽ là một, phiếu nhập ghi mã này sẽ được truy về cả hai. Vẫn lưu?`
    if (twin?.code.trim() && !(await showConfirm(question))) return false
    showToast('Đang lưu lô...', 'info')
    // Rows hidden by the search are saved as well. The spreads keep the geometry and the other
    // properties and leave the loaded features untouched, which replacePlots needs as changedFrom.
    const changed = rows.map(({ feature, code, name, year }) => ({
      ...feature,
      properties: { ...feature.properties, MALO: code.trim(), TENLO: name.trim(), NAMTRONG: year.trim() },
    }))
    if (!(await replacePlots(id, changed, features))) return false
    showToast(`Đã lưu ${changed.length} lô (mã/tên/năm trồng)`, 'success')
    return true
  }

  openDialog({
    id: 'tollPlotEditModal',
    title: `Sửa Lô GeoJSON — ${EudrToll.nameOf(id)} (${features.length} lô)`,
    size: 'xl',
    body: (dialog) => {
      const search = typed('tollPlotEditSearch')
      const applyYearAll = () => {
        const year = typed('tollPlotEditYearAll')
        if (!year) return showToast('Nhập năm trồng', 'error')
        // Fills the rows the search hides, too. Setting a value from code fires no input event, so
        // the change is marked by hand.
        for (const row of rows) row.year = year
        dialog.changed = true
        showToast(`Đã điền năm ${year} cho tất cả lô (chưa lưu)`, 'success')
        redraw()
      }
      // Rows that don't match are hidden, not removed, and repeat keys them by the row object, so
      // each input stays with its row during a search.
      return html`<div class="k-bar mb-2">
          ${filterSearch('tollPlotEditSearch', 'Tìm mã, tên lô', 'Tìm mã, tên lô…')}
          <div class="input-group w-auto k-push">
            <input
              id="tollPlotEditYearAll"
              class="form-control"
              style="width:9rem"
              inputmode="numeric"
              autocomplete="off"
              aria-label="Năm trồng cho tất cả lô"
              placeholder="Năm trồng"
            />
            <button type="button" class="btn btn-outline-secondary" @click=${applyYearAll}>Điền cho tất cả</button>
          </div>
        </div>
        <div class="k-scroll" style="max-height:60vh">
          <table class="table k-table k-edit">
            ${tableHead('#', 'Mã lô', 'Tên lô', 'Năm trồng', 'Diện tích (ha)')}
            <tbody id="tollPlotEditBody">
              ${repeat(
                rows,
                (row) => row,
                (row) =>
                  html`<tr ?hidden=${!matchesQuery(search, row.code, row.name)}>
                    <td>${row.at + 1}</td>
                    <td>${input(row, 'code', 'Mã')}</td>
                    <td>${input(row, 'name', 'Tên')}</td>
                    <td>${input(row, 'year', 'Năm trồng')}</td>
                    <td>${row.area ? showNumber(row.area) : '—'}</td>
                  </tr>`,
              )}
            </tbody>
          </table>
        </div>`
    },
    save: { label: 'Lưu lô', run: () => trySave(savePlots) },
  })
}
