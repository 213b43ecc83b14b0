/*
 * Checks the rules of the IT console on plain objects, without a page or a store. The inventory of
 * a computer is turned into judgements on age, configuration, system support, licences and
 * programs; these feed the filters, figures and lists of the whole fleet. The expected values fix
 * the limits of each rule and what happens when data are missing. Most tests stand alone, but the
 * one on dates replaces the clock and has to put it back.
 */
import { expect, test, vi } from 'vitest'
import type { Licence, LicenceGroup, Signal } from '#records/it-assets'
import { instantOf } from '#utils/dates'
import { departmentGroups, matchByName } from './departments'
import { figures } from './figures'
import { byAge, byConfig, deptOptions, jump, NO_FILTERS, shownDevices, UNMAPPED } from './filters'
import { aggregate, byMove, isLinuxCandidate, linuxRow, softwareRows } from './fleet'
import { cpuFamily, biosYearOf, configInfo, cpuYear, machineAgeInfo, osSupport } from './hardware'
import { patchTime, judgedFields, watched } from './inventory'
import { classifyLicences, licenceChannel, itamCrackSignals, windowsEdition } from './licences'
import { layOut } from './paper'
import { installedApps, isSysApp } from './software'
import { activationOf, itamCrackVerdict } from './verdict'
import { keywordLines } from './watchlist'
import { merge } from '#utils/together/merge'

const GB = 2 ** 30

// Intel generations come from the model number: 1135 gives 11, 4770 gives 4, and the three digits
// of 380 give 1. AMD models are put on the same scale, so the 4650U counts as 10. A Ryzen without
// a model number still gets a generation but no year; names outside these families give 0 and 0.
test.each([
  ['Intel(R) Core(TM) i5-1135G7', 5, 11, 2020],
  ['i7-4770', 7, 4, 2013],
  ['i3-380M', 3, 1, 2010],
  ['i7-12700H', 7, 12, 2021],
  ['AMD Ryzen 5 PRO 4650U', 5, 10, 2020],
  ['AMD Ryzen AI 9 HX 370', 9, 14, 2024],
  ['AMD Ryzen 7', 7, 5, undefined],
  ['AMD Ryzen Threadripper', 1, 1, undefined],
  ['Intel(R) Celeron(R) N4020', 0, 0, undefined],
  ['Intel(R) Core(TM)2 Duo CPU E7500', 0, 0, undefined],
])('%s is of family %i, generation %i, year %s', (cpu, fam, gen, year) => {
  expect(cpuFamily(cpu)).toEqual({ fam, gen })
  expect(cpuYear(cpu)).toBe(year)
})

// Memory is rounded for the note but judged as it is: 3.6 GB reads as 4GB and is still too low. A
// Celeron is outdated even with 8 GB. With the processor unknown, 16 GB is judged by itself;
// without either there is no judgement.
test.each([
  [16, '', 'Tốt', '—'],
  [8, 'i5-1135G7', 'Tốt', '—'],
  [6, 'i5-1135G7', 'Đáp ứng', 'RAM 6GB'],
  [3.6, 'i5-1135G7', 'Lỗi thời', 'RAM 4GB (thấp)'],
  [0.5, 'i5-1135G7', 'Lỗi thời', 'RAM <1GB (thấp)'],
  [8, 'Intel(R) Celeron(R) N4020', 'Lỗi thời', 'CPU dòng phổ thông'],
  [16, 'Intel(R) Core(TM) Ultra 5 125U', 'Tốt', '—'],
  [16, 'Intel(R) Core(TM) 7 150U', 'Tốt', '—'],
  [0, '', 'Chưa đủ dữ liệu', 'Thiếu dữ liệu CPU/RAM'],
])('%s GB with "%s": %s, %s', (ram, cpu, label, note) => {
  expect(configInfo({ summary: { cpu, ramBytes: ram * GB } })).toMatchObject({ label, note })
})

