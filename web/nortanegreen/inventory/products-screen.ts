// Products with their output, by whose mass emissions are shared out, and the sites that lines and products belong to.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import type { CarbonSite } from '#records/carbon'
import { carbonApi } from '#nortanegreen/api/api'
import { noiNhan } from '#nortanegreen/engine-input'
import { same } from '#nortanegreen/store/entries'
import { optionsOf } from '#nortanegreen/ui/choices'
import { forms } from '#nortanegreen/ui/form-kit'
import { parts } from '#nortanegreen/ui/parts'
import type { Screen, ScreenContext } from '#nortanegreen/ui/screen'
import { tools } from '#nortanegreen/ui/tools'
import { codeKey } from '#utils/text'
import { siteChoices, askIfFarOff, chosenId, loadInventory, deleteRecord } from './records'

const LOAI_DIA_DIEM: Record<string, string> = {
  NHA_MAY: 'Nhà máy',
  NONG_TRUONG: 'Nông trường / đội sản xuất',
  SO_CHUNG: 'Sổ ghi chung nhiều cơ sở',
  KHO: 'Kho',
  KHAC: 'Khác',
}

async function luu(
  ctx: ScreenContext,
  table: 'san_pham' | 'dia_diem',
  record: { id: number } | undefined,
  fields: object,
  owner: { du_an_id: number | null },
) {
  if (record) await carbonApi.ghi.sua(table, record.id, fields, { ...owner, goc: record })
  else await carbonApi.ghi.them(table, fields, owner)
}

/** Judgements name their product by its code: under the old one its hotspots would stand there as never reviewed. */
async function doiMaDaRaSoat(period: number, old: string, next: string) {
  for (const { id, ma_san_pham } of await carbonApi.danhMuc.raSoat(period))
    if (ma_san_pham === old) await carbonApi.ghi.sua('ra_soat', id!, { ma_san_pham: next }, { du_an_id: period })
}

export async function moFormSanPham(ctx: ScreenContext, id: number | null) {
  const product = ctx.products?.find((one) => one.id === id)
  if (id !== null && !product) return
  const owner = { du_an_id: ctx.duAnId }
  const kg = (one: Record<string, unknown> | undefined) => Number(one?.san_luong) * Number(one?.he_so_quy_doi_kg)
  const saved = await forms.moForm({
    tieuDe: product ? 'Sửa sản phẩm' : 'Thêm sản phẩm',
    phu: product?.ma,
    truong: [
      {
        ma: 'ma',
        nhan: 'Mã sản phẩm',
        batBuoc: true,
        giaTri: product?.ma,
        goiY: 'Dùng làm khóa liên kết với dòng LCI và tên tệp báo cáo',
        // Two products under one code would share one figure. Older ones that do are still corrected otherwise.
        kiemTra: (code) =>
          code !== product?.ma &&
          ctx.products?.some((one) => codeKey(one.ma) === codeKey(code) && one.id !== id) &&
          'Mã này đã có sản phẩm khác',
      },
      { ma: 'ten', nhan: 'Tên sản phẩm', batBuoc: true, giaTri: product?.ten },
      {
        ma: 'dia_diem_id',
        nhan: 'Địa điểm sản xuất',
        kieu: 'select',
        giaTri: product?.dia_diem_id,
        chon: siteChoices(ctx),
        goiY: 'Quyết định sản phẩm nhận phân bổ nào khi vật tư dùng chung theo địa điểm',
      },
      { ma: 'ky_du_lieu', nhan: 'Kỳ dữ liệu', giaTri: product?.ky_du_lieu },
      {
        ma: 'san_luong',
        nhan: 'Sản lượng',
        kieu: 'luong',
        batBuoc: true,
        min: 0,
        giaTri: product?.san_luong ?? 0,
      },
      {
        ma: 'don_vi_san_luong',
        nhan: 'Đơn vị sản lượng',
        batBuoc: true,
        giaTri: product?.don_vi_san_luong || 'kg',
        danhSach: ['kg', 'tấn', 'tan', 'lít', 'm3'],
      },
      {
        ma: 'he_so_quy_doi_kg',
        nhan: 'Hệ số quy đổi ra kg',
        kieu: 'luong',
        batBuoc: true,
        min: 0,
        giaTri: product?.he_so_quy_doi_kg ?? 1,
        goiY: 'Nhập 1000 nếu sản lượng ghi bằng tấn',
      },
      { ma: 'mo_ta', nhan: 'Mô tả', giaTri: product?.mo_ta },
      {
        ma: 'ghi_chu',
        nhan: 'Ghi chú nguồn số liệu',
        kieu: 'textarea',
        rongHet: true,
        giaTri: product?.ghi_chu,
      },
    ],
    // A wrong factor makes every kilogram's footprint a thousand times too large or too small.
    kiemTra({ san_luong: amount, don_vi_san_luong: unit, he_so_quy_doi_kg: factor }) {
      const stood = [product?.san_luong, product?.don_vi_san_luong, product?.he_so_quy_doi_kg]
      if (same(stood, [amount, unit, factor])) return ''
      if (/^t(ấn|an|on)?$/i.test(String(unit).trim()) && Number(factor) < 100)
        return `Sản lượng ghi bằng ${unit}: 1 ${unit} không thể là ${factor} kg. Nhập 1000, hoặc đổi đơn vị.`
      if (/^kg$/i.test(String(unit).trim()) && Number(factor) > 1) return `1 kg không thể là ${factor} kg.`
      return ''
    },
    async luu(values) {
      await askIfFarOff('Sản lượng', kg(product && { ...product }), kg(values), 'kg', owner)
      await luu(ctx, 'san_pham', product, { ...values, dia_diem_id: chosenId(values.dia_diem_id) }, owner)
      if (product && product.ma !== values.ma) await doiMaDaRaSoat(owner.du_an_id!, product.ma, String(values.ma))
    },
  })
  if (saved) await ctx.tinhLai(false)
}

