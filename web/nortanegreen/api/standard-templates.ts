// The entry templates that a new period may begin with: together they cover every group of the company's inventory.
import type { TemplateFields } from './contract'

/**
 * Read by position in standardTemplates, where owner becomes chu_du_lieu and documents becomes
 * chung_tu. A new column has to be added in both places.
 */
type Row = [
  ma: string,
  ten: string,
  lop: string,
  nhom: string[],
  ky_thu_thap: 'THANG' | 'QUY' | 'NAM',
  owner: string,
  documents: string,
]

const FARM = 'Đội sản xuất'
const FACTORY = 'Nhà máy chế biến'

/**
 * inScope in templates.ts compares layer and group names as exact text, so these must be spelled
 * as on the inventory lines. Within one layer no group stands in two rows; "Hóa chất" occurs
 * twice, but under NT_VAT_TU and NM_DUNG_CHUNG. The empty list of BM-CFP-NM-05 means no limit by
 * group: it takes all lines of NM_NGUON.
 */
const ROWS: Row[] = [
  ['BM-CFP-NT-01', 'Phân bón đã sử dụng', 'NT_VAT_TU', ['Phân bón'], 'QUY', FARM, 'Phiếu xuất kho, sổ bón phân'],
  [
    'BM-CFP-NT-02',
    'Thuốc bảo vệ thực vật và hóa chất',
    'NT_VAT_TU',
    ['Thuốc bảo vệ thực vật', 'Hóa chất'],
    'QUY',
    FARM,
    'Phiếu xuất kho, sổ phun thuốc',
  ],
  ['BM-CFP-NT-03', 'Vật tư khai thác', 'NT_VAT_TU', ['Vật tư khai thác'], 'QUY', FARM, 'Phiếu xuất kho'],
  [
    'BM-CFP-NT-04',
    'Nhiên liệu, điện, nước và vận chuyển của đội',
    'NT_HOAT_DONG',
    ['Nhiên liệu', 'Điện năng', 'Nước', 'Vận chuyển'],
    'THANG',
    FARM,
    'Hóa đơn, sổ theo dõi xe',
  ],
  [
    'BM-CFP-NT-05',
    'Phát thải từ đất và chất thải của đội',
    'NT_HOAT_DONG',
    ['Phát thải từ đất', 'Chất thải'],
    'NAM',
    FARM,
    'Bảng tính lượng đạm, phiếu giao chất thải',
  ],
  [
    'BM-CFP-NM-01',
    'Năng lượng và nước dùng chung',
    'NM_DUNG_CHUNG',
    ['Nhiên liệu', 'Sinh khối', 'Điện năng', 'Nước'],
    'THANG',
    FACTORY,
    'Hóa đơn, chỉ số đồng hồ',
  ],
  [
    'BM-CFP-NM-02',
    'Nước thải và chất thải',
    'NM_DUNG_CHUNG',
    ['Nước thải', 'Chất thải'],
    'QUY',
    FACTORY,
    'Kết quả quan trắc, chứng từ chất thải',
  ],
  [
    'BM-CFP-NM-03',
    'Hóa chất, bảo trì và môi chất lạnh dùng chung',
    'NM_DUNG_CHUNG',
    ['Hóa chất', 'Bảo trì', 'Môi chất lạnh'],
    'QUY',
    FACTORY,
    'Phiếu xuất kho, biên bản bảo trì',
  ],
  [
    'BM-CFP-NM-04',
    'Vận chuyển, văn phòng và dịch vụ',
    'NM_DUNG_CHUNG',
    ['Vận chuyển', 'Văn phòng', 'Dịch vụ'],
    'QUY',
    FACTORY,
    'Hợp đồng, hóa đơn',
  ],
  [
    'BM-CFP-NM-05',
    'Vật tư, năng lượng và bao bì theo sản phẩm',
    'NM_NGUON',
    [],
    'THANG',
    FACTORY,
    'Lệnh sản xuất, phiếu xuất kho',
  ],
]

/**
 * thu_tu is the position in ROWS from 0, so moving a row changes the order number. The objects are
 * new at each call, but their nhom arrays are those of ROWS: a caller that changes one changes it
 * for later calls too.
 */
export const standardTemplates = (): (TemplateFields & { ma: string })[] =>
  ROWS.map(([ma, ten, lop, nhom, ky_thu_thap, chu_du_lieu, chung_tu], thu_tu) => ({
    ma,
    ten,
    lop: [lop],
    nhom,
    ky_thu_thap,
    evidence_ma: null,
    chu_du_lieu,
    chung_tu,
    mo_ta: null,
    thu_tu,
  }))