test('age, years and dates', () => {
  // Only Date is replaced, so timers go on running. The moment is still 2026 in UTC but 2027 seven
  // hours ahead, which shows that years are counted by local time.
  vi.useFakeTimers({ now: new Date('2026-12-31T22:50:00Z'), toFake: ['Date'] }) // 05:50 on New Year's Day here
  // A BIOS year of 0 means unknown, so the processor's year is used: 2027 - 2013 = 14. Where the
  // BIOS year is known it goes first, as in the next line: 2027 - 2020 = 7.
  expect(machineAgeInfo({ summary: { biosYear: 0, cpu: 'i7-4770' } })).toEqual({ age: 14, src: 'CPU đời ~2013' })
  expect(machineAgeInfo({ summary: { biosYear: 2020, cpu: 'i7-4770' } })).toEqual({ age: 7, src: 'BIOS 2020' })
  expect(machineAgeInfo({})).toEqual({ src: '' })
  const years = ['12/20/1999', '20270101', '20280101', '08/15/2019', ''].map((release_date) =>
    biosYearOf({ hardware: { bios: { release_date } } }),
  )
  // 1999 is too early and 2028 lies in the future, so both give 0; 2027 is the current year and
  // counts.
  expect(years).toEqual([0, 2027, 0, 2019, 0])
  const march = instantOf('2024-03-07')!.getTime()
  // With slashes the month comes first, so 3/7 is 7 March, the same day as 20240307. Words, empty
  // text and impossible dates give 0.
  expect(['3/7/2024', ' 20240307 ', 'soon', '', '13/45/2024'].map(patchTime)).toEqual([march, march, 0, 0, 0])
  // Without this the tests that follow would run on the replaced date.
  vi.useRealTimers()
})

// The build may be a number or text, also with a revision after the dot. Windows 11 without a
// build and server editions get no label and do not count as out of support.
test.each([
  ['Microsoft Windows 8.1 Pro', '9600', true, 'HĐH rất cũ — hết hỗ trợ'],
  ['Windows 10 Pro', '19045', true, 'Windows 10 — hết hỗ trợ (14/10/2025)'],
  ['Windows 11 Pro', 22631, true, 'Windows 11 phiên bản cũ — hết hỗ trợ'],
  ['Windows 11 Pro', '26100.2605', false, 'Windows 11 (được hỗ trợ)'],
  ['Windows 11 Pro', undefined, false, ''],
  ['Windows Server 2019', '17763', false, ''],
])('%s, build %s', (osName, osBuild, eol, label) => {
  expect(osSupport({ osName, osBuild })).toEqual({ eol, label })
})

/**
 * Activated unless a test says otherwise: status '1' stands for that. The partial key is cut from
 * the channel, so 'OEM:DM' gives 'OEM:D' below.
 */
const licence = (productKeyChannel: string, status = '1', name = 'Office 16'): Licence => ({
  name,
  productKeyChannel,
  status,
  partialKey: productKeyChannel.slice(0, 5),
})

test('licence channels and what they say together', () => {
  const channels = ['Volume:GVLK', 'Volume:MAK', 'Retail', 'OEM:DM', 'Subscription', 'Timebased'].map((one) =>
    licenceChannel(licence(one)),
  )
  expect(channels).toEqual(['kms', 'mak', 'retail', 'oem', 'subscription', 'unknown'])
  // An entry without a channel and the free OneNote both give '', unlike a channel that is not
  // recognised, which gives 'unknown'.
  expect([licenceChannel({}), licenceChannel(licence('Retail', '1', 'OneNoteFreeR'))]).toEqual(['', ''])
  const judge = (license: LicenceGroup) => classifyLicences(license)
  const kms = licence('Volume:GVLK')
  expect(judge({ office: [kms] })).toMatchObject({ officeSuspect: true, officeLicenseType: 'kms' })
  // The retail licence clears the suspicion and names the type even though its status is not '1'.
  expect(judge({ office: [kms, licence('Retail', '5')] })).toMatchObject({
    officeSuspect: false,
    officeLicenseType: 'retail',
  })
  // A volume licence that is not activated keeps its type but raises no suspicion.
  expect(judge({ windows: licence('Volume:GVLK', '0') })).toMatchObject({
    windowsSuspect: false,
    windowsLicenseType: 'kms',
    officeLicenseType: '',
  })
  // The free OneNote comes first in the list and is passed over, so the key is that of the OEM
  // licence.
  expect(judge({ office: [licence('Retail', '1', 'OneNoteFreeR'), licence('OEM:DM', '5')] }).officeKey).toBe('OEM:D')
})

