// The laboratory's people and the factories, as the organisation catalogs have them. Nobody changes those here.
import { redraw } from '#components/screens'
import type { Choice } from '#components/choices'
import type { LabFactory } from '#records/laboratory'
import { placeName } from '#records/factories'
import { type Personnel, PERSONNEL, nameOfPerson, employeeNumber } from '#records/personnel'
import { isOut } from '#nhansu/core/people'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { collection, db, doc, getDoc } from '#utils/db'
import { publish } from '#utils/modules'
import { toldApart } from '#utils/lists/namesakes'
import { unaccented } from '#utils/text'
import { readMany } from '#utils/lists/whole-collection'
import { readLater } from '#utils/network'
import { keepListOnDevice, keptRows } from './device'
import { factories, personnelList, refill } from './page'

type Department = LabFactory
type Person = (typeof personnelList)[number]

export const isLaboratory = ({ code = '', name = '' }: Department) =>
  code.toUpperCase() === 'QLCL' || /chất lượng|kiểm nghiệm/.test(name.normalize('NFC').toLowerCase())
export const isFactory = ({ code = '', name = '' }: Department) =>
  /^NM/i.test(code) || unaccented(name).includes('nha may')

/** Both lists stand on the same catalog: it is read once for the two. */
const departments = () => CatalogCache.list<Omit<Department, 'id'>>(db, 'categoryDepartments')

const answers = new Map<readonly unknown[], 'read' | 'failed'>()
/** An empty list says that there is nobody, or nothing, only once it has been read. */
export const stateOf = (list: typeof factories | typeof personnelList) =>
  list.length ? 'read' : (answers.get(list) ?? 'awaited')

/** Shows the device's copy, then what `read` brings; when that fails, the copy stays until `again` brings it. */
async function load<Row>(list: Row[], key: string, again: () => unknown, read: () => Promise<readonly Row[]>) {
  if (!list.length) refill(list, keptRows<Row>(key))
  redraw()
  try {
    refill(list, await read())
    answers.set(list, 'read')
    keepListOnDevice(key, list)
  } catch (error) {
    answers.set(list, 'failed')
    readLater(again, error)
    console.warn(`Load ${key} error:`, (error as Error).message)
  }
  redraw()
}

export const loadPersonnel = (): Promise<void> =>
  load(personnelList, 'categoryPersonnel_qlcl', loadPersonnel, async (): Promise<Person[]> => {
    const laboratory = (await departments()).find(isLaboratory)
    if (!laboratory) return CatalogCache.list<Personnel>(db, PERSONNEL)
    const found = await readMany<Personnel>(collection(db, PERSONNEL), [['department', '==', laboratory.id]])
    return found.map(({ id, data }) => ({ ...data, id }))
  })

export const loadFactories = (): Promise<void> =>
  load(factories, 'qualityFactories', loadFactories, async () =>
    (await departments()).filter(isFactory).map((one) => ({ ...one, code: one.code || one.id })),
  )

/** For selects: `choices(factoryChoices(), sample.factory, '-- Chọn --')`. Those that no longer work are not offered. */
export const factoryChoices = (): Choice[] =>
  factories.filter(({ active }) => active !== false).map(({ code, name }) => ({ value: code!, label: name || code! }))

/** The factory's full name; older records hold the code of a site. */
export const factoryFullName = (code = '') =>
  factories.find((one) => one.code === code)?.name || placeName(code) || code

/** Not one who has left, or stays away for a time. */
export function isPresent(person: Person) {
  const { trangThai } = person as Person & { trangThai?: string }
  return !['inactive', 'nghỉ việc'].includes(trangThai ?? '') && !isOut(person)
}
/** Colleagues who work here now, for a choice of people. */
export const presentPeople = () => personnelList.filter(isPresent)

/** Suggested where a name is typed. */
export const peopleNames = () => [...new Set(presentPeople().map(nameOfPerson).filter(Boolean))]
/** Who works elsewhere by now, by id: what they did here keeps their name. Undefined while they are being read. */
const former = new Map<string, string | undefined>()
/** Before their names are printed: reads those who have left the laboratory. */
export async function knowPeople(...ids: readonly (string | null | undefined)[]) {
  const read = async (id: string) => {
    former.set(id, undefined)
    try {
      const person = (await getDoc(doc(db, PERSONNEL, id))).data() as Person | undefined
      former.set(id, person ? nameOfPerson(person) : '')
      if (person) redraw()
    } catch {
      former.delete(id) // the next one who needs the name asks again
    }
  }
  const isNew = (id: unknown): id is string =>
    !!id && !former.get(id as string) && !personnelList.some((one) => one.id === id)
  await Promise.all([...new Set(ids.filter(isNew))].map(read))
}
/** For a list in which people are chosen: names by id, those of two people of one name with their numbers. */
export function namesToChoose() {
  const shown = toldApart(personnelList, (one) => ({ name: nameOfPerson(one), code: employeeNumber(one) }))
  const known = new Map(personnelList.map((one) => [one.id, one]))
  return (id: string) => (known.has(id) ? shown(known.get(id)!) : personName(id)) || id
}
/** '' for nobody. */
export function personName(id: string | null | undefined) {
  if (!id) return ''
  const person = personnelList.find((one) => one.id === id)
  if (person) return nameOfPerson(person)
  if (personnelList.length && !former.has(id)) void knowPeople(id)
  return former.get(id) ?? ''
}
/** Who has this name, however it is typed; '' for nobody, and where two have it. */
export function personIdByName(name: string) {
  const wanted = unaccented(name.trim())
  const found = wanted ? personnelList.filter((one) => unaccented(nameOfPerson(one).trim()) === wanted) : []
  return found.length === 1 ? found[0]!.id : ''
}
/** Has the person left the laboratory, or is away for a time? Nobody has while the list is still being read. */
export const isAway = (id: string | null | undefined) =>
  !!id && personnelList.length > 0 && !presentPeople().some((one) => one.id === id)
/**
 * `choices(personChoices(chosen), chosen, '-- Chọn --')`: who is away stands last, as what he did in December may be entered in
 * January, and who was `chosen` stays so, wherever he works by now.
 */
export function personChoices(chosen?: string | null): Choice[] {
  const ids = new Set([...presentPeople(), ...personnelList].map(({ id }) => id))
  if (chosen) ids.add(chosen)
  const nameOf = namesToChoose()
  const labelOf = (id: string) => `${nameOf(id)}${isAway(id) ? ' (hiện không làm ở phòng)' : ''}`
  return [...ids].map((value) => ({ value, label: labelOf(value) }))
}

publish({ loadPersonnel, loadFactories, _getFactoryFullName: factoryFullName })
declare module '#utils/modules' {
  interface Modules {
    loadPersonnel: typeof loadPersonnel
  }
}
