// A statement on paper: the Excel sheet for signature, its vouchers as a ZIP, and as one PDF.
import { showToast } from '#components/toast'
import { reasonOf } from '#utils/reason'
import { dayFirst } from '#hosomuasam/core/dates'
import { asNumber } from '#hosomuasam/core/numbers'
import { ghepPdf, whileButtonBusy } from '#hosomuasam/documents/merge-pdf'
import type { Statement, StatementLine } from '#records/payment-statements'
import { getBytes, ref, storage } from '#utils/server/files'
import { savePdf } from '#utils/papers/pdf-changing'
import { saveFile } from '#utils/papers/save-file'
import { fileName, freeName } from '#utils/text'
import { settings } from '#utils/settings'
import { tenBk, thuTuTepBk, currencyOf, tinhBangKe } from './core/statement'
import { latestStatement } from './statements'

const fileTitle = (statement: Statement) => fileName(tenBk(statement))

/**
 * Describes the sheet as data for BaoCaoExcel. The six columns, the cells of each row and the
 * cells of the total go by position, so a column added to one must be added to all three.
 */
function statementSheet(statement: Statement) {
  const { lines, total } = tinhBangKe(statement)
  // One foreign currency is named in the headings; with none or several they say "ngoại tệ", since
  // no single code would fit.
  const foreign = new Set(lines.map(currencyOf).filter((code) => code !== 'VND'))
  const cur = foreign.size === 1 ? [...foreign][0] : 'ngoại tệ'
  const charged = lines.some((line) => asNumber(line.vnd_sao_ke) > 0)
  // Lines with an amount but no value in dong add nothing to the total, so their numbers go into a
  // note on the paper.
  const open = lines.filter((line) => asNumber(line.so_tien) && !line.vnd).map(({ number }) => number)
  // The rate is blank where it did not decide the amount: for VND, and for lines that take the
  // card's actual charge. A blank does not force decimals on the column, because Number('') is 0,
  // a whole number.
  const rateOf = (line: StatementLine) =>
    currencyOf(line) === 'VND' || asNumber(line.vnd_sao_ke) > 0 ? '' : asNumber(line.ty_gia) || ''
  // Rounded, 174,07 đ for a yen would no longer give the amount beside it.
  const exact = lines.some((line) => !Number.isInteger(Number(rateOf(line))))
  return {
    sheet: 'BangKe',
    huong: 'doc',
    coQuanTren: settings.groupName.toUpperCase(),
    congTy: settings.companyName.replace('Cổ phần', 'CP').toUpperCase(),
    tieuDe: 'BẢNG KÊ THANH TOÁN',
    ngay: false,
    cot: [
      { ten: 'STT', rong: 5, kieu: 'stt' },
      { ten: 'Người Thanh Toán', rong: 22, kieu: 'chu' },
      { ten: 'Ngày thanh toán', rong: 15, kieu: 'ma' },
      { ten: `Giá ${cur}`, rong: 10, kieu: 'so2' },
      { ten: `Tỷ giá ${cur} - VNĐ`, rong: 17, kieu: exact ? 'so2' : 'so' },
      { ten: 'VNĐ', rong: 14, kieu: 'so' },
    ],
    dong: lines.map((line) => {
      // A VND line leaves the foreign column empty and shows its amount only under VNĐ.
      const foreignAmount = currencyOf(line) === 'VND' ? '' : asNumber(line.so_tien) || ''
      return [line.number, line.nguoi || '', dayFirst(line.ngay_tt), foreignAmount, rateOf(line), line.vnd || '']
    }),
    tong: { nhan: 'Tổng', gia: ['', '', '', '', '', total] },
    ghiChu: [
      statement.ghi_chu_ty_gia?.trim() ||
        `Tỷ giá USD - VND lấy từ giá ${statement.loai_ty_gia === 'ban' ? 'bán' : 'mua'} USD của ngân hàng vietcombank tại thời điểm thanh toán`,
      ...(open.length ? [`Tổng chưa gồm dòng ${open.join(', ')}: chưa có tỷ giá.`] : []), // whoever signs must know
      ...(charged ? ['Dòng không ghi tỷ giá: lấy số tiền thực trừ trên sao kê thẻ.'] : []),
    ],
    ky: ['', 'NGƯỜI LẬP BẢNG'],
    kyTen: ['', statement.tao_boi_ten ?? ''],
  } as const
}

