// The three levels of the older approval inside the page: unit head, chief of the office, executives.
import type { OrderStatus, Stage } from '#records/supplies'

export type LevelKey = 'unitLeader' | 'cvp' | 'director'

export interface Level {
  /** As the records and messages call it. */
  label: 'LĐĐV' | 'CVP' | 'LĐ'
  waits: OrderStatus
  approved: OrderStatus
  refused: OrderStatus
  /** Where decisions on a whole department are written. */
  together: Stage
}

export const levels: Record<LevelKey, Level> = {
  unitLeader: {
    label: 'LĐĐV',
    waits: 'Chờ LĐĐV',
    approved: 'Chờ CVP',
    refused: 'Từ chối LĐĐV',
    together: 'lddv',
  },
  cvp: { label: 'CVP', waits: 'Chờ CVP', approved: 'Chờ LĐ', refused: 'Từ chối CVP', together: 'cvp' },
  director: { label: 'LĐ', waits: 'Chờ LĐ', approved: 'Chờ Xuất Kho', refused: 'Từ chối LĐ', together: 'ld' },
}
