// The review register: people's judgements on hotspots and allocation, what is watched, and what was corrected.
import { html, nothing } from 'lit-html'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import type { ReviewRecord } from '#records/carbon'
import { carbonApi } from '#nortanegreen/api/api'
import { type Hotspot, hotspotKey } from '#nortanegreen/engine/hotspots'
import { forms, type FormField } from '#nortanegreen/ui/form-kit'
import { parts } from '#nortanegreen/ui/parts'
import type { Screen, ScreenContext } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import { dayOf, showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { type Kind, KIND_LABELS, LEVEL_LABELS, STATUS_LABELS } from './review-labels'

/**
 * Label of a level, for hotspots and records alike. No level draws nothing. A level that
 * LEVEL_LABELS does not know shows its bare code without colour or explanation instead of breaking
 * the table; 'DO' becomes 'ĐỎ' in the tone 'loi'.
 */
const trangThaiMuc = (level: ReviewRecord['muc']) => {
  const known = level && LEVEL_LABELS[level]
  return level ? parts.nhan(known?.nhan ?? level, known?.loai, known?.moTa) : nothing
}

/** Other editions take words, too: "trước kỳ thẩm tra". */
const han = ({ han_xu_ly: due }: Partial<ReviewRecord>) => showDay(due as string | null) || (due as string | null)

/**
 * Turns { MO: 'Mở' } into [{ gt: 'MO', nhan: 'Mở' }], in the order written. It fits tables of
 * plain strings; kinds and levels hold objects and are mapped where they are used.
 */
const pick = (labels: Record<string, string>) => Object.entries(labels).map(([gt, nhan]) => ({ gt, nhan }))

/**
 * Fields for a new record and an existing one alike. What the record lacks falls back to HOTSPOT,
 * VANG and MO, so a record that brings its own kind or level, such as one made from a hotspot,
 * keeps it.
 */
function truongRaSoat(ctx: ScreenContext, record: Partial<ReviewRecord>): FormField[] {
  const products = ctx.ketQua?.san_pham ?? []
  const code = record.ma_san_pham
  // A record may name a product that the present result lacks, or there may be no result at all.
  // Its code then becomes an option of its own: with products A and a record on B, the choices are
  // the whole system, A and B. Otherwise the select would have no option for the stored value.
  const gone = code && !products.some(({ ma }) => ma === code) ? [{ gt: code, nhan: code }] : []
  const levels = Object.entries(LEVEL_LABELS).map(([gt, { nhan, moTa }]) => ({ gt, nhan: `${nhan} – ${moTa}` }))
  return [
    { ma: 'tieu_de', nhan: 'Nội dung rà soát', batBuoc: true, rongHet: true, giaTri: record.tieu_de },
    {
      ma: 'loai',
      nhan: 'Loại ghi nhận',
      kieu: 'select',
      batBuoc: true,
      giaTri: record.loai ?? 'HOTSPOT',
      chon: Object.entries(KIND_LABELS).map(([gt, { nhan }]) => ({ gt, nhan })),
    },
    {
      ma: 'ma_san_pham',
      nhan: 'Sản phẩm',
      kieu: 'select',
      giaTri: code,
      chon: [{ gt: null, nhan: 'Toàn hệ' }, ...products.map(({ ma, nhan }) => ({ gt: ma, nhan })), ...gone],
    },
    {
      ma: 'muc',
      nhan: 'Mức',
      kieu: 'select',
      batBuoc: true,
      rongHet: true,
      giaTri: record.muc ?? 'VANG',
      chon: levels,
    },
    { ma: 'nhan_dinh', nhan: 'Nhận định', kieu: 'textarea', rongHet: true, giaTri: record.nhan_dinh },
    { ma: 'ket_luan', nhan: 'Kết luận, quyết định', kieu: 'textarea', rongHet: true, giaTri: record.ket_luan },
    { ma: 'phu_trach', nhan: 'Người chủ trì', giaTri: record.phu_trach },
    {
      ma: 'han_xu_ly',
      nhan: 'Hạn xử lý',
      giaTri: han(record),
      goiYNhap: 'ngày/tháng/năm',
      // A deadline left as it was passes, even if it is words; a changed one must be a date that
      // dayOf can read. Without the first condition a record with a deadline in words could not be
      // edited without replacing it.
      kiemTra: (value) => value !== han(record) && !dayOf(value) && 'Ngày viết như 31/12/2026',
    },
    {
      ma: 'tinh_trang',
      nhan: 'Tình trạng',
      kieu: 'select',
      batBuoc: true,
      giaTri: record.tinh_trang ?? 'MO',
      chon: pick(STATUS_LABELS),
    },
  ]
}

/**
 * Hotspots and records get their key in the same way, from product and title, which is what lets
 * one be found by the other. Compare keys, not titles: 'Urê' and 'urê' are meant to match.
 */
const keyOf = ({ ma_san_pham, tieu_de }: Pick<Partial<ReviewRecord>, 'ma_san_pham' | 'tieu_de'>) =>
  hotspotKey(ma_san_pham, tieu_de)

/**
 * One form for adding, editing and judging a hotspot; whether the record has an id decides which.
 * It is redrawn only after something was saved.
 */
async function moForm(ctx: ScreenContext, record: Partial<ReviewRecord>) {
  const owner = { du_an_id: ctx.duAnId }
  const saved = await forms.moForm({
    tieuDe: record.id ? 'Sửa ghi nhận rà soát' : 'Thêm ghi nhận rà soát',
    phu: record.id ? record.tieu_de : undefined,
    rong: true,
    truong: truongRaSoat(ctx, record),
    async luu(values) {
      // A date is stored in the form dayOf gives it. Words that dayOf cannot read stay as they
      // are, matching what the field's check lets through.
      const fields = { ...values, han_xu_ly: dayOf(values.han_xu_ly) || values.han_xu_ly }
      // An edit ends here, so the search for a twin below concerns new records alone; otherwise a
      // record would find itself.
      if (record.id) return carbonApi.ghi.sua('ra_soat', record.id, fields, { ...owner, goc: record })
      // The key comes from the record the form was opened with, not from what was typed since: for
      // a hotspot, its own product and title. The add button passes just a kind, so there is no
      // title and no search.
      const key = keyOf(record)
      // A colleague may have judged the same hotspot since this form was opened.
      const twin = record.tieu_de && (await carbonApi.danhMuc.raSoat(ctx.duAnId!)).find((one) => keyOf(one) === key)
      if (twin) throw new Error('Người khác vừa ghi nhận mục này: đóng biểu mẫu rồi sửa ghi nhận đã có trong sổ.')
      return carbonApi.ghi.them('ra_soat', fields, owner)
    },
  })
  if (saved) await ctx.veLai()
}

/**
 * Starting values for judging a hotspot. Without an id, the form treats them as a new record. The
 * proposed level and its reason are prefilled, and the person may change both before saving.
 */
const tuHotspot = ({ ma_san_pham, tieu_de, muc, ly_do_muc }: Hotspot): Partial<ReviewRecord> => ({
  loai: 'HOTSPOT',
  ma_san_pham,
  tieu_de,
  muc,
  nhan_dinh: ly_do_muc,
})

async function xoa(ctx: ScreenContext, id: number) {
  // Looked up for its title, which the question shows. If the loaded list no longer holds the id,
  // nothing is asked or deleted.
  const record = ctx.reviewRecords?.find((one) => one.id === id)
  if (!record) return
  const sure = await forms.xacNhan(
    'Xóa ghi nhận rà soát',
    html`Xóa "<b>${record.tieu_de}</b>" khỏi sổ rà soát? Nội dung này sẽ không còn trong workbook thẩm tra xuất ra.`,
    { nhanDongY: 'Xóa', nguyHiem: true },
  )
  if (!sure) return
  try {
    await carbonApi.ghi.xoa('ra_soat', id, { du_an_id: ctx.duAnId })
  } catch (error) {
    // After a failure the reason is shown and the screen is left alone, since there is no deletion
    // to reflect.
    showToast(`Không xóa được: ${reasonOf(error)}`, 'error')
    return
  }
  await ctx.veLai()
}

function dongHotspot(ctx: ScreenContext) {
  const hotspots = ctx.ketQua?.phan_tich_ra_soat.hotspot ?? []
  // Keys are worked out once here, not again for every row of the table.
  const judged = (ctx.reviewRecords ?? []).map((record) => ({ record, key: keyOf(record) }))
  return parts.the(
    'Hotspot của lần tính này',
    parts.bang(
      [
        { nhan: 'Mức đề xuất', lay: (one) => trangThaiMuc(one.muc) },
        { nhan: 'Sản phẩm', lay: (one) => one.ten_san_pham },
        { nhan: 'Vật tư', lay: (one) => html`<b>${one.tieu_de}</b>` },
        { nhan: 'Tỷ trọng', so: true, lay: (one) => tools.pct(one.ty_trong) },
        { nhan: 'Phát thải', so: true, lay: (one) => tools.so(one.phat_thai) },
        { nhan: 'Lý do', nho: true, lay: (one) => one.ly_do_muc },
        {
          nhan: 'Đã ghi nhận',
          // Any record with the same key counts, whatever its kind, and if there are several, each
          // one's level is shown. These are people's judgements, next to the proposed level in the
          // first column. The button stands only where there is none.
          lay(one, at) {
            const key = keyOf(one)
            const records = judged.filter((entry) => entry.key === key)
            return records.length
              ? records.map(({ record }) => trangThaiMuc(record.muc))
              : html`<button
                  type="button"
                  class="btn btn-link"
                  data-hs=${at}
                  @click=${() => void moForm(ctx, tuHotspot(one))}
                >
                  Ghi nhận
                </button>`
          },
        },
      ],
      hotspots,
      { trongText: ctx.ketQua ? 'Không có hotspot nào.' : 'Chưa có kết quả' },
    ),
    { phu: `${hotspots.length} dòng`, khit: true },
  )
}

function nhomGhiNhan(ctx: ScreenContext, kind: Kind) {
  const { nhan, moTa } = KIND_LABELS[kind]
  // Without a result the map is empty, and the product column falls back to the record's code, or
  // to 'Toàn hệ' if it has none.
  const names = new Map(ctx.ketQua?.san_pham.map((one) => [one.ma, one.nhan]))
  // A record without a kind belongs to the hotspots, as in the form's default; otherwise it would
  // appear in no group.
  const records = (ctx.reviewRecords ?? []).filter(({ loai }) => (loai ?? 'HOTSPOT') === kind)
  return parts.the(
    nhan,
    html`<p class="text-secondary px-3 pt-2 mb-2">${moTa}</p>
      ${parts.bang(
        [
          { nhan: 'Mức', lay: (one) => trangThaiMuc(one.muc) },
          { nhan: 'Nội dung', lay: (one) => html`<b>${one.tieu_de}</b>` },
          { nhan: 'Sản phẩm', lay: (one) => names.get(one.ma_san_pham ?? '') ?? (one.ma_san_pham || 'Toàn hệ') },
          { nhan: 'Kết luận', nho: true, lay: (one) => one.ket_luan || one.nhan_dinh },
          { nhan: 'Chủ trì', lay: (one) => one.phu_trach },
          { nhan: 'Hạn', lay: han },
          {
            nhan: 'Tình trạng',
            lay: ({ tinh_trang }) => (tinh_trang ? (STATUS_LABELS[tinh_trang] ?? tinh_trang) : ''),
          },
          {
            nhan: '',
            cuoi: true,
            lay: (one) =>
              html`<button
                  type="button"
                  class="btn btn-link"
                  data-sua-rs=${one.id}
                  @click=${() => void moForm(ctx, one)}
                >
                  Sửa</button
                ><button
                  type="button"
                  class="btn btn-link text-danger"
                  data-xoa-rs=${one.id}
                  @click=${() => void xoa(ctx, one.id!)}
                >
                  Xóa
                </button>`,
          },
        ],
        records,
        { cuon: false, trongText: 'Chưa có ghi nhận nào.' },
      )}`,
    {
      phu: `${records.length} ghi nhận`,
      khit: true,
      hanhDong: html`<button
        type="button"
        class="btn btn-sm btn-outline-secondary"
        data-them-rs=${kind}
        @click=${() => void moForm(ctx, { loai: kind })}
      >
        Thêm ghi nhận
      </button>`,
    },
  )
}

/**
 * nap puts the records on the context, and ve reads them from there without waiting; until then
 * the groups are simply empty. The hotspots come from the result instead, so either part can be
 * drawn without the other.
 */
export const soRaSoat: Screen = {
  async nap(ctx) {
    ctx.reviewRecords = await carbonApi.danhMuc.raSoat(ctx.duAnId!)
  },
  ve: (ctx) => html`${dongHotspot(ctx)}${(Object.keys(KIND_LABELS) as Kind[]).map((kind) => nhomGhiNhan(ctx, kind))}`,
}

publish({ MH_RS: { soRaSoat, NHAN_MUC: LEVEL_LABELS, NHAN_LOAI: KIND_LABELS, NHAN_TINH_TRANG: STATUS_LABELS } })
