// Temperature and humidity of the laboratory's rooms.
import { QlclMoiTruong } from '#chatluong/registers/environment/environment'
import { registerTab } from '#chatluong/register-frame/registers'

export const { view, open } = registerTab(QlclMoiTruong, 'mtPane', true)

/** What a reading without a line needs, before anybody opens the tab. */
export const prepare = () => QlclMoiTruong.loadAll()
