// Who may sign for which department, from the personnel records.
import type { Department } from '#records/departments'
import { type EmployeePosition, isEmployed, type Personnel, nameOfPerson } from '#records/personnel'
import { byText, documentId, unaccented } from '#utils/text'
import { SIGN_NOTHING } from '#hosomuasam/constants'

export interface DepartmentEntry {
  id: string
  ma: string
  /** Without "Phòng". */
  ten: string
  ten_day: string
  thu_tu: number
}
export interface HeldPosition {
  cv: string
  phong: string
  dept: string
}
export interface PersonEntry {
  id: string
  ten: string
  xh: string
  positions: HeldPosition[]
}

type Row<Record> = Record & { id: string; active?: boolean }

/** Where a department's own signers lie; its code may hold a slash. */
export const signersId = (code: string) => `tp_${documentId(code)}`

/** Those that stand at the top and have a code: shifts and offices of a factory have none of their own here. */
export const departmentEntries = (rows: Row<Department>[]): DepartmentEntry[] =>
  rows
    .filter(({ active, type, parentId, code, name }) => active !== false && !type && !parentId && code?.trim() && name)
    .map(({ id, code, name = '', order }) => ({
      id,
      ma: code!.trim(),
      ten: name.replace(/^phòng\s+/iu, ''),
      ten_day: name,
      thu_tu: order ?? 99,
    }))
    .sort(byText(({ ten }) => ten))
    .sort((a, b) => a.thu_tu - b.thu_tu)

/** Where the record says nothing, the name may: only women are called "Thị". */
function xungHo(name: string, gender: unknown) {
  const said = String(gender ?? '').normalize('NFC')
  return /^(female|nữ)$/i.test(said) || (!said && /\sthị\s/iu.test(name.normalize('NFC'))) ? 'Bà' : 'Ông'
}

export function dsNhanSu(people: Row<Personnel>[], further: EmployeePosition[]): PersonEntry[] {
  const byPerson = new Map<string | undefined, EmployeePosition[]>()
  for (const one of further) byPerson.set(one.userId, [...(byPerson.get(one.userId) ?? []), one])
  return people
    .filter(isEmployed)
    .map((person): PersonEntry => {
      const positions: HeldPosition[] = []
      for (const held of [...(person.assignments ?? []), ...(byPerson.get(person.id) ?? [])]) {
        const [cv, phong] = [held.positionName?.trim() ?? '', held.departmentName ?? '']
        if (!cv || SIGN_NOTHING.test(cv) || positions.some((one) => one.cv === cv && one.phong === phong)) continue
        positions.push({ cv, phong, dept: held.departmentId ?? '' })
      }
      const ten = nameOfPerson(person).trim()
      return { id: person.id, ten, xh: xungHo(ten, person.gender), positions }
    })
    .filter(({ ten, positions }) => ten && positions.length && !/^test/i.test(ten))
    .sort(byText(({ ten }) => ten))
}

/** Names of those who have left, unless somebody who works here bears the same one. */
export function namesOfLeavers(people: Row<Personnel>[]): string[] {
  const nameOf = (person: Personnel) => nameOfPerson(person).trim()
  const here = new Set(people.filter(isEmployed).map(nameOf))
  return people.map(nameOf).filter((name) => name && !here.has(name))
}

const RANKS = [/^tong giam doc/, /^pho tong giam doc/, /^(truong|giam doc|quan doc|ke toan truong|chanh)/, /phu trach/]
/** Lower is higher. */
export function hangCd(title: string): number {
  const folded = unaccented(title)
  const rank = RANKS.findIndex((form) => form.test(folded))
  if (rank >= 0) return rank
  return folded.startsWith('pho ') ? RANKS.length : RANKS.length + 1
}

/** The label of a position in choices. */
export const tenCd = ({ cv, phong }: HeldPosition) => (phong ? `${cv} – ${phong}` : cv)

/** The title as documents print it: "Trưởng phòng KHVT". */
export const cvCua = ({ cv }: HeldPosition, code: string) => (/phòng$/iu.test(cv) && code ? `${cv} ${code}` : cv)

export const thuocPhong = (position: HeldPosition, department: Pick<DepartmentEntry, 'id' | 'ten_day'>) =>
  position.dept ? position.dept === department.id : unaccented(position.phong) === unaccented(department.ten_day)

/** Heads and deputies of a department, the highest first. The company's leaders approve, whatever their department. */
export const nguoiCuaPhong = (people: PersonEntry[], department: Pick<DepartmentEntry, 'id' | 'ten_day'>) =>
  people
    .flatMap((nguoi) => nguoi.positions.filter((cd) => thuocPhong(cd, department)).map((cd) => ({ nguoi, cd })))
    .filter(({ cd }) => hangCd(cd.cv) > 1 && hangCd(cd.cv) <= RANKS.length)
    .sort((a, b) => hangCd(a.cd.cv) - hangCd(b.cd.cv))
