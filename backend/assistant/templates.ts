// Report templates: workbooks that a person, or his department or team, already uses, filled with the figures of a period.
import { newId } from '#backend/documents/admin'
import { FunctionError, sentText } from '#backend/functions/registry'
import type { Data } from '#backend/services'
import {
  type FileResult,
  type Grouping,
  type PrintResult,
  type ReadTemplate,
  type ReportTemplate,
  SYSTEM_REPORTS,
  TEMPLATE_BYTES,
  type TemplateDefinition,
} from '#utils/assistant/protocol'
import { isDay } from '#utils/dates'
import { sum } from '#utils/numbers'
import { byText } from '#utils/text'
import type { AssistantUser } from './access'
import { ASSISTANT_TEMPLATES, type StoredTemplate } from './records'
import { authorLine, fileNamed, warningFor } from './report-files'
import type { Period, Row } from './report-form'
import { countedDays, reportRows } from './report-rows'
import { filledBook, layoutsOf } from './template-books'
import { allTeams } from './tools'
import { TEMPLATE_FIELDS } from './template-reading'

/**
 * Highest row number that a definition may name; definitionIn reads anything above it as 0, which
 * counts as no row.
 */
const MAX_ROWS = 5000
/** Each is a workbook: somebody who needs a new one deletes an old one. */
const MAX_TEMPLATES = 30

/**
 * Shared by reading, saving and filling. Whether the callback throws or finds nothing, the caller
 * gets the same INVALID_ARGUMENT, and the actual cause goes only to the log. An error meant for
 * the user must therefore be thrown after this returns, as readTemplate does for a missing sheet.
 */
async function opened<Result>(base64: string, open: (book: string) => Promise<Result | undefined>) {
  // Size of the decoded file, worked out without decoding it, so a file that is too large is
  // refused before any work is done on it.
  const size = Buffer.byteLength(base64, 'base64')
  if (!size || size > TEMPLATE_BYTES) throw new FunctionError('INVALID_ARGUMENT', 'Tệp mẫu trống hoặc lớn hơn 600 KB.')
  try {
    const found = await open(base64)
    if (found) return found
  } catch (error) {
    console.warn('[hoiai] mẫu báo cáo:', (error as Error).message)
  }
  throw new FunctionError('INVALID_ARGUMENT', 'Không đọc được tệp Excel này — mở bằng Excel, lưu lại rồi thử lại.')
}

// ---- the templates that somebody may use

type Found = { id: string; data: StoredTemplate }
/**
 * A template that its owner shares has phong set and counts as the department's, so it is not
 * listed a second time among his own.
 */
const isOwn = ({ uid }: AssistantUser, { data }: Found) => data.uid === uid && !data.phong
/**
 * The test for an empty phong matters: private templates are stored with phong '', and somebody
 * without a department would otherwise match every one of them.
 */
const isShared = ({ phong }: AssistantUser, { data }: Found) => !!phong && data.phong === phong

const templatesOf = ({ backend }: AssistantUser, field: 'uid' | 'phong', value: string) =>
  backend.documents
    .list<StoredTemplate>(ASSISTANT_TEMPLATES, { where: [[field, '==', value]] })
    .sort(byText(({ data }) => data.ten))

function listTemplates(who: AssistantUser): ReportTemplate[] {
  // An empty list and not a refusal, because changeTemplates answers 'ds' before it checks the
  // group.
  if (!who.groups.includes('vuon')) return []
  const own = templatesOf(who, 'uid', who.uid).filter((one) => isOwn(who, one))
  const shared = who.phong ? templatesOf(who, 'phong', who.phong) : []
  const entry =
    (phamVi: 'rieng' | 'nhom') =>
    (one: Found): ReportTemplate => ({
      id: one.id,
      ten: one.data.ten,
      nhomTheo: one.data.nhomTheo,
      phamVi,
      tenPhamVi: phamVi === 'nhom' ? one.data.tenPhong : 'riêng',
    })
  const system = Object.entries(SYSTEM_REPORTS).map(([id, { ten, nhomTheo }]): ReportTemplate => ({
    id,
    ten,
    nhomTheo,
    phamVi: 'he_thong',
    tenPhamVi: 'hệ thống',
  }))
  // Own templates first, then the department's, then the system's. System reports on purchases are
  // shown only to those who see the whole company, which seesTeam('') asks.
  return [
    ...own.map(entry('rieng')),
    ...shared.map(entry('nhom')),
    ...system.filter(({ nhomTheo }) => nhomTheo !== 'thu_mua' || who.seesTeam('')),
  ]
}

