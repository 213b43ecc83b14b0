// What the lot has given this year, of which latex, and its rank.
import { html, nothing } from 'lit-html'
import { empty, skeleton } from '#components/screens'
import { tiles } from '#components/tiles'
import { latexNames, LOAI } from '#records/weighings'
import type { LotYieldRecord } from '#records/yield-tables'
import { showNumber } from '#utils/numbers'
import type { DossierContext, DossierRecord } from '#sanluong/dossier/record'
import { addTab } from '#sanluong/dossier/state'

export interface Rank {
  place: number
  of: number
}

/** The place of a yield among the lots that gave something in the same year, in the company and in the team. */
export function ranksOf(
  own: { ns?: number; year?: number; idphongban?: string },
  all: readonly Partial<LotYieldRecord>[],
): { company?: Rank; team?: Rank } {
  const { ns = 0, year, idphongban } = own
  if (!(ns > 0)) return {}
  const tapped = all.filter((lot) => lot.qk! > 0 && lot.nangsuat! > 0 && lot.year === year)
  const among = (lots: typeof tapped) => ({
    place: 1 + lots.filter((lot) => lot.nangsuat! > ns).length,
    of: lots.length,
  })
  return { company: among(tapped), team: among(tapped.filter((lot) => lot.idphongban === idphongban)) }
}

addTab({ id: 'sanluong', icon: '📈', label: 'Sản lượng', order: 3, render })

function render(lot: DossierRecord, { yieldAll, doiName }: Partial<DossierContext>) {
  const { qk = 0, ns = 0, asOf, loading, byLoai, year, idphongban = lot.doiId } = lot.yield
  if (loading) return skeleton()
  const more = html`<button type="button" class="btn btn-outline-secondary" data-act="yield">
    📈 Mở năng suất theo lô
  </button>`
  if (!qk) return empty('Lô này chưa có sản lượng trong năm.', more, '📈')
  const { company, team } = ranksOf({ ns, year, idphongban }, Object.values(yieldAll?.() ?? {}))
  const place = (rank?: Rank) => (rank?.of ? `${rank.place}/${rank.of}` : '')
  const share = (kg: number) => (kg / qk) * 100
  return html`<p class="text-secondary">Lũy kế năm ${year}${asOf ? `, đến ngày ${asOf}` : ''}</p>
    ${tiles([
      { label: 'Quy khô lũy kế', value: qk, decimals: 0, unit: 'kg' },
      { label: 'Năng suất', value: ns || null, decimals: 1, unit: 'kg/ha' },
      { label: `Hạng trong ${doiName?.(idphongban) || 'đội'}`, value: place(team), note: 'theo năng suất' },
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
                            <div class="progress-bar" style="width:${share(byLoai[kind])}%"></div>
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
