// The carbon footprint's work on whole periods: filling, copying and deleting one, importing a spreadsheet's lines, and
// looking whether the evidence files are still what was attached. Each is one commit: nothing is left half done.
import { createHash } from 'node:crypto'
import type { Operation } from '#backend/documents/admin'
import { carbonRights, faultOfPeriod } from '#backend/nortanegreen/rules/carbon'
import { staff } from '#backend/rules/people'
import type { Backend } from '#backend/services'
import { oneByOne } from '#backend/threads/index'
import {
  BANG_NAP_KHI_MO,
  CARBON_HOLDS,
  CARBON_PERIODS,
  type CarbonLogEntry,
  type CarbonPeriod,
  type CarbonProduct,
  type CarbonSite,
  type EvidenceFile,
  type InventoryLine,
} from '#records/carbon'
import { companyDocuments } from '#nortanegreen/company-data'
import { LAYERS, ALLOCATION_RULES } from '#nortanegreen/engine/constants'
import { type CarbonRight, isLocked, LOCKED, REFUSALS } from '#nortanegreen/rights'
import { logEntry, maId, maMoi, siteKey, timeText } from '#nortanegreen/store/entries'
import { keptEdits } from '#nortanegreen/store/kept-edits'
import { nameOfPerson } from '#records/personnel'
import { faultOf } from '#utils/documents/declared'
import { showNumber } from '#utils/numbers'
import { normCode } from '#utils/text'
import { askerOf, type Call, callable, FunctionError, only, staffOnly, sentText } from '#backend/functions/registry'

/**
 * Builds the guard that is handed to `callable`: the asker must hold this very right, and the
 * refusal shown is the one written for it.
 */
export const withRight = (right: CarbonRight) => only((ask) => carbonRights(ask).includes(right), REFUSALS[right])

/**
 * Leaves out the parts that are null or undefined, so (7) gives the period's own path and (7,
 * 'dong_lci') that of its table. Callers append a row's id themselves.
 */
export const carbonPath = (period: number | string, table?: string) =>
  [CARBON_PERIODS, period, table].filter((part) => part != null).join('/')

/**
 * Assumes by default that the caller means to change the period and then refuses a locked one.
 * Work that only reads has to pass false, as copying and the file check do; import and deletion
 * rely on the default.
 */
export function periodOf({ documents }: Backend, id: unknown, toChange = true) {
  // Only digits may go into the path: a slash in the id would make it point at something other
  // than a period.
  const period = /^\d+$/.test(String(id)) ? documents.get<CarbonPeriod>(carbonPath(String(id))) : null
  if (!period) throw new FunctionError('NOT_FOUND', `Không tìm thấy kỳ báo cáo ${sentText(String(id), 30)}`)
  if (toChange && isLocked(period)) throw new FunctionError('FAILED_PRECONDITION', LOCKED)
  // The id is given back as a number, whether the caller sent 7 or '7'. Comparisons with ids of
  // listed documents, which are texts, have to convert it.
  return { ...period, id: Number(id) }
}

type Change = Omit<Parameters<typeof logEntry>[0], 'nguoi'>
/**
 * Looks up the asker's name once and returns a function that turns each change into a log entry of
 * the given period. It writes nothing itself: the operation must go into the same commit as the
 * change it describes, or one could stand without the other.
 */
const logging = (call: Call, period: number) => {
  const nguoi = nameOfPerson(staff(askerOf(call)))
  return (change: Change): Operation => {
    const [id, entry] = logEntry({ ...change, nguoi })
    return { set: `${carbonPath(period, 'nhat_ky')}/${id}`, data: entry satisfies CarbonLogEntry }
  }
}

// Works only while there is no period at all, so sample records cannot mix with a period in use.
callable('cfpNapDuLieuMau', withRight('quan_tri'), ({ backend: { documents } }) => {
  if (documents.count(CARBON_PERIODS))
    throw new FunctionError('FAILED_PRECONDITION', 'Đã có kỳ báo cáo trong cơ sở dữ liệu.')
  const records = Object.entries(companyDocuments())
  // The enterprise and its factors outlive the last period: what people made of them stays.
  documents.commit(records.filter(([path]) => !documents.get(path)).map(([path, data]) => ({ set: path, data })))
  // Among the paths, the period's own is the one that has the period root and no third part; rows
  // of its tables have one. The sample records must therefore hold a period, or this lookup fails.
  return {
    du_an_id: maId(
      records.map(([path]) => path.split('/')).find(([root, , table]) => root === CARBON_PERIODS && !table)![1]!,
    ),
  }
})

