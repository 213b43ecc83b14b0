// Procurement packages of the sample company: one before its quotations, one with all three, one near its end.
import type { Backend } from '#backend/services'
import { EOFFICE_LETTERS, type SampleLetter } from '#backend/outside/eoffice'
import { dayFirst } from '#hosomuasam/core/dates'
import { boVanBan } from '#hosomuasam/core/document-sets'
import { goiMoi } from '#hosomuasam/core/package'
import { bangKeMoi } from '#hosomuasam/statements/core/statement'
import { newStatementLine } from '#hosomuasam/statements/core/vouchers'
import type { Statement } from '#records/payment-statements'
import { C_BK, C_GOI, type GoodsLine, type ProcurementPackage } from '#records/procurement'
import { addDays, today } from '#utils/dates'
import { accounts, type SampleRecords } from '#backend/seed/index'
import { quotationPdf } from './quotation-papers'
import { signedPaper } from './signed-papers'

/**
 * The position in g is the position of the firm in the list below. Without a last argument dg
 * stays empty, as for goods whose price is not settled yet.
 */
const line = (ten: string, dvt: string, sl: number, g: GoodsLine['g'], dg: GoodsLine['dg'] = ''): GoodsLine => ({
  ten,
  dvt,
  sl,
  g,
  dg,
  kt: ['', '', ''],
  yc: '',
  vat: 8,
})
/**
 * The order matters: prices in g, the signers of the quotations and the tax codes are all matched
 * to these firms by position.
 */
const firms = ['Công ty TNHH Tin học Sao Đồng', 'Công ty CP Thiết bị Lộc Ninh', 'Công ty TNHH TM DV Hưng Vạn']
/**
 * The position makes the details differ. The second firm, at 1, gets number BG-02, tax code
 * 3900000101 and the address Số 4, đường N2.
 */
const quoted = (day: string) =>
  firms.map((ten, at) => ({
    ten,
    so: `BG-0${at + 1}`,
    ngay: day,
    ncc: { mst: `390000010${at}`, dc: `Số ${at + 3}, đường N${at + 1}, Tây Ninh`, dd: '', dt: `0000 000 20${at}` },
  }))

/** All three quotations of the air conditioners in one file. */
async function airConditionerPapers({ files }: Backend, day: string, goods: GoodsLine[]) {
  // The record holds 2026-12-01 where the printed quotation needs 01/12/2026.
  const [yyyy, mm, dd] = day.split('-')
  // The signer in dd must come after the spread of ncc, which carries an empty dd that would
  // otherwise win.
  const papers = quoted(day).map(({ ten, so, ncc }, at) => ({
    ten,
    so,
    ...ncc,
    ngay: `${dd}/${mm}/${yyyy}`,
    dd: ['Mai Văn Sáng', 'Lý Thị Ninh', 'Đặng Hưng'][at]!,
    tk: `0000 0000 020${at}`,
    nh: 'Ngân hàng Mẫu – CN Tây Ninh',
    hang: goods.map((one) => ({ ten: one.ten, dvt: one.dvt, sl: Number(one.sl), dg: Number(one.g[at]), vat: 8 })),
  }))
  const content = await quotationPdf(papers)
  // The folder is the id of the package that names this file. The rules find the owner of a paper
  // by that folder, so the two must change together.
  const path = 'hsms/mau-may-lanh/1-Ba_bao_gia_may_lanh.pdf'
  await files.put(path, content, 'application/pdf')
  // The size is that of the bytes just stored, so the entry in the package agrees with the file.
  return { ten: 'Ba báo giá máy lạnh.pdf', path, co: content.length, kieu: 'application/pdf' }
}

