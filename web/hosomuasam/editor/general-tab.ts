// "Thông tin chung": who signs, what is bought by which procedure, and why.
import { html, nothing } from 'lit-html'
import { PROCEDURE_CEILINGS, PROCEDURE_NAMES } from '#hosomuasam/constants'
import { dinhDangSo, asNumber } from '#hosomuasam/core/numbers'
import { lyDoMacDinh } from '#hosomuasam/core/package'
import { vietHoaDau } from '#hosomuasam/core/names'
import { goiYHinhThuc, lyDoPhatSinh, quyTrinhGoi } from '#hosomuasam/core/procedure'
import { hasHandler } from '#hosomuasam/events'
import { page } from '#hosomuasam/page'
import { veThanhPhan } from '#hosomuasam/people/signing'
import { aiButton } from '#hosomuasam/wording/ai-button'
import { siteName } from '#records/factories'
import type { ProcurementPackage, ProcedureForm } from '#records/procurement'
import { me } from '#utils/me'
import { packageSelect, packageField } from './fields'

/**
 * Takes unknown because callers hand over plain strings as well as built ones; lit-html renders
 * either.
 */
const hint = (text: unknown) => html`<small class="fw-normal text-secondary">${text}</small>`

/**
 * Lays out the signers, then the package's own fields on the left and the wording of the request
 * on the right. Nothing is read back here: a field is bound by the path given to packageField,
 * such as ten_goi, so renaming a path means renaming the property of the package too.
 */
export const veTabChung = (pack: ProcurementPackage) =>
  html`${veThanhPhan()}
    <div class="row g-4">
      <div class="col-lg-6">
        <h3 class="h5">Gói thầu</h3>
        ${veHinhThuc(pack)} ${veKhlcnt(pack)}
        ${packageField(
          'ten_goi',
          html`Tên gói thầu ${hint('(viết thường chữ đầu, như trong văn bản: “lắp đặt …”)')}`,
          'text',
          {
            required: true,
          },
        )}
        ${packageField('du_an', 'Thuộc dự án')} ${packageField('nguon_von', 'Nguồn vốn')}
        ${packageField('thoi_gian_th', 'Thời gian thực hiện', 'text', { placeholder: 'Tháng 10 năm 2026' })}
        ${packageField('dia_diem', 'Địa điểm lắp đặt / giao hàng', 'text', {
          required: true,
          placeholder: `Nhà máy chế biến ${siteName('A01')}`,
        })}
      </div>
      <div class="col-lg-6">${reason(pack)}</div>
    </div>
    <p class="text-secondary mt-3 mb-0">
      ● = bắt buộc. Không biết bắt đầu từ đâu? Làm theo khung “Bước … · việc cần làm” phía trên — bấm từng việc, app đưa
      tới đúng ô.
    </p>`

/**
 * Draws the rough idea (mo_ta) above the finished wording (dn_lydo). The AI controls between and
 * below them appear only when a click handler for #btnAiLyDo is registered and the user may write;
 * otherwise both fields still work by hand. The button that brings back an earlier wording depends
 * on page.formerReasons, and the input for remarks on dn_lydo, since there must be a text to
 * improve. The default sentence is passed as a placeholder, so it is seen while dn_lydo is empty
 * without being put into the package here.
 */
