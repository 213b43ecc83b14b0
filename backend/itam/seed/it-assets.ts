// The computers of the sample company, some thirty, as their agents report them: old and new ones, licensed and not.
import { receiveReport, type Report } from '#backend/itam/functions/it-assets'
import type { Backend } from '#backend/services'
import {
  IT_CONFIG,
  IT_DEVICES,
  type ItAccess,
  type ItDevice,
  type ItSettings,
  type LicenceGroup,
  type OfficeData,
  type Program,
  type Threat,
} from '#records/it-assets'
import { PERSONNEL } from '#records/personnel'
import { addDays, instantOf, today } from '#utils/dates'
import { accounts, type SampleRecords } from '#backend/seed/index'

const HOUR = 3_600_000
/**
 * Memory is counted in binary gigabytes, so 16 becomes 17,179,869,184 bytes, whereas the disks in
 * `reportOf` are decimal, such as 512e9.
 */
const GB = 2 ** 30

/**
 * Only the description gets the underscore: 'OEM:DM' reads 'OEM_DM channel' there and keeps its
 * colon in `productKeyChannel`. The status is a string, and `reportOf` compares it with '1' to
 * tell whether Windows is activated; whatever is neither '1' nor '0' is worded 'Notification'.
 */
const windows = (channel: string, status = '1', edition = 'Professional') => ({
  name: `Windows(R), ${edition} edition`,
  description: `Windows(R) Operating System, ${channel.replace(':', '_')} channel`,
  productKeyChannel: channel,
  status,
  statusText: status === '1' ? 'Licensed' : status === '0' ? 'Unlicensed' : 'Notification',
  partialKey: channel === 'Retail' ? '3V66T' : channel === 'OEM:DM' ? 'QX7WJ' : 'T83GX',
})
/**
 * Built like the Windows entry, except that the channel goes into the description unaltered and a
 * status other than '1' or '0' is worded 'Grace'.
 */
const office = (name: string, channel: string, status = '1') => ({
  name: `Office 16, ${name} edition`,
  description: `Office 16, ${channel} channel`,
  productKeyChannel: channel,
  status,
  statusText: status === '1' ? 'Licensed' : status === '0' ? 'Unlicensed' : 'Grace',
  partialKey: name.length > 22 ? 'BTDRB' : '6MWKP',
})
/**
 * Stands beside a full edition in several groups and alone under 'oem none', whose Office list is
 * therefore not empty, as that of 'off none' is.
 */
const oneNote = office('Office16OneNoteFreeR_Bypass', 'Retail')
const retail = office('Office19HomeBusiness2019R_Retail', 'Retail')
/**
 * The one Office entry here with a status of its own: '5' is neither licensed nor unlicensed, so
 * its text becomes 'Grace'.
 */
const m365 = office('Office16O365BusinessR_Subscription', 'Subscription', '5')
const mak = office('Office21ProPlus2021VL_MAK_AE', 'Volume:MAK')
const kmsOffice = office('Office16ProPlusVL_KMS_Client', 'Volume:GVLK')

/** What Windows and Office licences a computer has. */
const licences: Record<string, LicenceGroup> = {
  'oem m365': { windows: windows('OEM:DM'), office: [m365, oneNote] },
  'oem retail': { windows: windows('OEM:DM'), office: [retail, oneNote] },
  'oem mak': { windows: windows('OEM:DM'), office: [mak] },
  'oem none': { windows: windows('OEM:DM'), office: [oneNote] },
  'oem home': { windows: windows('OEM:DM', '1', 'Core'), office: [retail] },
  'retail kms': { windows: windows('Retail'), office: [kmsOffice] },
  'retail both': { windows: windows('Retail'), office: [kmsOffice, retail] },
  'kms kms': { windows: windows('Volume:GVLK'), office: [kmsOffice] },
  'kms off': { windows: windows('Volume:GVLK', '0'), office: [retail] },
  'off none': { windows: windows('Retail', '0'), office: [] },
  server: { windows: windows('Volume:MAK', '1', 'ServerStandard'), office: [] },
}

/**
 * `reportOf` puts these before a computer's own programs, so a row with empty `apps` still reports
 * six.
 */