/**
 * Every use of a stored template by its id goes through here. A missing template and one that
 * belongs to others give the same error, so the answer does not tell whether the id exists.
 */
function templateFor(who: AssistantUser, id: string): Found {
  // A slash in the id would make the path point to some other document, and an empty id to none.
  const data =
    id && !id.includes('/') ? who.backend.documents.get<StoredTemplate>(`${ASSISTANT_TEMPLATES}/${id}`) : null
  const found = data && { id, data }
  if (!found || !(isOwn(who, found) || isShared(who, found)))
    throw new FunctionError('NOT_FOUND', 'Không còn mẫu báo cáo này.')
  return found
}

// ---- reading and keeping

/** Of all teams: a template may come from another one. */
const teamNames = (who: AssistantUser) => allTeams(who).map(({ name }) => name)

/** As it stands: it may end with a blank. */
const sheetName = (name: unknown) => (typeof name === 'string' ? name.slice(0, 100) : '')

async function readTemplate(who: AssistantUser, sent: Data): Promise<ReadTemplate> {
  const wanted = sheetName(sent.sheet)
  const file = sentText(sent.tenTep, 200).replace(/\.xlsx$/i, '')
  // Base64 takes 4 characters for 3 bytes, so twice the byte limit leaves room for the largest
  // file; opened then measures the real size.
  const { names, layouts } = await opened(sentText(sent.base64, TEMPLATE_BYTES * 2), (base64) =>
    layoutsOf({ base64, wanted, file, teams: teamNames(who) }),
  )
  const fields = ({ cot }: TemplateDefinition) => cot.filter(({ truong }) => truong).length
  // Takes the sheet with the most columns matched to a field. On a tie the earlier one stays: with
  // 3, 4 and 4 matched columns the second sheet wins.
  const best = layouts.reduce<TemplateDefinition | undefined>(
    (most, one) => (most && fields(most) >= fields(one) ? most : one),
    undefined,
  )
  if (!best) throw new FunctionError('NOT_FOUND', `Tệp không có trang tính "${wanted}".`)
  if (!best.cot.length)
    throw new FunctionError('FAILED_PRECONDITION', 'Không thấy dòng tiêu đề cột nào trong trang tính này.')
  return { dinhNghia: best, truong: TEMPLATE_FIELDS, cacTrang: names, nhomCuaToi: who.phong ? who.tenPhong : '' }
}

