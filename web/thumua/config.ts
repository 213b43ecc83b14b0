// How latex bought from outside growers is weighed: customers, rubber, TSC, places, staff and scales.
import type { FactoryCode } from '#records/factories'
import { publish } from '#utils/modules'

const role = (name: string, ...permissions: string[]) => ({ name, permissions })
const scale = { baudRate: 1200, parity: 'N', stopBits: 1, dataBits: 8 }
const point = (id: string, name: string, factory: FactoryCode) => ({ id, name, factory })

export const ThuMuaConfig = {
  CUSTOMER_TYPES: {
    K: { name: 'Hộ khoán', prefix: 'K', color: '#22c55e' },
    F: { name: 'Hộ ngoài thường xuyên', prefix: 'F', color: '#3b82f6' },
    N: { name: 'Hộ ngoài không thường xuyên', prefix: 'N', color: '#f59e0b' },
  },
  RUBBER_TYPES: [
    { id: 'muNuoc', name: 'Mủ nước', unit: 'kg', hasDeduction: true },
    { id: 'muDong', name: 'Mủ đông', unit: 'kg', hasDeduction: false },
    { id: 'muDay', name: 'Mủ dây', unit: 'kg', hasDeduction: false },
    { id: 'muTap', name: 'Mủ tạp', unit: 'kg', hasDeduction: false },
  ],
  TSC_CONFIG: {
    /** Samples that are coded together. */
    samplesPerRound: 20,
    /** Percentage points by which the two laboratories may differ. */
    tolerance: 2.0,
    lockAfterMidnight: true,
    /** Measured by the quality laboratory and by the factory. */
    dualLab: true,
  },
  /** Where latex is bought, and the factory that takes it unless something else is said. */
  PURCHASE_POINTS: [
    point('TT', 'Trung tâm Công ty', 'A3'),
    point('MORITH_N', 'NM Morith (Mủ nước)', 'A3'),
    point('MORITH_T', 'NM Morith (Mủ tạp)', 'A4'),
    point('VELOA', 'Nhà máy Veloa', 'A1'),
    point('LYTAM', 'Nhà máy Ly Tâm', 'A2'),
  ],
  TM_ROLES: {
    tm_weigher: role('Nhân viên cân', 'weigh', 'view_daily'),
    tm_guard: role('Bảo vệ giám sát', 'edit_daily', 'view_daily'),
    tm_encoder: role('NV mã hóa', 'encode', 'view_encoding'),
    tm_tsc_qlcl: role('NV TSC (QLCL)', 'tsc_qlcl', 'view_tsc'),
    tm_tsc_nm: role('NV TSC (NM)', 'tsc_nm', 'view_tsc'),
    tm_summary: role('NV tổng hợp', 'view_reports', 'set_price'),
    tm_payment: role('NV thanh toán', 'payment'),
    tm_deputy: role('Phó ban TM+', 'all', 'edit_any', 'view_audit'),
  },
  SCALE_CONFIG: {
    S1: { name: 'Cân đầu vào', portName: 'COM3', ...scale },
    S2: { name: 'Cân đầu ra', portName: 'COM4', ...scale },
  },
} as const

publish({ ThuMuaConfig })
