// What the company's procurement documents say in each package: legal bases, its own details, a date to be filled in.
import { settings } from '#utils/settings'

export const PURCHASING_RULES = `Quyết định số 215/QĐ-HĐTV ngày 12/5/2025 của Hội đồng thành viên ${settings.groupName}`
/** Bases that stand in front of submissions and decisions, beside those of the package. */
export const GENERAL_BASES = [
  'Luật Doanh nghiệp số 59/2020/QH14 ngày 17/6/2020 và các văn bản sửa đổi, bổ sung',
  `Quy chế mua sắm ban hành kèm ${PURCHASING_RULES}`,
]
export const TENDER_BASES = [
  'Luật Đấu thầu số 22/2023/QH15 ngày 23/6/2023 và các văn bản sửa đổi, bổ sung',
  'Nghị định số 214/2025/NĐ-CP ngày 04/8/2025 của Chính phủ quy định chi tiết một số điều và biện pháp thi hành Luật Đấu thầu về lựa chọn nhà thầu',
]
export const CONTRACT_BASES = [
  'Bộ luật Dân sự số 91/2015/QH13 ngày 24/11/2015',
  'Luật Thương mại số 36/2005/QH11 ngày 14/6/2005',
]
export const BLANK_DAY = '……/……/……'
/** Where the company's documents are dated, and its own details in contracts. */
export const PLACE_OF_ISSUE = 'Tây Ninh'
export const COMPANY_DETAILS = {
  mst: '3900000015',
  dt: '0000 000 100',
  tk: '0000 0000 0015',
  nh: 'Ngân hàng của Công ty – CN Tây Ninh',
}
