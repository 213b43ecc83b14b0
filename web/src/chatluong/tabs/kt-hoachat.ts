// Chemicals, reference standards and solutions.
import { QlclHoaChat } from '#src/chatluong/registers/chemicals/chemicals'
import { registerTab } from '#src/chatluong/register-frame/registers'

export const { view, open } = registerTab(QlclHoaChat, 'hcPane')
