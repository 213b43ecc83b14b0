// The AI reads invoices and receipts into lines of the open statement; the files are kept with it.
import { ask } from '#components/dialog'
import { showToast } from '#components/toast'
import { reasonOf } from '#utils/reason'
import { asNumber } from '#hosomuasam/core/numbers'
import { isPdfOrPicture, storageName } from '#hosomuasam/quotations/files'
import type { StatementLine, Voucher } from '#records/payment-statements'
import { askAi, fileForAi, jsonOf } from '#utils/server/ai-gateway'
import { uploadFile } from '#utils/offline/attachments'
import { today } from '#utils/dates'
import { getBytes, ref, storage } from '#utils/server/files'
import { voucherKey, currencyOf, tyGiaGoiY } from './core/statement'
import { dongTuChungTu, gopCapTach, areTwoPayments, VOUCHER_PROMPT } from './core/vouchers'
import { traTyGiaBk } from './rates'
import { statementPage, changeStatement } from './statements'

/**
 * The limit is 18,874,368 bytes for a file, and a file of exactly that size is still taken.
 */
const MAX_BYTES = 18 * 1024 * 1024
/** Files of one request. */
const BATCH_SIZE = 4

/**
 * A quick comparison by name and size, made before contents are read. A stored voucher has them
 * under ten and co, so the presence of ten tells which kind b is.
 */
const alike = (a: File, b: File | Voucher) =>
  a.name === ('ten' in b ? b.ten : b.name) && a.size === ('co' in b ? b.co : b.size)

async function sameBytes(a: Blob, b: ArrayBuffer) {
  const [left, right] = [new Uint8Array(await a.arrayBuffer()), new Uint8Array(b)]
  return left.length === right.length && left.every((byte, at) => byte === right[at])
}
/** Two months of a supplier may share a file name and a size: only the same content is the same file. */
async function isStored(file: File, stored: readonly Voucher[]) {
  for (const one of stored.filter((voucher) => alike(file, voucher))) {
    const bytes = await getBytes(ref(storage, one.path)).catch(() => null)
    // If the stored copy cannot be fetched, name and size have to do and the file counts as
    // stored, which avoids reading the same voucher into lines twice.
    if (!bytes || (await sameBytes(file, bytes))) return true
  }
  return false
}
/**
 * Compares with the stored files and also with those already accepted from this choice, so the
 * same file picked twice is read once. Bytes are compared just for files alike in name and size.
 */
async function newFiles(files: readonly File[], stored: readonly Voucher[]) {
  const fresh: File[] = []
  for (const file of files) {
    let repeated = await isStored(file, stored)
    for (const one of fresh) repeated ||= alike(file, one) && (await sameBytes(file, await one.arrayBuffer()))
    if (!repeated) fresh.push(file)
  }
  return fresh
}

async function readAll(files: readonly File[]) {
  const vouchers: unknown[] = []
  // Nine files go out as requests of 4, 4 and 1, one after another. If one request fails, the
  // whole reading fails and the earlier answers are dropped.
  for (let at = 0; at < files.length; at += BATCH_SIZE) {
    const answer = await askAi({
      app: 'hosomuasam',
      system: VOUCHER_PROMPT,
      text: 'Đọc các chứng từ thanh toán trong tệp đính kèm.',
      json: true,
      maxOutputTokens: 8192,
      thinkingBudget: 1024,
      files: await Promise.all(files.slice(at, at + BATCH_SIZE).map(fileForAi)),
    })
    const read = jsonOf(answer) as { chung_tu?: unknown } | null
    // An answer without a list adds nothing and raises no error.
    if (Array.isArray(read?.chung_tu)) vouchers.push(...(read.chung_tu as unknown[]))
  }
  return vouchers
}

