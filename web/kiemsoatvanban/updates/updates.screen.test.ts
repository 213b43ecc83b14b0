/*
 * Runs the actions, the AI check and the quick add against a test backend, then compares the
 * stored records and the toasts with what is expected. Laws are seeded as records and loaded into
 * the page's cache, and scripted answers take the place of the AI. The clock is held at one day,
 * because whether a law has begun by then decides which fields are written. The hooks clear the
 * clock and the document, but not the shared `updates` state.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { scriptAnswers } from '#backend/outside/ai'
import { withBackend } from '#backend/testing'
import { page } from '#kiemsoatvanban/page'
import { loadLegalDocs } from '#kiemsoatvanban/register/documents'
import { setCurrentUser } from '#utils/current-user'
import * as actions from './actions'
import { applyAllUpdates, openChanges } from './apply'
import { checkLegalUpdates } from './checks'
import { EXPIRED_PROMPT, IN_FORCE_PROMPT } from './core/findings'
import { quickAddDoc } from './quick-add'
import { updates } from './state'

/**
 * 05:00 UTC is noon in Vietnam, so it is 10 January in both zones.
 */
const now = new Date('2026-01-10T05:00:00Z')
/**
 * The law's own fields are spread last and win over the defaults, as with `out`, which is seeded
 * as expired.
 */
const laws = (records: Record<string, object>) =>
  Object.fromEntries(
    Object.entries(records).map(([id, law]) => [`legal_documents/${id}`, { createdAt: now, status: 'active', ...law }]),
  )
const said = () => document.getElementById('toasts')?.textContent ?? ''
/**
 * Until the dialog is there, the click on null throws and `waitFor` tries again.
 */
const agree = () => vi.waitFor(() => document.querySelector<HTMLElement>('#customConfirmDialog .btn-primary')!.click())

// Without fake timers this changes the date alone, so the waiting in `agree` still works.
beforeEach(() => void vi.setSystemTime(now))
afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

test('each action writes its fields, and no others', async () => {
  const old = { number: '1/2020/NĐ-CP', expiredDate: '2020-01-01', replacedBy: '_cleared', amendmentNotes: ['x'] }
  const backend = await withBackend(
    laws({
      a: old,
      past: { number: '2/2025/NĐ-CP', effectiveDate: '2025-07-01' },
      ahead: { number: '3/2026/NĐ-CP', effectiveDate: '2026-07-01' },
    }),
    { as: { uid: 'an', role: 'user' } },
  )
  setCurrentUser('an', { role: 'user' })
  await loadLegalDocs(true)
  // Each row holds a call and the fields it should change; undefined means the field is removed,
  // and {} that the record stays as it was. In the first row no end date is given, so it comes
  // from the day 2/2025/NĐ-CP began, 2025-07-01.
  const table: [() => Promise<unknown>, object][] = [
    [
      () => actions.updateDocStatus('a', 'expired', '', '2/2025/nđ-cp'),
      { status: 'expired', expiredDate: '2025-07-01', replacedBy: '2/2025/nđ-cp' },
    ],
    [() => actions.updateDocStatus('a', 'active', '2030-01-01', 'x'), {}],
    [() => actions.markUpcomingExpiry('a', '2027-01-01'), { expiredDate: '2027-01-01' }],
    [() => actions.restoreDocStatus('a'), { expiredDate: undefined, replacedBy: undefined }],
    [() => actions.clearExpiredDate('a'), { expiredDate: undefined }],
    [() => actions.clearDocField('a', 'amendedBy'), { amendedBy: '_cleared', amendmentNotes: [] }],
    [() => actions.clearDocField('a', 'title'), {}],
    [() => actions.saveReplacementInfo('a', '9/2026/NĐ-CP'), { replacedBy: '9/2026/NĐ-CP' }],
    [() => actions.saveReplacementInfo('a', '3/2026/NĐ-CP'), { replacedBy: '3/2026/NĐ-CP', expiredDate: '2026-07-01' }],
    [
      () => actions.saveReplacementInfo('a', '2/2025/NĐ-CP'),
      { status: 'expired', replacedBy: '2/2025/NĐ-CP', expiredDate: '2025-07-01' },
    ],
  ]
  for (const [run, fields] of table) {
    // Every row starts from the same record, so no row depends on the one before it.
    backend.documents.commit([{ set: 'legal_documents/a', data: { ...old, status: 'active' } }])
    await run()
    const { updatedAt: _, ...stored } = backend.documents.get('legal_documents/a')!
    // The JSON round trip drops keys that are undefined, so a field that should have been removed
    // but is still stored makes the row fail.
    expect(stored).toEqual(JSON.parse(JSON.stringify({ ...old, status: 'active', ...fields })))
  }

  // The replacement begins on the very day of the test, which counts as begun: the old law becomes
  // expired. It is passed once as JSON text and once as an object, and the second call must not
  // add it again.
  const replacement = { number: '5/2026/NĐ-CP', title: 'Năm', effectiveDate: '2026-01-10' }
  await actions.saveAndAddReplacement('a', JSON.stringify(replacement))
  expect(said()).toContain('Đã lưu + thêm VB 5/2026/NĐ-CP vào CSDL')
  await actions.saveAndAddReplacement('a', replacement)
  expect(said()).toContain('Đã lưu. VB 5/2026/NĐ-CP đã có trong CSDL')
  expect(backend.documents.get('legal_documents/a')).toMatchObject({ status: 'expired', expiredDate: '2026-01-10' })
  expect(page.legalDocsCache.filter(({ number }) => number === replacement.number)).toHaveLength(1)
})

