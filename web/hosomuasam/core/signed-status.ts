// Is a document validly signed? Told from its signed copy's reading and the package, each time anew.
import { REQUIRED_SIGNATURES, BLANK } from '#hosomuasam/constants'
import type { Finding, ProcurementPackage, SignedCopy, SignedReading } from '#records/procurement'
import { PAPER_DAY } from '#records/procurement-fields'
import { showDay } from '#utils/dates'
import { faultOf } from '#utils/documents/declared'
import { sum } from '#utils/numbers'
import { bareNumber, cungNguoi, demDaKy, type Difference, doiChieuDaKy, ghepDongKy, tenChuan } from './collation'
import { dayFirst } from './dates'
import { type DocumentData, duLieuVanBan, type SignatureRow } from './document-data'
import { everyDocument, type PackageDocument, vanBanCuaGoi } from './document-sets'
import { shareNoGoods } from './independence'
import { boDau } from './names'
import { dinhDangSo } from './numbers'
import { chiaDotHieuLuc, advanceInstalment, hasContractPrices, tinhDuToan, tinhHopDong } from './prices'
import { chuanHoaDaKy } from './signed-reading'

/** Null for none, and for packages that were only marked as signed. */
export function signedCopyOf({ da_ky }: Pick<ProcurementPackage, 'da_ky'>, template: string): SignedCopy | null {
  const copy = da_ky?.[template]
  return copy && typeof copy === 'object' && copy.tep?.length ? copy : null
}

/** Readings of earlier versions lack fields. */
export const wholeReading = (reading: Partial<SignedReading>): SignedReading => ({ ...chuanHoaDaKy({}), ...reading })

export function nguoiPhaiKy(
  pack: ProcurementPackage,
  paper: PackageDocument,
  data: DocumentData = duLieuVanBan(pack),
): string[] {
  const values = data as unknown as Record<string, unknown>
  const keys =
    paper.dayCode === 'ttdt'
      ? ['hdkt1_ten', 'hdkt2_ten', 'hdkt3_ten', 'hdkt4_ten', 'tgd']
      : (REQUIRED_SIGNATURES[paper.dayCode ?? ''] ?? [])
  const rows: SignatureRow[] = paper.dayCode === 'bbtt' ? data.ky_tt : paper.dayCode === 'nt' ? data.ky_hang : []
  const names = [
    ...keys.map((key) => values[key]),
    ...rows.flatMap((row) => [row.c1_ten, row.c2_ten, row.c3_ten, row.c4_ten]),
  ].map((name) => String(name ?? '').trim())
  return [...new Set(names)].filter((name) => name && name !== BLANK)
}

export interface SignedStatus {
  ma: 'chua' | 'cho_doc' | 'sai_loai' | 'thieu_ky' | 'lech' | 'hop_le'
  nhan: string
  /** Who has not signed. */
  thieu?: string[]
  ghi_chu?: string
  /** Of a valid one: notes that somebody should look at. */
  luuy?: number
}

/** Departments had other names for the request letter. */
export const khopLoaiVb = ({ dayCode }: PackageDocument, { khop_loai, loai }: SignedReading) =>
  khop_loai || (dayCode === 'dn' && /to trinh|de xuat|de nghi|chu truong/.test(boDau(loai)))

/** The approval on the e-office that takes the place of the leadership's signature on the request letter; '' for none. */
function duyetEoffice(pack: ProcurementPackage, copy: SignedCopy | null): string {
  const approved = copy?.duyet_eoffice
  if (approved) {
    const { vb, boi_ten, luc } = approved
    const who = boi_ten?.trim() || 'người dùng'
    return vb
      ? `Duyệt trên eOffice — căn cứ: “${vb.trich_yeu.trim()}” (${vb.trang_thai.trim()}, ${vb.ngay.trim()}), ${who} chọn ${showDay(luc)}`
      : `Duyệt trên eOffice — ${who} xác nhận ${showDay(luc)}`
  }
  for (const paper of vanBanCuaGoi(pack)) {
    if (paper.dayCode !== 'tm' && paper.dayCode !== 'yc') continue
    const reading = signedCopyOf(pack, paper.template)?.ai
    if (!reading || !khopLoaiVb(paper, wholeReading(reading))) continue
    const signer = reading.nguoi_ky?.find(({ chuc_danh }) => boDau(chuc_danh).includes('giam doc'))
    if (signer) return `Duyệt trên eOffice — căn cứ: “${paper.name}” do ${signer.chuc_danh} ${signer.ten} ký`
  }
  return ''
}

