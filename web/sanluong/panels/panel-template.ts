// The workbook in which a team's panels are filled in for the import, with the lots and workers to choose from.
import { teams } from '#records/teams'
import { doiName, toName } from '#sanluong/core/names'
import { genMaPhanCao, panelGroupNames } from '#sanluong/panels/core/panel-code'
import { LOS, WORKERS } from '#sanluong/page'
import { today } from '#utils/dates'
import { saveSheets, type PlainSheet } from '#utils/papers/excel'
import { settings } from '#utils/settings'
import { byText } from '#utils/text'

const HEADS = [
  'Đơn vị (*)',
  'Đội (*)',
  'Điểm tiếp nhận',
  'Lô (*)',
  'Phần cạo (*)',
  'Stt phần cạo',
  'Công nhân phụ trách',
  'Mã công nhân',
  'Nhóm phần cạo',
  'Phiên cạo (*)',
  'Ngày hiệu lực (*)',
  'Ngày hết hiệu lực',
  'Diện tích (Ha)',
  'Số cây cạo',
  'Người tạo',
  'Ngày tạo',
  'Người sửa',
  'Ngày sửa',
]

export function templateSheets(): PlainSheet[] {
  const lot = LOS[0]
  const [letters, team] = Object.entries(teams)[0]!
  const code = lot ? lot.idvc_danhmuc_lo || lot.id : `${letters}10.12022`
  const example = [
    `Văn phòng Công ty ${settings.shortName}`.trim(),
    lot ? doiName(lot.idphongban) : `Đội sản xuất ${team}`,
    lot ? toName(lot.idbophan) : '',
    lot ? (lot.ten_lo ?? '') : '10.1',
    genMaPhanCao(code, false, 'D', 1),
    1,
    '',
    '',
    panelGroupNames.chinh,
    'D',
    today(),
    ...Array.from({ length: 7 }, () => ''),
  ]
  const lots = [...LOS]
    .sort(byText((one) => one.idvc_danhmuc_lo))
    .map((one) => [
      one.idvc_danhmuc_lo,
      one.ten_lo,
      one.namTrong || one.nam_trong,
      doiName(one.idphongban),
      toName(one.idbophan),
    ])
  const workers = [...WORKERS]
    .sort(byText((one) => one.ten_nhanvien))
    .map((one) => [one.idnhanvien, one.ten_nhanvien, doiName(one.idphongban), toName(one.idbophan)])
  const guide = [
    'HƯỚNG DẪN (mẫu theo đúng định dạng Halvik vc_phancao)',
    '1. Điền sheet "vc_phancao" (giống hệt file Halvik). Mỗi đội 1 file.',
    '2. Cột "Lô" = tên lô; "Mã công nhân" lấy theo sheet CongNhan; "Đội/Điểm tiếp nhận" theo danh mục.',
    '3. Cột "Phần cạo" = MÃ phần cạo theo quy tắc: {Mã lô}_{P nếu Phụ}{Phiên}{STT 2 số}.',
    `   Mã lô CHUẨN: đổi "_"→".", giữ ".". VD chính: ${code}_D01 · phụ: ${code}_PD01`,
    '4. "Nhóm phần cạo" = Phần chính / Phần phụ. "Phiên cạo" = A/B/C/D.',
    '5. App kiểm tra mã khớp (lô+nhóm+phiên+STT) + lô/CN có trong danh mục — SAI sẽ chặn ghi.',
    '6. "Ngày hiệu lực" dạng yyyy-mm-dd.',
  ]
  return [
    { name: 'vc_phancao', rows: [HEADS, example] },
    { name: 'DanhMucLo', rows: [['Mã lô', 'Tên lô', 'Năm trồng', 'Đội', 'Điểm tiếp nhận'], ...lots] },
    { name: 'CongNhan', rows: [['Mã CN', 'Tên công nhân', 'Đội', 'Điểm tiếp nhận'], ...workers] },
    { name: 'HuongDan', rows: guide.map((line) => [line]), widths: [110] },
  ]
}

export const exportPcTemplate = () => saveSheets(templateSheets(), 'Mau_PhanCao_Halvik.xlsx')
