// Records as a tree: year and month in which they were made, document, annex.
import { html } from 'lit-html'
import { narrow } from '#components/page/narrow'
import { redraw, skeleton } from '#components/screens'
import { tree, type TreeNode } from '#components/tables/tree'
import { openRecordDetail } from '#iso/operations'
import { docOf } from '#iso/page'
import { recordStatusBadge } from '#iso/records/badge'
import type { IsoRecord } from '#records/iso-records'
import { dayOf, showMonth, today } from '#utils/dates'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { groupsBy } from '#utils/lists/groups'
import { publish } from '#utils/modules'
import { ofEach } from '#iso/of-each'
import { recordActions } from './actions'
import { shownRecords } from './filters'

const KEY = 'iso_records_tree_expanded'
const kept = deviceValue<string[]>(KEY)
/**
 * What the device kept may be absent or of another shape. Anything but an array starts the tree
 * fully closed.
 */
const recordsTreeExpanded = new Set(Array.isArray(kept) ? kept : [])

/**
 * To be called after every change of the set: it stores the whole set and then draws. A change
 * without it would be neither seen at once nor remembered.
 */
const keep = () => {
  keepOnDevice(KEY, [...recordsTreeExpanded])
  redraw()
}

/**
 * '2025-03-09' gives '2025-03', from which the steps below cut '2025' and '03'. A record without a
 * day goes under the present month.
 */
const months = ofEach(({ createdAt }: IsoRecord) => (dayOf(createdAt) || today()).slice(0, 7))
const monthOf = months.of

/** The parts of the keys of the branches that hold a record, from the year down. */
const steps: readonly ((record: IsoRecord) => string)[] = [
  (record) => monthOf(record).slice(0, 4),
  (record) => monthOf(record).slice(5),
  ({ documentId }) => documentId || '__no_doc__',
  ({ attachmentId }) => attachmentId || '__no_att__',
]
/**
 * Gives the keys of the four branches above a record, each made by lengthening the one before:
 * 'rec::y::2025', then 'rec::y::2025::03', then with document and annex. They must be spelled as
 * in branches(), or opening everything would open nothing.
 */
const treeKeys = (record: IsoRecord) => {
  let key = 'rec::y'
  return steps.map((step) => (key += `::${step(record)}`))
}

/**
 * Goes level by level with `steps`: a level added to one needs its partner at the same place in
 * the other.
 */
const labels: readonly ((record: IsoRecord) => unknown)[] = [
  (record) => html`<b>Năm ${monthOf(record).slice(0, 4)}</b>`,
  (record) => showMonth(monthOf(record)),
  ({ documentId }) => {
    const parent = docOf(documentId)
    return parent ? html`📄 <b>${parent.docCode}</b> — ${parent.title}` : 'Không có tài liệu chủ'
  },
  ({ attachmentId, attachmentCode = '', attachmentName = '' }) =>
    attachmentId ? html`📎 <b>${attachmentCode}</b> ${attachmentName}` : 'Không theo mẫu',
]

/**
 * The id is the record's own, without the prefix of the branches, because pick() opens the record
 * by it. On a narrow screen the actions are left out.
 */
const leaf = (record: IsoRecord): TreeNode => ({
  id: record.id,
  label: html`${record.isConfidential ? '🔒 ' : ''}<b>${record.recordCode}</b> — ${record.title}`,
  extra: html`${recordStatusBadge(record)}${narrow.matches ? '' : recordActions(record)}`,
})

/** In the order in which they come. */
function branches(records: readonly IsoRecord[], key = 'rec::y', depth = 0): TreeNode[] {
  const step = steps[depth]
  // Past the last step there is nothing left to group by, so the records themselves follow.
  if (!step) return records.map(leaf)
  const { groups, add } = groupsBy(step)
  records.forEach(add)
  return [...groups].map(([part, own]) => ({
    id: `${key}::${part}`,
    label: labels[depth]!(own[0]!),
    extra: html`<span class="badge text-bg-light border" title="Số hồ sơ">${own.length}</span>`,
    // A function, so that the levels below are grouped only when the tree asks for them.
    children: () => branches(own, `${key}::${part}`, depth + 1),
  }))
}

/** A tree in which somebody reads does not make way for new records. */
let hasStood = false
export function recordsTree(records: readonly IsoRecord[]) {
  // Once true, `||=` no longer asks months.ready, so the skeleton does not come back after the
  // tree has been shown.
  if (!(hasStood ||= months.ready(records, redraw))) return skeleton()
  return tree({
    nodes: branches(records),
    open: recordsTreeExpanded,
    label: 'Hồ sơ theo thời gian, tài liệu và mẫu',
    turn: (id) => {
      // delete() tells whether the key was there: an open branch is closed by it, a closed one is
      // added.
      if (!recordsTreeExpanded.delete(id)) recordsTreeExpanded.add(id)
      keep()
    },
    pick: (id) => void openRecordDetail(id),
  })
}

export function recordsTreeExpandAll() {
  // Cleared first, so that only branches of the records now shown are kept; keys from other
  // filters would pile up on the device.
  recordsTreeExpanded.clear()
  for (const key of shownRecords().flatMap(treeKeys)) recordsTreeExpanded.add(key)
  keep()
}
export function recordsTreeCollapseAll() {
  recordsTreeExpanded.clear()
  keep()
}

publish({ recordsTreeExpanded, recordsTreeExpandAll, _renderRecordsTree: recordsTree })
