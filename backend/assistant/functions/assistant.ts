// The AI assistant: questions, alone or as a stream, and what its panel asks for; the log for administrators.
import { assistantUserOf, requireAssistantUser, type AssistantUser } from '#backend/assistant/access'
import { answerQuestion, type UserQuestion } from '#backend/assistant/answers'
import { changeTerms } from '#backend/assistant/dictionary'
import {
  eraseOf,
  exportUnanswered,
  markHandled,
  rateAnswer,
  readLog,
  readRights,
  saveRights,
} from '#backend/assistant/log'
import { bulletin, newItems } from '#backend/assistant/news'
import { exportList, exportReport } from '#backend/assistant/report-files'
import { changeTemplates, exportByTemplate } from '#backend/assistant/templates'
import { reportFixed, workFor } from '#backend/assistant/work'
import type { Data } from '#backend/services'
import { Pace } from '#backend/pace'
import { speechOf } from '#backend/outside/speech'
import { type AssistantAccess, type SentFile, SPOKEN_AT_ONCE } from '#utils/assistant/protocol'
import {
  adminsOnly,
  type Call,
  callable,
  FunctionError,
  sendEvents,
  staffOnly,
  sentText,
} from '#backend/functions/registry'

/** Bytes of all files of one question, in base64. */
const MAX_BYTES = 12 << 20
const MAX_FILES = 10

function questionIn({ cauHoi, app, tep, viTri }: Data): UserQuestion {
  const question = sentText(cauHoi, 4000)
  if (!question) throw new FunctionError('INVALID_ARGUMENT', 'Chưa có câu hỏi.')
  const files = (Array.isArray(tep) ? (tep as Partial<SentFile>[]) : []).map((file) => ({
    ten: sentText(file?.ten, 200),
    b64: typeof file?.b64 === 'string' ? file.b64 : '',
    co: Number(file?.co) || 0,
  }))
  if (files.length > MAX_FILES || files.reduce((size, { b64 }) => size + b64.length, 0) > MAX_BYTES)
    throw new FunctionError('INVALID_ARGUMENT', 'Tệp gửi kèm quá nhiều hoặc quá lớn.')
  return { question, app: sentText(app, 100), files, place: sentText(viTri, 1000) }
}

function suggestions({ groups }: AssistantUser) {
  return [
    ...(groups.includes('vuon') ? ['Sản lượng hôm qua theo đội?', 'Sản lượng 7 ngày qua?'] : []),
    ...(groups.includes('nhamay') ? ['Tháng này các nhà máy ra bao nhiêu lô thành phẩm?'] : []),
    'Có việc gì cần xử lý không?',
  ]
}

/** What may be asked for, by the field of the request that names it. */
const requests: Record<string, (who: AssistantUser, value: Data, call: Call) => unknown> = {
  cauHoi: (who, _, { data, signal }) => answerQuestion(who, questionIn(data), undefined, signal),
  xoaLichSu: ({ backend, uid }) => ({ daXoa: eraseOf(backend, uid) }),
  danhGia: ({ backend, uid }, { id, tot, ghiChu }) =>
    rateAnswer(backend, uid, { id: sentText(id, 100), good: tot === true, note: sentText(ghiChu, 1000) }),
  banTinNhom: (who) => bulletin(who),
  tinMoi: (who) => newItems(who),
  viec(who, { lenh, id }) {
    if (lenh === 'xong') reportFixed(who, sentText(id, 200))
    return workFor(who)
  },
  tuDien: (who, value) => changeTerms(who, value),
  mauBaoCao: (who, value) => changeTemplates(who, value),
  xuatBaoCao: (who, value) => (value.mauId ? exportByTemplate(who, value) : exportReport(who, value)),
  xuatDanhSach: (who, value) => exportList(who, value),
}

callable('hoiAI', staffOnly, (call) => {
  const { data } = call
  if (data.kiem) {
    const who = assistantUserOf(call)
    if (!who) return { duoc: false }
    const { ten, groups, admin } = who
    const access: AssistantAccess = {
      duoc: true,
      ten,
      goiY: suggestions(who),
      coBanTin: true,
      nhomDuLieu: groups,
      quanTri: admin,
    }
    return access
  }
  const who = requireAssistantUser(call)
  const name = Object.keys(requests).find((one) => data[one])
  if (!name) throw new FunctionError('INVALID_ARGUMENT', 'Yêu cầu không hợp lệ.')
  const value = data[name]
  return requests[name]!(who, typeof value === 'object' ? (value as Data) : {}, call)
})

/** People read along: a pause of some ms between two pieces. */
const PAUSE_MS = 25

callable('hoiAILuong', staffOnly, async (call) => {
  const who = requireAssistantUser(call)
  const asked = questionIn(call.data)
  const send = sendEvents(call)
  try {
    const kq = await answerQuestion(
      who,
      asked,
      async (record) => {
        send(record)
        if (!call.signal.aborted) await new Promise((done) => setTimeout(done, PAUSE_MS))
      },
      call.signal,
    )
    send({ loai: 'xong', kq })
  } catch (error) {
    const known = error instanceof FunctionError
    if (!known) console.error('[functions] hoiAILuong:', error)
    send({ loai: 'loi', ...(known && { thongBao: error.message, ma: error.status }) })
  }
})

callable('hoiAINhatKy', adminsOnly, (call) => {
  const { data, backend, caller } = call
  const by = assistantUserOf(call)?.ten ?? caller.uid
  if (data.cauHinh === 'luu') return saveRights(backend, by, data)
  if (data.cauHinh) return readRights(backend)
  if (data.xuat) return exportUnanswered(backend, data.caDaXuLy === true)
  if (data.danhDau)
    return markHandled(backend, by, sentText(data.danhDau, 100), data.daXuLy === true, sentText(data.ghiChu, 1000))
  return readLog(backend)
})

/** Speaking takes seconds of the machine: some pieces of an answer at once, then one every few seconds. */
const speechPace = new Pace(10, 4000)

callable('hoiAIDoc', staffOnly, async (call) => {
  requireAssistantUser(call)
  const said = sentText(call.data.text, SPOKEN_AT_ONCE)
  if (!speechPace.take(call.caller.uid))
    throw new FunctionError('RESOURCE_EXHAUSTED', 'Máy chủ đang bận, vui lòng thử lại sau ít phút.')
  return { mp3: said && (await speechOf(said, call.signal)) }
})
