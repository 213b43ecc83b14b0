// Which documents a package needs, by its procedure.
import type { ProcurementPackage } from '#records/procurement'
import { round, sum } from '#utils/numbers'
import { asNumber } from './numbers'

export interface PackageDocument {
  /** Number in the dossier. */
  number: string
  /** Template; also the key of the signed copy and of the download. */
  template: string
  name: string
  /** Codes of its day and its number in the package. */
  dayCode: string | null
  numberCode?: string
  /** Stands behind the typed number. */
  suffix?: string
  /** Who issues or signs it. */
  issuer: string
  /** Drawn up by the main department, whose code closes the suffix. */
  byDepartment?: boolean
  /** Only with an appendix; only with an advance. */
  onlyWith?: 'pl' | 'tu'
}

type More = Omit<PackageDocument, 'number' | 'template' | 'name' | 'dayCode' | 'issuer'>
const paper = (
  number: string,
  template: string,
  name: string,
  dayCode: string | null,
  issuer: string,
  more?: More,
): PackageDocument => ({
  number,
  template,
  name,
  dayCode,
  issuer,
  ...more,
})
/** Numbers stand under the same code as the day. */
const numbered = (numberCode: string, suffix: string, byDepartment?: true): More =>
  byDepartment ? { numberCode, suffix, byDepartment } : { numberCode, suffix }
const letters = (number: string) => numbered(number, '/CSDV-KHVT', true)

const experts = 'Các phòng chuyên môn'
const toBidder = 'Công ty → nhà thầu'
const request = paper('01', '01-giay-de-nghi', 'Giấy đề nghị', 'dn', 'P.KHVT', { byDepartment: true })
const draft = paper('07', '08-du-thao-hop-dong', 'Dự thảo hợp đồng', null, 'P.KHVT')

/** How every contract ends; its documents are numbered from `first`. */
const contract = (first: number) => [
  paper(`${first}`, '12-hop-dong', 'Hợp đồng', 'hd', 'Hai bên', numbered('hd', '/HĐ-CSDV')),
  paper(`${first}a`, '13-phu-luc-gia-han', 'Phụ lục hợp đồng (gia hạn)', 'pl', 'Hai bên', {
    ...numbered('pl', '/PLHĐ-CSDV'),
    onlyWith: 'pl',
  }),
  paper(`${first + 1}`, '14-bien-ban-nghiem-thu', 'Biên bản nghiệm thu', 'nt', 'Hai bên + đơn vị sử dụng'),
  paper('TƯ', '15-de-nghi-tam-ung', 'Giấy đề nghị tạm ứng (soạn sẵn cho nhà thầu)', 'tu', 'Nhà thầu', {
    onlyWith: 'tu',
  }),
]

// oxfmt-ignore
export const TENDER_DOCUMENTS: PackageDocument[] = [
  request,
  paper('02', '02-thu-moi-bao-gia', 'Thư mời báo giá', 'tm', 'Công ty'),
  paper('03', '04-to-trinh-du-toan', 'Tờ trình phê duyệt dự toán', 'ttdt', experts, numbered('ttdt', '/TTr-KHVT', true)),
  paper('04', '05-quyet-dinh-du-toan', 'QĐ phê duyệt dự toán', 'qddt', 'TGĐ', numbered('qddt', '/QĐ-CSDV')),
  paper('05', '06-yeu-cau-mua-sam', 'Yêu cầu mua sắm hàng hoá', 'yc', toBidder),
  paper('06', '07-don-chao-gia', 'Đơn chào giá (soạn sẵn cho nhà thầu)', 'cg', 'Nhà thầu'),
  draft,
  paper('08', '09-bb-thuong-thao', 'BB thương thảo, hoàn thiện hợp đồng', 'bbtt', 'Hai bên'),
  paper('09', '10-to-trinh-ket-qua', 'Tờ trình phê duyệt kết quả', 'ttkq', 'P.KHVT', numbered('ttkq', '/TTr-KHVT', true)),
  paper('10', '11-quyet-dinh-ket-qua', 'QĐ phê duyệt kết quả', 'qdkq', 'TGĐ', numbered('qdkq', '/QĐ-CSDV')),
  ...contract(11),
]

