// A new procurement package, what others may know of one, and the wordings that follow from it.
import type { GoodsLine, ProcurementPackage, IndexEntry, ProcurementSettings } from '#records/procurement'
import { today } from '#utils/dates'
import { codeKey } from '#utils/text'
import { DEFAULT_SETTINGS, TWO_INSTALMENTS, BLANK } from '#hosomuasam/constants'
import { docSo } from './names'
import { dinhDangSo } from './numbers'
import { indexedInvoices, splitInvoiceNumbers } from './paid-twice'
import { tinhDuToan } from './prices'

/** A copy of plain data down to its last part. */
export const banSao = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value)) as Value

/** A goods line before anything is typed. */
export const emptyLine = (): GoodsLine => ({
  ten: '',
  dvt: '',
  sl: '',
  g: ['', '', ''],
  kt: ['', '', ''],
  yc: '',
  dg: '',
  vat: '',
})

/** Writes a value at a dotted path; steps that are missing are made on the way. */
export function setAtPath(record: object, path: string, value: unknown) {
  const steps = path.split('.')
  const last = steps.pop()!
  let at = record as Record<string, unknown>
  for (const [n, step] of steps.entries()) {
    noHoles(at, step, {})
    at = (at[step] ??= /^\d+$/.test(steps[n + 1] ?? last) ? [] : {}) as Record<string, unknown>
  }
  noHoles(at, last, '')
  at[last] = value
}

/** The store takes no list with holes. */
function noHoles(list: unknown, index: string, filler: unknown) {
  if (Array.isArray(list)) while (list.length < Number(index)) list.push(banSao(filler))
}

/** Its defaults also lie under packages that were stored before a field existed (`withAllFields`). */
export function goiMoi(
  settings: Partial<ProcurementSettings> | undefined,
  creator = '',
  day = today(),
): ProcurementPackage {
  // Copies: a later change of the settings changes no package.
  const all = banSao({ ...DEFAULT_SETTINGS, ...settings })
  const year = day.slice(0, 4)
  return {
    tao_boi: creator,
    ngay_tao: day,
    trang_thai: 'dang_lam',
    ten_goi: '',
    dn_lydo: '',
    du_an: `Kế hoạch vốn giá thành năm ${year}`,
    nguon_von: `Chi phí giá thành năm ${year}`,
    thoi_gian_th: '',
    dia_diem: '',
    cty_dc: all.cty_dc,
    dieule_ngay: all.dieule_ngay,
    items: [],
    vat_pct: 8,
    bao_gia: [{ ten: '' }, { ten: '' }, { ten: '' }],
    hinh_thuc: 'nho_le',
    kh_loai: 'trong',
    kh_ms: all.kh_ms,
    khlcnt: {},
    ngay: {},
    so: {},
    da_ky: {},
    tm: { han_gio: '16 giờ 00', hieuluc: 15, dt: all.tm_dt, email: all.tm_email },
    yc_han: '',
    bbtt: { gio: '15 giờ 00 phút', gio_kt: '15 giờ 35 phút' },
    hd: { hinhthuc: 'Trọn gói', tg: 15, tt_han: 15, bh_thang: 12, buoc_dot: 1000, dot: banSao(TWO_INSTALMENTS) },
    pl: { co: false, tg: '', lydo: '' },
    nt: {
      gio_bd: '13 giờ 00 phút',
      gio_kt: '14 giờ 00 phút',
      noidung: '',
      chatluong: 'Hàng hóa mới 100%, đạt yêu cầu như hợp đồng.',
      ykien: 'Lắp đặt đúng vị trí và hoạt động tốt, đạt yêu cầu.',
      ketluan: 'Chúng tôi đồng ý nghiệm thu và đưa vào sử dụng.',
    },
    tu: { dot: 1 },
    hoa_don: { so: '', kyhieu: '', ngay: '' },
    chung_tu: {},
    pb: all.pb ?? all.phong[0] ?? { ma: '', ten: '', tp: { ten: '', xh: 'Ông' } },
    nguoi_ky: { tgd: all.tgd, tp_khvt: all.tp_khvt, tp_tckt: all.tp_tckt, pp_ptql: all.pp_ptql },
    ncc: { ten: '', ten_thuong: '', dc: '', mst: '', dd: '', dd_xh: 'Ông', cv: 'Giám đốc', dt: '', tk: '', nh: '' },
    sd: { ten: '', xh: 'Ông', cv: '', dv: '' },
  }
}

