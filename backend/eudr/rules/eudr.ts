// Traceability: partners, buyers, the log of changes, and the settings documents that all pages read.
import { BLENDING_DAYS, BLENDING_DAY_FIELDS } from '#records/blending'
import { ACCESS_SWITCH, EUDR_SETTINGS, OPERATOR_FIELDS } from '#records/channels'
import { APP_SETTINGS, GARDEN_MAP_BEFORE } from '#records/garden-map'
import { isCompanys, MATERIAL_SOURCES, type MaterialSource } from '#records/material-sources'
import { BUYER_FIELDS, BUYERS } from '#records/orders'
import { PLOT_OVERRIDE_FIELDS, PLOT_OVERRIDES } from '#records/plots'
import { GARDEN_SCREENING, PARTNER_PLOTS, PARTNER_SCREENING } from '#records/screening'
import { TOLL_PARTNERS } from '#records/toll'
import { AUDIT_LOG } from '#records/traceability'
import { faultsOf } from '#utils/documents/declared'
import { documentId } from '#utils/text'
import { signs } from '#backend/rules/authors'
import { worksInFactory } from '#backend/sanxuat/rules/factory-rights'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { keepsSources } from '#backend/chatluong/rules/lab-settings'
import { isPartnerMap } from './partner-plots'
import { isServed, OF_PARTNER, ofBoth, sharedWithPartner } from './partner-records'
import { changed, colleagues, isAdmin, isJustNow, isNotAhead, isPartner, partnerOf } from '#backend/rules/people'
import { holdsAll, insist } from '#backend/rules/refusal'
import { isEntrusted, worksInTraceability } from './traceability-rights'

/** All lots of a material source that is linked to a partner are that partner's: a slip would give away what the company taps or buys. */
function takesNoOthers(ask: Ask): boolean {
  const { id, next, get } = ask
  const isLinked = changed(ask).some((name) => name === 'materialSuffix' || name === 'materialSourceId')
  const { materialSuffix, materialSourceId } = next ?? {}
  if (!isLinked || !(materialSuffix || materialSourceId)) return true
  insist(isEntrusted(ask), OF_PARTNER)
  const { sources = [] } = (get(`${MATERIAL_SOURCES}/default`) ?? {}) as { sources?: MaterialSource[] }
  const source = sources.find((one) => (materialSuffix ? one.suffix === materialSuffix : one.id === materialSourceId))
  return insist(
    !source || (source.partnerId ? source.partnerId === id : !isCompanys(source)),
    `Nguồn "${source?.name}" không phải của đối tác này: mọi hồ và lô của nguồn sẽ thành của đối tác. Chọn nguồn riêng, có hậu tố.`,
  )
}

const company = (write: (ask: Ask) => boolean): Rule => ({ read: colleagues, write })

/** Entries are added under one's own name and never changed. */
const addsEntry = holdsAll<Ask>({
  'entries are added, and never changed': ({ doc, next }) => !doc && !!next,
  'under one’s own name': (ask) =>
    signs(ask, ask.next!.userId, ask.next!.userName) &&
    ['', ask.caller?.email].includes(String(ask.next!.userEmail ?? '')),
  now: ({ next }) => isJustNow(next!.at) && isNotAhead(next!.ts),
  'for the company, or for one’s own partner': (ask) =>
    ask.next!.byPartner === isPartner(ask) && (!isPartner(ask) || ask.next!.partnerId === partnerOf(ask)),
})

const isOfPartner = (ask: Ask, kind: string) => isPartner(ask) && ask.id === kind + partnerOf(ask)
const ofServer = (id: string) => id === GARDEN_SCREENING || id === GARDEN_MAP_BEFORE || id.startsWith(PARTNER_SCREENING)

export const rules: Rules = {
  // Of the company's plots only administrators correct what the map says, and partners only their own.
  [PLOT_OVERRIDES]: {
    holds: PLOT_OVERRIDE_FIELDS,
    ...sharedWithPartner(
      isAdmin,
      // Where they lie says their map, which is looked through.
      (ask) => ask.id.startsWith(documentId(`${partnerOf(ask)}~`)) && !changed(ask).includes('geometryJson'),
    ),
  },
  // The laboratory keeps them: they decide how many samples a lot needs.
  [MATERIAL_SOURCES]: company((ask) => ask.may('laboratory.canEditSampleQty') && keepsSources(ask)),
  [TOLL_PARTNERS]: {
    read: colleagues,
    outsiders: { read: (ask) => ask.id === partnerOf(ask) },
    write: holdsAll({
      'he works here': worksInTraceability,
      'the page only marks one as deleted: buyers would read its goods as the company’s': ({ next }) => !!next,
      'its source is its own': takesNoOthers,
      'one that is there is changed by who was given work here': (ask) =>
        !ask.doc || insist(isEntrusted(ask), OF_PARTNER),
    }),
  },
  // A partner has buyers of its own.
  [BUYERS]: { holds: BUYER_FIELDS, ...ofBoth(worksInTraceability) },
  // Whether rights count is not for those whom they bind, nor is what keeps goods from leaving.
  eudrConfig: company((ask) =>
    `eudrConfig/${ask.id}` === ACCESS_SWITCH
      ? isAdmin(ask)
      : worksInTraceability(ask) &&
        insist(isEntrusted(ask), 'Chỉ quản trị viên hoặc người được giao quyền truy xuất mới sửa được quy tắc kênh.'),
  ),
  [BLENDING_DAYS]: { holds: BLENDING_DAY_FIELDS, ...company((ask) => worksInTraceability(ask) || worksInFactory(ask)) },
  [AUDIT_LOG]: {
    read: colleagues,
    write: addsEntry,
    outsiders: { write: (ask) => isPartner(ask) && addsEntry(ask) },
  },
  // The garden map, the operator's settings, where the company's sites lie: administrators edit them.
  [APP_SETTINGS]: {
    read: colleagues,
    outsiders: {
      read: (ask) => isOfPartner(ask, PARTNER_PLOTS) || isOfPartner(ask, PARTNER_SCREENING),
      write: (ask) => isOfPartner(ask, PARTNER_PLOTS) && isServed(ask) && isPartnerMap(ask),
    },
    write: (ask) => {
      if (ofServer(ask.id)) return false
      if (ask.id === EUDR_SETTINGS && ask.next && faultsOf(OPERATOR_FIELDS, ask.next).length) return false
      const isPartners = ask.id.startsWith(PARTNER_PLOTS)
      if (isAdmin(ask)) return !isPartners || isPartnerMap(ask)
      return (
        isPartners &&
        !!ask.next &&
        worksInTraceability(ask) &&
        (!ask.doc || insist(isEntrusted(ask), OF_PARTNER)) &&
        isPartnerMap(ask)
      )
    },
  },
}
