// How the minutes stand, and what can be done with them next.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { me } from '#utils/me'
import {
  bbDanhSachKy,
  bbDaCoChuKy,
  bbLaThanhVien,
  bbLaToTruong,
  bbTrangThai,
  bbXoaDuoc,
  accountsOf,
  isFrozen,
  mayArrange,
  signatureOf,
  unsignedRows,
} from './core/rights'
import { bbDungLaiPDF, bbMoLaiNhap, bbXacNhan, bbXoaBB } from './life'
import { form, mayBegin } from './minutes'
import { bbMoLapTo, cannotSign } from './people'
import { stateTag } from './state-tag'

/**
 * An action that names no look passes undefined here, and undefined takes the default: the plain
 * outline.
 */
const button = (label: string, run: () => unknown, look = 'btn btn-sm btn-outline-secondary') =>
  busyButton(label, run, { look, busy: 'Đang xử lý…' })

/** The signatures stand below twelve blocks: on a phone some twenty screens further down. */
const toSignatures = () => document.getElementById('bbKhoiKy')?.scrollIntoView({ block: 'start' })

/** What the person may do next, in this order. */
function actions() {
  const { data } = form
  const state = bbTrangThai(data)
  const leader = bbLaToTruong(data, me.id)
  // The first two entries open the same dialog but exclude each other through `leader`, so it is
  // never offered twice. Reopening works the same way: the leader has it while signatures are
  // awaited, an admin once the minutes are closed. Rebuilding the PDF ends with the first
  // signature, because signed content has to match the PDF that was signed.
  const offered: [when: boolean, label: string, run: () => unknown, look?: string][] = [
    [leader && state !== 'hoanThanh' && (!!data || mayBegin()), '👥 Lập tổ giám sát', bbMoLapTo],
    [mayArrange(data, me.id, me.isAdmin) && !leader, '👥 Chọn tổ trưởng khác', bbMoLapTo],
    [
      leader && state === 'nhap' && !!data,
      '✅ Xác nhận biên bản (chuyển sang ký)',
      bbXacNhan,
      'btn btn-sm btn-primary',
    ],
    [
      state === 'choKy' && !!data && unsignedRows(data, me.id).length > 0,
      '✍ Tới chỗ ký',
      toSignatures,
      'btn btn-sm btn-primary',
    ],
    [leader && state === 'choKy', '↩ Mở lại để sửa (huỷ hết chữ ký)', bbMoLaiNhap],
    [me.isAdmin && state === 'hoanThanh' && !!data, '↩ Admin: mở khoá để sửa', bbMoLaiNhap],
    [bbXoaDuoc(data, me.id, me.isAdmin), '🗑 Xoá biên bản', bbXoaBB, 'btn btn-sm btn-outline-danger'],
    [leader && state === 'choKy' && !bbDaCoChuKy(data), '🔄 Dựng lại bản PDF', bbDungLaiPDF],
  ]
  // Entries keep their order from the list, so moving a line there moves the button.
  return offered.filter(([when]) => when).map(([, label, run, look]) => button(label, run, look))
}

function about() {
  const { data } = form
  const uid = me.id
  // Has to come before the three answers below: they say that no minutes exist, which nobody can
  // know while the question could not be asked.
  if (!data && form.unasked)
    return html`Không có mạng: chưa biết đã có biên bản cho ngày/điểm này hay
    chưa.${
      !me.writes
        ? nothing
        : mayBegin()
          ? html` Cứ nhập và lưu, có mạng sẽ tự gửi <strong>vào đúng biên bản</strong>.`
          : html` <strong>Bạn không lập được biên bản mới</strong>: nội dung bạn nhập chỉ vào được biên bản mà bạn là
              thành viên.`
    }`
  // Readers leave here, before the hints about entering and saving, which they cannot follow.
  if (!data && !me.writes) return html`Chưa có biên bản cho ngày/điểm này.`
  if (!data && !mayBegin())
    return html`Chưa có biên bản cho ngày/điểm này. <strong>Bạn không lập được biên bản mới</strong>, chỉ nhập được vào
      biên bản mà bạn là thành viên.`
  if (!data)
    return html`Chưa có biên bản cho ngày/điểm này — nhập rồi bấm <strong>Lưu mục</strong> là biên bản được tạo.`
  // From here on there are minutes; each case without them has returned above.
  const state = bbTrangThai(data)
  const leader = bbLaToTruong(data, uid)
  // Leader is asked first, so a leader who also counts as a member still reads that every section
  // is open to them. The text is shown only while the minutes are not frozen.
  const role = leader
    ? 'bạn là tổ trưởng, sửa được mọi mục'
    : bbLaThanhVien(data, uid)
      ? 'bạn chỉ nhập mục được giao'
      : 'bạn chỉ xem'
  const rows = bbDanhSachKy(data)
  // Counted over the rows that have to sign: five rows with three signatures found show as 3/5. A
  // draft hides the count.
  const signed = rows.filter((row) => signatureOf(data, row)).length
  // The hint to ask the leader for reopening goes to members only, since the leader has that
  // button in the bar below.
  return html`Tổ trưởng:
    <strong>${data.toTruongTen || '(chưa đặt)'}</strong
    >${me.isAdmin && data.toTruongUid && cannotSign(data.toTruongUid) ? ' (đã nghỉ, cần tổ trưởng khác)' : nothing} ·
    Thành viên: <strong>${accountsOf(data).all.length}</strong>${
      state === 'nhap' ? nothing : html` · Đã ký <strong>${signed}/${rows.length}</strong>`
    }
    ${
      state === 'choKy' && bbDaCoChuKy(data)
        ? html`<br />🔒 Đã có chữ ký — nội dung đã đóng băng để khớp bản PDF đã ký. Cần sửa thì bấm “Mở lại để sửa”.`
        : nothing
    }
    ${isFrozen(data) ? nothing : html`· <em>${role}</em>`}
    ${
      state === 'choKy' && !leader && bbLaThanhVien(data, uid)
        ? html`<br />Cần bổ sung nội dung? Nhờ <strong>${data.toTruongTen || 'tổ trưởng'}</strong> bấm “↩ Mở lại để sửa”
            — toàn bộ chữ ký sẽ bị huỷ và mọi người ký lại trên bản mới.`
        : nothing
    }`
}

/** The status bar above the sheet; while it is read, nobody knows whether there are minutes. */
export function bbThanhTrangThai() {
  // Only a first reading blanks the bar. When minutes are already at hand, they stay visible while
  // they are read again.
  if (form.loading && !form.data) return nothing
  const state = bbTrangThai(form.data)
  return html`<div class="alert alert-light border m-0 no-print" id="bbInfo">
    ${stateTag(state)} ${about()} ${me.writes ? html`<div class="k-bar mt-2">${actions()}</div>` : nothing}
  </div>`
}
