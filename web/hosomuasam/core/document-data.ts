// What the documents of a package are filled with: one flat record, whose names stand in the templates as [[name]].
// A value that is missing prints "……"; an empty one prints nothing.
import { SIGNING_DEPARTMENTS, PROCEDURE_CEILINGS, BLANK } from '#hosomuasam/constants'
import {
  COMPANY_DETAILS,
  GENERAL_BASES,
  TENDER_BASES,
  CONTRACT_BASES,
  BLANK_DAY,
  PLACE_OF_ISSUE,
  PURCHASING_RULES,
} from '#hosomuasam/document-constants'
import type { ProcurementPackage, WordingRule } from '#records/procurement'
import { today } from '#utils/dates'
import { settings } from '#utils/settings'
import { dayFirst, tachNgay } from './dates'
import { TENDER_DOCUMENTS, APPOINTMENT_DOCUMENTS } from './document-sets'
import { boDau, docSo, gonDaySo, tidyCompanyName, tenThuong, vietHoaDau } from './names'
import { dinhDangSo, asNumber } from './numbers'
import { cauTienDo, lyDoMacDinh } from './package'
import { chiaDotHieuLuc, advanceInstalment, hasContractPrices, tinhDuToan, tinhHopDong, type VatGroup } from './prices'
import { lyDoPhatSinh, planYear } from './procedure'
import { luaChonNhaThau, ycKyThuat } from './requirements'
import { choKy, docCho, dsSuDung } from './signers'

const upper = (text: string) => text.toLocaleUpperCase('vi')
/**
 * null and undefined become '', while the number 0 becomes "0" and so counts as filled.
 */
export const trimmed = (value: unknown) => String(value ?? '').trim()
/** Missing instead of empty, so that the document leaves room for it. */
const orBlank = (value: unknown) => trimmed(value) || undefined
/**
 * undefined for 0 and for what reads as no number, which leaves room to write; the cells of the
 * goods table add `?? ''` to stay empty instead.
 */
const amount = (value: unknown) => (asNumber(value) ? dinhDangSo(value) : undefined)
/** A sum that is not known yet is written by hand; nobody signs for 0 dong. */
const total = (value: number) => (value ? dinhDangSo(value) : BLANK)
/** "Mười lăm nghìn đồng" */
export const inWords = (value: number) => vietHoaDau(docSo(value))

// ---- signatures

interface Signature {
  /** Head of the box, position, name. */
  dv: string
  cv: string
  ten: string
}
type Column = 1 | 2 | 3 | 4
/** Names in `c1_ten` to `c4_ten`; one of the marks says how many boxes the row has. */
export type SignatureRow = { [Part in `c${Column}_${'dv' | 'cv' | 'ten'}`]?: string } & Partial<
  Record<'ky1' | 'ky2' | 'ky3' | 'ky4', true>
>

/** Rows of at most three, filled evenly; nobody signs twice. */
function signatureRows(all: Signature[]): SignatureRow[] {
  // The first box of a name stays, so the order in which callers list the boxes decides under
  // which position somebody signs. Boxes without a name all stay; otherwise two open positions
  // would fall together into one.
  const people = all.filter(({ ten }, at) => !ten || all.findIndex((one) => boDau(one.ten) === boDau(ten)) === at)
  const rows = Math.ceil(people.length / 3)
  // 4 people make two rows of 2, not 3 and 1; 5 make rows of 3 and 2. For nobody the width is NaN,
  // but then no row is built.
  const width = Math.ceil(people.length / rows)
  return Array.from({ length: rows }, (_, row) => {
    const boxes = people.slice(row * width, (row + 1) * width)
    // Columns count from 1 again in each row: its second box gives c2_dv, c2_cv and c2_ten. The
    // keys of Signature are thus part of the field names.
    const cells = boxes.flatMap((box, at) =>
      Object.entries(box).map(([part, text]): [string, string] => [`c${at + 1}_${part}`, text]),
    )
    return { ...Object.fromEntries(cells), [`ky${boxes.length}`]: true }
  })
}

/**
 * Without a name the title is left out, too, where a lone "Ông" would be printed otherwise.
 */
const withTitle = (xh: string | undefined, name: string) => (name ? `${xh || 'Ông'} ${name}` : undefined)

