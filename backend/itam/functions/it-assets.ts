// Reports of the agents on the company's computers. An agent shows the key that the IT staff gave it and one of its own, of
// which only the digests are stored, and gets the list of software to look out for.
import { createHash, timingSafeEqual } from 'node:crypto'
import { gunzipSync } from 'node:zlib'
import type { Admin, Operation } from '#backend/documents/admin'
import { newId } from '#backend/documents/admin'
import { senderOf } from '#backend/http'
import { Pace } from '#backend/pace'
import { toFields } from '#backend/documents/plain'
import { typedData } from '#backend/rules/kinds'
import type { Data } from '#backend/services'
import { isThreatHandled, judgedFields } from '#itam/core/inventory'
import { isSysApp } from '#itam/core/software'
import {
  type DeviceSummary,
  IT_CONFIG,
  IT_DEVICES,
  IT_INVENTORY,
  type Inventory,
  type InventoryGroups,
  type ItDevice,
  type ItReach,
  type ItSettings,
  type Program,
  type ReportedState,
  type SoftwareChange,
} from '#records/it-assets'
import { askerOf, everybody, FunctionError, plainRequest, staffOnly, sentText } from '#backend/functions/registry'

/** Bytes of an unpacked report: a document holds no more. */
const MAX_BYTES = 900_000
const KEPT_DAYS = 180
const DAY = 86_400_000

export interface Report extends Inventory {
  deviceId: string
  /** As somebody named it when the agent was installed. */
  department?: string
  summary: DeviceSummary
  groups: InventoryGroups
  /** Of the agent's own key, once it has shown one. */
  agentKeyHash?: string
}

const byName = (programs: Program[] = []) =>
  new Map(programs.filter(({ name }) => name).map((one) => [String(one.name).trim(), one]))

/** Programs that came, went or have another version; null when none did. */
function softwareChange(before: Program[] | undefined, now: Program[] | undefined) {
  const [old, fresh] = [byName(before), byName(now)]
  const brief = ({ name = '', version = '' }: Program) => ({ name, version })
  const change = {
    installed: [...fresh].filter(([name]) => !old.has(name)).map(([, one]) => brief(one)),
    removed: [...old].filter(([name]) => !fresh.has(name)).map(([, one]) => brief(one)),
    updated: [...fresh].flatMap(([name, { version = '' }]) => {
      const from = old.get(name)?.version ?? ''
      return old.has(name) && from !== version ? [{ name, from, to: version }] : []
    }),
  } satisfies SoftwareChange
  return change.installed.length || change.removed.length || change.updated.length ? change : null
}

/**
 * Every computer has programs and a Windows licence: a report without them comes of a query that failed on it, and what was
 * known stays. Else a cracked computer would be clean, and all its programs removed and installed again.
 */
function withKnown(groups: InventoryGroups, before: InventoryGroups = {}): InventoryGroups {
  const all = { ...groups }
  if (!groups.software?.programs?.length && before.software) {
    const { patches = before.software.patches } = groups.software ?? {}
    all.software = { ...before.software, ...(patches && { patches }) }
  }
  if (!groups.license?.windows && before.license) {
    const { office = before.license.office } = groups.license ?? {}
    all.license = { ...before.license, ...(office && { office }) }
  }
  return all
}

/** What agents say in a summary; the console's own judgements stand beside it. */
const REPORTED = [
  'cpu',
  'osName',
  'osCaption',
  'osBuild',
  'antivirus',
  'windowsActivated',
  'ramBytes',
  'diskTotalBytes',
  'diskFreeBytes',
  'lastLoginTs',
  'uptimeSeconds',
  'loggedInUsers',
] as const satisfies (keyof DeviceSummary)[]