/** The latest later document from which the package was corrected in all that differs. */
function banSauDaDoi(
  pack: ProcurementPackage,
  paper: PackageDocument,
  differences: Difference[],
): PackageDocument | null {
  const set = vanBanCuaGoi(pack)
  const later = set.slice(set.findIndex(({ template }) => template === paper.template) + 1).reverse()
  return (
    later.find(({ template }) => {
      const applied = signedCopyOf(pack, template)?.ap_dung
      if (!applied?.ds?.length || applied.hoan_tac) return false
      return differences.every(({ path }) => {
        const sought = path?.replace(/[+-]$/, '')
        return !!sought && applied.ds.some((one) => sought === one.path || sought.startsWith(`${one.path}.`))
      })
    }) ?? null
  )
}

/** A year that the AI misread: a package with such a day could not be saved. */
function isOddDay({ path, gt }: Difference) {
  const fault = path?.startsWith('ngay.') ? faultOf(PAPER_DAY, 'day', gt) : undefined
  return !!fault && !fault.unlikely
}

/** None of its goods are the package's: it would bring the goods, the contractor and the account of another one. */
export const isOfOtherPackage = ({ items }: Pick<ProcurementPackage, 'items'>, reading: Pick<SignedReading, 'items'>) =>
  ghepDongKy(items, reading.items).every((place) => place < 0) &&
  shareNoGoods(
    items.map(({ ten }) => ten),
    reading.items.map(({ ten }) => ten),
  )

/**
 * Is it taken over unless somebody says otherwise? Not what a later signed copy has changed since; nor is a line dropped
 * with its prices.
 */
export const isProposed = (pack: ProcurementPackage, paper: PackageDocument, difference: Difference) =>
  difference.path !== 'items-' &&
  !isOddDay(difference) &&
  !banSauDaDoi(pack, paper, [difference]) &&
  !isOfOtherPackage(pack, wholeReading(signedCopyOf(pack, paper.template)?.ai ?? {}))

const LEADERSHIP = 'lãnh đạo duyệt (TGĐ / Phó TGĐ) — hoặc xác nhận đã duyệt trên eOffice'

/** Whose signature the copy lacks. */
export const missingSignatures = ({ nguoi_ky, o_ky_trong }: SignedReading, names: readonly string[]) =>
  names.filter(
    (name) =>
      !nguoi_ky.some(({ ten }) => cungNguoi(ten, name)) ||
      o_ky_trong.some((place) => tenChuan(place).includes(tenChuan(name))),
  )

/** `printed`: the package's document data, for callers that ask for many documents. */
export function trangThaiBanKy(
  pack: ProcurementPackage,
  paper: PackageDocument,
  printed = () => duLieuVanBan(pack),
): SignedStatus {
  const copy = signedCopyOf(pack, paper.template)
  if (!copy) return { ma: 'chua', nhan: 'Chưa tải bản đã ký' }
  if (!copy.ai) return { ma: 'cho_doc', nhan: 'Chờ AI đọc bản ký' }
  const reading = wholeReading(copy.ai)
  if (!khopLoaiVb(paper, reading)) return { ma: 'sai_loai', nhan: `Bản tải lên không phải “${paper.name}”` }
  if (!reading.co_chu_ky) return { ma: 'thieu_ky', nhan: 'Không thấy chữ ký trên bản tải lên', thieu: [] }

  const data = printed()
  let approval = ''
  let missing: string[]
  if (paper.dayCode === 'dn' && !reading.khop_loai) {
    const hasSigned = reading.nguoi_ky.some(({ ten }) => cungNguoi(ten, data.pb_tp))
    missing = data.pb_tp && !hasSigned ? [data.pb_tp] : []
    if (!reading.nguoi_ky.some(({ chuc_danh }) => /giam doc|duyet/.test(boDau(chuc_danh)))) {
      approval = duyetEoffice(pack, copy)
      if (!approval) missing.push(LEADERSHIP)
    }
  } else {
    const wasComplete = !!copy.phai_ky?.length && !missingSignatures(reading, copy.phai_ky).length
    missing = wasComplete ? [] : missingSignatures(reading, nguoiPhaiKy(pack, paper, data))
    if (paper.dayCode === 'dn' && missing.includes(data.tgd)) {
      approval = duyetEoffice(pack, copy)
      if (approval) missing = missing.filter((name) => name !== data.tgd)
    }
  }
  if (missing.length) return { ma: 'thieu_ky', nhan: `Thiếu chữ ký: ${missing.join(', ')}`, thieu: missing }

  const found = doiChieuDaKy(pack, paper, reading, data)
  const { khac, luuy } = demDaKy(found)
  const later = khac
    ? banSauDaDoi(
        pack,
        paper,
        found.filter(({ muc }) => muc === 'khac'),
      )
    : null
  if (khac && !later) return { ma: 'lech', nhan: `${khac} điểm khác bản ký — bấm 🔍 áp dụng theo bản ký` }
  const notes = [approval, later && `Số liệu sau đó đã điều chỉnh theo bản ký “${later.name}”`]
  return {
    ma: 'hop_le',
    nhan: 'Đã ký hợp lệ',
    ghi_chu: notes.filter(Boolean).join(' · '),
    luuy,
  }
}

