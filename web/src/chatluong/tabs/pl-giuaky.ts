// Checks between two calibrations.
import { sheetsTab } from '#src/chatluong/equipment/equipment-sheets'

export const { view, open } = sheetsTab('GKHC')
