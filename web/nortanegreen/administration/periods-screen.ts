// Enterprises and their reporting periods: adding, changing, opening, copying and deleting them.
import { html } from 'lit-html'
import { button, type ButtonOptions } from '#components/button'
import type { CarbonEnterprise, CarbonPeriod } from '#records/carbon'
import { carbonApi } from '#nortanegreen/api/api'
import { deleteRecord } from '#nortanegreen/inventory/records'
import { PERIOD_STATES, REFUSALS } from '#nortanegreen/rights'
import { parts } from '#nortanegreen/ui/parts'
import { addToModule, type Screen, type ScreenContext } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import { openEnterpriseForm, openPeriodForm, openCopyForm, suaKyHienTai } from './period-forms'

/**
 * Serves adding too, when no record is given. As with the other forms here, the lists are loaded
 * again only if something was saved.
 */
async function suaDoanhNghiep(ctx: ScreenContext, record?: CarbonEnterprise) {
  if (await openEnterpriseForm(record)) await ctx.napLaiDuAn(false)
}

/** The open period is computed anew: its settings may have changed. */
async function suaKy(ctx: ScreenContext, period: CarbonPeriod) {
  // The open period goes through suaKyHienTai, which fetches it once more before the form opens
  // and then reloads the open project. For any other period the row of the list is enough, and the
  // open project is not computed again.
  if (period.id === ctx.duAnId) await suaKyHienTai(ctx)
  else if (await openPeriodForm(period)) await ctx.napLaiDuAn(false)
}
/**
 * With null for the period the form adds one, and the id of the enterprise is stored as its owner.
 */
async function themKy(ctx: ScreenContext, enterprise: number) {
  if (await openPeriodForm(null, enterprise)) await ctx.napLaiDuAn(false)
}
async function nhanBanKy(ctx: ScreenContext, period: CarbonPeriod) {
  if (await openCopyForm(period)) await ctx.napLaiDuAn(false)
}

/**
 * The question is handed over as a function, so the LCI lines are counted when the question is
 * wanted and not for every row drawn. After the deletion napLaiDuAn gets true only if the deleted
 * period was the open one, since only then does the screen stand on something that no longer
 * exists.
 */
const xoaKy = (ctx: ScreenContext, { id, ma }: CarbonPeriod) =>
  deleteRecord(
    ctx,
    'du_an',
    id,
    async () => ({
      tieuDe: 'Xóa kỳ báo cáo',
      noiDung: html`Xóa vĩnh viễn kỳ <b>${ma}</b> cùng ${tools.so((await carbonApi.danhMuc.lci(id)).length)} dòng LCI,
        danh mục sản phẩm, địa điểm, bằng chứng và toàn bộ lịch sử tính của kỳ này? Thao tác không hoàn tác được.`,
      nhanDongY: 'Xóa vĩnh viễn',
    }),
    () => ctx.napLaiDuAn(id === ctx.duAnId),
  )

/**
 * Names only the two states that stand out; a period in any other state gets the tone 'mo'. The
 * literal types kept by "as const" let the values pass as tones.
 */
const STATES = { DA_THAM_TRA: 'dat', KHOA: 'tin' } as const

