// The forms of an enterprise and of a reporting period: what they ask, and what is proposed for the next period.
import { askOnce } from '#components/dialog'
import { carbonApi } from '#nortanegreen/api/api'
import { isLocked, PERIOD_STATES } from '#nortanegreen/rights'
import { optionsOf } from '#nortanegreen/ui/choices'
import { forms, type FormValues, type FieldGroup, type FormField } from '#nortanegreen/ui/form-kit'
import type { ScreenContext } from '#nortanegreen/ui/screen'
import type { CarbonEnterprise, CarbonPeriod } from '#records/carbon'
import { round, showNumber } from '#utils/numbers'

/**
 * Holds no values, as it serves both adding and editing. Each ma must be a key of
 * CarbonEnterprise, because the form looks up the present value under that name.
 */
const TRUONG_DN: FormField[] = [
  { ma: 'ma', nhan: 'Mã doanh nghiệp', batBuoc: true },
  { ma: 'ten', nhan: 'Tên doanh nghiệp', batBuoc: true },
  { ma: 'ma_so_thue', nhan: 'Mã số thuế' },
  {
    ma: 'nguoi_lien_he',
    nhan: 'Người liên hệ',
    goiY: 'Đứng tên người lập trong các báo cáo của hồ sơ thẩm tra',
  },
]

/**
 * Without a record the form adds an enterprise. Each field is copied before its value is put in,
 * so the shared list never keeps the values of the enterprise edited last.
 */
export const openEnterpriseForm = (record?: CarbonEnterprise) =>
  forms.moForm({
    tieuDe: record ? 'Sửa doanh nghiệp' : 'Thêm doanh nghiệp',
    phu: record?.ma,
    truong: TRUONG_DN.map((field) => ({ ...field, giaTri: record?.[field.ma as keyof CarbonEnterprise] })),
    // The record goes along as goc when editing, giving the call the values the form started from.
    luu: (values) =>
      record
        ? carbonApi.ghi.sua('doanh_nghiep', record.id, values, { goc: record })
        : carbonApi.ghi.them('doanh_nghiep', values),
  })

/** As the engine takes it: over the whole period where nobody ever chose. */
export const doubleCountingScope = ({ pham_vi_chong_trung: scope }: Partial<CarbonPeriod>) =>
  scope === undefined ? 'DU_AN' : scope || 'DIA_DIEM'

/** A period with what the form shows where nothing is stored: only a choice of this person counts as a change. */
const nhuHien = (record: Partial<CarbonPeriod>) => ({
  ...record,
  trang_thai: record.trang_thai || 'DANG_LAM',
  pham_vi_chong_trung: doubleCountingScope(record),
  dluc_da_danh_gia: !!record.dluc_da_danh_gia,
})

export const DOUBLE_COUNTING_SCOPES: Record<string, string> = {
  DU_AN: 'Xét trên toàn kỳ',
  DIA_DIEM: 'Xét trong từng địa điểm',
}

/**
 * Stored shares are shown as percent. Rounding takes off the remainder of binary fractions: 0.07 *
 * 100 gives 7.000000000000001 and becomes 7. A missing value stays null, while a stored 0 is shown
 * as 0.
 */
const percent = (share: number | null | undefined) => (share == null ? null : round(share * 100, 6))
/**
 * The way back from percent: 5 becomes 0.05. Whatever is not a number, such as a field left blank,
 * becomes null, so a blank is never stored as zero.
 */
const share = (value: unknown) => (typeof value === 'number' ? value / 100 : null)
/**
 * A blank passes, since Number('') is 0. False means there is nothing to object to.
 */
const notNegative = (value: string | number) => Number(value) < 0 && 'Không được âm'

/**
 * Takes the record after nhuHien, so the selects have a value to stand on even for a new period.
 * Two of the percentages are stored as shares and pass through percent; bat_dinh_mac_dinh_pct is
 * stored as percent already and goes in as it is. Whoever adds a share here must also convert it
 * in tuForm.
 */
