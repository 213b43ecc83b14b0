// What every table of scrap latex shows of an entry.
import { html } from 'lit-html'
import { SxPerm } from '#sanxuat/perm'
import { showNumber } from '#utils/numbers'
import { scrapKindOf, targetLabel } from './core/scrap-storage'
import type { StoredScrapEntry } from './scrap-storage'

export const mayReceive = (action: string) => SxPerm.can('tiepnhan', action)
export const percentText = (value: number | undefined) => (value ? `${showNumber(value, 1)}%` : '-')

/** Above `latexCells`; the kind of latex has a head of its own. */
export const latexHeads = html`<th class="k-num">Tươi (kg)</th>
  <th class="k-num">DRC</th>
  <th class="k-num">Khô (kg)</th>
  <th>Sản phẩm</th>
  <th></th>`

export const latexCells = (entry: StoredScrapEntry) =>
  html`<td class="k-wrap">${entry.vehicleNo || entry.sourceReceipt || '-'}</td>
    <td>${scrapKindOf(entry.miscType).label}</td>
    <td class="k-num">${showNumber(entry.weight, 1)}</td>
    <td class="k-num">${percentText(entry.drcPercent)}</td>
    <td class="k-num"><strong>${showNumber(entry.dryWeight, 1)}</strong></td>
    <td>${targetLabel(entry.targetProduct)}</td>`
