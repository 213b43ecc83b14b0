/*
 * Checks how records in a dossier act on the device they belong to, and how the forms for records,
 * plans and return checks treat edits. The storage tests seed a backend, pass certificates or
 * checks through changeRecord and then read the device back. Those on the forms work on plain
 * objects. Several tests are one long sequence in which each step builds on the state left by the
 * last, so their steps cannot be reordered. Where due dates or statuses depend on the day, the
 * clock is fixed first and given back when the test ends.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAB_ASSIGNMENTS, LAB_EQUIPMENT } from '#records/laboratory'
import { type DeviceRecord, EQUIPMENT_RECORDS, type LabDevice } from '#records/laboratory-devices'
import { TRASH_COLLECTION } from '#records/lab-trash'
import { setCurrentUser } from '#utils/current-user'
import { modules } from '#utils/modules'
import { batchesOf, chooseBatch, entryFromRecord, newEntry, suggestDue, suggestResult } from './equipment-entry'
import { deviceConformity } from './core/devices'
import { mergedPlan, milestonesFrom, planDraft, enteredPlan } from './plan-editor'
import { changeRecord } from './equipment-records'
import { mergedChecks } from './return-checks'

/**
 * A calibration without a due date unless `more` says otherwise. Since `more` is spread last, it
 * can also turn the record into maintenance or a check by its `loai`.
 */
const certificate = (equipId: string, ngay: string, more: Partial<DeviceRecord> = {}) => ({
  equipId,
  loai: 'hieuchuan' as const,
  ngay,
  hanKeTiep: '',
  ...more,
})
/**
 * Shared by several plans as the part that calibration papers have to leave untouched.
 */
const baotri = { chuKy: 3, moc: '2026-01' }

// Tests run as an administrator unless they set another user themselves, and the user is cleared
// after each so that none carries over.
beforeEach(() => void setCurrentUser('tester', { role: 'admin', name: 'tester' }))
afterEach(() => void (modules.currentUser = null))

test('a paper that two devices read at the same moment is stored once', async () => {
  const backend = await withBackend({ [`${LAB_EQUIPMENT}/a`]: { code: 'A' } })
  const fields = certificate('a', '2026-05-20', { soGiay: 'HC-1' })
  // Both calls are started before either is awaited, so they really overlap. The name given as
  // `paper` becomes the id of the record, and so both arrive at the same one.
  const ids = await Promise.all([1, 2].map(() => changeRecord({ paper: 'giay_a_HC-1', fields })))
  expect(ids).toEqual(['giay_a_HC-1', 'giay_a_HC-1'])
  expect(backend.documents.list(EQUIPMENT_RECORDS)).toHaveLength(1)
})

