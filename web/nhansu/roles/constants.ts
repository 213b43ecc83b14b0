// What the applications ask for: permissions and the roles that they know by their ids. The role page offers them.

/** By application: permission → what it allows. */
export const known: Record<string, Record<string, string>> = {
  nhansu: {
    'employee:edit': 'Sửa hồ sơ, thêm người trong phạm vi được giao',
    'organisation:manage': 'Phòng ban, nhà máy, tổ, chức vụ',
  },
  eudr: {
    'blending:view': 'Xem phối trộn',
    'lots:view': 'Xem lô hàng',
    'lots:delete': 'Xóa lô hàng',
    'containers:view': 'Xem container',
    'containers:delete': 'Xóa container',
    'orders:view': 'Xem đơn hàng',
    'orders:delete': 'Xóa đơn hàng',
    'delivery:view': 'Xem giao hàng',
    'delivery:create': 'Lập giao hàng',
    'delivery:edit': 'Sửa giao hàng',
    'delivery:delete': 'Xóa giao hàng',
    'dds:view': 'Xem tuyên bố thẩm định',
    'dds:create': 'Lập tuyên bố thẩm định',
    'dds:approve': 'Duyệt tuyên bố thẩm định',
  },
  vpp: {
    'session:manage': 'Văn thư: đợt đăng ký, nhận văn bản đã ký',
    'product:manage': 'Văn thư: danh mục sản phẩm',
    'warehouse:issue': 'Xuất kho, thu hồi, danh sách mua',
    'approve:lddv': 'Duyệt đơn của đơn vị',
    'approve:cvp': 'Rà soát của Chánh văn phòng',
    'approve:ldkhoi': 'Duyệt của lãnh đạo khối',
    'approve:ld': 'Duyệt của lãnh đạo',
    'report:view': 'Xem báo cáo',
    'report:export': 'Xuất báo cáo',
    'vpp:*': 'Mọi quyền văn phòng phẩm',
  },
  itam: {
    'device:view': 'Xem danh sách máy tính',
    'dashboard:view': 'Xem bảng điều hành',
    'report:view': 'Xem báo cáo',
    'report:export': 'Xuất báo cáo',
    'device:edit': 'Sửa thông tin máy',
    'device:delete': 'Xóa máy',
    'device:assign': 'Khớp đơn vị tự động',
    'settings:manage': 'Cấu hình: bản quyền, phần mềm kiểm soát, người xem, khóa',
  },
  sanluong: { 'giamsat:view': 'Theo dõi thực địa', 'lotrinhxe:view': 'Lộ trình xe mủ' },
}

/** One that no application here asks for keeps its code. */
export const permissionName = (appId: string, permission: string) => known[appId]?.[permission] ?? permission

/** By application: role id → its usual name. */
export const knownRoles: Record<string, Record<string, string>> = {
  sanluong: {
    admin: 'Quản trị vườn cây',
    manager: 'Quản lý',
    editor: 'Cập nhật danh mục',
    viewer: 'Xem mọi đội',
    user: 'Người dùng của đội',
  },
  diemdanh: { admin: 'Quản trị điểm danh', manager: 'Quản lý', supervisor: 'Giám sát' },
  'iso-hoso': { iso_owner: 'Thư ký ISO', iso_admin: 'Quản trị ISO' },
  sanxuat: { admin: 'Quản trị nhà máy', supervisor: 'Trưởng ca' },
  nortanegreen: { QUAN_TRI: 'Quản trị', NHAP_LIEU: 'Nhập liệu', XEM: 'Chỉ xem' },
  itam: { quan_tri: 'Quản trị thiết bị', can_bo: 'Cán bộ CNTT', xem: 'Chỉ xem' },
  vpp: { admin: 'Quản trị văn phòng phẩm', vanthu: 'Văn thư', kho: 'Thủ kho', cvp: 'Chánh văn phòng' },
}
