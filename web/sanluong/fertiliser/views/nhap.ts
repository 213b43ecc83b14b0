// "Nhận phân & tồn kho": each team's balance, and the vouchers behind it.
import { html, nothing } from 'lit-html'
import { empty } from '#components/screens'
import { _arr4 } from '#sanluong/fertiliser/calculations'
import { TEN, TEN_NGAN } from '#sanluong/fertiliser/constants'
import { ownTeam, search, shown, teamCodes, teamName, year } from '#sanluong/fertiliser/programme'
import { kho, mayEnter, moNhap, type TeamStock, xoaNhap } from '#sanluong/fertiliser/receipts'
import { kilos } from '#sanluong/fertiliser/texts'
import { showDay } from '#utils/dates'

export const shared = { to: false }

const LINES: readonly (readonly [keyof TeamStock, string])[] = [
  ['nhuCau', 'Kế hoạch cần'],
  ['pbMua', 'Công ty phân bổ khi mua'],
  ['nhan', 'Đã nhận'],
  ['bon', 'Đã bón'],
  ['ton', 'Tồn tại đội'],
  ['thieu', 'Nhận − kế hoạch'],
]

function balances(teams: readonly string[]) {
  return html`<section class="card">
    <h2 class="card-header h6 mb-0">📦 Cân đối phân theo đội (kg)</h2>
    <div class="k-scroll">
      <table class="table k-table mb-0">
        <thead>
          <tr>
            <th>Đội</th>
            <th></th>
            ${TEN.map((name) => html`<th class="k-num">${name}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${teams.map((team) => {
            const stock = kho(year.cfg, year.plans, year.diary, year.receipts, team)
            return LINES.map(
              ([key, label], at) =>
                html`<tr class=${key === 'ton' ? 'table-light fw-bold' : ''}>
                  ${at ? nothing : html`<td rowspan=${LINES.length}><b>${team}</b><br />${teamName(team)}</td>`}
                  <td>${label}</td>
                  ${stock[key].map((kg) => html`<td class=${kg < 0 ? 'k-num text-danger' : 'k-num'}>${kilos(kg)}</td>`)}
                </tr>`,
            )
          })}
        </tbody>
      </table>
    </div>
  </section>`
}

export function view() {
  const text = search()
  const teams = shown.doi ? [shown.doi] : teamCodes()
  const rows = year.receipts
    .filter(
      ({ doi, tuDoi, soPhieu = '', nguon = '' }) =>
        (!shown.doi || doi === shown.doi || tuDoi === shown.doi) &&
        (!text || `${soPhieu} ${nguon}`.toUpperCase().includes(text)),
    )
    .sort((a, b) => (a.ngay < b.ngay ? 1 : -1))
  return html`<div class="k-bar">
      ${
        mayEnter()
          ? html`<button type="button" class="btn btn-primary k-push" @click=${moNhap}>+ Nhập phiếu</button>`
          : nothing
      }
    </div>
    ${balances(teams)}
    ${
      rows.length
        ? html`<section class="card">
            <h2 class="card-header h6 mb-0">Phiếu nhận và điều chuyển</h2>
            <div class="k-scroll">
              <table class="table k-table mb-0">
                <thead>
                  <tr>
                    <th>Ngày</th>
                    <th>Loại</th>
                    <th>Đội</th>
                    <th>Số phiếu</th>
                    <th>Nguồn</th>
                    ${TEN_NGAN.map((name, kind) => html`<th class="k-num" title=${TEN[kind]!}>${name} (kg)</th>`)}
                    <th>Ghi chú</th>
                    <th></th>
                  </tr>
                </thead>
                <tbody>
                  ${rows.map(
                    ({ id, ngay, loai, doi, tuDoi, soPhieu, nguon, kg, ghiChu }) =>
                      html`<tr>
                        <td>${showDay(ngay)}</td>
                        <td>${loai === 'dieuchuyen' ? '🔀 Điều chuyển' : '📥 Nhận'}</td>
                        <td>${tuDoi ? `${tuDoi} → ${doi}` : doi}</td>
                        <td>${soPhieu}</td>
                        <td class="k-wrap">${nguon}</td>
                        ${_arr4(kg).map((one) => html`<td class="k-num">${one ? kilos(one) : ''}</td>`)}
                        <td class="k-wrap">${ghiChu}</td>
                        <td>
                          ${
                            ownTeam(doi)
                              ? html`<button
                                  type="button"
                                  class="btn btn-link text-danger"
                                  aria-label="Xoá phiếu ${soPhieu}"
                                  @click=${() => void xoaNhap(id)}
                                >
                                  🗑
                                </button>`
                              : nothing
                          }
                        </td>
                      </tr>`,
                  )}
                </tbody>
              </table>
            </div>
          </section>`
        : empty('Chưa có phiếu nhận phân nào trong năm')
    }`
}
