// The footprint's menu, in its order. A screen's file exports `Screen` under the screen's key; it is loaded when the
// screen is first opened, and a screen whose file does not exist is not offered.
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

const files = import.meta.glob('../../nortanegreen/*/*-screen.ts')

const groups: [string, [keyof typeof SCREENS, ky: string, file: string][]][] = [
  [
    'Kết quả',
    [
      ['diemNong', 'diem-nong', 'results/hotspots-screen'],
      ['doNhay', 'do-nhay', 'results/sensitivity-screen'],
      ['batDinh', 'bat-dinh', 'results/uncertainty-screen'],
      ['soSanh', 'so-sanh', 'results/comparison-screen'],
      ['xuatHoSo', 'xuat-ho-so', 'dossier/dossier-screen'],
      ['lichSu', 'lich-su', 'results/history-screen'],
    ],
  ],
  [
    'Dữ liệu',
    [
      ['duLieuLCI', 'lci', 'inventory/lines-screen'],
      ['bieuMau', 'bieu-mau', 'entry/templates-screen'],
      ['nhapExcel', 'nhap-excel', 'entry/import-screen'],
      ['sanPham', 'san-pham', 'inventory/products-screen'],
      ['heSo', 'he-so', 'inventory/factors-screen'],
      ['bangChung', 'bang-chung', 'dossier/evidence-screen'],
    ],
  ],
  [
    'Kiểm soát',
    [
      ['vetKiemToan', 'vet-kiem-toan', 'results/audit-trail-screen'],
      ['chongTrung', 'chong-trung', 'results/double-counting-screen'],
      ['kiemTraQA', 'qa', 'results/checks-screen'],
      ['soRaSoat', 'ra-soat', 'review/register-screen'],
      ['chatLuong', 'chat-luong', 'results/data-quality-screen'],
      ['chamChatLuong', 'cham-diem', 'review/scoring-screen'],
    ],
  ],
  [
    'Thiết lập',
    [
      ['quanTri', 'doanh-nghiep', 'administration/periods-screen'],
      ['mucTieu', 'muc-tieu', 'administration/scope-screen'],
      ['taiKhoan', 'tai-khoan', 'administration/accounts-screen'],
    ],
  ],
]

export const manHinh: MenuEntry[] = groups.flatMap(([nhom, screens]) =>
  screens.flatMap(([khoa, ky, file]) => {
    const tai = files[`../../nortanegreen/${file}.ts`]
    return tai ? [{ khoa, ten: SCREENS[khoa], ky, nhom, tai }] : []
  }),
)
