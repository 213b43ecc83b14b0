// The garden page's lists, names and rights, as its modules ask for them.
import type { GardenContext } from '#sanluong/context'
import { _loKeyOf } from '#sanluong/core/lot-key'
import { doiName, toName } from '#sanluong/core/names'
import { DOIS, LOS, PCS, TOS } from '#sanluong/page'
import { _isSlAdmin, _myDois, _myTos } from '#sanluong/rights'
import { db } from '#utils/db'
import { storage } from '#utils/files'
import { modules } from '#utils/modules'

export const getPlots = () => modules.EudrPlots?.getPlots() ?? []

const whole: GardenContext = {
  db,
  storage,
  loKey: _loKeyOf,
  getCurrentUser: () => modules.currentUser ?? null,
  getLos: () => LOS,
  getPcs: () => PCS,
  getDois: () => DOIS,
  getTos: () => TOS,
  getPlots,
  doiName,
  toName,
  isAdmin: _isSlAdmin,
  canEditAll: () => !!modules.CAN_EDIT,
  myDois: _myDois,
  myTos: _myTos,
  // The dossier stands above: it takes its lists from here.
  openLo: async (codeOrPlot, tab) => (await import('./dossier-opening')).openLoDossier(codeOrPlot, tab),
}

/** The members that a module asks for: `context('db loKey getLos')`. */
export function context<Names extends string>(names: Names) {
  const keys = names.split(' ') as (keyof GardenContext)[]
  return Object.fromEntries(keys.map((key) => [key, whole[key]])) as unknown as Pick<GardenContext, Split<Names>>
}
type Split<Text extends string> = Extract<
  Text extends `${infer First} ${infer Rest}` ? First | Split<Rest> : Text,
  keyof GardenContext
>
