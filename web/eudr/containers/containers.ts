// The container book: what left the company, in which container, and with it the stock of every finished lot.
import { publish } from '#utils/modules'
import { lotCompliance } from './container-compliance'
import { packing } from './container-form'
import { containerStore, shippedStock } from './container-store'
import { containerList } from './container-table'

const form = () => import('./container-form-view')

export const EudrContainers = {
  ...containerStore,
  ...shippedStock,
  ...containerList,
  /** Whether the garden plots of a lot are all located and compliant. */
  lotCompliance,
  closeModal: async () => (await form()).closeModal(),
  huyModal: async () => (await form()).huyModal(),
  _goLot: async (id: string) => (await import('./container-lots')).jumpToLot(id),
  onDiChange: (id: string) => packing.onDiChange(id),
  filterLots: () => packing.set({}),
  save: () => document.querySelector<HTMLFormElement>('#containerModal form')?.requestSubmit(),
}

publish({ EudrContainers })
declare module '#utils/modules' {
  interface Modules {
    EudrContainers: typeof EudrContainers
  }
}
