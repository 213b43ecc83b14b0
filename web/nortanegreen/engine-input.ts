// From a period's stored records to the lists that screens show and the data that the engine computes on. The page's
// store and the server's export both come through here.
import type {
  BoundaryModule,
  CarbonEnterprise,
  CarbonEvidence,
  CarbonPeriod,
  CarbonProduct,
  CarbonSite,
  EmissionFactor,
  InventoryLine,
  ProcessStage,
  QualityScore,
  ReviewRecord,
} from '#records/carbon'
import { compareText, normCode } from '#utils/text'
import type { EngineInput } from './engine/input'
import { ganNhanSanPham } from './engine/product-labels'
import type { RunOptions } from './engine/run'
import { isLocked } from './rights'

/** An open period, table by table. */
export interface PeriodData {
  du_an: CarbonPeriod
  doanh_nghiep: CarbonEnterprise | null
  /** The factors of all enterprises. */
  he_so_tat_ca: EmissionFactor[]
  dia_diem: CarbonSite[]
  san_pham: CarbonProduct[]
  dong_lci: InventoryLine[]
  bang_chung: CarbonEvidence[]
  mo_dun: BoundaryModule[]
  cong_doan: ProcessStage[]
  cham_chat_luong: QualityScore[]
  ra_soat: ReviewRecord[]
  he_so_dan_xuat: object[]
  tep_dinh_kem: object[]
  /** Of a closed period. */
  he_so_khoa: EmissionFactor[]
}

const byId = <Item extends { id: number }>(items: readonly Item[]) => {
  const found = new Map(items.map((item) => [String(item.id), item]))
  return (id: number | null | undefined) => found.get(String(id))
}
const amount = (value: unknown) => Number(value ?? 0) || 0

/** In the order in which they are shown, with site, output and label. */
export function productList({ san_pham, dia_diem }: Pick<PeriodData, 'san_pham' | 'dia_diem'>) {
  const site = byId(dia_diem)
  const products = san_pham.map((product) => ({
    ...product,
    dia_diem_ten: site(product.dia_diem_id)?.ten ?? null,
    san_luong_kg: amount(product.san_luong) * amount(product.he_so_quy_doi_kg),
  }))
  products.sort((one, other) => amount(one.thu_tu) - amount(other.thu_tu) || compareText(one.ma, other.ma))
  return ganNhanSanPham(products)
}

/** Modules of the boundary and stages of the process, as the study numbers them. */
export const moduleList = ({ mo_dun }: Pick<PeriodData, 'mo_dun'>) =>
  [...mo_dun].sort((one, other) => amount(one.thu_tu) - amount(other.thu_tu))
export const stageList = ({ cong_doan }: Pick<PeriodData, 'cong_doan'>) =>
  [...cong_doan].sort((one, other) => amount(one.buoc) - amount(other.buoc))

/** By layer, site, group and name, with the names of site and product. */
export function lineList({ dong_lci, san_pham, dia_diem }: Pick<PeriodData, 'dong_lci' | 'san_pham' | 'dia_diem'>) {
  const site = byId(dia_diem)
  const product = byId(san_pham)
  const lines = dong_lci.map((line) => ({
    ...line,
    dia_diem_ten: site(line.dia_diem_id)?.ten ?? null,
    san_pham_ma: product(line.san_pham_id)?.ma ?? null,
    san_pham_ten: product(line.san_pham_id)?.ten ?? null,
  }))
  const keys = ['lop', 'dia_diem_ten', 'nhom', 'ten_vat_tu'] as const
  return lines.sort((one, other) => {
    const key = keys.find((name) => (one[name] ?? '') !== (other[name] ?? ''))
    return key ? compareText(one[key] ?? '', other[key] ?? '') : 0
  })
}

/** Names that are stored as a list, as its JSON text, or parted by semicolons. */
export function storedList(stored: unknown): string[] {
  if (typeof stored !== 'string') return Array.isArray(stored) ? stored.map(String).filter(Boolean) : []
  try {
    const read: unknown = JSON.parse(stored)
    if (Array.isArray(read)) return storedList(read)
  } catch {
    // Names as people type them.
  }
  return stored
    .split(';')
    .map((name) => name.trim())
    .filter(Boolean)
}

