// What the processing tab shows now, for its dashboards, forms and simulators. `tab.ts` is the only writer.
import type { FactoryCode } from '#records/factories'
import type { LineRecord } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import type { Stage } from '#records/production-stages'
import type { TankView } from '#sanxuat/batches/batch-processor'
import { workspaces } from '#sanxuat/core/stages'
import { modules, publish } from '#utils/modules'

/** The factory's batches, newest first; deleted ones are left out. */
export const batches: ProductionBatch[] = []
/** The factory's line records of the processing date. */
export const lineRecords: LineRecord[] = []
/** Tanks and compartments of that date. */
export const mesTankData: TankView[] = []

export const mes = {
  stage: 'xulymu' as Stage,
  /** A line group of the factory. */
  workspace: '',
  /** Empty: all products. */
  product: '',
  /** The production line of the product, or "all". */
  line: 'all',
  /** The processing date. */
  date: '',
  /** Limits the list to batches of this tank. */
  tankNo: undefined as number | undefined,
  tankId: '',
  /** The tanks could not be read: an empty list says nothing. */
  tanksUnread: false,
}

/** The line groups of the factory, and the one at work. */
export const workspacesHere = () => workspaces[modules.currentFactory as FactoryCode] ?? []
export const workspace = () => workspacesHere().find(({ id }) => id === mes.workspace)

/** Other modules read these names; called after each change. */
export const publishState = () =>
  publish({
    currentStage: mes.stage,
    currentWorkspace: mes.workspace,
    currentProduct: mes.product,
    currentProductionLine: mes.line,
  })

publish({ batches, lineRecords, mesTankData })
publishState()

declare module '#utils/modules' {
  interface Modules {
    batches: typeof batches
    lineRecords: typeof lineRecords
    mesTankData: typeof mesTankData
    currentStage: string
    currentWorkspace: string
    currentProduct: string
    currentProductionLine: string
  }
}
