// What all parts of the IT console share: the devices, the company's departments, and the volume-licence agreement.
// Whoever changes a value says `redraw()`.
import { type Department, DEPARTMENTS, FACTORIES, type FactoryRecord, nameOfDepartment } from '#records/departments'
import { IT_DEVICES, type ItDevice, type ItReach } from '#records/it-assets'
import { redraw } from '#components/screens'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { collection, db, isWhole, onSnapshot, query, type QuerySnapshot, where } from '#utils/db'
import { postFunction } from '#utils/server/functions'
import { publish } from '#utils/modules'
import { ItamAccess } from './access'
import { activationOf } from './core/verdict'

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

/** Before, figures and reports would say that the company has no computers. */
export const isListed = () => page.state === 'ready' || page.devices.length > 0

export const deviceById = (id: string) => page.devices.find((one) => one.id === id)
export const deviceName = ({ displayName, windowsHostname }: ItDevice) => displayName || windowsHostname || ''

const twins = { of: [] as Device[], names: new Set<string>() }
/** Computers set up from one copy bear one name: by it nobody would know which of them he deletes. */
export function isTwin(device: Device) {
  if (twins.of !== page.devices) {
    const seen = new Set<string>()
    const names = page.devices.map(deviceName).filter((name) => seen.has(name) || !seen.add(name))
    Object.assign(twins, { of: page.devices, names: new Set(names) })
  }
  return twins.names.has(deviceName(device))
}
export const deviceLabel = (device: Device) => {
  const name = deviceName(device)
  return name ? (isTwin(device) ? `${name} (${device.id})` : name) : device.id
}

/** Is the activation of this computer in order? */
export const crackEval = (device: ItDevice) => activationOf(device, page.volume)

// ---- departments

const department = (id: string) => page.departments.find((one) => one.id === id)
export const deptName = (id: string) => nameOfDepartment(department(id)) || id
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

function show(answers: QuerySnapshot[]) {
  // Without the server this device may know only some of them: figures and workbooks are of all.
  const isKnown = answers.every(isWhole)
  if (isKnown)
    page.devices = answers
      .flatMap(({ docs }) => docs)
      .map((one) => ({ ...(one.data({ serverTimestamps: 'estimate' }) as ItDevice), id: one.id }))
      .filter(({ departmentId }) => ItamAccess.inDeptScope(departmentId))
  page.state = isKnown ? 'ready' : 'failed'
  page.problem = 'Máy chủ không trả lời. Kiểm tra mạng rồi thử lại.'
  changed()
}

/** Follows the devices. The back end answers a person with a limit only for the departments that he was given. */
export function subscribeDevices(then = changed) {
  stop()
  changed = then
  page.state = 'loading'
  const all = collection(db, IT_DEVICES)
  const parts = ItamAccess.allowedDepartments()?.map((id) => query(all, where('departmentId', '==', id))) ?? [all]
  const answers = new Map<number, QuerySnapshot>()
  const stops = parts.map((part, at) =>
    onSnapshot(
      part,
      (found) => {
        answers.set(at, found)
        if (answers.size === parts.length) show([...answers.values()])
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