/**
 * Gathers the people of the company, the contractor and the using units, and lays them out as
 * single names, as numbered hdkt fields and as signature rows. canCuNghiemThu and duLieuChiDinh
 * read some of these fields again, so renaming one touches code as well as templates.
 */
function signers(pack: ProcurementPackage) {
  const head = docCho(pack, 'pb')
  const pb_ma = trimmed(head.ma) || 'KHVT'
  // True when another department than KHVT leads. duLieuChiDinh then fills one column for each of
  // the two; otherwise both columns stay empty.
  const co_pb = pb_ma !== 'KHVT'
  const leader = docCho(pack, 'tgd')
  // `slots[0]` is printed below as tp_khvt, so the first entry of SIGNING_DEPARTMENTS must stay
  // that of KHVT.
  const slots = SIGNING_DEPARTMENTS.map(({ k }) => choKy(pack, k))
  // The main department signs first, and only once.
  const departments = [{ ...head, ma: pb_ma }, ...slots.filter(({ ma }) => ma !== pb_ma)]
  const boxes = departments.map(({ ma, cv, ten }) => ({ dv: `PHÒNG ${upper(ma)}`, cv, ten: trimmed(ten) }))
  const contractor = { dv: 'ĐẠI DIỆN BÊN B', cv: trimmed(pack.ncc.cv), ten: trimmed(pack.ncc.dd) }
  const units = dsSuDung(pack).map(({ dv, cv, ten }) => ({ dv: upper(dv ?? ''), cv: cv ?? '', ten: trimmed(ten) }))
  // An accent may be stored as a character of its own; NFC joins it to its letter, without which
  // the pattern would miss "Phó". A deputy's position is printed under a line "KT. TỔNG GIÁM ĐỐC".
  const isDeputy = /^phó/iu.test(leader.cv.normalize('NFC'))
  const participants = departments.map(({ xh, ten, cv }) => ({ ten: withTitle(xh, ten), cv }))
  // hdkt1 to hdkt4 are filled even with fewer boxes: '' prints nothing, whereas a missing field
  // would print dots. The using units stand in ky_hang and are left out of ky_tt.
  return {
    pb_ma,
    pb_ten: head.phong.replace(/^phòng\s+/iu, ''),
    pb_hoa: upper(head.phong.replace(/^phòng\s+/iu, '')),
    pb_tp: trimmed(head.ten),
    pb_cv_hoa: upper(head.cv),
    co_pb,
    tp_khvt: slots[0]!.ten,
    tp_khvt_cv_hoa: upper(slots[0]!.cv),
    tgd: trimmed(leader.ten),
    tgd_xh: leader.xh,
    tgd_cv: leader.cv,
    tgd_ky: isDeputy ? `KT. TỔNG GIÁM ĐỐC\n${upper(leader.cv)}` : upper(leader.cv),
    hdkt_bon: boxes.length > 3,
    ...Object.fromEntries(
      [0, 1, 2, 3].flatMap((at) => [
        [`hdkt${at + 1}_ten`, boxes[at]?.ten ?? ''],
        [`hdkt${at + 1}_dv`, boxes[at]?.dv ?? ''],
      ]),
    ),
    tham_gia: participants,
    su_dung: dsSuDung(pack).map(({ xh, ten, cv, dv }) => ({
      ten: withTitle(xh, ten),
      cv: orBlank(cv),
      dv: orBlank(dv),
    })),
    ky_tt: signatureRows([...boxes, contractor]),
    ky_hang: signatureRows([...boxes, ...units, contractor]),
  }
}

// ---- days and numbers

const everyDocument = [...TENDER_DOCUMENTS, ...APPOINTMENT_DOCUMENTS]

/** Of each document: `hd_ngay` "05/10/2026", `hd_dd`, `hd_mm`, `hd_yyyy`, `hd_so`, and `hd_so_in` with room for a number. */
export function datesAndNumbers({ ngay, so: numbers }: Pick<ProcurementPackage, 'ngay' | 'so'>) {
  const values: Record<string, string> = {}
  // Both sets share codes such as dn and hd. These are written twice with the same result, since a
  // value depends on its code alone; so the record has the same fields whatever the procedure.
  for (const { dayCode: code, numberCode: number } of everyDocument) {
    if (code) {
      // A day that is absent or malformed comes back as empty strings, hence `||` below: `??`
      // would let them through.
      const day = tachNgay(ngay?.[code])
      values[`${code}_ngay`] = day.ngay || BLANK_DAY
      for (const part of ['dd', 'mm', 'yyyy'] as const) values[`${code}_${part}`] = day[part] || BLANK
    }
    if (number) {
      values[`${number}_so`] = trimmed(numbers?.[number])
      values[`${number}_so_in`] = trimmed(numbers?.[number]) || BLANK
    }
  }
  return values
}

