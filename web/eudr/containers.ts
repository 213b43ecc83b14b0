// The container book: what left the company, in which container, and with it the stock of every finished lot.
import { publish } from '#utils/modules'
import { containerStore, shippedStock } from './containers/store'

export const EudrContainers = {
  ...containerStore,
  ...shippedStock,
}

publish({ EudrContainers })
declare module '#utils/modules' {
  interface Modules {
    EudrContainers: typeof EudrContainers
  }
}
