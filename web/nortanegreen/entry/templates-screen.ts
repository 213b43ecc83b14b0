// Entry templates: which slice of the inventory each data owner fills in, and how far it is.
import { html } from 'lit-html'
import { button } from '#components/button'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import type { EntryTemplate } from '#records/carbon'
import { carbonApi } from '#nortanegreen/api/api'
import type { TemplateSummary } from '#nortanegreen/api/contract'
import { LAYER_LABELS } from '#nortanegreen/inventory/layer-labels'
import { optionsOf } from '#nortanegreen/ui/choices'
import { forms } from '#nortanegreen/ui/form-kit'
import { parts } from '#nortanegreen/ui/parts'
import type { Screen, ScreenContext } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import { publish } from '#utils/modules'
import { moNhapSoLieu } from './entry-grid'

/**
 * Serves both as the options of the form and as the labels of the table. The table shows a dash
 * for a frequency that is empty or not listed here.
 */
const NHAN_TAN_SUAT: Record<string, string> = { THANG: 'Tháng', QUY: 'Quý', NAM: 'Năm' }

/**
 * Serves both adding and editing. Whether a template was found under the id decides the title, the
 * initial values and, on saving, which of the two calls is made.
 */
export async function moFormBieuMau(ctx: ScreenContext, id?: number) {
  const template = ctx.templates?.find((one) => one.id === id)
  // Held from the start, so that groups are read from and the template is saved to the period for
  // which the form was opened.
  const period = ctx.duAnId!
  let groups: string[]
  try {
    // The answer holds lists of groups under several keys. They become one sorted list of
    // suggestions without repeats: { a: ['Gas', 'Dien'], b: ['Dien'] } gives ['Dien', 'Gas'].
    groups = [...new Set(Object.values(await carbonApi.bieuMau.nhomCoSan(period)).flat())].sort()
  } catch (error) {
    // Without the list of groups the form does not open at all; the reason appears as a toast.
    return showToast(reasonOf(error), 'error')
  }
  // The exact text that the group field starts with, null when the template has no groups. Saving
  // compares against it to tell whether the field was touched, so both places must use this same
  // value.
  const shownGroups = template?.nhom.join(', ') || null
  const saved = await forms.moForm({
    tieuDe: template ? 'Sửa biểu mẫu' : 'Thêm biểu mẫu thu thập',
    phu: template?.ma,
    rong: true,
    truong: [
      {
        ma: 'ma',
        nhan: 'Mã biểu mẫu',
        batBuoc: true,
        giaTri: template?.ma,
        goiY: 'Dùng mã của đơn vị tư vấn, ví dụ BM-CFP-NT-03',
      },
      { ma: 'ten', nhan: 'Nội dung thu thập', batBuoc: true, giaTri: template?.ten },
      {
        ma: 'lop',
        nhan: 'Lớp dữ liệu',
        kieu: 'select',
        batBuoc: true,
        giaTri: template?.lop[0],
        chon: optionsOf(LAYER_LABELS),
        goiY: 'Muốn gộp nhiều lớp thì sửa trực tiếp trong cơ sở dữ liệu',
      },
      {
        ma: 'ky_thu_thap',
        nhan: 'Tần suất thu thập',
        kieu: 'select',
        giaTri: template?.ky_thu_thap,
        chon: [{ gt: '', nhan: '— chưa xác định —' }, ...optionsOf(NHAN_TAN_SUAT)],
      },
      {
        ma: 'nhom',
        nhan: 'Nhóm dữ liệu',
        rongHet: true,
        giaTri: shownGroups,
        danhSach: groups,
        goiY: 'Nhiều nhóm cách nhau bằng dấu phẩy. Để trống nghĩa là mọi nhóm của lớp.',
      },
      {
        ma: 'evidence_ma',
        nhan: 'Mã bằng chứng',
        giaTri: template?.evidence_ma,
        goiY: 'Mã EV-xx trong ma trận bằng chứng',
      },
      { ma: 'chu_du_lieu', nhan: 'Chủ dữ liệu', giaTri: template?.chu_du_lieu },
      {
        ma: 'chung_tu',
        nhan: 'Chứng từ đối chiếu',
        rongHet: true,
        giaTri: template?.chung_tu,
        goiY: 'Tổ chức thẩm tra sẽ xin đúng những chứng từ này khi lấy mẫu',
      },
      { ma: 'mo_ta', nhan: 'Mô tả', kieu: 'textarea', rongHet: true, giaTri: template?.mo_ta },
      {
        ma: 'thu_tu',
        nhan: 'Thứ tự hiển thị',
        kieu: 'number',
        giaTri: template ? template.thu_tu : (ctx.templates?.length ?? 0),
      },
    ],
    async luu(values) {
      const typed = String(values.nhom ?? '')
      // An untouched group field gives back the stored list. Splitting it again would break a
      // group named "Dầu, mỡ" into two. Changed text is split at commas, trimmed and stripped of
      // empty parts, so "Gas, , Than " becomes ['Gas', 'Than'], and an empty field becomes an
      // empty list, which stands for all groups of the layer.
      const fields = {
        ...values,
        lop: [String(values.lop)],
        // A group's own name may have a comma.
        nhom:
          template && values.nhom === shownGroups
            ? template.nhom
            : typed
                .split(',')
                .map((name) => name.trim())
                .filter(Boolean),
      } as Partial<EntryTemplate>
      // An edit also sends the template as it was when the form opened, next to the new fields, so
      // that the two can be told apart on the other side.
      if (template) await carbonApi.bieuMau.sua(template.id, fields, { du_an_id: period, goc: template })
      else await carbonApi.bieuMau.them(period, fields)
    },
  })
  // A form closed without saving changes nothing, so the list is not loaded again.
  if (saved) await ctx.veLai()
}

