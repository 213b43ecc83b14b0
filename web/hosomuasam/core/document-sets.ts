// Which documents a package needs, by its procedure.
import type { ProcurementPackage } from '#records/procurement'
import { round, sum } from '#utils/numbers'
import { asNumber } from './numbers'

export interface PackageDocument {
  /** Number in the dossier. */
  ma: string
  /** Template; also the key of the signed copy and of the download. */
  khuon: string
  ten: string
  /** Codes of its day and its number in the package. */
  ngay: string | null
  so?: string
  /** Stands behind the typed number. */
  duoi?: string
  /** Who issues or signs it. */
  ben: string
  /** Drawn up by the main department, whose code closes the suffix. */
  pb?: boolean
  /** Only with an appendix; only with an advance. */
  tuyChon?: 'pl' | 'tu'
}

type More = Omit<PackageDocument, 'ma' | 'khuon' | 'ten' | 'ngay' | 'ben'>
const vb = (
  ma: string,
  khuon: string,
  ten: string,
  ngay: string | null,
  ben: string,
  more?: More,
): PackageDocument => ({
  ma,
  khuon,
  ten,
  ngay,
  ben,
  ...more,
})
/** Numbers stand under the same code as the day. */
const numbered = (so: string, duoi: string, pb?: true): More => (pb ? { so, duoi, pb } : { so, duoi })
const letters = (number: string) => numbered(number, '/CSDV-KHVT', true)

const experts = 'Các phòng chuyên môn'
const toBidder = 'Công ty → nhà thầu'
const request = vb('01', '01-giay-de-nghi', 'Giấy đề nghị', 'dn', 'P.KHVT', { pb: true })
const draft = vb('07', '08-du-thao-hop-dong', 'Dự thảo hợp đồng', null, 'P.KHVT')

/** How every contract ends; its documents are numbered from `first`. */
const contract = (first: number) => [
  vb(`${first}`, '12-hop-dong', 'Hợp đồng', 'hd', 'Hai bên', numbered('hd', '/HĐ-CSDV')),
  vb(`${first}a`, '13-phu-luc-gia-han', 'Phụ lục hợp đồng (gia hạn)', 'pl', 'Hai bên', {
    ...numbered('pl', '/PLHĐ-CSDV'),
    tuyChon: 'pl',
  }),
  vb(`${first + 1}`, '14-bien-ban-nghiem-thu', 'Biên bản nghiệm thu', 'nt', 'Hai bên + đơn vị sử dụng'),
  vb('TƯ', '15-de-nghi-tam-ung', 'Giấy đề nghị tạm ứng (soạn sẵn cho nhà thầu)', 'tu', 'Nhà thầu', { tuyChon: 'tu' }),
]

// oxfmt-ignore
export const TENDER_DOCUMENTS: PackageDocument[] = [
  request,
  vb('02', '02-thu-moi-bao-gia', 'Thư mời báo giá', 'tm', 'Công ty'),
  vb('03', '04-to-trinh-du-toan', 'Tờ trình phê duyệt dự toán', 'ttdt', experts, numbered('ttdt', '/TTr-KHVT', true)),
  vb('04', '05-quyet-dinh-du-toan', 'QĐ phê duyệt dự toán', 'qddt', 'TGĐ', numbered('qddt', '/QĐ-CSDV')),
  vb('05', '06-yeu-cau-mua-sam', 'Yêu cầu mua sắm hàng hoá', 'yc', toBidder),
  vb('06', '07-don-chao-gia', 'Đơn chào giá (soạn sẵn cho nhà thầu)', 'cg', 'Nhà thầu'),
  draft,
  vb('08', '09-bb-thuong-thao', 'BB thương thảo, hoàn thiện hợp đồng', 'bbtt', 'Hai bên'),
  vb('09', '10-to-trinh-ket-qua', 'Tờ trình phê duyệt kết quả', 'ttkq', 'P.KHVT', numbered('ttkq', '/TTr-KHVT', true)),
  vb('10', '11-quyet-dinh-ket-qua', 'QĐ phê duyệt kết quả', 'qdkq', 'TGĐ', numbered('qdkq', '/QĐ-CSDV')),
  ...contract(11),
]

