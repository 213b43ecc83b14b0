// The signing table at the foot of the sheet.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { safeUrl } from '#utils/html'
import { me } from '#utils/me'
import {
  bbDanhSachKy,
  bbLaToTruong,
  bbTenVai,
  bbTrangThai,
  isStale,
  mayPassOver,
  type Minutes,
  signatureOf,
  type SigningRow,
} from './core/rights'
import { showStamp } from './core/values'
import { currentMinutes, form } from './minutes'
import { cannotSign, passOver } from './people'
import { bbKy, bbKySo, bbLuuLaiBanKy, KEEP_SIGNED, signing } from './signing'
import { companyTag } from '#utils/settings'

/**
 * Draws the signers as a table, with what the person can do about each row in the last column.
 * bbKhoiKy lists the rows and asks actions for that cell, which answers with a note, with buttons
 * or with nothing. The buttons start the work in the signing module, and the shared `signing`
 * object brings its label, busy flag and status line back here on the next redraw.
 */
const HINT = 'Dùng khi dịch vụ ký số không sẵn sàng — có ghi rõ ai xác nhận lúc nào, nhưng không có giá trị chữ ký số'

/**
 * The checks run in order and the first that fits decides: a stored signature comes before the
 * notes on who cannot sign, and those before the buttons.
 */
function actions(row: SigningRow) {
  const signature = signatureOf(form.data, row)
  if (signature) return signature.cach === 'pki' ? 'ký số' : 'điện tử'
  // The person's own row passes this check, so somebody marked khongKy can still reach the buttons
  // and sign.
  if (row.khongKy && row.uid !== me.id) return 'không ký được'
  if (bbTrangThai(form.data) === 'choKy' && cannotSign(row.uid))
    return html`không ký được
    ${
      me.writes && mayPassOver(form.data, me.id, me.isAdmin)
        ? busyButton('Không chờ nữa', () => passOver(row), { look: 'btn btn-sm btn-outline-secondary' })
        : nothing
    }`
  if (!me.writes || row.uid !== me.id || bbTrangThai(form.data) !== 'choKy') return nothing
  // Both must match, because `signing` is one object for the whole page: other minutes may be
  // opened while a job for the first ones still runs.
  const mine = signing.id === form.id && signing.oKey === row.oKey
  const busy = mine && signing.busy
  // The label also chooses what the click does. After a failed store it is KEEP_SIGNED, and the
  // button then stores the signed file instead of sending a new job. An empty label gives the
  // normal text.
  const label = (mine && signing.label) || `✍ Ký số${companyTag}`
  return html`<div class="d-grid gap-1" style="min-width:11rem">
    ${button(label, () => (label === KEEP_SIGNED ? bbLuuLaiBanKy() : bbKySo(row.kyKey)), {
      look: 'btn btn-sm btn-primary',
      id: `bbNutKySo_${row.oKey}`,
      disabled: busy,
    })}
    ${button('xác nhận điện tử', () => bbKy(row.kyKey), {
      look: 'btn btn-sm btn-outline-secondary',
      title: HINT,
      disabled: busy,
    })}
  </div>`
}

export function bbKhoiKy() {
  // Rows and signatures are drawn from these minutes, while the buttons, the warning about the PDF
  // and its link go by form.data.
  const minutes = currentMinutes() as Minutes
  const rows = bbDanhSachKy(minutes)
  if (!rows.length) return html`<p class="bb-block">Chưa lập tổ giám sát — chưa có ai ký biên bản này.</p>`
  const { pdfUrl, pdfVersion } = form.data ?? {}
  return html`<section class="bb-block" id="bbKhoiKy">
    <h3 class="h6">Xác nhận bằng chữ ký số</h3>
    <div class="k-scroll">
      <table class="table table-bordered k-table k-stack k-led k-named m-0">
        <thead>
          <tr>
            <th>TT</th>
            <th>Thành viên</th>
            <th>Vai trò</th>
            <th class="no-print">Đã ký lúc</th>
            <th>Chữ ký</th>
            <th class="no-print"></th>
          </tr>
        </thead>
        <tbody>
          ${rows.map((row) => {
            const signature = signatureOf(minutes, row)
            return html`<tr>
              <td class="text-center k-off">${row.stt}</td>
              <td class="k-called">${row.ten}</td>
              <td class="k-wrap">${bbTenVai(row.vai)}</td>
              <td class="no-print k-lead">${signature ? `✓ ${showStamp(signature.luc)}` : 'chưa ký'}</td>
              <td class="bb-sign" data-oky=${row.oKey}></td>
              <td class="no-print">${actions(row)}</td>
            </tr>`
          })}
        </tbody>
      </table>
    </div>
    <p class="small mt-1 mb-0">
      <em
        >Thời điểm ký của từng người nằm trong chữ ký số — mở tệp PDF bằng Adobe Reader để xem và kiểm tra tính toàn
        vẹn.</em
      >
    </p>
    ${
      isStale(form.data)
        ? html`<p class="alert alert-warning mt-2 mb-0 no-print">
            ⚠ Nội dung biên bản đã thay đổi sau khi dựng bản PDF này.
            ${
              bbLaToTruong(form.data, me.id)
                ? html`Bấm <strong>🔄 Dựng lại bản PDF</strong> trước khi mọi người ký.`
                : 'Nhờ tổ trưởng dựng lại bản PDF trước khi ký.'
            }
          </p>`
        : nothing
    }
    <p class="mt-2 mb-0 no-print" id="bbKyTT" role="status">${signing.id === form.id ? signing.status : ''}</p>
    ${
      pdfUrl
        ? html`<p class="mt-2 mb-0 no-print">
            <a href=${safeUrl(pdfUrl)} target="_blank" rel="noopener"
              >📄 Mở bản PDF${pdfVersion ? ` (bản ${pdfVersion})` : ''}</a
            >
          </p>`
        : nothing
    }
  </section>`
}
