// What the garden-and-yield page hands to the modules that it sets up: getters over its own state.
import type { Plot } from '#records/plots'
import type { CurrentUser } from '#utils/current-user'
import type { Firestore } from '#utils/db'
import type { FirebaseStorage } from '#utils/files'
import type { DOIS, LOS, PCS, TOS } from './page'

/** Each module gets the members that it needs: `init(context: Pick<GardenContext, 'db' | 'loKey'>)`. */
export interface GardenContext {
  db: Firestore
  storage: FirebaseStorage
  /** The key by which lot codes are compared. */
  loKey: (code: unknown) => string
  getCurrentUser: () => CurrentUser | null
  getLos: () => typeof LOS
  /** Live tapping panels. */
  getPcs: () => typeof PCS
  /** Production teams. */
  getDois: () => typeof DOIS
  getTos: () => typeof TOS
  /** Pieces of the garden map; empty until they are loaded. */
  getPlots: () => Plot[]
  doiName: (code?: string | null) => string
  toName: (code?: string | null) => string
  /** Administrator or manager of the garden-and-yield application. */
  isAdmin: () => boolean
  /** May change the catalogs of all teams. */
  canEditAll: () => boolean
  myDois: () => string[]
  myTos: () => string[]
  /** Opens the lot's dossier, on a tab of it when one is named. */
  openLo: (codeOrPlot: string | Plot, tab?: string) => void
}
