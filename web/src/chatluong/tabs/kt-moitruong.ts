// Temperature and humidity of the laboratory's rooms.
import '#src/chatluong/environment'
import { registerTab } from '#src/chatluong/registers'

export const { view, open } = registerTab('QlclMoiTruong', 'mtPane', true)
