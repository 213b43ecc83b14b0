// Workbooks of yield tracking and of land-use planning: chosen on their tab, summed up, confirmed, stored.
import { ask, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { guardEdit } from '#sanluong/rights'
import { showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import type { PlanningReview } from './planning/core/planning-groups'
import type { ParsedPlanning } from './planning/core/planning-sheet'
import type { ParsedTracking } from './tracking/core/tracking-sheet'
import { showNumber } from '#utils/numbers'

/**
 * `unknown` lets each importer return its own shape; `importFile` recovers it from the type of
 * `Own`. `commit` takes no arguments, so what it stores is what the importer kept from `parse`.
 */
interface Importer {
  parse: (file: File) => Promise<unknown>
}

/**
 * The path both workbooks share: check the rights, load the importer, parse, show the summary, and
 * store only after a yes. Every failure ends in a dialog and the promise still resolves, so
 * callers need no catch. `summary` also gets the importer, because some of its warnings come from
 * there and not from the parsed result.
 */
async function importFile<Own extends Importer>(
  input: HTMLInputElement,
  refusal: string,
  load: () => Promise<Own>,
  summary: (parsed: Awaited<ReturnType<Own['parse']>>, file: string, importer: Own) => string,
  store: (importer: Own) => Promise<string>,
) {
  // Taken before the input is cleared, since clearing also empties `files`. The File object itself
  // stays readable.
  const file = input.files?.[0]
  input.value = '' // the same file can be chosen again
  if (!file) return
  if (!me.may('garden.manage')) return showAlert(refusal)
  if (!guardEdit()) return
  // The importer is fetched only when somebody has a file and the right to use it. A failed
  // download becomes undefined and gets a message of its own, apart from a file that cannot be
  // read.
  const importer = await load().catch(() => undefined)
  if (!importer) return showAlert('Chưa tải xong mô-đun nhập — tải lại trang rồi thử lại.')
  let parsed: Awaited<ReturnType<Own['parse']>>
  try {
    parsed = (await importer.parse(file)) as typeof parsed
  } catch (error) {
    return showAlert(`Không đọc được file:\n\n${reasonOf(error)}`)
  }
  // Nothing has been written up to here, so a no leaves the stored data as it was.
  if (!(await ask({ title: 'Nhập file', text: summary(parsed, file.name, importer), yes: 'Ghi đè và lưu' }))) return
  try {
    await showAlert(await store(importer))
  } catch (error) {
    await showAlert(`Lỗi ghi: ${reasonOf(error)}`)
  }
}

/**
 * Whole numbers go without decimals, others with one: 2,000 kg / 1000 shows as 2, while 1,250 kg /
 * 1000 is shown to one decimal.
 */
const one = (value: number) => showNumber(value, Number.isInteger(value) ? 0 : 1)
/**
 * Rounding first removes the tail of floating-point sums: 0.1 + 0.2 becomes 0.3, and 12.346
 * becomes 12.35.
 */
const two = (value: number) => showNumber(Math.round(value * 100) / 100)
/**
 * Only `false` drops a line; an empty string stays as a blank one. That is why conditions are
 * written with `!!`: a bare length of 0 would pass the filter and print as 0.
 */
const lines = (...all: (string | false)[]) => all.filter((line) => line !== false).join('\n')

/**
 * Plan and output are divided by 1000 to show tonnes. Of the unmatched codes the full number is
 * given but only the first five are listed, which keeps the question short enough to read.
 */
const trackingSummary = ({ nam, ngayCuoi, stat, curve, mua, lechMa, boQua }: ParsedTracking, file: string) =>
  lines(
    `📈 THEO DÕI SẢN LƯỢNG — ${file}`,
    '',
    `• Năm ${nam} · số liệu tới ngày ${showDay(ngayCuoi)}`,
    `• ${one(stat.soNgay)} ngày · ${one(stat.soLo)} lô (khớp danh mục ${one(stat.khopLo)}/${one(stat.soLo)})`,
    `• Kế hoạch cả năm ${one(stat.khCty / 1000)} tấn · đã thực hiện ${one(stat.thCty / 1000)} tấn`,
    `• Đường cong năng suất thực: ${curve.length} bậc tuổi cạo`,
    `• Phân bổ mùa vụ: ${Object.keys(mua).join(', ')}`,
    !!lechMa.length && `⚠ ${lechMa.length} mã lô không khớp danh mục: ${lechMa.slice(0, 5).join(', ')}`,
    !!boQua && `⚠ Bỏ qua ${boQua} dòng không phải lô (khối phụ trong bảng).`,
    '',
    `Ghi đè dữ liệu năm ${nam} (nếu có) và lưu?`,
  )

/**
 * The news goes out after `commit` has resolved, so a failed write announces nothing. It carries
 * the year that `commit` reports.
 */
export function onTdImportFile(input: HTMLInputElement) {
  const load = async () => (await import('./tracking/tracking-import')).SanluongTdImport
  return importFile(input, 'Chỉ admin nhập file theo dõi sản lượng.', load, trackingSummary, async (importer) => {
    const { nam, soNgay, soLo } = await importer.commit()
    changed('trackedYear', nam)
    return lines('✅ Xong.', `• Năm ${nam}`, `• ${soNgay} ngày`, `• ${soLo} lô`)
  })
}

/**
 * A group without a year, or with 0 or an empty one, is shown as `chưa rõ`.
 */
type Years = { nam?: number | string; soLo: number; dt: number; soDA: number }[]

/**
 * Three arguments come from the importer after parsing: the totals by year, the lots whose parts
 * exceed their area, and the stored lots missing from the file. The last matter most before a yes,
 * because saving replaces the whole roadmap.
 */
function planningSummary(
  { stat, issues }: Pick<ParsedPlanning, 'stat' | 'issues'>,
  years: Years,
  large: PlanningReview['apart'],
  lost: readonly string[],
  file: string,
) {
  // Recovered land is the total less what is kept: 100 ha with 40 ha kept gives 60 ha. With no
  // lots at all the matched share is set to 0, as 0 / 0 would give NaN.
  const { soDuAn, soLink, soLo, soLoKhop, dtTong, dtConLai } = stat
  const { khongCoLo: missing, gop: cut, boQua } = issues
  return lines(
    `📐 LỘ TRÌNH QUY HOẠCH — ${file}`,
    '',
    `• ${two(soDuAn)} dự án · ${two(soLink)} phần lô · ${two(soLo)} lô`,
    `• Khớp danh mục lô: ${two(soLoKhop)}/${two(soLo)} (${showNumber(soLo ? (soLoKhop * 100) / soLo : 0, 1)}%)`,
    `• Tổng ${two(dtTong)} ha — thu hồi ${two(dtTong - dtConLai)} ha, giữ lại ${two(dtConLai)} ha`,
    '',
    'LỘ TRÌNH BÀN GIAO:',
    ...years.map(({ nam, soLo, dt, soDA }) => `   ${nam || 'chưa rõ'}: ${soLo} lô · ${two(dt)} ha · ${soDA} dự án`),
    !!missing.length &&
      `\n⚠ ${missing.length} lô có trong file nhưng KHÔNG có trong danh mục: ${missing.slice(0, 6).join(', ')}`,
    !!cut.length && `⚠ ${cut.length} lô bị cắt nhiều mảnh rời cho cùng một dự án — diện tích ĐÃ CỘNG DỒN.`,
    !!large.length &&
      `⚠ ${large.length} lô có các phần cộng lại LỚN HƠN diện tích lô: ${large
        .slice(0, 3)
        .map(({ ma, parts, so }) => `${ma} ${two(parts)} ha, lô ${two(so)} ha`)
        .join('; ')}`,
    !!lost.length &&
      `⚠ ${two(lost.length)} lô của lộ trình đang lưu KHÔNG có trong file, sẽ mất: ${lost.slice(0, 6).join(', ')}`,
    !!boQua.length && `⚠ Bỏ qua ${boQua.length} dòng không có mã lô (dòng ${boQua.slice(0, 6).join(', ')}).`,
    '',
    'Ghi đè toàn bộ lộ trình cũ (nếu có) và lưu bản này?',
  )
}

export function onQhImportFile(input: HTMLInputElement) {
  const load = async () => (await import('./planning/planning-import')).SanluongQhImport
  // The arrow functions call the importer only once `importFile` has parsed the file with it.
  return importFile(
    input,
    'Chỉ admin nhập lộ trình quy hoạch.',
    load,
    (parsed, file, importer) => planningSummary(parsed, importer.theoNam(), importer.tooLarge(), importer.lost(), file),
    async (importer) => {
      // `xoa` is the number of records removed from the import before; at 0 its line is left out.
      const { duAn, links, xoa } = await importer.commit()
      changed('roadmap')
      return lines(
        '✅ Xong.',
        `• ${duAn} dự án`,
        `• ${links} phần lô`,
        !!xoa && `• Đã xoá ${xoa} bản ghi của lần nhập trước`,
      )
    },
  )
}

publish({ onTdImportFile, onQhImportFile })
/**
 * Merges both names into the `News` interface, so that `changed` is checked against them:
 * `trackedYear` needs a number, and `void` lets `roadmap` be sent with no value.
 */
declare module '#utils/news' {
  interface News {
    /** A workbook has replaced what is tracked of this year. */
    trackedYear: number
    /** A workbook has replaced the roadmap of land-use planning. */
    roadmap: void
  }
}
