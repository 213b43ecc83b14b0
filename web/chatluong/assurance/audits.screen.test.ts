/*
 * Checks the rules for codes, doubles and merging on plain lists, then runs audits and their
 * sheets through QlclAssurance against a test backend. The last test is one story whose steps
 * build on each other: a sheet is raised, its code renewed, its finding exchanged, then it is
 * closed and both records are signed. What was written is checked in the stored documents, not in
 * the rows in memory. A step moved or left out there changes what the later ones find.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { AUDIT_ROUNDS, type AuditRound } from '#records/laboratory-assurance'
import { ISO_NCRS } from '#records/shared-register'
import { nextFindingCode, atLevel, isDoubleAudit, mergeFindings } from '#chatluong/assurance/core/audits-rules'
import { thisYear } from '#utils/dates'
import { modules } from '#utils/modules'
import { auditRegister } from './audits'
import { audits, corrections } from './assurance-books'
import './correction-form'
import { QlclAssurance } from './assurance-module'

const before = modules.currentUser
// Raising and saving ask for rights, so the tests run as an admin. afterAll puts the former user
// back and closes the forms, since both are state shared through the modules.
beforeAll(() => void (modules.currentUser = { id: 'tester', role: 'admin' } as typeof modules.currentUser))
afterAll(() => {
  modules.currentUser = before
  QlclAssurance.closeCAR()
  QlclAssurance.closeAudit()
})

const finding = (id: string, ma: string, mucDo: string) => ({
  id,
  ma,
  mucDo,
  dieuKhoan: '',
  boPhan: 'Phòng',
  moTa: `Việc ${id}`,
})
const round = { nam: 2025, dot: 1, loai: 'noibo', tenDot: '', toChuc: '', phamVi: '' } as const

test('codes are given once, and follow the level until they stand on a sheet', () => {
  // The next number follows the highest, not the first gap: NC1-01 and NC1-03 give NC1-04. A
  // changed level renumbers, here to KN-02 after KN-01, unless the finding has a carId or a code
  // outside the pattern.
  const list = [finding('a', 'NC1-01', 'nc1'), finding('b', 'NC1-03', 'nc1'), finding('c', 'KN-01', 'kn')]
  expect(nextFindingCode(list, 'nc1')).toBe('NC1-04')
  expect(nextFindingCode(list, 'nc2')).toBe('NC2-01')
  expect(atLevel(list, list[0]!, 'kn').ma).toBe('KN-02')
  expect(atLevel(list, { ...list[0]!, carId: 'x' }, 'kn').ma).toBe('NC1-01')
  expect(atLevel(list, { ...list[0]!, ma: 'riêng' }, 'kn').ma).toBe('riêng')
})

test('outside assessments are told apart by name, internal audits by number', () => {
  const one = { ...round, phatHien: [] } as unknown as AuditRound
  const outside = { ...one, loai: 'benngoai', tenDot: 'Giám sát 1', id: 'x' } as AuditRound
  // Number 5 against 1 makes no difference: outside assessments of the same name are doubles,
  // whatever the case and the spaces around it.
  expect(isDoubleAudit([outside], { ...outside, id: 'y', dot: 5, tenDot: ' giám SÁT 1 ' })).toBe(true)
  expect(isDoubleAudit([{ ...one, id: 'x' }], { ...one, nam: 2026 })).toBe(false)
  expect(isDoubleAudit([{ ...one, id: 'x' }, outside], one)).toBe(true)
})

test("next year's first audit, planned in December, has the number 1", async () => {
  const nam = thisYear()
  await withBackend({ [`${AUDIT_ROUNDS}/r`]: { ...round, nam, phatHien: [] } })
  await audits.load()
  QlclAssurance.openAudit()
  // Round 1 of this year is stored, so the new one gets 2. The next year has none, and the number
  // falls back to 1 with the change of year.
  expect(auditRegister.row).toMatchObject({ nam, dot: 2 })
  QlclAssurance._adSet('nam', String(nam + 1))
  expect(auditRegister.row).toMatchObject({ nam: nam + 1, dot: 1 })
  QlclAssurance.closeAudit()
})

test('two people write findings at the same time', () => {
  const [a, b, c] = [finding('a', 'KN-01', 'kn'), finding('b', 'KN-02', 'kn'), finding('c', 'KN-03', 'kn')]
  const mine = [{ ...a, moTa: 'của tôi' }, finding('d', 'KN-04', 'kn')] // b was taken out
  const stored = [{ ...a, carId: 's' }, b, c]
  expect(mergeFindings([a, b], mine, stored)).toEqual([{ ...a, moTa: 'của tôi', carId: 's' }, c, mine[1]])
  expect(mergeFindings([a, b], [a], [a, { ...b, carId: 's' }])).toHaveLength(2) // somebody has raised a sheet for it
})

test('a finding and its sheet know each other, whichever of them is changed; signed rounds and sheets are locked', async () => {
  const { documents } = await withBackend({
    [`${AUDIT_ROUNDS}/r`]: { ...round, phatHien: [finding('a', 'NC1-01', 'nc1'), finding('b', 'NC2-01', 'nc2')] },
  })
  const stored = () => documents.get<AuditRound>(`${AUDIT_ROUNDS}/r`)!
  const links = () => stored().phatHien.map(({ carId }) => carId)
  await Promise.all([audits.load(), corrections.load()])

  QlclAssurance.openAudit('r')
  await QlclAssurance._adTaoHDKP(0)
  const { id } = corrections.rows[0]!
  const sheet = () => documents.get(`${ISO_NCRS}/${id}`)
  expect(links()).toEqual([id, undefined])
  expect(sheet()).toMatchObject({ ncrCode: 'HĐKP-2025-001', findingId: 'a', severity: 'major', source: 'audit_int' })

  // The new code reaches the sheet only with the save, through renewCodesOnSheets().
  QlclAssurance._adSetPH(0, 'ma', 'NC1-07')
  expect(await QlclAssurance.saveAudit()).toBe(true)
  expect(sheet()).toMatchObject({ findingCode: 'NC1-07', description: 'Việc a' })

  // From the sheet's side it goes to the other finding.
  QlclAssurance.openFix(id)
  const choice = await vi.waitUntil(() => document.querySelector<HTMLSelectElement>('#qaCARModal #carPhatHien'))
  await expect.poll(() => [...choice.options].map(({ value }) => value)).toEqual(['', 'a', 'b'])
  choice.value = 'b'
  choice.dispatchEvent(new Event('change'))
  expect(await QlclAssurance.saveCAR()).toBe(true)
  expect(links()).toEqual([undefined, id])
  expect(sheet()).toMatchObject({ findingCode: 'NC2-01', description: 'Việc b' })

  // Nobody closes it over what a colleague has written meanwhile.
  QlclAssurance.openCAR(id)
  const status = await vi.waitUntil(() => document.querySelector<HTMLSelectElement>('#carStatus'))
  // Written to the backend past the open form, like a colleague's save. The first save is refused
  // and brings the new text into the form; the second, made with it in view, goes through.
  documents.update(`${ISO_NCRS}/${id}`, { bienPhap: 'Lau cân' })
  status.value = 'closed'
  status.dispatchEvent(new Event('change'))
  expect(await QlclAssurance.saveCAR(true)).toBe(false)
  await expect.poll(() => document.querySelector<HTMLTextAreaElement>('#carBienPhap')!.value).toBe('Lau cân')
  expect(await QlclAssurance.saveCAR(true)).toBe(true)
  expect(sheet()).toMatchObject({ labStatus: 'closed', bienPhap: 'Lau cân' })

  // Both were signed elsewhere since this page was opened.
  const scan = [{ ten: 'ky.pdf', duong: 'x', url: '', co: 1, ngay: '' }]
  // The page still holds both as unsigned, so the refusal has to come from the stored state.
  documents.update(`${AUDIT_ROUNDS}/r`, { tepBanKy: scan })
  documents.update(`${ISO_NCRS}/${id}`, { tepDaKy: scan })
  QlclAssurance._adSet('phamVi', 'Khác')
  expect(await QlclAssurance.saveAudit()).toBe(false)
  QlclAssurance.openCAR(id)
  const issue = await vi.waitUntil(() => document.querySelector<HTMLTextAreaElement>('#carIssue'))
  issue.value = 'Khác'
  issue.dispatchEvent(new Event('change'))
  expect(await QlclAssurance.saveCAR()).toBe(false)
  expect(stored()).toMatchObject({ phamVi: '', tepBanKy: scan })
  expect(sheet()).toMatchObject({ description: 'Việc b', tepDaKy: scan })
  expect(auditRegister.row?.phamVi).toBe('Khác') // what was typed stays
})
