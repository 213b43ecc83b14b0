// How much each product's footprint follows its drivers.
import { html } from 'lit-html'
import { unroll } from '#components/tables/unroll'
import { type Tone, parts } from '#nortanegreen/ui/parts'
import type { Screen } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import { nhanTheoMa } from './product-names'

/** In this order: a label may name both. */
export const impactTone = (label: string): Tone =>
  label.includes('THẤP') ? 'dat' : label.includes('CAO') ? 'loi' : 'canh-bao'
/**
 * Cell renderer for both tables below: it needs nothing of a row but its nhan, so summary rows and
 * scenario rows can share it. The label itself is the text and also picks the colour. A label with
 * both words gets 'dat', since 'THẤP' is tested first; one with neither gets 'canh-bao'. The match
 * is on capitals, so 'Cao' would count as neither.
 */
const mucDo = ({ nhan }: { nhan: string }) => parts.nhan(nhan, impactTone(nhan))

/** Hundreds of rows: each product with each of its drivers. */
const unrolled = unroll()

/**
 * Draws from the calculated result alone and loads nothing itself, hence no nap. The first table
 * has one row per entry of theo_san_pham, the second one per entry of kich_ban.
 */
export const doNhay: Screen = {
  ve({ ketQua }) {
    // Must come before the destructuring: without a result there is no do_nhay to take apart, and
    // drawing would throw.
    if (!ketQua) return parts.trong('Chưa có kết quả')
    // so_kich_ban is shown as the result states it, not counted from kich_ban, so whoever fills
    // the result has to keep the two in step.
    const { bien_dong, so_kich_ban, theo_san_pham, kich_ban } = ketQua.do_nhay
    return html`${parts.ghiChu(
      html`Mỗi tác nhân được cho biến động <b>±${tools.pct(bien_dong, 0)}</b> lượng phát thải, giữ nguyên các tác nhân
        còn lại, rồi đo mức thay đổi CFP. Tác nhân gom theo nhóm vật tư/hoạt động.`,
    )}
    ${parts.the(
      'Tổng hợp theo dòng sản phẩm',
      parts.bang(
        [
          { nhan: 'Sản phẩm', lay: (one) => html`<b>${nhanTheoMa(ketQua, one.ma)}</b>` },
          { nhan: 'CFP cơ sở', so: true, lay: (one) => tools.cfp(one.cfp_co_so) },
          { nhan: 'Tác nhân nhạy nhất', lay: (one) => one.tac_nhan_lon_nhat ?? '—' },
          { nhan: 'Biến động lớn nhất', so: true, lay: (one) => html`<b>${tools.pct(one.bien_dong_lon_nhat, 2)}</b>` },
          { nhan: 'Mức tác động', lay: mucDo },
          { nhan: 'Số kịch bản', so: true, lay: (one) => one.so_kich_ban },
        ],
        theo_san_pham,
        { cuon: false },
      ),
      { khit: true },
    )}
    ${parts.the(
      'Chi tiết kịch bản',
      parts.bang(
        [
          { nhan: 'Sản phẩm', lay: (one) => one.ma_san_pham },
          { nhan: 'Tác nhân', lay: (one) => html`<b>${one.tac_nhan}</b>` },
          { nhan: 'Đóng góp vào CFP', so: true, lay: (one) => tools.cfp(one.dong_gop_cfp) },
          { nhan: 'Tỷ trọng', so: true, lay: (one) => tools.pct(one.ty_trong) },
          { nhan: 'CFP cơ sở', so: true, lay: (one) => tools.cfp(one.cfp_co_so) },
          { nhan: 'CFP khi tăng', so: true, lay: (one) => tools.cfp(one.cfp_tang) },
          { nhan: 'CFP khi giảm', so: true, lay: (one) => tools.cfp(one.cfp_giam) },
          { nhan: 'Biến động', so: true, lay: (one) => html`<b>${tools.pct(one.bien_dong_tuong_doi, 2)}</b>` },
          { nhan: 'Mức', lay: mucDo },
        ],
        kich_ban,
        { unrolled },
      ),
      { phu: `${so_kich_ban} kịch bản`, khit: true },
    )}`
  },
}
