// The catalogs and configuration of the garden-and-yield page. Everybody who works here reads them.
import { AUDIT_LOG } from '#records/audit-log'
import { COL, type ManagerMap } from '#records/garden'
import type { Personnel } from '#records/personnel'
import { isGardenAdmin, mayEditCatalogs, mayGrantTeams, ownTeams } from '#sanluong/core/rights'
import type { Ask, Rules } from './index'
import { changed, isAdmin, staff } from './people'

const read = (ask: Ask) => !!staff(ask)
/** Auditors are refused before a rule is asked. */
const by = (test: (person: Personnel | null) => boolean) => ({ read, write: (ask: Ask) => test(staff(ask)) })

/** Is the record's team or reception point in the caller's charge? */
export function inCharge({ caller, get }: Ask, record: Ask['doc']) {
  const list = (name: string) => (get(`${COL.config}/${name}`) as ManagerMap | null)?.map?.[caller!.uid] ?? []
  const teams = [...ownTeams(get(`categoryPersonnel/${caller!.uid}`) as Personnel | null), ...list('doi_managers')]
  const { idphongban, idbophan } = (record ?? {}) as { idphongban?: string; idbophan?: string }
  return (!!idphongban && teams.includes(idphongban)) || (!!idbophan && list('to_managers').includes(idbophan))
}

/** Who is in charge of a team or point changes its records, but neither makes nor deletes them. */
const scoped = {
  read,
  write: (ask: Ask) => {
    const person = staff(ask)
    return mayEditCatalogs(person) || (!!person && !!ask.doc && !!ask.next && inCharge(ask, ask.doc))
  },
}

export const rules: Rules = {
  [COL.doi]: by(mayEditCatalogs),
  [COL.to]: by(mayEditCatalogs),
  [COL.lo]: by(mayEditCatalogs),
  [COL.workers]: scoped,
  [COL.phancao]: scoped,
  [COL.phiencao]: by(isGardenAdmin),
  [COL.heso]: by(isGardenAdmin),
  [COL.config]: {
    read,
    write: (ask) =>
      /^(doi|to)_managers$/.test(ask.id)
        ? mayGrantTeams(staff(ask)) && changed(ask).every((name) => name === 'map' || name === 'updatedAt')
        : isGardenAdmin(staff(ask)),
  },
  [COL.rights]: { read, write: isAdmin },
  // Entries are added in one's own name and never change.
  [AUDIT_LOG]: {
    read: (ask) => isGardenAdmin(staff(ask)),
    write: (ask) => !!staff(ask) && !ask.doc && ask.next?.by === ask.caller?.uid,
  },
}
