// Chemicals, reference standards and solutions.
import '#src/chatluong/chemicals'
import { registerTab } from '#src/chatluong/registers'

export const { view, open } = registerTab('QlclHoaChat', 'hcPane')
