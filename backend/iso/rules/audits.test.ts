/*
 * Seeds a backend with records, signs in a caller and drives the register and audit rules through
 * the ordinary database calls, so each write passes through the same checks as one from a page.
 * Most tests first show which writes are refused and then walk the permitted path. Records live on
 * within a test: later writes build on what earlier ones stored, so the order of the lines
 * matters.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { db, deleteDoc, doc, serverTimestamp, setDoc, updateDoc, writeBatch } from '#utils/db'

/**
 * Only the code is compared, so a refusal that also carries a text for the user matches as well.
 */
const refused = { code: 'permission-denied' }
/**
 * A caller without a role in the management system; what he may do comes from being named in a
 * record.
 */
const low = { uid: 'an', role: 'user', department: 'kt' } as const
const items = [{ clause: '4.1', question: 'A?', status: '', evidence: '', note: '' }]
const at = (path: string) => doc(db, path)

test('an audit is answered by its auditor until it is completed, and its questions stay', async () => {
  // The seeds differ from this plan in one field each, so a refusal can be put down to that field.
  const plan = { name: 'P', auditorUid: 'an', status: 'planned', checklist: items }
  const { documents } = await withBackend(
    {
      'isoAuditPlans/own': plan,
      'isoAuditPlans/theirs': { ...plan, auditorUid: 'binh' },
      'isoAuditPlans/done': { ...plan, status: 'completed' },
      'isoConfig/auditChecklists': { lists: {} },
    },
    { as: low },
  )
  // Only the status inside the item changes. The rule compares clause, question and note of each
  // item, so this counts as an answer and not as another question.
  const answered = { status: 'in_progress', checklist: [{ ...items[0], status: 'pass' }] }
  // Each write is wrapped in a function, so it starts only when the loop reaches it; the text
  // names the case that fails.
  const refusals: [string, () => Promise<unknown>][] = [
    ['somebody else’s audit', () => updateDoc(at('isoAuditPlans/theirs'), answered)],
    ['a completed audit', () => updateDoc(at('isoAuditPlans/done'), answered)],
    [
      'an easier question',
      () => updateDoc(at('isoAuditPlans/own'), { ...answered, checklist: [{ ...items[0], question: 'B?' }] }),
    ],
    ['a question left out', () => updateDoc(at('isoAuditPlans/own'), { ...answered, checklist: [] })],
    ['another auditor', () => updateDoc(at('isoAuditPlans/own'), { ...answered, auditorUid: 'binh' })],
    [
      'completed in the name of somebody else',
      () => updateDoc(at('isoAuditPlans/own'), { status: 'completed', completedBy: 'binh' }),
    ],
    ['a new plan', () => setDoc(at('isoAuditPlans/new'), plan)],
    ['a deletion', () => deleteDoc(at('isoAuditPlans/own'))],
    ['the question sets', () => setDoc(at('isoConfig/auditChecklists'), { lists: { '9001': [] } })],
  ]
  // These run before the accepted writes, while the caller's own plan is still as it was seeded.
  for (const [what, write] of refusals) await expect(write(), what).rejects.toMatchObject(refused)
  await updateDoc(at('isoAuditPlans/own'), answered)
  await updateDoc(at('isoAuditPlans/own'), { status: 'completed', completedBy: 'an', conclusion: 'Tốt' })
  // The same write was accepted two steps earlier. An update leaves the other fields standing, so
  // completedBy is still 'an', and a plan in progress may not have one.
  await expect(updateDoc(at('isoAuditPlans/own'), answered)).rejects.toMatchObject(refused)
  expect(documents.get('isoAuditPlans/own')).toMatchObject({ status: 'completed' })
})

/**
 * Taken once for the whole file: the history is compared entry by entry, and a repeated
 * step('create', 'binh') equals the stored one only because its time is the same.
 */
const now = new Date().toISOString()
const step = (action: string, by = 'an') => ({ at: now, action, by, note: '' })