/** Lines name the sites that share them: under the old name nobody would receive a part any more. */
async function doiTenNoiNhan(period: number, old: string, next: string) {
  for (const line of await carbonApi.danhMuc.lci(period)) {
    const sites = noiNhan(line)
    if (!sites.includes(old)) continue
    const dia_diem_nhan_phan_bo = sites.map((name) => (name === old ? next : name))
    await carbonApi.ghi.sua(
      'dong_lci',
      line.id,
      { dia_diem_nhan_phan_bo, dia_diem_phan_bo: null },
      { du_an_id: period },
    )
  }
}

export async function moFormDiaDiem(ctx: ScreenContext, id: number | null) {
  const site = ctx.sites?.find((one) => one.id === id)
  if (id !== null && !site) return
  const owner = { du_an_id: ctx.duAnId }
  const saved = await forms.moForm({
    tieuDe: site ? 'Sửa địa điểm' : 'Thêm địa điểm',
    truong: [
      { ma: 'ten', nhan: 'Tên địa điểm', batBuoc: true, giaTri: site?.ten },
      { ma: 'ma', nhan: 'Mã viết tắt', giaTri: site?.ma },
      {
        ma: 'loai',
        nhan: 'Loại',
        kieu: 'select',
        batBuoc: true,
        giaTri: site?.loai || 'NHA_MAY',
        chon: optionsOf(LOAI_DIA_DIEM, site?.loai),
      },
      { ma: 'dia_ban', nhan: 'Địa bàn', giaTri: site?.dia_ban },
      { ma: 'co_cau', nhan: 'Cơ cấu tổ chức', rongHet: true, giaTri: site?.co_cau },
      { ma: 'ghi_chu', nhan: 'Ghi chú', kieu: 'textarea', rongHet: true, giaTri: site?.ghi_chu },
    ],
    async luu(values) {
      await luu(ctx, 'dia_diem', site, values, owner)
      if (site && site.ten !== values.ten) await doiTenNoiNhan(owner.du_an_id!, site.ten, String(values.ten))
    },
  })
  if (saved) await ctx.tinhLai(false)
}

/** Others may have linked lines since the screen was drawn. */
const soDongGan = async (ctx: ScreenContext, field: 'san_pham_id' | 'dia_diem_id', id: number) =>
  (await carbonApi.danhMuc.lci(ctx.duAnId!)).filter((line) => String(line[field]) === String(id)).length

export async function xoaSanPham(ctx: ScreenContext, id: number) {
  const product = ctx.products?.find((one) => one.id === id)
  if (!product) return
  await deleteRecord(ctx, 'san_pham', id, async () => {
    const count = await soDongGan(ctx, 'san_pham_id', id)
    const linked = count
      ? ` ${count} dòng LCI đang gắn trực tiếp sản phẩm này sẽ mất liên kết và không còn được tính vào CFP.`
      : ''
    return {
      tieuDe: 'Xóa sản phẩm',
      noiDung: `Xóa ${product.ma} khỏi kỳ báo cáo?${linked} Tỷ lệ phân bổ của các sản phẩm còn lại sẽ thay đổi theo.`,
      nhanDongY: 'Xóa sản phẩm',
    }
  })
}