const reason = (pack: ProcurementPackage) =>
  html`<h3 class="h5">Lý do đề nghị ${hint('(đoạn mở đầu Giấy đề nghị)')}</h3>
    ${packageField(
      'mo_ta',
      html`Diễn giải sơ bộ
      ${hint(
        '(ý chính, viết gọn — vd “cải tạo phòng thử nghiệm đáp ứng yêu cầu ISO/IEC 17025 về điều kiện môi trường”)',
      )}`,
      'area',
    )}
    ${
      hasHandler('#btnAiLyDo') && me.writes
        ? html`<div class="k-bar mb-2">
            ${aiButton('btnAiLyDo', '✨ AI soạn lời văn', '⏳ AI đang soạn…', 'btn btn-primary')}
            ${
              page.formerReasons.length
                ? html`<button type="button" class="btn btn-outline-secondary" id="btnLyDoHoanTac">
                    ↶ Trả lại bản trước
                  </button>`
                : nothing
            }
          </div>`
        : nothing
    }
    ${packageField(
      'dn_lydo',
      html`Lời văn trong Giấy đề nghị ${hint('(sửa thẳng ở đây — in đúng như ô này)')}`,
      'area',
      {
        rows: 5,
        grows: true,
        placeholder: lyDoMacDinh(pack),
        unchecked: page.isReasonFromAi,
      },
    )}
    ${
      hasHandler('#btnAiLyDo') && me.writes
        ? html`${
              pack.dn_lydo
                ? html`<div class="mb-2">
                    <label class="form-label" for="aiYeuCau"
                      >Chưa ưng? Ghi góp ý rồi bấm ✨ để AI sửa lại bản trên
                      ${hint('(vd “ngắn hơn”, “nhấn mạnh độ chính xác kết quả thử nghiệm”, “bỏ câu cuối”)')}</label
                    ><input class="form-control" id="aiYeuCau" autocomplete="off" />
                  </div>`
                : nothing
            }
            <p class="text-secondary">
              Để trống = câu mặc định (hiện mờ). AI chỉ diễn đạt lại ý bạn nhập — không tự thêm số liệu, số văn bản,
              điều khoản; có số lạ app sẽ báo. Bản AI tô vàng tới khi bạn sửa/duyệt.
            </p>`
        : html`<p class="text-secondary">Để trống = câu mặc định (hiện mờ).</p>`
    }`

/**
 * Offers the forms with the one that fits the price marked in its label. What is selected is still
 * the chosen form from quyTrinhGoi: the suggestion changes a label and a sentence, never the
 * package.
 */
function veHinhThuc(pack: ProcurementPackage) {
  const { chosen, price } = quyTrinhGoi(pack)
  // The package may carry its own ceiling for small purchases. With || an empty field or a 0 falls
  // back to PROCEDURE_CEILINGS.nho_le, while an entry of 100,000,000 is taken as it is.
  const suggested = goiYHinhThuc(price, asNumber(pack.han_muc_nho_le) || PROCEDURE_CEILINGS.nho_le)
  // Object.entries types its keys as plain strings, hence the cast. The options come in the order
  // in which PROCEDURE_NAMES lists them.
  const forms = Object.entries(PROCEDURE_NAMES) as [ProcedureForm, string][]
  return html`${packageSelect(
      'hinh_thuc',
      html`Hình thức lựa chọn nhà thầu ${hint('(QCMS, Điều 9)')}`,
      forms.map(([value, name]) => ({ value, label: value === suggested ? `${name} — gợi ý theo giá` : name })),
      chosen,
      { required: true },
    )}
    <p class="text-secondary">
      ${price ? `Giá dự toán ${dinhDangSo(price)} đ ⇒ theo hạn mức: ${PROCEDURE_NAMES[suggested]}` : 'Chưa có giá dự toán.'}
      · Nhỏ lẻ ≤ 200 triệu/lần (50 triệu trở lên phải duyệt kết quả) · Chỉ định ≤ 500 triệu · Chào hàng cạnh tranh ≤ 10
      tỷ (qua mạng).
    </p>`
}

/**
 * Which planning fields are drawn depends on the form: nho_le gets the purpose alone, chi_dinh the
 * full set for the selection plan, and the other forms nothing.
 */
