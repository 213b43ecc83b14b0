// Delivery notes, receipts, scrap latex and quality tests of the factory: each collection belongs to a tab of its page.
import { OLD_TANKS } from '#records/blending'
import { DELIVERY_FIELDS, GARDEN_FIELDS } from '#records/delivery-fields'
import { DELIVERY_NOTES, TAPPING_SESSIONS } from '#records/delivery-notes'
import { FACTORY_RECEIPT_FIELDS, FACTORY_RECEIPTS } from '#records/factory-receipts'
import { HANDOVERS } from '#records/handovers'
import { HARVEST } from '#records/harvest'
import { MATERIAL_RECEIPT_FIELDS, MATERIAL_RECEIPTS } from '#records/material-receipts'
import { QUALITY_TEST_FIELDS, QUALITY_TESTS } from '#records/quality-tests'
import {
  SCRAP_COMPARTMENT_FIELDS,
  SCRAP_COMPARTMENTS,
  SCRAP_ENTRIES,
  SCRAP_ENTRY_FIELDS,
  type ScrapEntry,
} from '#records/scrap-storage'
import { SUPPLIER_GARDENS } from '#records/supplier-gardens'
import type { TabKey } from '#sanxuat/core/rights'
import { readingFault } from '#sanxuat/quality/core/quality-readings'
import { holderOf, scrapKindOf } from '#sanxuat/reception/core/scrap-storage'
import { signs } from '#backend/rules/authors'
import { twins } from '#backend/rules/codes'
import { isOneTruck } from './factory-goods'
import { isPlaced, isStamped, mayInFactory, mayOnTabs } from './factory-rights'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { changed, colleagues } from '#backend/rules/people'
import { insist, noFault, noteUnless } from '#backend/rules/refusal'

/**
 * Reading is open to whoever `colleagues` admits, whatever his tabs; only writing asks for a right
 * on the given tab. `signed` spreads this rule and replaces its `write`, so a change to `read`
 * here reaches nearly every collection below.
 */
const ofTab = (tab: TabKey): Rule => ({
  read: colleagues,
  // No `next` means a deletion; `next` with a stored `doc` is an edit, `next` alone a creation.
  write: (ask) => mayInFactory(ask, tab, ask.next ? (ask.doc ? 'edit' : 'create') : 'delete'),
})
/** Everybody signs for himself. */
const signed = (tab: TabKey, ...more: ((ask: Ask) => boolean)[]): Rule => ({
  ...ofTab(tab),
  // `every` stops at the first refusal, so the right to the tab is asked before the stamp, and the
  // checks in `more` run last, in the order given.
  write: (ask) => [ofTab(tab).write, isStamped, ...more].every((holds) => holds(ask)),
})

/** What it takes of a truck lies in no compartment yet: that would be there twice. */
function takesOnce({ next, find }: Ask) {
  // On deletion `next` is null and the list falls back to empty; `every` on an empty list is true,
  // so deletions and entries without receipts pass.
  const { factory, miscType, sourceReceipts = [] } = (next ?? {}) as unknown as ScrapEntry
  return sourceReceipts.every((ticket) => {
    const entries = find(SCRAP_ENTRIES, 'sourceReceipts', 'array-contains', ticket) as unknown as ScrapEntry[]
    // The query matches the ticket in any factory; entries of another factory do not count as
    // holding it.
    const here = entries.filter((entry) => entry.factory === factory)
    // The holder is sought for one kind of scrap, by its column, since the refusal speaks of this
    // latex of the truck and not of the whole truck.
    const holder = holderOf(here, ticket, scrapKindOf(miscType).column)
    return insist(!holder, `Phiếu ${ticket}: loại mủ này của xe đã nhập vào ngăn ${holder}.`)
  })
}

/** Who tested stands on the factory's quality sheet. */
const isTester = (ask: Ask) =>
  noteUnless(
    !ask.next || ask.next.testedBy === ask.doc?.testedBy || signs(ask, ask.caller?.uid, ask.next.testedBy),
    'a test in another name',
  )

/**
 * Creation has no stored results and deletion no new ones, so `readingFault` must cope with either
 * argument undefined.
 */
function isPossible({ doc, next }: Ask) {
  return noFault(readingFault(next?.testResults as object, doc?.testResults as object))
}

/** Delivery notes name a garden by its code. */
function isOnlyGarden(ask: Ask) {
  const [twin] = twins(ask, SUPPLIER_GARDENS, 'code', true)
  return insist(!twin, `Đã có vườn ${String(twin?.code)}: mở vườn đó để sửa.`)
}

/**
 * Kept as a constant because compartments use its `write` as a fallback, and old tanks share its
 * `read`.
 */
const reception = ofTab('tiepnhan')
/** The rest of a compartment follows its entries, whoever of the reception adds, corrects or deletes them. */
const decided = new Set(['status', 'startDate', 'fullDate', 'factory'])

export const rules: Rules = {
  [FACTORY_RECEIPTS]: {
    once: [HARVEST, HANDOVERS],
    holds: FACTORY_RECEIPT_FIELDS,
    ...signed('tiepnhan', isPlaced, isOneTruck),
  },
  [MATERIAL_RECEIPTS]: { holds: MATERIAL_RECEIPT_FIELDS, ...signed('tiepnhan') },
  [SCRAP_ENTRIES]: { holds: SCRAP_ENTRY_FIELDS, ...signed('tiepnhan', isPlaced, takesOnce) },
  [SCRAP_COMPARTMENTS]: {
    holds: SCRAP_COMPARTMENT_FIELDS,
    read: reception.read,
    // Any one of the three rights is enough for an update that leaves the `decided` fields alone:
    // someone who may only create entries can still bring the compartment's other fields up to
    // date. If `status` changes in the same write, it needs the edit right; creating or deleting a
    // compartment needs the right of that name.
    write: (ask) =>
      ask.doc && ask.next && !changed(ask).some((name) => decided.has(name))
        ? (['create', 'edit', 'delete'] as const).some((action) => mayOnTabs(ask, action, 'tiepnhan'))
        : reception.write(ask),
  },
  [OLD_TANKS]: { read: reception.read, write: () => false },
  [DELIVERY_NOTES]: { once: true, holds: DELIVERY_FIELDS, ...signed('giaonhan') },
  [TAPPING_SESSIONS]: ofTab('vuon'),
  [SUPPLIER_GARDENS]: { holds: GARDEN_FIELDS, ...signed('vuon', isOnlyGarden) },
  [QUALITY_TESTS]: { holds: QUALITY_TEST_FIELDS, ...signed('kcs', isTester, isPossible) },
}
