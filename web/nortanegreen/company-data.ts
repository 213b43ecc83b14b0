// The company's sample data for 2025: what an empty database is filled with at a person's wish. Quantities are invented.
// Factors are examples too: where a public source gives the value, it is named.
import { CARBON_ENTERPRISES, CARBON_FACTORS, CARBON_PERIODS, type EmissionFactor } from '#records/carbon'
import type { PeriodData } from './engine-input'

/**
 * Also goes into the period's code, the evidence texts and the date of each line, so a change here
 * moves the whole sample to another year.
 */
const YEAR = 2025
/** Fixed ids: two people who load the data at once store them once. */
const ENTERPRISE = 1
/**
 * The year doubles as the period's id and is part of the document paths, as in cfpDuAn/2025.
 */
const PERIOD = YEAR

/**
 * '' holds a place in a row so that a later column can be filled. It is skipped just like a
 * missing value, and so would 0 be.
 */
type Use = number | ''
/**
 * `factor`: kgCO2e per unit; `uncertainty` in per cent. Then how much of it is used: on a farm per hectare, in factories per
 * tonne of product.
 */
type Row = [
  code: string,
  name: string,
  group: string,
  unit: string,
  factor: number | null,
  uncertainty: number | null,
  source: Source,
  perHectare?: Use,
  shared?: Use,
  forBlocks?: Use,
  forLatex?: Use,
]
/**
 * The numbers are positions in Row. A column inserted before perHectare shifts them, and the
 * compiler may not notice, as neighbouring columns have similar types.
 */
const usesOf = (row: Row) => ({ perHectare: row[7], shared: row[8], forBlocks: row[9], forLatex: row[10] })

/**
 * Taken from the keys of SOURCES, so a source added there can be used in ROWS at once, and a
 * mistyped one doesn't compile.
 */
type Source = keyof typeof SOURCES
/**
 * factors() spreads an entry into each factor that names it, so the keys here have to be field
 * names of EmissionFactor.
 */
const SOURCES = {
  ipcc: {
    nguon_url: 'https://www.ipcc-nggip.iges.or.jp/public/2006gl/',
    phien_ban: 'IPCC 2006',
    cap_dqi: 'A1 – cơ quan có thẩm quyền',
    pham_vi_dia_ly: 'Toàn cầu',
    ghi_chu_ap_dung: 'Ví dụ, tính từ hệ số mặc định của IPCC; đối chiếu với nguồn trước khi thẩm tra.',
  },
  ar6: {
    nguon_url: 'https://www.ipcc.ch/report/ar6/wg1/',
    phien_ban: 'IPCC AR6',
    cap_dqi: 'A1 – cơ quan có thẩm quyền',
    pham_vi_dia_ly: 'Toàn cầu',
    ghi_chu_ap_dung: 'Ví dụ theo GWP100 của AR6; đối chiếu với nguồn trước khi thẩm tra.',
  },
  grid: {
    nguon_url: null,
    phien_ban: 'Hệ số lưới điện quốc gia, làm tròn',
    cap_dqi: 'A2 – nguồn chính phủ',
    pham_vi_dia_ly: 'Việt Nam',
    ghi_chu_ap_dung: 'Ví dụ; thay bằng hệ số do cơ quan quản lý công bố cho năm của kỳ báo cáo.',
  },
  example: {
    nguon_url: null,
    phien_ban: 'Ví dụ',
    cap_dqi: 'C – hồ sơ nội bộ',
    pham_vi_dia_ly: 'Việt Nam',
    ghi_chu_ap_dung: 'Giá trị ví dụ; thay bằng hệ số có nguồn trước khi thẩm tra.',
  },
}

/**
 * Serves twice: factors() makes one factor of each row, and inventory() makes lines of the rows
 * that have a use. The last six have none and exist as factors only. Order matters: a factor's id
 * is its position, and a line's id, which also sets its variation, follows from the order too, so
 * a row put in the middle changes ids and quantities after it. EF-CHEM-FORMIC has both a shared
 * and a block figure and is therefore booked by site and by product.
 */
