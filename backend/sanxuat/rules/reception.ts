// What comes in at the factory, and its own quality tests: each collection belongs to a tab of the factory page.
import { OLD_TANKS } from '#records/blending'
import { DELIVERY_HELD, GARDEN_HELD } from '#records/delivery-held'
import { DELIVERY_NOTES, TAPPING_SESSIONS } from '#records/delivery-notes'
import { FACTORY_RECEIPT_HELD, FACTORY_RECEIPTS, type FactoryReceipt } from '#records/factory-receipts'
import { MATERIAL_RECEIPT_HELD, MATERIAL_RECEIPTS } from '#records/material-receipts'
import { QUALITY_TEST_HELD, QUALITY_TESTS } from '#records/quality-tests'
import {
  SCRAP_COMPARTMENT_HELD,
  SCRAP_COMPARTMENTS,
  SCRAP_ENTRIES,
  SCRAP_ENTRY_HELD,
  type ScrapEntry,
} from '#records/scrap-storage'
import { SUPPLIER_GARDENS } from '#records/supplier-gardens'
import type { TabKey } from '#sanxuat/core/rights'
import { readingFault } from '#sanxuat/quality/core/quality-readings'
import { mostNet } from '#sanxuat/reception/core/receipts'
import { holderOf, kindOf } from '#sanxuat/reception/core/scrap-storage'
import { dryRubber } from '#utils/dry-rubber'
import { showNumber, sum } from '#utils/numbers'
import { signs } from '#backend/rules/authors'
import { isPlaced, isStamped, mayInFactory, mayOnTabs } from './factory-rights'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { changed, staff } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'

const ofTab = (tab: TabKey): Rule => ({
  read: (ask) => !!staff(ask),
  write: (ask) => mayInFactory(ask, tab, ask.next ? (ask.doc ? 'edit' : 'create') : 'delete'),
})
const signed = (tab: TabKey): Rule => ({ ...ofTab(tab), write: (ask) => ofTab(tab).write(ask) && isStamped(ask) })

/** Nobody is refused for what was weighed before. */
const reweighs = (ask: Ask, names: RegExp) => !!ask.next && changed(ask).some((name) => names.test(name))
const isWeighed = (ask: Ask) =>
  !reweighs(ask, /^(net|gross|tare)Weight$/) ||
  insist(
    !(Number(ask.next!.netWeight) > mostNet(ask.next as Partial<FactoryReceipt>) + 0.01),
    'Khối lượng ròng: nặng hơn cân vào trừ cân ra',
  )
/** Sellers and teams are reckoned with by the dry weight: it follows from the fresh one and its DRC. */
function isDried(ask: Ask) {
  const { netWeight, grossWeight, drcPercent, dryWeight } = (ask.next ?? {}) as Record<string, unknown>
  if (!reweighs(ask, /^(net|gross|dry)Weight$|^drcPercent$/)) return true
  const dry = dryRubber(Number(netWeight ?? grossWeight) || 0, Number(drcPercent) || 0)
  return insist(Math.abs((Number(dryWeight) || 0) - dry) <= 1, `Quy khô theo DRC là ${showNumber(dry)} kg.`)
}
const received: Rule = {
  ...signed('tiepnhan'),
  write: (ask) => signed('tiepnhan').write(ask) && isWeighed(ask) && isDried(ask),
}

/** What it takes of each truck lies in no compartment yet. */
const isFree = ({ next, find }: Ask) => {
  const { factory, miscType, sourceReceipts = [] } = next as unknown as ScrapEntry
  return sourceReceipts.every((ticket) => {
    const entries = find(SCRAP_ENTRIES, 'sourceReceipts', 'array-contains', ticket) as unknown as ScrapEntry[]
    const here = entries.filter((entry) => entry.factory === factory)
    return !holderOf(here, ticket, kindOf(miscType).column)
  })
}
function isOpen({ next, get, after }: Ask) {
  const name = String(next!.compartment)
  const path = `${SCRAP_COMPARTMENTS}/${name}`
  const status = get(path)?.status
  const factory = after(path)?.factory
  return (
    status !== 'full' &&
    status !== 'processing' &&
    insist(!factory || factory === next!.factory, `Ngăn ${name} là của nhà máy khác.`)
  )
}
/** Its entries stay where they were weighed: whoever clears it later deletes those of its factory. */
const staysInFactory = ({ doc, next }: Ask) =>
  noted(!doc?.factory || !next || next.factory === doc.factory, 'a compartment given to another factory')
