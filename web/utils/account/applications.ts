// The applications of the suite, and who finds them in the menu. What a person may do inside is each page's own matter.
import type { DepartmentAccess } from '#records/rights'

export interface Application {
  /** The file of the page, without its ending. */
  page: string
  /** Under this id the application's rights are stored. */
  id: string
  icon: string
  name: string
  about: string
  /**
   * Without a word here: all people of the company, until the administration names the departments.
   * `everybody`: always; `departments`: only those named; `granted`: also who has a role in it; `admins`: nobody else.
   */
  for?: 'everybody' | 'departments' | 'granted' | 'admins'
  /** The menu leaves it out: it does not do its work yet, or no longer belongs there. A page can still be opened by its address. */
  unfinished?: true
  /** Processing partners work here, too. */
  partners?: true
}

/** Field work comes first: it is done on small screens. */
export const applications: Application[] = [
  { page: 'app-diemdanh', id: 'diemdanh', icon: '📷', name: 'Điểm danh', about: 'Chấm công' },
  { page: 'app-sanluong', id: 'sanluong', icon: '🌳', name: 'Sản lượng vườn', about: 'Vườn cây, nhân sự' },
  { page: 'app-danduong', id: 'danduong', icon: '🧭', name: 'Dẫn đường', about: 'Tìm đường đến lô' },
  { page: 'app-giamsatmu', id: 'giamsatmu', icon: '📝', name: 'Giám sát mủ', about: 'Chấm kỹ thuật' },
  { page: 'app-thoitiet', id: 'thoitiet', icon: '🌧️', name: 'Thời tiết', about: 'Mưa và cạo mủ', unfinished: true },
  { page: 'app-sanxuat', id: 'sanxuat', icon: '🏭', name: 'Nhà máy', about: 'Chế biến, kho' },
  { page: 'app-chatluong', id: 'chatluong', icon: '🧪', name: 'Kiểm nghiệm', about: 'Lấy mẫu, kết quả' },
  { page: 'app-eudr', id: 'eudr', icon: '🌍', name: 'Truy xuất', about: 'Nguồn gốc, lô hàng', partners: true },
  {
    page: 'app-nhienlieu',
    id: 'nhienlieu',
    icon: '⛽',
    name: 'Nhiên liệu',
    about: 'Ví dầu, trạm bơm',
    for: 'everybody',
  },
  { page: 'app-vpp', id: 'vpp', icon: '📎', name: 'Văn phòng phẩm', about: 'Đặt hàng, duyệt' },
  {
    page: 'app-isohoso',
    id: 'iso-hoso',
    icon: '📚',
    name: 'Hồ sơ ISO',
    about: 'Tài liệu, biểu mẫu',
  },
  {
    page: 'app-kiemsoatvanban',
    id: 'kiemsoatvanban',
    icon: '⚖️',
    name: 'Kiểm soát văn bản',
    about: 'Đối chiếu pháp luật',
  },
  {
    page: 'app-hosomuasam',
    id: 'hosomuasam',
    icon: '🧾',
    name: 'Hồ sơ mua sắm',
    about: 'Gói thầu, thanh toán',
    for: 'departments',
  },
  { page: 'app-nhansu', id: 'nhansu', icon: '👥', name: 'Nhân sự', about: 'Tổ chức, hồ sơ' },
  { page: 'app-moitruong', id: 'moitruong', icon: '💧', name: 'Môi trường', about: 'Nước thải, cảnh báo' },
  { page: 'app-nortanegreen', id: 'nortanegreen', icon: '🌱', name: 'Dấu chân carbon', about: 'Phát thải sản phẩm' },
  { page: 'app-itam', id: 'itam', icon: '💻', name: 'Thiết bị CNTT', about: 'Máy tính, bản quyền', for: 'granted' },
  // Nothing leads there any more; who still has its address may use it.
  { page: 'app-legacy', id: 'legacy', icon: '🗂️', name: 'Trang cũ', about: 'Điểm danh, nhân sự', unfinished: true },
  { page: 'app-phanquyen', id: 'phanquyen', icon: '🔑', name: 'Phân quyền', about: 'Vai trò, ứng dụng', for: 'admins' },
]

export interface Person {
  /** Sees everything: administrators, and auditors, who change nothing. */
  seesAll?: boolean
  partner?: boolean
  department?: string
  /** The applications in which the person has a role or a right of their own. */
  granted?: string[]
}

/** `access`: the departments that the administration has named, by application id. */
export function mayOpen(
  { id, for: whom, partners }: Application,
  { seesAll, partner, department = '', granted = [] }: Person,
  access: Record<string, DepartmentAccess>,
) {
  if (partner) return !!partners
  if (seesAll || whom === 'everybody') return true
  if (whom === 'admins') return false
  if (whom !== 'departments' && granted.includes(id)) return true
  const named = access[id]
  return named ? !!named.allowAll || !!named.departments?.includes(department) : !whom
}
