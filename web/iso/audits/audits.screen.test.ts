/*
 * Runs the audit and nonconformity code through its public functions and the real dialog against a
 * test backend, then reads the stored documents back. Every test calls start() first, which seeds
 * the documents, clears local storage and signs the user in. A direct documents.update() plays the
 * other person who writes in between. Within a test the steps build on each other, so their order
 * matters.
 */
import { expect, test, vi } from 'vitest'
import { cutNetwork, withBackend } from '#backend/testing'
import { openNCRModal } from '#iso/nonconformities/ncr-dialog'
import { addNcr, changeNcr, valuesOf } from '#iso/nonconformities/store'
import { allNCRs } from '#iso/page'
import { STEPS } from '#iso/nonconformities/core/register'
import type { AuditPlan, Nonconformity } from '#records/iso-audits'
import { corrections } from '#chatluong/assurance/assurance-books'
import { lookUpActions, timHDKP } from '#chatluong/registers/complaints/complaint-actions'
import { today } from '#utils/dates'
import { publish } from '#utils/modules'
import { answersOf } from './answers'
import { storePlan } from './plan-dialog'

const low = { uid: 'an', role: 'user', department: 'kt', hoTen: 'Nguyễn Văn An' } as const
/**
 * Entry numbers carry the current year, so the expected codes are built from today instead of
 * being fixed.
 */
const year = today().slice(0, 4)

async function start(documents: Record<string, object>, isAdmin = false) {
  const backend = await withBackend(documents, { as: isAdmin ? { ...low, role: 'admin' } : low })
  localStorage.clear()
  publish({ currentUser: { ...low, id: 'an' } })
  // Reads the store at each call, so calling plan('p') again after a step shows what that step
  // wrote.
  const plan = (id: string) => backend.documents.get<AuditPlan>(`isoAuditPlans/${id}`)!
  const ncr = (id: string) => backend.documents.get<Nonconformity>(`isoNCRs/${id}`)!
  return { ...backend, plan, ncr }
}
const question = (clause: string) => ({ clause, question: `${clause}?`, status: '', evidence: '', note: '' })
const checklist = [question('4.1'), question('5.1')]
/**
 * An empty `before` says that the device showed the question as unanswered.
 */
const status = (at: number, value: string) => ({ at, field: 'status', value, before: '' }) as const

test('two devices answer one audit; what waited for the network arrives, and a completed audit is final', async () => {
  const { plan, documents } = await start({ 'isoAuditPlans/p': { name: 'P', auditorUid: 'an', checklist } })
  const [phone, desk] = [answersOf('p'), answersOf('p')]
  await phone.give(status(0, 'major'))
  await desk.give(status(1, 'na'))
  await desk.give(status(0, 'pass')) // it still shows the question without an answer
  // The late 'pass' came with `before` '' while 'major' was stored, so it was refused; 'na' landed
  // because question 1 was still empty.
  expect(plan('p').checklist!.map((one) => one.status)).toEqual(['major', 'na'])
  expect(plan('p').status).toBe('in_progress')

  cutNetwork()
  await phone.give({ at: 1, field: 'evidence', value: 'Sổ A', before: '' })
  // The cut shows in `failed`; give() itself does not reject.
  expect(phone.failed).toBe(true)
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  // A new object for the same plan has to find the evidence that the phone could not send.
  const later = answersOf('p') // the page was closed meanwhile
  await later.send()
  expect(plan('p').checklist![1]).toMatchObject({ status: 'na', evidence: 'Sổ A' })

  await later.complete('Tốt')
  expect(plan('p')).toMatchObject({ status: 'completed', completedBy: 'an', conclusion: 'Tốt' })
  await desk.give(status(0, 'pass'))
  expect(desk.state).toContain('đã được hoàn tất')
  // The refused answer changes neither the result nor the status.
  expect(plan('p')).toMatchObject({ status: 'completed', checklist: [{ status: 'major' }, {}] })
  expect(documents.list('isoAuditPlans')).toHaveLength(1)
})

