// The forms as they come with the system. Their texts are printed as they stand.
import type { FormMarks, FormTemplate } from '#records/form-templates'

export const INDICATOR_COL_CONFIG: Record<string, { defaultLabel: string }> = {
  cb: { defaultLabel: 'CB' },
  tro: { defaultLabel: 'TRO' },
  bh: { defaultLabel: 'BH' },
  nito: { defaultLabel: 'NI\nTƠ' },
  pri: { defaultLabel: 'P0&\nPRI' },
  mau: { defaultLabel: 'MÀU' },
  ml: { defaultLabel: 'ML' },
}
export const ALL_INDICATOR_COL_KEYS: readonly string[] = Object.keys(INDICATOR_COL_CONFIG)

type Template = Omit<FormTemplate, 'id'>
const form = (
  code: string,
  name: string,
  procedure: string,
  revision: number,
  appendixLabel: string,
  more = {},
): Template => ({
  code,
  name,
  procedure,
  revision,
  issueDate: '',
  status: 'active',
  note: '',
  fields: { appendixLabel, ...more },
})

const preparation = {
  title: 'SỔ SOẠN MẪU SVR',
  labelProductionDate: 'Ngày sản xuất',
  labelTotalLots: 'Tổng số lô',
  labelLiquidSVR: 'Ngày thanh lý SVR',
  labelLiquidCV: 'Ngày thanh lý SVR CV',
  h1_factory: 'NHÀ\nMÁY',
  h1_lot: 'SỐ LÔ',
  h1_grade: 'HẠNG\nDỰ KIẾN',
  h1_indicator: 'CHỈ TIÊU',
  h1_total: 'TỔNG\nSỐ\nLÔ',
  h1_preparer: 'NGƯỜI\nSOẠN',
  h1_note: 'GHI\nCHÚ',
  h2_lotNM: 'NHÀ\nMÁY',
  h2_lotPKN: 'P.KN',
  ...Object.fromEntries(ALL_INDICATOR_COL_KEYS.map((key) => [`h2_${key}`, INDICATOR_COL_CONFIG[key]!.defaultLabel])),
  indicatorColumns: [...ALL_INDICATOR_COL_KEYS],
}

export const DEFAULT_FORM_TEMPLATES: readonly Template[] = [
  form('TB-DM', 'Danh mục thiết bị cần hiệu chuẩn, kiểm định, kiểm tra năm', 'TT-QLCL-03', 11, 'Phụ lục 2'),
  form('TB-LICH', 'Lịch hiệu chuẩn, kiểm định và kiểm tra năm', 'TT-QLCL-03', 11, 'Phụ lục 3'),
  form('TB-LYLICH', 'Sổ lý lịch thiết bị', 'TT-QLCL-03', 11, 'Phụ lục 7'),
  form('QA-PT', 'Phiếu theo dõi thử nghiệm thành thạo', 'TT-QLCL-08', 12, 'Phụ lục 2'),
  form('QA-YHK', 'Phiếu yêu cầu hành động khắc phục', 'TT-QLCL-17', 4, 'Phụ lục 1'),
  form('QA-SOYHK', 'Sổ theo dõi hành động khắc phục', 'TT-QLCL-17', 4, 'Phụ lục 2'),
  form('QA-SUACHUA', 'Phiếu sửa chữa', 'TT-QLCL-17', 4, 'Phụ lục 3'),
  form('QA-SOSUACHUA', 'Sổ theo dõi sửa chữa', 'TT-QLCL-17', 4, 'Phụ lục 4'),
  form('KT-KHN', 'Phiếu xử lý khiếu nại', 'TT-QLCL-14', 6, 'Phụ lục 1'),
  form('KT-SKPH', 'Sổ theo dõi thử nghiệm không phù hợp', 'TT-QLCL-16', 5, 'Phụ lục 2'),
  form('KT-NCC', 'Danh sách nhà thầu phụ được chấp nhận', 'TT-QLCL-11', 5, 'Phụ lục 2'),
  form('KT-HOACHAT', 'Danh mục hóa chất và chất chuẩn', 'TT-QLCL-07', 7, 'Phụ lục 1'),
  form('KT-MOITRUONG', 'Phiếu theo dõi nhiệt độ và ẩm độ PTN', 'TT-QLCL-06', 8, 'Phụ lục 1'),
  form('MV-TONGHOP', 'Bảng tổng hợp số liệu xác nhận giá trị sử dụng', 'TT-QLCL-21', 3, 'Phụ lục 3'),
  form('DB-DANHGIA', 'Bảng đánh giá kết quả kiểm nghiệm', 'TT-QLCL-08', 12, 'Phụ lục 4'),
  form('PL1', 'Sổ Nhận Mẫu Kiểm Nghiệm SVR', 'TT-QLCL-01', 10, 'Phụ lục 1', { title: 'SỔ NHẬN MẪU KIỂM NGHIỆM SVR' }),
  form('PL2', 'Sổ Soạn Mẫu SVR', 'TT-QLCL-01', 10, 'Phụ lục 2', preparation),
  form('PL6', 'Sổ Nhận Mẫu Kiểm Nghiệm Latex', 'TT-QLCL-01', 10, 'Phụ lục 6', {
    title: 'SỔ NHẬN MẪU KIỂM NGHIỆM LATEX',
  }),
  form('PL9', 'Sổ Soạn Mẫu Latex', 'TT-QLCL-01', 10, 'Phụ lục 9', { title: 'SỔ SOẠN MẪU LATEX' }),
]
const defaultOf = (code: string) => DEFAULT_FORM_TEMPLATES.find((one) => one.code === code)

