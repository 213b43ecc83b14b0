// The register of outside gardens as the page holds it, and who may change what there.
import { redraw } from '#components/screens'
import { OUTSIDE_GARDENS, type OutsideGarden } from '#records/outside-gardens'
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import { inRegisterOrder, type RegisteredGarden } from '#sanluong/outside/core/outside-codes'
import { LOS } from '#sanluong/page'
import { myTeams } from '#sanluong/rights'
import { collection, db, getDocsFromServer } from '#utils/db'
import { me } from '#utils/me'

/** Undefined until it was read. */
export const gardenRegister = { gardens: undefined as RegisteredGarden[] | undefined }

export async function loadRegister(): Promise<RegisteredGarden[]> {
  const { docs } = await getDocsFromServer(collection(db, OUTSIDE_GARDENS))
  const lots = lotsByKey(LOS)
  // A lot whose code was corrected stays in its garden: by the former one the form would not tick it.
  const codeNow = (code: string) => lots.get(lotKeyOf(code))?.idvc_danhmuc_lo || code
  gardenRegister.gardens = docs
    .map((one) => {
      const garden = one.data() as OutsideGarden
      const lo = [...new Set((garden.lo ?? []).map(codeNow))]
      return { ...garden, ma: garden.ma || one.id, lo, maWexKhac: garden.maWexKhac ?? [] }
    })
    .sort(inRegisterOrder)
  redraw()
  return gardenRegister.gardens
}

export const gardenByCode = (code: string | null) => gardenRegister.gardens?.find(({ ma }) => ma === code)

export const mayEditGardensOf = (team: string) => me.writes && (me.may('garden.edit') || myTeams().includes(team))
export const mayAddGarden = () => me.writes && (me.may('garden.edit') || myTeams().length > 0)
