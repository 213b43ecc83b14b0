// What people write down about a garden lot: its condition, visits, documents. Who has the lot in charge may.
import { COL } from '#records/garden'
import { LAND_TITLES } from '#records/land-titles'
import { CONDITIONS } from '#records/lot-conditions'
import { LOT_DOCUMENTS } from '#records/lot-documents'
import { VISITS } from '#records/lot-visits'
import { _hid, _loKeyOf, lotId } from '#sanluong/core/lot-key'
import { mayEditCatalogs } from '#sanluong/core/rights'
import { inCharge } from './garden'
import type { Ask, Rules } from './index'
import { isAdmin, mayWrite, opens, staff } from './people'

const read = (ask: Ask) => !!staff(ask)

/** The lot decides, not what the record says of its team; and the record is found under no other lot. */
const ofOwnLot = (ask: Ask, record: Ask['doc']) =>
  !record ||
  mayEditCatalogs(staff(ask)) ||
  (record.loKey === _loKeyOf(record.loCode) && inCharge(ask, ask.get(`${COL.lo}/${lotId(record.loCode)}`)))

export const rules: Rules = {
  // They tell whose land it is: who keeps the catalogs keeps them.
  [LAND_TITLES]: { read, write: (ask) => mayEditCatalogs(staff(ask)) },
  [CONDITIONS]: {
    read,
    write: (ask) => {
      const { id, doc, next } = ask
      const isInPlace = !next || id === _hid(next.loCode, String(next.asOf)) || mayEditCatalogs(staff(ask))
      return mayWrite(ask) && isInPlace && ofOwnLot(ask, doc) && ofOwnLot(ask, next)
    },
  },
  // Written in one's own name; afterwards only its writer and administrators change it. Minutes (`loai`) accept a team's
  // work: they are the supervisors', and a visit never turns into them.
  [VISITS]: {
    read,
    write: (ask) => {
      const { doc, next, caller } = ask
      if (!mayWrite(ask)) return false
      if (doc && !isAdmin(ask) && doc.createdBy !== caller!.uid) return false
      if (!next) return true
      if (next.createdBy !== (doc ? doc.createdBy : caller!.uid)) return false
      if (doc && doc.loai !== next.loai) return false
      return isAdmin(ask) || (next.loai ? opens(ask, 'giamsatmu') : ofOwnLot(ask, next))
    },
  },
  [LOT_DOCUMENTS]: {
    read,
    write: (ask) => {
      const { doc, next, caller } = ask
      const isNew = !doc && next?.createdBy === caller?.uid
      return mayWrite(ask) && (isNew || !next) && ofOwnLot(ask, doc) && ofOwnLot(ask, next)
    },
  },
}
