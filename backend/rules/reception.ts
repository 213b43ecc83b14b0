// What comes in at the factory, and its own quality tests: each collection belongs to a tab of the factory page.
import { DELIVERY_NOTES, TAPPING_SESSIONS } from '#records/delivery-notes'
import { FACTORY_RECEIPTS } from '#records/factory-receipts'
import { QUALITY_TESTS } from '#records/quality-tests'
import { SUPPLIER_GARDENS } from '#records/supplier-gardens'
import type { TabKey } from '#sanxuat/core/rights'
import { mayInFactory } from './factory-rights'
import type { Rule, Rules } from './index'
import { staff } from './people'

const ofTab = (tab: TabKey): Rule => ({
  read: (ask) => !!staff(ask),
  write: (ask) => mayInFactory(ask, tab, ask.next ? (ask.doc ? 'edit' : 'create') : 'delete'),
})

export const rules: Rules = {
  [FACTORY_RECEIPTS]: ofTab('tiepnhan'),
  [DELIVERY_NOTES]: ofTab('giaonhan'),
  [TAPPING_SESSIONS]: ofTab('vuon'),
  [SUPPLIER_GARDENS]: ofTab('vuon'),
  [QUALITY_TESTS]: ofTab('kcs'),
}
