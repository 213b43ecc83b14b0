// The log of all questions: for administrators, and what each person may do with his own ones.
import type { Backend, Data } from '#backend/services'
import { FunctionError } from '#backend/functions/registry'
import type { Operation } from '#backend/documents/admin'
import { ASSISTANT_LOG, ASSISTANT_RIGHTS, type AssistantRights, type LoggedQuestion, questionOf } from './records'
import { type Position, POSITIONS, nameOfPosition } from '#records/departments'
import { isEmployed, PERSONNEL, type Personnel } from '#records/personnel'
import {
  type AssistantLog,
  type ExportedItem,
  type Level,
  LEVELS,
  type RightsTable,
  type UnansweredExport,
  type UnansweredItem,
} from '#utils/assistant/protocol'
import { addDays, instantOf, thisMonth, today } from '#utils/dates'
import { byText } from '#utils/text'
import { positionsHeld } from './access'
import { levelByName } from './levels'
import { spentIn } from './answers'
import { BUDGET_A_MONTH, QUESTIONS_A_DAY, DAYS_LOOKED_BACK } from './settings'

type Logged = { id: string; data: LoggedQuestion }
const MAX_ENTRIES = 60
const iso = (time: LoggedQuestion['xuLyLuc']) => instantOf(time)?.toISOString() ?? ''

/** Newest first. */
const since = ({ documents }: Backend, day: string): Logged[] =>
  documents
    .list<LoggedQuestion>(ASSISTANT_LOG, { where: [['ngay', '>=', day]] })
    .map(({ id, data }) => ({ id, data: questionOf(data) }))
    .sort((a, b) => +b.data.at - +a.data.at)

// ---- each person's own questions

function ownQuestion({ documents }: Backend, uid: string, id: string) {
  const found = id && !id.includes('/') ? documents.get<LoggedQuestion>(`${ASSISTANT_LOG}/${id}`) : null
  if (found?.uid !== uid) throw new FunctionError('NOT_FOUND', 'Không tìm thấy câu trả lời này.')
  return found
}

export function rateAnswer(
  backend: Backend,
  uid: string,
  { id, good, note }: { id: string; good: boolean; note: string },
) {
  const { tuDo } = ownQuestion(backend, uid, id)
  backend.documents.update(`${ASSISTANT_LOG}/${id}`, {
    danhGia: good ? 'tot' : 'chua_dung',
    ...(!good && { lyDo: 'Người dùng báo chưa đúng', tuDo: false, can: note, daXuLy: false }),
    ...(good && tuDo && { lyDo: '', tuDo: false }),
  })
}

/** Takes the texts away; what was asked still counts for the day and the budget. */
export function eraseOf({ documents }: Backend, uid: string) {
  const own = documents.list<LoggedQuestion>(ASSISTANT_LOG, { where: [['uid', '==', uid]] })
  const left = own.filter(({ data }) => data.hoi || data.traLoi)
  const operations = left.map(({ path, data }): Operation => ({
    update: path,
    data: { hoi: '', traLoi: '', congCu: questionOf(data).congCu.map(({ ten }) => ({ ten, thamSo: {} })) },
  }))
  if (operations.length) documents.commit(operations)
  return left.length
}

// ---- for administrators

const itemOf = ({ id, data }: Logged): UnansweredItem => ({
  id,
  hoi: data.hoi || '(đã xoá)',
  at: data.at.toISOString(),
  ten: data.ten,
  chucVu: data.chucVu,
  lyText: data.lyDo ?? '',
  tuDo: !!data.tuDo,
  can: data.can ?? '',
  daXuLy: !!data.daXuLy,
  xuLyBoi: data.xuLyBoi ?? '',
  xuLyLuc: iso(data.xuLyLuc),
  ghiChuXuLy: data.ghiChuXuLy ?? '',
})

export function readLog(backend: Backend): AssistantLog {
  const month = thisMonth()
  const now = today()
  const all = since(backend, addDays(now, -DAYS_LOOKED_BACK))
  const people = new Map<string, AssistantLog['homNay'][number]>()
  for (const { data } of all) {
    if (data.ngay !== now) continue
    const known = people.get(data.uid) ?? { ten: data.ten, cau: 0, vnd: 0 }
    people.set(data.uid, { ...known, cau: known.cau + 1, vnd: known.vnd + data.vnd })
  }
  const list = all.filter(({ data }) => data.lyDo).map(itemOf)
  const byReason: Record<string, number> = {}
  for (const { lyText } of list) byReason[lyText] = (byReason[lyText] ?? 0) + 1
  return {
    thang: { thang: month, ...spentIn({ backend }, month), nganSach: BUDGET_A_MONTH },
    gioiHanNgay: QUESTIONS_A_DAY,
    homNay: [...people.values()].sort((a, b) => b.cau - a.cau),
    chuaTraLoi: {
      ds: list,
      chuaXuLy: list.filter(({ daXuLy }) => !daXuLy).length,
      tong: list.length,
      theoLyDo: byReason,
    },
    ds: all.slice(0, MAX_ENTRIES).map(({ data }) => ({
      hoi: data.hoi || '(đã xoá)',
      at: data.at.toISOString(),
      ten: data.ten,
      chucVu: data.chucVu,
      congCu: data.congCu.map(({ ten }) => ten),
      vnd: data.vnd,
      ms: data.ms,
      loi: data.loi ?? '',
      traLoi: data.traLoi,
    })),
  }
}

