// Goal and scope of the study: the period's boundary and parameters, the boundary's modules, and the process map.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { carbonApi } from '#nortanegreen/api/api'
import { tuyChonEngine } from '#nortanegreen/engine-input'
import { SCREENS } from '#nortanegreen/screen-titles'
import { forms } from '#nortanegreen/ui/form-kit'
import { parts } from '#nortanegreen/ui/parts'
import type { Screen, ScreenContext } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import { modules } from '#utils/modules'
import { DOUBLE_COUNTING_SCOPES, doubleCountingScope } from './period-forms'

/**
 * One way to save for both tables: a record at hand is updated, none means that a line is added.
 * The record goes along as `goc`, the state that the form showed, so that the write can tell what
 * this person changed from what others changed meanwhile. Errors are not caught here but go back
 * to the form that called.
 */
async function luu(
  ctx: ScreenContext,
  table: 'mo_dun' | 'cong_doan',
  record: { id: number } | undefined,
  fields: object,
) {
  // The period is named with the write because a write for a period that is no longer open is
  // refused.
  const owner = { du_an_id: ctx.duAnId }
  if (record) await carbonApi.ghi.sua(table, record.id, fields, { ...owner, goc: record })
  else await carbonApi.ghi.them(table, fields, owner)
}

/**
 * Adds or edits a module. The record comes from the list that `nap` put into the context; without
 * an id the lookup finds nothing, and the same form opens empty to add one.
 */
async function moFormMoDun(ctx: ScreenContext, id?: number) {
  const record = ctx.boundaryModules?.find((one) => one.id === id)
  // A new module is proposed as included, and its display order is the length of the list: with
  // three modules it gets 3, which puts it last when they count from 0.
  const saved = await forms.moForm({
    tieuDe: record ? 'Sửa mô-đun ranh giới' : 'Thêm mô-đun ranh giới',
    phu: record?.ma,
    truong: [
      {
        ma: 'ma',
        nhan: 'Mã mô-đun',
        batBuoc: true,
        giaTri: record?.ma,
        goiY: 'Quy ước thường dùng: M0, M1, M2… theo thứ tự vòng đời',
      },
      {
        ma: 'bao_gom',
        nhan: 'Trong ranh giới',
        kieu: 'select',
        giaTri: record?.bao_gom ?? '1',
        chon: [
          { gt: 1, nhan: 'CÓ – nằm trong phạm vi tính' },
          { gt: 0, nhan: 'KHÔNG – loại trừ, phải nêu lý do' },
        ],
      },
      { ma: 'mo_ta', nhan: 'Mô tả công đoạn', rongHet: true, giaTri: record?.mo_ta },
      {
        ma: 'ap_dung',
        nhan: 'Áp dụng cho',
        rongHet: true,
        giaTri: record?.ap_dung,
        goiY: 'Ví dụ: cả 7 sản phẩm, hoặc chỉ Zudor AD',
      },
      {
        ma: 'thu_tu',
        nhan: 'Thứ tự hiển thị',
        kieu: 'number',
        giaTri: record?.thu_tu ?? ctx.boundaryModules?.length ?? 0,
      },
    ],
    // The select hands its choice back as text, while the table below compares `bao_gom` with the
    // number 0. Stored as '0', an excluded module would be shown as included.
    luu: (values) => luu(ctx, 'mo_dun', record, { ...values, bao_gom: values.bao_gom === '1' ? 1 : 0 }),
  })
  // The table draws from the lists in the context, so it needs a new draw after a save. A form
  // that ends without saving leaves the screen alone.
  if (saved) await ctx.veLai()
}

/**
 * The counterpart of the module form for steps of the process map. A new step is proposed as the
 * number of stages plus one, so it counts from 1: four stages give 5. It is the count and not the
 * highest number, so steps 1, 2 and 5 give 4.
 */
async function moFormCongDoan(ctx: ScreenContext, id?: number) {
  const record = ctx.stages?.find((one) => one.id === id)
  const saved = await forms.moForm({
    tieuDe: record ? 'Sửa công đoạn' : 'Thêm công đoạn',
    phu: record?.ten,
    rong: true,
    truong: [
      {
        ma: 'buoc',
        nhan: 'Bước số',
        kieu: 'number',
        batBuoc: true,
        giaTri: record?.buoc ?? (ctx.stages?.length ?? 0) + 1,
      },
      { ma: 'ten', nhan: 'Tên công đoạn', batBuoc: true, giaTri: record?.ten },
      { ma: 'dau_vao', nhan: 'Đầu vào chính', rongHet: true, giaTri: record?.dau_vao },
      { ma: 'dau_ra', nhan: 'Đầu ra chính', rongHet: true, giaTri: record?.dau_ra },
      { ma: 'bieu_mau', nhan: 'Biểu mẫu / bằng chứng', giaTri: record?.bieu_mau },
      {
        ma: 'chu_du_lieu',
        nhan: 'Chủ dữ liệu',
        giaTri: record?.chu_du_lieu,
        goiY: 'Bộ phận chịu trách nhiệm số liệu của bước này',
      },
      { ma: 'ap_dung', nhan: 'Áp dụng cho', rongHet: true, giaTri: record?.ap_dung },
    ],
    // Unlike the module form, this one has no coded choice, so the values go on as they were
    // typed.
    luu: (values) => luu(ctx, 'cong_doan', record, values),
  })
  if (saved) await ctx.veLai()
}