// oxfmt-ignore
export const APPOINTMENT_DOCUMENTS: PackageDocument[] = [
  request,
  paper('02', '02-thu-moi-bao-gia', 'Thư mời báo giá (lập dự toán)', 'tm', 'Công ty'),
  paper('03', 'cd03-to-trinh-dt-khlcnt', 'Tờ trình phê duyệt dự toán và KHLCNT', 'ttdt', experts, numbered('ttdt', '/TTr-KHVT', true)),
  paper('04', 'cd04-qd-dt-khlcnt', 'QĐ phê duyệt dự toán và KHLCNT', 'qddt', 'TGĐ', numbered('qddt', '/QĐ-CSDV')),
  paper('05', 'cd05-yc-bao-gia-du-thau', 'Yêu cầu báo giá dự thầu', 'yc', toBidder, letters('yc')),
  paper('06', 'cd06-bao-gia-du-thau', 'Báo giá dự thầu (soạn sẵn cho nhà thầu)', 'cg', 'Nhà thầu'),
  draft,
  paper('08', 'cd08-thu-moi-thuong-thao', 'Thư mời thương thảo hợp đồng', 'tmtt', toBidder, letters('tmtt')),
  paper('09', 'cd09-bb-thuong-thao', 'BB thương thảo, hoàn thiện hợp đồng', 'bbtt', 'Hai bên'),
  paper('10', 'cd10-to-trinh-kqlcnt', 'Tờ trình phê duyệt kết quả LCNT', 'ttkq', 'Bên mời thầu', numbered('ttkq', '/TTr-KHVT', true)),
  paper('11', 'cd11-qd-kqlcnt', 'QĐ phê duyệt kết quả LCNT', 'qdkq', 'TGĐ', numbered('qdkq', '/QĐ-CSDV')),
  ...contract(12),
]

type Form = Pick<ProcurementPackage, 'hinh_thuc'>

/** Papers that name no procedure: all that there is for online ones, whose others the bidding network makes. */
const plain = TENDER_DOCUMENTS.filter(({ template }) => APPOINTMENT_DOCUMENTS.some((one) => one.template === template))

/** The whole set of the package's procedure. The short path needs a letter. */
export function boVanBan({ hinh_thuc }: Form): PackageDocument[] {
  if (hinh_thuc === 'duoi_50') return [request]
  if (hinh_thuc === 'chi_dinh') return APPOINTMENT_DOCUMENTS
  return !hinh_thuc || hinh_thuc === 'nho_le' ? TENDER_DOCUMENTS : plain
}

/** Those of all procedures, the package's own first: what was signed stays so when it takes another one. */
export const everyDocument = (pack: Form): PackageDocument[] => {
  const all = [...boVanBan(pack), ...TENDER_DOCUMENTS, ...APPOINTMENT_DOCUMENTS]
  return all.filter(({ template }, at) => all.findIndex((one) => one.template === template) === at)
}

/** Percent that instalments have together: 28,4 + 35,8 + 35,8 is 100, not a hair less. */
export const totalPercent = (parts: Pick<ProcurementPackage['hd']['dot'][number], 'pct'>[]) =>
  round(sum(parts.map(({ pct }) => asNumber(pct))), 6)

/** Instalments that get something: the last one takes what the others leave. */
export function countInstalments(hd: Pick<ProcurementPackage['hd'], 'dot'> | undefined): number {
  const before = (hd?.dot ?? []).slice(0, -1).filter(({ pct }) => asNumber(pct) > 0)
  return before.length + (hd?.dot?.length && totalPercent(before) < 100 ? 1 : 0)
}

/** Steps of the procedure, from the request to the acceptance. */
const BUOC: Record<string, number> = { dn: 1, tm: 1, ttdt: 3, qddt: 3, nt: 5, pl: 5 }
/** The step in which a document is made. */
export const buocCuaVanBan = ({ dayCode }: Pick<PackageDocument, 'dayCode'>, { hinh_thuc }: Form) =>
  hinh_thuc === 'duoi_50' ? 1 : (BUOC[dayCode ?? ''] ?? 4)

/** The documents that this package needs. */
export const vanBanCuaGoi = (pack: Form & Pick<ProcurementPackage, 'pl' | 'hd'>): PackageDocument[] =>
  boVanBan(pack).filter(({ onlyWith }) => {
    if (onlyWith === 'pl') return pack.pl?.co === true
    return onlyWith !== 'tu' || countInstalments(pack.hd) > 1
  })

/** Codes of the days that the set knows. */
export const dateCodes = (pack: Form) => boVanBan(pack).flatMap(({ dayCode }) => dayCode ?? [])

/** Codes of the days whose document was signed and uploaded; a mere mark as signed is no copy. */
export const signedDateCodes = (pack: Form & Pick<ProcurementPackage, 'da_ky'>) =>
  new Set(
    boVanBan(pack).flatMap(({ template, dayCode }) =>
      dayCode && typeof pack.da_ky?.[template] === 'object' ? [dayCode] : [],
    ),
  )
