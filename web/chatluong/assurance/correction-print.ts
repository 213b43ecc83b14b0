// Corrective actions on paper: one request, the repairs of an audit round, and the two books.
import { html, nothing } from 'lit-html'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { markupOf } from '#components/print/markup'
import { showToast } from '#components/toast'
import type { CorrectionKind, CorrectiveAction } from '#records/corrective-actions'
import { indicatorLabel } from '#chatluong/assurance/core/assured'
import { auditPeriod, auditName } from '#chatluong/assurance/core/audits-rules'
import { correctionKind, CAR_LOAI, CAR_NGUON, CAR_TRANGTHAI } from '#chatluong/assurance/core/corrections-rules'
import { formCodeMarkup } from '#chatluong/frame/form-templates'
import { asStoredNow } from '#chatluong/frame/lists'
import { knowPeople } from '#chatluong/frame/organisation'
import { department } from '#chatluong/frame/paper'
import { showReportPreview } from '#chatluong/frame/preview'
import { type PrintColumn, printTable } from '#chatluong/register-frame/register-print'
import { showDay } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { PRINT_STYLES } from '#utils/papers/printed-sheets'
import { leadOf } from './audits'
import { audits, corrections } from './assurance-books'

const printStyle = (page = 'portrait; margin: 15mm') => `
  @page { size: A4 ${page}; } ${PRINT_STYLES}
  body { margin: 0; padding: 0 1px; font: 13pt/1.5 'Times New Roman', serif; }
  h1 { margin: 4mm 0 0; font-size: 14pt; text-align: center; text-transform: uppercase; }
  .sub { margin: 0 0 3mm; font-size: 11pt; font-style: italic; text-align: center; }
  table { width: 100%; border-collapse: collapse; }
  th, td { padding: 1mm 1.5mm; border: 1px solid #000; vertical-align: top; font-size: 11pt; line-height: 1.35; }
  td { white-space: pre-line; }
  th { background: #eee; print-color-adjust: exact; -webkit-print-color-adjust: exact; }
  th:last-child { min-width: 27mm; }
  .c { text-align: center; } .line { white-space: nowrap; }
  th small { display: block; font-style: italic; font-weight: normal; }
  .ends { display: flex; gap: 5mm; justify-content: space-between; font-size: 12pt; }
  .ends > * { flex: 1; } .ends > :first-child { flex-grow: 1.3; }
  .signs { display: flex; justify-content: space-between; margin-top: 2mm; font-size: 12pt; text-align: center; }
  .signs > * { flex: 1; } .signs i { display: block; height: 15mm; font-size: 10.5pt; }
  h2 { margin: 3mm 0 0; font-size: 13pt; }
  .dots { min-height: 1.5em; border-bottom: 1px dotted #000; white-space: pre-line; overflow-wrap: anywhere; }
  @media screen { body { padding: 10mm; } }
  hr { margin: 3mm 0 0; border: 0; border-top: 1px solid #000; }`

/**
 * The common last step of the three prints: it sets the form code above the body, turns the
 * template into markup and hands a complete HTML document with its own styles to the preview.
 * Without a page text the default of printStyle applies, portrait with 15mm margins.
 */
function previewSheet(
  title: string,
  form: string,
  body: unknown,
  { page, signedOn }: { page?: string; signedOn?: string } = {},
) {
  // The form code comes as a string of markup; put in as a plain value, lit would show its tags as
  // text.
  const content = html`${unsafeHTML(formCodeMarkup(form, 'font-size:11pt', signedOn))}${body}`
  // The title is joined into the string by hand and must be escaped here, whereas the values in
  // the body pass through lit templates.
  showReportPreview(
    `<!doctype html><html lang="vi"><head><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>${printStyle(page)}</style></head><body>${markupOf(content)}</body></html>`,
  )
}

/**
 * Compares the numbers as text: 'SC-2025-002' against 'SC-2025-010' gives -1. Equal numbers give
 * Number(false), which is 0, so they keep the order they had.
 */
const byNumber = (a: CorrectiveAction, b: CorrectiveAction) =>
  a.carCode < b.carCode ? -1 : Number(a.carCode > b.carCode)
/**
 * The filter makes a new array, so the sort, which works in place, leaves the order of
 * corrections.rows alone.
 */
const correctionsOf = (kind: CorrectionKind) =>
  corrections.rows.filter((one) => correctionKind(one) === kind).sort(byNumber)
/**
 * The measure may stand in either field; bienPhap wins and actionsText is read only when it is
 * empty. filledSheet uses the same order, so form and paper agree.
 */
const measures = ({ bienPhap, actionsText }: CorrectiveAction) => bienPhap || actionsText
/**
 * The day of completion, or boaReportDate where none was entered.
 */
const finished = ({ ngayHoanThanh, boaReportDate }: CorrectiveAction) => showDay(ngayHoanThanh || boaReportDate)
/**
 * Shared by both books, so that the first column is the same in each.
 */