const everywhere: Program[] = [
  { name: 'Google Chrome', version: '143.0.7499.41', publisher: 'Google LLC' },
  { name: 'Microsoft Edge', version: '143.0.3650.66', publisher: 'Microsoft Corporation' },
  { name: 'Microsoft Visual C++ 2015-2022 Redistributable (x64)', version: '14.44.35211', publisher: 'Microsoft' },
  { name: 'Realtek Audio Driver', version: '6.0.9373.1', publisher: 'Realtek Semiconductor Corp.' },
  { name: '7-Zip 24.09 (x64)', version: '24.09', publisher: 'Igor Pavlov' },
  { name: 'UniKey 4.6', version: '4.6', publisher: 'Phạm Kim Long' },
]
/**
 * The keys are the words that a row lists in `apps`. They must not contain a space, because
 * `installed` splits that list at spaces. One word may bring several programs: 'accounts' adds
 * two, and 'python' two parts of the same version.
 */
const further: Record<string, Program[]> = {
  office: [{ name: 'Microsoft Office Home and Business 2019 - en-us', version: '16.0.19328', publisher: 'Microsoft' }],
  accounts: [
    { name: 'MISA SME.NET 2023', version: 'R12', publisher: 'MISA JSC' },
    { name: 'HTKK', version: '5.3.2', publisher: 'Tổng cục Thuế' },
  ],
  drawing: [{ name: 'AutoCAD 2018', version: '22.0', publisher: 'Autodesk' }],
  remote: [{ name: 'TeamViewer', version: '15.62', publisher: 'TeamViewer' }],
  archive: [{ name: 'WinRAR 6.24 (64-bit)', version: '6.24', publisher: 'win.rar GmbH' }],
  python: ['Core Interpreter', 'Standard Library'].map((part) => ({
    name: `Python 3.12.4 ${part} (64-bit)`,
    version: '3.12.4150.0',
    publisher: 'Python Software Foundation',
  })),
  tool: [{ name: 'KMSpico 10.2', version: '10.2', publisher: '' }],
  zalo: [{ name: 'Zalo', version: '25.11.2', publisher: 'VNG Corp.' }],
}

/**
 * The moment of detection is fixed text, while the other times of a report are reckoned from the
 * moment it is made. A row's threats are in both of its reports, the earlier one too.
 */
const hackTool: Threat = { name: 'HackTool:Win32/AutoKMS', severityId: 4, statusId: 3, detectedAt: '20261104083012' }
const trojan: Threat = { name: 'Trojan:Win32/Wacatac.B!ml', severityId: 5, statusId: 1, detectedAt: '20261218140501' }

/**
 * Looked up by the `system` of a row. The bare numbers are string keys as well, so '11' finds the
 * first entry. 'server' and '7' are more than labels: `reportOf` leaves out the Defender group for
 * exactly '7'.
 */
const systems: Record<string, [name: string, build: string]> = {
  11: ['Microsoft Windows 11 Pro', '26100.2605'],
  '11 home': ['Microsoft Windows 11 Home', '26200'],
  '11 23H2': ['Microsoft Windows 11 Pro', '22631'],
  10: ['Microsoft Windows 10 Pro', '19045'],
  7: ['Microsoft Windows 7 Professional', '7601'],
  server: ['Microsoft Windows Server 2019 Standard', '17763'],
}

/**
 * What sets a computer apart from the ordinary one. A field left out takes its default where it is
 * read: `seen` 1 in `sample`; `patched` 20, `free` 0.45, `antivirus` 'Good' and no threats in
 * `reportOf`.
 */
interface Computer {
  /** Hours since the last report. */
  seen?: number
  /** Days since the newest update; null: none installed. */
  patched?: number | null
  /** Share of the disk that is free. */
  free?: number
  /**
   * Reported within the Defender group, so on a row with system '7' they would not appear.
   */
  threats?: Threat[]
  antivirus?: string
  /** As the agent was told; the staff have not assigned a department yet. */
  unassigned?: string
  /** Came with the last report. */
  fresh?: string
  /**
   * Nobody is logged in when the computer reports.
   */
  idle?: true
}

/**
 * Read by position in `reportOf` and `sample`, so a new column belongs at the end or both must
 * follow. An empty name means that the office has recorded nothing about the computer, and a
 * `bios` of 0 that no release date is reported. `system` and `licence` must be keys of `systems`
 * and `licences`; `apps` holds keys of `further`, separated by spaces.
 */
type Row = [
  name: string,
  place: string,
  machine: string,
  cpu: string,
  ram: number,
  bios: number,
  system: string,
  licence: string,
  apps: string,
  more?: Computer,
]

/**
 * The position of a row gives the computer its id, host name, user and network address, so a row
 * put in between renumbers all that follow. There are 29 rows, ending at mau-may-29; one more
 * would take mau-may-30, which `sample` gives to a computer set up by hand.
 */