// ---- goods and prices

/** "Thuế GTGT 8% (mục 1–3)"; the items are named only where rates differ. */
const taxLines = (groups: VatGroup[]) =>
  groups.map(({ pct, muc, tien }) => ({
    nhan: `Thuế GTGT ${dinhDangSo(pct)}%${groups.length > 1 ? ` (mục ${gonDaySo(muc)})` : ''}`,
    tien: dinhDangSo(tien),
  }))

/**
 * Puts estimate and contract of the same goods side by side. Lines are matched by position, so
 * tinhDuToan and tinhHopDong must return one line per item in the order of pack.items.
 */
function goods(pack: ProcurementPackage) {
  const estimate = tinhDuToan(pack.items ?? [], pack.vat_pct)
  const contract = tinhHopDong(pack.items ?? [], pack.vat_pct)
  // While this is false, price is 0: hd_gia is BLANK, Hd_chu is missing and hd_vats is empty. With
  // 80 typed for one line of two, 80 is not printed as the price of the contract, though the line
  // itself still shows it.
  const priced = hasContractPrices(pack)
  const price = priced ? contract.gia : 0
  const { texts } = ycKyThuat(pack)
  const items = estimate.dong.map((line, at) => ({
    stt: String(at + 1),
    ten: trimmed(line.ten),
    dvt: trimmed(line.dvt),
    sl: asNumber(line.sl) ? dinhDangSo(line.sl) : '',
    yc: texts[at] ?? '',
    ...Object.fromEntries([0, 1, 2].map((j) => [`g${j + 1}`, amount(line.g?.[j]) ?? ''])),
    gtb: amount(line.gtb) ?? '',
    ttdt: amount(line.ttdt) ?? '',
    dg: amount(line.dg) ?? '',
    tt: amount(contract.dong[at]!.tt) ?? '',
  }))
  // estimate and price are taken out again by duLieuVanBan, which needs them for the instalments
  // and the direct appointment. With a single item items_dau is empty.
  return {
    items,
    // Above sums: the last line stays on their page.
    items_dau: items.slice(0, -1),
    items_cuoi: items.slice(-1),
    dt_tong: total(estimate.tong),
    dt_vats: estimate.tc ? taxLines(estimate.vats) : [],
    dt_tc: total(estimate.tc),
    hd_tien_hang: priced ? dinhDangSo(contract.tienHang) : undefined,
    hd_vats: priced ? taxLines(contract.vats) : [],
    hd_gia: total(price),
    Hd_chu: price ? inWords(price) : undefined,
    estimate,
    price,
  }
}

/** Prices whose firm nobody has named yet stand on paper, too, with room for the name: else the table would be empty. */
function quotations(pack: ProcurementPackage) {
  const isPriced = (at: number) => !!pack.items?.some(({ g }) => asNumber(g?.[at]) > 0)
  const heads = [0, 1, 2].map((at) => {
    const head = pack.bao_gia?.[at]
    // A column with neither name nor price is passed on as it is, possibly undefined. With prices
    // 80 and 70 and no names, the first two columns get BLANK and the third stays untouched.
    return trimmed(head?.ten) || !isPriced(at) ? head! : { ...head, ten: BLANK }
  })
  return luaChonNhaThau({ ...pack, bao_gia: heads })
}

/** What the acceptance is about, as long as nobody has written it. */
export const defaultAcceptanceText = ({ ten_goi, dia_diem }: Pick<ProcurementPackage, 'ten_goi' | 'dia_diem'>) =>
  `Nghiệm thu khối lượng, chất lượng hàng hóa và công việc của gói thầu “${ten_goi || '…'}” tại ${dia_diem || '…'} theo hợp đồng đã ký.`

// ---- the record

export type DocumentData = ReturnType<typeof duLieuVanBan>

/**
 * Builds the record in two steps: base first, then the papers of the acceptance and the fields of
 * direct appointments, because both read names from base. For a new field, choose between
 * undefined and '' with care, as this decides whether the paper shows dots or nothing.
 */