async function napChuan(ctx: ScreenContext) {
  try {
    // A count of 0 is no failure: it means that there was nothing left to add, and the message
    // says so.
    const { da_them } = await ctx.whileBusy(() => carbonApi.bieuMau.napChuan(ctx.duAnId!))
    showToast(da_them ? `Đã thêm ${da_them} biểu mẫu.` : 'Kỳ này đã có đủ bộ biểu mẫu chuẩn.', 'success')
  } catch (error) {
    showToast(reasonOf(error), 'error')
  }
  // Runs after a failure too, so the list shows what the server holds in either case.
  await ctx.veLai()
}

/**
 * The rate is a fraction from 0 to 1: 0.25 makes the bar 25% wide. The bar is hidden from screen
 * readers because the text beside it already gives the counts and the percentage.
 */
const tienDo = (one: TemplateSummary) =>
  html`<span class="text-nowrap">${one.so_dong_da_nhap}/${one.so_dong} · ${tools.pct(one.ty_le_hoan_thanh, 0)}</span>
    <div class="progress" style="height:.4rem;min-width:6rem" aria-hidden="true">
      <div class="progress-bar" style="width:${one.ty_le_hoan_thanh * 100}%"></div>
    </div>`

export const bieuMau: Screen = {
  async nap(ctx) {
    // The form looks templates up in this list by their id and takes its length as the order
    // number of a new one, so it has to be loaded before the form is opened.
    ctx.templates = await carbonApi.bieuMau.danhSach(ctx.duAnId!)
  },
  ve(ctx) {
    const templates = ctx.templates ?? []
    return parts.the(
      'Biểu mẫu thu thập số liệu',
      parts.bang(
        [
          { nhan: 'Mã', lay: (one) => html`<b class="text-nowrap">${one.ma}</b>` },
          { nhan: 'Nội dung thu thập', lay: (one) => one.ten },
          { nhan: 'Đã nhập', lay: tienDo },
          {
            nhan: 'Thiếu EF',
            so: true,
            // A count above zero becomes a warning badge; zero stays a plain figure.
            lay: (one) => (one.so_dong_thieu_ef ? parts.nhan(one.so_dong_thieu_ef, 'canh-bao') : 0),
          },
          {
            nhan: 'Lớp dữ liệu',
            nho: true,
            // A layer without a label is shown by its code. The groups follow on a line of their
            // own, which is left out when there are none.
            lay: (one) => [
              one.lop.map((layer) => LAYER_LABELS[layer] ?? layer).join(', '),
              one.nhom.length ? html`<small class="d-block">${one.nhom.join(', ')}</small>` : '',
            ],
          },
          { nhan: 'Tần suất', lay: (one) => NHAN_TAN_SUAT[one.ky_thu_thap ?? ''] ?? '—' },
          { nhan: 'Chủ dữ liệu', nho: true, lay: (one) => one.chu_du_lieu || '—' },
          {
            nhan: '',
            cuoi: true,
            // The buttons pass on the id rather than the row, and the edit form finds the template
            // in ctx.templates at the time of the click.
            lay: ({ id }) =>
              html`<button
                  type="button"
                  class="btn btn-link"
                  data-mo-bm=${id}
                  @click=${() => void moNhapSoLieu(ctx, id)}
                >
                  Nhập số liệu</button
                ><button
                  type="button"
                  class="btn btn-link"
                  data-sua-bm=${id}
                  @click=${() => void moFormBieuMau(ctx, id)}
                >
                  Sửa
                </button>`,
          },
        ],
        templates,
        { trongText: 'Chưa có biểu mẫu. Thêm bộ chuẩn để bắt đầu, hoặc tự thêm từng biểu mẫu.' },
      ),
      {
        phu: `${templates.length} biểu mẫu`,
        khit: true,
        hanhDong: [
          button('Thêm bộ biểu mẫu chuẩn', () => void napChuan(ctx), {
            look: 'btn btn-sm btn-outline-secondary',
            id: 'nap-bm-chuan',
          }),
          button('Thêm biểu mẫu', () => void moFormBieuMau(ctx), { look: 'btn btn-sm btn-primary', id: 'them-bm' }),
        ],
      },
    )
  },
}

// Happens on loading. The layer labels go out under the name NHAN_LOP, as the same object that the
// table above uses.
publish({ MH_BM: { bieuMau, NHAN_LOP: LAYER_LABELS } })
