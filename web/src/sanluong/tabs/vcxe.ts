// "Vận chuyển mủ theo xe": what the teams' vehicles carried to which factory.
import { SanluongVanChuyen } from '#sanluong/transport/transport'

export { view } from '#sanluong/transport/transport-tab'

export const open = () => SanluongVanChuyen.init()