const rows: Row[] = [
  ['Kế toán trưởng', 'ke-toan', 'laptop', 'Intel(R) Core(TM) i7-1355U', 16, 2023, '11', 'oem m365', 'accounts zalo'],
  [
    'Kế toán 1',
    'ke-toan',
    'pc',
    'Intel(R) Core(TM) i5-10400 CPU @ 2.90GHz',
    8,
    2020,
    '11',
    'oem retail',
    'office accounts',
  ],
  [
    'Kế toán 2',
    'ke-toan',
    'pc',
    'Intel(R) Core(TM) i3-4160 CPU @ 3.60GHz',
    4,
    2014,
    '10',
    'kms kms',
    'accounts',
    { patched: 210 },
  ],
  [
    'Kế toán 3',
    'ke-toan',
    'pc',
    'Intel(R) Core(TM) i5-8400 CPU @ 2.80GHz',
    8,
    2018,
    '10',
    'retail both',
    'accounts archive',
  ],
  [
    'Văn thư',
    'hanh-chinh',
    'pc',
    'Intel(R) Core(TM) i5-12400',
    16,
    2022,
    '11',
    'oem m365',
    'zalo',
    { fresh: 'remote' },
  ],
  ['Lễ tân', 'hanh-chinh', 'pc', 'Intel(R) Celeron(R) N4020 CPU @ 1.10GHz', 4, 2021, '11 home', 'oem home', 'zalo'],
  [
    'Phòng họp lớn',
    'hanh-chinh',
    'pc',
    'Intel(R) Core(TM) i3-380M',
    2,
    0,
    '7',
    'off none',
    '',
    { idle: true, patched: null },
  ],
  ['Chánh văn phòng', 'hanh-chinh', 'laptop', 'AMD Ryzen AI 9 HX 370', 32, 2025, '11', 'oem m365', 'zalo python'],
  [
    'Kế hoạch 1',
    'ke-hoach',
    'pc',
    'Intel(R) Core(TM) i5-9400',
    8,
    2019,
    '11 23H2',
    'oem mak',
    'office',
    { free: 0.06 },
  ],
  ['Kế hoạch 2', 'ke-hoach', 'laptop', 'AMD Ryzen 5 PRO 4650U', 16, 0, '11', 'oem none', 'zalo', { fresh: 'archive' }],
  [
    'Kế hoạch 3',
    'ke-hoach',
    'pc',
    'Intel(R) Core(TM)2 Duo CPU E7500',
    3.6,
    2009,
    '10',
    'kms kms',
    'tool',
    { threats: [hackTool] },
  ],
  ['Bản đồ 1', 'ky-thuat', 'pc', 'Intel(R) Core(TM) i7-12700H', 32, 2022, '11', 'oem m365', 'drawing python'],
  [
    'Bản đồ 2',
    'ky-thuat',
    'pc',
    'Intel(R) Core(TM) i7-4770 CPU @ 3.40GHz',
    16,
    2013,
    '10',
    'off none',
    'drawing',
    { patched: 95 },
  ],
  ['Kỹ thuật 1', 'ky-thuat', 'laptop', 'Intel(R) Core(TM) i5-1135G7', 8, 2021, '11', 'oem retail', 'office zalo'],
  ['Kỹ thuật 2', 'ky-thuat', 'pc', 'AMD Ryzen 5 3500U', 6, 2019, '10', 'retail kms', 'archive'],
  [
    'Phòng thí nghiệm 1',
    'chat-luong',
    'pc',
    'Intel(R) Core(TM) i5-7500',
    8,
    2017,
    '10',
    'off none',
    '',
    { patched: 130 },
  ],
  [
    'Phòng thí nghiệm 2',
    'chat-luong',
    'pc',
    'Intel(R) Core(TM) i3-2120',
    4,
    2011,
    '7',
    'off none',
    '',
    { antivirus: 'Poor' },
  ],
  ['Máy đo DRC', 'chat-luong', 'pc', 'Intel(R) Pentium(R) CPU G3220', 4, 2014, '10', 'kms off', '', { seen: 74 }],
  [
    'Trưởng phòng QLCL',
    'chat-luong',
    'laptop',
    'Intel(R) Core(TM) i5-1240P',
    16,
    2022,
    '11',
    'oem m365',
    'office zalo',
  ],
  ['Điều hành A1', 'nha-may', 'pc', 'Intel(R) Core(TM) i5-10500', 8, 2020, '11', 'oem retail', 'office'],
  [
    'Trạm cân A1',
    'nm-a1',
    'pc',
    'Intel(R) Core(TM) i3-8100',
    8,
    2018,
    '10',
    'oem none',
    'remote',
    { threats: [trojan] },
  ],
  ['Trạm cân A2', 'nm-a2', 'pc', 'Intel(R) Core(TM) i3-6100', 4, 2016, '10', 'off none', 'remote', { seen: 900 }],
  [
    'Điều hành A3',
    'nm-a3-dieu-hanh',
    'pc',
    'Intel(R) Core(TM) i5-6500',
    8,
    2016,
    '10',
    'off none',
    '',
    { antivirus: 'Snoozed' },
  ],
  ['Máy chủ chấm công', 'nha-may', 'pc', 'Intel(R) Xeon(R) E-2224', 16, 2020, 'server', 'server', ''],
  [
    'Đội Veloa',
    '',
    'laptop',
    'Intel(R) Core(TM) i5-8250U',
    8,
    2018,
    '11 23H2',
    'oem retail',
    'zalo',
    { unassigned: 'ĐỘI SẢN XUẤT VELOA' },
  ],
  ['', '', '', 'Intel(R) Core(TM) i3-10110U', 8, 2020, '11', 'oem home', '', { unassigned: 'Phòng  Kỹ thuật' }],
  [
    '',
    '',
    '',
    'Intel(R) Core(TM) i5-11400',
    8,
    2021,
    '11',
    'oem home',
    '',
    { unassigned: 'Tổ tiếp nhận', threats: [hackTool] },
  ],
  [
    '',
    '',
    '',
    'Intel(R) Core(TM) Ultra 5 125U',
    16,
    2024,
    '11',
    'oem m365',
    'zalo',
    { unassigned: 'Chi nhánh miền Trung' },
  ],
  [
    'Máy cá nhân của NV thời vụ',
    'ke-hoach',
    'laptop',
    'Intel(R) Core(TM) i5-520M',
    4,
    2010,
    '10',
    'kms kms',
    'archive',
  ],
]