test('signals, the verdict, and the agreement that explains some of them', () => {
  const [high, mid]: Signal[] = [
    { c: 'kms_win', s: 'high', t: '', vl: true },
    { c: 'x', s: 'mid', t: '' },
  ] as Signal[]
  // A high signal counts 3 and a middle one 1. From the cases shown, a sum of 1 is 'suspect' and 2
  // is already 'crack', so two middle signals weigh like a high one in the verdict.
  const verdicts = [[high!], [mid!, mid!], [mid!], []].map((signals) => {
    const { verdict, score } = itamCrackVerdict(signals, false)
    return `${verdict} ${score}`
  })
  expect(verdicts).toEqual(['crack 3', 'crack 2', 'suspect 1', 'clean 0'])
  const flagged = { summary: { windowsSuspect: true, officeSuspect: true } }
  // This summary has no list of signals, so the two flags stand in for them; the volume agreement
  // then explains both.
  expect([activationOf(flagged, false).verdict, activationOf(flagged, true).verdict]).toEqual(['crack', 'clean'])
  // A stored list goes before the flags, even when it is empty.
  expect(activationOf({ summary: { windowsSuspect: true, crackSignals: [] } }, false).verdict).toBe('clean')
  const names = ['ServerStandard', 'Core edition', 'CoreN edition', 'Professional', 'Windows 11 Pro for Workstations']
  expect(names.map(windowsEdition)).toEqual(['', 'home', 'home n', 'pro', 'pro workstation'])
  const groups = {
    license: { windows: licence('OEM:DM', '1', 'Windows(R), Core edition') },
    os: { os_version: { name: 'Microsoft Windows 11 Pro' } },
  }
  // The licence is for the Home edition while the system calls itself Pro; that mismatch alone
  // gives 'suspect'. The threat found by Defender below raises it to 'crack'.
  expect(itamCrackSignals(groups, {}).verdict).toBe('suspect')
  const threats = [{ name: 'HackTool:Win32/AutoKMS' }]
  expect(itamCrackSignals({ ...groups, defender: { threats } }, {}).verdict).toBe('crack')
})

test('programs that people installed, each once', () => {
  const programs = [
    { name: 'Zalo', version: '1' },
    { name: 'Python 3.12.4 Core Interpreter (64-bit)', version: '3.12' },
    { name: 'Python 3.12.4 Standard Library (64-bit)' },
    { name: 'Microsoft Office Home 2019 - en-us', publisher: 'Microsoft' },
    { name: '7-Zip (x64)' },
    { name: '7-Zip (x86)' },
    { name: 'Microsoft.WindowsStore' },
    { name: '{90160000-008C-0000-1000-0000000FF1CE}' },
    { name: 'Youtube', publisher: 'Google\\Chrome' },
    { name: 'osquery' },
    { name: 'Audio', publisher: 'Realtek Semiconductor Corp.' },
  ]
  // The parts of Python become one entry, the two builds of 7-Zip likewise, and the language is
  // cut from the Office name. Store packages, bare GUIDs, web apps of the browser, the osquery
  // agent and drivers are left out. The rest is sorted by name.
  expect(installedApps({ software: { programs } }).map(({ name }) => name)).toEqual([
    '7-Zip (x64)',
    'Microsoft Office Home 2019',
    'Python 3.12.4 (64-bit)',
    'Zalo',
  ])
  expect(isSysApp({ name: ' ' })).toBe(true)
})