/** What a page has sent is taken only where it fits. */
function definitionIn(sent: unknown): TemplateDefinition {
  // Object() turns null or undefined into an empty object, so that missing input fails the checks
  // below and not the destructuring. Saving and filling both pass through here, so a stored
  // definition is held against the present TEMPLATE_FIELDS each time it is used.
  const { ten, nhomTheo, sheet, hangDuLieu, hangCuoiDuLieu, cot, dongDacBiet, oSo, oChu, ghiChu } = Object(sent) as Data
  const list = (value: unknown) => (Array.isArray(value) ? value.slice(0, 200) : []).map((one) => Object(one) as Data)
  // 0 stands for no valid row, which the callers can test as false because rows count from 1.
  const rowNumber = (value: unknown) =>
    Number.isInteger(value) && (value as number) >= 1 && (value as number) <= MAX_ROWS ? (value as number) : 0
  // Plain addresses only: "A2" passes, while "$A$2", "A02" and "a2" become ''.
  const place = (value: unknown) => (/^[A-Z]{1,3}[1-9]\d{0,3}$/.test(sentText(value)) ? sentText(value) : '')
  const grouping = sentText(nhomTheo) as Grouping
  const first = rowNumber(hangDuLieu)
  const last = rowNumber(hangCuoiDuLieu)
  // Object.hasOwn keeps inherited names such as "constructor" from passing as a grouping. An
  // invalid last row is 0 and so falls below first, which is at least 1.
  if (!Object.hasOwn(TEMPLATE_FIELDS, grouping) || !first || last < first)
    throw new FunctionError('INVALID_ARGUMENT', 'Hàng dữ liệu đầu và cuối của mẫu chưa đúng.')
  const fields = TEMPLATE_FIELDS[grouping]
  const fieldOf = (value: unknown) => (Object.hasOwn(fields, sentText(value)) ? sentText(value) : null)
  // A column with an unknown field stays, with truong null, and is not filled; one whose letters
  // are not a column is dropped.
  const columns = list(cot)
    .map((one) => ({ cot: sentText(one.cot), tieuDe: sentText(one.tieuDe, 200), truong: fieldOf(one.truong) }))
    .filter((one) => /^[A-Z]{1,3}$/.test(one.cot))
  if (!columns.some(({ truong }) => truong))
    throw new FunctionError('INVALID_ARGUMENT', 'Chọn dữ liệu cho ít nhất một cột.')
  // The grouping, the data rows and having at least one field are required, and their absence
  // refuses the whole definition. Special rows and single cells that do not fit are left out
  // without an error.
  return {
    ten: sentText(ten, 80) || 'Mẫu báo cáo',
    nhomTheo: grouping,
    sheet: sheetName(sheet),
    hangDuLieu: first,
    hangCuoiDuLieu: last,
    cot: columns,
    dongDacBiet: list(dongDacBiet).flatMap(({ hang, loai }) => {
      const kind = (['tong', 'thu_mua', 'tong_cong'] as const).find((one) => one === loai)
      return kind && rowNumber(hang) ? { hang: rowNumber(hang), loai: kind } : []
    }),
    oSo: list(oSo).flatMap(({ o, truong }) => {
      const field = fieldOf(truong)
      return place(o) && field ? { o: place(o), truong: field } : []
    }),
    oChu: list(oChu).flatMap(({ o }) => (place(o) ? { o: place(o) } : [])),
    ghiChu: sentText(ghiChu, 500),
  }
}

async function saveTemplate(who: AssistantUser, sent: Data) {
  if (!who.writes) throw new FunctionError('PERMISSION_DENIED', 'Tài khoản chỉ xem không lưu được mẫu.')
  const definition = definitionIn(sent.dinhNghia)
  const base64 = sentText(sent.base64, TEMPLATE_BYTES * 2)
  // The file is sent again with the definition, so it is opened again here. Only the sheet names
  // are needed, hence the empty sheet, file name and teams.
  const { names } = await opened(base64, (book) => layoutsOf({ base64: book, wanted: '', file: '', teams: [] }))
  if (!names.includes(definition.sheet))
    throw new FunctionError('INVALID_ARGUMENT', `Tệp không có trang tính "${definition.sheet}".`)
  const shared = sent.phamVi === 'nhom'
  if (shared && !who.phong)
    throw new FunctionError('FAILED_PRECONDITION', 'Anh/chị chưa thuộc phòng / đội nào để dùng chung mẫu.')
  // Counts everything that this person uploaded, shared templates too: with 29 the save goes
  // through, with 30 it is refused.
  if (templatesOf(who, 'uid', who.uid).length >= MAX_TEMPLATES)
    throw new FunctionError('FAILED_PRECONDITION', `Mỗi người lưu nhiều nhất ${MAX_TEMPLATES} mẫu: xoá bớt mẫu cũ.`)
  const id = newId()
  // An empty phong is what marks the template as private; isOwn and isShared both depend on it.
  const record: StoredTemplate = {
    ten: definition.ten,
    nhomTheo: definition.nhomTheo,
    dinhNghia: definition,
    tenTep: sentText(sent.tenTep, 200),
    base64,
    uid: who.uid,
    phong: shared ? who.phong : '',
    tenPhong: shared ? who.tenPhong : '',
    luc: new Date(),
  }
  who.backend.documents.set(`${ASSISTANT_TEMPLATES}/${id}`, record)
  return { id }
}

