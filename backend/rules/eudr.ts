// Traceability: what processing partners share with the company, and the settings documents that all pages read.
import { isDeepStrictEqual } from 'node:util'
import { BLENDING_DAYS } from '#records/blending'
import { ACCESS_SWITCH } from '#records/channels'
import { AUDIT_LOG, PARTNER_SCOPED } from '#records/traceability'
import { APP_SETTINGS } from '#records/garden-map'
import { PLOT_OVERRIDES } from '#records/plots'
import { MATERIAL_SOURCES } from '#records/material-sources'
import { TOLL_PARTNERS, TOLL_POINTS, TOLL_STOCK, TOLL_TRANSSHIPMENTS, type TollOutput } from '#records/toll'
import { GARDEN_SCREENING, PARTNER_PLOTS, PARTNER_SCREENING } from '#records/screening'
import type { Data } from '#backend/services'
import type { Ask, Rule, Rules } from './index'
import { mayInLaboratory } from './laboratory'
import { isAdmin, mayWrite, partnerOf, staff } from './people'

const ofPartner = (ask: Ask, record: Data | null) => !!record && record.tollPartnerId === partnerOf(ask)

/** The company's people see all, a partner's only records that carry their partner's id, before and after a write. */
const shared: Rule = {
  read: (ask) => !!staff(ask) || (!!partnerOf(ask) && (!ask.doc || ofPartner(ask, ask.doc))),
  write: (ask) =>
    mayWrite(ask) || (!!partnerOf(ask) && [ask.doc, ask.next].every((record) => !record || ofPartner(ask, record))),
}

const company: Rule = { read: (ask) => !!staff(ask), write: mayWrite }

/** What the factory has weighed, by position. */
const accepted = (record: Data | null) =>
  ((record?.outputs ?? []) as TollOutput[]).flatMap((output, at) =>
    output.weighedKg == null ? [] : [{ at, ...output }],
  )

const ofServer = (id: string) => id === GARDEN_SCREENING || id.startsWith(PARTNER_SCREENING)

export const rules: Rules = {
  ...Object.fromEntries(PARTNER_SCOPED.map((name) => [name, shared])),
  // Of the company's plots only administrators correct what the map says.
  [PLOT_OVERRIDES]: { ...shared, write: (ask) => shared.write(ask) && (isAdmin(ask) || !!partnerOf(ask)) },
  // Only the factory accepts vehicles; what it has accepted stays as it is.
  [TOLL_TRANSSHIPMENTS]: {
    ...shared,
    write: (ask) => shared.write(ask) && (!partnerOf(ask) || isDeepStrictEqual(accepted(ask.doc), accepted(ask.next))),
  },
  [TOLL_POINTS]: shared,
  [TOLL_STOCK]: shared,
  // The laboratory keeps them: they decide how many samples a lot needs.
  [MATERIAL_SOURCES]: { ...company, write: (ask) => mayInLaboratory(ask, 'canEditSampleQty') },
  [TOLL_PARTNERS]: {
    read: (ask) => !!staff(ask) || (!!partnerOf(ask) && ask.id === partnerOf(ask)),
    write: mayWrite,
  },
  // A partner has buyers of its own.
  eudrBuyers: shared,
  // Whether rights count is not for those whom they bind.
  eudrConfig: { ...company, write: (ask) => (`eudrConfig/${ask.id}` === ACCESS_SWITCH ? isAdmin(ask) : mayWrite(ask)) },
  [BLENDING_DAYS]: company,
  // Entries are added under one's own name and never changed.
  [AUDIT_LOG]: {
    read: (ask) => !!staff(ask),
    write: (ask) => {
      const { caller, doc, next } = ask
      if (doc || !next || next.userId !== caller?.uid) return false
      const partner = partnerOf(ask)
      return partner ? next.byPartner === true && next.partnerId === partner : mayWrite(ask) && next.byPartner === false
    },
  },
  [APP_SETTINGS]: {
    read: (ask) =>
      !!staff(ask) ||
      (!!partnerOf(ask) && [PARTNER_PLOTS, PARTNER_SCREENING].some((prefix) => ask.id === prefix + partnerOf(ask))),
    write: (ask) =>
      !ofServer(ask.id) && (mayWrite(ask) || (!!partnerOf(ask) && ask.id === PARTNER_PLOTS + partnerOf(ask))),
  },
}
