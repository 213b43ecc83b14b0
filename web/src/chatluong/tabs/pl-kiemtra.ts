// Internal checks.
import { sheetsTab } from '#src/chatluong/equipment/sheets'

export const { view, open } = sheetsTab('KT')
