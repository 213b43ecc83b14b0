// Records as a tree: year and month in which they were made, document, annex.
import { html } from 'lit-html'
import { narrow } from '#components/narrow'
import { redraw } from '#components/screens'
import { tree, type TreeNode } from '#components/tree'
import { openRecordDetail } from '#iso/operations'
import { docOf } from '#iso/page'
import { _statusBadge } from '#iso/records/badge'
import type { IsoRecord } from '#records/iso-records'
import { dayOf, showMonth, today } from '#utils/dates'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { _renderRecordActions } from './actions'
import { _filterRecords } from './filters'

const KEY = 'iso_records_tree_expanded'
const kept = deviceValue<string[]>(KEY)
const recordsTreeExpanded = new Set(Array.isArray(kept) ? kept : [])

const keep = () => {
  keepOnDevice(KEY, [...recordsTreeExpanded])
  redraw()
}

/** Keys of the branches that hold a record, from the year down. */
function treeKeys({ createdAt, documentId, attachmentId }: IsoRecord): [string, string, string, string] {
  const day = dayOf(createdAt) || today()
  const year = `rec::y::${day.slice(0, 4)}`
  const month = `${year}::${day.slice(5, 7)}`
  const doc = `${month}::${documentId || '__no_doc__'}`
  return [year, month, doc, `${doc}::${attachmentId || '__no_att__'}`]
}

function labels(record: IsoRecord) {
  const month = (dayOf(record.createdAt) || today()).slice(0, 7)
  const parent = docOf(record.documentId)
  const { attachmentId, attachmentCode = '', attachmentName = '' } = record
  return [
    html`<b>Năm ${month.slice(0, 4)}</b>`,
    showMonth(month),
    parent ? html`📄 <b>${parent.docCode}</b> — ${parent.title}` : 'Không có tài liệu chủ',
    attachmentId ? html`📎 <b>${attachmentCode}</b> ${attachmentName}` : 'Không theo mẫu',
  ]
}

const leaf = (record: IsoRecord): TreeNode => ({
  id: record.id,
  label: html`${record.isConfidential ? '🔒 ' : ''}<b>${record.recordCode}</b> — ${record.title}`,
  extra: html`${_statusBadge(record)}${narrow.matches ? '' : _renderRecordActions(record)}`,
})

interface Branch extends TreeNode {
  children: TreeNode[]
  count: number
}

/** In the order in which they come. */
export function _renderRecordsTree(records: readonly IsoRecord[]) {
  const nodes: TreeNode[] = []
  const branches = new Map<string, Branch>()
  for (const record of records) {
    let into = nodes
    const names = labels(record)
    treeKeys(record).forEach((id, at) => {
      let branch = branches.get(id)
      if (!branch) branches.set(id, (branch = { id, label: names[at], children: [], count: 0 }))
      if (!branch.count++) into.push(branch)
      into = branch.children
    })
    into.push(leaf(record))
  }
  for (const branch of branches.values())
    branch.extra = html`<span class="badge text-bg-light border" title="Số hồ sơ">${branch.count}</span>`
  return tree({
    nodes,
    open: recordsTreeExpanded,
    label: 'Hồ sơ theo thời gian, tài liệu và mẫu',
    turn: (id) => {
      if (!recordsTreeExpanded.delete(id)) recordsTreeExpanded.add(id)
      keep()
    },
    pick: (id) => void openRecordDetail(id),
  })
}

export function recordsTreeExpandAll() {
  recordsTreeExpanded.clear()
  for (const key of _filterRecords().flatMap(treeKeys)) recordsTreeExpanded.add(key)
  keep()
}
export function recordsTreeCollapseAll() {
  recordsTreeExpanded.clear()
  keep()
}

publish({ recordsTreeExpanded, recordsTreeExpandAll, _renderRecordsTree })