function deleteTemplate(who: AssistantUser, id: string) {
  // Looked up first, so whoever may not see the template gets NOT_FOUND. An admin may delete
  // somebody else's, but only one that this lookup lets him see.
  const { data } = templateFor(who, id)
  if (!who.writes || (data.uid !== who.uid && !who.admin))
    throw new FunctionError('PERMISSION_DENIED', 'Chỉ người đã tải mẫu lên được xoá mẫu này.')
  who.backend.documents.delete(`${ASSISTANT_TEMPLATES}/${id}`)
  return null
}

export function changeTemplates(who: AssistantUser, sent: Data): unknown {
  if (sent.lenh === 'ds') return { ds: listTemplates(who) }
  if (!who.groups.includes('vuon'))
    throw new FunctionError('PERMISSION_DENIED', 'Anh/chị không có quyền xem số liệu vườn cây.')
  if (sent.lenh === 'phanTich') return readTemplate(who, sent)
  if (sent.lenh === 'luu') return saveTemplate(who, sent)
  if (sent.lenh === 'xoa') return deleteTemplate(who, sentText(sent.id, 100))
  throw new FunctionError('INVALID_ARGUMENT', 'Yêu cầu không hợp lệ.')
}

// ---- filling

/** Nothing for whoever may not see what is bought: the row stays empty. */
async function purchasesOf(who: AssistantUser, period: Period): Promise<Row> {
  if (!who.seesTeam('')) return {}
  // Bought rubber belongs to no team, so the rows are asked for the whole company whatever team
  // the report is about.
  const rows = await reportRows(who, 'thu_mua', { ...period, doi: '', to: '' })
  const fields = Object.keys(TEMPLATE_FIELDS.thu_mua)
  // Adds up each field over the rows; values that are not numbers, such as names or dates, are
  // passed over.
  return Object.fromEntries(
    fields.map((field) => [field, sum(rows.flatMap((row) => (typeof row[field] === 'number' ? row[field] : [])))]),
  )
}

export async function exportByTemplate(who: AssistantUser, asked: Data): Promise<FileResult | PrintResult> {
  const { data } = templateFor(who, sentText(asked.mauId, 100))
  // Without an end the period is the single day tu. Days are written year first, so comparing them
  // as text compares them in time.
  const { tu, den = tu } = asked
  if (!isDay(tu) || !isDay(den) || tu > den) throw new FunctionError('INVALID_ARGUMENT', 'Chọn khoảng ngày hợp lệ.')
  const dinhNghia = definitionIn(data.dinhNghia)
  const { nhomTheo } = dinhNghia
  // These groupings cover the company by nature, so a team that was asked for is dropped.
  const whole = nhomTheo === 'doi' || nhomTheo === 'thu_mua'
  const period: Period = { tu, den, doi: whole ? '' : sentText(asked.doi, 100), to: '' }
  const rows = await reportRows(who, nhomTheo, period)
  // The figures and the warning go by the period asked for; titles, purchases and the file name go
  // by the days that countedDays returns.
  const days = countedDays(who, nhomTheo, period)
  // Purchases are read only when the template has a row for them.
  const purchases = dinhNghia.dongDacBiet.some(({ loai }) => loai === 'thu_mua') ? await purchasesOf(who, days) : {}
  const filling = { ...days, made: authorLine(who), rows, purchases, teams: teamNames(who) }
  const print = asked.dang === 'html' ? { title: data.ten, under: authorLine(who) } : undefined
  const made = await opened(data.base64, (base64) => filledBook({ base64, definition: dinhNghia, filling, print }))
  const canhBao = warningFor(who, nhomTheo, period, rows)
  const warning = canhBao && { canhBao }
  // A page to print needs no file name; the warning is added to either kind of answer when there
  // is one.
  if ('html' in made) return { ...made, ...warning }
  // An empty team is left out of the name, so it leaves no double blank.
  const tenTep = fileNamed([data.ten, days.doi, days.tu, days.den].filter(Boolean).join(' '))
  return { ...made, tenTep, ...warning }
}
