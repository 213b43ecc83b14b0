// The automatic checks of the last run, each with its diagnosis and the way to the screen where it is mended.
import { html } from 'lit-html'
import { CANH_BAO, type Check, CHUA_DAT, DAT } from '#nortanegreen/engine/checks'
import { BM, type Nut } from '#nortanegreen/ui/form-kit'
import { type Loai, TP } from '#nortanegreen/ui/parts'
import type { ManHinh, NguCanh } from '#nortanegreen/ui/screen'

const KINDS: Record<string, Loai> = { [DAT]: 'dat', [CANH_BAO]: 'canh-bao', [CHUA_DAT]: 'loi' }
/** A check's state, or the conclusion over all. */
export const nhanQA = (state: string) =>
  TP.nhan(state, KINDS[state] ?? (state.includes(CHUA_DAT) ? 'loi' : state.includes(CANH_BAO) ? 'canh-bao' : 'dat'))

export function moChanDoanQA(ctx: NguCanh, check: Check) {
  const { nguyen_nhan, cach_lam, man_hinh } = check.chan_doan
  const close: Nut = { nhan: 'Đóng', id: 'ht-dong' }
  const dialog = BM.mo({
    tieuDe: check.noi_dung,
    phu: check.ma,
    rong: true,
    than: html`<dl class="k-facts mb-3">
        <dt>Mã kiểm tra</dt>
        <dd class="font-monospace">${check.ma}</dd>
        <dt>Điều kiện đạt</dt>
        <dd>${check.dieu_kien}</dd>
        <dt>Giá trị đo được</dt>
        <dd class="font-monospace">${check.gia_tri}</dd>
        <dt>Trạng thái</dt>
        <dd>${nhanQA(check.trang_thai)}</dd>
        <dt>Bộ phận phụ trách</dt>
        <dd>${check.phu_trach}</dd>
      </dl>
      <h3 class="h6">Nguyên nhân</h3>
      <p>${nguyen_nhan || 'Chưa có phân tích nguyên nhân cho mục kiểm tra này.'}</p>
      <h3 class="h6">Áp dụng cho kỳ này</h3>
      ${TP.ghiChu(check.khac_phuc, check.trang_thai === CHUA_DAT ? 'loi' : 'canh-bao')}
      <h3 class="h6">Các bước khắc phục</h3>
      ${
        cach_lam.length
          ? html`<ol class="mb-0">
              ${cach_lam.map((step) => html`<li>${step}</li>`)}
            </ol>`
          : html`<p class="mb-0">Chưa có hướng dẫn từng bước cho mục này.</p>`
      }`,
    nut: man_hinh ? [{ nhan: `Mở ${man_hinh}`, kieu: 'chinh', id: 'qa-di-toi' }, close] : [close],
  })
  dialog.querySelector('#qa-di-toi')?.addEventListener('click', () => {
    if (ctx.moManHinhTheoTen(man_hinh!)) BM.dong()
    else BM.thongBao(`Không tìm thấy màn hình "${man_hinh}".`, 'loi')
  })
}

export const kiemTraQA: ManHinh = {
  ve(ctx) {
    if (!ctx.ketQua) return TP.trong('Chưa có kết quả')
    const { tom_tat, danh_sach } = ctx.ketQua.qa
    const open = danh_sach.filter(({ trang_thai }) => trang_thai !== DAT).length
    return html`${
      open
        ? TP.ghiChu(
            html`Có <b>${open}</b> mục cần xử lý. Bấm vào ô trạng thái <b>CẢNH BÁO</b> hoặc <b>CHƯA ĐẠT</b> để xem
              nguyên nhân, các bước khắc phục và mở thẳng màn hình xử lý.`,
            'canh-bao',
          )
        : TP.ghiChu('Không còn mục nào phải xử lý.')
    }
    ${TP.hangSo(
      TP.oSo('Kết luận', nhanQA(tom_tat.ket_luan)),
      TP.oSo('Đạt', `${tom_tat.dat}/${tom_tat.tong_so}`, { mau: 'dat' }),
      TP.oSo('Cảnh báo', tom_tat.canh_bao, { mau: 'canh-bao' }),
      TP.oSo('Chưa đạt', tom_tat.khong_dat, { mau: tom_tat.khong_dat > 0 ? 'loi' : '' }),
    )}
    ${TP.the(
      'Danh mục kiểm tra tự động',
      TP.bang(
        [
          { nhan: 'Mã', ma: true, lay: (one) => one.ma },
          { nhan: 'Nội dung kiểm tra', lay: (one) => html`<b>${one.noi_dung}</b>` },
          { nhan: 'Điều kiện đạt', nho: true, lay: (one) => one.dieu_kien },
          { nhan: 'Giá trị đo được', so: true, ma: true, lay: (one) => one.gia_tri },
          {
            nhan: 'Trạng thái',
            lay: (one) =>
              one.trang_thai === DAT
                ? nhanQA(one.trang_thai)
                : html`<button
                    type="button"
                    class="btn btn-link"
                    data-qa=${one.ma}
                    title="Xem nguyên nhân và cách khắc phục"
                    @click=${() => moChanDoanQA(ctx, one)}
                  >
                    ${nhanQA(one.trang_thai)}
                  </button>`,
          },
          { nhan: 'Hành động khắc phục', nho: true, lay: (one) => one.khac_phuc },
          { nhan: 'Phụ trách', nho: true, lay: (one) => one.phu_trach },
        ],
        danh_sach,
        { cuon: false },
      ),
      { phu: 'Chạy lại sau mỗi lần tính', khit: true },
    )}`
  },
}