export function exportUnanswered(backend: Backend, withHandled: boolean): UnansweredExport {
  const tuNgay = addDays(today(), -DAYS_LOOKED_BACK)
  const all = since(backend, tuNgay)
  /** What the same person asked right after. */
  const nextOf = (at: number) =>
    all
      .slice(0, at)
      .reverse()
      .find(({ data }) => data.uid === all[at]!.data.uid)?.data.hoi ?? ''
  const xuat = all.flatMap((one, at): ExportedItem[] => {
    const { data } = one
    if (!data.lyDo || (data.daXuLy && !withHandled)) return []
    const calls = data.congCu.map(({ ten, thamSo }) => `${ten}(${JSON.stringify(thamSo)})`)
    const { app, vnd, ms, traLoi } = data
    return [{ ...itemOf(one), app, vnd, ms, congCuChiTiet: calls, cauKeTiep: nextOf(at), traLoi }]
  })
  return { xuat, luc: new Date().toISOString(), tuNgay }
}

export function markHandled(backend: Backend, by: string, id: string, done: boolean, note: string) {
  const path = `${ASSISTANT_LOG}/${id}`
  if (!id || id.includes('/') || !backend.documents.get(path))
    throw new FunctionError('NOT_FOUND', 'Không tìm thấy câu hỏi này.')
  const stamp = done ? { xuLyBoi: by, xuLyLuc: new Date() } : { xuLyBoi: '', xuLyLuc: null }
  backend.documents.update(path, { daXuLy: done, ghiChuXuLy: done ? note : '', ...stamp })
}

// ---- who may use it

export function readRights({ documents }: Backend): RightsTable {
  const chosen = documents.get<AssistantRights>(ASSISTANT_RIGHTS)
  const holders = new Map<string, number>()
  for (const { data } of documents.list<Personnel>(PERSONNEL))
    if (isEmployed(data)) for (const id of positionsHeld(data)) holders.set(id!, (holders.get(id!) ?? 0) + 1)
  return {
    ds: documents
      .list<Position>(POSITIONS)
      .sort(byText(({ data }) => `${data.level ?? 99} ${nameOfPosition(data)}`))
      .map(({ id, data }) => ({
        id,
        ten: nameOfPosition(data),
        soNguoi: holders.get(id) ?? 0,
        hang: chosen?.chucVu ? (chosen.chucVu[id] ?? '') : levelByName(nameOfPosition(data)),
      })),
    daChon: !!chosen?.chucVu,
    capNhatLuc: iso(chosen?.capNhatLuc),
    capNhatBoi: chosen?.capNhatBoi ?? '',
    ghiChu:
      'Số liệu của đơn vị mình: đội và nhà máy xem phần của mình, phòng ban xem phần chung. Ai cũng chỉ hỏi được về các app mình mở được. Quản trị viên luôn được dùng.',
  }
}

/** Of two administrators at once each changes what he has chosen: a right taken away does not come back by an old table. */
export function saveRights({ documents }: Backend, by: string, { chucVu: sent, truoc }: Data) {
  const known = new Set(documents.list(POSITIONS).map(({ id }) => id))
  const stored = documents.get<AssistantRights>(ASSISTANT_RIGHTS)?.chucVu
  const before = Object(truoc) as Record<string, unknown>
  const chosen = Object.entries(Object(sent) as Record<string, unknown>).filter(
    ([id, level]) => LEVELS.some(({ value }) => value === level) && !(stored && truoc && before[id] === level),
  )
  const all = { ...(truoc ? stored : undefined), ...Object.fromEntries(chosen) }
  const levels = Object.entries(all).filter((one): one is [string, Level] => known.has(one[0]))
  const record: AssistantRights = { chucVu: Object.fromEntries(levels), capNhatLuc: new Date(), capNhatBoi: by }
  documents.set(ASSISTANT_RIGHTS, record)
  return { soDuocDung: levels.filter(([, level]) => level).length }
}
