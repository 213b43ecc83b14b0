// What the page of a compartment shows of it.
import { html, nothing } from 'lit-html'
import { empty } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { binLabel, categoryNames } from '#eudr/blending/core/compartments'
import { SUBTYPE } from '#eudr/blending/core/fills'
import { isCompartment, statusLabel } from '#eudr/blending/core/tanks'
import type { Fill, Tank } from '#records/blending'
import { showDay, showDayTime } from '#utils/dates'
import { columnFormat } from '#utils/numbers'

/**
 * Draws a compartment from its record: name and status, four figures, an optional note and the
 * list of fills. `compartment` builds one number format for fresh and one for dry weights from all
 * the fills, then hands both to `intake`, which draws a single row. Nothing is stored or fetched
 * here; the result depends on the record passed in.
 */
type Column = (kg: unknown) => string
/**
 * The number of vehicles is taken from `vehicleRefs`, and from `shipmentRefs` if that is empty: 2
 * and 3 show 2, 0 and 3 show 3. A dry weight that is missing or 0 gets the words for "not
 * converted yet" in place of a number.
 */
const intake = (fill: Fill, fresh: Column, dry: Column) => {
  const { date, subtype, freshKg, dryKg, vehicleRefs = [], shipmentRefs = [] } = fill
  return html`<li class="list-group-item d-flex justify-content-between gap-3">
    <span
      ><strong>${showDay(date)}</strong><br />${SUBTYPE[subtype] ?? subtype} ·
      ${vehicleRefs.length || shipmentRefs.length} xe</span
    >
    <span class="text-end"
      ><strong>${fresh(freshKg)} kg</strong><br /><span class="text-secondary"
        >${dryKg ? `${dry(dryKg)} kg khô` : 'chưa có quy khô'}</span
      ></span
    >
  </li>`
}

export function compartment(bin: Tank) {
  // Missing lists count as empty, so the plots tile shows 0 and the fills card its empty message.
  const { totalWeight, inputDryKg, drc, fills = [], plotCodes = [], note, noteUpdatedAt, noteByName } = bin
  // Each format is made from the whole column, not from a single value, so that the rows share it.
  const [fresh, dry] = [
    columnFormat(fills.map(({ freshKg }) => freshKg)),
    columnFormat(fills.map(({ dryKg }) => dryKg)),
  ]
  // The year is taken out of the label because it follows in smaller type. The fills are copied
  // before sorting, newest first, since `sort` would otherwise reorder the list inside the record.
  return html`<h2 class="h4 m-0">
      ${binLabel({ ...bin, binYear: undefined })} <small class="text-secondary">· ${bin.binYear ?? ''}</small>
    </h2>
    <div class="k-bar align-items-center">
      <span class="k-st info">${statusLabel(bin, false) || 'Đang nhập mủ'}</span>
      <span>${isCompartment(bin) ? categoryNames[bin.binCategory ?? ''] : bin.grade}</span>
    </div>
    ${tiles([
      { label: '⚖️ KL tươi', value: totalWeight, decimals: 0, unit: 'kg' },
      { label: '🧱 Quy khô', value: inputDryKg, decimals: 0, unit: 'kg' },
      { label: '💧 DRC', value: drc, decimals: 1, unit: '%' },
      { label: '🌳 Lô vườn', value: plotCodes.length, decimals: 0 },
    ])}
    ${
      note
        ? html`<div class="alert alert-warning m-0">
            <div class="k-lines"><strong>📝 Ghi chú:</strong> ${note}</div>
            <small>${showDayTime(noteUpdatedAt ?? '')}${noteByName ? ` · ${noteByName}` : ''}</small>
          </div>`
        : nothing
    }
    <section class="card">
      <div class="card-header"><strong>Đợt nhập (${fills.length})</strong></div>
      ${
        fills.length
          ? html`<ul class="list-group list-group-flush">
              ${[...fills].sort((a, b) => (a.date < b.date ? 1 : -1)).map((fill) => intake(fill, fresh, dry))}
            </ul>`
          : empty('Chưa có đợt nhập.')
      }
    </section>`
}
