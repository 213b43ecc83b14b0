// Complaints and nonconforming work.
import { QlclKhieuNai } from '#src/chatluong/registers/complaints/complaints'
import { registerTab } from '#src/chatluong/register-frame/registers'

/**
 * Has registerTab build this tab's view and open from QlclKhieuNai.
 */
export const { view, open } = registerTab(QlclKhieuNai, 'knPane')
