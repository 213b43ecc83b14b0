// Chemicals, reference standards and solutions.
import { QlclHoaChat } from '#chatluong/registers/chemicals/chemicals'
import { registerTab } from '#chatluong/register-frame/registers'

export const { view, open, prepare } = registerTab(QlclHoaChat, 'hcPane')