export async function docChungTuBk(chosen: readonly File[]) {
  const { statement, statementId: id } = statementPage
  if (!statement) return
  const taken = chosen.filter((file) => isPdfOrPicture(file) && file.size <= MAX_BYTES)
  if (!taken.length) return showToast('Chỉ nhận PDF / ảnh, tối đa 18 MB mỗi file', 'error')
  const files = await newFiles(taken, statement.tep)
  const known = taken.length - files.length
  if (!files.length) return showToast(`${known} file này đã có trong bảng kê — không đọc lại`, 'info')
  if (known) showToast(`Bỏ qua ${known} file đã có trong bảng kê`, 'info')
  showToast(`AI đang đọc ${files.length} file chứng từ…`, 'info')
  // Stays empty when the reading fails and the person chooses to keep just the files; the steps
  // below then run with no new lines.
  let lines: StatementLine[] = []
  try {
    lines = dongTuChungTu({ chung_tu: await readAll(files) }, statement)
  } catch (error) {
    console.error(error)
    const keeps = await ask({
      title: 'Lưu file, tự gõ các dòng?',
      text: `Không đọc được chứng từ: ${reasonOf(error)}`,
      yes: '📁 Chỉ lưu file',
      no: 'Để sau',
    })
    if (!keeps) return
  }
  // Reading takes a while. If another statement was opened meanwhile, the lines are not put into
  // it, and the files are not stored either.
  if (statementPage.statementId !== id) return showToast('Đã chuyển bảng kê khác — bỏ kết quả đọc', 'error')

  // Set inside the change below but declared out here, because the closing message counts with
  // them.
  let kept: StatementLine[] = []
  let pairs = 0
  // From here on the lines are saved, whatever is opened while the files go up.
  const saving = changeStatement(id, (now) => {
    const numberOf = (line: StatementLine, field: 'so_hd' | 'so_bn') => String(line[field] ?? '').trim()
    // A line counts as already there when it shares a number that is not blank and the two are not
    // separate payments. Blank numbers are not compared, or lines without a receipt would all look
    // alike.
    const has = (read: StatementLine, field: 'so_hd' | 'so_bn') =>
      !!numberOf(read, field) &&
      now.dong.some((line) => numberOf(line, field) === numberOf(read, field) && !areTwoPayments(line, read))
    // A receipt that names an invoice still without one brings its day and its card.
    const completes = (read: StatementLine) =>
      !!read.so_bn.trim() &&
      now.dong.some(
        (line) =>
          voucherKey(line.so_hd) === voucherKey(read.so_hd) && !numberOf(line, 'so_bn') && !areTwoPayments(line, read),
      )
    // Say invoice A is there without a receipt. Reading A alone again drops it, as its number is
    // known and it brings no receipt. Reading A with receipt R keeps it, because R is new and
    // completes the line; gopCapTach then gets both. A known receipt number drops the line in
    // either case.
    kept = lines.filter((line) => !has(line, 'so_bn') && (!has(line, 'so_hd') || completes(line)))
    // Notes, before merging, the lines whose rate equals the bank's, with their payment day. If
    // invoice A had the bank's rate of the 1st and its receipt brings the 3rd, the rate is emptied
    // below. A rate that differs from the bank's is not noted, and so it survives a change of day.
    const ofBank = new Map(
      now.dong.flatMap((line) => {
        const rate = tyGiaGoiY(now, line)
        return rate && rate === asNumber(line.ty_gia) ? [[line.so_hd, line.ngay_tt]] : []
      }),
    )
    const merged = gopCapTach([...now.dong, ...kept])
    now.dong = merged.lines
    // A receipt brings the day of payment: the bank's rate of the day before it is looked up anew.
    for (const line of now.dong) if ((ofBank.get(line.so_hd) ?? line.ngay_tt) !== line.ngay_tt) line.ty_gia = ''
    pairs = merged.pairCount
  })
  const stored = await storeFiles(id, files)
  const withLines = await saving
  // The first change is awaited before the stored files are added in a second one. When no file
  // could be stored, the outcome of the first decides.
  const saved = stored.length ? await changeStatement(id, (now) => void now.tep.push(...stored)) : withLines
  if (!saved) return // it was said why
  if (!lines.length) return showToast(`Đã lưu ${stored.length} file chứng từ — bấm ＋ Thêm dòng để tự gõ`, 'info')
  const dropped = lines.length - kept.length
  // A receipt merged into an invoice adds no row: three kept lines with one pair are told as two
  // added.
  showToast(
    [
      `Đã thêm ${kept.length - pairs} dòng`,
      pairs ? ` (ghép ${pairs} biên nhận vào hoá đơn đã có)` : '',
      dropped ? ` (bỏ ${dropped} hoá đơn đã có)` : '',
      ' — kiểm người thanh toán, chủ trương từng dòng',
    ].join(''),
    'info',
  )
  // traTyGiaBk works on whatever statement is open, hence the check of the id. With false it
  // leaves lines that have a rate alone and fills the ones emptied above.
  if (statementPage.statementId === id && kept.some((line) => currencyOf(line) !== 'VND')) await traTyGiaBk(false)
}

async function storeFiles(id: string, files: readonly File[]) {
  const stored: Voucher[] = []
  for (const file of files) {
    // The time in front of the name separates files of the same name that are uploaded at
    // different moments.
    const path = `hsmsbk/${id}/${Date.now()}-${storageName(file.name)}`
    try {
      // A file without a type is sent as a PDF.
      await uploadFile(path, file.type ? file : new Blob([file], { type: 'application/pdf' }))
      // Added after the upload has succeeded, so a failed file does not get an entry in the
      // statement.
      stored.push({ ten: file.name, path, co: file.size, luc: today() })
    } catch (error) {
      console.error(error)
      showToast(`Không lưu được file ${file.name}: ${reasonOf(error)}`, 'error')
    }
  }
  return stored
}