/**
 * Deletes a module or a stage after a confirmation. The click handlers drop the promise with
 * `void`, so a failure has to be caught and told here; nobody further up would show it.
 */
async function xoaMuc(ctx: ScreenContext, table: 'mo_dun' | 'cong_doan', id: number, label: string) {
  const sure = await forms.xacNhan(
    `Xóa ${label}`,
    `Xóa ${label} này khỏi hồ sơ mục tiêu và phạm vi? Nội dung vẫn được lưu trong nhật ký nên dựng lại được nếu cần.`,
    { nhanDongY: 'Xóa', nguyHiem: true },
  )
  if (!sure) return
  try {
    await carbonApi.ghi.xoa(table, id, { du_an_id: ctx.duAnId })
    await ctx.veLai()
  } catch (error) {
    showToast(reasonOf(error), 'error')
  }
}

/** The form belongs to the screen of enterprises and periods. */
const suaKy = (ctx: ScreenContext, id: string, label: string) =>
  modules.MH_QT
    ? button(label, () => void modules.MH_QT?.suaKyHienTai(ctx), { look: 'btn btn-sm btn-outline-secondary', id })
    : nothing

/**
 * Anything falsy becomes a dash, the number 0 included. Figures for which 0 means something must
 * therefore come in as finished text, such as "0 kgCO₂e".
 */
const value = (name: string, shown: unknown) =>
  html`<dt>${name}</dt>
    <dd>${shown || '—'}</dd>`

/**
 * Builds the two cards above the tables from the period and its last result. Without a period it
 * draws nothing, and the tables still appear.
 */
function thongTinKy(ctx: ScreenContext) {
  const { duAn, ketQua } = ctx
  if (!duAn) return nothing
  // Shows the options with their defaults filled in instead of the period's raw fields: a period
  // with a threshold of 0 and no uncertainty of its own gives `nguong` 0 and `mac_dinh_pct` 20.
  const { bat_dinh, do_nhay } = tuyChonEngine(duAn)
  // The declared unit comes from the result and falls back to the period when there is none yet.
  // An unknown double-counting scope gets the label of DIA_DIEM. Land use change keeps two cases
  // apart: assessed without an amount reads as 0, not assessed says so in words.
  return html`${parts.the(
    'Mục tiêu và ranh giới',
    html`<dl class="k-facts">
      ${value('Kỳ báo cáo', `${duAn.ma} – ${duAn.ten}`)} ${value('Kỳ dữ liệu', duAn.ky_du_lieu)}
      ${value('Ranh giới hệ thống', duAn.ranh_gioi)} ${value('Loại công bố', ketQua?.meta.loai_cfp)}
      ${value('Đơn vị công bố', ketQua?.meta.don_vi_cong_bo ?? duAn.don_vi_cong_bo)}
    </dl>`,
    { hanhDong: suaKy(ctx, 'sua-du-an', 'Sửa kỳ báo cáo') },
  )}
  ${parts.the(
    'Tham số tính toán',
    html`<dl class="k-facts">
      ${value('Chống trùng số liệu', DOUBLE_COUNTING_SCOPES[doubleCountingScope(duAn)] ?? DOUBLE_COUNTING_SCOPES.DIA_DIEM)}
      ${value('Ngưỡng độ không đảm bảo', tools.pct(bat_dinh?.nguong, 0))}
      ${value('Bất định mặc định của hệ số', `${tools.so(bat_dinh?.mac_dinh_pct)}%`)}
      ${value('Biến động khi phân tích độ nhạy', `±${tools.pct(do_nhay?.bien_dong, 0)}`)}
      ${value(
        'Chuyển đổi sử dụng đất trực tiếp',
        duAn.dluc_da_danh_gia ? `${tools.so(duAn.dluc_kgco2e ?? 0)} kgCO₂e` : 'Chưa đánh giá',
      )}
    </dl>`,
    { hanhDong: suaKy(ctx, 'sua-tham-so', 'Sửa tham số') },
  )}`
}