test('a finding becomes one entry, which is corrected, checked, sent back and closed', async () => {
  // 007 is the highest NCR number here, so the next is 008; the laboratory's 050 has another
  // prefix and does not count.
  const { ncr, documents } = await start({
    'isoAuditPlans/p': { name: 'P', auditorUid: 'an', checklist },
    [`isoNCRs/x`]: { ncrCode: `NCR-${year}-007`, createdBy: 'binh' },
    'isoNCRs/lab': { ncrCode: `HĐKP-${year}-050`, carCode: `HĐKP-${year}-050`, domain: 'lab17025', labKind: 'car' },
  })
  const source = { sourcePlanId: 'p', sourceItemIdx: 0 }
  const found = valuesOf({ description: 'Cân quá hạn', severity: 'major' })
  expect(await addNcr('a', found, source)).toBe(`NCR-${year}-008`)
  // Another first argument but the same plan and question: the source decides, and the refusal
  // names the entry that exists.
  await expect(addNcr('b', found, source)).rejects.toThrow(`đã có phiếu NCR-${year}-008`)

  // Reads the entry anew before each step, so earlier steps never look like somebody else's
  // change.
  const take = (action: string, values: object = {}) => {
    const shown = valuesOf(ncr('p_0'))
    return changeNcr(
      'p_0',
      { ...shown, ...values },
      shown,
      STEPS.find((step) => step.action === action),
    )
  }
  await expect(take('start')).rejects.toThrow('Người phụ trách')
  await take('start', { assigneeUid: 'an', dueDate: '2026-12-01' })
  await take('done', { rootCause: 'Quên', correctiveAction: 'Nhắc', verifyDueDate: '2026-12-20' })
  await take('not_effective', { verifyNote: 'Vẫn quên' })
  expect(ncr('p_0')).toMatchObject({ status: 'corrective_action', effectiveness: 'not_effective', verifiedBy: 'an' })
  await take('done')
  // Read before the other person's update, so closing on this reading is refused and names the
  // field that was not seen. The take() after it reads again and passes.
  const read = valuesOf(ncr('p_0'))
  documents.update('isoNCRs/p_0', { correctiveAction: 'Dán lịch' })
  const effective = STEPS.find(({ action }) => action === 'effective')
  await expect(changeNcr('p_0', { ...read }, read, effective), 'unread').rejects.toThrow('Hành động khắc phục')
  await take('effective')
  expect(ncr('p_0')).toMatchObject({ status: 'closed', effectiveness: 'effective', verifiedAtStr: today() })
  // Refused steps leave no trace: only the six that succeeded are listed.
  expect(ncr('p_0').history!.map((one) => one.action)).toEqual(
    'create start done not_effective done effective'.split(' '),
  )
  await expect(take('effective')).rejects.toThrow('Phiếu đã đóng')

  // The laboratory finds the entry by its number, and lists its own.
  await lookUpActions([{ maHDKP: `NCR-${year}-008` }])
  expect(timHDKP(`NCR-${year}-008`)).toMatchObject({ id: 'p_0', status: 'closed' })
  await corrections.load()
  expect(corrections.rows.map(({ id }) => id)).toEqual(['lab'])
  expect(documents.list('isoNCRs')).toHaveLength(3)
  // Both ask at the same moment and must get different numbers. Which one gets 009 is open, hence
  // the sort.
  const atOnce = await Promise.all(['c', 'd'].map((id) => addNcr(id, found)))
  expect(atOnce.sort()).toEqual([`NCR-${year}-009`, `NCR-${year}-010`])
})

test('two people change one entry: other fields come together, the same field is asked about once', async () => {
  const older = { dueDate: new Date('2026-03-02T02:00:00Z') } // which pages write as a day
  const { ncr, documents } = await start({ 'isoNCRs/a': { description: 'A', createdBy: 'an', ...older } })
  const shown = valuesOf(ncr('a'))
  documents.update('isoNCRs/a', { rootCause: 'Của Bình', clause: '8.7' })
  // Only rootCause was changed on both sides. The other person's clause must survive, and
  // correctiveAction and dueDate go in without a question.
  const typed = { ...shown, rootCause: 'Của An', correctiveAction: 'Sửa', dueDate: '2026-04-01' }
  await expect(changeNcr('a', typed, shown)).rejects.toThrow('Của Bình')
  expect(ncr('a').rootCause).toBe('Của Bình')
  // The very same call passes the second time, since the clash has now been told.
  await changeNcr('a', typed, shown)
  expect(ncr('a')).toMatchObject({ rootCause: 'Của An', dueDate: '2026-04-01', clause: '8.7' })
})

test('who closes an entry is asked first: nobody can open it again', async () => {
  const { ncr } = await start({ 'isoNCRs/a': { description: 'A', createdBy: 'an', status: 'verifying' } })
  // Replaces the contents in place, because other modules hold this same array.
  allNCRs.splice(0, Infinity, { ...ncr('a'), id: 'a' })
  // Until the button is drawn, find() gives undefined and the click throws, so waitFor tries
  // again.
  const press = (label: string) =>
    vi.waitFor(() => [...document.querySelectorAll('button')].find((one) => one.textContent!.trim() === label)!.click())
  openNCRModal('a')
  await press('✅ Có hiệu lực, đóng phiếu')
  await press('Xem lại')
  await press('✅ Có hiệu lực, đóng phiếu')
  // The question is open but not confirmed, so nothing may be stored yet.
  expect(ncr('a').status).toBe('verifying')
  await press('Đóng phiếu')
  await vi.waitFor(() => expect(ncr('a').status).toBe('closed'))
})

test('a plan copies the questions of its standard, and keeps them', async () => {
  const own = { lists: { '9001': [{ clause: '9', question: 'Câu riêng?' }] } }
  const { plan, documents } = await start({ 'isoConfig/auditChecklists': own }, true)
  const values = {
    name: ' P ',
    standard: '9001',
    department: 'kt',
    plannedDate: '2026-12-01',
    auditorUid: '',
    scope: '',
  }
  await storePlan('p', values)
  // What the person saw after creating. The auditor is the same in both arguments, so the 'binh'
  // stored meanwhile stays.
  const made = { ...values, name: 'P' }
  documents.update('isoAuditPlans/p', { auditorUid: 'binh' })
  await storePlan('p', { ...made, standard: '14001' }, made)
  expect(plan('p')).toMatchObject({
    name: 'P',
    standard: '14001',
    status: 'planned',
    auditorUid: 'binh',
    checklist: [{ clause: '9', question: 'Câu riêng?', status: '' }],
  })
})