const number = { label: 'Số phiếu', show: ({ carCode }: CorrectiveAction) => carCode, centred: true, whole: true }

/** A sheet names the round for which it was raised. */
const readAgain = () => Promise.all([asStoredNow(corrections), audits.load()])
/**
 * Callers return this at once, so a sheet that is gone ends in a message and no preview opens.
 */
const missing = () => showToast('Không tìm thấy phiếu', 'error')

/** The repairs of an audit round stand on one sheet of paper. */
export async function printFix(id: string) {
  // Must be awaited before byId: the sheet and its round are looked up in the books that this call
  // has just read.
  await readAgain()
  const sheet = corrections.byId(id)
  if (!sheet) return missing()
  const { carCode, auditRoundId, boPhan, createdDate } = sheet
  const round = audits.byId(auditRoundId)
  // Awaited before the template is built, since leadOf(round) is called while building it. A sheet
  // without a known round passes undefined.
  await knowPeople(round?.truongDoan)
  // One sheet of an audit round stands for all repairs with the same auditRoundId, printed in
  // order of number. Without a round there is nothing to group by, and the sheet is printed alone.
  const rows = auditRoundId ? correctionsOf('suachua').filter((one) => one.auditRoundId === auditRoundId) : [sheet]
  // The person and day follow the result only when a person is named. The filter drops a missing
  // day, so the line reads "An — 07/03/2025" or just "An", without a loose dash.
  const done = (one: CorrectiveAction) =>
    html`${one.ketQuaThucHien}${
      one.nguoiThucHien
        ? html`<div><i>${[one.nguoiThucHien, finished(one)].filter(Boolean).join(' — ')}</i></div>`
        : nothing
    }`
  // The paper is headed by the round where it is known: its period replaces the day the sheet was
  // made. The creation day of the sheet that was asked for is passed on as signedOn, even when the
  // table holds several repairs.
  previewSheet(
    carCode || 'Phiếu sửa chữa',
    'QA-SUACHUA',
    html`<h1>PHIẾU SỬA CHỮA</h1>
      <p class="sub">(Dùng khắc phục các điểm lưu ý, khuyến nghị)</p>
      <div class="ends">
        <div>Đại diện đơn vị được đánh giá: <b>${boPhan}</b></div>
        <div>Trưởng nhóm CGĐG: <b>${round && leadOf(round)}</b></div>
      </div>
      <div class="ends" style="margin-bottom:3mm">
        <div>Phạm vi đánh giá: <b>${round?.phamVi}</b></div>
        <div>Ngày đánh giá: <b>${round ? auditPeriod(round) : showDay(createdDate)}</b></div>
      </div>
      <table>
        <thead>
          <tr>
            <th style="width:1%">Số phiếu</th>
            <th>Vấn đề cần sửa chữa, cải tiến</th>
            <th style="width:24%">Biện pháp khắc phục - phân công thực hiện</th>
            <th style="width:24%">
              Kết quả thực hiện<small>(Người thực hiện ghi kết quả thực hiện, ký tên và trình ký xác nhận)</small>
            </th>
            <th>Xác nhận của<br />Trưởng đơn vị</th>
          </tr>
        </thead>
        <tbody>
          ${rows.map(
            (one) =>
              html`<tr>
                <td class="c line">${one.carCode}</td>
                <td>${one.issueDescription}</td>
                <td>${measures(one)}</td>
                <td>${done(one)}</td>
                <td class="c">${one.xacNhanTruongDonVi}</td>
              </tr>`,
          )}
        </tbody>
      </table>`,
    { page: 'landscape; margin: 12mm', signedOn: createdDate },
  )
}

/**
 * Takes any string, as it is also offered as an operation to callers elsewhere: 'suachua' prints
 * the repairs, and every other value prints the requests.
 */
export async function printSoCar(kind: string) {
  await readAgain()
  const repairs = kind === 'suachua'
  // Goes by the kind alone; the year and the open or closed filter chosen on screen do not narrow
  // the printed book.
  const rows = correctionsOf(repairs ? 'suachua' : 'yhk')
  // Each book has its own columns after the shared number. In the requests, a missing ngayNeu
  // falls back on the creation day and a missing status counts as 'open'; a status without a label
  // leaves its cell empty because of the optional index.
  const columns: PrintColumn<CorrectiveAction>[] = repairs
    ? [
        number,
        { label: 'Nội dung cần sửa chữa, cải tiến', show: ({ issueDescription }) => issueDescription },
        { label: 'Tình trạng thực hiện', show: ({ ketQuaThucHien }) => ketQuaThucHien },
        { label: 'Ghi chú', show: ({ evidence }) => evidence },
      ]
    : [
        number,
        { label: 'Nội dung yêu cầu', show: ({ issueDescription }) => issueDescription },
        { label: 'Ngày yêu cầu', show: ({ ngayNeu, createdDate }) => showDay(ngayNeu || createdDate), centred: true },
        { label: 'Ngày hoàn thành', show: finished, centred: true },
        { label: 'Tình trạng', show: ({ status }) => CAR_TRANGTHAI[status || 'open']?.[0], centred: true },
      ]
  const { book } = CAR_LOAI[repairs ? 'suachua' : 'yhk']
  // A book covers sheets of many days, so no signedOn is given. With no page text either, it
  // prints upright.
  previewSheet(
    book,
    repairs ? 'QA-SOSUACHUA' : 'QA-SOYHK',
    html`<h1>${book}</h1>
      <p>Bộ phận: <b>${department}</b></p>
      ${printTable(rows, columns, '(chưa có phiếu nào)')}`,
  )
}

