// Temperature and humidity of the laboratory's rooms.
import { QlclMoiTruong } from '#src/chatluong/registers/environment/environment'
import { registerTab } from '#src/chatluong/register-frame/registers'

export const { view, open } = registerTab(QlclMoiTruong, 'mtPane', true)