test('the plans of devices follow their certificates, and only these', async () => {
  // The day lies between the certificates of May and the calibration planned for 2026-09-01, which
  // has to count as still to come.
  vi.setSystemTime(new Date('2026-06-01T03:00:00Z'))
  onTestFinished(() => void vi.useRealTimers())
  // The milestone 2026-02-01 with a cycle of 12 months gives the stored due date 2027-02-01,
  // though no certificate stands behind it.
  const byHand = { hieuchuan: { chuKy: 12, moc: '2026-02-01' }, baotri }
  const backend = await withBackend({
    [`${LAB_EQUIPMENT}/a`]: { code: 'A', status: 'calibration-due', plan: byHand, nextCalibDate: '2027-02-01' },
    [`${LAB_EQUIPMENT}/b`]: { code: 'B', plan: { baotri }, nextCalibDate: '' },
    [`${LAB_EQUIPMENT}/new`]: { code: 'N', plan: { hieuchuan: { chuKy: 12, moc: '2026-09-01' } } }, // planned
    [`${EQUIPMENT_RECORDS}/service`]: certificate('a', '2026-05-01', { loai: 'baotri' }),
  })
  const device = (id: string) => backend.documents.get(`${LAB_EQUIPMENT}/${id}`) as unknown as LabDevice

  // Removing a maintenance record makes the device be looked at again, yet there is no calibration
  // to go by, so the typed plan has to survive.
  await changeRecord({ id: 'service', fields: null })
  expect(device('a').plan).toEqual(byHand) // it was entered by hand and has no certificate

  // A certificate of 2024-05-20 is older than the milestone 2026-02-01, so it is filed without
  // moving the plan or the due date.
  await changeRecord({ fields: certificate('a', '2024-05-20') })
  expect(device('a')).toMatchObject({ plan: byHand, nextCalibDate: '2027-02-01' }) // the last one has not come yet

  // Twelve months from the actual day give 2027-05-28. The calibration done replaces the planned
  // milestone, although that one is later.
  await changeRecord({ fields: certificate('new', '2026-05-28') })
  expect(device('new')).toMatchObject({ calibDate: '2026-05-28', nextCalibDate: '2027-05-28' })

  // The certificate names 2027-05-19, one day short of twelve months. The expected due date is the
  // one named, while the cycle still comes out as 12.
  const fields = certificate('a', '2026-05-20', {
    hanKeTiep: '2027-05-19',
    uValue: 0.0003,
    reqValue: 0.0005,
    unit: 'g',
  })
  const id = await changeRecord({ fields })
  const calibrated = { calibDate: '2026-05-20', nextCalibDate: '2027-05-19', cycleMonths: 12 }
  expect(device('a')).toMatchObject({ ...calibrated, status: 'active', uValue: 0.0003, unit: 'g' })
  // Filed after the certificate of 2026 but older by its date: the date decides and not the order
  // of entry, so U stays 0.0003 and not 9.
  await changeRecord({ fields: certificate('a', '2025-05-20', { uValue: 9, unit: 'g' }) })
  expect(device('a')).toMatchObject({ ...calibrated, uValue: 0.0003 }) // an old certificate, entered late

  // Written straight to the backend, as if somebody else had ticked off a next step. Moving the
  // record to another device has to keep it.
  backend.documents.set(`${EQUIPMENT_RECORDS}/${id}`, { buocTiep: { tem: { by: 'u' } } }, { merge: true })
  // Moving the record acts on two devices. The receiving one gains a calibration in its plan
  // beside its maintenance.
  await changeRecord({ id, fields: { equipId: 'b' } })
  expect(device('b')).toMatchObject({ ...calibrated, plan: { baotri, hieuchuan: { chuKy: 12, moc: '2026-05-20' } } })
  // The losing device falls back on the older certificate: done 2025-05-20, due twelve months
  // later on 2026-05-20, with U = 9.
  expect(device('a')).toMatchObject({
    calibDate: '2025-05-20',
    nextCalibDate: '2026-05-20',
    uValue: 9,
    plan: { baotri },
  })
  expect(backend.documents.get(`${EQUIPMENT_RECORDS}/${id}`)).toMatchObject({ buocTiep: { tem: { by: 'u' } } })

  // That was the only certificate of this device, so its dates and cycle are emptied. The record
  // itself then refuses any further change.
  await changeRecord({ id, fields: null })
  expect(device('b')).toMatchObject({ plan: { baotri }, calibDate: '', nextCalibDate: '', cycleMonths: null })
  await expect(changeRecord({ id, fields: { noiDung: 'x' } })).rejects.toThrow('đã bị xoá')
})

