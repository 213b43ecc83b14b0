// An issued table of jobs on paper, from what was issued alone.
import { html } from 'lit-html'
import type { IssuedJobTable } from '#records/laboratory-jobs'
import { showDay } from '#utils/dates'
import { latexTasks, jobLevels, otherJobs, supportJobs, svrTasks, type Task } from '#chatluong/frame/core/levels'
import { formPage } from '#chatluong/frame/paper'
import { showReportPreview } from '#chatluong/frame/preview'
import { markupOf } from '#components/print/markup'
import { TEXT_SIGN } from './staff-cells'

/**
 * A level that is no longer in jobLevels is printed as it was stored, and a missing one leaves the
 * cell empty. hasOwn keeps inherited names such as toString from passing as levels.
 */
const signOf = (level = '') =>
  Object.hasOwn(jobLevels, level) ? jobLevels[level as keyof typeof jobLevels].sign + TEXT_SIGN : level

/**
 * Names, positions and levels come from the issued rows, while headings and signs come from the
 * current lists. Later changes to assignments therefore do not alter a reprint.
 */
export function printJobTable(
  { mauBieu, so, ngayApDung, rows, thayTheSo, thayTheNgay }: IssuedJobTable,
  suffix: string,
) {
  /** Jobs that the form has no longer keep a column, under their key. */
  const gone = (part: 'svr' | 'ltx' | 'cv', ...known: (readonly Task[])[]): Task[] => {
    // Goes through all rows, since a dropped job may occur with one person and not with the
    // others.
    const keys = new Set(rows.flatMap((row) => Object.keys(row[part])))
    return [...keys].filter((key) => !known.flat().some(([one]) => one === key)).map((key) => [key, key])
  }
  // Groups 3 and 4 both read cv. The leftover keys are collected against both lists and added to
  // group 4 alone; checked against otherJobs only, support jobs would appear a second time there.
  const groups = [
    ['1. Thử nghiệm cao su SVR', 'svr', [...svrTasks, ...gone('svr', svrTasks)]],
    ['2. Thử nghiệm mủ latex', 'ltx', [...latexTasks, ...gone('ltx', latexTasks)]],
    ['3. Công việc hỗ trợ thử nghiệm', 'cv', supportJobs],
    ['4. Nghiệm thu mủ nguyên liệu & công việc khác', 'cv', [...otherJobs, ...gone('cv', supportJobs, otherJobs)]],
  ] as const
  // The headings stand upright and read from bottom to top, which keeps a column as narrow as its
  // sign.
  const upright = 'writing-mode:vertical-rl;transform:rotate(180deg);margin:auto;text-align:left;max-height:42mm'
  // The colspans, the headings and the cells all run over groups, so a job added there gets its
  // column in all three places.
  const body = html`<table>
      <thead>
        <tr>
          <th rowspan="2">STT</th>
          <th rowspan="2">Họ và tên</th>
          <th rowspan="2">Chức vụ</th>
          ${groups.map(([title, , tasks]) => html`<th colspan=${tasks.length}>${title}</th>`)}
        </tr>
        <tr>
          ${groups.map(([, , tasks]) =>
            tasks.map(([, label, full = label]) => html`<th><div style=${upright}>${full}</div></th>`),
          )}
        </tr>
      </thead>
      <tbody>
        ${rows.map(
          (row, at) =>
            html`<tr>
              <td class="c">${at + 1}</td>
              <td class="n">${row.name}</td>
              <td>${row.position}</td>
              ${groups.map(([, part, tasks]) =>
                tasks.map(([key]) => html`<td class="c"><b>${signOf(row[part][key])}</b></td>`),
              )}
            </tr>`,
        )}
      </tbody>
    </table>
    <p>
      Ký hiệu:
      ${Object.values(jobLevels).map(({ sign, hint }, at) => html`${at ? '; ' : ''}<b>${sign}${TEXT_SIGN}</b> ${hint}`)}.
      ${thayTheSo ? `Thay thế bảng số ${thayTheSo}${suffix} áp dụng từ ${showDay(thayTheNgay ?? '')}.` : ''}
    </p>`
  // issuedAs takes the form code kept in the version, so a reprint carries the one it was issued
  // under.
  showReportPreview(
    formPage({
      title: `Bảng phân công số ${so}${suffix}`,
      code: '',
      issuedAs: mauBieu,
      heading: 'BẢNG PHÂN CÔNG CÔNG VIỆC',
      line: `Số ${so}${suffix} · Áp dụng từ ngày ${showDay(ngayApDung)}`,
      body: markupOf(body),
      wide: true,
      signs: ['NGƯỜI LẬP', 'TRƯỞNG PHÒNG QLCL'],
    }),
  )
}
