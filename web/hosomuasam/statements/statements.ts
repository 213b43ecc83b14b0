// The payment statements: the list, the open one, and how it is opened, made and saved.
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast, takeBackMessages } from '#components/toast'
import { showDialog } from '#hosomuasam/messages'
import { loadIndex } from '#hosomuasam/packages/lists'
import { seesAllPackages } from '#hosomuasam/page'
import type { Statement, Voucher } from '#records/payment-statements'
import { C_BK } from '#records/procurement'
import { removeFile } from '#utils/offline/attachments'
import { whenPageReturns } from '#utils/lists/coming-back'
import { instantOf, thisMoment } from '#utils/dates'
import { answered, collection, db, doc, getDocFromServer, getDocs, query, serverTimestamp, where } from '#utils/db'
import { getMetadata, ref, storage } from '#utils/server/files'
import { saveBeforeLeaving, VersionedDraft } from '#hosomuasam/versioned-draft'
import { NewerVersion, saveVersion } from '#hosomuasam/versioned-save'
import { withoutDuplicates, withoutEmptyPayers, laTenNguoi, nguoiGoiY, newPayer } from './core/clean-up'
import { bangKeMoi, wholeStatement, soHoaDonCua, tenBk } from './core/statement'
import { ganNguoiTheoThe } from './core/vouchers'

export const statementDraft = new VersionedDraft<Statement>(C_BK)
saveBeforeLeaving(statementDraft)
/** Say it after every change of the open statement. */
export const henLuuBk = () => statementDraft.changed()
export const luuBk = () => statementDraft.save()

export const statementPage = {
  /** Newest first; null until it has been read. */
  statements: null as (Statement & { id: string })[] | null,
  get statement() {
    return statementDraft.doc
  },
  get statementId() {
    return statementDraft.id
  },
}

const stamps = () => ({ sua_luc: serverTimestamp(), sua_boi: me.id, sua_boi_ten: me.name })

statementDraft.events = {
  stamps,
  state: redraw,
  saved: keepRow,
  failed(error, id, rest) {
    const why = error instanceof NewerVersion ? 'Bảng kê vừa được sửa ở nơi khác — tải lại trang' : reasonOf(error)
    const what = `${rest ? 'một phần ' : ''}bảng kê${id === statementDraft.id ? '' : ' trước'}`
    showToast(`Không lưu được ${what}: ${why}`, 'error')
  },
}

function keepRow(id: string, stored: Statement) {
  if (id === statementDraft.id) for (const part of ['', 'một phần ']) takeBackMessages(`Không lưu được ${part}bảng kê:`)
  const rows = statementPage.statements ?? []
  const before = rows.find((one) => one.id === id)
  const row = { ...stored, id, tao_luc: before?.tao_luc ?? stored.tao_luc, sua_luc: thisMoment() }
  if (statementPage.statements)
    statementPage.statements = rows.flatMap((one) => (one.id === id ? (row.da_xoa ? [] : [row]) : [one]))
  redraw()
  // A colleague may be about to pay the same invoice.
  if (soHoaDonCua(row).length) loadIndex(0).then(redraw, console.error)
}

const made = ({ tao_luc }: Statement) => Math.floor((instantOf(tao_luc)?.getTime() ?? 0) / 1000)

export async function taiDsBk() {
  const all = collection(db, C_BK)
  const found = answered(await getDocs(seesAllPackages() ? all : query(all, where('tao_boi', '==', me.id))))
  statementPage.statements = found.docs
    .map((one) => ({ ...wholeStatement(one.data() as Partial<Statement>), id: one.id }))
    .filter(({ da_xoa }) => !da_xoa)
    .sort((a, b) => made(b) - made(a) || (b.thang ?? '').localeCompare(a.thang ?? ''))
}

/** False when the person wants to stay with what could not be saved. */
export async function leaveStatement() {
  return (
    (await luuBk()) ||
    ask({
      title: 'Bảng kê đang mở chưa lưu được',
      text: `Phần vừa sửa ở “${tenBk(statementPage.statement!)}” chưa lưu. Rời bảng kê này thì phần đó mất.`,
      yes: 'Bỏ phần chưa lưu',
      no: 'Ở lại bảng kê này',
      danger: true,
    })
  )
}

const read = async (id: string) => (await getDocFromServer(doc(db, C_BK, id))).data() as Partial<Statement> | undefined

let asked = 0

/** `anew`: the stored statement takes the place of what was typed here. */
export async function moBangKe(id: string, anew = false) {
  const request = ++asked
  if (!anew && !(await leaveStatement())) return
  let stored
  try {
    stored = await read(id)
  } catch (error) {
    console.error(error)
    return showToast(`Không mở được bảng kê: ${reasonOf(error)}`, 'error')
  }
  if (request !== asked) return // another one was chosen meanwhile
  if (!stored || stored.da_xoa) return showToast('Không tìm thấy bảng kê', 'error')
  if (!anew && statementDraft.unsaved && !(await leaveStatement())) return // somebody typed on while it was read
  statementDraft.open(id, wholeStatement(stored), stored._ver ?? 0)
  redraw()
  scrollTo(0, 0)
  loadIndex().then(redraw, console.error)
  // Whoever only looks at the statement of somebody else writes nothing into it.
  if (me.writes && stored.tao_boi === me.id) await tidy(statementDraft.doc!)
}

export function closeStatement() {
  asked++
  statementDraft.close()
  redraw()
}

/** Before something is printed of it: the open statement as it is stored now, with what was typed here. */
export async function latestStatement(): Promise<Statement> {
  if (me.writes) await luuBk()
  if (statementDraft.state === 'conflict') throw new Error('bảng kê vừa được sửa ở nơi khác — tải lại bản mới trước')
  const { id } = statementDraft
  const stored = await read(id)
  if (stored && id === statementDraft.id && !statementDraft.unsaved && (stored._ver ?? 0) > statementDraft.version) {
    statementDraft.open(id, wholeStatement(stored), stored._ver)
    redraw()
  }
  return statementDraft.doc!
}

