// The automatic checks of the last run, each with its diagnosis and the way to the screen where it is mended.
import { html } from 'lit-html'
import { WARNING, type Check, FAILED, PASSED } from '#nortanegreen/engine/checks'
import { forms, type FormButton } from '#nortanegreen/ui/form-kit'
import { type Tone, parts } from '#nortanegreen/ui/parts'
import type { Screen, ScreenContext } from '#nortanegreen/ui/screen'

/**
 * The tones of the three exact states. checkBadge looks here first; a longer conclusion is not a
 * key, so it is searched for the words instead, failure before warning, and a text that holds both
 * gets the tone of a failure.
 */
const KINDS: Record<string, Tone> = { [PASSED]: 'dat', [WARNING]: 'canh-bao', [FAILED]: 'loi' }
/** A check's state, or the conclusion over all. */
export const checkBadge = (state: string) =>
  parts.nhan(state, KINDS[state] ?? (state.includes(FAILED) ? 'loi' : state.includes(WARNING) ? 'canh-bao' : 'dat'))

/**
 * Opens the dialog for one check. Cause and steps may be empty and are then replaced by a sentence
 * saying so, so that no heading stands above nothing.
 */
export function moChanDoanQA(ctx: ScreenContext, check: Check) {
  const { nguyen_nhan, cach_lam, man_hinh } = check.chan_doan
  const close: FormButton = { nhan: 'Đóng', id: 'ht-dong' }
  // The button that leads to another screen is offered only if the diagnosis names one; otherwise
  // closing is the only choice. The remedy has the tone of an error for a failed check and of a
  // warning for the others.
  const dialog = forms.mo({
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
        <dd>${checkBadge(check.trang_thai)}</dd>
        <dt>Bộ phận phụ trách</dt>
        <dd>${check.phu_trach}</dd>
      </dl>
      <h3 class="h6">Nguyên nhân</h3>
      <p>${nguyen_nhan || 'Chưa có phân tích nguyên nhân cho mục kiểm tra này.'}</p>
      <h3 class="h6">Áp dụng cho kỳ này</h3>
      ${parts.ghiChu(check.khac_phuc, check.trang_thai === FAILED ? 'loi' : 'canh-bao')}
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
  // Without a named screen the button does not exist, hence the optional call. For the same reason
  // man_hinh is surely filled once the listener runs.
  dialog.querySelector('#qa-di-toi')?.addEventListener('click', () => {
    // The answer tells whether a screen of that title was found. Only then does the dialog close;
    // otherwise it stays open with a message, and the steps can still be read.
    if (ctx.moManHinhTheoTen(man_hinh!)) forms.dong()
    else forms.thongBao(`Không tìm thấy màn hình "${man_hinh}".`, 'loi')
  })
}

/**
 * Takes the context as a whole, not just the result, because the buttons in the table pass it on
 * to the diagnosis, which needs it to change screens.
 */
export const kiemTraQA: Screen = {
  ve(ctx) {
    if (!ctx.ketQua) return parts.trong('Chưa có kết quả')
    const { tom_tat, danh_sach } = ctx.ketQua.qa
    // Warnings count as open too: two warnings and one failure make 3. This number decides between
    // the two notes at the top, whereas the tiles show the engine's own summary.
    const open = danh_sach.filter(({ trang_thai }) => trang_thai !== PASSED).length
    // Only a check that has not passed gets a button around its badge, so a passed one cannot open
    // a diagnosis. The data-qa attribute carries the check's code, which tells the buttons apart.
    return html`${
      open
        ? parts.ghiChu(
            html`Có <b>${open}</b> mục cần xử lý. Bấm vào ô trạng thái <b>CẢNH BÁO</b> hoặc <b>CHƯA ĐẠT</b> để xem
              nguyên nhân, các bước khắc phục và mở thẳng màn hình xử lý.`,
            'canh-bao',
          )
        : parts.ghiChu('Không còn mục nào phải xử lý.')
    }
    ${parts.tileRow(
      parts.oSo('Kết luận', checkBadge(tom_tat.ket_luan)),
      parts.oSo('Đạt', `${tom_tat.dat}/${tom_tat.tong_so}`, { mau: 'dat' }),
      parts.oSo('Cảnh báo', tom_tat.canh_bao, { mau: 'canh-bao' }),
      parts.oSo('Chưa đạt', tom_tat.khong_dat, { mau: tom_tat.khong_dat > 0 ? 'loi' : '' }),
    )}
    ${parts.the(
      'Danh mục kiểm tra tự động',
      parts.bang(
        [
          { nhan: 'Mã', ma: true, lay: (one) => one.ma },
          { nhan: 'Nội dung kiểm tra', lay: (one) => html`<b>${one.noi_dung}</b>` },
          { nhan: 'Điều kiện đạt', nho: true, lay: (one) => one.dieu_kien },
          { nhan: 'Giá trị đo được', so: true, ma: true, lay: (one) => one.gia_tri },
          {
            nhan: 'Trạng thái',
            lay: (one) =>
              one.trang_thai === PASSED
                ? checkBadge(one.trang_thai)
                : html`<button
                    type="button"
                    class="btn btn-link"
                    data-qa=${one.ma}
                    title="Xem nguyên nhân và cách khắc phục"
                    @click=${() => moChanDoanQA(ctx, one)}
                  >
                    ${checkBadge(one.trang_thai)}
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