const ROWS: Row[] = [
  ['EF-FERT-UREA', 'Phân urê', 'Phân bón', 'kg', 1.9, 10, 'example', 110],
  ['EF-FERT-DAP', 'Phân DAP', 'Phân bón', 'kg', 1.6, 10, 'example', 30],
  ['EF-FERT-KCL', 'Kali clorua', 'Phân bón', 'kg', 0.5, 10, 'example', 60],
  ['EF-FERT-NPK', 'NPK 16-16-8', 'Phân bón', 'kg', 1.1, 10, 'example', 120],
  ['EF-FERT-ORG', 'Phân hữu cơ vi sinh', 'Phân bón', 'kg', 0.08, 15, 'example', 300],
  ['EF-FERT-LIME', 'Vôi bột', 'Phân bón', 'kg', 0.44, 5, 'ipcc', 50],
  ['EF-SOIL-N', 'N₂O từ phân đạm bón vào đất', 'Phát thải từ đất', 'kg N', 4.29, 10, 'ipcc', 72],
  ['EF-SOIL-UREA', 'CO₂ từ bón urê', 'Phát thải từ đất', 'kg', 0.733, 5, 'ipcc', 110],
  ['EF-PEST-HERB', 'Thuốc trừ cỏ', 'Thuốc bảo vệ thực vật', 'kg', 10, 20, 'example', 2],
  ['EF-PEST-FUNG', 'Thuốc trừ nấm lá', 'Thuốc bảo vệ thực vật', 'kg', 8, 20, 'example', 1.2],
  ['EF-PEST-SULF', 'Lưu huỳnh bột', 'Thuốc bảo vệ thực vật', 'kg', 0.4, 20, 'example', 6],
  ['EF-CHEM-ETH', 'Chất kích thích mủ', 'Vật tư khai thác', 'kg', 3.5, 20, 'example', 1.5],
  ['EF-CHEM-NH3', 'Amoniac chống đông', 'Hóa chất', 'kg', 2.4, 10, 'example', 4, '', '', 20],
  ['EF-MAT-CUP', 'Chén hứng mủ', 'Vật tư khai thác', 'kg', 2.7, 20, 'example', 1],
  ['EF-MAT-RAIN', 'Máng che mưa', 'Vật tư khai thác', 'kg', 2.5, 20, 'example', 3],
  ['EF-FUEL-DO', 'Dầu DO', 'Nhiên liệu', 'lít', 2.68, 3, 'ipcc', 14, 1.2],
  ['EF-FUEL-GAS', 'Xăng', 'Nhiên liệu', 'lít', 2.27, 3, 'ipcc', 6],
  ['EF-ENE-GRID', 'Điện lưới', 'Điện năng', 'kWh', 0.66, 5, 'grid', 9, 120],
  ['EF-WATER', 'Nước cấp', 'Nước', 'm3', 0.35, 20, 'example', 2, 15],
  ['EF-TRA-MAT', 'Vận chuyển vật tư', 'Vận chuyển', 'tkm', 0.11, 10, 'example', 25],
  ['EF-TRA-LATEX', 'Vận chuyển mủ về nhà máy', 'Vận chuyển', 'tkm', 0.14, 10, 'example', 130],
  ['EF-WASTE-PACK', 'Bao bì phân bón thải', 'Chất thải', 'kg', 0.8, 20, 'example', 1.5],

  ['EF-FUEL-LPG', 'Khí LPG', 'Nhiên liệu', 'kg', 2.98, 3, 'ipcc', '', 2],
  ['EF-BIO-WOOD', 'CO₂ từ củi đốt lò hơi', 'Sinh khối', 'kg', 1.75, 10, 'ipcc', '', 40],
  ['EF-BIO-PELLET', 'CH₄ và N₂O từ viên nén gỗ', 'Sinh khối', 'kg', 0.02, 30, 'ipcc', '', 25],
  ['EF-WASTE-COD', 'CH₄ từ nước thải', 'Nước thải', 'kg COD', 1.4, 15, 'ipcc', '', 12],
  ['EF-WASTE-N', 'N₂O từ nước thải', 'Nước thải', 'kg N', 2.15, 30, 'ipcc', '', 0.8],
  ['EF-WASTE-SLUDGE', 'Bùn thải', 'Chất thải', 'kg', 0.1, 30, 'example', '', 6],
  ['EF-WASTE-HAZ', 'Chất thải nguy hại', 'Chất thải', 'kg', 1.2, 30, 'example', '', 0.1],
  ['EF-WASTE-DOM', 'Rác sinh hoạt', 'Chất thải', 'kg', 0.5, 30, 'example', '', 0.9],
  ['EF-CHEM-PAC', 'PAC', 'Hóa chất', 'kg', 0.6, 20, 'example', '', 0.8],
  ['EF-CHEM-POLY', 'Polymer', 'Hóa chất', 'kg', 2.4, 20, 'example', '', 0.05],
  ['EF-CHEM-CL', 'Clo khử trùng', 'Hóa chất', 'kg', 1, 20, 'example', '', 0.1],
  ['EF-CHEM-NAOH', 'Xút', 'Hóa chất', 'kg', 1.2, 20, 'example', '', 0.3],
  ['EF-CHEM-SOAP', 'Chất tẩy rửa', 'Hóa chất', 'kg', 1.9, 20, 'example', '', 0.06],
  ['EF-REF-R32', 'Môi chất lạnh R-32', 'Môi chất lạnh', 'kg', 771, 10, 'ar6', '', 0.0003],
  ['EF-MAT-LUB', 'Dầu nhớt', 'Bảo trì', 'lít', 0.6, 20, 'example', '', 0.05],
  ['EF-MAT-STEEL', 'Thép bảo trì', 'Bảo trì', 'kg', 2.1, 20, 'example', '', 0.3],
  ['EF-MAT-BELT', 'Băng tải', 'Bảo trì', 'kg', 3, 20, 'example', '', 0.05],
  ['EF-MAT-SPARE', 'Vòng bi, phụ tùng', 'Bảo trì', 'kg', 3.2, 20, 'example', '', 0.05],
  ['EF-MAT-GREASE', 'Mỡ bôi trơn', 'Bảo trì', 'kg', 1.4, 20, 'example', '', 0.04],
  ['EF-MAT-PAINT', 'Sơn', 'Bảo trì', 'lít', 2.5, 20, 'example', '', 0.03],
  ['EF-MAT-PPE', 'Bảo hộ lao động', 'Văn phòng', 'bộ', 9, null, 'example', '', 0.01],
  ['EF-MAT-PAPER', 'Giấy văn phòng', 'Văn phòng', 'kg', 0.95, null, 'example', '', 0.05],
  ['EF-TRA-BUS', 'Xe đưa đón công nhân', 'Vận chuyển', 'km', 0.7, 15, 'example', '', 1.4],
  ['EF-TRA-WASTE', 'Vận chuyển chất thải', 'Vận chuyển', 'tkm', 0.11, 15, 'example', '', 0.6],
  ['EF-TRA-IN', 'Vận chuyển nội bộ', 'Vận chuyển', 'tkm', 0.12, 15, 'example', '', 3],
  ['EF-SERV-LAB', 'Dịch vụ kiểm nghiệm', 'Dịch vụ', 'mẫu', 1.1, null, 'example', '', 0.08],

  ['EF-CHEM-FORMIC', 'Axit formic', 'Hóa chất', 'kg', 1.8, 10, 'example', '', 4, 4],
  ['EF-CHEM-ACETIC', 'Axit axetic', 'Hóa chất', 'kg', 1.6, 10, 'example', '', '', 0.6],
  ['EF-CHEM-SMBS', 'Natri metabisunfit', 'Hóa chất', 'kg', 1.5, 10, 'example', '', '', 0.5],
  ['EF-CHEM-HNS', 'Hydroxylamin sunfat', 'Hóa chất', 'kg', null, null, 'example', '', '', 0.3],
  ['EF-CHEM-OIL', 'Dầu thầu dầu', 'Hóa chất', 'kg', 2.2, 20, 'example', '', '', 0.2],
  ['EF-CHEM-TALC', 'Bột chống dính', 'Hóa chất', 'kg', 0.2, 20, 'example', '', '', 0.3],
  ['EF-MAT-FILM', 'Bao PE bọc bành', 'Bao bì', 'kg', 2.5, 10, 'example', '', '', 3],
  ['EF-MAT-PALLET', 'Pallet gỗ', 'Bao bì', 'kg', 0.3, 20, 'example', '', '', 25],
  ['EF-MAT-CARTON', 'Bìa lót', 'Bao bì', 'kg', 0.9, 20, 'example', '', '', 0.2],
  ['EF-MAT-STRETCH', 'Màng co', 'Bao bì', 'kg', 2.5, 20, 'example', '', '', 0.5],
  ['EF-MAT-KNIFE', 'Dao băm', 'Bảo trì', 'kg', 2.6, 20, 'example', '', '', 0.05],
  ['EF-FUEL-BURN', 'Dầu đốt lò sấy', 'Nhiên liệu', 'lít', 2.68, 3, 'ipcc', '', '', 22],
  ['EF-WATER-SKIM', 'Nước rửa mủ tờ', 'Nước', 'm3', 0.35, 20, 'example', '', '', 6],
  ['EF-MAT-STRAP', 'Dây đai', 'Bao bì', 'kg', 2.2, 20, 'example', '', '', 0.3, 0.1],
  ['EF-MAT-LABEL', 'Nhãn', 'Bao bì', 'kg', 1.5, 20, 'example', '', '', 0.02, 0.02],
  ['EF-MAT-INK', 'Mực in', 'Bao bì', 'kg', 3, 20, 'example', '', '', 0.005, 0.005],
  ['EF-TRA-STORE', 'Vận chuyển đến kho thành phẩm', 'Vận chuyển', 'tkm', 0.11, 10, 'example', '', '', 5, 5],
  ['EF-ENE-METER', 'Điện theo đồng hồ của dây chuyền', 'Điện năng', 'kWh', 0.66, 5, 'grid', '', '', 60, 90],
  ['EF-WATER-LINE', 'Nước của dây chuyền', 'Nước', 'm3', 0.35, 20, 'example', '', '', 8, 5],
  ['EF-SERV-TEST', 'Kiểm nghiệm lô thành phẩm', 'Dịch vụ', 'mẫu', 1.1, null, 'example', '', '', 0.2, 0.2],

  ['EF-CHEM-TMTD', 'TMTD', 'Hóa chất', 'kg', 4, 20, 'example', '', '', '', 0.3],
  ['EF-CHEM-ZNO', 'Kẽm oxit', 'Hóa chất', 'kg', 2.9, 20, 'example', '', '', '', 0.3],
  ['EF-CHEM-LAURIC', 'Amoni laurat', 'Hóa chất', 'kg', 2.6, 20, 'example', '', '', '', 0.5],
  ['EF-CHEM-DAHP', 'Diamoni photphat', 'Hóa chất', 'kg', 1.6, 10, 'example', '', '', '', 2],
  ['EF-CHEM-KOH', 'Kali hydroxit', 'Hóa chất', 'kg', 1.9, 20, 'example', '', '', '', 0.2],
  ['EF-CHEM-H2SO4', 'Axit sunfuric đánh đông mủ skim', 'Hóa chất', 'kg', 0.14, 20, 'example', '', '', '', 12],
  ['EF-CHEM-FOAM', 'Chất phá bọt', 'Hóa chất', 'kg', null, null, 'example', '', '', '', 0.05],
  ['EF-MAT-DRUM', 'Thùng phuy thép', 'Bao bì', 'kg', 2.1, 10, 'example', '', '', '', 6],
  ['EF-MAT-FLEXI', 'Túi chứa latex', 'Bao bì', 'kg', 2.6, 10, 'example', '', '', '', 1.5],
  ['EF-MAT-IBC', 'Thùng IBC', 'Bao bì', 'kg', 2.4, 20, 'example', '', '', '', 0.8],
  ['EF-MAT-SEAL', 'Gioăng, niêm phong', 'Bao bì', 'kg', 2.8, 20, 'example', '', '', '', 0.01],
  ['EF-MAT-FILTER', 'Lưới lọc', 'Bảo trì', 'kg', 3, 20, 'example', '', '', '', 0.02],
  ['EF-MAT-DISC', 'Đĩa ly tâm', 'Bảo trì', 'kg', 5, 20, 'example', '', '', '', 0.02],
  ['EF-MAT-GLOVE', 'Găng tay chống hóa chất', 'Văn phòng', 'kg', 3.1, null, 'example', '', '', '', 0.01],
  ['TS-DRC', 'Hàm lượng cao su khô', 'Tham số', '%', null, null, 'example', '', '', '', 0.06],

  ['TS-GWP', 'Bộ GWP áp dụng', 'Tham số', '-', null, null, 'ar6'],
  ['LG-SANLUONG', 'Sản lượng thành phẩm', 'Logic', 'kg', null, null, 'example'],
  ['KB-DIENMATTROI', 'Kịch bản điện mặt trời áp mái', 'Kịch bản', 'kWh', null, null, 'example'],
  ['EF-FUEL-B5', 'Dầu DO pha sinh học B5', 'Nhiên liệu', 'lít', 2.55, 5, 'example'],
  ['EF-TRA-SEA', 'Vận chuyển đường biển', 'Vận chuyển', 'tkm', 0.01, 20, 'example'],
  ['EF-REF-R410A', 'Môi chất lạnh R-410A', 'Môi chất lạnh', 'kg', 2256, 10, 'ar6'],
]

