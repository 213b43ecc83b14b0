// Temperature and humidity of the laboratory's rooms.
import { QlclMoiTruong } from '#chatluong/registers/environment/environment'
import { registerTab } from '#chatluong/register-frame/registers'

export const { view, open, prepare } = registerTab(QlclMoiTruong, 'mtPane', true)
