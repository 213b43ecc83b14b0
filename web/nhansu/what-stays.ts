// What somebody keeps who goes to another department, or leaves: whoever moves him hears what others have to change.
import type { Team } from '#records/departments'
import { COL } from '#records/garden'
import { ISO_DOCUMENTS, type IsoDocument } from '#records/iso-documents'
import { type Personnel, nameOfPerson, employeeNumber } from '#records/personnel'
import { SUPERVISION_MINUTES, type SupervisionMinutes } from '#records/supervision-minutes'
import { hasLeft, type Worker } from '#records/workers'
import { applications } from '#utils/account/applications'
import { today } from '#utils/dates'
import { answered, collection, db, doc, getDoc, getDocs, query, where } from '#utils/db'
import { documentId, unaccented } from '#utils/text'
import type { Row } from './core/people'
import { NhansuServices } from './services'

/** Applications in which somebody was given rights for other units than his new one: these do not move with him. */
const boundToUnits = ({ appRolesCache }: Personnel, to: string) =>
  applications.flatMap(({ id, name }) => {
    const { teams = [], departments = [] } = appRolesCache?.[id]?.scopes ?? {}
    return [...teams, ...departments].some((unit) => unit !== '*' && unit !== to) ? name : []
  })

/** What somebody who leaves has in hand elsewhere. What this account may not read is left out. */
async function heldBy(uid: string) {
  const count = async <Stored>(name: string, field: string, test: (one: Stored) => boolean) => {
    const { docs } = answered(await getDocs(query(collection(db, name), where(field, '==', uid))))
    return docs.filter((one) => test(one.data() as Stored)).length
  }
  const isKept = ({ status }: IsoDocument) => status !== 'expired' && status !== 'merged'
  const isOpen = ({ trangThai }: SupervisionMinutes) => trangThai !== 'hoanThanh'
  const [documents, minutes] = await Promise.all(
    [count(ISO_DOCUMENTS, 'owner', isKept), count(SUPERVISION_MINUTES, 'toTruongUid', isOpen)].map((one) =>
      one.catch(() => 0),
    ),
  )
  return { documents, minutes }
}

const workerWith = async (number: string) =>
  (await getDoc(doc(db, COL.workers, documentId(number)))).data() as Worker | undefined

/** His number among the gardens' workers, where he works on until somebody notes it there, too. */
async function workerCode(person: Personnel) {
  const number = employeeNumber(person).trim().toUpperCase()
  if (!number) return ''
  const worker = await workerWith(number)
  const isHis =
    !!worker && !hasLeft(worker, today()) && unaccented(worker.ten_nhanvien) === unaccented(nameOfPerson(person))
  return isHis ? number : ''
}

/** One digit off is a tapper's number, and with it his face and his days at work. Empty for most. */
export async function othersNumber(number: string, name: string) {
  const worker = await workerWith(number).catch(() => undefined)
  return worker && unaccented(worker.ten_nhanvien) !== unaccented(name)
    ? `Mã ${number} là của công nhân ${worker.ten_nhanvien} ở Sản lượng vườn. Lưu thì điểm danh coi hai người là một.`
    : ''
}

/** An account is its worker's by the number alone: with another one he stands twice in the attendance. Empty for most. */
export async function formerNumber(person: Personnel) {
  const number = await workerCode(person).catch(() => '')
  return number
    ? `${nameOfPerson(person)} vẫn là công nhân ${number} ở Sản lượng vườn nên điểm danh có hai dòng. Trả lại mã cũ ở đây, rồi đổi mã ở danh sách công nhân.`
    : ''
}

/** Empty for most. `department`: the new one, none for somebody who leaves. */
export async function whatStays(person: Row<Personnel>, teams: readonly Row<Team>[], department?: string) {
  const led = teams.filter((team) => team.managerId === person.id && team.department !== department)
  const apps = department === undefined ? [] : boundToUnits(person, department)
  const charges = await NhansuServices.chargesOf(person.id).catch(() => [])
  const further = (await NhansuServices.loadEmployeePositions(person.id).catch(() => [])).filter(
    ({ departmentId }) => departmentId !== department,
  )
  const cards = department === undefined ? await NhansuServices.fuelCardsOf(person.id).catch(() => []) : []
  const held = department === undefined ? await heldBy(person.id) : undefined
  const worker = department === undefined ? await workerCode(person).catch(() => '') : ''
  const kept = [
    led.length && `tổ trưởng của ${led.map(({ name, id }) => name || id).join(', ')}: chọn tổ trưởng khác`,
    further.length &&
      `chức vụ ${further.map((one) => `${one.positionName} ở ${one.departmentName}`).join(', ')}: không còn giữ thì xóa ở “👔 Kiêm nhiệm”`,
    apps.length && `quyền theo đơn vị cũ ở ${apps.join(', ')}: quản trị viên đổi ở trang Phân quyền`,
    charges.length && `quyền giao riêng trong trang ${charges.join(', ')}: quản trị viên của trang đó xem lại`,
    cards.length && `thẻ nhiên liệu ${cards.join(', ')}, còn đổ được: thu thẻ, gỡ khỏi ví ở trang Nhiên liệu`,
    worker &&
      `tên công nhân ${worker} ở Sản lượng vườn, với phần cạo của mình: nếu nghỉ hẳn, ghi ngày nghỉ việc cả ở đó`,
    held?.documents && `chủ trì ${held.documents} tài liệu ISO: quản trị ISO giao người khác`,
    held?.minutes && `tổ trưởng của ${held.minutes} biên bản giám sát chưa xong: quản trị viên chọn tổ trưởng khác`,
  ].filter(Boolean)
  return kept.length ? [`${nameOfPerson(person)} vẫn còn`, ...kept].join('\n• ') : ''
}