/** What the e-office knows of the sample packages: letters that were signed there, and one that still waits. */
async function letters({ files }: Backend, packages: Record<string, ProcurementPackage>): Promise<SampleRecords> {
  // Each code must be both a key in the ngay of its package and the dayCode of one of its
  // documents: the first gives the letter its date, the second its template and title.
  const rows: [pack: string, code: string, status: string][] = [
    ['mau-may-lanh', 'dn', 'Đã ký'],
    ['mau-may-lanh', 'tm', 'Đã phát hành'],
    ['mau-mai-kho', 'dn', 'Đang trình ký'],
  ]
  const found: SampleRecords = {}
  for (const [pack, code, trang_thai] of rows) {
    const purchase = packages[pack]!
    // A code that no document of the package has would leave nothing to take apart here and stop
    // the seeding.
    const { template, name } = boVanBan(purchase).find(({ dayCode }) => dayCode === code)!
    const file = `eoffice/${pack}-${code}.pdf`
    // "Đã ký" and "Đã phát hành" begin with "Đã", but "Đang trình ký" does not, so the third
    // letter gets no PDF.
    const isSigned = trang_thai.startsWith('Đã')
    if (isSigned) await files.put(file, await signedPaper(purchase, template), 'application/pdf')
    const letter: SampleLetter = {
      trich_yeu: `${name} về việc ${purchase.ten_goi}`,
      trang_thai,
      ngay: dayFirst(purchase.ngay[code]),
    }
    // The key file is left out altogether for a letter that still waits, rather than being set to
    // nothing.
    found[`${EOFFICE_LETTERS}/${pack}-${code}`] = { ...letter, ...(isSigned && { file }) }
  }
  return found
}

/**
 * The order is fixed by what needs what: the quotation file is stored first because a package
 * names it, and the letters come last because their PDFs are drawn from the finished packages. All
 * days count back from today, so the sample keeps its age whenever it is made.
 */
export async function sample(backend: Backend): Promise<SampleRecords> {
  const now = today()
  const before = (days: number) => addDays(now, -days)
  // Later spreads win: the fields of a new package, then the stamps, then whatever the caller
  // gives in more. With an age of 14 the package was made 14 days ago and last changed 13 days
  // ago.
  const pack = (owner: string, age: number, more: Partial<ProcurementPackage>): ProcurementPackage => {
    const name = accounts[owner]?.hoTen ?? owner
    // Seeded as version 1, so the first save of a sample package must carry 2.
    const stamps = { tao_boi_ten: name, sua_boi: owner, sua_boi_ten: name, tao_luc: new Date(before(age)), _ver: 1 }
    return { ...goiMoi(undefined, owner, before(age)), ...stamps, sua_luc: new Date(before(age - 1)), ...more }
  }
  // The last number is the settled price, here below all three offers: 5,400,000 against 5,450,000
  // at the lowest.
  const printers = [
    line('Máy in laser đen trắng khổ A4, in hai mặt', 'cái', 4, [5_450_000, 5_600_000, 5_520_000], 5_400_000),
    line('Hộp mực thay thế', 'hộp', 8, [890_000, 920_000, 905_000], 880_000),
  ]
  // No settled price yet, only the three offers, since this package stops after its quotations.
  const airConditioners = [
    line('Máy lạnh treo tường 2 HP', 'bộ', 5, [14_900_000, 15_300_000, 15_100_000]),
    line('Vật tư, nhân công lắp đặt', 'bộ', 5, [1_850_000, 1_900_000, 1_800_000]),
  ]
  // The same day, 8 days back, goes into the PDF and into bao_gia below, so that the paper and the
  // record tell the same.
  const papers = await airConditionerPapers(backend, before(8), airConditioners)
  // These ids are used again by the letters and by the folder of the quotation file. Only
  // mau-may-in is marked as paid, so it is the one on which the rules for settled packages can be
  // seen.
  const packages = {
    'mau-mai-kho': pack('vanphong', 2, {
      ten_goi: 'sửa chữa mái nhà kho vật tư',
      mo_ta: 'mái tôn dột, hư hỏng vật tư trong mùa mưa',
      dia_diem: 'Nhà kho vật tư – Văn phòng Công ty',
      items: [line('Tôn lạnh mạ màu dày 0,45 mm', 'm²', 320, ['', '', '']), line('Nhân công', 'gói', 1, ['', '', ''])],
      ngay: { dn: before(2) },
    }),
    'mau-may-lanh': pack('vanphong', 14, {
      ten_goi: 'mua máy lạnh cho phòng thử nghiệm',
      dia_diem: 'Phòng Quản lý chất lượng',
      items: airConditioners,
      tep_bg: [{ ...papers, cot: ['0', '1', '2'], luc: before(7), boi: accounts.vanphong!.hoTen! }],
      bao_gia: quoted(before(8)),
      ngay: { dn: before(14), tm: before(12) },
      tm: { han: before(6), han_gio: '16 giờ 00', hieuluc: 15, dt: '0000 000 115', email: 'muasam@dorvan.example' },
    }),
    'mau-may-in': pack('admin', 40, {
      ten_goi: 'mua máy in cho các phòng',
      dia_diem: 'Văn phòng Công ty',
      hinh_thuc: 'duoi_50',
      items: printers,
      bao_gia: quoted(before(35)),
      ngay: { dn: before(40), tm: before(38) },
      ncc: { ...goiMoi(undefined).ncc, ten: firms[0]!.toUpperCase(), ten_thuong: firms[0]!, mst: '3900000100' },
      chung_tu: { dn_duyet: true, hoa_don: true },
      hoa_don: { so: '0000217', kyhieu: '1C26TSD', ngay: before(10) },
      thanh_toan: { xong: true, ngay: before(5) },
    }),
  }
  // Records are keyed by collection and id, as in the paths by which the rules look them up.
  const stored = Object.entries(packages).map(([id, pack]) => [`${C_GOI}/${id}`, pack])
  return {
    ...(Object.fromEntries(stored) as SampleRecords),
    ...(await letters(backend, packages)),
    [`${C_BK}/mau-dich-vu`]: statement(before(30)),
  }
}