/**
 * The edit and delete buttons of one row, shared by both tables. lit-html leaves out an attribute
 * whose value is `nothing`, so a module's buttons carry only the `md` attributes and a stage's
 * only the `cd` ones. The closing tag is split to keep white space from opening a gap between the
 * buttons.
 */
const hanhDong = (kind: 'md' | 'cd', id: number, edit: () => unknown, remove: () => unknown) =>
  html`<button
      type="button"
      class="btn btn-link"
      data-sua-md=${kind === 'md' ? id : nothing}
      data-sua-cd=${kind === 'cd' ? id : nothing}
      @click=${edit}
    >
      Sửa</button
    ><button
      type="button"
      class="btn btn-link text-danger"
      data-xoa-md=${kind === 'md' ? id : nothing}
      data-xoa-cd=${kind === 'cd' ? id : nothing}
      @click=${remove}
    >
      Xóa
    </button>`

const them = (id: string, label: string, press: () => unknown) =>
  html`<button type="button" class="btn btn-sm btn-outline-secondary" id=${id} @click=${press}>${label}</button>`

export const mucTieu: Screen = {
  async nap(ctx) {
    // The third promise has no result to take. It is awaited so that the other screen's module is
    // there before `ve` runs, since `suaKy` draws no button while `modules.MH_QT` is absent. If
    // one of the three fails, the lists in the context stay as they were.
    const [boundaryModules, stages] = await Promise.all([
      carbonApi.danhMuc.moDun(ctx.duAnId!),
      carbonApi.danhMuc.congDoan(ctx.duAnId!),
      ctx.loadScreen(SCREENS.quanTri),
    ])
    Object.assign(ctx, { boundaryModules, stages })
  },
  // Draws from the context alone, so `nap` must have filled it. Only the number 0 counts as
  // excluded, and an excluded module without a description is marked as lacking its reason. The
  // row buttons pass on the id and not the row, so a form looks up its record when it is pressed.
  ve: (ctx) =>
    html`${thongTinKy(ctx)}
    ${parts.the(
      'Mô-đun ranh giới',
      parts.bang(
        [
          { nhan: 'Mã', lay: (one) => html`<b>${one.ma}</b>` },
          {
            nhan: 'Trong ranh giới',
            lay: (one) => (one.bao_gom === 0 ? parts.nhan('Loại trừ', 'canh-bao') : parts.nhan('Bao gồm', 'dat')),
          },
          {
            nhan: 'Mô tả, lý do loại trừ',
            nho: true,
            lay: (one) => one.mo_ta || (one.bao_gom === 0 ? parts.nhan('Chưa nêu lý do', 'loi') : ''),
          },
          { nhan: 'Áp dụng cho', nho: true, lay: (one) => one.ap_dung },
          {
            nhan: '',
            cuoi: true,
            lay: ({ id }) =>
              hanhDong(
                'md',
                id,
                () => void moFormMoDun(ctx, id),
                () => void xoaMuc(ctx, 'mo_dun', id, 'mô-đun'),
              ),
          },
        ],
        ctx.boundaryModules,
        { cuon: false, trongText: 'Chưa khai báo mô-đun nào.' },
      ),
      {
        khit: true,
        hanhDong: html`${suaKy(ctx, 'sua-du-an-2', 'Sửa ranh giới')}
        ${them('them-md', 'Thêm mô-đun', () => void moFormMoDun(ctx))}`,
      },
    )}
    ${parts.the(
      'Bản đồ quá trình',
      parts.bang(
        [
          { nhan: 'Bước', so: true, lay: (one) => one.buoc },
          { nhan: 'Công đoạn', lay: (one) => html`<b>${one.ten}</b>` },
          { nhan: 'Đầu vào chính', nho: true, lay: (one) => one.dau_vao },
          { nhan: 'Đầu ra chính', nho: true, lay: (one) => one.dau_ra },
          { nhan: 'Biểu mẫu / bằng chứng', nho: true, lay: (one) => one.bieu_mau },
          { nhan: 'Chủ dữ liệu', nho: true, lay: (one) => one.chu_du_lieu },
          { nhan: 'Áp dụng cho', nho: true, lay: (one) => one.ap_dung },
          {
            nhan: '',
            cuoi: true,
            lay: ({ id }) =>
              hanhDong(
                'cd',
                id,
                () => void moFormCongDoan(ctx, id),
                () => void xoaMuc(ctx, 'cong_doan', id, 'công đoạn'),
              ),
          },
        ],
        ctx.stages,
        { cuon: false, trongText: 'Chưa khai báo công đoạn nào.' },
      ),
      { khit: true, hanhDong: them('them-cd', 'Thêm công đoạn', () => void moFormCongDoan(ctx)) },
    )}`,
}
