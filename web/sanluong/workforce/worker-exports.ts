// The workers within the person's grant as workbooks: with their personnel files, and with their personal data.
import { ask, showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { AUDIT_LOG } from '#records/audit-log'
import { COL_HR, PII_DOC, PII_KEYS, PII_SUB, type PersonnelFile, type PrivatePart } from '#records/personnel-files'
import type { Worker } from '#records/workers'
import { auditEntry } from '#sanluong/audit'
import { doiName, toName, teamName, pointName } from '#sanluong/core/names'
import { unreadCatalogs, WORKERS } from '#sanluong/page'
import { today } from '#utils/dates'
import { collection, db, doc, runTransaction } from '#utils/db'
import { saveSheet } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { saveFile } from '#utils/papers/save-file'
import { compareText } from '#utils/text'
import { readDocuments, readMany } from '#utils/lists/whole-collection'
import { FILE_LABELS, HOSO_FIELDS, isPersonalField } from './core/file-fields'
import { personnelFileId } from './core/worker-codes'
import { maySeePersonalData, isInHrScope, hasHrGrant, myHrGrant } from './hr-access'

/** Private parts that are read at once. */
const BATCH_SIZE = 20

/** What the buttons read while they work. */
export const exporting = { files: '', personal: '' }
/**
 * Each export sets its own text and, in its finally, empties it again, so neither button keeps the
 * waiting text after a failure.
 */
const say = (which: keyof typeof exporting, text: string) => {
  exporting[which] = text
  redraw()
}

/**
 * Archived workers are left out. A scope of '*' passes everybody without asking isInHrScope, so
 * workers with no team are included as well. Rows come out by team name, then section name, then
 * worker name.
 */
function exportedWorkers() {
  const isFull = myHrGrant()?.scope === '*'
  return WORKERS.filter((worker) => !worker.la_archived && (isFull || isInHrScope(worker.idphongban)))
    .map((worker) => ({ worker, order: [doiName(worker.idphongban), toName(worker.idbophan), worker.ten_nhanvien] }))
    .sort((one, other) => one.order.map((text, at) => compareText(text, other.order[at])).find(Boolean) ?? 0)
    .map(({ worker }) => worker)
}

/**
 * Within this module the name hides the browser's own File type. The Record part lets the fields
 * be read by keys that are only known at run time.
 */
type File = PersonnelFile & Record<string, unknown>

/** The files within the grant, by their id. */
async function loadRoster() {
  // Without a grant the scope is an empty list: nothing is queried and the map stays empty.
  const scope = myHrGrant()?.scope ?? []
  const files = collection(db, COL_HR.nhansu)
  // A limited grant queries once for each of its units instead of reading the whole collection. If
  // one query fails, all of the roster fails, so no workbook is made from half of it.
  const parts =
    scope === '*'
      ? [await readMany<File>(files)]
      : await Promise.all(scope.map((unit) => readMany<File>(files, [['idphongban', '==', unit]])))
  return new Map(parts.flat().map(({ id, data }) => [id, data]))
}

/**
 * Only null and undefined become an empty cell; 0 stays "0" and false stays "false".
 */
const textOf = (value: unknown) => String(value ?? '')
const heads = ['Đội', 'Điểm tiếp nhận', 'Mã NV', 'Họ tên']
/**
 * The order of these four cells must match heads. The names come from the catalogs by id; the text
 * kept in the file stands in only for a worker who has no such id.
 */
const common = ({ idphongban, idbophan, idnhanvien, ten_nhanvien }: Worker, file?: File) => [
  idphongban ? teamName(idphongban) : textOf(file?.phongBan),
  idbophan ? pointName(idbophan) : textOf(file?.boPhan),
  idnhanvien,
  textOf(ten_nhanvien),
]

const NOBODY = 'Không có công nhân trong phạm vi.'
/**
 * Asked before the list is looked at, because an unread catalog would otherwise be reported as
 * having no workers in scope.
 */
const isReady = () => !unreadCatalogs.has('workers')
const UNREAD = 'Chưa tải được danh sách công nhân. Kiểm tra mạng rồi thử lại.'

export async function exportWorkersHR() {
  if (!hasHrGrant()) return showAlert('Chỉ admin/HR được xuất danh sách nhân sự.')
  if (!isReady()) return showAlert(UNREAD)
  const workers = exportedWorkers()
  if (!workers.length) return showAlert(NOBODY)
  // Personal fields belong to the other export. The code, the name and the leaving date are
  // dropped because the worker's own record already fills those columns.
  const keys = HOSO_FIELDS.map(([, key]) => key).filter(
    (key) => !isPersonalField(key) && !['maNV', 'hoTen', 'ngayNghi'].includes(key),
  )
  say('files', '⏳ Đang xuất…')
  try {
    const files = await loadRoster()
    const rows = workers.map((worker) => {
      // A worker without a file keeps a row; the cells taken from the file are blank.
      const file = files.get(personnelFileId(worker.idnhanvien))
      const days = [textOf(worker.ngay_vao_lam), textOf(worker.ngay_nghi_viec)]
      return [...common(worker, file), ...days, ...keys.map((key) => textOf(file?.[key]))]
    })
    // Built from the same keys in the same order as the rows, so a column added to one has to be
    // added to the other. A key without a label heads its column itself.
    const head = [...heads, 'Ngày vào', 'Ngày nghỉ', ...keys.map((key) => FILE_LABELS[key] ?? key)]
    await saveSheet([head, ...rows], 'Nhan su', `Nhan_su_cong_nhan_${today()}.xlsx`)
  } catch (error) {
    await showAlert(`Lỗi xuất: ${reasonOf(error)}`)
  } finally {
    say('files', '')
  }
}

/**
 * Needs a right of its own, beyond the HR grant. Nothing is read before the person has agreed, and
 * the log entry is written between reading and saving.
 */
export async function exportWorkersPII() {
  if (!maySeePersonalData())
    return showAlert('Bạn KHÔNG có quyền xem dữ liệu PII (CCCD/ngân hàng/bảo hiểm). Liên hệ admin để được cấp.')
  if (!isReady()) return showAlert(UNREAD)
  const workers = exportedWorkers()
  if (!workers.length) return showAlert(NOBODY)
  const title = '⚠️ Xuất Excel chứa DỮ LIỆU NHẠY CẢM (CCCD, tài khoản ngân hàng, BHXH/BHYT).'
  const text = `• File phải được BẢO QUẢN CẨN THẬN — không gửi/đăng công khai.
• Mọi lượt xuất đều được GHI NHẬT KÝ.

Tiếp tục?`
  if (!(await ask({ title, text, yes: '🔒 Xuất PII' }))) return
  say('personal', '⏳ Đang đọc PII…')
  try {
    const files = await loadRoster()
    // Only workers with a file in the roster have a private part looked up. The others still get a
    // row, with blank private cells.
    const ids = workers.map(({ idnhanvien }) => personnelFileId(idnhanvien)).filter((id) => files.has(id))
    const parts = new Map<string, PrivatePart>()
    // A part that cannot be read ends the export: its cells would say that there is nothing.
    for (let at = 0; at < ids.length; at += BATCH_SIZE) {
      // The last group may be shorter: 45 ids are read as 20, 20 and 5.
      const group = ids.slice(at, at + BATCH_SIZE)
      const read = await readDocuments<PrivatePart>(group.map((id) => doc(db, COL_HR.nhansu, id, PII_SUB, PII_DOC)))
      // The answers are matched to the ids by their place in the group. A missing part is not put
      // into the map, which leaves its cells blank.
      group.forEach((id, place) => read[place] && parts.set(id, read[place]))
      // The sum is capped at the total, so 45 ids show 20/45, 40/45 and 45/45.
      say('personal', `⏳ ${Math.min(at + BATCH_SIZE, ids.length)}/${ids.length}…`)
    }
    // No file without its entry in the log.
    const entry = auditEntry('pii_view', { export: true, count: workers.length, withPii: ids.length })
    // A Firestore transaction fails without a connection, whereas a plain write would wait in a
    // queue. Here a failure goes to the catch before saveSheet is reached. The new document id
    // keeps entries from overwriting each other.
    await runTransaction(db, async (transaction) => void transaction.set(doc(collection(db, AUDIT_LOG)), entry))
    const rows = workers.map((worker) => {
      const id = personnelFileId(worker.idnhanvien)
      return [...common(worker, files.get(id)), ...PII_KEYS.map((key) => textOf(parts.get(id)?.[key]))]
    })
    const head = [...heads, ...PII_KEYS.map((key) => FILE_LABELS[key] ?? key)]
    await saveSheet([head, ...rows], 'PII', `PII_cong_nhan_${today()}.xlsx`)
  } catch (error) {
    await showAlert(`Lỗi xuất PII: ${reasonOf(error)}`)
  } finally {
    say('personal', '')
  }
}

const _downloadJson = (name: string, value: unknown) =>
  saveFile(name, JSON.stringify(value, null, 2), 'application/json')

publish({ exportWorkersHR, exportWorkersPII, _downloadJson })