test('a paper filed on the wrong device leaves it as the register had it, also by the hand of a tester', async () => {
  vi.setSystemTime(new Date('2026-12-29T03:00:00Z'))
  onTestFinished(() => void vi.useRealTimers())
  // The register is typed by hand and agrees with itself: 2026-10-10 plus 12 months is 2027-10-10.
  // No certificate is stored, so after a misfiled paper these values cannot be worked out from the
  // dossier and have to be restored.
  const plan = { hieuchuan: { chuKy: 12, moc: '2026-10-10' }, baotri }
  const typed = {
    plan,
    cycleMonths: 12,
    calibDate: '2026-10-10',
    nextCalibDate: '2027-10-10',
    controlType: 'hieuchuan',
  }
  // One device has figures and no verdict, the other a person's verdict and no figures, so that
  // both kinds of content are seen to come back.
  const [weighs, judged] = [{ uValue: 0.3, reqValue: 0.5, unit: 'mg' }, { conclusion: 'PH' }]
  const backend = await withBackend(
    {
      [`${LAB_EQUIPMENT}/a`]: { code: 'A', status: 'active', conclusion: 'auto', ...typed, ...weighs },
      [`${LAB_EQUIPMENT}/b`]: { code: 'B', status: 'active', ...typed, ...judged },
      [`${LAB_EQUIPMENT}/c`]: { code: 'C', status: 'active' },
      'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] },
      [`${LAB_ASSIGNMENTS}/t`]: { userId: 'tester', permissions: { canInput: true } },
    },
    { as: { role: 'user', department: 'lab' } },
  )
  // Replaces the administrator set before each test. The rights come from the seeded assignment,
  // which grants input only.
  setCurrentUser('tester', { role: 'user', name: 'tester' })
  const device = (id: string) => backend.documents.get(`${LAB_EQUIPMENT}/${id}`)
  const fields = certificate('a', '2026-12-20', {
    hanKeTiep: '2027-06-20',
    ketQua: 'Không đạt',
    uValue: 0.9,
    unit: 'mg',
  })
  // The wrong paper says everything differently: a due date of half a year, a failed result and U
  // = 0.9 in place of 0.3.
  const id = await changeRecord({ fields })
  expect(device('a')).toMatchObject({ khongDat: true, uValue: 0.9, nextCalibDate: '2027-06-20' })
  // The first device gets its typed values back and is no longer marked as failed. On the second,
  // the failure sets the person's PH back to 'auto'.
  await changeRecord({ id, fields: { equipId: 'b' } })
  expect(device('a')).toMatchObject({ ...typed, ...weighs, status: 'active', khongDat: false })
  expect(device('b')).toMatchObject({ conclusion: 'auto', khongDat: true })
  // Moved once more: the second device has its PH again, and U is null because it had none before
  // the paper came.
  await changeRecord({ id, fields: { equipId: 'c' } })
  expect(device('b')).toMatchObject({ ...typed, ...judged, status: 'active', uValue: null })
  // What a wrong paper had said does not come back with the right one that followed it.
  const right = await changeRecord({
    fields: certificate('c', '2026-12-21', { ketQua: 'Đạt', uValue: 0.2, unit: 'mg' }),
  })
  // The order matters: the right paper came while the wrong one was still on this device. Once
  // both are gone its dates have to be empty, not those of the wrong paper.
  await changeRecord({ id, fields: { equipId: 'a' } })
  await changeRecord({ id: right, fields: null })
  expect(device('c')).toMatchObject({ calibDate: '', nextCalibDate: '' })
})

test('a wrong paper takes its requirement along, whether an earlier paper or a person had said another', async () => {
  // Only the first device has an earlier paper that states the requirement 0.05. For the second it
  // stands in the register alone, since its paper gives just U and the unit.
  const weighs = { uValue: 0.02, reqValue: 0.05, unit: 'g' }
  const backend = await withBackend({
    [`${LAB_EQUIPMENT}/a`]: { code: 'A', ...weighs },
    [`${LAB_EQUIPMENT}/b`]: { code: 'B', ...weighs },
    [`${EQUIPMENT_RECORDS}/a`]: certificate('a', '2026-01-20', weighs),
    [`${EQUIPMENT_RECORDS}/b`]: certificate('b', '2026-01-20', { uValue: 0.02, unit: 'g' }),
  })
  for (const device of ['a', 'b']) {
    const wrong = certificate(device, '2026-05-20', { uValue: 0.1, reqValue: 0.5, unit: 'g' })
    // The inner call files the wrong paper and yields its id, with which the outer one removes it
    // again. U has to return from 0.1 to 0.02 and the requirement from 0.5 to 0.05.
    await changeRecord({ id: await changeRecord({ fields: wrong }), fields: null })
    expect(backend.documents.get(`${LAB_EQUIPMENT}/${device}`)).toMatchObject(weighs)
  }
})

