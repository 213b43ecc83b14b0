// Complaints and nonconforming work.
import '#src/chatluong/complaints'
import { registerTab } from '#src/chatluong/registers'

export const { view, open } = registerTab('QlclKhieuNai', 'knPane')
