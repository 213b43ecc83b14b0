// The people who sign a package's documents. Each has a slot, which is filled from the personnel records or by hand.
import { DEFAULT_SETTINGS, SIGNING_DEPARTMENTS } from '#hosomuasam/constants'
import type {
  DepartmentSigner,
  Finding,
  ProcurementPackage,
  MainDepartment,
  Signers,
  UserUnit,
} from '#records/procurement'
import { vanBanCuaGoi } from './document-sets'
import { boDau } from './names'
import {
  cvCua,
  type DepartmentEntry,
  hangCd,
  type HeldPosition,
  nguoiCuaPhong,
  type PersonEntry,
  tenCd,
  thuocPhong,
} from './people'

/** A package, or the signers that a department keeps for new ones. */
export interface Composition {
  pb: MainDepartment
  nguoi_ky: Partial<Signers>
}
type Participating = (typeof SIGNING_DEPARTMENTS)[number]['k']
export type SlotKey = 'pb' | 'tgd' | Participating
export interface SignSlot extends DepartmentSigner {
  email: string
}

const trimmed = (text: string | undefined) => (text ?? '').trim()

/** A participating department's signer as printed. */
export function choKy({ nguoi_ky }: { nguoi_ky?: Partial<Signers> }, key: Participating): DepartmentSigner {
  const row = SIGNING_DEPARTMENTS.find(({ k }) => k === key)!
  const usual = DEFAULT_SETTINGS[key]
  const own: Partial<DepartmentSigner> = nguoi_ky?.[key] ?? {}
  // Another department does not inherit this one's people.
  const slot: Partial<DepartmentSigner> = own.ma && own.ma.trim() !== usual.ma ? own : { ...usual, ...own }
  const code = trimmed(slot.ma) || row.ma
  const isUsual = code === row.ma
  return {
    ma: code,
    ten: trimmed(slot.ten),
    xh: slot.xh || 'Ông',
    cd: slot.cd ?? '',
    phong: slot.phong || (isUsual ? row.phong : code),
    cv: trimmed(slot.cv) || (isUsual ? row.cv : `Trưởng phòng ${code}`),
    dept: own.dept ?? '',
  }
}

export function docCho(source: Partial<Composition>, key: SlotKey): SignSlot {
  const none = { ma: '', phong: '', dept: '', email: '' }
  if (key === 'tgd') {
    const { ten = '', xh = '', cv = '', cd = '' } = source.nguoi_ky?.tgd ?? {}
    return { ...none, ten, xh: xh || 'Ông', cv: cv || 'Tổng Giám đốc', cd }
  }
  if (key !== 'pb') return { ...none, ...choKy(source, key) }
  const { ma = '', ten: phong = '', dept = '', tp, cv, cd = '', email = '' } = source.pb ?? {}
  const title = cv ?? (ma ? `Trưởng phòng ${ma}` : '')
  return { ma, phong, dept, ten: tp?.ten ?? '', xh: tp?.xh || 'Ông', cv: title, cd, email }
}

export function ghiCho(source: Composition, key: SlotKey, slot: SignSlot) {
  const { ma, phong, dept, ten, xh, cv, cd, email } = slot
  if (key === 'tgd') source.nguoi_ky.tgd = { ten, xh, cv, cd }
  else if (key !== 'pb') source.nguoi_ky[key] = { ten, xh, ma, phong, dept, cv, cd }
  else
    source.pb = { ...source.pb, ma, ten: phong, dept, tp: { ten, xh }, cv, cd, email: email || source.pb?.email || '' }
}

// ---- filling a slot from the personnel records

/** Several people may have one name. */
export const nguoiTheoTen = (people: PersonEntry[], typed: string) => {
  const name = boDau(typed)
  return name ? people.filter(({ ten }) => boDau(ten) === name) : []
}

export const timPhong = (departments: DepartmentEntry[], { dept, ma }: Pick<SignSlot, 'dept' | 'ma'>) =>
  departments.find(({ id }) => id === dept) ?? departments.find((one) => one.ma === ma)

export const highestPosition = (positions: HeldPosition[]) =>
  [...positions].sort((a, b) => hangCd(a.cv) - hangCd(b.cv))[0]

interface Records {
  people: PersonEntry[]
  departments: DepartmentEntry[]
}

/** Somebody who signs for a department from another one is printed with the title that he really has. */
function withPosition(slot: SignSlot, position: HeldPosition, { departments }: Records): SignSlot {
  const own = timPhong(departments, slot)
  const theirs = own && thuocPhong(position, own) ? own : departments.find((one) => thuocPhong(position, one))
  return { ...slot, cd: tenCd(position), cv: cvCua(position, theirs?.ma ?? '') }
}

/** Its first candidate signs; without one the name is left for the person to type. */
export function withDepartment(slot: SignSlot, department: DepartmentEntry, { people }: Records): SignSlot {
  const first = nguoiCuaPhong(people, department)[0]
  const { ma, ten, id: dept } = department
  const at = { ...slot, ma, phong: ten, dept }
  if (!first) return { ...at, ten: '', cd: '', cv: `Trưởng phòng ${ma}` }
  return { ...at, ten: first.nguoi.ten, xh: first.nguoi.xh, cd: tenCd(first.cd), cv: cvCua(first.cd, ma) }
}

