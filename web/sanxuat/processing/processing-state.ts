// What the processing tab has in view, for its dashboards, forms and simulators: day, stage, line group, product, and
// the rows that its lists keep.
import type { FactoryCode } from '#records/factories'
import type { LineRecord } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import type { Stage } from '#records/production-stages'
import type { TankView } from '#sanxuat/batches/batch-processor'
import { workspaces } from '#sanxuat/core/stages'
import type { LiveList } from '#utils/lists/live-list'
import { modules, publish } from '#utils/modules'

/** The factory's batches, newest first; deleted ones are left out. */
export const batches: ProductionBatch[] = []
/** The factory's line records of the processing date. */
export const lineRecords: LineRecord[] = []
/** Tanks and compartments of that date. */
export const mesTankData: TankView[] = []

/** The lists that keep these rows in step with the store, and the one of `day-sheets`. */
export const liveLists: { batches?: LiveList; records?: LiveList; batchSheets?: LiveList } = {}

export const isRead = (list: LiveList | undefined) => !!list?.known

export type DryingTab = 'rec' | 'sim' | 'ho'

export const processing = {
  stage: 'xulymu' as Stage,
  /** The area of the drying stage: its sheets, the oven as it runs, the bales of each tank. */
  dryingTab: 'rec' as DryingTab,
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
  /** Settles when the screen has what it shows of the day; the rest of the year's batches comes after it. */
  dayRead: Promise.resolve() as Promise<unknown>,
}

/** The line groups of the factory, and the one at work. */
export const workspacesHere = () => workspaces[modules.currentFactory as FactoryCode] ?? []
export const workspace = () => workspacesHere().find(({ id }) => id === processing.workspace)

/** Other modules read these names; called after each change. */
export const publishState = () =>
  publish({
    currentStage: processing.stage,
    currentWorkspace: processing.workspace,
    currentProduct: processing.product,
    currentProductionLine: processing.line,
    _sayActiveTab: processing.dryingTab,
  })

publish({ batches, lineRecords, mesTankData })
publishState()

declare module '#utils/modules' {
  interface Modules {
    batches: typeof batches
    currentStage: string
    currentProduct: string
  }
}