test('a device that failed its calibration is unfit until a later certificate, or a person, says otherwise', async () => {
  vi.setSystemTime(new Date('2026-06-01T03:00:00Z'))
  onTestFinished(() => void vi.useRealTimers())
  // The plan has a cycle but no milestone yet, and a person has found the device fit.
  const stored = { code: 'TS-02', status: 'active', conclusion: 'PH', plan: { hieuchuan: { chuKy: 12, moc: '' } } }
  const backend = await withBackend({ [`${LAB_EQUIPMENT}/a`]: stored })
  const device = () => backend.documents.get(`${LAB_EQUIPMENT}/a`) as unknown as LabDevice
  const failed = certificate('a', '2026-05-20', { hanKeTiep: '2027-05-20', ketQua: 'Không đạt', soGiay: 'K1' })
  const id = await changeRecord({ fields: failed })
  // The status is 'calibration-due' although the certificate names a day almost a year ahead: the
  // failure counts and not the date. It also outweighs the PH stored earlier.
  expect(device()).toMatchObject({ status: 'calibration-due', khongDat: true })
  expect(deviceConformity(device())).toBe('KPH')
  // A second record of the same kind, day and number is refused. Without a number it cannot be
  // told from the first, so the number is asked for.
  await expect(changeRecord({ fields: failed })).rejects.toThrow('Hồ sơ đã có bản ghi ngày 20/05/2026, số K1')
  await expect(changeRecord({ fields: { ...failed, soGiay: '' } })).rejects.toThrow('nhập số của giấy đó')

  // Only the conclusion is written and the mark of the failure stays. A verdict given after the
  // failure wins over it, unlike the one given before.
  backend.documents.update(`${LAB_EQUIPMENT}/a`, { conclusion: 'PH' }) // with a correction it does for some tests
  expect(deviceConformity(device())).toBe('PH')
  await changeRecord({
    fields: certificate('a', '2026-05-30', { hanKeTiep: '2027-05-30', ketQua: 'Đạt', soGiay: 'K2' }),
  })
  expect(device()).toMatchObject({ status: 'active', khongDat: false, nextCalibDate: '2027-05-30' })

  // Evidence is never gone for good.
  await changeRecord({ id, fields: null })
  // The removed record is found in the trash under its original id.
  expect(backend.documents.list(TRASH_COLLECTION).map(({ data }) => data.originalId)).toEqual([id])
  // Three impossible papers: a day far in the future, a due date before the calibration itself,
  // and a due date some 36 years after it.
  const wrong = [
    { ngay: '2062-12-22' },
    { ngay: '2026-05-31', hanKeTiep: '2026-01-01' },
    { ngay: '2026-05-31', hanKeTiep: '2062-12-17' },
  ]
  for (const one of wrong) await expect(changeRecord({ fields: { ...failed, ...one } })).rejects.toThrow(/Ngày|Hạn/)
})

test('a device that failed the laboratory’s own check is unfit until a later check, a calibration, or a person says otherwise', async () => {
  vi.setSystemTime(new Date('2026-06-20T03:00:00Z'))
  onTestFinished(() => void vi.useRealTimers())
  const plan = { hieuchuan: { chuKy: 12, moc: '2026-05-01' } }
  const stored = { code: 'CB-01', status: 'active', conclusion: 'PH', plan, nextCalibDate: '2027-05-01' }
  // This failed check dates from before the milestone 2026-05-01, so the later calibration has
  // already settled it.
  const backend = await withBackend({
    [`${LAB_EQUIPMENT}/a`]: stored,
    [`${EQUIPMENT_RECORDS}/old`]: certificate('a', '2026-04-01', { loai: 'kiemtra', ketQua: 'Không đạt' }),
  })
  const device = () => backend.documents.get(`${LAB_EQUIPMENT}/a`) as unknown as LabDevice
  // Files the laboratory's own check, which may change the fitness of the device but not its plan
  // or due date.
  const check = (ngay: string, ketQua: 'Đạt' | 'Không đạt') =>
    changeRecord({ fields: certificate('a', ngay, { loai: 'kiemtra', ketQua }) })
  const fit = { status: 'active', plan, nextCalibDate: '2027-05-01' }
  await check('2026-06-01', 'Đạt')
  expect(device()).toMatchObject(fit) // what failed before the calibration is past
  // Now the failure is later than the calibration: the device becomes unfit while its plan stays
  // the same.
  await check('2026-06-10', 'Không đạt')
  expect(device()).toMatchObject({ plan, khongDat: true, status: 'calibration-due' })
  expect(deviceConformity(device())).toBe('KPH')
  await check('2026-06-12', 'Đạt')
  expect(device()).toMatchObject({ ...fit, khongDat: false })
  // A failure entered by mistake and then corrected in the same record has to clear the mark, just
  // as a later passed check does.
  const slip = await check('2026-06-13', 'Không đạt')
  await changeRecord({ id: slip, fields: { ketQua: 'Đạt' } })
  expect(device()).toMatchObject({ ...fit, khongDat: false })
  await check('2026-06-14', 'Không đạt')
  // A person judges the device after the failure of 2026-06-14. Maintenance on the next day says
  // nothing about fitness and must not undo that verdict.
  backend.documents.update(`${LAB_EQUIPMENT}/a`, { conclusion: 'PH' })
  await changeRecord({ fields: certificate('a', '2026-06-15', { loai: 'baotri' }) })
  expect(deviceConformity(device())).toBe('PH')
  // A fresh failure does undo the verdict, since it is news the person did not have.
  await check('2026-06-15', 'Không đạt')
  expect(deviceConformity(device())).toBe('KPH')
  // A passed calibration settles the failed check before it and brings its own due date.
  await changeRecord({ fields: certificate('a', '2026-06-16', { ketQua: 'Đạt', hanKeTiep: '2027-06-16' }) })
  expect(device()).toMatchObject({ status: 'active', khongDat: false, nextCalibDate: '2027-06-16' })
})