export async function printCAR(id: string) {
  await readAgain()
  const sheet = corrections.byId(id)
  if (!sheet) return missing()
  const round = audits.byId(sheet.auditRoundId)
  // The name of the round wins over the label of the source. A key without a label gives
  // undefined, which lit prints as nothing, while the list on screen shows the bare key there.
  const from = round ? auditName(round) : CAR_NGUON[sheet.source ?? '']
  // A date that is not yet known leaves a dotted place to be filled in by hand.
  const day = (value: string | undefined) => html`<b>${showDay(value) || '……/……/………'}</b>`
  // Each pair makes one column of equal width, with room for a signature between role and name. A
  // missing name leaves only the room to sign.
  const signs = (...all: readonly (readonly [role: string, name?: string])[]) =>
    html`<div class="signs">
      ${all.map(([role, name]) => html`<div><b>${role}</b><i>(ký, ghi rõ họ tên)</i>${name}</div>`)}
    </div>`
  // The four numbered parts follow the life of a request: problem, cause, measure, follow-up.
  // Fields that are still empty keep their place on the paper, so a half-filled sheet can be
  // printed and completed by hand. A missing lanMoPhieu prints as '1' and a missing status as
  // 'open'; only the answer of the accreditation body is left out when it has no date.
  previewSheet(
    sheet.carCode,
    'QA-YHK',
    html`<h1>Phiếu yêu cầu hành động khắc phục</h1>
      <div class="ends">
        <div>Số phiếu: <b class="line">${sheet.carCode}</b></div>
        <div>Lần mở phiếu: <b>${sheet.lanMoPhieu || '1'}</b></div>
        <div>Ngày: ${day(sheet.createdDate)}</div>
      </div>
      <div class="ends">
        <div>Bộ phận: <b>${sheet.boPhan}</b></div>
        <div>Nguồn: <b>${from}</b></div>
      </div>
      <div class="ends">
        <div>Mã phát hiện: <b>${sheet.findingCode}</b></div>
        <div>Điều khoản: <b>${sheet.clause}</b></div>
        <div>Chỉ tiêu: <b>${sheet.indicator && indicatorLabel(sheet.indicator)}</b></div>
      </div>
      <hr />
      <h2>1. Vấn đề cần khắc phục</h2>
      <div class="dots">${sheet.issueDescription}</div>
      <div>Ngày nêu: ${day(sheet.ngayNeu || sheet.createdDate)}</div>
      ${signs(['Trưởng bộ phận', sheet.truongBoPhan], ['Trưởng nhóm chuyên gia đánh giá', sheet.truongNhomCGDG])}
      <hr />
      <h2>2. Phân tích nguyên nhân</h2>
      <div class="dots">${sheet.rootCauseAnalysis}</div>
      <div>Ngày phân tích: ${day(sheet.ngayPhanTich)}</div>
      ${signs(['Người phân tích', sheet.nguoiPhanTich])}
      <hr />
      <h2>3. Biện pháp khắc phục và phân công</h2>
      <div class="dots">${measures(sheet)}</div>
      <div>Phân công:</div>
      <div class="dots">${sheet.phanCong}</div>
      <div class="ends">
        <div>Hạn hoàn thành: ${day(sheet.thoiGianHoanThanh)}</div>
        <div>Ngày phê duyệt: ${day(sheet.ngayPheDuyet)}</div>
      </div>
      ${signs(['Người thực hiện', sheet.nguoiThucHien], ['Đại diện lãnh đạo', sheet.daiDienLanhDao])}
      <hr />
      <h2>4. Theo dõi</h2>
      <div class="ends">
        <div>Tình trạng: <b>${CAR_TRANGTHAI[sheet.status || 'open']?.[0]}</b></div>
        <div>Ngày hoàn thành: <b>${finished(sheet)}</b></div>
      </div>
      <div>Bằng chứng hoàn thành:</div>
      <div class="dots">${sheet.evidence}</div>
      ${sheet.boaResponseDate ? html`<div>Tổ chức công nhận trả lời: ${day(sheet.boaResponseDate)}</div>` : nothing}`,
    { signedOn: sheet.createdDate },
  )
}