/** Written beside the quantities, as the source workbooks do. */
const STATES: Record<string, string> = {
  'EF-BIO-WOOD': 'BÁO CÁO RIÊNG',
  'EF-CHEM-HNS': 'CHỜ EF',
  'EF-CHEM-FOAM': 'CHỜ SDS',
  'EF-MAT-INK': 'PASS – CẮT BỎ ĐÃ ĐÁNH GIÁ',
  'EF-MAT-SEAL': 'PASS – CẮT BỎ ĐÃ ĐÁNH GIÁ',
}

// The example's own, whatever the company's are called: its figures belong to them.
const FARMS = [
  { ma: 'D-VA', ten: 'Đội Veloa', hectares: 1650 },
  { ma: 'D-SV', ten: 'Đội Sarvel', hectares: 1480 },
  { ma: 'D-UB', ten: 'Đội Ubrel', hectares: 1320 },
  { ma: 'D-TR', ten: 'Đội Tirnu', hectares: 1190 },
  { ma: 'D-JV', ten: 'Đội Jalvo', hectares: 1420 },
  { ma: 'D-QB', ten: 'Đội Quenby', hectares: 1340 },
]

/**
 * The names act as keys: products, contracts, siteId and siteCode find a factory by them, so they
 * must differ from each other and from the farms' names.
 */