/** Stores a report. What the IT staff wrote about the computer stays. */
export function receiveReport(documents: Admin, report: Report, at = new Date()) {
  const {
    deviceId,
    department = '',
    summary,
    collectedAt = '',
    agentVersion = '',
    windowsHostname = '',
    agentKeyHash,
  } = report
  const [device, inventory] = [`${IT_DEVICES}/${deviceId}`, `${IT_INVENTORY}/${deviceId}`]
  const known = documents.get<ItDevice>(device)
  const before = documents.get<Inventory>(inventory)
  const { watchlist } = documents.get<ItSettings>(`${IT_CONFIG}/main`) ?? {}
  const groups = withKnown(report.groups, before?.groups)
  const programs = groups.software?.programs
  const change = before && softwareChange(before.groups?.software?.programs, programs)
  const own = {
    installed: change?.installed.filter((one) => !isSysApp(one)).length ?? 0,
    removed: change?.removed.filter((one) => !isSysApp(one)).length ?? 0,
    updated: change?.updated.filter((one) => !isSysApp(one)).length ?? 0,
  }
  const openThreats = groups.defender?.threats?.filter((one) => !isThreatHandled(one)).length ?? 0
  // An antivirus that is gone protects no longer: what a report leaves out is not what an earlier one said.
  const judged = { ...known?.summary }
  for (const name of REPORTED) delete judged[name]
  const data: ItDevice = {
    ...(!known?.department && department && { department }),
    ...(agentKeyHash && { agentKeyHash }),
    windowsHostname,
    summary: { ...judged, ...summary, openThreats, ...judgedFields(groups, watchlist) },
    ...(own.installed + own.removed + own.updated > 0 && { swChange: own, swChangedAt: at }),
    lastSeenAt: at,
  }
  const { ramBytes, diskFreeBytes, antivirus, windowsActivated, osBuild } = summary
  const state: ReportedState = {
    ts: at,
    summary: { ramBytes, diskFreeBytes, antivirus, windowsActivated, osBuild, programCount: programs?.length ?? 0 },
  }
  const old = ['changes', 'history'].flatMap((name) =>
    documents.list(`${inventory}/${name}`, { where: [['ts', '<', new Date(+at - KEPT_DAYS * DAY)]], limit: 20 }),
  )
  const writes: Operation[] = [
    // The agent's part is replaced as a whole: a program that is gone must not stay in the merged map.
    { set: device, data: { ...known, ...data } },
    { set: inventory, data: { collectedAt, agentVersion, windowsHostname, groups } },
    { set: `${inventory}/history/${newId()}`, data: state },
    ...(change ? [{ set: `${inventory}/changes/${newId()}`, data: { ts: at, ...change } }] : []),
    ...old.map(({ path }) => ({ delete: path })),
  ]
  documents.commit(writes)
}

// ---- the calls

export const digestOf = (key: string) => createHash('sha256').update(key).digest('hex')

function isKey(shown: string, digest = '') {
  const [a, b] = [Buffer.from(digestOf(shown)), Buffer.from(digest)]
  return a.length === b.length && timingSafeEqual(a, b)
}

const refused = (message: string) => new FunctionError('INVALID_ARGUMENT', message)

function unpacked(body: Buffer): Data {
  try {
    return JSON.parse(gunzipSync(body, { maxOutputLength: MAX_BYTES }).toString()) as Data
  } catch {
    throw refused('The report cannot be unpacked')
  }
}

const isMap = (value: unknown): value is Data => !!value && typeof value === 'object' && !Array.isArray(value)
const present = (all: Data) => Object.fromEntries(Object.entries(all).filter(([, one]) => one !== null))
const lists: [group: string, name: string][] = [
  ['software', 'programs'],
  ['software', 'patches'],
  ['hardware', 'disks'],
  ['hardware', 'network'],
  ['license', 'office'],
  ['security', 'security_products'],
  ['defender', 'threats'],
]