test('the summary follows the inventory; without a watch list its hits stay', () => {
  const programs = [{ name: 'TeamViewer', version: '15' }, { name: 'AutoCAD' }, { name: 'DWG Viewer for AutoCAD' }]
  // Keywords are trimmed, matched whatever their case, and skipped when blank. The DWG viewer is
  // not reported although its name contains 'AutoCAD'.
  expect(watched(programs, [' TeamViewer ', '', 'autocad'])).toEqual(['TeamViewer 15', 'AutoCAD'])
  const groups = { software: { programs, patches: [{ installed_on: '3/7/2024' }, { installed_on: '20240401' }] } }
  // A list of blanks counts as no list: the result has no hits and no count, so what is stored
  // stays. The newer of the two patches is taken, though their dates are written differently.
  expect(judgedFields(groups, [' '])).toEqual({
    lastPatchTs: instantOf('2024-04-01')!.getTime(),
    patchCount: 2,
    biosYear: 0,
    crackSignals: [],
    crackScore: 0,
    crackVerdict: 'clean',
  })
  // A real list that matches nothing does give an empty result, which replaces earlier hits.
  expect(judgedFields(groups, ['zalo'])).toMatchObject({ watchHits: [], watchCount: 0 })
})

test('filters: departments on offer, ages, configurations, jumps', () => {
  const devices = [
    { displayName: 'A', departmentId: 'b', summary: { biosYear: 2000, ramBytes: GB } },
    { displayName: 'B', departmentId: 'x9', summary: { biosYear: 2999 } },
    { displayName: 'C', summary: {} },
  ]
  const name = (id: string) => ({ b: 'Phòng B' })[id] ?? id
  // The empty value stands for all departments. 'x9' is offered although it has no name, because a
  // computer carries it; the last entry is there for C, which has none.
  expect(deptOptions(devices, name).map(({ value }) => value)).toEqual(['', 'b', 'x9', UNMAPPED])
  expect(deptOptions([], name)).toHaveLength(1)
  const shown = (filters: typeof NO_FILTERS) =>
    shownDevices(devices, filters, { volume: false, label: () => '' })
      .map(({ displayName }) => displayName)
      .join('')
  const config = byConfig('old', 'Lỗi thời')
  // From 5 years with no upper limit. The configuration chosen before stays, while the search text
  // is cleared.
  const both = byAge({ ...config, q: 'zzz' }, 5, null, '5+')
  expect([both.q, both.cfg?.tier, byConfig('ok', '').age]).toEqual(['', 'old', null])
  // A is both old and weak. Null for both ages asks for those of unknown age: that is C, and not B
  // with its year 2999.
  expect([shown(both), shown(byAge(NO_FILTERS, null, null, '?')), shown({ ...NO_FILTERS, dept: UNMAPPED })]).toEqual([
    'A',
    'C',
    'C',
  ])
  // An unknown target leaves the status as it was and clears just the search.
  expect(jump({ ...both, status: 'eol', q: 'x' }, 'nonsense')).toMatchObject({ status: 'eol', q: '', cfg: config.cfg })
  expect(jump(both, 'crack').status).toBe('crack')
})

test('departments by factory, and computers matched by a name that one department alone has', () => {
  const departments = [
    { id: 'a', name: 'Phòng Kỹ thuật' },
    { id: 'b', name: 'Tổ tiếp nhận', factory: 'A2' },
    { id: 'c', tenDonVi: 'Tổ tiếp nhận', factory: 'A1' },
  ]
  // Departments without a factory come first under '(Khác)'; the factories follow in order,
  // although A2 is given before A1.
  expect(departmentGroups(departments, (code) => `Nhà máy ${code}`).map(({ label }) => label)).toEqual([
    '(Khác)',
    'Nhà máy A1',
    'Nhà máy A2',
  ])
  const devices = ['PHÒNG  KỸ THUẬT', 'tổ tiếp nhận', 'Chi nhánh'].map((department, at) => ({
    id: `${at}`,
    department,
  }))
  // Case and double spaces do not matter. The second name belongs to two departments, so it is
  // counted as ambiguous and not assigned; the third belongs to none.
  expect(matchByName(devices, departments)).toEqual({
    found: [{ id: '0', departmentId: 'a' }],
    ambiguous: 1,
    missing: 1,
  })
})