/** What a new period takes over; scores, reviews, files and runs are about the old one's figures. */
const COPIED = [
  'dia_diem',
  'san_pham',
  'dong_lci',
  'bang_chung',
  'mo_dun',
  'cong_doan',
  'bieu_mau',
  'he_so_dan_xuat',
] as const

// Copies settings and the tables in COPIED under new ids. Without `giu_so_luong` the structure
// stays, while quantities and the papers behind them are emptied for the new year.
callable('cfpNhanBanKy', withRight('sua_du_lieu'), (call) => {
  const { data, backend } = call
  const source = periodOf(backend, data.du_an_id, false)
  const [ma, ten, ky_du_lieu] = [sentText(data.ma, 100), sentText(data.ten, 300), sentText(data.ky_du_lieu, 100)]
  if (!ma || !ten) throw new FunctionError('INVALID_ARGUMENT', 'Thiếu mã kỳ hoặc tên nghiên cứu.')
  const others = backend.documents.list<CarbonPeriod>(CARBON_PERIODS).map((one) => one.data)
  // The source's settings are tested with the new code and data period already in place, against
  // every existing period, the source included.
  const fault = faultOfPeriod({ ...source, ma, ky_du_lieu }, others)
  if (fault) throw new FunctionError('INVALID_ARGUMENT', fault)
  // Only a literal true keeps the figures; a missing or otherwise filled field empties them.
  const keeps = data.giu_so_luong === true
  const [id, tao_luc] = [maMoi(), timeText()]
  const { id: _, sua_luc: _changed, ...settings } = source
  // The copy starts as DANG_LAM whatever the source's state, so that copying a locked period gives
  // one that can be worked on.
  const period = {
    ...settings,
    ma,
    ten,
    ky_du_lieu,
    tao_luc,
    trang_thai: 'DANG_LAM',
    ...(!keeps && { dluc_da_danh_gia: false, dluc_kgco2e: null }),
  }
  // Every row gets its new id before the first reference is rewritten, so the order of the tables
  // does not matter.
  const rows = COPIED.flatMap((table) =>
    backend.documents
      .list<Record<string, unknown>>(carbonPath(source.id, table))
      .map((row) => ({ table, ...row, next: maMoi() })),
  )
  const ids = new Map(rows.map((row) => [`${row.table}/${row.id}`, row.next]))
  // Translates a reference into the new period. If site 12 was copied as 90, 'dia_diem/12' gives
  // 90; the table is part of the key because two tables could use the same id. A reference to a
  // row that was not copied becomes null and does not point back into the old period.
  const moved = (table: string, old: unknown) => (old == null ? null : (ids.get(`${table}/${String(old)}`) ?? null))
  const copies = rows.map(({ table, data: stored, next }): Operation => {
    const { id: _old, sua_luc: _then, ...record } = stored
    record.tao_luc = tao_luc
    // The test with `in` keeps these fields from being added to records of tables that do not have
    // them.
    if ('dia_diem_id' in record) record.dia_diem_id = moved('dia_diem', record.dia_diem_id)
    if ('san_pham_id' in record) record.san_pham_id = moved('san_pham', record.san_pham_id)
    if (table === 'san_pham') Object.assign(record, { ky_du_lieu }, !keeps && { san_luong: null })
    if (table === 'dong_lci' && !keeps) Object.assign(record, { so_luong: null, ngay_cap_nhat: null, chung_tu: null })
    // Last year's papers prove nothing of the new one.
    if (table === 'bang_chung' && !keeps) Object.assign(record, { chung_tu: null, ngay_chung_tu: null })
    return { set: `${carbonPath(id, table)}/${next}`, data: record }
  })
  const ghi_chu = `Nhân bản từ kỳ ${source.ma}`
  backend.documents.commit([
    { set: carbonPath(id), data: period },
    ...copies,
    logging(call, id)({ bang: 'du_an', id, hanh_dong: 'THEM', sau: period, ghi_chu }),
  ])
  return { du_an_id: id }
})

