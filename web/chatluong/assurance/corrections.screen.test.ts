/*
 * Checks the rules for corrective actions, from plain numbering up to the open form. Most tests
 * start a backend with documents of their own, load the books, and then change documents directly
 * to play a colleague whose work the page has not yet seen. What counts afterwards is the stored
 * document as much as the loaded row. The tests share the signed-in user set below, and within a
 * test the steps build on one another, so their order matters.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { cutNetwork, networkReturns, withBackend } from '#backend/testing'
import { AUDIT_ROUNDS, EVALUATIONS } from '#records/laboratory-assurance'
import { ISO_NCRS, OLDER_CORRECTIONS } from '#records/shared-register'
import { lackingOf, nextSheetNumber } from '#chatluong/assurance/core/corrections-rules'
import { db, disableNetwork } from '#utils/db'
import { modules } from '#utils/modules'
import { audits, corrections, evaluations } from './assurance-books'
import { openCAR } from './correction-form'
import { addCorrection, nextCorrectionNumber, changeCorrection, raiseFromEvaluation } from './corrections'

/**
 * Kept so that the user set for these tests can be put back at the end.
 */
const before = modules.currentUser
beforeAll(() => void (modules.currentUser = { id: 'tester', role: 'admin' } as typeof modules.currentUser))
afterAll(() => void (modules.currentUser = before))

test('numbers count by kind and year, whatever unit stands behind them', () => {
  const sheets = ['HĐKP-2025-012/KN', 'HĐKP-2025-003', 'HĐKP-2024-040', 'SC-2025-999', 'HĐKP-2025-x', ''].map(
    (carCode) => ({ carCode }),
  )
  // The highest number of the kind and year is 012, its unit '/KN' notwithstanding, so 013 follows
  // and gets the unit that was passed in. The ending 'x' and the empty number count for nothing.
  expect(nextSheetNumber('yhk', 2025, sheets, '/QLCL')).toBe('HĐKP-2025-013/QLCL')
  // The sheets of 2025 and 2024 do not matter for 2026, which starts at 001.
  expect(nextSheetNumber('yhk', 2026, sheets)).toBe('HĐKP-2026-001')
  // Three digits are the least, not the limit: 999 is followed by 1000.
  expect(nextSheetNumber('suachua', 2025, sheets)).toBe('SC-2025-1000')
})

test('a request that is closed names what an auditor would miss', () => {
  const sheet = { carCode: 'HĐKP-2025-001', rootCauseAnalysis: 'Máy cũ' }
  // The cause is given, so only the measure and the evidence are named. In the next line
  // actionsText counts as the measure.
  expect(lackingOf(sheet)).toBe('biện pháp, bằng chứng hoàn thành')
  expect(lackingOf({ ...sheet, actionsText: 'Thay máy', evidence: 'Biên bản' })).toBe('')
})

