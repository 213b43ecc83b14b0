// Stores nonconformities of the management system: new ones with their number, changes, and steps with their history.
import { isOwner } from '#iso/page'
import type { AuditPlan, NcrStep, Nonconformity } from '#records/iso-audits'
import { ISO_AUDIT_PLANS } from '#records/iso-audits'
import { ISO_NCRS } from '#records/shared-register'
import {
  collection,
  db,
  deleteDoc,
  doc,
  getDocsFromServer,
  query,
  runTransaction,
  serverTimestamp,
  where,
} from '#utils/db'
import { dayOf, type StoredDate, thisMoment, today } from '#utils/dates'
import { lostRows } from '#utils/documents/lost-numbers'
import { me } from '#utils/me'
import { FIELD_LABELS, keptIn, mayChange, nextNcrCode, statusOf, type Step } from './core/register'

export type Field = keyof typeof FIELD_LABELS
export const ncrFields = Object.keys(FIELD_LABELS) as Field[]
export type Values = Record<Field, string>
/** Older entries hold some days as times, some clauses as numbers. */
const textOf = (value: unknown) => (typeof value === 'object' ? dayOf(value as StoredDate) : String(value))
export const valuesOf = (ncr: Partial<Nonconformity>) =>
  Object.fromEntries(
    ncrFields.map((name) => [name, textOf(ncr[name] ?? (name === 'severity' ? 'minor' : ''))]),
  ) as Values

/** What was found in an audit, by its question. */
export interface Source {
  sourcePlanId: string
  sourceItemIdx: number
}

const entry = (action: string, note = ''): NcrStep => ({ at: thisMoment().toISOString(), action, by: me.id, note })

const lost = lostRows<Nonconformity>(ISO_NCRS)

/** Asks the server for this year's numbers: pages stay open for days. */
async function _nextNcrCode() {
  const year = today().slice(0, 4)
  const own = [where('ncrCode', '>=', `NCR-${year}-`), where('ncrCode', '<', `NCR-${year}.`)]
  const { docs } = await getDocsFromServer(query(collection(db, ISO_NCRS), ...own))
  return nextNcrCode([...docs.map((one) => one.data().ncrCode as string), ...lost.map(({ ncrCode }) => ncrCode)], year)
}

/** One entry for a finding, from whatever device; `id` is that of a new entry, also when it is sent again. */
export async function addNcr(id: string, values: Values, source?: Source): Promise<string> {
  for (let ncrCode = await _nextNcrCode(); ;)
    try {
      return await storeNew(id, ncrCode, values, source)
    } catch (error) {
      const next = await _nextNcrCode()
      if (next === ncrCode) throw error
      ncrCode = next // somebody else took the number a moment before
    }
}

async function storeNew(id: string, ncrCode: string, values: Values, source?: Source) {
  const place = doc(db, ISO_NCRS, source ? `${source.sourcePlanId}_${source.sourceItemIdx}` : id)
  return runTransaction(db, async (transaction) => {
    const there = (await transaction.get(place)).data() as Nonconformity | undefined
    if (there && source) throw new Error(`Phát hiện này đã có phiếu ${there.ncrCode ?? ''}`.trim())
    if (there) return there.ncrCode ?? '' // the first answer was lost on its way
    if (source) {
      const plan = (await transaction.get(doc(db, ISO_AUDIT_PLANS, source.sourcePlanId))).data() as
        | AuditPlan
        | undefined
      if (!plan || plan.status === 'completed') throw new Error('Buổi đánh giá này đã hoàn tất hoặc đã bị xoá.')
    }
    transaction.set(place, {
      ...values,
      ...source,
      ncrCode,
      status: 'open',
      effectiveness: '',
      history: [entry('create')],
      createdAt: serverTimestamp(),
      createdBy: me.id,
      updatedAt: serverTimestamp(),
    })
    return ncrCode
  })
}

const conclusions: Partial<Record<Step['action'], () => object>> = {
  done: () => ({ effectiveness: '', verifiedBy: '', verifiedAtStr: '', verifiedAt: null }),
  effective: () => concluded('effective'),
  not_effective: () => concluded('not_effective'),
}
const concluded = (effectiveness: string) => ({
  effectiveness,
  verifiedBy: me.id,
  verifiedAtStr: today(),
  verifiedAt: serverTimestamp(),
})

/**
 * Writes what this person changed, and takes the step. `shown` is what the form began with; where somebody else has
 * changed the same field meanwhile it takes that over and fails, so that the next try knows what it replaces.
 */
export async function changeNcr(id: string, values: Values, shown: Values, step?: Step) {
  const place = doc(db, ISO_NCRS, id)
  await runTransaction(db, async (transaction) => {
    const now = (await transaction.get(place)).data() as Nonconformity | undefined
    if (!now) throw new Error('Phiếu này vừa bị xoá ở nơi khác.')
    if (!mayChange(now, me.id, isOwner())) throw new Error('Phiếu đã đóng, hoặc bạn không phụ trách phiếu này.')
    if (step && statusOf(now) !== step.from) throw new Error('Phiếu vừa được chuyển bước ở nơi khác.')
    const stored = valuesOf(now)
    const changed = ncrFields.filter((name) => values[name] !== shown[name])
    const clashes = changed.filter((name) => stored[name] !== shown[name] && stored[name] !== values[name])
    for (const name of clashes) shown[name] = stored[name]
    if (clashes.length) {
      const theirs = clashes.map((name) => `${FIELD_LABELS[name]}: "${stored[name] || '(để trống)'}"`).join('\n')
      throw new Error(`Người khác vừa sửa:\n${theirs}\nLưu lần nữa để thay bằng nội dung của bạn.`)
    }
    // Whether a correction has worked is concluded from what it says now.
    const isUnread = (name: Field) => !changed.includes(name) && stored[name] !== shown[name]
    const unread = step?.from === 'verifying' ? ncrFields.filter(isUnread) : []
    for (const name of unread) values[name] = shown[name] = stored[name]
    if (unread.length)
      throw new Error(
        `Người khác vừa sửa: ${unread.map((name) => FIELD_LABELS[name]).join(', ')}. Đọc lại rồi kết luận lần nữa.`,
      )
    const own = Object.fromEntries(changed.map((name) => [name, values[name]]))
    const needed = step?.needs ?? keptIn(statusOf(now)).filter((name) => name in own)
    const missing = needed.filter((name) => !{ ...stored, ...own }[name].trim())
    if (missing.length) throw new Error(`Cần nhập trước: ${missing.map((name) => FIELD_LABELS[name]).join(', ')}`)
    const note = step?.from === 'verifying' ? { ...stored, ...own }.verifyNote : ''
    transaction.update(place, {
      ...own,
      ...(step && {
        status: step.to,
        history: [...(now.history ?? []), entry(step.action, note)],
        ...conclusions[step.action]?.(),
      }),
      updatedAt: serverTimestamp(),
    })
  })
}

export const removeNcr = (id: string) => deleteDoc(doc(db, ISO_NCRS, id))
