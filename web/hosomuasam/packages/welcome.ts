// What somebody without packages sees: the way of a package in six steps.
import { html, nothing } from 'lit-html'
import { STEP_NAMES } from '#hosomuasam/constants'
import { me } from '#utils/me'

/**
 * Matched to `STEP_NAMES` by position: the first line explains the first step, and so on. A step
 * added or moved there needs the same change here, or titles stand over the wrong text; a title
 * without a line is shown alone.
 */
const lines = [
  'Tên gói, địa điểm, danh mục hàng (dán từ Excel được). App soạn Giấy đề nghị + Thư mời báo giá.',
  'File PDF / ảnh 3 báo giá — bấm 🤖 Đọc báo giá, app tự điền giá, thuế suất. App chọn hình thức theo QCMS.',
  'Ghi ngày, số tờ trình và quyết định khi văn thư cấp.',
  'Chọn từ các đơn vị đã báo giá, nhập đơn giá sau thương thảo, chốt cách thanh toán.',
  'Người đơn vị sử dụng, ngày nghiệm thu.',
  'Hoá đơn, chứng từ; app soạn sẵn dòng diễn giải cho Giấy thanh toán.',
]

/**
 * The explanation is for everybody, the buttons only for those who may write. Their ids differ
 * from the ones in the sidebar, which offers the same two actions, so both sets can stand in one
 * document without a duplicate id.
 */
export const veChaoMung = () =>
  html`<section class="card card-body">
    <h2 class="h4">📑 Hồ sơ mua sắm — làm theo 6 bước</h2>
    <p>
      Nhập thông tin gói một lần; app sinh đủ bộ văn bản Word đúng mẫu của phòng, tự tính tiền, VAT, bằng chữ, các đợt
      thanh toán và báo sai sót. Ở mỗi bước, khung “việc cần làm” chỉ đúng ô cần nhập.
    </p>
    <ol>
      ${STEP_NAMES.map((title, at) => html`<li class="mb-2"><b>${title}</b><br />${lines[at]}</li>`)}
    </ol>
    ${
      me.writes
        ? html`<div class="k-bar">
              <button type="button" class="btn btn-primary" id="btnGoiMoi2">＋ Tạo gói thầu thật</button>
              <button
                type="button"
                class="btn btn-outline-secondary"
                id="btnGoiTap"
                title="Gói có sẵn dữ liệu mẫu để đi thử — không tính vào cảnh báo, xoá được"
              >
                🧪 Tạo gói tập dượt (dữ liệu mẫu)
              </button>
            </div>
            <p class="text-secondary mt-2 mb-0">
              Lần đầu dùng? Bấm 🧪 Tạo gói tập dượt — gói mẫu đã xong bước 1, đang ở bước 2, bạn bấm theo khung việc để
              làm quen rồi xoá đi.
            </p>`
        : nothing
    }
  </section>`