export const quanTri: Screen = {
  async nap(ctx) {
    // The lists don't depend on each other and are fetched together. If one fails, ctx keeps both
    // earlier lists, so periods are never shown beside enterprises of another load.
    const [enterprises, periods] = await Promise.all([carbonApi.doanhNghiep.danhSach(), carbonApi.duAn.danhSach()])
    Object.assign(ctx, { enterprises, periods })
  },
  // The defaults let the screen draw before nap has filled ctx: both tables then show their text
  // for an empty list. The periods table looks up each enterprise by id in the other list and
  // shows a dash where none fits.
  ve(ctx) {
    const { enterprises = [], periods = [] } = ctx
    // The options given are spread last and so win over the defaults. That is how the delete
    // button gets its red look and the button for adding an enterprise its primary one.
    const action = (label: string, press: () => unknown, how: ButtonOptions & { quanTri?: boolean } = {}) => {
      // Buttons marked quanTri stay visible to people without the right but can't be pressed, and
      // their title tells why. Buttons without the mark, such as opening or copying a period, are
      // not limited here.
      const disabled = !!how.quanTri && !ctx.coQuyen('quan_tri')
      return button(label, press, { look: 'btn btn-link', disabled, title: disabled ? REFUSALS.quan_tri : '', ...how })
    }
    return html`${parts.ghiChu(
      'Một doanh nghiệp có nhiều kỳ báo cáo. Thư viện hệ số phát thải dùng chung ở mức doanh nghiệp nên tái sử dụng được giữa các kỳ; dữ liệu LCI, sản phẩm và địa điểm thì tách riêng theo từng kỳ.',
    )}
    ${parts.the(
      'Doanh nghiệp',
      parts.bang(
        [
          { nhan: 'Mã', lay: (one) => html`<b>${one.ma}</b>` },
          { nhan: 'Tên doanh nghiệp', lay: (one) => one.ten },
          { nhan: 'Mã số thuế', lay: (one) => one.ma_so_thue || '—' },
          { nhan: 'Người liên hệ', lay: (one) => one.nguoi_lien_he || '—' },
          { nhan: 'Số kỳ', so: true, lay: (one) => tools.so(one.so_du_an) },
          {
            nhan: '',
            cuoi: true,
            lay: (one) =>
              html`${action('Sửa', () => void suaDoanhNghiep(ctx, one), { quanTri: true })}${action(
                'Thêm kỳ',
                () => void themKy(ctx, one.id),
              )}`,
          },
        ],
        enterprises,
        { cuon: false, trongText: 'Chưa có doanh nghiệp nào.' },
      ),
      {
        phu: `${enterprises.length} đơn vị`,
        khit: true,
        hanhDong: action('Thêm doanh nghiệp', () => void suaDoanhNghiep(ctx), {
          look: 'btn btn-sm btn-primary',
          id: 'them-dn',
          quanTri: true,
        }),
      },
    )}
    ${parts.the(
      'Kỳ báo cáo',
      parts.bang(
        [
          {
            nhan: 'Mã kỳ',
            lay: (one) => html`<b>${one.ma}</b> ${one.id === ctx.duAnId ? parts.nhan('đang mở', 'dat') : ''}`,
          },
          {
            nhan: 'Doanh nghiệp',
            lay: (one) => enterprises.find(({ id }) => id === one.doanh_nghiep_id)?.ten || '—',
          },
          { nhan: 'Tên nghiên cứu', lay: (one) => one.ten },
          { nhan: 'Kỳ dữ liệu', lay: (one) => one.ky_du_lieu || '—' },
          { nhan: 'Ranh giới', nho: true, lay: (one) => one.ranh_gioi?.slice(0, 40) || '—' },
          {
            nhan: 'Trạng thái',
            lay: ({ trang_thai }) =>
              trang_thai
                ? parts.nhan(PERIOD_STATES[trang_thai] ?? trang_thai, STATES[trang_thai as keyof typeof STATES] ?? 'mo')
                : '—',
          },
          { nhan: 'Tạo lúc', nho: true, lay: (one) => tools.ngay(one.tao_luc) },
          {
            nhan: '',
            cuoi: true,
            lay: (one) =>
              // An administrator opens a locked period again through the button with this id.
              html`${action('Mở', () => void ctx.chonDuAn(one.id))}${action('Sửa', () => void suaKy(ctx, one), {
                id: one.id === ctx.duAnId ? 'sua-du-an' : undefined,
              })}${action('Nhân bản', () => void nhanBanKy(ctx, one))}${action('Xóa', () => void xoaKy(ctx, one), {
                look: 'btn btn-link text-danger',
                quanTri: true,
              })}`,
          },
        ],
        periods,
        { cuon: false, trongText: 'Chưa có kỳ báo cáo nào.' },
      ),
      { phu: `${periods.length} kỳ`, khit: true },
    )}`
  },
}

/**
 * Kept in a constant so that the declaration below can take its type from it with typeof.
 */
const MH_QT = { quanTri, suaKyHienTai }
addToModule('MH_QT', MH_QT)
/**
 * Adds MH_QT to the Modules interface by declaration merging. It exists for the type checker
 * alone; the value itself is put in place by addToModule.
 */
declare module '#utils/modules' {
  interface Modules {
    MH_QT: typeof MH_QT
  }
}