test('sheets live in the shared register: moved once, changed in parts, closed by their signed copy', async () => {
  // The marks by which a record in the shared register is known as a sheet of the laboratory.
  const lab = { domain: 'lab17025', labKind: 'car', standard: '17025' }
  const { documents } = await withBackend({
    [`${OLDER_CORRECTIONS}/old`]: { carCode: 'HĐKP-2024-001', issueDescription: 'Cũ', status: 'in_progress' },
    [`${OLDER_CORRECTIONS}/gone`]: { carCode: 'HĐKP-2024-002', migratedToIsoNCRs: true },
    [`${ISO_NCRS}/a`]: {
      ...lab,
      carCode: 'SC-2025-001',
      labStatus: 'submitted',
      status: 'verifying',
      description: 'X',
    },
    [`${EVALUATIONS}/e`]: { evalDate: '2025-03-07', indicator: 'ML', overallResult: 'fail', rows: [] },
  })
  const stored = (id: string) => documents.get(`${ISO_NCRS}/${id}`)
  await evaluations.load()
  await corrections.load()
  // The sheet flagged as migrated is not taken in a second time. For 'a' the row shows labStatus,
  // 'submitted', and not the register's own status, 'verifying'.
  expect(corrections.rows.map(({ id, status }) => [id, status])).toEqual([
    ['a', 'submitted'],
    ['old', 'in_progress'],
  ])
  // Loading has moved the sheet into the shared register, with its own state in labStatus and a
  // matching one in the register's status.
  expect(stored('old')).toMatchObject({
    ...lab,
    labStatus: 'in_progress',
    status: 'corrective_action',
    severity: 'major',
  })

  // The management system has gone on meanwhile.
  documents.update(`${ISO_NCRS}/a`, { description: 'Y', status: 'closed', effectiveness: 'tốt' })
  // The loaded row still says 'X'. Only the two named fields may be written, or 'Y' and the closed
  // status would be lost.
  await changeCorrection('a', { findingCode: 'KN-01', findingId: 'f' })
  expect(stored('a')).toMatchObject({ description: 'Y', status: 'closed', effectiveness: 'tốt', findingCode: 'KN-01' })

  await raiseFromEvaluation('e')
  // The evaluation has been given the id of the sheet raised from it, which leads to the stored
  // document.
  const { correctiveActionId } = documents.get(`${EVALUATIONS}/e`) as { correctiveActionId: string }
  expect(stored(correctiveActionId)).toMatchObject({
    ...lab,
    source: 'PL4',
    sourceId: 'e',
    status: 'open',
    description: 'Phiên đánh giá tay nghề không đạt (ngày 07/03/2025)',
  })

  documents.update(`${ISO_NCRS}/a`, { tepDaKy: [{ ten: 'ky.pdf', duong: 'x' }] }) // this page does not know yet
  // The page's own row has no signed copy, so the refusal must rest on the stored document.
  // Linking to a finding, in the next line, stays possible under the lock.
  await expect(changeCorrection('a', { issueDescription: 'Khác' })).rejects.toThrow()
  await changeCorrection('a', { findingCode: 'KN-02' })
  expect(stored('a')).toMatchObject({ findingCode: 'KN-02', description: 'Y' })

  documents.delete(`${ISO_NCRS}/old`)
  // A change to a deleted sheet has to fail and must not bring it back as a fragment.
  await expect(changeCorrection('old', { boPhan: 'Phòng' })).rejects.toThrow()
  expect(stored('old')).toBeFalsy()
  await corrections.load()
  expect(corrections.byId('old')).toBeUndefined()
})