function truongDuAn(record: ReturnType<typeof nhuHien>): FieldGroup[] {
  return [
    {
      tieuDe: 'Nhận diện',
      truong: [
        { ma: 'ma', nhan: 'Mã kỳ', batBuoc: true, giaTri: record.ma },
        { ma: 'ky_du_lieu', nhan: 'Kỳ dữ liệu', giaTri: record.ky_du_lieu, goiY: 'Thời gian của số liệu, ví dụ 2025' },
        { ma: 'ten', nhan: 'Tên nghiên cứu', batBuoc: true, rongHet: true, giaTri: record.ten },
        {
          ma: 'trang_thai',
          nhan: 'Trạng thái',
          kieu: 'select',
          rongHet: true,
          giaTri: record.trang_thai,
          chon: optionsOf(PERIOD_STATES, record.trang_thai),
          goiY: 'Khóa số liệu hoặc đã thẩm tra: không ai sửa được số liệu của kỳ; chỉ quản trị mở lại được, và kỳ mở lại thì tính theo hệ số hiện hành trong thư viện',
        },
      ],
    },
    {
      tieuDe: 'Ranh giới',
      truong: [
        {
          ma: 'ranh_gioi',
          nhan: 'Ranh giới hệ thống',
          rongHet: true,
          giaTri: record.ranh_gioi,
          danhSach: [
            'Từ nguồn đến cổng nhà máy (cradle-to-gate)',
            'Từ cổng đến cổng (gate-to-gate)',
            'Trọn vòng đời (cradle-to-grave)',
          ],
          goiY: 'Quyết định tên gọi của kết quả khi công bố',
        },
        {
          ma: 'don_vi_cong_bo',
          nhan: 'Đơn vị công bố',
          giaTri: record.don_vi_cong_bo,
          goiY: 'Để trống là 1 kg sản phẩm',
        },
        {
          ma: 'pham_vi_chong_trung',
          nhan: 'Chống trùng số liệu',
          kieu: 'select',
          giaTri: record.pham_vi_chong_trung,
          chon: optionsOf(DOUBLE_COUNTING_SCOPES, record.pham_vi_chong_trung),
        },
      ],
    },
    {
      tieuDe: 'Tham số tính toán',
      truong: [
        {
          ma: 'nguong_bat_dinh',
          nhan: 'Ngưỡng độ không đảm bảo (%)',
          kieu: 'number',
          giaTri: percent(record.nguong_bat_dinh),
          goiY: 'Để trống là 5',
          kiemTra: notNegative,
        },
        {
          ma: 'bat_dinh_mac_dinh_pct',
          nhan: 'Bất định của hệ số chưa khai báo (%)',
          kieu: 'number',
          giaTri: record.bat_dinh_mac_dinh_pct,
          goiY: 'Để trống là 20',
          kiemTra: notNegative,
        },
        {
          ma: 'bien_dong_do_nhay',
          nhan: 'Biến động khi phân tích độ nhạy (%)',
          kieu: 'number',
          giaTri: percent(record.bien_dong_do_nhay),
          goiY: 'Để trống là 10',
          kiemTra: notNegative,
        },
        {
          ma: 'dluc_da_danh_gia',
          nhan: 'Chuyển đổi sử dụng đất trực tiếp',
          kieu: 'select',
          giaTri: record.dluc_da_danh_gia ? '1' : '0',
          chon: [
            { gt: '0', nhan: 'Chưa đánh giá' },
            { gt: '1', nhan: 'Đã đánh giá' },
          ],
        },
        {
          ma: 'dluc_kgco2e',
          nhan: 'Phát thải do chuyển đổi đất (kgCO₂e cả kỳ)',
          kieu: 'luong',
          giaTri: record.dluc_kgco2e,
          goiY: 'Báo cáo riêng, không cộng vào CFP',
        },
      ],
    },
  ]
}

/**
 * Undoes what truongDuAn did for display. The form's values are spread first so that the converted
 * ones replace them: 10 typed for the sensitivity is stored as 0.1, and '1' from the select as
 * true.
 */