const [BLOCK, LATEX, COAGULUM] = ['Nhà máy Veloa', 'Nhà máy Ly Tâm Veloa', 'Nhà máy Morith']
/**
 * Follows the six farms when ids are given out, so these three sites get 7, 8 and 9.
 */
const FACTORIES = [
  { ma: 'NM-1', ten: BLOCK },
  { ma: 'NM-2', ten: LATEX },
  { ma: 'NM-3', ten: COAGULUM },
]
/** Contracts that serve two factories and are booked once: code, and quantity per tonne. */
const SHARED_CONTRACTS: [string, number][] = [
  ['EF-TRA-MAT', 6],
  ['EF-FUEL-GAS', 0.2],
  ['EF-WASTE-PACK', 0.3],
]

/**
 * The position gives the product's id, 1 to 7, in companyData as well as in inventory. tonnes is
 * the basis for all quantities per tonne, so a change here changes the factories' lines along with
 * the output.
 */
const PRODUCTS = [
  { ma: 'SVR3L', ten: 'SVR 3L', site: BLOCK, tonnes: 3200 },
  { ma: 'SVRCV50', ten: 'SVR CV50', site: BLOCK, tonnes: 1100 },
  { ma: 'SVRCV60', ten: 'SVR CV60', site: BLOCK, tonnes: 2600 },
  { ma: 'LATEXHA', ten: 'Latex HA', site: LATEX, tonnes: 1900 },
  { ma: 'LATEXLA', ten: 'Latex LA', site: LATEX, tonnes: 700 },
  { ma: 'SVR10', ten: 'SVR 10', site: COAGULUM, tonnes: 3400 },
  { ma: 'SVR20', ten: 'SVR 20', site: COAGULUM, tonnes: 900 },
]

