// The station's store.
import { veBangKho, veSoKho } from '#nhienlieu/station/stock'

export const view = () => [veBangKho(), veSoKho()]
