// What the lot has given this year, of which latex, and its rank.
import { html, nothing } from 'lit-html'
import { empty, skeleton } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { latexColours, latexNames, LOAI } from '#records/weighings'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { readNumber, showNumber } from '#utils/numbers'
import type { DossierContext, DossierRecord } from '#sanluong/dossier/record'
import { addDossierTab } from '#sanluong/dossier/state'

/**
 * Shows the lot's dry yield so far, its rank in the team and in the company, and the split by kind
 * of latex. The lot's own figures come from `lot.yield`, the ranks from the table of all lots,
 * which `rankLots` filters by year and sorts by yield per hectare. `rankOf` then finds the lot in
 * that list by its key. Everything is worked out anew at each render, and nothing is kept between
 * calls.
 */
export interface RankedLot {
  key: string
  code: string
  /** Team. */
  doi: string
  /** Dry kg per hectare, and in all. */
  ns: number
  qk: number
}

/** Lots that gave something that year, by what the server says a hectare gave. Those without an area have no rank. */
export function rankLots(
  { yieldAll, loKey = lotKeyOf }: Pick<Partial<DossierContext>, 'yieldAll' | 'loKey'>,
  ofYear?: number,
): RankedLot[] {
  // Without `yieldAll` the list is empty, and the rank tiles stay blank.
  return Object.entries(yieldAll?.() ?? {})
    .filter(([, { year }]) => year === ofYear)
    .map(([code, { nangsuat, qk, idphongban = '' }]) => {
      // Figures that cannot be read count as 0 and are dropped by the filter below, so they never
      // reach the sort.
      const [ns, dry] = [readNumber(nangsuat) ?? 0, readNumber(qk) ?? 0]
      // The key must be built by the same `loKey` that `resolveLot` uses, or the open lot would
      // not be found in the list.
      return { key: loKey(code), code, doi: idphongban, ns, qk: dry }
    })
    .filter(({ ns, qk }) => ns > 0 && qk > 0)
    .sort((one, other) => other.ns - one.ns)
}
/** From 1 on; 0 without a rank. */
export const rankOf = (lots: readonly RankedLot[], key: string) => 1 + lots.findIndex((lot) => lot.key === key)

addDossierTab({ id: 'sanluong', icon: '📈', label: 'Sản lượng', order: 3, render })

function render(lot: DossierRecord, context: Partial<DossierContext>) {
  const { doiName } = context
  // The team named with the yields goes before the team of the lot, so the lot is compared with
  // the rows of the team it is listed under there.
  const { qk = 0, ns = 0, asOf, loading, byLoai, year, idphongban = lot.doiId } = lot.yield
  // Comes before the test of `qk`: while the yields are being read it may still be 0, and the lot
  // would seem to have given nothing.
  if (loading) return skeleton()
  const more = html`<button type="button" class="btn btn-outline-secondary" data-act="yield">
    📈 Mở năng suất theo lô
  </button>`
  // Also keeps `share` below from dividing by zero.
  if (!qk) return empty('Lô này chưa có sản lượng trong năm.', more, '📈')
  const company = rankLots(context, year)
  // Fifth of 120 lots gives "5/120". A lot that is not in the list has index -1, hence rank 0 and
  // an empty text. Lots with equal yields get successive ranks, not a shared one.
  const place = (lots: typeof company) => {
    const rank = rankOf(lots, lot.key)
    return rank ? `${rank}/${lots.length}` : ''
  }
  // In percent of the lot's total: 250 kg of 1,000 kg gives 25.
  const share = (kg: number) => (kg / qk) * 100
  // Filtering the company list by team keeps its order, so the team's rank needs no second sort.
  // The table has a row for each kind in `LOAI`; the bar takes the unrounded share as its width,
  // while the text beside it is rounded to one decimal.
  return html`<p class="text-secondary">Lũy kế năm ${year}${asOf ? `, đến ngày ${asOf}` : ''}</p>
    ${tiles([
      { label: 'Quy khô lũy kế', value: qk, decimals: 0, unit: 'kg' },
      { label: 'Năng suất', value: ns || null, decimals: 1, unit: 'kg/ha' },
      {
        label: `Hạng trong ${doiName?.(idphongban) || 'đội'}`,
        value: place(company.filter(({ doi }) => doi === idphongban)),
        note: 'theo năng suất',
      },
      { label: 'Hạng toàn công ty', value: place(company), note: 'theo năng suất' },
    ])}
    ${
      byLoai
        ? html`<h3 class="h6 mt-3">Cơ cấu mủ (quy khô)</h3>
            <div class="k-scroll">
              <table class="table k-table">
                <thead>
                  <tr>
                    <th>Loại mủ</th>
                    <th class="k-num">Quy khô (kg)</th>
                    <th class="k-num">Tỷ lệ</th>
                    <th style="width:40%"></th>
                  </tr>
                </thead>
                <tbody>
                  ${LOAI.map(
                    (kind) =>
                      html`<tr>
                        <td>${latexNames[kind]}</td>
                        <td class="k-num">${showNumber(byLoai[kind], 0)}</td>
                        <td class="k-num">${showNumber(share(byLoai[kind]), 1)}%</td>
                        <td>
                          <div class="progress" aria-hidden="true">
                            <div
                              class="progress-bar"
                              style="width:${share(byLoai[kind])}%;background:${latexColours[kind]}"
                            ></div>
                          </div>
                        </td>
                      </tr>`,
                  )}
                </tbody>
              </table>
            </div>`
        : nothing
    }
    <p class="mt-3">${more}</p>`
}