/** The files go with their records. That the period was deleted stands in another one's log, where there is one. */
callable('cfpXoaKy', withRight('quan_tri'), (call) => {
  const { documents } = call.backend
  const period = periodOf(call.backend, call.data.du_an_id)
  const others = documents.list<CarbonPeriod>(CARBON_PERIODS, {
    where: [['doanh_nghiep_id', '==', period.doanh_nghiep_id ?? null]],
  })
  // The period's own log is deleted with it, so the entry goes to another period of the same
  // enterprise, the last one listed. With no such period, no entry is written.
  const witness = others.filter(({ id }) => id !== String(period.id)).at(-1)
  // Rows are deleted path by path, so a table that is added to periods later must also be named
  // here or in BANG_NAP_KHI_MO.
  documents.commit([
    ...[...BANG_NAP_KHI_MO, 'lan_tinh', 'nhat_ky', 'dang_nhap'].flatMap((table) =>
      documents.list(carbonPath(period.id, table)).map(({ path }) => ({ delete: path })),
    ),
    { delete: carbonPath(period.id) },
    ...(witness
      ? [logging(call, maId(witness.id))({ bang: 'du_an', id: period.id, hanh_dong: 'XOA', truoc: period })]
      : []),
  ])
  return { da_xoa: 1 }
})

/**
 * Texts taken over as sent, cut to length, with blanks stored as null. Fields that need a check of
 * their own, such as layer, quantity and allocation rule, are handled separately.
 */
const TEXTS = [
  'nhom',
  'don_vi',
  'ef_code',
  'scope',
  'loai_dong',
  'trang_thai',
  'evidence_id',
  'chung_tu',
  'chu_du_lieu',
  'ngay_cap_nhat',
  'ghi_chu',
] as const
/** The company's own year has some 1,300. */
const MOST_LINES = 5000
/**
 * An unknown code becomes null. For a layer that refuses the whole import; for an allocation rule
 * the line is merely stored without one.
 */
const listed = (codes: object, code: string) => (Object.values(codes).includes(code) ? code : null)

