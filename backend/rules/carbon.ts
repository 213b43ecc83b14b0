// The carbon footprint: who finds the page in the menu reads it; data belong to those with the role for it, and not while
// the period is locked. Whole periods are copied, filled and deleted by the server's functions alone.
import type { FileRule } from '#backend/files/contract'
import {
  BANG_NAP_KHI_MO,
  CARBON_ENTERPRISES,
  CARBON_FACTORS,
  CARBON_HOLDS,
  CARBON_PERIODS,
  type CarbonPeriod,
  type EvidenceFile,
} from '#records/carbon'
import type { PositionRole } from '#records/rights'
import { type CarbonRight, isClosed, isLocked, quyenCua } from '#nortanegreen/rights'
import { userName } from '#utils/current-user'
import type { Ask, Rules } from './index'
import { type Asker, isAdmin, opens, positionOf, staff } from './people'

const APP = 'nortanegreen'

/** The caller's rights in this application, by his own role and that of his position. */
export function carbonRights(ask: Asker): CarbonRight[] {
  const person = staff(ask)
  if (!person || !opens(ask, APP)) return []
  const own = person.appRolesCache?.[APP]
  const byPosition = ask.get(`positionRoles/${positionOf(person)}_${APP}`) as PositionRole | null
  const roles = [...(own?.roles ?? []), ...(byPosition?.roles ?? [])]
  return quyenCua(isAdmin(ask) ? 'admin' : person.role, { ...own, roles })
}
const holds = (ask: Asker, right: CarbonRight) => carbonRights(ask).includes(right)

const read = (ask: Asker) => opens(ask, APP) && (isAdmin(ask) || !isClosed(staff(ask)?.appRolesCache?.[APP]))

const periodOf = (ask: Pick<Asker, 'get'>, id: string) => ask.get(`${CARBON_PERIODS}/${id}`) as CarbonPeriod | null
const isOpen = (ask: Pick<Asker, 'get'>, id: string) => {
  const period = periodOf(ask, id)
  return !!period && !isLocked(period)
}
/** Entries tell who did it: nobody signs for somebody else. */
const signs = (ask: Ask, name: unknown) => name === userName(staff(ask))

const table = (ask: Ask) => holds(ask, 'sua_du_lieu') && isOpen(ask, ask.above.period!)

/** A record points at a file of its own period. */
const attachment = (ask: Ask) => {
  const next = ask.next as EvidenceFile | null
  return table(ask) && (!next || next.duong_dan === `cfp/${ask.above.period}/${next.ma_bam}`)
}

const below = (name: string) => `${CARBON_PERIODS}/{period}/${name}`

export const rules: Rules = {
  [CARBON_PERIODS]: {
    read,
    write: (ask) => !!ask.next && holds(ask, isLocked(ask.doc as CarbonPeriod | null) ? 'quan_tri' : 'sua_du_lieu'),
  },
  [CARBON_ENTERPRISES]: {
    read,
    write: (ask) =>
      holds(ask, 'quan_tri') &&
      (!!ask.next || !ask.find(CARBON_PERIODS, 'doanh_nghiep_id', '==', Number(ask.id)).length),
  },
  [CARBON_FACTORS]: { read, write: (ask) => holds(ask, 'sua_du_lieu') },
  ...Object.fromEntries(
    BANG_NAP_KHI_MO.map((name) => [
      below(name),
      { read, write: table, holds: name in CARBON_HOLDS ? CARBON_HOLDS[name as keyof typeof CARBON_HOLDS] : undefined },
    ]),
  ),
  [below('tep_dinh_kem')]: { read, write: attachment },
  [below('lan_tinh')]: {
    read,
    write: (ask) => !ask.doc && !!ask.next && table(ask) && signs(ask, ask.next.nguoi_tinh),
  },
  [below('nhat_ky')]: {
    read,
    write: (ask) =>
      !ask.doc &&
      !!ask.next &&
      holds(ask, 'sua_du_lieu') &&
      !!periodOf(ask, ask.above.period!) &&
      signs(ask, ask.next.nguoi),
  },
  [below('dang_nhap')]: {
    read,
    write: (ask) => read(ask) && ask.id === ask.caller?.uid && (!ask.next || ask.next.uid === ask.id),
  },
}

/** Evidence is never replaced; the server deletes what no record lists any more. */
export const carbonFiles: FileRule = {
  read,
  write: (ask) =>
    !!ask.next &&
    !ask.file &&
    ask.rest.length === 2 &&
    /^[0-9a-f]{64}$/.test(ask.rest[1]!) &&
    holds(ask, 'sua_du_lieu') &&
    isOpen(ask, ask.rest[0]!),
}
