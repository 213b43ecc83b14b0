// The footprint's menu, in its order. A screen's file exports `Screen` under the screen's key; it is loaded when the
// screen is first opened.
import { SCREENS } from '#nortanegreen/screen-titles'
import type { Screen } from '#nortanegreen/ui/screen'

export interface MenuEntry extends Partial<Screen> {
  khoa: string
  ten: string
  /** Its picture. */
  ky: string
  nhom: string
  tai: () => Promise<unknown>
}

const groups: [string, [keyof typeof SCREENS, ky: string, file: MenuEntry['tai']][]][] = [
  [
    'Kết quả',
    [
      ['diemNong', 'diem-nong', () => import('#nortanegreen/results/hotspots-screen')],
      ['doNhay', 'do-nhay', () => import('#nortanegreen/results/sensitivity-screen')],
      ['batDinh', 'bat-dinh', () => import('#nortanegreen/results/uncertainty-screen')],
      ['soSanh', 'so-sanh', () => import('#nortanegreen/results/comparison-screen')],
      ['xuatHoSo', 'xuat-ho-so', () => import('#nortanegreen/dossier/dossier-screen')],
      ['lichSu', 'lich-su', () => import('#nortanegreen/results/history-screen')],
    ],
  ],
  [
    'Dữ liệu',
    [
      ['duLieuLCI', 'lci', () => import('#nortanegreen/inventory/lines-screen')],
      ['bieuMau', 'bieu-mau', () => import('#nortanegreen/entry/templates-screen')],
      ['nhapExcel', 'nhap-excel', () => import('#nortanegreen/entry/import-screen')],
      ['sanPham', 'san-pham', () => import('#nortanegreen/inventory/products-screen')],
      ['heSo', 'he-so', () => import('#nortanegreen/inventory/factors-screen')],
      ['bangChung', 'bang-chung', () => import('#nortanegreen/dossier/evidence-screen')],
    ],
  ],
  [
    'Kiểm soát',
    [
      ['vetKiemToan', 'vet-kiem-toan', () => import('#nortanegreen/results/audit-trail-screen')],
      ['chongTrung', 'chong-trung', () => import('#nortanegreen/results/double-counting-screen')],
      ['kiemTraQA', 'qa', () => import('#nortanegreen/results/checks-screen')],
      ['soRaSoat', 'ra-soat', () => import('#nortanegreen/review/register-screen')],
      ['chatLuong', 'chat-luong', () => import('#nortanegreen/results/data-quality-screen')],
      ['chamChatLuong', 'cham-diem', () => import('#nortanegreen/review/scoring-screen')],
    ],
  ],
  [
    'Thiết lập',
    [
      ['quanTri', 'doanh-nghiep', () => import('#nortanegreen/administration/periods-screen')],
      ['mucTieu', 'muc-tieu', () => import('#nortanegreen/administration/scope-screen')],
      ['taiKhoan', 'tai-khoan', () => import('#nortanegreen/administration/accounts-screen')],
    ],
  ],
]

export const manHinh: MenuEntry[] = groups.flatMap(([nhom, screens]) =>
  screens.map(([khoa, ky, tai]) => ({ khoa, ten: SCREENS[khoa], ky, nhom, tai })),
)