/** Lines of one source; with `thay_the` those that it brought earlier go, once the new ones stand. */
callable('cfpNhapDong', withRight('sua_du_lieu'), (call) => {
  const { data, backend } = call
  const { documents } = backend
  const period = periodOf(backend, data.du_an_id)
  // Some devices write the accents of file names as signs of their own.
  const nguon_import = sentText(data.nguon_import, 300).normalize('NFC')
  const lines = (Array.isArray(data.dong) ? data.dong : []) as Record<string, unknown>[]
  if (!nguon_import || !lines.length) throw new FunctionError('INVALID_ARGUMENT', 'Không có dòng nào để ghi.')
  if (lines.length > MOST_LINES)
    throw new FunctionError('INVALID_ARGUMENT', `Mỗi lần nhập nhiều nhất ${showNumber(MOST_LINES)} dòng.`)

  const sites = new Map(
    documents
      .list<CarbonSite>(carbonPath(period.id, 'dia_diem'))
      .map((site) => [siteKey(site.data.ten), maId(site.id)]),
  )
  const products = new Map(
    documents
      .list<CarbonProduct>(carbonPath(period.id, 'san_pham'))
      .map((one) => [normCode(one.data.ma), maId(one.id)]),
  )
  const [dia_diem_moi, missing] = [[] as string[], new Set<string>()]
  const log = logging(call, period.id)
  const ghi_chu = `Nhập từ Excel ${nguon_import}`
  const operations: Operation[] = []
  // Queues the record with its log entry and returns the new id at once, so a line can refer to a
  // site that is itself still waiting for the commit.
  const add = (table: string, record: object) => {
    const id = maMoi()
    const sau = { ...record, tao_luc: timeText() }
    operations.push(
      { set: `${carbonPath(period.id, table)}/${id}`, data: sau },
      log({ bang: table, id, hanh_dong: 'THEM', sau, ghi_chu }),
    )
    return id
  }
  const added: InventoryLine[] = []

  for (const line of lines) {
    const [site, product, ten_vat_tu] = [
      sentText(line.dia_diem, 300),
      sentText(line.ma_san_pham, 100),
      sentText(line.ten_vat_tu, 500),
    ]
    const quantity = line.so_luong ?? null
    const lop = listed(LAYERS, sentText(line.lop))
    // A missing quantity is allowed and stays null, and 0 remains a number of its own. A number
    // sent as text, such as '12', is refused.
    const isPossible =
      quantity === null || (typeof quantity === 'number' && !faultOf(CARBON_HOLDS.dong_lci, 'so_luong', quantity))
    if (!ten_vat_tu || !lop || !isPossible)
      throw new FunctionError('INVALID_ARGUMENT', `Dòng ${sentText(String(line.dong_nguon), 20)} không hợp lệ.`)
    // A site unknown to the period is created and entered in the map right away, so later lines
    // with the same name reuse it. Its kind follows from the layer of the first line that names
    // it.
    if (site && !sites.has(siteKey(site))) {
      sites.set(siteKey(site), add('dia_diem', { ten: site, loai: lop.startsWith('NT') ? 'NONG_TRUONG' : 'NHA_MAY' }))
      dia_diem_moi.push(site)
    }
    // An unknown product code does not stop the import: the line is stored without a product, and
    // the code is reported back in `san_pham_thieu`.
    const san_pham_id = products.get(normCode(product)) ?? null
    if (product && san_pham_id === null) missing.add(product)
    const record: Omit<InventoryLine, 'id'> = {
      ...Object.fromEntries(TEXTS.map((field) => [field, sentText(line[field], 2000) || null])),
      lop,
      ten_vat_tu,
      nguon_import,
      so_luong: quantity as number | null,
      quy_tac_phan_bo: listed(ALLOCATION_RULES, sentText(line.quy_tac_phan_bo)),
      dia_diem_id: site ? sites.get(siteKey(site))! : null,
      san_pham_id,
    }
    added.push({ ...record, id: add('dong_lci', record) })
  }
  // Read before the commit, so the new lines, which carry the same source name, are not among
  // those to delete.
  const old = data.thay_the
    ? documents.list<InventoryLine>(carbonPath(period.id, 'dong_lci'), {
        where: [['nguon_import', '==', nguon_import]],
      })
    : []
  for (const { path, id, data: truoc } of old)
    operations.push({ delete: path }, log({ bang: 'dong_lci', id, hanh_dong: 'XOA', truoc, ghi_chu }))
  const edits = old.length
    ? documents.list<CarbonLogEntry>(carbonPath(period.id, 'nhat_ky'), { where: [['bang', '==', 'dong_lci']] })
    : []
  const kept = keptEdits(
    added,
    old.map(({ id, data: line }) => ({ ...line, id: maId(id) })),
    edits.map((one) => one.data),
  )
  // These updates come after the operations that create the same lines. Each gets its own log
  // entry, so the file's value stays visible beside the one kept by hand.
  for (const { id, truoc, sau } of kept)
    operations.push(
      { update: `${carbonPath(period.id, 'dong_lci')}/${id}`, data: { ...sau, sua_luc: timeText() } },
      log({ bang: 'dong_lci', id, hanh_dong: 'SUA', truoc, sau, ghi_chu: `${ghi_chu}: giữ phần đã sửa tay` }),
    )
  documents.commit(operations)
  // Reports only kept edits that touch the quantity, with the kept figure beside the file's.
  const giu_so_luong = kept.flatMap(({ id, truoc, sau }) =>
    'so_luong' in sau
      ? {
          ten_vat_tu: added.find((line) => line.id === id)!.ten_vat_tu,
          so_luong: sau.so_luong,
          theo_tep: truoc.so_luong,
        }
      : [],
  )
  return { da_them: lines.length, dia_diem_moi, san_pham_thieu: [...missing], giu_sua_tay: kept.length, giu_so_luong }
})

/** One file at a time is in memory, however many people check at once. */
const digestsOf = oneByOne(async ({ files }: Backend, paths: readonly string[]) => {
  const digests = new Map<string, string | null>()
  // Two records can share a path; the set has it read once.
  for (const path of new Set(paths)) {
    const file = await files.get(path)
    digests.set(path, file && createHash('sha256').update(file.bytes).digest('hex'))
  }
  return digests
})

/** Reads every file anew: what is shown to a verifier must be true now. */
callable('cfpKiemTraTep', staffOnly, async (call) => {
  // Any one carbon right is enough to run the check.
  if (!carbonRights(askerOf(call)).length) throw new FunctionError('PERMISSION_DENIED', REFUSALS.xuat)
  const { documents } = call.backend
  const { id } = periodOf(call.backend, call.data.du_an_id, false)
  const records = documents.list<EvidenceFile>(carbonPath(id, 'tep_dinh_kem'))
  const digests = await digestsOf(
    call.backend,
    records.map(({ data }) => data.duong_dan),
  )
  const where = (fits: (digest: string | null, expected: string) => boolean) =>
    records.filter(({ data }) => fits(digests.get(data.duong_dan) ?? null, data.ma_bam)).map((one) => maId(one.id))
  // A file that is gone has no digest and is listed only under `mat_tep`. The comparison is exact,
  // so stored digests must be lower-case hex, as `digest('hex')` writes them.
  return { mat_tep: where((digest) => !digest), sai_bam: where((digest, expected) => !!digest && digest !== expected) }
})