/** Who gets the money, and where. */
const PAYEE = ['ncc.ten', 'ncc.tk', 'ncc.nh']

/** A signed document of the kind that it should be, as it was read. */
function readSigned(pack: ProcurementPackage, code: string) {
  const paper = vanBanCuaGoi(pack).find(({ dayCode }) => dayCode === code)
  const copy = paper && signedCopyOf(pack, paper.template)
  const reading = copy?.ai && wholeReading(copy.ai)
  return reading && khopLoaiVb(paper!, reading) ? { paper: paper!, reading } : undefined
}

/** The advance as it was paid: by its signed request, whatever the contract's price became since. */
export function advanceAsSigned<Part extends { so: number; tien: number }>(
  parts: readonly Part[],
  pack: ProcurementPackage,
) {
  const advance = advanceInstalment(parts, pack)
  const signed = readSigned(pack, 'tu')?.reading.tong_tien
  if (!advance || !signed) return advance
  // The contract's price stands on the request, too: the AI may have read that.
  const isPrice = Math.abs(signed - sum(parts.map(({ tien }) => tien))) < Math.abs(signed - advance.tien)
  return isPrice ? advance : { ...advance, tien: signed }
}

/**
 * What is paid before the last instalment: the advance and the others, by the price of the signed contract where it was read.
 * Goods that went back lower the package's own price, not what was paid.
 */
export function earlierPayments(pack: ProcurementPackage) {
  const price = readSigned(pack, 'hd')?.reading.tong_tien || tinhHopDong(pack.items, pack.vat_pct).gia
  const all = chiaDotHieuLuc(price, pack.hd)
  const tamUng = advanceAsSigned(all, pack)
  return { tamUng, khac: all.slice(0, -1).filter((one) => one.so !== tamUng?.so) }
}

/** The estimate that was approved, in dong; 0 where no signed approval was read. */
export const approvedEstimate = (pack: ProcurementPackage): number => readSigned(pack, 'qddt')?.reading.tong_tien ?? 0

/** Money goes by the signed contract: a sum, a name or an account that the package states otherwise by now. */
export function checkSignedContract(pack: ProcurementPackage): Finding[] {
  const signed = readSigned(pack, 'hd')
  if (!signed) return []
  const { paper, reading } = signed
  // It is asked at each key: all other printed values take longer than all checks together.
  const hd_gia = hasContractPrices(pack) ? dinhDangSo(tinhHopDong(pack.items, pack.vat_pct).gia) : BLANK
  const found = doiChieuDaKy(pack, paper, reading, { hd_gia })
  const changes = found.filter(({ muc }) => muc === 'khac')
  if (changes.length && banSauDaDoi(pack, paper, changes)) return []
  const paid = found.filter(({ nhom, path = '' }) => nhom === 'Tiền' || PAYEE.includes(path))
  if (!paid.length) return []
  const what = paid.map(
    ({ nhom, nhan, app, ky }) => `${nhom === 'Tiền' ? 'giá' : nhan.toLocaleLowerCase('vi')} ${ky}, app ghi ${app}`,
  )
  const noi = `Hợp đồng đã ký ghi ${what.join('; ')} — bấm 🔍 ở cột Bản ký (thẻ Văn bản) để đối chiếu trước khi trả tiền.`
  return [{ muc: 'loi', nhom: 'Bản ký', noi }]
}

