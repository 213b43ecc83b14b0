// The wallets on the overview.
import { veTomTatVi } from '#nhienlieu/wallets/summary'

export const view = veTomTatVi