/** Only the agent's own fields, in forms that pages can read. */
function readReport(data: Data): Report {
  const { summary } = data
  // Agents write null for what a computer does not have: a group, a list, a row.
  const { groups } = typedData({
    path: `${IT_INVENTORY}/new`,
    fields: toFields({ groups: isMap(data.groups) ? present(data.groups) : undefined }),
  })
  const deviceId = sentText(data.deviceId, 100)
  if (!/^[\w-]{8,64}$/.test(deviceId) || deviceId.startsWith('__'))
    throw refused('deviceId: 8 to 64 letters, digits or dashes')
  if (!isMap(summary) || !isMap(groups) || !Object.values(groups).every(isMap))
    throw refused('summary and groups are maps')
  for (const [group, name] of lists) {
    const list = (groups[group] as Data | undefined)?.[name]
    if (list !== undefined && !(Array.isArray(list) && list.every(isMap)))
      throw refused(`${group}.${name} is a list of maps`)
  }
  const word = (name: string) =>
    typeof summary[name] === 'string' ? (summary[name] as string).slice(0, 200) : undefined
  const number = (name: string) =>
    Number(summary[name]) >= 0 && Number.isFinite(summary[name]) ? (summary[name] as number) : undefined
  const fields: Record<(typeof REPORTED)[number], unknown> = {
    cpu: word('cpu'),
    osName: word('osName'),
    osCaption: word('osCaption'),
    osBuild: word('osBuild') ?? number('osBuild'),
    antivirus: word('antivirus'),
    windowsActivated: typeof summary.windowsActivated === 'boolean' ? summary.windowsActivated : undefined,
    ramBytes: number('ramBytes'),
    diskTotalBytes: number('diskTotalBytes'),
    diskFreeBytes: number('diskFreeBytes'),
    lastLoginTs: number('lastLoginTs'),
    uptimeSeconds: number('uptimeSeconds'),
    loggedInUsers: Array.isArray(summary.loggedInUsers)
      ? summary.loggedInUsers.slice(0, 20).map((one) => sentText(one, 100))
      : undefined,
  }
  return {
    deviceId,
    department: sentText(data.department, 200),
    windowsHostname: sentText(data.windowsHostname, 100),
    collectedAt: sentText(data.collectedAt, 50),
    agentVersion: sentText(data.agentVersion, 50),
    summary: Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)),
    groups: groups as InventoryGroups,
  }
}

/** Hundreds of computers may stand behind one address, and all come back at once after a power cut. */
const bySender = new Pace(600, 2000)
/** The key lies on every computer: whoever finds it there must not fill the disk with invented ones, or with one's past. */
const newcomers = new Pace(500, 60_000)
const byDevice = new Pace(30, 600_000)
const late = () => new FunctionError('RESOURCE_EXHAUSTED', 'Too many reports: try later')

/** Shorter ones could be guessed from their digest, which all viewers of the console can read. */
const OWN_KEY = /^[\w+/=-]{32,200}$/

/**
 * Every computer holds the common key: by it alone one could report in another's name. So an agent makes a long random key
 * when it is installed and shows it in each report. From the first time on, reports of this computer without it are
 * refused, until the IT staff delete the computer and it enrols anew. Agents that show none are taken at their word.
 */
function ownKey(shown: string, known: ItDevice | null) {
  if (shown && !OWN_KEY.test(shown)) throw refused('x-device-key: 32 to 200 letters and digits')
  if (known?.agentKeyHash && !isKey(shown, known.agentKeyHash))
    throw new FunctionError(
      'PERMISSION_DENIED',
      'This computer reports with another key: delete it in the console first',
    )
  return shown ? digestOf(shown) : undefined
}

/**
 * The common key in `x-enroll-key`, the agent's own in `x-device-key`; the report as JSON, or packed as `application/gzip`,
 * as real inventories must be.
 */
plainRequest('itamReport', everybody, ({ data, request, body, backend: { documents } }) => {
  if (!bySender.take(senderOf(request))) throw late()
  const settings = documents.get<ItSettings>(`${IT_CONFIG}/main`)
  const shown = Buffer.from(String(request.headers['x-enroll-key'] ?? ''), 'latin1').toString() // a key may hold any letters
  if (!isKey(shown, settings?.enrollKeyHash)) throw new FunctionError('PERMISSION_DENIED', 'Unknown enrolment key')
  const report = readReport(/gzip/.test(request.headers['content-type'] ?? '') ? unpacked(body) : data)
  const known = documents.get<ItDevice>(`${IT_DEVICES}/${report.deviceId}`)
  // Before the pace: whoever reports in another's name does not use up the other's turns.
  const agentKeyHash = ownKey(String(request.headers['x-device-key'] ?? ''), known)
  if (!(known ? byDevice.take(report.deviceId) : newcomers.take('all'))) throw late()
  receiveReport(documents, { ...report, agentKeyHash })
  return { ok: true, watchlist: settings?.watchlist ?? [] }
})

/** The settings hold the agents' key and are read by few. */
plainRequest('itamReach', staffOnly, (call): ItReach => {
  const views = askerOf(call).sees('computers.see')
  const settings = call.backend.documents.get<ItSettings>(`${IT_CONFIG}/main`)
  return { views, hasVolumeLicensing: views && settings?.hasVolumeLicensing === true }
})