/** Null: no such person, the typed name stands. */
export function withPerson(slot: SignSlot, typed: string, records: Records): SignSlot | null {
  const found = nguoiTheoTen(records.people, typed)
  const department = timPhong(records.departments, slot)
  const inside = (one: PersonEntry) =>
    department ? one.positions.filter((position) => thuocPhong(position, department)) : []
  const person = found.find((one) => inside(one).length) ?? found[0]
  const position = person && (highestPosition(inside(person)) ?? highestPosition(person.positions))
  return position ? withPosition({ ...slot, ten: person.ten, xh: person.xh }, position, records) : null
}

/** What a person may be called in this slot. */
export const chucDanh = (slot: SignSlot, { people }: Records) =>
  nguoiTheoTen(people, slot.ten).flatMap(({ positions }) => positions)

export function withTitle(slot: SignSlot, label: string, records: Records): SignSlot {
  const position = chucDanh(slot, records).find((one) => tenCd(one) === label)
  return position ? withPosition(slot, position, records) : slot
}

/** The general director and the deputies; `id` is what the selection holds. */
export const lanhDao = ({ people }: Records) =>
  people
    .flatMap((person) => person.positions.map((cd, at) => ({ id: `${person.id}|${at}`, nguoi: person, cd })))
    .filter(({ cd }) => hangCd(cd.cv) <= 1)
    .sort((a, b) => hangCd(a.cd.cv) - hangCd(b.cd.cv))

export function withLeader(slot: SignSlot, id: string, records: Records): SignSlot {
  const found = lanhDao(records).find((one) => one.id === id)
  if (!found) return slot
  const { nguoi, cd } = found
  const cv = /phó/iu.test(cd.cv.normalize('NFC')) ? 'Phó Tổng giám đốc' : 'Tổng Giám đốc'
  return { ...slot, ten: nguoi.ten, xh: nguoi.xh, cd: tenCd(cd), cv }
}

// ---- what follows from the main department

const isSame = (a: string, b: string) => boDau(a) === boDau(b)

/** The address for quotations and the user units follow it, unless somebody has set them otherwise. */
export function followMainDepartment(
  pack: Pick<ProcurementPackage, 'tm' | 'sd' | 'sd_ds'>,
  old: SignSlot,
  now: SignSlot,
) {
  if (now.email && (!pack.tm.email || pack.tm.email === old.email)) pack.tm.email = now.email
  const [first, ...others] = dsSuDung(pack)
  // A name that is deleted letter by letter leaves none of them behind.
  if (now.ma === 'KHVT' || (!now.ten && now.ma !== old.ma)) return
  if (others.length || (first && !isSame(first.ten, old.ten))) return
  pack.sd_ds = [{ ten: now.ten, xh: now.xh, cv: now.cv, dv: `Phòng ${now.ma}` }]
}

/** The units that use the goods and sign for them; older packages have a single one in `sd`. */
export const dsSuDung = ({ sd_ds, sd }: Pick<ProcurementPackage, 'sd' | 'sd_ds'>): UserUnit[] =>
  (sd_ds ?? [sd]).filter((unit) => [unit?.ten, unit?.cv, unit?.dv].some((text) => text?.trim()))

const BARE =
  /^(?:phó )?(?:quản đốc|giám đốc|đội trưởng|tổ trưởng|trưởng ban|phòng)$|^(?:trưởng phòng|đội phó|tổ phó)$/iu

/** "Quản đốc" of "Nhà máy Veloa" is printed as "Quản đốc Nhà máy Veloa". */
export function cvDonVi({ cv, phong }: HeldPosition) {
  if (!phong || !BARE.test(cv.normalize('NFC'))) return cv
  return /phòng$/iu.test(cv) ? `${cv} ${phong.replace(/^phòng\s+/iu, '')}` : `${cv} ${phong}`
}

/** Does somebody still hold the position in which he signs? Departments are renamed, their heads stay. */
const conGiu = ({ cd, dept }: SignSlot, positions: HeldPosition[]) =>
  positions.some((one) => {
    const isThere = !dept || !one.dept || one.dept === dept
    return isSame(tenCd(one), cd) || (isThere && isSame(one.cv, cd.split(' – ')[0]!))
  })

/**
 * Heads change, mostly with the year, and packages go on: what is still to be drawn up would name the former one. It is
 * asked at each key that somebody types, so names are compared as the personnel records write them.
 */
export function checkFormerSigners(
  pack: ProcurementPackage,
  { people, leavers }: Pick<Records, 'people'> & { leavers: string[] },
): Finding[] {
  if (!vanBanCuaGoi(pack).some(({ dayCode }) => dayCode && !pack.ngay[dayCode])) return []
  const former = new Map<string, string>()
  // The letter of the short path has no others.
  const others = pack.hinh_thuc === 'duoi_50' ? [] : SIGNING_DEPARTMENTS.map(({ k }) => k)
  for (const key of ['tgd', 'pb', ...others] as const) {
    const slot = docCho(pack, key)
    const name = slot.ten.trim()
    const positions = people.filter(({ ten }) => ten === name).flatMap((person) => person.positions)
    if (leavers.includes(name)) former.set(name, 'đã nghỉ việc')
    else if (slot.cd && positions.length && !conGiu(slot, positions)) former.set(name, `không còn là ${slot.cd}`)
  }
  return [...former].map(([name, why]) => ({
    muc: 'luuy',
    nhom: 'Người ký',
    noi: `${name} ${why} theo app Nhân sự — các văn bản sắp lập vẫn in tên này: chọn người ký mới ở thẻ Thông tin chung, khối Thành phần thực hiện & ký.`,
  }))
}