// oxfmt-ignore
export const APPOINTMENT_DOCUMENTS: PackageDocument[] = [
  request,
  vb('02', '02-thu-moi-bao-gia', 'Thư mời báo giá (lập dự toán)', 'tm', 'Công ty'),
  vb('03', 'cd03-to-trinh-dt-khlcnt', 'Tờ trình phê duyệt dự toán và KHLCNT', 'ttdt', experts, numbered('ttdt', '/TTr-KHVT', true)),
  vb('04', 'cd04-qd-dt-khlcnt', 'QĐ phê duyệt dự toán và KHLCNT', 'qddt', 'TGĐ', numbered('qddt', '/QĐ-CSDV')),
  vb('05', 'cd05-yc-bao-gia-du-thau', 'Yêu cầu báo giá dự thầu', 'yc', toBidder, letters('yc')),
  vb('06', 'cd06-bao-gia-du-thau', 'Báo giá dự thầu (soạn sẵn cho nhà thầu)', 'cg', 'Nhà thầu'),
  draft,
  vb('08', 'cd08-thu-moi-thuong-thao', 'Thư mời thương thảo hợp đồng', 'tmtt', toBidder, letters('tmtt')),
  vb('09', 'cd09-bb-thuong-thao', 'BB thương thảo, hoàn thiện hợp đồng', 'bbtt', 'Hai bên'),
  vb('10', 'cd10-to-trinh-kqlcnt', 'Tờ trình phê duyệt kết quả LCNT', 'ttkq', 'Bên mời thầu', numbered('ttkq', '/TTr-KHVT', true)),
  vb('11', 'cd11-qd-kqlcnt', 'QĐ phê duyệt kết quả LCNT', 'qdkq', 'TGĐ', numbered('qdkq', '/QĐ-CSDV')),
  ...contract(12),
]

type Form = Pick<ProcurementPackage, 'hinh_thuc'>

/** Papers that name no procedure: all that there is for online ones, whose others the bidding network makes. */
const plain = TENDER_DOCUMENTS.filter(({ khuon }) => APPOINTMENT_DOCUMENTS.some((one) => one.khuon === khuon))

/** The whole set of the package's procedure. The short path needs a letter. */
export function boVanBan({ hinh_thuc }: Form): PackageDocument[] {
  if (hinh_thuc === 'duoi_50') return [request]
  if (hinh_thuc === 'chi_dinh') return APPOINTMENT_DOCUMENTS
  return !hinh_thuc || hinh_thuc === 'nho_le' ? TENDER_DOCUMENTS : plain
}

/** Those of all procedures, the package's own first: what was signed stays so when it takes another one. */
export const everyDocument = (pack: Form): PackageDocument[] => {
  const all = [...boVanBan(pack), ...TENDER_DOCUMENTS, ...APPOINTMENT_DOCUMENTS]
  return all.filter(({ khuon }, at) => all.findIndex((one) => one.khuon === khuon) === at)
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
export const buocCuaVanBan = ({ ngay }: Pick<PackageDocument, 'ngay'>, { hinh_thuc }: Form) =>
  hinh_thuc === 'duoi_50' ? 1 : (BUOC[ngay ?? ''] ?? 4)

/** The documents that this package needs. */
export const vanBanCuaGoi = (pack: Form & Pick<ProcurementPackage, 'pl' | 'hd'>): PackageDocument[] =>
  boVanBan(pack).filter(({ tuyChon }) => {
    if (tuyChon === 'pl') return pack.pl?.co === true
    return tuyChon !== 'tu' || countInstalments(pack.hd) > 1
  })

/** Codes of the days that the set knows. */
export const dateCodes = (pack: Form) => boVanBan(pack).flatMap(({ ngay }) => ngay ?? [])

/** Codes of the days whose document was signed and uploaded; a mere mark as signed is no copy. */
export const signedDateCodes = (pack: Form & Pick<ProcurementPackage, 'da_ky'>) =>
  new Set(boVanBan(pack).flatMap(({ khuon, ngay }) => (ngay && typeof pack.da_ky?.[khuon] === 'object' ? [ngay] : [])))