function veKhlcnt(pack: ProcurementPackage) {
  // Both branches below bind the same path, muc_dich, under different labels. They exclude each
  // other, so the field stands once on the tab, and its text survives a change of form.
  const purpose = (label: string) => packageField('muc_dich', label, 'text', { placeholder: 'Phục vụ sản xuất' })
  // A package without a form is treated as nho_le, so the purpose can be filled in before a form
  // is picked.
  if ((pack.hinh_thuc || 'nho_le') === 'nho_le') return purpose('Mục đích đầu tư (in ở tờ trình dự toán)')
  // nho_le has returned already, so whatever is not chi_dinh ends here.
  if (pack.hinh_thuc !== 'chi_dinh') return nothing
  // A shorthand for text fields with an example in them. The examples may come from the package:
  // the time for the work shows pack.hd.tg in days, or 15 when that is empty or 0.
  const cell = (path: string, label: string, placeholder: string) => packageField(path, label, 'text', { placeholder })
  // The answer to kh_loai decides what follows: phat_sinh asks for the cause through outOfPlan,
  // and anything else, an empty value included, counts as trong and asks for the number, date and
  // year of the yearly plan's decision. The fields after that are common to both.
  return html`<fieldset class="border rounded p-3 mb-3">
    <h4 class="h6">Kế hoạch lựa chọn nhà thầu ${hint('(Mẫu 02 PL01 QCMS — in vào tờ trình và QĐ duyệt KHLCNT)')}</h4>
    ${packageSelect(
      'kh_loai',
      'Gói này',
      [
        { value: 'trong', label: 'Nằm trong kế hoạch năm — tờ trình dẫn Quyết định duyệt kế hoạch' },
        {
          value: 'phat_sinh',
          label: 'Phát sinh ngoài kế hoạch — dẫn Giấy đề nghị + nêu lý do phát sinh (QCMS Điều 7 khoản 1b)',
        },
      ],
      pack.kh_loai === 'phat_sinh' ? 'phat_sinh' : 'trong',
      { required: true },
    )}
    ${
      pack.kh_loai === 'phat_sinh'
        ? outOfPlan(pack)
        : html`<div class="row g-2 align-items-end">
            <div class="col-sm">${cell('kh_ms.so', 'Số QĐ duyệt kế hoạch năm', '1152')}</div>
            <div class="col-sm">${packageField('kh_ms.ngay', 'Ngày QĐ', 'date')}</div>
            <div class="col-sm">${cell('kh_ms.nam', 'Kế hoạch năm', '2026')}</div>
          </div>`
    }
    ${cell('khlcnt.tom_tat', 'Tóm tắt công việc chính của gói thầu', pack.ten_goi)}
    <div class="row row-cols-1 row-cols-xl-2 gx-2 align-items-end">
      <div class="col">${cell('khlcnt.tg_tc', 'Thời gian tổ chức LCNT', '30 ngày')}</div>
      <div class="col">${cell('khlcnt.bat_dau', 'Thời gian bắt đầu tổ chức LCNT', 'Tháng … năm …')}</div>
      <div class="col">${cell('khlcnt.tg_goi', 'Thời gian thực hiện gói thầu', `${pack.hd.tg || 15} ngày`)}</div>
      <div class="col">${cell('khlcnt.pt', 'Phương thức LCNT', '(để trống như bộ 2025)')}</div>
      <div class="col">${cell('khlcnt.tuy_chon', 'Tùy chọn mua thêm', 'Không')}</div>
      <div class="col">${purpose('Mục đích đầu tư')}</div>
    </div>
    ${packageField('khlcnt.giai_trinh', 'Giải trình hình thức (để trống = câu mặc định theo QCMS + NĐ 214 Điều 78)', 'area')}
  </fieldset>`
}

/**
 * Draws the field for the cause of an unplanned purchase, together with the reason that serves if
 * it stays empty. Hint and placeholder come from the same value, so they cannot contradict each
 * other.
 */
function outOfPlan(pack: ProcurementPackage) {
  // The field's own text is blanked in a copy, so that what comes back cannot stem from what was
  // typed into this very field. The spread leaves pack itself, and with it the typed text,
  // untouched.
  const known = lyDoPhatSinh({ ...pack, ps_lydo: '' })
  // With a known reason the hint says that the field may stay empty; without one it says where a
  // reason can be written.
  const how = known
    ? 'để trống thì tờ trình dùng lý do trong Giấy đề nghị, hiện mờ bên dưới; chỉ ghi khi muốn viết khác'
    : 'chưa có lý do trong Giấy đề nghị: viết ở khung “Lý do đề nghị” bên phải, hoặc ghi riêng ở đây'
  // An empty reason falls through || to the made-up example, so the placeholder is never blank.
  return html`${packageField(
      'ps_lydo',
      html`Sự cần thiết, nguyên nhân phát sinh ${hint(`(KHÔNG bắt buộc — ${how})`)}`,
      'area',
      {
        placeholder: vietHoaDau(known) || 'vd: Máy … hư hỏng đột xuất ngày …, ảnh hưởng …',
      },
    )}
    <p class="text-secondary">
      Tờ trình và QĐ duyệt dự toán + KHLCNT sẽ ghi “Căn cứ Giấy đề nghị ngày … của Phòng … đã được Ban Tổng Giám đốc
      Công ty chấp thuận” thay cho câu căn cứ kế hoạch năm.
    </p>`
}