test('milestones in the form of a device follow its dossier, but never back', () => {
  const plan = planDraft({ hieuchuan: { chuKy: 12, moc: '2026-03-10' }, baotri: { chuKy: 6, moc: '2026-09' } })
  // The calibration is later than its milestone and moves it from 2026-03-10 to 2026-03-31. The
  // maintenance of April comes before the planned 2026-09 and must not pull that back.
  const records = [certificate('a', '2026-03-31'), certificate('a', '2026-04-02', { loai: 'baotri' })]
  milestonesFrom(plan, records as DeviceRecord[])
  expect(enteredPlan(plan)).toEqual({
    hieuchuan: { chuKy: 12, moc: '2026-03-31' },
    baotri: { chuKy: 6, moc: '2026-09' },
  })
})

test('a plan that is edited keeps what certificates have made of it meanwhile', () => {
  const plan = { hieuchuan: { chuKy: 12, moc: '2025-03-10' }, baotri: { chuKy: 6, moc: '2026-01' } }
  // Two separate drafts of the same plan: one stays as the form was opened, the other takes the
  // edits.
  const [before, draft] = [planDraft(plan), planDraft(plan)]
  // The dossier moves the calibration in the draft to 2025-03-31, which nobody typed. The only
  // edit by hand is the maintenance cycle on the next line.
  milestonesFrom(draft, [{ id: 'r', ...certificate('a', '2025-03-31') }])
  draft.rows.baotri.chuKy = 3
  // Meanwhile a newer certificate has set a cycle of 11 months and the milestone 2026-03-20. The
  // merge has to keep both and take just the maintenance cycle of 3 from the draft.
  const stored = { ...plan, hieuchuan: { chuKy: 11, moc: '2026-03-20' } }
  const merged = { ...stored, baotri: { chuKy: 3, moc: '2026-01' } }
  expect(mergedPlan(before, draft, stored)).toEqual(merged)
  // If nothing was stored meanwhile, the milestone found in the dossier goes through.
  expect(mergedPlan(before, draft, plan).hieuchuan).toEqual({ chuKy: 12, moc: '2025-03-31' })
  // Choosing another main work replaces the calibration altogether. The new one takes cycle and
  // milestone from the draft, 12 and 2025-03-31, and not from the stored calibration.
  draft.work = 'kiemdinh'
  expect(mergedPlan(before, draft, stored)).toEqual({
    baotri: merged.baotri,
    kiemdinh: { chuKy: 12, moc: '2025-03-31' },
  })
})