/**
 * The first factory has 3200 + 1100 + 2600 = 6900 tonnes, the second 2600, the third 4300. A name
 * that no product has gives 0 and no error.
 */
const tonnesAt = (...sites: string[]) =>
  PRODUCTS.filter((product) => sites.includes(product.site)).reduce((sum, product) => sum + product.tonnes, 0)

/**
 * Builds a new set of records at each call, without clock or chance, so repeated calls give equal
 * data and the same ids. Don't call it while this module is still loading: factors is a constant
 * defined further down and has no value until then.
 */
export function companyData(): PeriodData {
  // Farms come first, so they have ids 1 to 6. The evidence records below take over these same
  // ids, one for each site.
  const sites = [
    ...FARMS.map(({ ma, ten }) => ({ ma, ten, loai: 'NONG_TRUONG' as const })),
    ...FACTORIES.map((factory) => ({ ...factory, loai: 'NHA_MAY' as const })),
  ].map((site, at) => ({ id: at + 1, ...site }))
  // The name has to be one from the list above; with any other, find returns undefined and reading
  // id throws.
  const siteId = (name: string) => sites.find((site) => site.ten === name)!.id

  // Records point to each other by id or code: products to sites through siteId, lines to evidence
  // through BC- and the site's code, which bang_chung and inventory put together separately and
  // must spell alike. The modules and process steps are written as short tuples; the modules mix
  // numbers and text, hence String and Number there. The text "Cả 7 sản phẩm" is fixed and doesn't
  // follow the length of PRODUCTS.
  return {
    doanh_nghiep: { id: ENTERPRISE, ma: 'DORVAN', ten: 'Công ty Cao Su Dorvan' },
    du_an: {
      id: PERIOD,
      ma: `CFP-${YEAR}`,
      ten: `Dấu chân carbon sản phẩm cao su ${YEAR}`,
      ky_du_lieu: String(YEAR),
      doanh_nghiep_id: ENTERPRISE,
      ranh_gioi: 'Từ vườn cây đến cổng nhà máy (cradle-to-gate)',
      trang_thai: 'DANG_LAM',
      don_vi_cong_bo: '1 kg cao su khô thành phẩm',
      pham_vi_chong_trung: 'DU_AN',
      dluc_da_danh_gia: true,
      dluc_kgco2e: 0,
      nguong_bat_dinh: 0.05,
      bat_dinh_mac_dinh_pct: 20,
      bien_dong_do_nhay: 0.1,
    },
    he_so_tat_ca: factors(),
    he_so_khoa: [],
    dia_diem: sites,
    san_pham: PRODUCTS.map(({ ma, ten, site, tonnes }, at) => ({
      id: at + 1,
      ma,
      ten,
      dia_diem_id: siteId(site),
      ky_du_lieu: String(YEAR),
      san_luong: tonnes,
      don_vi_san_luong: 'tấn',
      he_so_quy_doi_kg: 1000,
      thu_tu: at + 1,
    })),
    dong_lci: inventory(siteId),
    bang_chung: sites.map(({ id, ma, ten }) => ({
      id,
      ma: `BC-${ma}`,
      loai: 'Sổ vật tư',
      chung_tu: `Sổ vật tư và hóa đơn ${YEAR} – ${ten}`,
      chu_du_lieu: ten,
    })),
    mo_dun: [
      ['M1', 1, 'Chăm sóc vườn cây và khai thác mủ'],
      ['M2', 1, 'Vận chuyển mủ về nhà máy'],
      ['M3', 1, 'Chế biến, đóng gói'],
      ['M4', 0, 'Vận chuyển đến khách hàng: ngoài ranh giới, tùy hợp đồng'],
      ['M5', 0, 'Sử dụng và thải bỏ: ngoài ranh giới, tùy sản phẩm cuối của khách hàng'],
    ].map(([code, bao_gom, description], at) => ({
      id: at + 1,
      ma: String(code),
      bao_gom: Number(bao_gom),
      mo_ta: String(description),
      ap_dung: 'Cả 7 sản phẩm',
      thu_tu: at,
    })),
    cong_doan: [
      ['Chăm sóc vườn cây', 'Phân bón, thuốc bảo vệ thực vật, nhiên liệu', 'Vườn cây khai thác'],
      ['Khai thác mủ', 'Chất kích thích, vật tư khai thác', 'Mủ nước, mủ tạp'],
      ['Vận chuyển', 'Nhiên liệu', 'Mủ tại nhà máy'],
      ['Chế biến', 'Điện, nước, hóa chất, nhiên liệu sấy', 'Cao su khối, latex ly tâm'],
      ['Đóng gói', 'Bao bì, pallet', 'Lô thành phẩm'],
    ].map(([ten = '', dau_vao, dau_ra], at) => ({ id: at + 1, buoc: at + 1, ten, dau_vao, dau_ra })),
    cham_chat_luong: [],
    ra_soat: [],
    he_so_dan_xuat: [],
    tep_dinh_kem: [],
  }
}

