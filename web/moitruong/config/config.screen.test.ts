/*
 * Checks how the settings are read from typed fields and how they are saved. The first test calls
 * the pure functions with typed text and compares what they return. The second runs against a
 * backend made for tests: it loads the settings, changes the stored documents behind the page's
 * back, saves, and looks at what is stored. Its steps build on each other, since they share the
 * documents and `page.judge`.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { type AuditEntry, ENV_CONFIG, type Recipients, type StoredThresholds } from '#records/environment'
import { judgeBy, oddLimits, standardOf } from '#moitruong/core/limits'
import { daysOf } from '#moitruong/dashboard/dashboard'
import { page } from '#moitruong/page'
import { readLimits } from './limits'
import { writeAudit } from './log'
import { addresses } from './recipients'
import { loadConfigData, save } from './store'

test('what the fields of the limits say', () => {
  // The general level is filled in beforehand, so a case names just the fields it is about.
  const said = (typed: Record<string, string>) => readLimits({ pre: '85', ...typed })
  // 45 is below 50 and 100 above 99; both are named in one message, while 70 for pH passes.
  expect(said({ 'COD pre': '45', 'TSS pre': '100', 'pH pre': '70' })).toEqual({
    wrong: 'Cảnh báo sớm phải từ 50 đến 99% (hoặc để trống): COD, TSS',
  })
  expect(said({ 'COD max': 'nhiều' })).toHaveProperty('wrong')
  // An empty general level becomes 85%.
  expect(said({ pre: '' })).toMatchObject({ sent: { preAlarmPct: 0.85 } })
  // Never another value than the typed one: nobody would be warned.
  const wrong: Record<string, string>[] = [
    { pre: '100' },
    { Kq: 'O,9' },
    { 'COD max': '-75' },
    { 'pH min': '6', 'pH max': '5' },
  ]
  for (const typed of wrong) expect(said(typed)).toHaveProperty('wrong')
  // Decimal commas are read, an empty coefficient counts as 1, and empty limits as null.
  expect(said({ Kq: '', Kf: '1,1', 'COD max': '', 'pH min': '5,5', 'pH pre': '70' })).toMatchObject({
    sent: { coef: { Kq: 1, Kf: 1.1 }, COD: { min: null, max: null, pre: null }, pH: { min: 5.5, pre: 0.7 } },
  })
  // A factory may have limits of its own: what is far from the regulation's is asked about.
  const usual = { COD: { min: null, max: 75 }, pH: { min: 6, max: 9 }, TSS: { max: 50 }, NH4: { max: 5 } }
  const limits = { ...usual, Color: { max: 50 }, Temp: { max: 40 } } as StoredThresholds
  expect(oddLimits(limits)).toEqual([])
  // 750 is ten times the usual 75, and 9 lies outside 0.6 to 1.3.
  expect(oddLimits({ ...limits, coef: { Kq: 9, Kf: 1 }, COD: { min: null, max: 750, pre: null } })).toEqual([
    'COD: giới hạn trên 750, QCVN là 75',
    'Hệ số Kq là 9, QCVN từ 0,6 đến 1,3',
  ])
  // Line breaks and semicolons both separate addresses, and a repeated one is kept once.
  expect(addresses('a@b.vn\nc@d.vn; a@b.vn')).toEqual(['a@b.vn', 'c@d.vn'])
  // Held between 1 and 60, with 7 for an empty field.
  expect(['0', '100', '', '12'].map(daysOf)).toEqual([1, 60, 7, 12])
})

test('two administrators keep each other’s changes, and the log its last 200 entries', async () => {
  // Numbered 0 to 199, so it shows later which entry was dropped.
  const entries = Array.from({ length: 200 }, (_, ts) => ({ ts, user: '', action: '', detail: '' }))
  const { documents } = await withBackend({
    'envConfig/thresholds': { coef: { Kq: 0.9 }, COD: { min: null, max: 75, pre: null }, khac: 1 },
    'envConfig/alertRecipients': { emails: ['a@x.vn'], byStation: { cu: ['c@x.vn'] } },
    'envConfig/auditLog': { entries },
  })
  await loadConfigData()
  // The stored 75 times the Kq of 0.9.
  expect(page.judge.THRESHOLDS.COD!.max).toBe(67.5)
  const shown: StoredThresholds = { coef: { Kq: 0.9, Kf: 1 }, COD: { min: null, max: 75, pre: null } }
  documents.update(`${ENV_CONFIG}/thresholds`, { 'COD.max': 60, preAlarmPct: 0.7 }) // meanwhile, elsewhere
  // Of `shown`, just the early warning of COD differs. The limit of 60 set elsewhere must
  // therefore survive, though 75 is sent.
  const saving = save('thresholds', shown, { ...shown, COD: { min: null, max: 75, pre: 0.8 } })
  const isVeiled = () => !!document.querySelector('.k-veil')
  // Looked at before the waiting, so the veil has to be there as soon as `save` is called.
  expect(isVeiled()).toBe(true) // the fields are filled anew by the answer
  await saving
  expect(isVeiled()).toBe(false)
  expect(documents.get('envConfig/thresholds')).toEqual({
    coef: { Kq: 0.9 },
    preAlarmPct: 0.7,
    COD: { min: null, max: 60, pre: 0.8 },
    khac: 1,
  })
  documents.update(`${ENV_CONFIG}/alertRecipients`, { emails: ['a@x.vn', 'b@x.vn'] })
  const sent = { emails: ['d@x.vn'], enabled: false, byStation: { moi: [] } }
  await save<Recipients>('alertRecipients', { emails: ['a@x.vn'], enabled: true, byStation: {} }, sent)
  // The address that was shown and taken out is gone, the one added elsewhere stays beside the new
  // one, and the station `cu`, which was not shown, keeps its list.
  expect(documents.get('envConfig/alertRecipients')).toEqual({
    emails: ['b@x.vn', 'd@x.vn'],
    enabled: false,
    byStation: { cu: ['c@x.vn'], moi: [] },
  })
  // Loading replaced the page's shared judge; this puts back one built without stored settings.
  page.judge = judgeBy(standardOf(null))
  await writeAudit('Sửa', 'x')
  // 200 entries and a new one make 201, so the entry numbered 0 falls out.
  const log = documents.get<{ entries: AuditEntry[] }>('envConfig/auditLog')!.entries
  expect([log.length, log[0]!.ts, log.at(-1)!.detail]).toEqual([200, 1, 'x'])
})
