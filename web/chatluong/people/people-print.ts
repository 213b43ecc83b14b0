// The personnel forms on paper. Days stand as they are stored.
import { html, nothing } from 'lit-html'
import { nameOfPerson } from '#records/personnel'
import { reasonOf } from '#utils/reason'
import { openWaitingPage, printIn, printInWindow } from '#components/print/print-window'
import { showToast } from '#components/toast'
import type { Assessment, LabProfile, SalaryRow } from '#records/laboratory-people'
import { ASSESSED_SKILLS, REQUIREMENTS } from '#chatluong/people/core/competence'
import { asStoredNow } from '#chatluong/frame/lists'
import { department } from '#chatluong/frame/paper'
import { markupOf } from '#components/print/markup'
import { escapeHtml } from '#utils/html'
import { showNumber } from '#utils/numbers'
import { PRINT_STYLES } from '#utils/papers/printed-sheets'
import { settings } from '#utils/settings'
import {
  findPerson,
  allBooks,
  assessedAs,
  assessments,
  type Person,
  profileOf,
  profiles,
  requirements,
  trainings,
} from './people-books'
import { salaryOf } from './salary'

/**
 * Turns stored personnel records into complete HTML documents and sends them to a print window.
 * Each exported print function hands `print` the list to refresh, a way to find the record, a
 * message for when there is none and a builder of markup. The bodies are lit-html templates
 * sharing `head` and `table`, and `page` wraps them into one document with its own styles. The
 * combined file reuses the bodies of PL1 and PL5, so a change to either shows in both prints. The
 * titles and codes here also head the workbooks.
 */
export const FORMS = {
  PL1: ['Phụ lục 1', 'TT-QLCL-20/01'],
  PL4: ['Phụ lục 4', 'TT-QLCL-20/01/1'],
  PL5: ['Phụ lục 5', 'TT-QLCL-20/01'],
} as const

const looks = `
  @page { size: A4; margin: 15mm; } ${PRINT_STYLES}
  @media screen { body { padding: 10mm; } }
  body { margin: 0 auto; max-width: 180mm; font: 12pt/1.4 'Times New Roman', 'Liberation Serif', serif; color: #000; background: #fff; }
  table { width: 100%; margin: 4px 0 10px; border-collapse: collapse; }
  th, td { padding: 4px 6px; border: 1px solid #000; vertical-align: top; font-size: 11pt; }
  header { display: flex; justify-content: space-between; text-align: center; }
  h1 { margin: 16px 0 10px; font-size: 15pt; text-align: center; } h2 { margin: 12px 0 2px; font-size: 12pt; }
  p { margin: 4px 0; } .c { text-align: center; } .t { white-space: pre-line; } .n { white-space: nowrap; } .page { break-before: page; }
  .signs { width: 45%; margin: 24px 0 24px auto; text-align: center; }`

/**
 * The title lands in a plain string, which escapes nothing, so it is escaped here. The body is a
 * template and becomes text through `markupOf`.
 */
const page = (title: string, body: unknown) =>
  `<!doctype html><html lang="vi"><head><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>${looks}</style></head><body>${markupOf(body)}</body></html>`

/**
 * Worked out once, when the module loads. Only the first match is shortened, in either case of
 * letters: 'Công ty cổ phần ABC' becomes 'CÔNG TY CP ABC'.
 */
const company = settings.companyName.replace(/cổ phần/i, 'CP').toUpperCase()
/**
 * The title may be a template as well as text, which lets PL4 and PL5 put a line break into
 * theirs.
 */
const head = (form: keyof typeof FORMS, title: unknown) =>
  html`<header>
      <div><b>${company}</b><br />${department}</div>
      <div>${FORMS[form][0]}<br />${FORMS[form][1]}</div>
    </header>
    <h1>${title}</h1>`

/** Without rows a blank one, to write on. */
const table = (heads: readonly unknown[], rows: readonly (readonly unknown[])[]) =>
  html`<table>
    <thead>
      <tr>
        ${heads.map((one) => html`<th>${one}</th>`)}
      </tr>
    </thead>
    <tbody>
      ${(rows.length ? rows : [heads.map(() => '\u00A0')]).map(
        (cells) =>
          html`<tr>
            ${cells.map((cell) => html`<td class=${/^\d{4}-\d\d-/.test(String(cell)) ? 'n' : ''}>${cell}</td>`)}
          </tr>`,
      )}
    </tbody>
  </table>`

/**
 * An empty end is dropped together with its arrow: '2020-01-01' and '' give just '2020-01-01'.
 */
const span = ({ tuNgay, denNgay }: { tuNgay: string; denNgay: string }) => [tuNgay, denNgay].filter(Boolean).join(' → ')

/**
 * Serves both PL1 alone and the first part of the combined file. Lists that are absent count as
 * empty and print one blank row; the same holds for salaries that are undefined.
 */