// Gone on with on the telephone meanwhile: what is typed into an older version could not be stored.
whenPageReturns(() => statementDraft.id && latestStatement().catch(console.error))

/**
 * Files that were stored more than once. Name and size only hint at it (a supplier's "receipt.pdf" of two months may
 * have both in common): the content decides.
 */
async function withoutRepeatedFiles(files: readonly Voucher[]): Promise<{ kept: Voucher[]; dropped: Voucher[] }> {
  const looks = (file: Voucher) => `${file.co} ${file.ten}`
  const known = new Set<string>()
  const [kept, dropped]: Voucher[][] = [[], []]
  for (const file of files) {
    const alike = files.filter((one) => looks(one) === looks(file)).length > 1
    const sum = alike && (await getMetadata(ref(storage, file.path)).catch(() => null))?.md5Hash
    const key = sum && `${looks(file)} ${sum}`
    if (key && known.has(key)) dropped!.push(file)
    else kept!.push(file)
    if (key) known.add(key)
  }
  return { kept: kept!, dropped: dropped! }
}

/** Tidies a statement that was just opened, and offers payers where there are none. */
async function tidy(statement: Statement) {
  const before = JSON.stringify(statement)
  const { dropped } = await withoutRepeatedFiles(statement.tep)
  if (statementDraft.doc !== statement) return
  statement.tep = statement.tep.filter((file) => !dropped.includes(file))
  const lines = withoutDuplicates(statement.dong)
  const repeated = statement.dong.length - lines.length
  if (repeated) statement.dong = lines
  statement.nguoi = withoutEmptyPayers(statement)
  if (!statement.nguoi.some(({ ten }) => ten === statement.nguoi_nhan_gop)) statement.nguoi_nhan_gop = ''
  const maker = me.name
  if (!statement.nguoi.length) statement.nguoi = nguoiGoiY(statement, maker).map(newPayer)
  const isPayer = laTenNguoi(maker) && statement.nguoi.some(({ ten }) => ten === maker)
  if (statement.gop_mot_nguoi && !statement.nguoi_nhan_gop && isPayer) statement.nguoi_nhan_gop = maker
  ganNguoiTheoThe(statement)
  if (JSON.stringify(statement) === before) return
  henLuuBk()
  redraw()
  const parts = [dropped.length && `${dropped.length} file trùng`, repeated && `${repeated} dòng trùng`].filter(Boolean)
  if (parts.length) setTimeout(() => showToast(`Đã dọn ${parts.join(', ')} do đọc lại nhiều lần`, 'info'), 300)
  if (dropped.length && (await luuBk())) await deleteVoucherFiles(dropped, statement.tep)
}

/** Out of the file store, once no stored record names them any more. */
export const deleteVoucherFiles = (files: readonly Voucher[], kept: readonly Voucher[]) =>
  Promise.all(files.filter(({ path }) => !kept.some((one) => one.path === path)).map(({ path }) => removeFile(path)))

let making = false

export async function taoBangKe({ month, name = '', before }: { month: string; name?: string; before?: Statement }) {
  if (making || !(await leaveStatement())) return
  making = true
  try {
    const place = doc(collection(db, C_BK))
    const record = { ...bangKeMoi(month, before), ten: name, tao_boi: me.id, tao_boi_ten: me.name }
    await saveVersion(place, { ...record, tao_luc: serverTimestamp(), ...stamps() }, 0)
    await taiDsBk().catch(console.error) // it is made all the same
    await moBangKe(place.id, true)
    showToast(
      before
        ? 'Đã nhân bản bộ hồ sơ — chép chủ trương + người chi hộ, trống chứng từ'
        : 'Đã tạo bộ hồ sơ mới — đặt tên, khai chủ trương đã duyệt và người chi hộ',
      'info',
    )
  } finally {
    making = false
  }
}

/**
 * Changes the statement that a long work began with, also when another one is open by now: then as it is stored. Answers
 * whether it was saved.
 */
export async function changeStatement(id: string, change: (bk: Statement) => void): Promise<boolean> {
  if (statementDraft.id === id) {
    change(statementDraft.doc!)
    henLuuBk()
    redraw()
    return luuBk()
  }
  for (let attempt = 1; ; attempt++) {
    try {
      const stored = await read(id)
      if (!stored) throw new Error('không tìm thấy bảng kê')
      const statement = wholeStatement(stored)
      change(statement)
      const version = await saveVersion(doc(db, C_BK, id), { ...statement, ...stamps() }, stored._ver ?? 0)
      keepRow(id, { ...statement, _ver: version })
      return true
    } catch (error) {
      if (error instanceof NewerVersion && attempt < 5) continue
      statementDraft.events?.failed(error, id)
      return false
    }
  }
}

export function deleteStatement() {
  const statement = statementPage.statement
  if (!statement) return
  showDialog(
    'Xoá bộ hồ sơ thanh toán?',
    `Bộ “${tenBk(statement)}” sẽ bị ẩn khỏi danh sách. Dữ liệu vẫn giữ trong hệ thống (khôi phục được khi cần).`,
    [{ label: 'Xoá', look: 'danger', run: () => void hide(statement) }, { label: 'Huỷ' }],
  )
}

async function hide(statement: Statement) {
  statement.da_xoa = true
  henLuuBk()
  if (!(await luuBk())) {
    delete statement.da_xoa // else the next change would delete it after all
    return
  }
  if (statementPage.statement === statement) closeStatement()
}