const tuForm = (values: FormValues) => ({
  ...values,
  nguong_bat_dinh: share(values.nguong_bat_dinh),
  bien_dong_do_nhay: share(values.bien_dong_do_nhay),
  dluc_da_danh_gia: values.dluc_da_danh_gia === '1',
})

/** A closed year goes by the factors of its time, and by today's once it is open again: also its published figures change. */
async function hoiTruocKhiMo(period: CarbonPeriod, { trang_thai }: Pick<CarbonPeriod, 'trang_thai'>, form: object) {
  // Goes on only when a locked period is about to be open. Moving from one locked state to
  // another, or editing an open period, asks nothing.
  if (!isLocked(period) || isLocked({ trang_thai })) return
  const changed = await carbonApi.danhMuc.heSoDaDoi(period.id)
  if (!changed.length) return
  // At most five factors are spelled out to keep the question readable. With seven changed ones
  // the text gives the count 7, five pairs of old and new, and an ellipsis. A new value that shows
  // as empty text is given as no longer there.
  const some = changed
    .slice(0, 5)
    .map(({ ma, cu, moi }) => `${ma} ${showNumber(cu)} → ${showNumber(moi) || 'không còn'}`)
  const more = changed.length > some.length ? ' …' : ''
  const text = `Từ khi khóa, ${changed.length} hệ số của kỳ này đã đổi trong thư viện: ${some.join('; ')}${more}. Mở lại thì cả kỳ tính theo hệ số mới, kết quả sẽ khác số đã khóa.`
  // Throwing keeps luu from reaching its write, so a refusal leaves the stored period locked.
  if (!(await askOnce([text], form))) throw new Error('Kỳ vẫn khóa.')
}

/** Nobody saves a run of a closed year, and opened again for that it may go by other factors. */
async function hoiTruocKhiKhoa(period: CarbonPeriod, { trang_thai }: Pick<CarbonPeriod, 'trang_thai'>, form: object) {
  // The mirror of hoiTruocKhiMo: only a step from open to locked goes on.
  if (isLocked(period) || !isLocked({ trang_thai })) return
  // If the open period can't be fetched the result is null, its id matches nothing and the period
  // is locked without the question. The comparison is a help and must not stand in the way of
  // locking.
  const open = await carbonApi.duAn.lay().catch(() => null)
  if (open?.id !== period.id) return // only the open one can be reckoned
  // Neither call needs the other, so they run together. Only the first entry of the runs is taken,
  // as the latest saved one; with no runs it is undefined.
  const [{ tong_hop: now }, [saved]] = await Promise.all([
    carbonApi.tinh.chay(period.id),
    carbonApi.danhMuc.lanTinh(period.id),
  ])
  // Compares the texts as people would read them, so two results that differ only beyond the shown
  // decimals count as the same. A period without a saved run gives undefined for was, which never
  // equals a text, and so leads to the question with its own wording.
  const [is, was] = [now, saved].map((run) => run && showNumber(run.cfp_binh_quan, 6))
  if (is === was) return
  const last = was
    ? `Lần tính lưu gần nhất cho ${was} kgCO₂e/kg, số liệu nay cho ${is}`
    : 'Kỳ này chưa lưu lần tính nào'
  const text = `${last}. Khóa rồi thì không lưu được nữa: nên bấm "Lưu kết quả" trước khi khóa.`
  if (!(await askOnce([text], form))) throw new Error('Kỳ chưa khóa.')
}

