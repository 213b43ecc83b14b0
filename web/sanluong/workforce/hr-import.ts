// Imports of the personnel office's workbooks: its two catalogs, and people, who go into the register of workers too.
import { ask, askOnce, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import type { TransferRecord } from '#records/assignments'
import { COL } from '#records/garden'
import { COL_HR, PII_DOC, PII_SUB } from '#records/personnel-files'
import { FORMER_CODES, type FormerCode, type Worker } from '#records/workers'
import { slAudit } from '#sanluong/audit'
import { loadMaster } from '#sanluong/catalogs'
import { unitIdByName, pointIdByName } from '#sanluong/core/names'
import { ENDED_TEAMS, unreadCatalogs, WORKERS } from '#sanluong/page'
import { SanluongAssign } from '#sanluong/panels/assign'
import { inTransactions, inTransactionsThatGo, BATCH_SIZE } from '#utils/documents/batches'
import { dayOf, isDay, thisMoment, today } from '#utils/dates'
import { collection, db, deleteField, doc, type WriteBatch } from '#utils/db'
import { hiddenRows, readSheets } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { codeKey, unaccented } from '#utils/text'
import { readMany } from '#utils/lists/whole-collection'
import { splitPersonalData, NEVER_IN_FILE } from './core/file-fields'
import {
  type Catalog,
  type FileRecord,
  registerFieldsOf,
  newsIn,
  placeIn,
  readFileRecords,
  readUnits,
} from './core/file-sheet'
import { personnelFileId } from './core/worker-codes'
import { type ComparedFile, doubtsOf, impossibleDays, firstLines, unlikelyDays } from './core/incoming-workers'
import { countPanelsOf } from './archive-worker'
import { maySeePersonalData, hasFullHrScope } from './hr-access'
import { stillOpenAccounts } from './open-accounts'
import { ensureRoster, forgetRoster } from './register'

/** How far an import is. */
export let importState = ''
/**
 * Besides showing progress, a text here locks the upload zones of the data tab, and '' opens them
 * again.
 */
const say = (text: string) => {
  importState = text
  redraw()
}

export const mayImportFiles = () => hasFullHrScope() && me.writes

/** The first sheet with such a table: before it may stand a cover. Of further ones the person hears. */
async function firstOf<Found>(file: File, read: (rows: unknown[][], notes: string[]) => Found[] | undefined) {
  // The reader answers undefined for a sheet without its table, and an empty list for a table
  // without rows. It gets the notes on hidden rows to add its own to them.
  const tables = (await readSheets(file, { merged: true })).flatMap((sheet) => {
    const notes = hiddenRows(sheet)
    const found = read(sheet.rows, notes)
    return found ? [{ name: sheet.name, found, notes }] : []
  })
  // Tables with rows go first. Of sheets with 0, 5 and 3 rows the second is taken and the third is
  // named in a note. If all are empty, the first one still counts as found; without any table the
  // answer is undefined.
  const [first = tables[0], ...others] = tables.filter(({ found }) => found.length)
  const more = others.map(({ name, found }) => `Sheet "${name}" còn ${found.length} dòng: tách ra file riêng để nhập`)
  return first && { ...first, notes: [...more, ...first.notes] }
}
/**
 * Markers that make Firestore remove these fields from a stored document. They work only in an
 * update or in a set with merge.
 */
export const noPrivateFields = () => Object.fromEntries(NEVER_IN_FILE.map((key) => [key, deleteField()]))

/**
 * Slices go one after another, and the progress follows each: 250 rows in slices of 100 would
 * report 100, 200 and 250. An error in a later slice does not undo the earlier ones.
 */
async function writeAll<Row>(rows: readonly Row[], what: string, write: (batch: WriteBatch, row: Row) => void) {
  for (let at = 0; at < rows.length; at += BATCH_SIZE) {
    await inTransactions(db, rows.slice(at, at + BATCH_SIZE), write)
    say(`${what} ${Math.min(at + BATCH_SIZE, rows.length)}/${rows.length}…`)
  }
}

/**
 * Rows with an empty code are passed over, because they would give no document id. Merging keeps
 * stored fields that the row does not name.
 */
const saveRows = <Row extends object>(name: string, rows: readonly Row[], codeOf: (row: Row) => string) =>
  writeAll(
    rows.filter((row) => personnelFileId(codeOf(row))),
    'Đã ghi',
    (batch, row) => void batch.set(doc(db, name, personnelFileId(codeOf(row))), row, { merge: true }),
  )
/**
 * Into the private parts. Who was not given personal data brings what is missing there, and changes nothing: answers how
 * many kept what they had.
 */
async function savePersonalParts(rows: readonly { maNV: string }[]): Promise<number> {
  const write = (batch: WriteBatch, row: { maNV: string }) =>
    void batch.set(doc(db, COL_HR.nhansu, personnelFileId(row.maNV), PII_SUB, PII_DOC), row, { merge: true })
  if (maySeePersonalData()) {
    await writeAll(rows, 'Đang ghi PII', write)
    return 0
  }
  say(`Đang ghi PII ${rows.length}…`)
  // Refusals for want of permission are the expected case and are only counted. Any other error is
  // thrown, even though other rows may be stored by then.
  const { refused } = await inTransactionsThatGo(db, rows, write, { singly: true })
  const other = refused.find(({ error }) => (error as { code?: string }).code !== 'permission-denied')
  if (other) throw other.error
  return refused.length
}

export async function importOrg(catalog: Catalog, file: File) {
  if (!mayImportFiles()) return showAlert('Chỉ admin/HR (phạm vi toàn đơn vị) được import danh mục.')
  try {
    const { found: units, notes = [] } =
      (await firstOf(file, (rows, told) => readUnits(rows, catalog, thisMoment().toISOString(), told))) ?? {}
    if (!units) return await showAlert('Không thấy cột Mã/Tên')
    // Units are added or updated by their code; those that the workbook leaves out stay stored.
    await saveRows(COL_HR[catalog], units, ({ ma }) => ma)
    say('')
    changed('personnelFiles')
    const told = notes.map((text) => `\n⚠ ${text}`).join('')
    await showAlert(`✅ Import ${units.length} ${catalog === 'phongban' ? 'phòng ban' : 'bộ phận'}${told}`)
  } catch (error) {
    say('')
    await showAlert(`Lỗi import: ${reasonOf(error)}`)
  }
}

const finder = { unit: unitIdByName, point: pointIdByName }

/** People by their code in any case, as the register has them. */
function known() {
  // Should two codes differ only in case, the later worker takes the place in the map.
  const workers = new Map(WORKERS.map((worker) => [worker.idnhanvien.toUpperCase(), worker]))
  return (code: string) => workers.get(code.toUpperCase())
}

/**
 * The personnel office's lists go on with codes that were changed or joined with another one here: what they say is the same
 * person's. Who was brought back from the trash has his code for himself again.
 */
async function underPresentCodes(read: readonly FileRecord[], notes: string[]): Promise<FileRecord[]> {
  const former = await readMany<FormerCode>(collection(db, FORMER_CODES))
  const present = new Map(former.map(({ data }) => [codeKey(data.idnhanvien), data.maMoi]))
  const workerOf = known()
  // Holds the codes of the file and grows with each one that is translated, so two former codes of
  // the same person do not both come through.
  const named = new Set(read.map(({ maNV }) => codeKey(maNV)))
  return read.flatMap((record) => {
    const code = present.get(codeKey(record.maNV))
    const own = workerOf(record.maNV)
    // A code stays as it is when it was never changed, or when a worker who is not archived bears
    // it now.
    if (!code || (own && !own.la_archived)) return [record]
    // Say CN00012 is now CN00040. If the file lists both, the row of CN00012 is dropped; if it
    // lists only CN00012, that row goes on as CN00040.
    const isTwice = named.has(codeKey(code))
    notes.push(`Mã ${record.maNV} nay là ${code}: ${isTwice ? 'file có cả hai, bỏ dòng mã cũ' : 'nhập vào mã này'}`)
    named.add(codeKey(code))
    return isTwice ? [] : [{ ...record, maNV: code }]
  })
}

/** Each record with the worker whom it is about, and what of it is news to the register. */
async function compared(read: readonly FileRecord[]): Promise<ComparedFile[]> {
  // All files are read once and looked up by id, instead of one read for each row.
  const stored = await readMany<Record<string, unknown>>(collection(db, COL_HR.nhansu))
  const files = new Map(stored.map(({ id, data }) => [id, data]))
  const workerOf = known()
  return read.map((record) => {
    const worker = workerOf(record.maNV)
    // The register's spelling of the code wins over the file's, so that lookups and writes use the
    // code already stored.
    const maNV = worker?.idnhanvien ?? record.maNV
    const file = files.get(personnelFileId(maNV))
    const news = newsIn(record, file, worker)
    return { record, maNV, worker, file, news, place: placeIn(news, finder, worker) }
  })
}

/** Workbooks go on naming a team that was deleted or merged: where its people are now, the register knows. */
function passOverFormerTeams(read: readonly FileRecord[], notes: string[]) {
  // A deleted team whose name leads to a unit again does not count as gone.
  const gone = ENDED_TEAMS.flatMap(({ ten_doi }) => (ten_doi && !unitIdByName(ten_doi) ? unaccented(ten_doi) : []))
  const theirs = read.filter(({ phongBan }) => phongBan && gone.includes(unaccented(phongBan)))
  if (!theirs.length) return
  notes.unshift(`${theirs.length} người còn ghi ở đội đã xóa (${theirs[0]!.phongBan}): giữ nơi làm việc đang lưu`)
  // The records are changed in place, and this must come before compared(): with both fields gone,
  // the file says nothing about where these people work.
  for (const record of theirs) {
    delete record.phongBan
    delete record.boPhan
  }
}

export async function importHoso(file: File) {
  if (!mayImportFiles()) return showAlert('Chỉ admin/HR (phạm vi toàn đơn vị) được import hồ sơ.')
  // By an empty register everybody would be new.
  if (unreadCatalogs.has('workers') || unreadCatalogs.has('doi') || unreadCatalogs.has('to'))
    return showAlert('Chưa tải được danh mục công nhân và đơn vị. Kiểm tra mạng rồi thử lại.')
  try {
    const { found, notes = [] } = (await firstOf(file, readFileRecords)) ?? {}
    if (!found) return await showAlert('Không thấy cột "Mã NV"')
    // Codes are settled first, then teams, and only then is each record compared, since the
    // comparison depends on both.
    const read = await underPresentCodes(found, notes)
    passOverFormerTeams(read, notes)
    const people = await compared(read)
    const seesPersonalData = maySeePersonalData()
    notes.unshift(...doubtsOf(people, WORKERS, today(), { panelsOf: countPanelsOf, seesPersonalData }))
    const text = `${notes.length ? `⚠ ${firstLines(notes)}\n` : ''}• Roster (sanluong_nhansu) + PII tách riêng (CCCD/ngân hàng/bảo hiểm → subcollection bảo mật)
• Danh sách công nhân (cansanluong_workers: đội từ Phòng ban, điểm tiếp nhận từ Bộ phận) — dùng chung cho phần cạo + zid Oze.`
    // Up to here everything was only read, so a no leaves the stored data untouched.
    if (!(await ask({ title: `Import ${read.length} nhân sự?`, text, yes: '📥 Import hồ sơ' }))) return
    await storePersonnelFiles(read)
  } catch (error) {
    say('')
    await showAlert(`Lỗi import hồ sơ: ${reasonOf(error)}`)
  }
}

/** Findings and histories of earlier days look for people where they were. */
function logMove(
  batch: WriteBatch,
  worker: Worker,
  { idphongban: denDoi, idbophan: denTo }: Partial<Worker>,
  known: readonly TransferRecord[],
) {
  const { idnhanvien, ten_nhanvien: tenNhanVien, idphongban: tuDoi, idbophan: tuTo } = worker
  // No move is logged for somebody without a unit before, or when the file gives no new one. A
  // missing reception point equals an empty one. From unit A to B the kind is 'doi'; within A,
  // from one point to another, it is 'to'.
  if (!tuDoi || denDoi === undefined || (denDoi === tuDoi && (denTo ?? '') === (tuTo ?? ''))) return
  const places = { loai: denDoi === tuDoi ? 'to' : 'doi', tuDoi, tuTo, denDoi, denTo } as const
  SanluongAssign.logMove(batch, { idnhanvien, tenNhanVien, ...places, capThucHien: 'tochuc', by: me.id }, known)
}

export async function storePersonnelFiles(read: readonly FileRecord[]) {
  const updatedAt = thisMoment().toISOString()
  // Compared anew, because the register may have changed while the question stood open.
  const people = await compared(read)
  const files = people.map(({ record, maNV, worker, file, place }) => {
    const { base, pii } = splitPersonalData<string>(record)
    const { idphongban = '', idbophan = '' } = worker ?? {}
    // A new file starts with the unit and point of the register, or with empty ones for a new
    // person, and what the workbook says goes over them. An existing file gets only the latter.
    const lies = { ...(!file && { idphongban, idbophan }), ...place } // who may see it depends on the unit
    // The later entries win: the register's code replaces the one in the record, and the removal
    // of private fields goes over anything of that name in the base.
    return { maNV, base: { ...base, maNV, ...lies, ...noPrivateFields(), source: 'import', updatedAt }, pii }
  })
  // People without any private value get no private part written. The code is added after this
  // test, since it would make every row count as filled.
  const personal = files
    .filter(({ pii }) => Object.values(pii).some((value) => value.trim()))
    .map(({ maNV, pii }) => ({ ...pii, maNV }))

  // The news may lack a birthday that has not changed, so it is taken from the record or the
  // register for the checks of days below.
  const incoming = people.map(({ record, maNV, news, worker }) => ({
    now: { ...registerFieldsOf(news), ngay_sinh: record.ngaySinh || worker?.ngay_sinh, idnhanvien: maNV },
    known: worker,
  }))
  // Thrown before the first write; importHoso shows the text to the person.
  const faults = impossibleDays(incoming)
  if (faults) throw new Error(faults)
  // Only people already in the register whose last day in the file is a valid day and differs from
  // the stored one. A workbook that repeats the known day makes nobody a leaver.
  const leavers = people.flatMap(({ record: { ngayNghi: day }, maNV: idnhanvien, worker }) =>
    worker && isDay(day) && day !== dayOf(worker.ngay_nghi_viec) ? [{ idnhanvien, day }] : [],
  )
  const doubts = [...unlikelyDays(incoming), ...(leavers.length ? await SanluongAssign.takenAfter(leavers) : [])]
  if (!(await askOnce(doubts, read))) return
  // Before the files: what these say already is no news to the register when a broken import is made again.
  say(`Đang đồng bộ ${people.length} công nhân…`)
  const moves = await SanluongAssign.movesToday()
  await writeAll(people, 'Đã ghi', (batch, { maNV, news, worker, place }) => {
    // A new worker gets these fields as empty texts, so that they exist even if the workbook lacks
    // them; the spreads below fill in what it has. For a known worker only the news is written.
    const change: Partial<Worker> = {
      ...(!worker && { ten_nhanvien: '', idphongban: '', idbophan: '', ngay_vao_lam: '', ngay_nghi_viec: '' }),
      ...registerFieldsOf(news),
      ...place,
      idnhanvien: maNV,
      updatedAt,
      source: 'import-nhansu',
    }
    // A known worker keeps the document he has, whatever id his code would give.
    batch.set(doc(db, COL.workers, worker?.id ?? personnelFileId(maNV)), change, { merge: true })
    // The move goes into the same batch as the new place, and `worker` still holds the place
    // before it.
    if (worker) logMove(batch, worker, place, moves)
  })
  say(`Đang ghi ${files.length} hồ sơ…`)
  const bases = files.map(({ base }) => base)
  await saveRows(COL_HR.nhansu, bases, ({ maNV }) => maNV)
  // Of people in the register alone, where the importer was not given personal data.
  const kept = await savePersonalParts(personal)
  const placed = people.filter(({ worker, place }) => place.idphongban ?? worker?.idphongban).length
  // The register is read again before the roster is dropped and built anew. Nobody waits for the
  // roster, so the report does not depend on it.
  await loadMaster()
  forgetRoster()
  void ensureRoster()
  // Only private parts that were really written count: of 50 with 8 kept, the log says 42.
  void slAudit('hoso_import', { count: people.length, pii: personal.length - kept })
  say('')
  changed('personnelFiles')
  const open = await stillOpenAccounts(leavers.map(({ idnhanvien }) => idnhanvien))
  // A `kept` of 0 and an empty `open` fall out in the filter below, so their lines appear only
  // when they have something to say.
  const told = [
    `✅ Import ${people.length} nhân sự → roster + ${personal.length - kept} hồ sơ PII (tách riêng) + danh sách công nhân.`,
    `Gán được đội/điểm tiếp nhận cho ${placed} người (số còn lại không thuộc đội sản xuất → không có đội/điểm tiếp nhận).`,
    kept &&
      `⚠ ${kept} người đã có CCCD, tài khoản ngân hàng hoặc bảo hiểm khác với file: chỉ người có quyền PII mới sửa được, nên giữ nguyên.`,
    open && `⚠ ${open}`,
  ]
  void showAlert(told.filter(Boolean).join('\n'))
}

publish({ importOrg, importHoso })
declare module '#utils/news' {
  interface News {
    /** Departments, sections or personnel files came from a workbook. */
    personnelFiles: void
  }
}
