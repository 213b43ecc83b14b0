// Internal checks.
import { sheetsTab } from '#src/chatluong/equipment/equipment-sheets'

/**
 * Built like the tab for 'GKHC'; only the code differs.
 */
export const { view, open } = sheetsTab('KT')