/** The names of the sites that share a line. */
export const noiNhan = (line: Pick<InventoryLine, 'dia_diem_nhan_phan_bo' | 'dia_diem_phan_bo'>) => [
  ...new Set([...storedList(line.dia_diem_nhan_phan_bo), ...storedList(line.dia_diem_phan_bo)]),
]

type Library = Pick<PeriodData, 'du_an' | 'he_so_tat_ca'> & Partial<Pick<PeriodData, 'he_so_khoa'>>

/** The enterprise's library; of a closed period as it stood then. A factor that names a period is for that one alone. */
export const factorsOf = ({ du_an, he_so_tat_ca, he_so_khoa = [] }: Library) =>
  (isLocked(du_an) && he_so_khoa.length ? he_so_khoa : he_so_tat_ca).filter(
    (factor) =>
      String(factor.doanh_nghiep_id) === String(du_an.doanh_nghiep_id) &&
      (factor.du_an_id == null || String(factor.du_an_id) === String(du_an.id)),
  )

/** Factors that a closed period rests on, with their values in today's library: opened again it goes by these. */
export function changedFactors(data: PeriodData) {
  const used = new Set(data.dong_lci.map(({ ef_code }) => normCode(ef_code)))
  const now = new Map(factorsOf({ ...data, he_so_khoa: [] }).map((factor) => [factor.id, factor.gia_tri ?? null]))
  return factorsOf(data)
    .map(({ id, ma, gia_tri }) => ({ ma, cu: gia_tri ?? null, moi: now.get(id) ?? null }))
    .filter(({ ma, cu, moi }) => used.has(normCode(ma)) && cu !== moi)
}

export function engineInput(data: PeriodData): EngineInput {
  return {
    du_an: data.du_an,
    doanh_nghiep: data.doanh_nghiep,
    dia_diem: data.dia_diem,
    mo_dun_ranh_gioi: data.mo_dun,
    ban_do_qua_trinh: data.cong_doan,
    bang_chung: data.bang_chung,
    tep_dinh_kem: data.tep_dinh_kem.map((file) => ({ ...file })),
    san_pham: productList(data).map(({ id, ma, ten, san_luong_kg, dia_diem_ten, ky_du_lieu, ghi_chu, thu_tu }) => ({
      id,
      ma,
      ten,
      san_luong_kg,
      dia_diem_nguon: dia_diem_ten,
      ky_du_lieu,
      ghi_chu,
      thu_tu,
    })),
    he_so: factorsOf(data),
    dong_lci: lineList(data).map((line) => {
      const receiving = noiNhan(line)
      return {
        id: line.id,
        lop: line.lop,
        dia_diem: line.dia_diem_ten,
        dia_diem_nhan_phan_bo: receiving.length ? receiving : null,
        ma_san_pham: line.san_pham_ma,
        nhom: line.nhom,
        ten_vat_tu: line.ten_vat_tu,
        don_vi: line.don_vi,
        so_luong: line.so_luong,
        ef_code: line.ef_code,
        scope: line.scope,
        loai_dong: line.loai_dong,
        quy_tac_phan_bo: line.quy_tac_phan_bo,
        vai_tro: line.vai_tro,
        trang_thai: line.trang_thai,
        evidence_id: line.evidence_id,
        chung_tu: line.chung_tu,
        chu_du_lieu: line.chu_du_lieu,
        ngay_cap_nhat: line.ngay_cap_nhat,
        ghi_chu: line.ghi_chu,
      }
    }),
    cham_chat_luong: data.cham_chat_luong,
    ra_soat: data.ra_soat,
    he_so_dan_xuat: data.he_so_dan_xuat,
  }
}

/** The period's own settings of the calculation; 0 is one. */
export const tuyChonEngine = (period: CarbonPeriod): RunOptions => ({
  bat_dinh: { nguong: period.nguong_bat_dinh ?? 0.05, mac_dinh_pct: period.bat_dinh_mac_dinh_pct ?? 20 },
  do_nhay: { bien_dong: period.bien_dong_do_nhay ?? 0.1 },
})
