// What the personnel office may want to change in its files: the answers that are offered.

/** Fields with a list to choose from. */
export const HOSO_OPT: Record<string, readonly string[]> = {
  gioiTinh: ['Nam', 'Nữ'],
  honNhan: ['Độc thân', 'Đã kết hôn', 'Ly hôn', 'Góa'],
  trinhDo: ['Chưa qua đào tạo', 'Sơ cấp', 'Trung cấp', 'Cao đẳng', 'Đại học', 'Sau đại học'],
  loaiHopDong: ['Không xác định thời hạn', 'Xác định thời hạn', 'Thời vụ', 'Thử việc'],
}

/** Fields that suggest what others have. */
export const HOSO_DLIST: Record<string, readonly string[]> = {
  danToc: ['Kinh', 'Gia Rai', 'Ba Na', 'Ê Đê', 'Xơ Đăng', 'Tày', 'Nùng', 'Mường', 'Thái'],
  chucVu: ['Công nhân khai thác', 'Tổ trưởng', 'Đội phó', 'Đội trưởng', 'Nhân viên', 'Bảo vệ'],
  cccdNoiCap: ['Cục Cảnh sát quản lý hành chính về trật tự xã hội', 'Bộ Công an'],
  lyDoNghi: ['Hết hạn hợp đồng', 'Xin nghỉ việc', 'Nghỉ hưu', 'Chuyển công tác'],
}