/**
 * Takes the message first and gives back the handler, so it serves both a catch block and a
 * promise's catch.
 */
const failed = (what: string) => (error: unknown) => {
  console.error(error)
  showToast(`${what}: ${reasonOf(error)}`, 'error')
}

export async function xuatExcelBk() {
  try {
    // The Excel module is loaded only when someone exports, side by side with the statement.
    const [statement, { BaoCaoExcel }] = await Promise.all([latestStatement(), import('#utils/papers/excel-report')])
    await BaoCaoExcel.xuat({ tenTep: `Bang ke ${fileTitle(statement)}.xlsx`, ...statementSheet(statement) })
  } catch (error) {
    failed('Không xuất được Excel')(error)
  }
}

/** The statement as it is stored now; undefined, and said so, when it has no vouchers. */
async function withVouchers() {
  const statement = await latestStatement()
  if (statement.tep.length) return statement
  showToast('Bảng kê chưa có file chứng từ', 'error')
  return undefined
}

export async function xuatZipBk() {
  try {
    const statement = await withVouchers()
    if (!statement) return
    showToast('Đang gom chứng từ…', 'info')
    // Loaded only after the check for vouchers, so a statement without any does not fetch the
    // library.
    const { zipSync } = await import('fflate')
    const files: Record<string, Uint8Array> = {}
    const missing: string[] = []
    for (const { ten, path } of statement.tep)
      try {
        // Each file has its own try: one that cannot be fetched is noted by name and the rest
        // still go into the archive.
        const content = new Uint8Array(await getBytes(ref(storage, path)))
        // Names already in the archive are passed over; otherwise a second "invoice.pdf" would
        // replace the first under the same key.
        files[freeName(ten, (name) => name in files)] = content
      } catch (error) {
        console.error(error)
        missing.push(ten)
      }
    // If nothing could be fetched, the error stops an empty archive from being saved. The list is
    // not empty here, as withVouchers has checked, so 0 missing cannot equal it.
    if (missing.length === statement.tep.length) throw new Error('không tải được file nào')
    saveFile(`Chung tu ${fileTitle(statement)}.zip`, zipSync(files) as Uint8Array<ArrayBuffer>, 'application/zip')
    // The archive is saved even when incomplete; this warning names what must be added by hand.
    if (missing.length) showToast(`Thiếu ${missing.length} file không tải được: ${missing.join(', ')}`, 'warning')
  } catch (error) {
    failed('Không gom được chứng từ')(error)
  }
}

/**
 * The catch stands outside whileButtonBusy, so a failure in any step, from reading the statement
 * to saving, ends in one message.
 */
export const xuatPdfGopBk = (button: HTMLButtonElement) =>
  whileButtonBusy(button, async () => {
    const statement = await withVouchers()
    if (!statement) return
    // Files go in the order that thuTuTepBk gives, not as they were attached. Those that cannot be
    // merged come back by name instead of stopping the rest.
    const { merged, failed: missing } = await ghepPdf(thuTuTepBk(statement), button)
    merged.setTitle(`Chứng từ thanh toán — ${tenBk(statement)}`)
    saveFile(`Chung tu ${fileTitle(statement)}.pdf`, await savePdf(merged), 'application/pdf')
    // The first figure counts the attached files, so with 5 attached and 2 missing the message
    // says 3/5.
    const [all, pages] = [statement.tep.length, merged.getPageCount()]
    if (!missing.length) showToast(`Đã ghép ${all} file thành 1 PDF (${pages} trang)`, 'info')
    else
      showToast(
        `Đã ghép ${all - missing.length}/${all} file (${pages} trang). Không ghép được: ${missing.join(', ')}`,
        'error',
      )
  }).catch(failed('Không ghép được chứng từ'))
