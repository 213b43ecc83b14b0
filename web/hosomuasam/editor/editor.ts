// The open package: its name and state, and what describes it.
import { html, nothing } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { vietHoaDau } from '#hosomuasam/core/names'
import { quyTrinhGoi } from '#hosomuasam/core/procedure'
import { saveStatus } from '#hosomuasam/packages/open-package'
import { chiXem, S } from '#hosomuasam/page'
import { veThanhPhan } from '#hosomuasam/people/signing'
import { veDonViSuDung } from '#hosomuasam/people/user-units'
import { o } from './fields'

export function veGoi() {
  const goi = S.goi!
  const status = saveStatus()
  const check = quyTrinhGoi(goi)
  return keyed(
    goi, // another package, or the same read anew: new fields
    html`<div class="k-bar align-items-start flex-nowrap mb-3">
        <div>
          <h2 class="h4 mb-1">${vietHoaDau(goi.ten_goi) || 'Gói thầu chưa đặt tên'}</h2>
          <div>${goi.du_an} · <b id="trangThaiLuu" class=${status.look} role="status">${status.text}</b></div>
          <div id="nhanQT"><b>Quy trình: ${check.ten}</b> ${check.loiNgan ? `⚠ ${check.loiNgan}` : nothing}</div>
        </div>
        ${
          chiXem()
            ? nothing
            : html`<div class="k-push d-flex gap-2">
                <button
                  type="button"
                  class="btn btn-outline-secondary"
                  id="btnNhanBan"
                  title="Tạo gói mới chép hàng hoá, nhà thầu, điều khoản của gói này"
                >
                  ⎘ Nhân bản
                </button>
                <button
                  type="button"
                  class="btn btn-outline-secondary"
                  id="btnXoaGoi"
                  title="Xoá gói"
                  aria-label="Xoá gói"
                >
                  🗑
                </button>
              </div>`
        }
      </div>
      <section class="card card-body" id="thanTab">
        ${veThanhPhan()}
        <h3 class="h5">Gói thầu</h3>
        ${o(
          'ten_goi',
          html`Tên gói thầu <small>(viết thường chữ đầu, như trong văn bản: “lắp đặt …”)</small>`,
          'text',
          { required: true },
        )}
        ${o('du_an', 'Thuộc dự án')} ${o('nguon_von', 'Nguồn vốn')}
        ${o('thoi_gian_th', 'Thời gian thực hiện', 'text', { placeholder: 'Tháng 10 năm 2026' })}
        ${o('dia_diem', 'Địa điểm lắp đặt / giao hàng', 'text', {
          required: true,
          placeholder: 'Nhà máy chế biến Veloa – Ly Tâm',
        })}
        ${veDonViSuDung(goi)}
      </section>`,
  )
}
