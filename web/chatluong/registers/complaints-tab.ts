// Complaints and nonconforming work.
import { QlclKhieuNai } from '#chatluong/registers/complaints/complaints'
import { registerTab } from '#chatluong/register-frame/registers'

/**
 * Offers the register of complaints as a tab in `knPane`.
 */
export const { view, open, prepare } = registerTab(QlclKhieuNai, 'knPane')