/**
 * A word that `further` does not know adds nothing. That also covers empty `apps`, since splitting
 * '' yields one empty word. 'office accounts' gives three programs.
 */
const installed = (names: string) => names.split(' ').flatMap((name) => further[name] ?? [])

/**
 * Makes the whole report of one computer for the moment `now`, which may lie in the past. The same
 * row gives the same machine each time; only what depends on `now` or `apps` differs. The first
 * row, at 0, becomes mau-may-01 with the host name DV-101 and the user user1.
 */
function reportOf(row: Row, at: number, now: Date, apps = row[8]): Report {
  const [, , , cpu, ram, bios, system, licence, , more = {}] = row
  // Defaults replace only undefined, so a `patched` of null survives and goes on to mean that no
  // update is installed.
  const { patched = 20, free = 0.45, threats = [], antivirus = 'Good', unassigned, idle } = more
  // A misspelt system stops the seeding here, because undefined cannot be destructured.
  const [osName, osBuild] = systems[system]!
  const license = licences[licence]!
  // More than 8 GB of memory goes with the larger disk. The row with 8 GB and a `free` of 0.06 has
  // 14.4e9 of 240e9 bytes left.
  const disk = ram > 8 ? 512e9 : 240e9
  // Counted back from the day of the report, not from the present day, so an earlier report also
  // has an earlier newest update.
  const day = patched === null ? '' : addDays(today(now), -patched)
  // Month first and without leading zeros, which the unary plus removes: '2026-03-07' becomes
  // '3/7/2026'. With no update it comes out as '0/0/', but then the list of patches is empty and
  // it goes unused.
  const american = `${+day.slice(5, 7)}/${+day.slice(8)}/${day.slice(0, 4)}`
  const windowsHostname = `DV-${String(at + 101)}`
  // Any other word, such as 'Poor' or 'Snoozed', switches off every Defender protection below and
  // makes its signatures 12 and its last quick scan 40 days old.
  const good = antivirus === 'Good'
  // Summary and groups repeat the same facts and take them from the same variables, so that they
  // cannot contradict each other. `department` stays undefined unless the row is unassigned.
  return {
    deviceId: `mau-may-${String(at + 1).padStart(2, '0')}`,
    windowsHostname,
    department: unassigned,
    collectedAt: now.toISOString(),
    agentVersion: '1.4.2',
    summary: {
      cpu,
      ramBytes: ram * GB,
      osName,
      osBuild,
      antivirus,
      windowsActivated: license.windows?.status === '1',
      diskTotalBytes: disk,
      diskFreeBytes: Math.round(disk * free),
      loggedInUsers: idle ? [] : [`DORVAN\\user${at + 1}`],
      lastLoginTs: Math.round(+now / 1000) - 3 * 3600,
      uptimeSeconds: 3600 * (at + 2) + 1260,
    },
    groups: {
      software: {
        programs: [...everywhere, ...installed(apps)],
        patches: patched === null ? [] : [{ installed_on: american }, { installed_on: '3/7/2024' }],
      },
      hardware: {
        system_info: { hostname: windowsHostname, cpu_brand: cpu, physical_memory: ram * GB },
        disks: [{ device_id: 'C:', file_system: 'NTFS', size: disk, free_space: Math.round(disk * free) }],
        network: [{ interface: 'Ethernet', mac: `02:1a:4b:00:00:${String(at + 10)}` }],
        bios: bios ? { release_date: `${bios}0815` } : {},
      },
      os: { os_version: { name: osName, build: osBuild, arch: '64-bit' } },
      license,
      security: {
        security_center: { antivirus, firewall: 'Good', autoupdate: patched === null ? 'Poor' : 'Good' },
        security_products: [{ type: 'Antivirus', name: 'Windows Defender', state: good ? 'On' : 'Off' }],
      },
      ...(system !== '7' && {
        defender: {
          status: {
            realTimeProtectionEnabled: good,
            antivirusEnabled: good,
            behaviorMonitorEnabled: good,
            isTamperProtected: good,
            antivirusSignatureAge: good ? 1 : 12,
            quickScanAge: good ? 2 : 40,
            amRunningMode: 'Normal',
            antivirusSignatureVersion: '1.441.512.0',
          },
          threats,
        },
      }),
    },
  }
}

