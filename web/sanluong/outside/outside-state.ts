// The register of outside gardens as the page holds it, and who may change what there.
import { redraw } from '#components/screens'
import { OUTSIDE_GARDENS, type OutsideGarden } from '#records/outside-gardens'
import { _loKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import { doiName, toName } from '#sanluong/core/names'
import { inRegisterOrder, type RegisteredGarden } from '#sanluong/outside/core/outside-codes'
import { LOS } from '#sanluong/page'
import { _myDois } from '#sanluong/rights'
import { collection, db, getDocsFromServer } from '#utils/db'
import { me } from '#utils/me'

/** Undefined until it was read. */
export const register = { gardens: undefined as RegisteredGarden[] | undefined }

export async function nap(): Promise<RegisteredGarden[]> {
  const { docs } = await getDocsFromServer(collection(db, OUTSIDE_GARDENS))
  const lots = lotsByKey(LOS)
  // A lot whose code was corrected stays in its garden: by the former one the form would not tick it.
  const codeNow = (code: string) => lots.get(_loKeyOf(code))?.idvc_danhmuc_lo || code
  register.gardens = docs
    .map((one) => {
      const garden = one.data() as OutsideGarden
      const lo = [...new Set((garden.lo ?? []).map(codeNow))]
      return { ...garden, ma: garden.ma || one.id, lo, maWexKhac: garden.maWexKhac ?? [] }
    })
    .sort(inRegisterOrder)
  redraw()
  return register.gardens
}

export const gardenOf = (code: string | null) => register.gardens?.find(({ ma }) => ma === code)

export const mayEditTeam = (team: string) => me.writes && (me.may('garden.edit') || _myDois().includes(team))
export const mayAdd = () => me.writes && (me.may('garden.edit') || _myDois().length > 0)

export const teamName = (team: string) => doiName(team) || team
export const pointName = (code: string) => toName(code) || code