/** An entry stays with its trucks and in its compartment; of another kind it takes another part of the trucks. */
function isCorrected(ask: Ask) {
  const names = changed(ask)
  const [was, is] = [ask.doc, ask.next].map((one) => kindOf(String(one!.miscType)).column)
  return (
    noted(!names.some((name) => /^(sourceReceipts|compartment|factory)$/.test(name)), 'an entry of other trucks') &&
    insist(was === is || isFree(ask), 'Loại mủ này của xe đã nhập vào ngăn khác.')
  )
}

/**
 * What a compartment holds changes by its entries, in one commit with them. Totals from before may be less than what is taken
 * out, or missing: they end at nothing.
 */
function followsEntries({ doc, get, after, find, earlier }: Ask, name: string, own: ScrapEntry | null = null) {
  const path = `${SCRAP_COMPARTMENTS}/${name}`
  const [before, now] = [get(path), after(path)]
  const entries = [earlier, find].map((ask) => ask(SCRAP_ENTRIES, 'compartment', '==', name) as unknown as ScrapEntry[])
  if (own) entries[1]!.push(own) // the others were asked for
  if (!now) {
    const isEmptied = !entries[1]!.some(({ factory }) => factory === before?.factory)
    return noted(before ? isEmptied : !!doc, 'entries without their compartment')
  }
  const isEven = (total: 'totalWeight' | 'totalDry', field: 'weight' | 'dryWeight') => {
    const [earlierKg, kg] = entries.map((some) => sum(some.map((one) => Number(one[field]) || 0))) as [number, number]
    const due = Math.max(0, Number(before?.[total] ?? 0) + kg - earlierKg)
    return Math.abs(Number(now[total] ?? 0) - due) <= 1
  }
  return noted(
    isEven('totalWeight', 'weight') && isEven('totalDry', 'dryWeight'),
    'a compartment holds something else than its entries',
  )
}

/** Who tested stands on the factory's quality sheet. */
const isTester = (ask: Ask) =>
  noted(
    !ask.next || ask.next.testedBy === ask.doc?.testedBy || signs(ask, ask.caller?.uid, ask.next.testedBy),
    'a test in another name',
  )

const entries = ofTab('tiepnhan')
/** The rest of a compartment follows its entries, whoever of the reception adds, corrects or deletes them. */
const decided = new Set(['status', 'startDate', 'fullDate', 'factory'])

export const rules: Rules = {
  [FACTORY_RECEIPTS]: {
    holds: FACTORY_RECEIPT_HELD,
    ...received,
    write: (ask) => received.write(ask) && isPlaced(ask),
  },
  [MATERIAL_RECEIPTS]: { holds: MATERIAL_RECEIPT_HELD, ...received },
  [SCRAP_ENTRIES]: {
    holds: SCRAP_ENTRY_HELD,
    read: entries.read,
    write: (ask) =>
      entries.write(ask) &&
      isPlaced(ask) &&
      isStamped(ask) &&
      (!ask.next || (ask.doc ? isCorrected(ask) : isOpen(ask) && isFree(ask))) &&
      followsEntries(ask, String((ask.next ?? ask.doc)!.compartment), ask.next as ScrapEntry | null),
  },
  [SCRAP_COMPARTMENTS]: {
    holds: SCRAP_COMPARTMENT_HELD,
    ...entries,
    write: (ask) =>
      (ask.doc && ask.next && !changed(ask).some((name) => decided.has(name))
        ? (['create', 'edit', 'delete'] as const).some((action) => mayOnTabs(ask, action, 'tiepnhan'))
        : entries.write(ask)) &&
      staysInFactory(ask) &&
      followsEntries(ask, ask.id),
  },
  [OLD_TANKS]: { read: entries.read, write: () => false },
  [DELIVERY_NOTES]: {
    once: true,
    holds: DELIVERY_HELD,
    ...signed('giaonhan'),
    write: (ask) => signed('giaonhan').write(ask) && isDried(ask),
  },
  [TAPPING_SESSIONS]: ofTab('vuon'),
  [SUPPLIER_GARDENS]: { holds: GARDEN_HELD, ...signed('vuon') },
  [QUALITY_TESTS]: {
    holds: QUALITY_TEST_HELD,
    ...signed('kcs'),
    write: (ask) => {
      const fault = readingFault(ask.next?.testResults as object, ask.doc?.testResults as object)
      return signed('kcs').write(ask) && isTester(ask) && insist(!fault, fault)
    },
  },
}