/** The one in force; without one the form as it comes with the system. */
export const templateOf = (templates: readonly FormTemplate[], code: string) =>
  templates.find((one) => one.code === code && one.status === 'active')

/** An emptied label stays empty. */
export function fieldOf(templates: readonly FormTemplate[], code: string, field: string): string {
  const value = templateOf(templates, code)?.fields?.[field] ?? defaultOf(code)?.fields?.[field]
  return typeof value === 'string' ? value : ''
}

export function columnsOf(templates: readonly FormTemplate[], code: string): string[] {
  const own = templateOf(templates, code)?.fields?.indicatorColumns
  return [...(own ?? defaultOf(code)?.fields?.indicatorColumns ?? ALL_INDICATOR_COL_KEYS)]
}

/** The form's name and procedure. */
export const formTemplate = (templates: readonly FormTemplate[], code: string) =>
  templateOf(templates, code) ?? defaultOf(code)

/** "TT-QLCL-11/05" */
export function documentCode(templates: readonly FormTemplate[], code: string): string {
  const own = fieldOf(templates, code, 'docCode')
  const { procedure = '', revision } = formTemplate(templates, code) ?? {}
  if (own || !procedure) return own
  const number = Number.parseInt(String(revision), 10) // older records hold texts
  return Number.isFinite(number) ? `${procedure}/${String(number).padStart(2, '0')}` : procedure
}

const newestOf = (templates: readonly FormTemplate[], code: string): [appendix: string, code: string] => [
  fieldOf(templates, code, 'appendixLabel'),
  documentCode(templates, code),
]

/** Appendix and document code; with a day those that stand on the form then: of what was signed on it, or of an issue entered ahead. */
export function marksOf(templates: readonly FormTemplate[], code: string, day = ''): [appendix: string, code: string] {
  const earlier = day ? (templateOf(templates, code)?.earlier ?? []) : []
  const then = earlier.filter(({ until }) => day < until).sort((a, b) => (a.until < b.until ? -1 : 1))[0]
  return then ? [then.appendix, then.code] : newestOf(templates, code)
}

/**
 * What the form keeps of itself when it becomes `next` on the day `now`, or from the day `issued` on; undefined where its marks
 * stay, or are its first.
 */
export function earlierOf(
  templates: readonly FormTemplate[],
  next: FormTemplate,
  now: string,
  issued = '',
): FormMarks[] | undefined {
  const [appendix, code] = marksOf(templates, next.code, now)
  const [newAppendix, newCode] = newestOf([{ ...next, status: 'active' }], next.code)
  const known = templateOf(templates, next.code)?.earlier ?? []
  // An issue that has not begun is only corrected, or taken back: nothing was signed under it.
  const begun = known.filter(({ until }) => until <= now)
  const waiting = known.find(({ until }) => until > now)
  const isSame = appendix === newAppendix && code === newCode
  if ((!appendix && !code) || (isSame && !waiting)) return undefined
  return isSame ? begun : [...begun, { until: issued || waiting?.until || now, appendix, code }]
}
