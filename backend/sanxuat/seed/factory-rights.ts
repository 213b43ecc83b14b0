// Who works at the factories of the sample company: a manager, a shift leader, and the laboratory. Everybody else only watches.
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID, type FactoryRightsDocument } from '#records/factory-rights'
import { presetTabs } from '#sanxuat/core/rights'
import type { SampleRecords } from '#backend/seed/index'

const factories = ['A1', 'A2', 'A3', 'A4']

export const sample = (): SampleRecords => ({
  [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: {
    users: {
      quandoc: { role: 'quandoc', tabs: presetTabs('quandoc'), factories },
      sanxuat: { role: 'truongca', tabs: presetTabs('truongca'), factories },
      kiemnghiem: { role: 'kiemnghiem', tabs: presetTabs('kiemnghiem'), factories },
    },
    superAdmins: [],
    updatedAt: new Date().toISOString(),
    updatedBy: 'admin',
  } satisfies FactoryRightsDocument,
})