/** Last month's card payments of the office. */
function statement(day: string): Statement {
  // One name serves for the payer of each line, the person in the list of cards and the maker, so
  // that they match even when the account is missing and the uid stands in.
  const name = accounts.vanphong?.hoTen ?? 'vanphong'
  // Spread after the empty line in both rows below, so it overrides the defaults. The card digits
  // are those given for the same person under nguoi.
  const paid = { ngay_hd: day, ngay_tt: day, nguoi: name, the4: '4242' }
  // From 2026-11-05 the statement is opened for 2026-11 and its title reads 11/2026.
  return {
    ...bangKeMoi(day.slice(0, 7)),
    ten: `Dịch vụ trực tuyến tháng ${day.slice(5, 7)}/${day.slice(0, 4)}`,
    chu_truong: [
      {
        id: 'truc-tuyen',
        ten: 'phí lưu trữ và họp trực tuyến',
        can_cu: 'Tờ trình số 12/TTr-VP',
        ncc_khop: 'Sao Đồng, Lộc Ninh',
        nguoi: [name],
      },
    ],
    nguoi: [{ ten: name, the4: '4242', tk: '0000 0000 0042', nh: 'Ngân hàng của Công ty – CN Tây Ninh' }],
    dong: [
      { ...newStatementLine(), ...paid, ncc: 'Sao Đồng Cloud', mo_ta: 'Lưu trữ 2 TB', so_hd: 'SDC-2041', so_tien: 20 },
      { ...newStatementLine(), ...paid, ncc: 'Lộc Ninh Meet', so_hd: 'LN-77', tien_te: 'VND', so_tien: 450_000 },
    ],
    tao_boi: 'vanphong',
    tao_boi_ten: name,
    sua_boi: 'vanphong',
    sua_boi_ten: name,
    _ver: 1,
    tao_luc: new Date(day),
    sua_luc: new Date(day),
  }
}