test('an amendment joins those that are stored, and is passed on to what the law amends itself', async () => {
  const backend = await withBackend(
    laws({
      parent: { number: '1/2018/NĐ-CP', amendedBy: '_cleared' },
      law: { number: '2/2020/NĐ-CP', title: 'Nghị định sửa đổi Nghị định số 1/2018/NĐ-CP' },
      same: { number: '3/2022/NĐ-CP', title: 'Nghị định sửa đổi Nghị định 1/2018/NĐ-CP và Nghị định 2/2020/NĐ-CP' },
      other: { number: '4/2022/NĐ-CP', title: 'Nghị định sửa đổi Nghị định 2/2020/NĐ-CP' },
    }),
  )
  await loadLegalDocs(true)
  // This is written after the cache was loaded. The expected list still begins with 0/2021/NĐ-CP,
  // so the new amendments have to join the stored value.
  backend.documents.update('legal_documents/law', { amendedBy: '0/2021/NĐ-CP', amendmentNotes: ['0/2021/NĐ-CP'] })
  await actions.noteAmendment('law', '3/2022/NĐ-CP, 4/2022/NĐ-CP')
  expect(backend.documents.get('legal_documents/law')).toMatchObject({
    amendedBy: '0/2021/NĐ-CP, 3/2022/NĐ-CP, 4/2022/NĐ-CP',
    amendmentNotes: ['0/2021/NĐ-CP', '3/2022/NĐ-CP', '4/2022/NĐ-CP'],
  })
  // The title of 3/2022/NĐ-CP names the parent too, so it is passed on; 4/2022/NĐ-CP names just
  // the law and is not. The '_cleared' mark gives way to the list.
  expect(backend.documents.get('legal_documents/parent')!.amendedBy).toBe('2/2020/NĐ-CP, 3/2022/NĐ-CP')
  expect(said()).toContain('Cập nhật luôn VB gốc: 1/2018/NĐ-CP')
})

test('a check asks group by group, goes on after a failure, and applies what it found', async () => {
  const backend = await withBackend(
    laws({
      ...Object.fromEntries(Array.from({ length: 6 }, (_, at) => [`v${at}`, { number: `1${at}/2020/NĐ-CP` }])),
      out: { number: '9/2010/NĐ-CP', status: 'expired', expiredDate: '2015-01-01' },
    }),
  )
  setCurrentUser('tester', { role: 'admin' })
  const shown: string[] = []
  const stop = scriptAnswers('kiemsoatvanban', ({ system = '', text = '' }) => {
    const { done, total } = updates.progress!
    shown.push(`${done}/${total}`)
    if (system.startsWith(EXPIRED_PROMPT)) return '[{"refIndex":1,"number":"9/2010/nđ-cp","actualStatus":"active"}]'
    // Six laws in force make a group of five and a group of one. A fifth entry marks the full
    // group, whose answer holds no JSON, so its five laws end up unanswered.
    if (system !== IN_FORCE_PROMPT || text.includes('\n5. ')) return 'không rõ'
    const newDocs = [{ relation: 'thaythe', number: '7/2026/NĐ-CP', effectiveDate: '2026-02-01' }]
    return `Đây: ${JSON.stringify([{ refIndex: 1, newDocs }])}`
  })
  vi.spyOn(console, 'error').mockReturnValue()
  await checkLegalUpdates()
  stop()
  expect(shown).toEqual(['1/3', '2/3', '3/3'])
  // The two open changes are the coming end of the one law with a finding and the return of the
  // law marked as expired.
  expect([updates.findings.length, updates.unanswered.length, openChanges().length]).toEqual([1, 5, 2])

  // Not awaited yet: it waits for the dialog that `agree` confirms, so awaiting it first would
  // hang.
  const applied = applyAllUpdates()
  await agree()
  await applied
  const { id } = updates.findings[0]!.doc
  // The replacement begins on 1 February, after the test's day, so the end is noted while the
  // status stays active.
  expect(backend.documents.get(`legal_documents/${id}`)).toMatchObject({
    status: 'active',
    expiredDate: '2026-02-01',
    replacedBy: '7/2026/NĐ-CP',
  })
  expect(backend.documents.get('legal_documents/out')).not.toHaveProperty('expiredDate')
  expect(openChanges()).toEqual([])
})

test('a law is looked up and added once', async () => {
  await withBackend(laws({ a: { number: '1/2020/NĐ-CP' } }))
  await loadLegalDocs(true)
  let asked = 0
  const stop = scriptAnswers('kiemsoatvanban', ({ text = '' }) => {
    asked++
    // 13/2020/NĐ-CP ends with the number asked for, so a plain search for the text inside it would
    // wrongly accept this answer.
    if (text.startsWith('3/')) return '{"number":"13/2020/NĐ-CP","title":"Mười ba"}'
    return text.startsWith('2/') ? 'Có: {"number":"2/2020/NĐ-CP","title":"Hai","type":"nghidinh"}' : '{}'
  })
  await quickAddDoc('1/2020/nđ-cp')
  expect([asked, said()]).toEqual([0, expect.stringContaining('VB số "1/2020/nđ-cp" đã có trong CSDL')])
  await quickAddDoc('2/2020/NĐ-CP')
  expect(page.legalDocsCache.find(({ title }) => title === 'Hai')).toMatchObject({ type: 'nghidinh', status: 'active' })
  expect(await quickAddDoc('3/2020/NĐ-CP'), 'the AI told of another law').toBe(false)
  await quickAddDoc('4/2020/NĐ-CP')
  expect(said()).toContain('Không tra cứu được thông tin')
  stop()
})