export function duLieuVanBan(pack: ProcurementPackage) {
  const { estimate, price, ...prices } = goods(pack)
  const { ncc, tm, hd, nt, pl } = pack
  // Until the contract is fully priced, price is 0 and the sentences under `dot` print BLANK for
  // both the figure and the words.
  const parts = chiaDotHieuLuc(price, hd)
  const advance = advanceInstalment(parts, pack)
  const quoted = quotations(pack)
  const ncc_ten = upper(trimmed(ncc.ten))
  // On equal names the later entry wins, so a field written out here would replace one from the
  // three spreads. `dot` stays empty for a single instalment.
  const base = {
    ...datesAndNumbers(pack),
    ...signers(pack),
    ...prices,
    cty_ten: settings.companyName,
    cty_hoa: upper(settings.companyName),
    cty_dau: upper(settings.companyName.replace('Cổ phần', 'CP')),
    tap_doan_hoa: upper(settings.groupName),
    cty_dc: orBlank(pack.cty_dc),
    cty_mst: COMPANY_DETAILS.mst,
    cty_dt: COMPANY_DETAILS.dt,
    cty_tk: COMPANY_DETAILS.tk,
    cty_nh: COMPANY_DETAILS.nh,
    noi_lap: PLACE_OF_ISSUE,
    dieule_ngay: dayFirst(pack.dieule_ngay) || BLANK_DAY,
    quy_che: PURCHASING_RULES,
    can_cu_chung: GENERAL_BASES.map((cau) => ({ cau })),
    can_cu_dau_thau: TENDER_BASES.map((cau) => ({ cau })),
    can_cu_hop_dong: CONTRACT_BASES.map((cau) => ({ cau })),

    ten_goi: trimmed(pack.ten_goi) || '…',
    Ten_goi: vietHoaDau(trimmed(pack.ten_goi)) || '…',
    dn_lydo: trimmed(pack.dn_lydo) || lyDoMacDinh(pack),
    du_an: orBlank(pack.du_an),
    nguon_von: orBlank(pack.nguon_von),
    thoi_gian_th: orBlank(pack.thoi_gian_th),
    dia_diem: orBlank(pack.dia_diem),
    muc_dich: trimmed(pack.muc_dich) || 'Phục vụ sản xuất',

    tm_han: dayFirst(tm.han) || BLANK_DAY,
    tm_han_gio: orBlank(tm.han_gio),
    tm_hieuluc: orBlank(tm.hieuluc),
    tm_dt: orBlank(tm.dt),
    tm_email: orBlank(tm.email),
    yc_han: dayFirst(pack.yc_han) || BLANK_DAY,
    bbtt_gio: orBlank(pack.bbtt.gio),
    bbtt_gio_kt: orBlank(pack.bbtt.gio_kt),
    bao_gia: quoted.map((one, at) => ({
      stt: String(at + 1),
      ten: tidyCompanyName(one.name),
      gia: one.price === null ? '(chưa đủ các mục)' : dinhDangSo(one.price),
      ghi_chu: one.isLowest ? 'Giá thấp nhất' : '',
    })),

    ncc_ten: ncc_ten || undefined,
    ncc_ten_thuong: trimmed(ncc.ten_thuong) || (ncc_ten ? tenThuong(ncc_ten) : undefined),
    ncc_dc: orBlank(ncc.dc),
    ncc_mst: orBlank(ncc.mst),
    ncc_dt: orBlank(ncc.dt),
    ncc_tk: orBlank(ncc.tk),
    ncc_nh: orBlank(ncc.nh),
    ncc_dd: trimmed(ncc.dd),
    ncc_dai_dien: withTitle(ncc.dd_xh, trimmed(ncc.dd)),
    ncc_cv: orBlank(ncc.cv),
    ncc_cv_hoa: upper(trimmed(ncc.cv)) || 'GIÁM ĐỐC',

    hd_hinhthuc: orBlank(hd.hinhthuc),
    hd_tg: orBlank(hd.tg),
    hd_tt_han: orBlank(hd.tt_han),
    hd_bh_thang: orBlank(hd.bh_thang),
    tien_do: cauTienDo(parts),
    dot:
      parts.length > 1
        ? parts.map((one) => ({
            cau: `Đợt ${one.so}: ${dinhDangSo(one.pct)}% giá trị hợp đồng, ${one.dk}, tương ứng với số tiền ${total(one.tien)} VNĐ (bằng chữ: ${one.tien ? docSo(one.tien) : BLANK}).`,
          }))
        : [],
    tu_dot: String(advance?.so ?? 1),
    tu_pct: advance && dinhDangSo(advance.pct),
    tu_tien: advance && amount(advance.tien),
    Tu_chu: advance?.tien ? inWords(advance.tien) : undefined,

    pl_tg: orBlank(pl?.tg),
    pl_lydo: orBlank(pl?.lydo),

    nt_gio_bd: orBlank(nt.gio_bd),
    nt_gio_kt: orBlank(nt.gio_kt),
    nt_noidung: trimmed(nt.noidung) || defaultAcceptanceText(pack),
    nt_chatluong: orBlank(nt.chatluong),
    nt_ykien: orBlank(nt.ykien),
    nt_ketluan: orBlank(nt.ketluan),

    _thay_chu: pack.thay_chu as WordingRule[] | undefined,
  }
  // duLieuChiDinh runs for the other procedures, too. Its muc_dich overrides the one in base and
  // follows the same rule, so a change belongs in both places.
  return {
    ...base,
    nt_can_cu: canCuNghiemThu(pack, base).map((cau) => ({ cau })),
    ...duLieuChiDinh(pack, base, estimate, hd),
  }
}

