// The fertiliser tab of a lot's dossier: planned and applied by year, and each application with its evidence.
import { html, nothing } from 'lit-html'
import { lbOpen } from '#components/lightbox'
import { _arr4, _donGia, chinhThuc, chiPhi, dtBon, isFertilised, lanOf, thucHien } from './calculations'
import { TEN } from './constants'
import { _bcNhan } from './diary'
import { type LotHistory, MAP_SET, trangThaiLo } from './status'
import { ha, kilos, millions } from './texts'
import { showDay } from '#utils/dates'

export function _htmlHoSo({ kh, nk, cfgs, nams }: LotHistory) {
  if (!nams.length) return html`<p class="text-secondary">Lô này chưa có kế hoạch hay nhật ký bón phân nào.</p>`
  return html`<div class="k-scroll">
      <table class="table k-table">
        <thead>
          <tr>
            <th>Năm</th>
            <th>Cơ cấu</th>
            <th>PP bón</th>
            <th class="k-num">DT bón (ha)</th>
            ${TEN.map((name) => html`<th class="k-num">${name} KH/đã bón (kg)</th>`)}
            <th class="k-num">Chi phí KH (tr.đ)</th>
            <th>Trạng thái</th>
          </tr>
        </thead>
        <tbody>
          ${nams.map((year) => {
            const plan = kh.find((one) => Number(one.nam) === year)
            const [done] = Object.values(thucHien(nk.filter((row) => Number(row.nam) === year)))
            const config = cfgs[year]
            const planned = plan ? chinhThuc(config, plan).t : [0, 0, 0, 0]
            return html`<tr>
              <td><b>${year}</b></td>
              <td>${plan ? (isFertilised(plan) ? plan.cocau : 'không bón') : '—'}</td>
              <td>${plan?.pp}</td>
              <td class="k-num">${plan ? ha(dtBon(plan)) : '-'}</td>
              ${planned.map((kg, kind) => html`<td class="k-num">${kilos(kg)} / ${kilos(done?.t[kind] ?? 0)}</td>`)}
              <td class="k-num">${millions(chiPhi(planned, _donGia(config)))}</td>
              <td>${MAP_SET[trangThaiLo(config, plan, done)].label}</td>
            </tr>`
          })}
        </tbody>
      </table>
    </div>
    ${
      nk.length
        ? html`<h3 class="h6">Các lần bón</h3>
            <div class="k-scroll">
              <table class="table k-table">
                <thead>
                  <tr>
                    <th>Ngày</th>
                    <th>Lần</th>
                    ${TEN.map((name) => html`<th class="k-num">${name} (bao)</th>`)}
                    <th class="k-num">DT (ha)</th>
                    <th>PP bón</th>
                    <th>Bằng chứng</th>
                    <th>Người ghi</th>
                  </tr>
                </thead>
                <tbody>
                  ${[...nk]
                    .sort((a, b) => (a.ngay < b.ngay ? 1 : -1))
                    .map(
                      (row) =>
                        html`<tr>
                          <td>${showDay(row.ngay)}</td>
                          <td>${lanOf(row.lan)}</td>
                          ${_arr4(row.bao).map((count) => html`<td class="k-num">${count || '-'}</td>`)}
                          <td class="k-num">${ha(row.dtBon)}</td>
                          <td>${row.pp}</td>
                          <td>
                            ${_bcNhan(row)}
                            ${(row.photos ?? []).slice(0, 3).map(
                              (photo) =>
                                html`<button
                                  type="button"
                                  class="btn p-0"
                                  aria-label="Xem ảnh"
                                  @click=${() => lbOpen(photo)}
                                >
                                  <img src=${photo} alt="" width="36" height="36" style="object-fit:cover" />
                                </button>`,
                            )}
                          </td>
                          <td>${row.createdByName}</td>
                        </tr>`,
                    )}
                </tbody>
              </table>
            </div>`
        : nothing
    }`
}