/** Changes a period, or adds one to an enterprise. */
export function openPeriodForm(period: CarbonPeriod | null, doanh_nghiep_id?: number) {
  // Made once when the form opens and used three times: for the values in the fields, as goc of
  // the write, and as the object handed to askOnce, which is thus the same one at each attempt to
  // save.
  const goc = nhuHien(period ?? {})
  return forms.moForm({
    tieuDe: period ? 'Sửa kỳ báo cáo' : 'Thêm kỳ báo cáo',
    phu: period?.ma,
    rong: true,
    nhomTruong: truongDuAn(goc),
    async luu(values) {
      // A new period has neither locked figures nor saved runs, so it is written without either
      // question.
      if (!period) return carbonApi.ghi.them('du_an', tuForm(values), { doanh_nghiep_id })
      // Both questions must come before the write, as each stops it by throwing. At most one of
      // them is ever asked: the first needs a period that is locked now, the second one that is
      // not.
      await hoiTruocKhiMo(period, values, goc)
      await hoiTruocKhiKhoa(period, values, goc)
      return carbonApi.ghi.sua('du_an', period.id, tuForm(values), { du_an_id: period.id, goc })
    },
  })
}

/** The data of the next year: "2025" → "2026", "07/2024 – 06/2025" → "07/2025 – 06/2026". */
export const doanKyMoi = (period: string | null | undefined) =>
  (period ?? '').replace(/(?<!\d)(?:19|20)\d\d(?!\d)/g, (year) => String(Number(year) + 1))
/**
 * A code with a year moves on with it: CFP-2025 becomes CFP-2026. One without a year would come
 * out unchanged and clash with its source, so K1 becomes K1-2.
 */
export function doanMaKyMoi(code: string) {
  const next = doanKyMoi(code)
  return next === code ? `${code}-2` : next
}
/** Reports bear the name: the years of its data go on with them, that of a standard ("ISO 14067:2018") stays. */
export const nextPeriodName = ({ ten, ky_du_lieu }: Pick<CarbonPeriod, 'ten' | 'ky_du_lieu'>) =>
  ten.replace(/(?<![\d:])\d{4}(?!\d)/g, (year) => (ky_du_lieu?.includes(year) ? doanKyMoi(year) : year))

/**
 * All three texts are only proposals worked out from the source and can be overwritten. The
 * quantities are left out unless somebody chooses otherwise, so last year's figures don't pass for
 * new ones.
 */
export const openCopyForm = (source: CarbonPeriod) =>
  forms.moForm({
    tieuDe: 'Nhân bản kỳ báo cáo',
    phu: `từ ${source.ma}`,
    nhanLuu: 'Nhân bản',
    truong: [
      { ma: 'ma', nhan: 'Mã kỳ mới', batBuoc: true, giaTri: doanMaKyMoi(source.ma) },
      { ma: 'ten', nhan: 'Tên nghiên cứu', batBuoc: true, giaTri: nextPeriodName(source) },
      { ma: 'ky_du_lieu', nhan: 'Kỳ dữ liệu', giaTri: doanKyMoi(source.ky_du_lieu) },
      {
        ma: 'giu_so_luong',
        nhan: 'Số liệu',
        kieu: 'select',
        rongHet: true,
        giaTri: '0',
        chon: [
          { gt: '0', nhan: 'Để trống, nhập số liệu kỳ mới' },
          { gt: '1', nhan: 'Sao chép cả số liệu kỳ cũ' },
        ],
        goiY: 'Cấu trúc danh mục, sản phẩm, địa điểm và dòng LCI luôn được sao chép',
      },
    ],
    // The select gives text, and the comparison turns '1' into true and '0' into false. Passed on
    // as it is, '0' would count as true.
    luu: ({ ma, ten, ky_du_lieu, giu_so_luong }) =>
      carbonApi.duAn.nhanBan(
        source.id,
        { ma: String(ma), ten: String(ten), ky_du_lieu: ky_du_lieu as string | null },
        { giu_so_luong: giu_so_luong === '1' },
      ),
  })

/** The open period as it stands now, not as a list showed it earlier. */
export async function suaKyHienTai(ctx: ScreenContext) {
  // The fetched record also becomes goc of the form, so the change is measured against what is
  // stored now. The project is loaded again only after a save.
  if (await openPeriodForm(await carbonApi.duAn.lay(ctx.duAnId))) await ctx.napLaiDuAnHienTai()
}