type Base = { pb_ma: string; pb_ten: string; pb_tp: string; tp_khvt: string; co_pb: boolean; ncc_ten_thuong?: string }

/** On which papers the acceptance rests: those that have a day. */
export function canCuNghiemThu(
  pack: ProcurementPackage,
  { pb_ma, pb_ten, ncc_ten_thuong }: Omit<Base, 'pb_tp' | 'tp_khvt' | 'co_pb'>,
) {
  const name = trimmed(pack.ten_goi) || '…'
  const G = `gói thầu “${name}”`
  const number = (code: string) => trimmed(pack.so?.[code]) || BLANK
  const day = (code: string) => dayFirst(pack.ngay?.[code])
  const direct = pack.hinh_thuc === 'chi_dinh'
  const by = direct ? '' : ` của phòng ${pb_ten} công ty`
  const plan = direct ? 'phê duyệt dự toán mua sắm và kế hoạch lựa chọn nhà thầu' : 'phê duyệt dự toán mua sắm nhỏ lẻ'
  const planned = direct ? 'phê duyệt dự toán và kế hoạch lựa chọn nhà thầu' : plan
  const result = direct ? 'phê duyệt kết quả lựa chọn nhà thầu' : 'phê duyệt kết quả mua sắm nhỏ lẻ'
  const submission = (code: string, about: string) =>
    `Tờ trình số ${number(code)}/TTr-${pb_ma}, ngày ${day(code)}${by} về việc ${about}, ${G}.`
  const decision = (code: string, about: string) =>
    `Quyết định số ${number(code)}/QĐ-CSDV, ngày ${day(code)} về việc ${about}, ${G}.`
  // The order here is the order in print. Sentences are built for undated papers as well, with a
  // gap after "ngày"; the last line of the function drops them.
  const sentences: [code: string, sentence: string][] = [
    ['dn', `Giấy đề nghị ngày ${day('dn')} của phòng ${pb_ten} công ty về việc ${name}.`],
    ['ttdt', submission('ttdt', plan)],
    ['qddt', decision('qddt', planned)],
    ['ttkq', submission('ttkq', result)],
    ['qdkq', decision('qdkq', result)],
    [
      'hd',
      `Hợp đồng mua bán, số ${number('hd')}/HĐ-CSDV, ngày ${day('hd')} được ký giữa ${settings.companyName.replace('Cổ phần', 'CP')} (chủ đầu tư) và ${ncc_ten_thuong || '…'} (nhà thầu).`,
    ],
    [
      'pl',
      `Phụ lục hợp đồng số ${number('pl')}/PLHĐ-CSDV ngày ${day('pl')} về việc kéo dài thời gian thực hiện hợp đồng.`,
    ],
  ]
  // An appendix needs its day and `pl.co`, so a day left over from one that was switched off names
  // no paper.
  return sentences.flatMap(([code, sentence]) => (day(code) && (code !== 'pl' || pack.pl?.co) ? sentence : []))
}