test('the form of a record suggests, and leaves alone what was typed', () => {
  // The blanks around the number are there on purpose: the sheet number below has to come out
  // without them.
  const device: LabDevice = {
    id: 'a',
    maintNo: ' BT-05 ',
    plan: { hieuchuan: { chuKy: 6, moc: '2026-02-01' }, baotri: { chuKy: 6, moc: '2026-03' } },
    uValue: 0.2,
    reqValue: 0.3,
    unit: 'mg',
  }
  // There is no calibration date to start from, so the day is today and six months on is
  // 2027-03-10. U = 0.2 is within 0.3, hence 'Đạt'.
  const calibration = newEntry(device, 'hieuchuan', '2026-09-10')
  expect(calibration).toMatchObject({ ngay: '2026-09-10', hanKeTiep: '2027-03-10', ketQua: 'Đạt' })
  // A calibration date after today is only planned, so neither it nor its due date may be put into
  // a record of work that has been done.
  const planned = { ...device, calibDate: '2026-11-01', nextCalibDate: '2027-05-01' }
  expect(newEntry(planned, 'hieuchuan', '2026-09-10')).toMatchObject({ ngay: '2026-09-10', hanKeTiep: '2027-03-10' })
  // Six months after 31 August would be 31 February, so the due date falls on the last day of that
  // month, the 28th.
  calibration.ngay = '2026-08-31'
  suggestDue(calibration, device, 'hieuchuan')
  expect(calibration.hanKeTiep).toBe('2027-02-28')
  calibration.uValue = 0.4
  suggestResult(calibration, device, 'hieuchuan')
  expect(calibration.ketQua).toBe('Không đạt')
  // Corrected: what followed from a slip follows the right figure, what somebody chose stays.
  const slip = { id: 's', ...certificate('a', '2026-08-31', { uValue: 0.4, reqValue: 0.3, unit: 'mg' }) }
  // In the first row the due date and result are just what the form would suggest for the slip, so
  // both follow the correction. In the second both differ from the suggestion and stay, even with
  // U = 0.5 above 0.3.
  for (const [hanKeTiep, ketQua, uValue, after] of [
    ['2027-02-28', 'Không đạt', 0.04, ['2027-01-31', 'Đạt']],
    ['2026-12-01', 'Đạt', 0.5, ['2026-12-01', 'Đạt']],
  ] as const) {
    // What counts as typed is settled here, from the figures as stored. The correction therefore
    // has to come after this call.
    const entry = entryFromRecord({ ...slip, hanKeTiep, ketQua }, device)
    Object.assign(entry, { ngay: '2026-07-31', uValue })
    suggestDue(entry, device, 'hieuchuan')
    suggestResult(entry, device, 'hieuchuan')
    expect([entry.hanKeTiep, entry.ketQua]).toEqual(after)
  }

  const records = [{ id: 'r', ...certificate('a', '2026-03-04', { loai: 'baotri' }) }]
  // A cycle of 6 months from March gives March and September. The record of 2026-03-04 closes
  // March for the whole month.
  expect(batchesOf(device, 'baotri', records, 2026)).toEqual([
    { value: '2026-03', disabled: true, label: 'Tháng 3/2026 — đã có hồ sơ' },
    { value: '2026-09', disabled: false, label: 'Tháng 9/2026' },
  ])
  // September is the second planned month of the year, which gives the 02 in the sheet number.
  const service = { ...newEntry(device, 'baotri', '2026-09-10'), dot: '2026-09' }
  chooseBatch(service, device, 'baotri', '2026-09-10')
  expect(service).toMatchObject({ ngay: '2026-09-10', soGiay: 'BT-05/02/2026' })
  Object.assign(service, { dot: '2026-03', soGiay: 'số gõ tay' })
  // The day was in September and March has already passed, so it falls back to the first of the
  // chosen month. The number typed by hand is kept, because only an empty one is filled in.
  chooseBatch(service, device, 'baotri', '2026-09-10')
  expect(service).toMatchObject({ ngay: '2026-03-01', soGiay: 'số gõ tay' })
  // The day already lies in the chosen month and stays, though today is in the next year. The year
  // in the sheet number comes from the planned month and not from today.
  const lastYears = { ...service, ngay: '2026-09-30', dot: '2026-09', soGiay: '' }
  chooseBatch(lastYears, device, 'baotri', '2027-01-02')
  expect(lastYears).toMatchObject({ ngay: '2026-09-30', soGiay: 'BT-05/02/2026' })
})

test('checks that others have added meanwhile stay', () => {
  const check = (noiDung: string) => ({
    ngay: '',
    lyDo: 'sauhc',
    noiDung,
    ketQua: 'dat',
    nguoiKiemTra: '',
    nguoiChoPhep: '',
  })
  const [old, gone, theirs] = ['cũ', 'bỏ', 'của người khác'].map(check)
  // `before` is what the form was opened with and `rows` what it holds now: the first check is
  // reworded, the second is gone and a new one is added. The check that others stored meanwhile is
  // in neither and comes last.
  const mine = { before: [old!, gone!], rows: [check('cũ, sửa lại'), check('mới')] }
  expect(mergedChecks(mine, [old!, gone!, theirs!]).map(({ noiDung }) => noiDung)).toEqual([
    'cũ, sửa lại',
    'mới',
    'của người khác',
  ])
  // Each corrects another one.
  const [first, second] = [check('một'), { ...check('hai'), lyDo: 'sausua' }]
  // The person changes the result of the first check while somebody else fills in a name on the
  // second. Each check keeps the one change made to it.
  const corrected = { before: [first, second], rows: [{ ...first, ketQua: 'khongdat' }, second] }
  expect(mergedChecks(corrected, [first, { ...second, nguoiChoPhep: 'Hiền' }])).toEqual([
    { ...first, ketQua: 'khongdat' },
    { ...second, nguoiChoPhep: 'Hiền' },
  ])
})