test('a nonconformity is changed by its own people, step by step, and deleted by administrators', async () => {
  // Found by 'binh' and assigned to 'an', so the caller may work on the correction but not on what
  // was found.
  const ncr = {
    ncrCode: 'NCR-2026-001',
    status: 'open',
    createdBy: 'binh',
    assigneeUid: 'an',
    dueDate: '2026-12-31',
    history: [step('create', 'binh')],
  }
  await withBackend(
    {
      'isoNCRs/own': ncr,
      'isoNCRs/theirs': { ...ncr, assigneeUid: 'chi' },
      'isoNCRs/closed': { ...ncr, status: 'closed' },
      'isoNCRs/lab': { ...ncr, domain: 'lab17025', labKind: 'car' },
      'isoAuditPlans/p': { auditorUid: 'binh', checklist: items },
    },
    { as: low },
  )
  // A valid new entry, accepted further down; the refused ones spoil it in one respect each.
  const fresh = {
    ncrCode: 'NCR-2026-002',
    status: 'open',
    createdBy: 'an',
    createdAt: serverTimestamp(),
    history: [step('create')],
  }
  const own = (data: object) => updateDoc(at('isoNCRs/own'), data)
  // The stored entries have to come first and unchanged, because the rule allows exactly one more
  // at the end.
  const history = (...more: object[]) => [step('create', 'binh'), ...more]
  // A step sent without history fails too: the stored [create] is then taken as the new history,
  // its last entry is cut off, and [] is not equal to [create]. NCR-2026-99999 has a valid form
  // and is free, so it is the check of running numbers that refuses it.
  const refusals: [string, () => Promise<unknown>][] = [
    ['somebody else’s', () => updateDoc(at('isoNCRs/theirs'), { rootCause: 'X' })],
    ['a closed one', () => updateDoc(at('isoNCRs/closed'), { rootCause: 'X' })],
    ['the laboratory’s', () => updateDoc(at('isoNCRs/lab'), { rootCause: 'X' })],
    [
      'past the check',
      () =>
        own({ status: 'closed', effectiveness: 'effective', verifiedBy: 'an', history: history(step('effective')) }),
    ],
    [
      'a step without what it needs',
      () => own({ status: 'corrective_action', dueDate: '', history: history(step('start')) }),
    ],
    ['what was found, by who has to correct it', () => own({ severity: 'observation' })],
    ['a step without its entry', () => own({ status: 'corrective_action' })],
    [
      'a step in the name of somebody else',
      () => own({ status: 'corrective_action', history: history(step('start', 'binh')) }),
    ],
    [
      'a step of last year',
      () => own({ status: 'corrective_action', history: history({ ...step('start'), at: '2020-01-05T01:00:00Z' }) }),
    ],
    ['a history that is shortened', () => own({ history: [] })],
    ['a number', () => own({ ncrCode: 'NCR-2026-009' })],
    ['a deletion', () => deleteDoc(at('isoNCRs/own'))],
    ['a new one in the name of somebody else', () => setDoc(at('isoNCRs/a'), { ...fresh, createdBy: 'binh' })],
    [
      'a finding of an audit that is not theirs',
      () => setDoc(at('isoNCRs/b'), { ...fresh, sourcePlanId: 'p', sourceItemIdx: 0 }),
    ],
    ['a number that is taken', () => setDoc(at('isoNCRs/c'), { ...fresh, ncrCode: 'NCR-2026-001' })],
    ['a number after which there is none', () => setDoc(at('isoNCRs/c'), { ...fresh, ncrCode: 'NCR-2026-99999' })],
    ['a number of the laboratory', () => setDoc(at('isoNCRs/c'), { ...fresh, ncrCode: 'HĐKP-2026-001' })],
    ['a new one for the laboratory', () => setDoc(at('isoNCRs/c'), { ...fresh, domain: 'lab17025' })],
  ]
  for (const [what, write] of refusals) await expect(write(), what).rejects.toMatchObject(refused)
  // Two of one commit would lead each other on, until there are no numbers left.
  const far = writeBatch(db)
  for (const number of ['99800', '99899']) far.set(at(`isoNCRs/${number}`), { ...fresh, ncrCode: `NCR-2026-${number}` })
  await expect(far.commit()).rejects.toMatchObject(refused)
  await setDoc(at('isoNCRs/new'), fresh)
  // What a step needs is looked up in the entry as it will be after the write, so the seeded
  // dueDate counts without being sent again.
  await own({ rootCause: 'X', status: 'corrective_action', history: history(step('start')) })
  // The status stays here, so no step applies and the fields that the present state keeps are
  // checked instead.
  await expect(own({ dueDate: '' }), 'without a deadline he is never late').rejects.toMatchObject(refused)
  const done = { correctiveAction: 'Y', verifyDueDate: '2027-01-31', status: 'verifying' }
  await own({ ...done, history: history(step('start'), step('done')) })
  // Closing goes with 'effective', and both times are checked: the text as well as the server's.
  const checked = {
    status: 'closed',
    effectiveness: 'effective',
    verifiedBy: 'an',
    verifiedAtStr: now,
    verifiedAt: serverTimestamp(),
    history: history(step('start'), step('done'), step('effective')),
  }
  // Tried before the valid check, and different from it only in verifiedAt.
  await expect(own({ ...checked, verifiedAt: new Date('2020-01-05') }), 'a check dated back').rejects.toThrow()
  await own(checked)
})

