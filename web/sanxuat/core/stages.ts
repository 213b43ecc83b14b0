// What a stage of production is called and which parameters are entered at it, by the family of the product; which
// workspaces and standards each factory works with. The lists are the company's to confirm.
import {
  byFactory,
  type FactoryCode,
  factories,
  lineGroups,
  type ProductCode,
  products,
  productsOf,
} from '#records/factories'
import type { Stage } from '#records/production-stages'

export type StageLabels = Partial<Record<string, string>>

/** Three families of products go through the stages in their own way. */
export type ProductFamily = 'svr1020' | 'latex' | 'other'

export function familyOf(product: string | null | undefined): ProductFamily {
  if (product === 'LatexHA' || product === 'LatexLA') return 'latex'
  return product === 'SVR10' || product === 'SVR20' || product === 'SVR20*' ? 'svr1020' : 'other'
}

// ---- labels

export const NOT_APPLICABLE = 'Không áp dụng'

export const stageLabels: Record<ProductFamily, StageLabels> = {
  other: {
    tiepnhan: 'Tiếp nhận',
    xulymu: 'Xử lý mủ',
    taodong: 'Tạo đông',
    canmu: 'Cán kéo/mủ',
    taohat: 'Tạo hạt',
    say: 'Sấy',
    epbanh: 'Ép bành',
    baogoi: 'Bao gói/Kho',
  },
  svr1020: {
    tiepnhan: 'Tiếp nhận & PL',
    xulymu: 'Ngăn lưu trữ',
    taodong: NOT_APPLICABLE,
    canmu: 'Gia công CH 1',
    taohat: 'Gia công CH 2',
    say: 'Sấy',
    epbanh: 'Cân & Ép bành',
    baogoi: 'Bao gói & KL',
  },
  latex: {
    tiepnhan: 'Tiếp nhận NL',
    xulymu: 'Pha loãng & HC',
    taodong: 'Lắng',
    canmu: 'Ly tâm',
    taohat: 'Hoàn chỉnh',
    say: 'Bồn trung chuyển',
    epbanh: 'Tồn trữ',
    baogoi: 'Xuất hàng',
  },
}

/** Stages of older records. */
const olderStages: StageLabels = { locdanh: 'Lọc/Đánh', canlan: 'Cán/Lăn', ep: 'Ép bành' }

/** The label in a history: a stage that the family does not know is shown by its key. */
export function stageText(stage: string, product?: string): string {
  const family = familyOf(product)
  return stageLabels[family][stage] ?? (family === 'other' ? olderStages[stage] : undefined) ?? stage
}

// ---- parameters

export type StageFields = Record<Stage, readonly string[]>

/** Ids of fields, parted by white space. */
const list = (ids: string) => ids.trim().split(/\s+/)

const rolling = ['paramDayCanKeo', 'paramKheCan1', 'paramKheCan2', 'paramKheCan3', 'paramDayTruocBam']
const crumbing = ['paramKichThuocHat', 'paramTGXepHoc', 'paramTGDeRao']
const drying = ['paramNhienLieu', 'paramNhietDoSay', 'paramThoiGianSay', 'paramSoThungSayDC', 'paramSoThungTrongLo']
const dried = ['paramMauSacSay', 'paramKQSauSay']
const packing = ['paramPhanHang', 'paramKhoiLuongBanh', 'paramSoLuongBanh', 'paramViTriKho']