test('an empty fleet shows zeros; figures count what is known', () => {
  expect(figures([], false, () => '')).toMatchObject({ total: 0, online: 0, activated: 0, systems: [] })
  const fleet = [
    { summary: { windowsActivated: false, antivirus: 'Poor', diskTotalBytes: 100, diskFreeBytes: 9 } },
    { summary: { windowsActivated: true, antivirus: 'Good', officeLicenseType: '' } },
    {},
  ]
  const now = figures(fleet, false, () => '')
  expect(now.health.map(([, count]) => count)).toEqual([1, 1, 1, 1, 3, 0])
  // One of three is activated, hence 33 percent: the computer that says nothing about it still
  // counts in the total.
  expect([now.activated, now.departments]).toEqual([33, [['Chưa gán', 3]]])
})

test('the software of the fleet counts each computer once; a search does not narrow what there is', () => {
  const programs = [
    { name: 'Zalo ', version: '1' },
    { name: 'Zalo', version: '2' },
    { name: 'zalo' },
    { name: 'osquery' },
  ]
  const all = aggregate([
    { id: '1', label: 'A', programs },
    { id: '2', label: 'B', programs: programs.slice(0, 1) },
  ])
  const { rows, of } = softwareRows(all, false, 'ZAL')
  // The first computer lists 'Zalo' twice, once with a space at the end, and counts once. The
  // search ignores case, but names that differ in case stay separate rows.
  expect(rows.map(({ name, devices }) => `${name} ${devices.length}`)).toEqual(['Zalo 2', 'zalo 1'])
  // The total is 2 without system programs and 3 with osquery; it stays 2 even when the search
  // finds nothing.
  expect([of, softwareRows(all, true).of, softwareRows(all, false, 'nothing').of]).toEqual([2, 3, 2])
})

test('old computers without a licence may move to Linux, unless business software holds them', () => {
  const old = { summary: { biosYear: 2012, windowsSuspect: true } }
  // With a volume agreement the suspicion is explained, so there is no missing licence to move
  // away from.
  expect([isLinuxCandidate(old, false), isLinuxCandidate(old, true)]).toEqual([true, false])
  // The accounting program holds the first computer, which therefore sorts last. Where the
  // programs were not read the computer may still move, but `knownApps` says that this is not
  // certain.
  const rows = [linuxRow(old, [{ name: 'MISA SME.NET' }]), linuxRow(old, undefined), linuxRow(old, [])].sort(byMove)
  expect(rows.map(({ canMove, knownApps }) => [canMove, knownApps])).toEqual([
    [true, false],
    [true, true],
    [false, true],
  ])
})

test('the report keeps blocks whole, and its footer at the foot of the last page', () => {
  const tall = layOut([100, 546, 50], 30)
  // The second block is twice as high as the 273 a page holds, so it is halved to 93 by 273 and
  // takes page 2 alone. The footer of 30 ends where the page does: 12 + 273 - 30 = 255.
  expect(tall.places).toMatchObject([
    { page: 1, y: 12, width: 186 },
    { page: 2, y: 12, width: 93, height: 273 },
    { page: 3, y: 12 },
  ])
  expect([tall.footer, tall.pages]).toMatchObject([{ page: 3, y: 255 }, 3])
  // 250 + 30 is more than 273, so the footer moves to a page of its own.
  expect(layOut([250], 30).footer.page).toBe(2)
})

test('the watch list keeps what others added meanwhile', () => {
  expect(keywordLines(' zalo \n\n# ghi chú\nwinrar')).toEqual(['zalo', 'winrar'])
  // Compared with what was shown, a was removed and c added here; d came from somebody else and
  // stays.
  expect(merge({ shown: ['a', 'b'], mine: ['b', 'c'], stored: ['a', 'b', 'd'] })).toEqual(['b', 'd', 'c'])
})
