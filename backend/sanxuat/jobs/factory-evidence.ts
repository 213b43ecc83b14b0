// By what the reception weighs sellers are paid, slips and vouchers tell what has left, and results belong to lots: whoever
// enters these may correct and delete them. What stood there before stays in the factory's log, with his name; the EU's numbers
// of a statement in that of the traceability.
import { newId } from '#backend/documents/admin'
import type { Data } from '#backend/services'
import { auditEntry } from '#eudr/audit-entry'
import { DELIVERY_NOTES } from '#records/delivery-notes'
import { FACTORY_AUDIT } from '#records/factory-rights'
import { FACTORY_RECEIPTS } from '#records/factory-receipts'
import { FINISHED_LOTS } from '#records/finished-lots'
import { EXPORT_SLIPS, FAC, WORKBOOK_SETTINGS } from '#records/latex-workbook'
import { MATERIAL_RECEIPTS } from '#records/material-receipts'
import { MATERIALS_SETTLEMENT } from '#records/materials-settlement'
import { type Personnel, PERSONNEL, nameOfPerson } from '#records/personnel'
import { STATEMENTS } from '#records/statements'
import { AUDIT_LOG } from '#records/traceability'
import { WAREHOUSE_VOUCHERS } from '#records/warehouse-vouchers'
import { onWrite } from '#backend/jobs/index'
import { lostOf } from '#backend/chatluong/jobs/laboratory-evidence'

/** Of corrections those that money, stock or a verdict follow from. */
const telling: Record<string, RegExp> = {
  [FINISHED_LOTS]: /^(code|factory|materialSource|product|totalBales|totalWeight|blendingRefs)$/,
  [MATERIAL_RECEIPTS]: /^(net|dry)Weight$|^drcPercent$|^garden/,
  [FACTORY_RECEIPTS]: /^(net|dry)Weight$|^drcPercent$|^plantation$/,
  [DELIVERY_NOTES]: /^(gross|dry)Weight$|^drcPercent$|^gardenCode$/,
  [EXPORT_SLIPS]: /^(rows|chiThi|khachHang|ngay)$/,
  [WORKBOOK_SETTINGS]: /^TCVN6314\./,
  [MATERIALS_SETTLEMENT]: /^(sl|tt|dmTay|cach|norm)\./,
  [WAREHOUSE_VOUCHERS]: /^(type|batchNo|lotId|product|factory|quantity)$/,
  [STATEMENTS]: /^eu(Reference|Verification)Number$/,
}

/** The cells of a map each by itself: a month has hundreds. */
const cellsOf = (record: Data): Data =>
  Object.fromEntries(
    Object.entries(record).flatMap(([name, value]): [string, unknown][] =>
      value?.constructor === Object
        ? Object.entries(value).map(([key, cell]) => [`${name}.${key}`, cell])
        : [[name, value]],
    ),
  )

for (const [name, fields] of Object.entries(telling))
  onWrite(name, ({ backend: { documents }, id, before, after, by = '', judged }) => {
    if (!judged || !before) return
    const lost = after
      ? Object.entries(lostOf(cellsOf(before), cellsOf(after))).filter(([field]) => fields.test(field))
      : Object.entries(before)
    if (!lost.length) return
    const person = by && !by.includes('/') ? documents.get<Personnel>(`${PERSONNEL}/${by}`) : null
    const who = { userId: by, userName: nameOfPerson(person), userEmail: person?.email ?? '' }
    const entry = auditEntry(
      { action: after ? 'update' : 'delete', collection: name, docId: id },
      { ...who, mode: '', byPartner: false, partnerId: '' },
      before,
      after,
      Date.now(),
    )
    documents.set(`${name === STATEMENTS ? AUDIT_LOG : FACTORY_AUDIT}/${newId()}`, {
      ...entry,
      factory: entry.factory || FAC,
      at: new Date(),
      before: Object.fromEntries(lost),
    })
  })
