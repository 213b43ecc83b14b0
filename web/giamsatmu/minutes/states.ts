// How the minutes stand, and what can be done with them next.
import { html, nothing } from 'lit-html'
import { bbDanhSachKy, bbDaCoChuKy, bbLaThanhVien, bbLaToTruong, bbTrangThai, signatureOf } from './core/rights'
import { _uid, form, readOnly } from './minutes'
import { bbMoLapTo } from './people'

export const stateNames: Record<string, [label: string, look: string]> = {
  nhap: ['📝 Bản nháp', 'k-st'],
  choKy: ['✍ Chờ ký', 'k-st warn'],
  hoanThanh: ['🔒 Hoàn thành', 'k-st ok'],
}
export const stateTag = (state: string) => {
  const [label, look] = stateNames[state] ?? [state, 'k-st']
  return html`<span class=${look}>${label}</span>`
}

const button = (label: string, run: () => unknown, look = 'btn btn-sm btn-outline-secondary') =>
  html`<button type="button" class=${look} @click=${run}>${label}</button>`

function about() {
  const { data } = form
  const uid = _uid()
  if (!data)
    return html`Chưa có biên bản cho ngày/điểm này — nhập rồi bấm <strong>Lưu mục</strong> là biên bản được tạo.`
  const state = bbTrangThai(data)
  const leader = bbLaToTruong(data, uid)
  const rows = bbDanhSachKy(data)
  const signed = rows.filter((row) => signatureOf(data, row)).length
  return html`Tổ trưởng: <strong>${data.toTruongTen || '(chưa đặt)'}</strong> · Thành viên:
    <strong>${data.thanhVienUids.length}</strong>${
      state === 'nhap' ? nothing : html` · Đã ký <strong>${signed}/${rows.length}</strong>`
    }
    ${
      state === 'choKy' && bbDaCoChuKy(data)
        ? html`<br />🔒 Đã có chữ ký — nội dung đã đóng băng để khớp bản PDF đã ký. Cần sửa thì bấm “Mở lại để sửa”.`
        : nothing
    }
    ·
    <em
      >${
        leader
          ? 'bạn là tổ trưởng, sửa được mọi mục'
          : bbLaThanhVien(data, uid)
            ? 'bạn chỉ nhập mục được giao'
            : 'bạn chỉ xem'
      }</em
    >
    ${
      state === 'choKy' && !leader && bbLaThanhVien(data, uid)
        ? html`<br />Cần bổ sung nội dung? Nhờ <strong>${data.toTruongTen || 'tổ trưởng'}</strong> bấm “↩ Mở lại để sửa”
            — toàn bộ chữ ký sẽ bị huỷ và mọi người ký lại trên bản mới.`
        : nothing
    }`
}

/** The status bar above the sheet. */
export function bbThanhTrangThai() {
  const state = bbTrangThai(form.data)
  const leader = bbLaToTruong(form.data, _uid())
  return html`<div class="alert alert-light border m-0 no-print" id="bbInfo">
    ${stateTag(state)} ${about()}
    ${
      readOnly()
        ? nothing
        : html`<div class="k-bar mt-2">
            ${leader && state !== 'hoanThanh' ? button('👥 Lập tổ giám sát', bbMoLapTo) : nothing}
          </div>`
    }
  </div>`
}