/** What only direct appointments print: their plan, and why this form. */
function duLieuChiDinh(
  pack: ProcurementPackage,
  base: Base,
  { tc }: { tc: number },
  hd: Partial<ProcurementPackage['hd']> | undefined,
) {
  const { kh_ms, khlcnt: plan } = pack
  const outside = pack.kh_loai === 'phat_sinh'
  // ps_lydo compares with this very string of dots, so both places must change together.
  const reason = vietHoaDau(lyDoPhatSinh(pack)) || '……'
  // Missing entries and blank names are dropped before counting: two names left give "02" in
  // so_bg, none gives "03".
  const names = (pack.bao_gia ?? []).map((head) => trimmed(head?.ten)).filter(Boolean)
  // A decision of 2026-05-04 gives "Tháng 5 năm 2026" as the usual start, the plus sign dropping
  // the zero; without a day the cell is empty.
  const decided = tachNgay(pack.ngay?.qddt)
  const duration = trimmed(hd?.tg)
  /** A cell that was cleared stays empty; one that was never written prints what is usual. */
  const cell = (key: 'ht' | 'pt' | 'tg_tc' | 'bat_dau' | 'tg_goi' | 'tuy_chon', usual: string) => plan[key] ?? usual
  const point = 'điểm a khoản 4 Điều 9 Quy định ban hành kèm'
  // A sum equal to the ceiling still takes the second sentence, and so does an unknown one,
  // printed as BLANK. That sentence spells out 500 triệu while the choice follows
  // PROCEDURE_CEILINGS.chi_dinh: change them together.
  const why =
    tc > PROCEDURE_CEILINGS.chi_dinh
      ? `Gói thầu thuộc trường hợp được chỉ định thầu theo ${point} ${PURCHASING_RULES} (nêu rõ trường hợp: …).`
      : `Giá gói thầu ${total(tc)} đồng, không quá 500 triệu đồng, được áp dụng hình thức chỉ định thầu rút gọn theo ${point} ${PURCHASING_RULES} và Điều 78 Nghị định số 214/2025/NĐ-CP ngày 04/8/2025.`
  // Typed endings are tidied: "máy hỏng;. " becomes "Máy hỏng." and "858 / qđ-csdv" becomes "858".
  // The lookbehinds let a match start only where a run of blanks or stops begins, so long runs are
  // not tried again from each position. The plan's year falls back to that of the ttdt day, then
  // to the current one.
  return {
    kh_trong: !outside,
    kh_ps: outside,
    ps_lydo: reason === '……' ? '…….' : `${reason.replace(/(?<![.;\s])[.;\s]+$/, '')}.`,
    kh_ms_so:
      trimmed(kh_ms?.so)
        .normalize('NFC')
        .replace(/(?<!\s)\s*\/\s*qđ-csdv$/iu, '') || BLANK,
    kh_ms_ngay: dayFirst(kh_ms?.ngay) || BLANK_DAY,
    kh_ms_nam: planYear(pack) || tachNgay(pack.ngay?.ttdt).yyyy || today().slice(0, 4),
    so_bg: String(names.length || 3).padStart(2, '0'),
    bg_ds: names.map(tidyCompanyName).join(', ') || '…',
    muc_dich: trimmed(pack.muc_dich) || 'Phục vụ sản xuất',
    Dt_chu: tc ? inWords(tc) : BLANK,
    ht_giai_trinh: trimmed(plan.giai_trinh) || why,
    kl_tom_tat: plan.tom_tat || pack.ten_goi || '',
    kl_ht: cell('ht', 'Chỉ định thầu rút gọn'),
    kl_pt: cell('pt', ''),
    kl_tg_tc: cell('tg_tc', '30 ngày'),
    kl_bat_dau: cell('bat_dau', decided.yyyy && `Tháng ${+decided.mm} năm ${decided.yyyy}`),
    kl_tg_goi: cell('tg_goi', duration && `${duration} ngày`),
    kl_tuy_chon: cell('tuy_chon', 'Không'),
    khvt_cot: base.co_pb ? 'P.KHVT' : '',
    khvt_cot_tp: base.co_pb ? base.tp_khvt : '',
    pb_cot: base.co_pb ? `Phòng ${base.pb_ma}` : '',
    pb_cot_tp: base.co_pb ? base.pb_tp : '',
  }
}
