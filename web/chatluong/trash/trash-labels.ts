// What the trash calls a record by its collection. Whoever deletes from another collection adds its line.
import {
  LAB_ASSIGNMENTS,
  LAB_EQUIPMENT,
  LATEX_RECEIVE_LOG,
  LATEX_SAMPLES,
  PRODUCTS,
  RECEIVE_LOG,
  SAMPLES,
  SAMPLING_TRACKING,
  TESTS_LATEX,
  TESTS_SVR,
} from '#records/laboratory'
import { EQUIPMENT_RECORDS } from '#records/laboratory-devices'
import { BALE_TYPES, PALLET_TYPES, WRAP_TYPES } from '#records/packaging'
import { SAMPLING_SEASONS } from '#records/laboratory-plan'
import { publish } from '#utils/modules'

/**
 * Keys must equal the stored `originalCollection` exactly. Those in brackets follow the constants
 * of the records; the ones spelled out here have to be changed by hand if their collection is
 * renamed.
 */
const TRASH_COLLECTION_LABELS: Record<string, string> = {
  [SAMPLES]: 'Mẫu soạn SVR',
  [RECEIVE_LOG]: 'Sổ nhận mẫu SVR',
  [LATEX_SAMPLES]: 'Mẫu soạn Latex',
  [LATEX_RECEIVE_LOG]: 'Sổ nhận mẫu Latex',
  [SAMPLING_TRACKING]: 'Theo dõi lấy mẫu',
  [SAMPLING_SEASONS]: 'Mùa vụ lấy mẫu',
  [TESTS_SVR]: 'Phiếu kết quả SVR',
  [TESTS_LATEX]: 'Phiếu kết quả Latex',
  qualityCertRegisterSVR: 'Sổ chứng chỉ SVR',
  qualityCertRegisterLatex: 'Sổ chứng chỉ Latex',
  qualityShippingOrders: 'Lệnh xuất hàng',
  [LAB_EQUIPMENT]: 'Thiết bị',
  [EQUIPMENT_RECORDS]: 'Hồ sơ thiết bị',
  equipCalibrationList: 'Danh mục hiệu chuẩn',
  qualityFormTemplates: 'Biểu mẫu',
  [LAB_ASSIGNMENTS]: 'Phân công nhân sự',
  [PRODUCTS]: 'Sản phẩm',
  [BALE_TYPES]: 'Loại bành',
  [WRAP_TYPES]: 'Loại bao bọc',
  [PALLET_TYPES]: 'Loại pallet',
}

/**
 * A collection without a line is called by its own name, so its records can still be listed,
 * filtered and found in the trash.
 */
export const trashLabel = (name: string) => TRASH_COLLECTION_LABELS[name] ?? name

// The table itself is published, not `trashLabel`: whoever reads it this way gets undefined for a
// collection without a line.
publish({ TRASH_COLLECTION_LABELS })