export const stageFields: Record<ProductFamily, StageFields> = {
  other: {
    xulymu: list(`
      paramTGTiepNhan paramGiongCay paramMauSacMu paramNgoaiQuan paramNH3 paramMeshLoc paramKLHoThucTe
      paramTSCTruoc paramDRCTruoc paramPHTruocPL paramNuocPhaLoang paramDRCSau paramKLSauPhaLoang paramQuyKhoSauPL
      paramPHSauPL paramNa2S2O5 paramHAS paramDBD paramLoaiHCCatMach paramKLHCCatMach paramMooneyBanDau
      paramMooneyTarget paramPPMooney
    `),
    taodong: list(`
      paramKLPhaLoang_TD paramKLBotDayHo paramSoMuong paramKLMoiMuong paramLoaiAxit paramNongDoAxit paramKLAxit
      paramKLDungDichAxit paramHASDong paramMooneyDong paramTGBatDauMuong paramTGKetThucMuong paramTGCanDuKien
    `),
    canmu: rolling,
    taohat: crumbing,
    say: [...drying, 'paramMooneySay', ...dried],
    epbanh: ['paramNhietDoNguoi'],
    baogoi: packing,
  },
  svr1020: {
    xulymu: ['paramLoaiMu', 'paramTGTiepNhan', 'paramDRC', 'paramMauSacMu', 'paramNgoaiQuan', 'paramPhanHangBD'],
    taodong: [],
    canmu: rolling,
    taohat: ['paramKichThuocHat', 'paramChieuSauBon', 'paramKLHoc', 'paramTGXepHoc', 'paramTGDeRao'],
    say: [...drying, ...dried],
    epbanh: ['paramNhietDoNguoi'],
    baogoi: packing,
  },
  latex: {
    xulymu: list(`
      paramTGTiepNhan_LT paramDRC paramTSC paramPH paramVFA_LT paramMg_LT paramNH3BoSung paramMg_PL paramDAHP
      paramThoiGianKhuay
    `),
    taodong: ['paramThoiGianLang', 'paramNH3_Lang', 'paramVFA_Lang', 'paramMg_Lang'],
    canmu: ['paramMeshLocLT', 'paramThoiGianVS', 'paramDRC_LT', 'paramTSC_LT', 'paramHieuSuatLT'],
    taohat: ['paramMeshLocHC', 'paramNH3_HC', 'paramAmoniLaurat', 'paramTMTD', 'paramZnO', 'paramThoiGianKhuay_HC'],
    say: list(`
      paramSoBonTC paramTSC_TC paramDRC_TC paramNH3_TC paramVFA_TC paramKOH_TC paramMST_TC paramMg_TC
    `),
    epbanh: list(`
      paramSoBonTT paramNgaySinhNhat paramTSC_TT paramDRC_TT paramNH3_TT paramVFA_TT paramKOH_TT paramMST_TT
      paramThoiGianTonTru
    `),
    baogoi: ['paramCan', 'paramDongKet', 'paramCu', 'paramMn'],
  },
}

/** Keys of a parameter record that hold lists or limits, not a parameter. */
export const isParameter = (key: string) => !key.startsWith('_') && key !== 'channels'

/** Stages that run from one shift into the next: their records name a shift in and a shift out. */
export const longStages: readonly Stage[] = ['say']

// ---- steps that a factory does in one go

export interface MergedStages {
  /** Packing belongs to pressing. */
  packing: boolean
  /** Crumbing belongs to rolling. */
  crumbing: boolean
  /** Both belong to drying. */
  mechanical: boolean
}

export function mergedStages(factory: string, product = ''): MergedStages {
  const coagulum = factories[factory as FactoryCode]?.line === 'coagulum'
  return {
    packing: !!product && !/latex/i.test(product),
    crumbing: coagulum || product === 'SVR10' || product === 'SVR20',
    mechanical: coagulum,
  }
}

// ---- what each factory works with

/** The products of one standard. */
export interface ProductionLine {
  id: string
  products: readonly string[]
  stageLabels?: StageLabels
}

export const productionLines = byFactory((factory): ProductionLine[] => {
  const lines = new Map<string, ProductCode[]>()
  for (const product of productsOf(factory)) {
    const id = `tccs${products[product].tccs}`
    lines.set(id, [...(lines.get(id) ?? []), product])
  }
  return [...lines].map(([id, made]) => ({ id, products: made, stageLabels: stageLabels[familyOf(made[0])] }))
})

/** What the processing tab shows at a time: a line group with its products. */
export interface Workspace {
  id: string
  icon: string
  name: string
  products: readonly { code: string; name: string; tccs: string }[]
  stageLabels: StageLabels
  showTanks: boolean
  lineGroup: string
}

const icons = { muNuoc: '💧', lyTam: '🌀', muTap: '🧱' }

export const workspaces = byFactory((factory): Workspace[] =>
  lineGroups[factory].map(({ id, name }) => ({
    id,
    icon: icons[id],
    name,
    products: productsOf(factory).map((code) => ({ code, ...products[code] })),
    stageLabels: stageLabels[familyOf(productsOf(factory)[0])],
    showTanks: true,
    lineGroup: id,
  })),
)
