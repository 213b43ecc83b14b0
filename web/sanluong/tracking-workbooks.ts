// Workbooks of yield tracking and of land-use planning: chosen on their tab, summed up, confirmed, stored.
import { ask, reasonOf, showAlert } from '#components/dialog'
import { _isSlAdmin, guardEdit } from '#sanluong/rights'
import { showDay } from '#utils/dates'
import { modules, publish } from '#utils/modules'
import type { ParsedPlanning } from './planning/core/planning-sheet'
import type { ParsedTracking } from './tracking/core/tracking-sheet'
import { showNumber } from '#utils/numbers'
import { context } from './garden-context'

interface Importer<Parsed> {
  init: (context: object) => unknown
  parse: (file: File) => Promise<Parsed>
}

async function importFile<Parsed>(
  input: HTMLInputElement,
  refusal: string,
  importer: Importer<Parsed> | undefined,
  summary: (parsed: Parsed, file: string) => string,
  store: () => Promise<string>,
) {
  const file = input.files?.[0]
  input.value = '' // the same file can be chosen again
  if (!file) return
  if (!_isSlAdmin()) return showAlert(refusal)
  if (!guardEdit()) return
  if (!importer) return showAlert('Chưa tải xong mô-đun nhập — tải lại trang rồi thử lại.')
  importer.init(context('db loKey getCurrentUser getLos'))
  let parsed: Parsed
  try {
    parsed = await importer.parse(file)
  } catch (error) {
    return showAlert(`Không đọc được file:\n\n${reasonOf(error)}`)
  }
  if (!(await ask({ title: 'Nhập file', text: summary(parsed, file.name), yes: 'Ghi đè và lưu' }))) return
  try {
    await showAlert(await store())
  } catch (error) {
    await showAlert(`Lỗi ghi: ${reasonOf(error)}`)
  }
}

const one = (value: number) => showNumber(value, Number.isInteger(value) ? 0 : 1)
const two = (value: number) => showNumber(Math.round(value * 100) / 100)
const lines = (...all: (string | false)[]) => all.filter((line) => line !== false).join('\n')

export const trackingSummary = ({ nam, ngayCuoi, stat, curve, mua, lechMa, boQua }: ParsedTracking, file: string) =>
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

export function onTdImportFile(input: HTMLInputElement) {
  const { SanluongTdImport: importer } = modules
  return importFile(input, 'Chỉ admin nhập file theo dõi sản lượng.', importer, trackingSummary, async () => {
    const { nam, soNgay, soLo } = await importer!.commit()
    await modules.SanluongTheoDoi?.show(nam, true)
    return lines('✅ Xong.', `• Năm ${nam}`, `• ${soNgay} ngày`, `• ${soLo} lô`)
  })
}

type Years = { nam?: number | string; soLo: number; dt: number; soDA: number }[]

export function planningSummary({ stat, issues }: Pick<ParsedPlanning, 'stat' | 'issues'>, years: Years, file: string) {
  const { soDuAn, soLink, soLo, soLoKhop, dtTong, dtConLai } = stat
  const { khongCoLo: missing, gop: cut } = issues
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
    '',
    'Ghi đè toàn bộ lộ trình cũ (nếu có) và lưu bản này?',
  )
}

export function onQhImportFile(input: HTMLInputElement) {
  const { SanluongQhImport: importer } = modules
  const summary = (parsed: Pick<ParsedPlanning, 'stat' | 'issues'>, file: string) =>
    planningSummary(parsed, importer!.theoNam(), file)
  return importFile(input, 'Chỉ admin nhập lộ trình quy hoạch.', importer, summary, async () => {
    const { duAn, links, xoa } = await importer!.commit()
    await modules.SanluongQuyHoach?.load(true)
    modules.SanluongQuyHoach?.render()
    return lines(
      '✅ Xong.',
      `• ${duAn} dự án`,
      `• ${links} phần lô`,
      !!xoa && `• Đã xoá ${xoa} bản ghi của lần nhập trước`,
    )
  })
}

publish({ onTdImportFile, onQhImportFile })