/** What was approved is what was signed: quotations that are changed afterwards move the package's own estimate. */
export function checkSignedEstimate(pack: ProcurementPackage): Finding[] {
  const approved = approvedEstimate(pack)
  if (!approved || !hasContractPrices(pack)) return []
  const { gia } = tinhHopDong(pack.items, pack.vat_pct)
  // Above both, it is told by the package's own prices.
  if (gia <= approved + 0.5 || gia > tinhDuToan(pack.items, pack.vat_pct).tc) return []
  const noi = `Giá hợp đồng ${dinhDangSo(gia)} đ vượt giá dự toán đã ký duyệt ${dinhDangSo(approved)} đ — báo giá đã đổi sau khi duyệt: thương thảo lại hoặc trình điều chỉnh dự toán.`
  return [{ muc: 'loi', nhom: 'Tiền', noi }]
}

/** A supplier may ask for more once he has been chosen: what the leadership approved is the price of its signed decision. */
export function checkSignedResult(pack: ProcurementPackage): Finding[] {
  const approved = readSigned(pack, 'qdkq')?.reading.tong_tien
  if (!approved || !hasContractPrices(pack)) return []
  // Where the package departs from a signed contract, that is told by itself.
  const gia = readSigned(pack, 'hd')?.reading.tong_tien || tinhHopDong(pack.items, pack.vat_pct).gia
  if (gia <= approved + 0.5) return []
  const noi = `Giá hợp đồng ${dinhDangSo(gia)} đ vượt giá ${dinhDangSo(approved)} đ của QĐ phê duyệt kết quả đã ký — giữ giá đã duyệt hoặc trình duyệt lại kết quả.`
  return [{ muc: 'loi', nhom: 'Tiền', noi }]
}

/** Under another procedure its papers are drawn up anew: they would bear the numbers of those that are signed already. */
export function checkSignedNumbers(pack: ProcurementPackage): Finding[] {
  const own = vanBanCuaGoi(pack)
  const former = everyDocument(pack).filter(({ template }) => !own.some((paper) => paper.template === template))
  return own.flatMap(({ template, name, numberCode: code, dayCode }): Finding[] => {
    const number = code && !signedCopyOf(pack, template) && bareNumber(pack.so[code])
    if (!number || !pack.ngay[dayCode!]) return []
    const taken = former.find((paper) => {
      const reading = paper.numberCode === code && signedCopyOf(pack, paper.template)?.ai
      if (!reading || bareNumber(reading.so) !== number) return false
      return !reading.ngay || reading.ngay.slice(0, 4) === pack.ngay[dayCode!]!.slice(0, 4)
    })
    if (!taken) return []
    const noi = `${name} trùng số ${number} với “${taken.name}” đã ký theo hình thức trước — ghi số và ngày mới.`
    return [{ muc: 'loi', nhom: 'Số văn bản', noi }]
  })
}

/** Deadlines that signed letters state otherwise than the package, and readings that are too old to tell. */
export function kiemHanBanKy(pack: ProcurementPackage): Finding[] {
  const findings: Finding[] = []
  const add = (muc: Finding['muc'], nhom: string, noi: string) => findings.push({ muc, nhom, noi })
  const again = 'bấm 🔍 ở cột Bản ký (thẻ Văn bản) → “🔄 Cho AI đọc lại”'
  for (const paper of vanBanCuaGoi(pack)) {
    const reading = signedCopyOf(pack, paper.template)?.ai
    if (!reading) continue
    if (paper.dayCode === 'tm' || paper.dayCode === 'yc') {
      const [name, own] = paper.dayCode === 'tm' ? ['thư mời báo giá', pack.tm.han] : ['yêu cầu báo giá', pack.yc_han]
      if (!('han' in reading))
        add(
          'luuy',
          'Ngày',
          `Bản ký ${name} được AI đọc trước khi app đọc HẠN CHÓT nhận báo giá — ${again} để đối chiếu hạn chót app đang ghi (${dayFirst(own) || 'chưa ghi'}) với bản đã ký.`,
        )
      else if (reading.han && reading.han !== own)
        add(
          'loi',
          'Ngày',
          `Hạn chót nhận báo giá trên bản ký ${name} là ${dayFirst(reading.han)}${reading.han_gio ? `, ${reading.han_gio}` : ''} nhưng app ghi ${dayFirst(own) || '(chưa ghi)'} — bấm 🔍 ở cột Bản ký rồi Áp dụng.`,
        )
    }
    if (pack.hinh_thuc === 'chi_dinh' && paper.dayCode === 'ttdt' && !('khlcnt' in reading))
      add(
        'luuy',
        'Văn bản',
        `Bản ký “${paper.name}” được AI đọc trước khi app đọc biểu KHLCNT (thời gian tổ chức LCNT, thời gian thực hiện gói thầu…) — ${again} để QĐ phê duyệt in đúng như tờ trình.`,
      )
  }
  return findings
}
