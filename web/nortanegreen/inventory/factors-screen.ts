// The enterprise's library of emission factors, and the period's factors that were derived from several others.
import { html } from 'lit-html'
import { button } from '#components/button'
import { askOnce } from '#components/dialog'
import { redraw, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { unroll } from '#components/tables/unroll'
import { carbonApi } from '#nortanegreen/api/api'
import { meansSame } from '#nortanegreen/engine/emission-factors'
import type { FieldGroup } from '#nortanegreen/ui/form-kit'
import { forms } from '#nortanegreen/ui/form-kit'
import { type TableColumn, parts } from '#nortanegreen/ui/parts'
import type { Screen, ScreenContext } from '#nortanegreen/ui/screen'
import { type CsvColumn, tools } from '#nortanegreen/ui/tools'
import { veHeSoDanXuat } from './derived-factors'
import { askIfFarOff, deleteRecord } from './records'

/**
 * Taken from what the API call resolves to, so the form fields, table columns and CSV columns
 * below follow that call's return type at compile time.
 */
type Factor = Awaited<ReturnType<typeof carbonApi.danhMuc.heSo>>[number]

const CAP_DQI = [
  'A1 – cơ quan có thẩm quyền',
  'A2 – nguồn chính phủ',
  'B – cơ sở dữ liệu thương mại',
  'C – hồ sơ nội bộ',
]

/**
 * Without a factor the fields start blank, except GWP100 and DANG_DUNG, which also fill in for an
 * existing factor that lacks them. The library serves just to suggest categories: flatMap turns a
 * null or empty danh_muc into nothing, and the Set drops repeats before sorting.
 */
const groups = (library: readonly Factor[], factor?: Factor): FieldGroup[] => [
  {
    tieuDe: 'Nhận dạng',
    truong: [
      {
        ma: 'ma',
        nhan: 'Mã hệ số',
        batBuoc: true,
        giaTri: factor?.ma,
        goiY: 'Tiền tố quyết định phạm vi: EF-FUEL → Scope 1, EF-ENE → Scope 2, EF-BIO → sinh học, còn lại Scope 3',
      },
      { ma: 'nguon_phat_thai', nhan: 'Nguồn phát thải', batBuoc: true, giaTri: factor?.nguon_phat_thai },
      {
        ma: 'danh_muc',
        nhan: 'Danh mục',
        giaTri: factor?.danh_muc,
        danhSach: [...new Set(library.flatMap(({ danh_muc }) => danh_muc || []))].sort(),
        goiY: 'Danh mục Logic, Tham số và Kịch bản không được cộng vào CFP',
      },
      { ma: 'phan_loai', nhan: 'Phân loại dữ liệu', giaTri: factor?.phan_loai },
    ],
  },
  {
    tieuDe: 'Giá trị',
    truong: [
      {
        ma: 'gia_tri',
        nhan: 'Giá trị hệ số',
        kieu: 'number',
        giaTri: factor?.gia_tri,
        goiY: 'Để trống nếu chưa có — dòng dùng mã này sẽ bị loại khỏi CFP, không tính là 0',
      },
      {
        ma: 'don_vi',
        nhan: 'Đơn vị mẫu số',
        batBuoc: true,
        giaTri: factor?.don_vi,
        goiY: 'Phải trùng đơn vị ghi trên dòng LCI',
      },
      {
        ma: 'gwp',
        nhan: 'Phiên bản GWP',
        giaTri: factor?.gwp || 'GWP100',
        danhSach: ['GWP100', 'GWP20'],
      },
      {
        ma: 'bat_dinh_pct',
        nhan: 'Độ không đảm bảo (%)',
        kieu: 'number',
        min: 0,
        giaTri: factor?.bat_dinh_pct,
        goiY: 'Để trống thì dùng mức mặc định của kỳ báo cáo',
      },
    ],
  },
  {
    tieuDe: 'Nguồn gốc và chất lượng',
    truong: [
      { ma: 'nguon_url', nhan: 'Đường dẫn nguồn', rongHet: true, giaTri: factor?.nguon_url },
      { ma: 'phien_ban', nhan: 'Năm / phiên bản', giaTri: factor?.phien_ban },
      {
        ma: 'cap_dqi',
        nhan: 'Cấp DQI',
        giaTri: factor?.cap_dqi,
        danhSach: CAP_DQI,
        goiY: 'Dùng để suy điểm chất lượng khi chưa chấm thủ công',
      },
      { ma: 'pham_vi_dia_ly', nhan: 'Phạm vi địa lý', giaTri: factor?.pham_vi_dia_ly },
      { ma: 'ranh_gioi', nhan: 'Ranh giới hệ số', giaTri: factor?.ranh_gioi },
      { ma: 'trang_thai', nhan: 'Trạng thái', giaTri: factor?.trang_thai || 'DANG_DUNG' },
      { ma: 'ngay_ra_soat', nhan: 'Ngày rà soát', giaTri: factor?.ngay_ra_soat },
      {
        ma: 'ghi_chu_ap_dung',
        nhan: 'Ghi chú áp dụng',
        kieu: 'textarea',
        rongHet: true,
        giaTri: factor?.ghi_chu_ap_dung,
        goiY: 'Ghi rõ điều kiện áp dụng và giới hạn — nội dung tổ chức thẩm tra sẽ đọc',
      },
    ],
  },
]

/**
 * A null id opens a blank form. An id that is not in ctx.factors ends silently, so a stale row
 * cannot turn into a new record. The path is field check, questions, write, then recalculation.
 */
export async function moFormEF(ctx: ScreenContext, id: number | null) {
  const factor = ctx.factors?.find((one) => one.id === id)
  if (id !== null && !factor) return
  const enterprise = ctx.duAn?.doanh_nghiep_id
  // Two values for one code and unit leave open which is meant, and take all its lines out of the footprint.
  const twin = ({ ma, don_vi, gia_tri }: Record<string, unknown>) =>
    gia_tri != null &&
    !(factor && factor.gia_tri === gia_tri && meansSame(factor, { ma, don_vi })) &&
    ctx.factors?.some(
      (one) => one.id !== id && one.gia_tri != null && one.gia_tri !== gia_tri && meansSame(one, { ma, don_vi }),
    )
  // Created once per opening and handed to both kinds of question in luu, so repeated attempts to
  // save this form pass the same object while another opening passes a different one.
  const form = {}
  /** Lines find their factor by code and unit: kilowatt hours with a factor for megawatt hours count for nothing. */
  async function askForLines(values: Record<string, unknown>) {
    // A new factor has no lines yet that could lose it, and an edit that keeps code and unit
    // leaves the existing matches as they were.
    if (!factor || meansSame(factor, values)) return
    // If another factor with a value still answers to the old code and unit, the lines find that
    // one, so there is nothing to warn about.
    if (ctx.factors?.some((one) => one.id !== id && one.gia_tri != null && meansSame(one, factor))) return
    // Asked from the API at the moment of saving rather than taken from ctx, so the number in the
    // question reflects the lines as they are stored then.
    const lines = await carbonApi.danhMuc.lci(ctx.duAnId!)
    // Uses the same comparison as the rest of the form, not plain equality: a line in kwh counts
    // for a factor in kWh.
    const count = lines.filter(({ ef_code, don_vi }) => meansSame({ ma: ef_code, don_vi }, factor)).length
    const lost = `${count} dòng LCI trong kỳ này dùng ${factor.ma} theo ${factor.don_vi} và sẽ bị loại khỏi CFP`
    // With a count of 0 no question appears. Declining throws, which leaves luu before either
    // write is reached.
    if (count && !(await askOnce([lost], form))) throw new Error('Xem lại mã và đơn vị của hệ số.')
  }
  const saved = await forms.moForm({
    tieuDe: factor ? 'Sửa hệ số phát thải' : 'Thêm hệ số phát thải',
    phu: factor?.ma,
    rong: true,
    nhomTruong: groups(ctx.factors ?? [], factor),
    // A falsy result lets the form through; a string is the problem to show. Say EF-X per kg is
    // stored twice, with 1 and with 2. Editing the first one's note passes, because its own code,
    // unit and value are unchanged. Changing its 1 to 3 is refused, since 2 still stands beside
    // it; changing it to 2 passes, as the two then agree.
    kiemTra: (values) =>
      twin(values) &&
      `Mã ${String(values.ma)} với đơn vị ${String(values.don_vi)} đã có giá trị khác trong thư viện: sửa hệ số đó, hoặc đặt mã mới.`,
    async luu(values) {
      await askForLines(values)
      // Old and new values can be compared only while the unit stays the same: 0.6 per kWh and 600
      // per MWh are the same factor, yet the bare numbers lie a thousandfold apart.
      if (factor && factor.don_vi === values.don_vi)
        await askIfFarOff('Giá trị hệ số', factor.gia_tri, values.gia_tri, `kgCO₂e/${factor.don_vi}`, form)
      // Passes along the record as it was when the form opened, next to the new values. A new
      // factor is filed under the enterprise of the current project instead.
      if (factor) await carbonApi.ghi.sua('he_so_phat_thai', factor.id, values, { goc: factor })
      else await carbonApi.ghi.them('he_so_phat_thai', values, { doanh_nghiep_id: enterprise })
    },
  })
  // Factors feed the footprint, so a save must be followed by a recalculation; a form closed
  // without saving skips it.
  if (saved) await ctx.tinhLai(false)
}

export async function xoaEF(ctx: ScreenContext, id: number) {
  const factor = ctx.factors?.find((one) => one.id === id)
  if (!factor) return
  // The wording is built inside a callback, so the lines are fetched and counted when deleteRecord
  // asks for the question.
  await deleteRecord(ctx, 'he_so_phat_thai', id, async () => {
    // A remaining factor without a value does not qualify, because lines could not be computed
    // with it.
    const left = ctx.factors?.some((one) => one.id !== id && one.gia_tri != null && meansSame(one, factor))
    const count = (await carbonApi.danhMuc.lci(ctx.duAnId!)).filter(({ ef_code }) => ef_code === factor.ma).length
    // The remaining factor is tested first: lines that can fall back on it change their result but
    // stay in the footprint, which calls for a different warning than lines that drop out.
    const used = left
      ? ` ${count} dòng LCI trong kỳ này dùng mã đó và sẽ tính theo hệ số cùng mã, cùng đơn vị còn lại.`
      : count
        ? ` ${count} dòng LCI trong kỳ này đang dùng mã đó và sẽ bị loại khỏi CFP.`
        : ' Không có dòng LCI nào trong kỳ này đang dùng.'
    return {
      tieuDe: 'Xóa hệ số phát thải',
      noiDung: `Xóa ${factor.ma} khỏi thư viện của doanh nghiệp?${used}`,
      nhanDongY: 'Xóa hệ số',
    }
  })
}

/** What passed through each factor in the last result, in kgCO2e. */
function phatThaiTheoMa({ ketQua }: ScreenContext) {
  // Keyed by factor code. Two counted lines of 10 and 5 under one code give 15.
  const sums = new Map<string, number>()
  // Before there is a result the loop has nothing to run over and the map stays empty, so the
  // screen shows the factors as unused.
  for (const { duoc_tinh, ef_code, phat_thai } of ketQua?.vet_kiem_toan ?? [])
    if (duoc_tinh && ef_code) sums.set(ef_code, (sums.get(ef_code) ?? 0) + phat_thai)
  // A code is present once a counted line used it, even if its sum is 0. Callers therefore test
  // with has, not with the amount.
  return sums
}

/**
 * Shows the version as the link text when there is a usable address, and as grey text otherwise,
 * with a fallback wording for a missing version in both cases.
 */
function nguon({ nguon_url, phien_ban }: Factor) {
  const address = nguon_url?.trim() ?? ''
  // Free text or an address in another scheme does not become a link. The test ignores case and
  // relies on the trim above, since the pattern is anchored at the start.
  return /^https?:\/\//i.test(address)
    ? html`<a class="btn btn-link px-0" href=${address} target="_blank" rel="noopener noreferrer"
        >${phien_ban || 'liên kết'}</a
      >`
    : html`<span class="text-secondary">${phien_ban || 'chưa ghi nguồn'}</span>`
}

/**
 * Built anew for each drawing, because the emission column closes over the usage map and the edit
 * column over ctx.
 */
const columns = (ctx: ScreenContext, usage: Map<string, number>): TableColumn<Factor>[] => [
  { nhan: 'Mã EF', ma: true, lay: (one) => one.ma },
  { nhan: 'Nguồn phát thải', lay: (one) => one.nguon_phat_thai || '—' },
  { nhan: 'Danh mục', nho: true, lay: (one) => one.danh_muc || '—' },
  { nhan: 'Đơn vị', lay: (one) => one.don_vi },
  {
    nhan: 'Giá trị',
    so: true,
    // The loose comparison catches null and undefined but not 0: a factor of 0 is a real value and
    // prints as 0,000000.
    lay: (one) => (one.gia_tri == null ? parts.nhan('chưa có', 'canh-bao') : tools.so(one.gia_tri, 6)),
  },
  { nhan: 'GWP', nho: true, lay: (one) => one.gwp || '—' },
  {
    nhan: 'Bất định',
    so: true,
    lay: (one) => (one.bat_dinh_pct == null ? '—' : `${tools.so(one.bat_dinh_pct, 2)}%`),
  },
  { nhan: 'Cấp DQI', nho: true, lay: (one) => one.cap_dqi || '—' },
  { nhan: 'Nguồn', lay: nguon },
  {
    nhan: 'Phát thải trong kỳ',
    so: true,
    lay: (one) =>
      usage.has(one.ma) ? tools.so(usage.get(one.ma)) : html`<span class="text-secondary">không dùng</span>`,
  },
  parts.editColumn(ctx, moFormEF, xoaEF),
]

/**
 * Hands over the raw fields without the dashes, badges and rounding of the table, and adds the
 * source address and the note on use.
 */
const file: CsvColumn<Factor>[] = [
  { nhan: 'Mã EF', lay: (one) => one.ma },
  { nhan: 'Nguồn phát thải', lay: (one) => one.nguon_phat_thai },
  { nhan: 'Danh mục', lay: (one) => one.danh_muc },
  { nhan: 'Đơn vị', lay: (one) => one.don_vi },
  { nhan: 'Giá trị', lay: (one) => one.gia_tri },
  { nhan: 'GWP', lay: (one) => one.gwp },
  { nhan: 'Bất định %', lay: (one) => one.bat_dinh_pct },
  { nhan: 'Cấp DQI', lay: (one) => one.cap_dqi },
  { nhan: 'Phiên bản', lay: (one) => one.phien_ban },
  { nhan: 'Nguồn URL', lay: (one) => one.nguon_url },
  { nhan: 'Ghi chú áp dụng', lay: (one) => one.ghi_chu_ap_dung },
]

/**
 * The box itself holds the state. On the first drawing it is not in the document yet, and the
 * missing element counts as unticked.
 */
const ticked = (id: string) => !!(document.getElementById(id) as HTMLInputElement | null)?.checked

/**
 * The template does not bind checked, so redrawing leaves the user's tick alone and ve can read it
 * back from the document.
 */
const tick = (id: string, label: string) =>
  html`<label class="form-check mb-0"
    ><input class="form-check-input" type="checkbox" id=${id} @change=${redraw} /> ${label}</label
  >`

/**
 * Lives at module level so that it survives redraws; created inside ve it would start afresh each
 * time.
 */
const unrolled = unroll()

export const heSo: Screen = {
  async nap(ctx) {
    // The semicolon that opens the next statement is needed: without it the bracket would be read
    // as an index into ctx.duAnId. Both lists are assigned after both requests succeed, so a
    // failure leaves the earlier pair in place.
    const id = ctx.duAnId!
    ;[ctx.factors, ctx.derivedFactors] = await Promise.all([
      carbonApi.danhMuc.heSo(id),
      carbonApi.danhMuc.heSoDanXuat(id),
    ])
  },
  // Works from what nap put on ctx, plus the search text and the two boxes read from the page.
  ve(ctx) {
    const all = ctx.factors ?? []
    const usage = phatThaiTheoMa(ctx)
    const [used, without] = [ticked('chi-dang-dung'), ticked('chi-thieu-gia-tri')]
    // Search and boxes narrow the list together. Of two factors, one without a value, the second
    // box leaves 1/2; ticking the first as well, with no result computed, leaves 0/2.
    const found = tools
      .loc(all, typed('tim-ef'), ['ma', 'nguon_phat_thai', 'danh_muc', 'don_vi'])
      .filter((one) => (!used || usage.has(one.ma)) && (!without || one.gia_tri == null))
    // The CSV button exports the whole library, not the filtered rows that the table and the
    // counter show.
    return html`${parts.the(
      'Thư viện hệ số phát thải',
      html`<div class="k-bar align-items-center p-3">
          ${filterSearch('tim-ef', 'Tìm hệ số', 'Tìm mã, nguồn, danh mục, đơn vị…', undefined, undefined, 'flex-grow-1')}
          ${tick('chi-dang-dung', 'Chỉ hệ số đang dùng')} ${tick('chi-thieu-gia-tri', 'Chỉ hệ số chưa có giá trị')}
          <span class="text-secondary" id="dem-ef">${found.length}/${all.length} hệ số</span>
          ${button('Xuất CSV', () => tools.taiXuong('he-so-phat-thai.csv', tools.sangCSV(all, file)), {
            look: 'btn btn-outline-secondary k-push',
            id: 'xuat-ef',
          })}
        </div>
        <div id="bang-ef">
          ${parts.bang(columns(ctx, usage), found, {
            thap: true,
            unrolled,
            trongText: all.length ? 'Không có hệ số nào khớp bộ lọc.' : 'Thư viện chưa có hệ số nào.',
          })}
        </div>`,
      {
        khit: true,
        hanhDong: button('Thêm hệ số', () => void moFormEF(ctx, null), {
          look: 'btn btn-sm btn-primary',
          id: 'them-ef',
        }),
      },
    )}${veHeSoDanXuat(ctx)}`
  },
}