/**
 * Ids start at 1 in the order of ROWS. A null value is passed on as null, not as 0, so a factor
 * that is still awaited can be told from one that is zero. The columns for use are left out; they
 * matter to inventory alone.
 */
const factors = (): EmissionFactor[] =>
  ROWS.map(([ma, nguon_phat_thai, group, don_vi, gia_tri, bat_dinh_pct, source], at) => ({
    id: at + 1,
    ma,
    nguon_phat_thai,
    danh_muc: group,
    gia_tri,
    don_vi,
    gwp: 'GWP100',
    bat_dinh_pct,
    ...SOURCES[source],
    trang_thai: 'DANG_DUNG',
    doanh_nghiep_id: ENTERPRISE,
  }))

/**
 * Four passes fill one list: farms, shared use of each factory, contracts for two factories, and
 * products. They give 132, 90, 3 and 146 lines, together 371. The order of the passes decides the
 * ids, and through them the variation, so swapping two of them changes the quantities.
 */
function inventory(siteId: (name: string) => number): PeriodData['dong_lci'] {
  const lines: PeriodData['dong_lci'] = []
  // Leads from a site's name to its code, which evidence_id needs; siteId gives only the number.
  const siteCode = new Map([...FARMS, ...FACTORIES].map((site) => [site.ten, site.ma]))
  // Appends one line. The caller's fields are spread last, so they win over the defaults: this is
  // how a product's line replaces the null in san_pham_id. Layer and allocation rule have no
  // default here and must come in through more.
  const add = (row: Row, site: string, quantity: number, more: Partial<PeriodData['dong_lci'][number]>) => {
    const [ef_code, ten_vat_tu, nhom, don_vi] = row
    const id = lines.length + 1
    // No two sites use the same: between 10 % less and 10 % more.
    const usual = 0.9 + ((id * 37) % 21) / 100
    // The quantity is varied, then rounded to four significant digits. For the first line, urea at
    // the first farm, 110 × 1650 = 181,500 kg; id 1 gives 37 % 21 = 16, so the factor is 1.06, and
    // 192,390 becomes 192,400. Number() turns the text from toPrecision, which may be in exponent
    // form, back into a number.
    lines.push({
      id,
      dia_diem_id: siteId(site),
      san_pham_id: null,
      nhom,
      ten_vat_tu,
      don_vi,
      so_luong: Number((quantity * usual).toPrecision(4)),
      ef_code,
      loai_dong: nhom === 'Tham số' ? 'THAM_CHIEU' : 'PHAT_THAI',
      trang_thai: STATES[ef_code] ?? 'OK',
      evidence_id: `BC-${siteCode.get(site)}`,
      chung_tu: `Sổ vật tư ${YEAR}`,
      chu_du_lieu: site,
      ngay_cap_nhat: `${YEAR}-12-31`,
      ...more,
    })
  }

  // The same six groups that the standard templates list under NT_HOAT_DONG. Farm rows of other
  // groups go to NT_VAT_TU; a group spelled differently here would land in that layer too, outside
  // the template meant for it.
  const activities = new Set(['Phát thải từ đất', 'Nhiên liệu', 'Điện năng', 'Nước', 'Vận chuyển', 'Chất thải'])
  // Each farm gets the 22 rows with a figure per hectare. Their rule, KHOI_LUONG, spreads them
  // over all products by weight, as the test's own calculation does, not just over one factory's.
  for (const { ten, hectares } of FARMS)
    for (const row of ROWS) {
      const { perHectare } = usesOf(row)
      if (perHectare)
        add(row, ten, perHectare * hectares, {
          lop: activities.has(row[2]) ? 'NT_HOAT_DONG' : 'NT_VAT_TU',
          quy_tac_phan_bo: 'KHOI_LUONG',
        })
    }
  // Used for the factories' own lines and, with the receiving sites added, for the contracts. By
  // this rule a line is divided among the products of its site in proportion to their tonnes.
  const shared = { lop: 'NM_DUNG_CHUNG', quy_tac_phan_bo: 'KHOI_LUONG_THEO_DIA_DIEM' }
  for (const { ten } of FACTORIES)
    for (const row of ROWS) {
      // Per tonne of all that the factory makes: grid power at the first one is 120 × 6900 =
      // 828,000 kWh before the variation.
      const perTonne = usesOf(row).shared
      if (perTonne) add(row, ten, perTonne * tonnesAt(ten), shared)
    }
  // Booked at the latex factory only, but reckoned on the tonnes of both: 6 × (2600 + 4300) =
  // 41,400 tkm for EF-TRA-MAT. dia_diem_nhan_phan_bo names both as receivers; without it the
  // products of the booking site would bear it all. None of the three codes has a shared figure in
  // ROWS, so the pass before doesn't book them as well. A code that ROWS lacks would make add
  // throw.
  for (const [code, perTonne] of SHARED_CONTRACTS)
    add(
      ROWS.find(([key]) => key === code)!,
      LATEX,
      perTonne * tonnesAt(LATEX, COAGULUM),
      {
        ...shared,
        dia_diem_nhan_phan_bo: [LATEX, COAGULUM],
      },
    )
  // The index counts as in san_pham, so at + 1 is the id of the same product there; both have to
  // go through PRODUCTS unfiltered and in the same order.
  for (const [at, { ma, site, tonnes }] of PRODUCTS.entries())
    for (const row of ROWS) {
      // The third factory takes the block figures too; only products at LATEX use the other
      // column. For SVR20 the dryer's oil comes to 22 × 900 × 4 = 79,200 litres before the
      // variation, where 19,800 would be in line with the other products.
      const { forLatex, forBlocks } = usesOf(row)
      const perTonne = site === LATEX ? forLatex : forBlocks
      // One figure is much too high, as happens in real books: the review has something to find.
      const times = ma === 'SVR20' && row[0] === 'EF-FUEL-BURN' ? 4 : 1
      const direct = { lop: 'NM_NGUON', quy_tac_phan_bo: 'TRUC_TIEP', san_pham_id: at + 1 }
      if (perTonne) add(row, site, perTonne * tonnes * times, direct)
    }
  return lines
}

/** The same as documents by their paths, ready to be written. */
export function companyDocuments(): Record<string, object> {
  // What remains in tables must be lists of records with an id, because the loop below walks
  // through each of them. A list added to companyData is therefore written without a change here,
  // while a single object would have to be taken out like du_an.
  const { du_an, doanh_nghiep, he_so_tat_ca, ...tables } = companyData()
  const documents: Record<string, object> = {
    [`${CARBON_PERIODS}/${PERIOD}`]: du_an,
    [`${CARBON_ENTERPRISES}/${ENTERPRISE}`]: doanh_nghiep!,
  }
  // Factors have a collection of their own next to the periods, not below this one.
  for (const factor of he_so_tat_ca) documents[`${CARBON_FACTORS}/${factor.id}`] = factor
  // The id is the last part of the path, so it must be unique within its table: a second record
  // with the same id would replace the first. Empty lists leave no documents at all. The last
  // inventory line ends up at cfpDuAn/2025/dong_lci/371.
  for (const [table, records] of Object.entries(tables))
    for (const record of records as { id: number }[])
      documents[`${CARBON_PERIODS}/${PERIOD}/${table}/${record.id}`] = record
  return documents
}
