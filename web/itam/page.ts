// What all parts of the IT console share: the devices, the company's departments, and the volume-licence agreement.
// Whoever changes a value says `redraw()`.
import { type Department, DEPARTMENTS, FACTORIES, type FactoryRecord } from '#records/departments'
import { IT_DEVICES, type ItDevice, type ItReach } from '#records/it-assets'
import { redraw } from '#components/screens'
import { CatalogCache } from '#utils/catalog-cache'
import { collection, db, onSnapshot, query, where } from '#utils/db'
import { postFunction } from '#utils/functions'
import { publish } from '#utils/modules'
import { ItamAccess } from './access'
import { departmentName } from './core/departments'
import { _cpuTier, configInfo, cpuYear, machineAgeInfo, osSupport } from './core/hardware'
import { _parsePatchDate } from './core/inventory'
import { _classifyLic, _licChannel, activationOf, itamCrackSignals, itamCrackVerdict } from './core/licences'
import { _userApps, isSysApp } from './core/software'

export type Device = ItDevice & { id: string }

export const page = {
  /** Those within this person's reach. */
  devices: [] as Device[],
  state: 'loading' as 'loading' | 'ready' | 'refused' | 'failed',
  /** Why the list does not follow any more. */
  problem: '',
  departments: [] as (Department & { id: string })[],
  factories: [] as (FactoryRecord & { id: string })[],
  /** Above the list; one at a time. */
  panel: '' as '' | 'exec' | 'linux',
  /** The company has an agreement that explains activation through a key server. */
  volume: false,
}

export const deviceById = (id: string) => page.devices.find((one) => one.id === id)
export const deviceName = ({ displayName, windowsHostname }: ItDevice) => displayName || windowsHostname || ''

/** Is the activation of this computer in order? */
export const crackEval = (device: ItDevice) => activationOf(device, page.volume)

// ---- departments

const department = (id: string) => page.departments.find((one) => one.id === id)
export const deptName = (id: string) => departmentName(department(id) ?? {}) || id
/** Codes. */
export const deptFactory = (id: string) => department(id)?.factory ?? ''
export const facName = (code: string) => page.factories.find(({ id }) => id === code)?.name || code
export const devDeptLabel = ({ departmentId, department: typed = '' }: ItDevice) =>
  departmentId ? deptName(departmentId) : typed

/** Without it the page shows ids in place of names. */
export async function loadOrg() {
  try {
    const [departments, factories] = await Promise.all([
      CatalogCache.list<Department>(db, DEPARTMENTS),
      CatalogCache.list<FactoryRecord>(db, FACTORIES),
    ])
    Object.assign(page, { departments, factories })
    redraw()
  } catch (error) {
    console.error('loadOrg', error)
  }
}

/** For people who do not read the settings. */
export async function loadVolume() {
  try {
    page.volume = (await postFunction<ItReach>('itamReach')).hasVolumeLicensing
    redraw()
  } catch (error) {
    console.error('[ITAM]', error)
  }
}

// ---- devices

let stop = () => {}
let changed = redraw

/** Follows the devices. The back end answers a person with a limit only for the departments that he was given. */
export function subscribeDevices(then = changed) {
  stop()
  changed = then
  const parts = new Map<string, Device[]>()
  const unanswered = new Set<string>()
  const limit = ItamAccess.allowedDepartments()
  const all = collection(db, IT_DEVICES)
  const wanted = limit?.map((id) => [id, query(all, where('departmentId', '==', id))] as const) ?? [['', all] as const]
  page.state = 'loading'
  const stops = wanted.map(([key, target]) =>
    onSnapshot(
      target,
      ({ docs, metadata }) => {
        if (metadata.fromCache) unanswered.add(key)
        else unanswered.delete(key)
        parts.set(
          key,
          docs.map((one) => ({ ...(one.data({ serverTimestamps: 'estimate' }) as ItDevice), id: one.id })),
        )
        if (parts.size < wanted.length) return
        page.devices = [...parts.values()].flat().filter(({ departmentId }) => ItamAccess.inDeptScope(departmentId))
        // Without the server an empty list only says that this device has no copy.
        page.state = !page.devices.length && unanswered.size ? 'failed' : 'ready'
        page.problem = 'Máy chủ không trả lời. Kiểm tra mạng rồi thử lại.'
        changed()
      },
      ({ code, message }) => {
        stop()
        page.state = code.includes('permission') ? 'refused' : 'failed'
        page.problem = message
        redraw()
      },
    ),
  )
  stop = () => stops.forEach((end) => end())
}

publish({ subscribeDevices, loadOrg, crackEval })
// The rules, for the console of the browser.
publish({ isSysApp, _userApps, cpuYear, machineAgeInfo, _cpuTier, configInfo, osSupport, _parsePatchDate })
publish({ _licChannel, _classifyLic, itamCrackSignals, itamCrackVerdict })
