// The register of outside gardens as the page holds it, and what its screens know of the page.
import { redraw } from '#components/screens'
import type { Lot } from '#records/lots'
import { OUTSIDE_GARDENS, type OutsideGarden } from '#records/outside-gardens'
import type { ReceptionPoint, Unit } from '#records/units'
import { inRegisterOrder, type RegisteredGarden } from '#sanluong/outside/core/outside-codes'
import type { CurrentUser } from '#utils/current-user'
import { collection, db, getDocsFromServer } from '#utils/db'
import { modules } from '#utils/modules'
import { tenDiemTN } from '#utils/reception-points'

export interface OutsideContext {
  canEdit: () => boolean
  /** Teams in the person's charge. */
  myDois: () => string[]
  user: () => CurrentUser | null | undefined
  dois: () => readonly Unit[]
  tos: () => readonly ReceptionPoint[]
  los: () => readonly Lot[]
  doiName: (team: string) => string
}
export const page: { context: OutsideContext } = {
  context: {
    canEdit: () => false,
    myDois: () => [],
    user: () => null,
    dois: () => [],
    tos: () => [],
    los: () => [],
    doiName: (team) => team,
  },
}

/** Undefined until it was read. */
export const register = { gardens: undefined as RegisteredGarden[] | undefined }

export async function nap(): Promise<RegisteredGarden[]> {
  const { docs } = await getDocsFromServer(collection(db, OUTSIDE_GARDENS))
  register.gardens = docs
    .map((one) => {
      const garden = one.data() as OutsideGarden
      return { ...garden, ma: garden.ma || one.id, lo: garden.lo ?? [], maWexKhac: garden.maWexKhac ?? [] }
    })
    .sort(inRegisterOrder)
  redraw()
  return register.gardens
}

export const gardenOf = (code: string | null) => register.gardens?.find(({ ma }) => ma === code)

export const mayEditTeam = (team: string) =>
  !modules.__RO_ACTIVE__ && (page.context.canEdit() || page.context.myDois().includes(team))
export const mayAdd = () => !modules.__RO_ACTIVE__ && (page.context.canEdit() || page.context.myDois().length > 0)

export const teamName = (team: string) => page.context.doiName(team) || team
export function pointName(code: string) {
  const point = page.context.tos().find(({ idbophan }) => idbophan === code)
  return point ? tenDiemTN(point.ten_to) || code : code
}