function bodyPL1(profile: LabProfile, person: Person | undefined, salaries: SalaryRow[] | undefined) {
  // A profile may lack its qualification; without the empty object this line would throw.
  const { bang, chuyenNganh, truong, namTotNghiep } = profile.trinhDoChuyenMon ?? {}
  // With neither school nor year this is an empty string, and the bracket after the degree is then
  // left out.
  const school = [truong, namTotNghiep].filter(Boolean).join(', ')
  return html`${head('PL1', 'HỒ SƠ CÁ NHÂN')}
    <p>Họ và tên: <b>${profile.hoTen || nameOfPerson(person)}</b></p>
    <p>Năm sinh: ${profile.namSinh}</p>
    <p>Trình độ văn hóa: ${profile.trinhDoVanHoa}</p>
    <p>Trình độ chuyên môn: ${[bang, chuyenNganh].filter(Boolean).join(' - ')}${school && ` (${school})`}</p>
    <p>Ngày vào công ty: ${profile.ngayVaoCongTy}</p>
    <p>Ngày vào phòng QLCL: ${profile.ngayVaoQLCL}</p>
    <h2>Quá trình công tác</h2>
    ${table(
      ['Thời gian', 'Nơi công tác', 'Công việc được giao'],
      (profile.quaTrinhCongTac ?? []).map((one) => [span(one), one.donVi, one.chucVu]),
    )}
    <h2>Quá trình đào tạo</h2>
    ${table(
      ['Thời gian', 'Cơ sở đào tạo', 'Nội dung đào tạo'],
      (profile.quaTrinhDaoTao ?? []).map((one) => [span(one), one.coSo, one.noiDung]),
    )}
    <h2>Quá trình khen thưởng, kỷ luật</h2>
    ${table(
      ['Năm', 'Xếp loại', 'Khen thưởng', 'Kỷ luật'],
      (profile.khenThuongKyLuat ?? []).map(({ nam, loai, xepLoai, noiDung }) => [
        nam,
        xepLoai,
        loai === 'KL' ? '' : noiDung,
        loai === 'KL' ? noiDung : '',
      ]),
    )}
    <h2>Hệ số lương qua các năm</h2>
    ${table(
      ['Từ ngày', 'Hệ số', 'Bậc lương', 'Quyết định'],
      (salaries ?? []).map(({ tuNgay, heSo, bacLuong, quyetDinh }) => [
        tuNgay,
        showNumber(heSo, 2),
        bacLuong,
        quyetDinh,
      ]),
    )}`
}

/**
 * A skill is ticked only on a strict true or false, so one not yet judged leaves both cells empty
 * for the pen. The signature names the signer only when the status is 'signed' and a name is
 * stored; otherwise there is a line to sign by hand.
 */
function bodyPL5(assessment: Assessment) {
  const { nam, ngayDanhGia, noiDung, giaiThichKhongDat, ketLuan, deXuat, status, kyTPQLCL } = assessment
  const { name, position } = assessedAs(assessment)
  const tick = html`<b>✓</b>`
  return html`${head('PL5', html`PHIẾU KIỂM TRA/GIÁM SÁT NĂNG LỰC<br />NĂM ${nam}`)}
    <p>Họ và tên: <b>${name}</b></p>
    <p>Chức danh: ${position}</p>
    <p>Ngày đánh giá: ${ngayDanhGia}</p>
    <p class="c"><b>YÊU CẦU VỀ NĂNG LỰC</b></p>
    <table>
      <thead>
        <tr>
          <th>STT</th>
          <th>Nội dung kiểm tra/giám sát<sup>(1)</sup></th>
          <th>Đạt</th>
          <th>Không đạt</th>
        </tr>
      </thead>
      <tbody>
        ${ASSESSED_SKILLS.map(([key, label], at) => {
          const passed = noiDung?.[key]?.dat
          return html`<tr>
            <td class="c">${at + 1}</td>
            <td>${label}</td>
            <td class="c">${passed === true ? tick : nothing}</td>
            <td class="c">${passed === false ? tick : nothing}</td>
          </tr>`
        })}
      </tbody>
    </table>
    <p><b>Giải thích những vấn đề đánh giá không đạt:</b></p>
    <p class="t">${giaiThichKhongDat}</p>
    <p><b>KẾT LUẬN:</b></p>
    <p class="t">${ketLuan}</p>
    ${
      deXuat
        ? html`<p><b>Đề xuất:</b></p>
            <p class="t">${deXuat}</p>`
        : nothing
    }
    <div class="signs">
      <b>TRƯỞNG PHÒNG QLCL</b>
      ${
        status === 'signed' && kyTPQLCL?.ten
          ? html`<p><i>Đã ký: ${kyTPQLCL.ten} — ${kyTPQLCL.ngayKy}</i></p>`
          : html`<p style="margin-top:60px">____________________</p>`
      }
    </div>
    <p><sup>(1)</sup> Tham khảo Phụ lục 4, TT-QLCL-20</p>`
}

const printedProfile = (profile: LabProfile, person: Person | undefined, salaries?: SalaryRow[]) =>
  page('Phụ lục 1 - Hồ sơ cá nhân', bodyPL1(profile, person, salaries))