test('a corrective action with its signed copy stays, also for administrators, until the copy is taken out', async () => {
  const signed = { domain: 'lab17025', labKind: 'car', carCode: 'HĐKP-2026-001', tepDaKy: [{ ten: 'a.pdf' }] }
  const { documents } = await withBackend({ 'isoNCRs/a': signed })
  await expect(deleteDoc(at('isoNCRs/a'))).rejects.toMatchObject(refused)
  await expect(updateDoc(at('isoNCRs/a'), { carCode: 'X' })).rejects.toMatchObject(refused)
  // The rule looks at the copy stored before the write, so this update may empty the list but not
  // alter signed content along with it. Only the next write finds the sheet free.
  await updateDoc(at('isoNCRs/a'), { tepDaKy: [] })
  await deleteDoc(at('isoNCRs/a'))
  expect(documents.get('isoNCRs/a')).toBeFalsy()
})

test('a corrective action keeps the number by which a complaint names it: the next one would get it', async () => {
  // The rule reads ncrCode, so both fields carry the number.
  const sheet = (number: string) => ({ carCode: number, ncrCode: number })
  const action = { domain: 'lab17025', labKind: 'car', ...sheet('HĐKP-2027-002') }
  await withBackend({ 'isoNCRs/a': action, 'qlclComplaints/k': { so: 'KHN-2027-001', maHDKP: 'HĐKP-2027-002' } })
  const renumber = () => updateDoc(at('isoNCRs/a'), sheet('HĐKP-2026-003'))
  await expect(renumber()).rejects.toThrow('KHN-2027-001')
  // The complaint moves first, to a number no sheet has yet; after that nothing names the old one.
  await updateDoc(at('qlclComplaints/k'), { maHDKP: 'HĐKP-2026-003' })
  await renumber()
})

test('an administrator of the management system concludes and confirms in no other name than his own', async () => {
  const keeper = { ...low, appRolesCache: { 'iso-hoso': { roles: ['iso_admin'] } } }
  const record = { documentId: 'd', status: 'active', isConfidential: false, createdBy: 'binh', filledBy: 'binh' }
  await withBackend(
    {
      'isoNCRs/a': { ncrCode: 'NCR-2026-001', status: 'verifying' },
      'isoAuditPlans/a': { status: 'in_progress' },
      'isoRecords/a': record,
    },
    { as: keeper },
  )
  // Hides the path helper of the same name, hence doc(db, path) below.
  const at = serverTimestamp()
  const confirmed = (uid: string) => ({ signatures: [{ uid, at: new Date().toISOString() }] })
  // The same three writes for either name, so the uid alone decides between refusal and success.
  const writes = (uid: string): [string, object][] => [
    ['isoNCRs/a', { status: 'closed', verifiedBy: uid, verifiedAt: at }],
    ['isoAuditPlans/a', { status: 'completed', completedBy: uid, completedAt: at }],
    ['isoRecords/a', confirmed(uid)],
  ]
  for (const [path, data] of writes('binh'))
    await expect(updateDoc(doc(db, path), data), path).rejects.toMatchObject(refused)
  for (const [path, data] of writes('an')) await updateDoc(doc(db, path), data)
})