test('what others have raised since the page was opened takes no second sheet and no second number', async () => {
  const { documents } = await withBackend({})
  await corrections.load()
  // The number is worked out before the colleague's sheet is stored, so both carry HĐKP-2025-001.
  const sheet = { carCode: nextCorrectionNumber('yhk', 2025), source: 'PT', sourceId: 'round', indicator: 'ML' }
  const stored = { domain: 'lab17025', labKind: 'car', ...sheet }
  documents.set(`${ISO_NCRS}/theirs`, stored)
  // Same source, sourceId and indicator mean the same matter: the error names the sheet that
  // exists already.
  await expect(addCorrection(sheet)).rejects.toThrow(sheet.carCode)
  // Another indicator is another matter, so this sheet is accepted, but under the next number,
  // 002.
  expect((await addCorrection({ ...sheet, indicator: 'PRI' })).carCode).toBe('HĐKP-2025-002')
  expect(documents.list(ISO_NCRS)).toHaveLength(2)

  // Two windows at the same moment, and a form that shows what the record has not as empty fields.
  const finding = { auditRoundId: 'r', findingId: 'f', carCode: nextCorrectionNumber('yhk', 2025) }
  // Both calls start before either has finished, and exactly one may win for the same finding.
  const both = await Promise.allSettled([addCorrection(finding), addCorrection(finding)])
  expect(both.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  // All three come with the number that is already taken, and each must still end up with a
  // different one.
  const sheets = await Promise.all(['CB', 'TRO', 'BH'].map((indicator) => addCorrection({ ...sheet, indicator })))
  expect(new Set(sheets.map(({ id }) => documents.get(`${ISO_NCRS}/${id}`)!.carCode)).size).toBe(3)

  const { id } = corrections.rows.find(({ findingId }) => findingId === 'f')!
  // Copied before the colleague writes, so it stands for what the form showed at opening.
  const shown = { ...corrections.byId(id)! }
  documents.update(`${ISO_NCRS}/${id}`, { rootCauseAnalysis: 'Mẫu lẫn', rootCause: 'Mẫu lẫn' })
  // The empty cause was not typed: the sheet had none when it was shown. Compared with shown, only
  // boPhan is a change, so the colleague's text survives.
  await corrections.save({ ...shown, rootCauseAnalysis: '', boPhan: 'Phòng' }, shown)
  expect(documents.get(`${ISO_NCRS}/${id}`)).toMatchObject({ rootCauseAnalysis: 'Mẫu lẫn', rootCause: 'Mẫu lẫn' })

  // Raised for the wrong finding, and put right: the first one gets a sheet of its own.
  await changeCorrection(id, { findingId: 'g' })
  // Finding 'f' has no sheet since the one above moved to 'g', so it can be raised again, while
  // 'g' is now taken.
  await addCorrection(finding)
  await expect(addCorrection({ ...finding, findingId: 'g' })).rejects.toThrow()
  expect(documents.get(`${ISO_NCRS}/${id}`)).toMatchObject({ findingId: 'g', rootCause: 'Mẫu lẫn' })
})

test('who wrote a sheet without a network hears which number it has, where a colleague was faster', async () => {
  const theirs = { domain: 'lab17025', labKind: 'car', carCode: 'HĐKP-2026-001', ncrCode: 'HĐKP-2026-001' }
  const { documents } = await withBackend()
  await corrections.load()
  cutNetwork()
  await disableNetwork(db)
  const sheet = { carCode: nextCorrectionNumber('yhk', 2026), issueDescription: 'Mẫu lẫn' }
  // The colleague's sheet is stored once the save has settled and before the network returns, so
  // the clash appears only when the waiting sheet is sent.
  const { entry, sent } = await corrections.save(sheet).finally(() => {
    documents.set(`${ISO_NCRS}/theirs`, theirs)
    return networkReturns()
  })
  expect(sent).toBe(false)
  // The new number comes after the connection is back, with no call to wait for, hence the
  // polling.
  await expect.poll(() => document.body.textContent).toContain('nay phiếu của bạn mang số HĐKP-2026-002')
  expect(corrections.byId(entry.id)).toMatchObject({ carCode: 'HĐKP-2026-002', ncrCode: 'HĐKP-2026-002' })
  expect(documents.get(`${ISO_NCRS}/theirs`)).toMatchObject(theirs)
})

test('an audit round that was chosen by mistake takes its number and its lead auditor back', async () => {
  // Two sheets that differ in one point: 'b' has a sourceId and 'a' has none. The last step
  // depends on it.
  await withBackend({
    [`${AUDIT_ROUNDS}/r`]: { loai: 'benngoai', nam: 2025, dot: 1, toChuc: 'Văn phòng Công nhận', phatHien: [] },
    [`${ISO_NCRS}/a`]: { domain: 'lab17025', labKind: 'car', carCode: 'HĐKP-2026-003', source: 'kph' },
    [`${ISO_NCRS}/b`]: { domain: 'lab17025', labKind: 'car', carCode: 'HĐKP-2026-004', source: 'kph', sourceId: 'k' },
  })
  await Promise.all([audits.load(), corrections.load()])
  openCAR('a')
  const field = (name: string) => document.querySelector<HTMLInputElement>(`#car${name}`)?.value
  const choose = (value: string) => {
    const select = document.querySelector<HTMLSelectElement>('#carNguon')!
    select.focus() // a field that is being typed in stays as it is
    select.value = value
    select.dispatchEvent(new Event('change', { bubbles: true }))
  }
  await expect.poll(() => field('Code')).toBe('HĐKP-2026-003')
  choose('dot:r')
  // The round is of 2025, so the proposal changes from 2026-003 to the first number of 2025, and
  // the organisation of the external round fills the lead auditor.
  await expect.poll(() => [field('Code'), field('TruongCGDG')]).toEqual(['HĐKP-2025-001', 'Văn phòng Công nhận'])
  choose('src:kph')
  // Going back restores the sheet's own number and empties the name that the round had brought.
  await expect.poll(() => [field('Code'), field('TruongCGDG')]).toEqual(['HĐKP-2026-003', ''])

  openCAR('b')
  await expect.poll(() => field('Code')).toBe('HĐKP-2026-004')
  choose('dot:r')
  // The sheet with a sourceId keeps its number when the round is chosen; only the lead auditor is
  // filled in.
  await expect.poll(() => [field('Code'), field('TruongCGDG')]).toEqual(['HĐKP-2026-004', 'Văn phòng Công nhận'])
})