/** A stored package over a new one: older packages lack fields, and parts of fields, through which the pages walk. */
export function withAllFields<Stored extends Partial<ProcurementPackage>>(
  stored: Stored,
  whole: ProcurementPackage,
): ProcurementPackage & Stored {
  const pack = { ...whole, ...stored }
  return {
    ...pack,
    items: pack.items.map((line) => Object.assign({ ten: '', g: ['', '', ''] }, line)),
    hd: { ...pack.hd, dot: (pack.hd.dot ?? []).map((part) => Object.assign({ dk: '' }, part)) },
  }
}

/** The day that says to which year a package belongs. */
export const packageDay = ({ ngay, ngay_tao }: Pick<ProcurementPackage, 'ngay' | 'ngay_tao'>, now: string) =>
  ngay?.dn ||
  Object.values(ngay ?? {})
    .filter(Boolean)
    .sort()[0] ||
  ngay_tao ||
  now

/** Its invoices, however they are spelt: numbers are each seller's own. None without a tax code. */
export function invoiceKeys({ ncc, hoa_don }: Pick<ProcurementPackage, 'ncc' | 'hoa_don'>): string[] {
  const seller = codeKey(ncc?.mst)
  const numbers = splitInvoiceNumbers(hoa_don?.so).map((number) => codeKey(number).replace(/^0+(?=.)/, ''))
  return seller ? numbers.filter(Boolean).map((number) => [seller, codeKey(hoa_don.kyhieu), number].join(' ')) : []
}

/** As the index names them. */
export const invoiceIndex = (pack: Pick<ProcurementPackage, 'ncc' | 'hoa_don'>) => ({
  hoa_don: invoiceKeys(pack).join('|'),
  chung_tu: indexedInvoices(pack.hoa_don?.so, pack.ncc?.ten),
})

export function chiMucCuaGoi(pack: ProcurementPackage, now: string): Omit<IndexEntry, 'id' | 'sua_luc' | 'tra_luc'> {
  const ngay = packageDay(pack, now)
  const names = (pack.items ?? []).map(({ ten }) => String(ten ?? '').trim()).filter(Boolean)
  return {
    ten_goi: (pack.ten_goi ?? '').slice(0, 300),
    pb_ma: (pack.pb?.ma || 'KHVT').toUpperCase(),
    ngay,
    nam: ngay.slice(0, 4),
    gia: tinhDuToan(pack.items ?? [], pack.vat_pct).tc,
    hinh_thuc: pack.hinh_thuc || 'nho_le',
    hang: names.slice(0, 40).map((name) => name.slice(0, 160)),
    tao_boi: pack.tao_boi ?? '',
    tao_boi_ten: pack.tao_boi_ten ?? '',
    da_xoa: !!pack.da_xoa,
    ...invoiceIndex(pack),
  }
}

/** Why the package is needed, as long as nobody has written it. */
export function lyDoMacDinh({
  pb,
  ten_goi,
  mo_ta,
  dia_diem,
}: Pick<ProcurementPackage, 'pb' | 'ten_goi' | 'mo_ta' | 'dia_diem'>) {
  const proposal = `Phòng ${pb.ten} đề xuất Ban Tổng Giám đốc xem xét việc ${ten_goi || '…'} với các nội dung cụ thể như sau:`
  const need = (mo_ta ?? '').trim().replace(/(?<![.;:,\s])[.;:,\s]+$/, '')
  return need
    ? `Nhằm ${need.replace(/^nhằm\s+/iu, '')}, ${proposal}`
    : `Căn cứ vào tình hình thực tế và nhu cầu sử dụng tại ${dia_diem || '…'}, ${proposal}`
}

/** The contract's payment clause, from the instalments with their amounts. */
export function cauTienDo(parts: { dk: string; tien: number }[]): string {
  const [only] = parts
  if (!only) return 'Bên A thanh toán cho bên B theo thỏa thuận của hai bên.'
  if (parts.length > 1) return `Bên A thanh toán cho bên B theo ${parts.length} đợt:`
  const condition =
    only.dk.replace(/^\s*còn lại\s*/iu, '').trim() || 'sau khi bên B hoàn thành công việc, kèm theo chứng từ liên quan'
  return (
    `Bên A thanh toán cho bên B một (01) lần, bằng 100% giá trị hợp đồng ${condition}. ` +
    `Tương ứng với số tiền: ${only.tien ? `${dinhDangSo(only.tien)} VNĐ, bằng chữ: ${docSo(only.tien)}` : `${BLANK} VNĐ, bằng chữ: ${BLANK}`}.`
  )
}