export async function xoaDiaDiem(ctx: ScreenContext, id: number) {
  const site = ctx.sites?.find((one) => one.id === id)
  if (!site) return
  await deleteRecord(ctx, 'dia_diem', id, async () => {
    const count = await soDongGan(ctx, 'dia_diem_id', id)
    const made = (ctx.products ?? []).filter((one) => String(one.dia_diem_id) === String(id))
    const linked = [
      count && ` ${count} dòng LCI đang gắn địa điểm này sẽ mất liên kết địa điểm.`,
      // What was shared by the site's products is then shared by all.
      made.length && ` ${made.map(({ ma }) => ma).join(', ')} không còn địa điểm sản xuất.`,
    ]
      .filter(Boolean)
      .join('')
    return { tieuDe: 'Xóa địa điểm', noiDung: `Xóa ${site.ten}?${linked}`, nhanDongY: 'Xóa địa điểm' }
  })
}

const nhanLoaiDD = (site: CarbonSite) => parts.nhan(LOAI_DIA_DIEM[site.loai ?? 'NHA_MAY'] ?? site.loai, 'mo')

function bangSanPham(ctx: ScreenContext) {
  const products = ctx.products ?? []
  const total = products.reduce((sum, { san_luong_kg }) => sum + san_luong_kg, 0)
  return html`${
    Math.abs(total) < 1e-9
      ? parts.ghiChu('Chưa sản phẩm nào có sản lượng nên chưa tính được tỷ lệ phân bổ.', 'canh-bao')
      : nothing
  }${parts.the(
    'Dòng sản phẩm và cơ sở phân bổ theo khối lượng',
    parts.bang(
      [
        { nhan: 'Mã', lay: (one) => html`<b>${one.ma}</b>` },
        { nhan: 'Tên sản phẩm', lay: (one) => one.ten },
        { nhan: 'Địa điểm sản xuất', lay: (one) => one.dia_diem_ten ?? '—' },
        { nhan: 'Sản lượng', so: true, chinh: true, lay: (one) => tools.soLuong(one.san_luong) },
        { nhan: 'Đơn vị', lay: (one) => one.don_vi_san_luong },
        { nhan: 'Hệ số quy đổi', so: true, lay: (one) => tools.soLuong(one.he_so_quy_doi_kg, 4) },
        { nhan: 'Quy đổi (kg khô)', so: true, lay: (one) => tools.so(one.san_luong_kg) },
        {
          nhan: 'Tỷ lệ phân bổ',
          so: true,
          lay: (one) => html`<b>${tools.pct(total > 0 ? one.san_luong_kg / total : 0, 3)}</b>`,
        },
        parts.editColumn(ctx, moFormSanPham, xoaSanPham),
      ],
      products,
      { cuon: false, trongText: 'Kỳ báo cáo chưa có sản phẩm.' },
    ),
    {
      phu: `Tổng ${tools.so(total)} kg`,
      khit: true,
      hanhDong: button('Thêm sản phẩm', () => void moFormSanPham(ctx, null), {
        look: 'btn btn-sm btn-primary',
        id: 'them-sp',
      }),
    },
  )}`
}

function bangDiaDiem(ctx: ScreenContext) {
  const lines = new Map<string, number>()
  for (const { dia_diem_id } of ctx.lciDS) lines.set(String(dia_diem_id), (lines.get(String(dia_diem_id)) ?? 0) + 1)
  return parts.the(
    'Địa điểm trong phạm vi',
    parts.bang(
      [
        { nhan: 'Mã', lay: (one) => one.ma || '—' },
        { nhan: 'Tên địa điểm', lay: (one) => html`<b>${one.ten}</b>` },
        { nhan: 'Loại', lay: nhanLoaiDD },
        { nhan: 'Địa bàn', nho: true, lay: (one) => one.dia_ban || '—' },
        { nhan: 'Số dòng LCI', so: true, lay: (one) => lines.get(String(one.id)) ?? 0 },
        { nhan: 'Ghi chú', nho: true, lay: (one) => one.co_cau || one.ghi_chu },
        parts.editColumn(ctx, moFormDiaDiem, xoaDiaDiem),
      ],
      ctx.sites,
      { cuon: false, trongText: 'Kỳ báo cáo chưa có địa điểm.' },
    ),
    {
      khit: true,
      hanhDong: button('Thêm địa điểm', () => void moFormDiaDiem(ctx, null), {
        look: 'btn btn-sm btn-outline-secondary',
        id: 'them-dd',
      }),
    },
  )
}

export const sanPham: Screen = {
  nap: loadInventory,
  ve: (ctx) => html`${bangSanPham(ctx)}${bangDiaDiem(ctx)}`,
}