/**
 * Each must be a key of `accounts`, where `sample` looks up the name. The roles and departments
 * below are written for this one viewer alone; another would need a personnel entry of his own.
 */
const viewers = ['kiemnghiem']

/**
 * Fills the store in two ways. The settings and the reports go straight into `documents`, the
 * reports through `receiveReport` as if agents had sent them; what people enter is returned as
 * records for the caller. Both sides meet in the device id.
 */
export function sample({ documents }: Backend): SampleRecords {
  // Each watched word occurs, apart from upper and lower case, in the name of a program in
  // `further`, so the sample has something to find.
  const settings: ItSettings = {
    hasVolumeLicensing: false,
    watchlist: ['teamviewer', 'autocad', 'winrar', 'kmspico'],
    viewerUids: viewers,
    viewers: viewers.map((uid) => ({ uid, name: accounts[uid]!.hoTen, email: '' })),
    updatedAt: new Date(),
  }
  // Written before the loop, so the settings are already there when the first report is received.
  documents.set(`${IT_CONFIG}/main`, settings)
  // With `enabled` true the roles decide, so the viewer's scope takes effect: he reads only the
  // computers of chat-luong.
  const records: SampleRecords = {
    [`${IT_CONFIG}/access`]: { enabled: true, updatedAt: new Date(), updatedBy: 'admin' } satisfies ItAccess,
    [`${PERSONNEL}/kiemnghiem`]: {
      appRolesCache: { itam: { roles: ['can_bo'], scopes: { departments: ['chat-luong'] } } },
    },
    // Set up by hand; its agent has not reported yet.
    [`${IT_DEVICES}/mau-may-30`]: {
      displayName: 'Máy dự phòng',
      departmentId: 'hanh-chinh',
      location: 'Kho CNTT',
    } satisfies ItDevice,
  }
  for (const [at, row] of rows.entries()) {
    const [displayName, departmentId, machineType, , , , , , apps, { seen = 1, fresh } = {}] = row
    // A `seen` of 900 puts the last report 37.5 days back, one of 74 a little over three days.
    const last = new Date(Date.now() - seen * HOUR)
    // Twelve days before the day of the last report, so every computer has two reports to compare.
    const earlier = instantOf(addDays(today(last), -12))!
    // Without `fresh` this passes undefined, and `reportOf` falls back to the row's own list. With
    // 'zalo' and a fresh 'remote' it passes 'zalo remote', so TeamViewer is in the last report but
    // not in the earlier one.
    const now = reportOf(row, at, last, fresh && `${apps} ${fresh}`)
    // The older report goes in first, so that the newer one is the last received for this
    // computer.
    receiveReport(documents, reportOf(row, at, earlier), earlier)
    receiveReport(documents, now, last)
    // The name decides first; otherwise a known machine type means 'company', and an empty one
    // leaves the ownership empty too.
    const ownership = displayName.includes('cá nhân') ? 'personal' : machineType && 'company'
    // The three rows without a name get no office data and are known from their reports alone. A
    // named row may still lack a department, as the one with `unassigned` and an empty
    // `departmentId` does.
    if (displayName)
      records[`${IT_DEVICES}/${now.deviceId}`] = {
        displayName,
        departmentId,
        machineType,
        ownership,
      } satisfies OfficeData
  }
  return records
}