const printedAssessment = (assessment: Assessment) => page('Phụ lục 5', bodyPL5(assessment))

/** Prints what `find` gives as it is stored now, and says what is missing. */
async function print<Row>(
  list: Parameters<typeof asStoredNow>[0],
  find: () => Row | undefined,
  missing: string,
  markup: (found: Row) => string | Promise<string>,
) {
  // Browsers open a window only right after the click.
  const page = find() ? openWaitingPage('Đang lập bản in…') : undefined
  // Null means the browser refused the window. Undefined means nothing was found at the click, so
  // none was asked for, and the run goes on because the refresh may still bring the record.
  if (page === null) return showToast('Trình duyệt chặn popup', 'error')
  try {
    // The record is looked up again after this, since it may have changed, appeared or gone since
    // the click.
    await asStoredNow(list)
    const found = find()
    if (found) {
      const text = await markup(found)
      if (page) return printIn(page, text)
      // Reached when the record turned up only with the refresh, so no window is waiting. This
      // late the browser may refuse one, and that is told.
      if (!printInWindow(text)) showToast('Trình duyệt chặn popup', 'error')
      return
    }
    // Does not return, so that the waiting window is closed below.
    showToast(missing, 'warning')
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  // Successful prints have returned by now. What arrives here found nothing or failed, and its
  // waiting window would otherwise stay open.
  page?.close()
}

/**
 * Salaries are read inside the markup step, so only once a profile is found and after the window
 * is open. If that read fails, `print` tells the error and closes the window.
 */
export const printPL1 = (userId: string) =>
  print(
    profiles,
    () => profileOf(userId),
    'Chưa có hồ sơ, hãy tạo trước',
    async (profile) => printedProfile(profile, findPerson(userId), await salaryOf(userId)),
  )

/** Profile, trainings and the latest assessment. */
export const printAllProfile = (userId: string) =>
  print(
    allBooks,
    () => profileOf(userId),
    'Chưa có hồ sơ',
    async (profile) => page('Hồ sơ tổng hợp', wholeFile(userId, profile, await salaryOf(userId))),
  )

/**
 * Takes trainings and assessments straight from the books, so the caller has to refresh them all
 * first. Someone without trainings gets a row saying so, because an empty list would make `table`
 * print a blank row for writing.
 */
function wholeFile(userId: string, profile: LabProfile, salaries: SalaryRow[] | undefined) {
  const person = findPerson(userId)
  const courses = trainings.rows.filter((one) => one.userId === userId)
  // `filter` gives a new array, so sorting it leaves the book's own order alone. Of 2022, 2024 and
  // 2023 it takes 2024; with no assessment `last` is undefined and its sheet is left out.
  const [last] = assessments.rows.filter((one) => one.userId === userId).sort((a, b) => b.nam - a.nam)
  return html`${bodyPL1(profile, person, salaries)}
    <section class="page">
      <h1>HỒ SƠ ĐÀO TẠO</h1>
      ${table(
        ['Từ ngày', 'Đến ngày', 'Cơ sở', 'Nội dung', 'Loại', 'Kết quả'],
        courses.length
          ? courses.map(({ tuNgay, denNgay, coSoDaoTao, noiDung, type, ketQua }) => [
              tuNgay,
              denNgay,
              coSoDaoTao,
              noiDung,
              type === 'completed' ? 'Hoàn thành' : 'Kế hoạch',
              ketQua,
            ])
          : [['Chưa có', '', '', '', '', '']],
      )}
    </section>
    ${last ? html`<section class="page">${bodyPL5(last)}</section>` : nothing}`
}

/**
 * The finder returns an array, and even an empty one counts as found. The message for a missing
 * record is therefore never shown and may be empty; without rows a blank form is printed. Rows
 * without an order sort as 0.
 */
export const printPL4 = () =>
  print(
    requirements,
    () => [...requirements.rows].sort((a, b) => (a.order || 0) - (b.order || 0)),
    '',
    (rows) => {
      // Joins the texts in the order of REQUIREMENTS and skips empty ones. The line breaks show
      // only because the cell uses the class `t`.
      const texts = ({ requirements: all }: (typeof rows)[number]) =>
        REQUIREMENTS.map(([key]) => all?.[key])
          .filter(Boolean)
          .join('\n')
      return page(
        'Phụ lục 4',
        html`${head('PL4', html`YÊU CẦU VỀ NĂNG LỰC<br />CỦA NHÂN SỰ CHO HOẠT ĐỘNG KIỂM NGHIỆM`)}
        ${table(
          ['Stt', 'Chức danh', 'Yêu cầu về năng lực'],
          rows.map((one) => [one.order, html`<b>${one.positionLabel}</b>`, html`<div class="t">${texts(one)}</div>`]),
        )}`,
      )
    },
  )

/**
 * An assessment is looked up by person and year together: 'u7' and 2024 give 'u7_2024'.
 */
export const printPL5 = (userId: string, year: number | string) =>
  print(allBooks, () => assessments.byId(`${userId}_${year}`), `Chưa có phiếu đánh giá năm ${year}`, printedAssessment)
