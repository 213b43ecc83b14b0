// Ledgers book a material twice: once as a site's total, and again for each product that used it. Such totals become
// reference lines, which stay in the audit trail and leave the footprint.
import { ALLOCATION_RULES } from './constants'
import { chuanHoaMa } from './emission-factors'
import type { LineInput, ProductInput } from './input'
import { chuanHoaTrangThai, duocTinh } from './line-states'

export const LINE_ROLES = { DU_LIEU: 'DU_LIEU', DOI_CHIEU: 'DOI_CHIEU' } as const
export const MATCH_SCOPES = { DU_AN: 'DU_AN', DIA_DIEM: 'DIA_DIEM' } as const
export const COUNTED_IN_DETAIL = 'TRUNG_VOI_DONG_CHI_TIET'
/** The material is detailed by product elsewhere, but nowhere at the total's own sites. */
export const DETAILED_ELSEWHERE = 'TONG_MO_COI_CHUA_GAN_SAN_PHAM'

export interface DoubleCount extends Pick<
  LineInput,
  'id' | 'dia_diem' | 'ten_vat_tu' | 'ef_code' | 'so_luong' | 'don_vi'
> {
  ly_do: typeof COUNTED_IN_DETAIL | typeof DETAILED_ELSEWHERE
  dien_giai: string
}

export const laNongTruong = (layer: string | null | undefined) => (layer ?? '').startsWith('NT_')

/** Farm and factory use the same diesel, but not the same litres: they never match. */
function matchKey(line: LineInput) {
  const code = chuanHoaMa(line.ef_code)
  return code && `${laNongTruong(line.lop) ? 'NT' : 'NM'}|${code}`
}

const isDirect = (line: LineInput) => line.quy_tac_phan_bo === ALLOCATION_RULES.TRUC_TIEP
const counts = (line: LineInput) => duocTinh(chuanHoaTrangThai(line.trang_thai))

export function danhDauDongDoiChieu(
  lines: readonly LineInput[],
  products: readonly ProductInput[],
  scope: string | null | undefined = MATCH_SCOPES.DU_AN,
): { dong_lci: LineInput[]; canh_bao: DoubleCount[] } {
  const details = detailSites(lines, products)
  const canh_bao: DoubleCount[] = []
  const dong_lci = lines.map((line) => {
    const reason = reasonFor(line, details.get(matchKey(line)), scope)
    if (!reason) return line
    const { id, dia_diem, ten_vat_tu, ef_code, so_luong, don_vi } = line
    canh_bao.push({ id, dia_diem, ten_vat_tu, ef_code, so_luong, don_vi, ...reason })
    return { ...line, vai_tro: LINE_ROLES.DOI_CHIEU, trang_thai: 'KHÔNG CỘNG – ĐỐI CHIẾU' }
  })
  return { dong_lci, canh_bao }
}

/** By match key: the sites where the material is booked for single products. */
function detailSites(lines: readonly LineInput[], products: readonly ProductInput[]) {
  const siteOf = new Map(products.map((product) => [product.ma, product.dia_diem_nguon]))
  const details = new Map<string, Set<string>>()
  for (const line of lines) {
    const key = matchKey(line)
    // A detail line that is itself only for reference must not take its total out of the footprint as well.
    if (!key || !isDirect(line) || line.vai_tro === LINE_ROLES.DOI_CHIEU || !counts(line)) continue
    if (typeof line.so_luong !== 'number' || !(line.so_luong > 0)) continue
    const site = siteOf.get(line.ma_san_pham ?? '') || line.dia_diem || ''
    details.set(key, (details.get(key) ?? new Set()).add(site))
  }
  return details
}

function reasonFor(
  line: LineInput,
  detailed: ReadonlySet<string> | undefined,
  scope: string | null,
): Pick<DoubleCount, 'ly_do' | 'dien_giai'> | null {
  if (line.vai_tro === LINE_ROLES.DU_LIEU) return null
  const byHand =
    line.vai_tro === LINE_ROLES.DOI_CHIEU
      ? ({ ly_do: COUNTED_IN_DETAIL, dien_giai: 'Đánh dấu đối chiếu thủ công.' } as const)
      : null
  if (isDirect(line) || !counts(line) || !detailed) return byHand

  const own = line.dia_diem_nhan_phan_bo?.length ? line.dia_diem_nhan_phan_bo : [line.dia_diem ?? '']
  const overlap = own.filter((site) => detailed.has(site))
  if (overlap.length)
    return {
      ly_do: COUNTED_IN_DETAIL,
      dien_giai: `Mã EF đã có dòng chi tiết theo sản phẩm tại ${overlap.join(', ')}; dòng tổng chỉ dùng để đối chiếu số liệu sổ sách.`,
    }
  if (scope !== MATCH_SCOPES.DU_AN) return byHand
  return {
    ly_do: DETAILED_ELSEWHERE,
    dien_giai: `Vật tư đã được chi tiết hóa theo sản phẩm tại ${[...detailed].join(', ')} nhưng không có dòng chi tiết nào tại ${own.join(', ')}; cần gắn đúng dòng sản phẩm tiêu thụ trước khi đưa vào CFP.`,
  }
}
