// The kinds of farm work that the supervision party accepts, and what it enters of each. For the company to confirm:
// names, suggestions and rates. The keys stand in stored minutes; calendar and monthly sheet read them.
import type { WorkKind, WorkMinutes, WorkValues } from '#records/field-minutes'
import { beyondLotArea } from '#sanluong/lots/core/worked-area'
import type { ColumnKind } from '#utils/papers/excel-report'
import { readAmount, readNumber, round, showNumber, sum } from '#utils/numbers'
import { unaccented } from '#utils/text'

export interface WorkField {
  k: string
  n: string
  /** Whole number, decimal number, text. */
  kieu: 'so' | 'so2' | 'chu'
  /** Metres, litres: "1.500" is 1500, as in all whole numbers. */
  luong?: true
  /** Must be entered. */
  bb?: true
  /** Reckoned from the others, never stored. */
  tinh?: (number: (key: string) => number) => number | null
  max?: number
  /** The field that it may not exceed. */
  le?: string
  /** Added up below the list. */
  cong?: true
  /** Heading over neighbours in the export. */
  nhom?: string
  /** What people usually write; the calendar asks for these very words. */
  goiY?: readonly string[]
}

export interface KindOfWork {
  k: WorkKind
  n: string
  i: string
  /** Topic among the visits to the lot. */
  tp: string
  tieuDe: string
  /** At least one amount. */
  mot?: true
  f: readonly WorkField[]
}

const share = (part: string, whole: string) => (number: (key: string) => number) =>
  number(whole) > 0 ? round((number(part) / number(whole)) * 100, 2) : null

const area: WorkField = { k: 'dt', n: 'DT (ha)', kieu: 'so2', cong: true }
const labour: WorkField = { k: 'cong', n: 'Công', kieu: 'so2', cong: true }
const trees: WorkField = { k: 'soCay', n: 'Số cây', kieu: 'so', cong: true }
const count = (k: string, n: string, more: Partial<WorkField> = {}): WorkField => ({
  k,
  n,
  kieu: 'so',
  cong: true,
  ...more,
})

export const WORK_KINDS: readonly KindOfWork[] = [
  {
    k: 'benh',
    n: 'Phòng trị bệnh',
    i: '🦠',
    tp: 'sauben',
    tieuDe: 'NGHIỆM THU CÔNG TÁC PHÒNG TRỊ BỆNH',
    f: [
      {
        k: 'benh',
        n: 'Tên bệnh',
        kieu: 'chu',
        bb: true,
        goiY: ['Phấn trắng', 'Héo đen đầu lá', 'Corynespora', 'Nấm hồng', 'Loét sọc mặt cạo', 'Rễ nâu'],
      },
      { k: 'lan', n: 'Lần phun', kieu: 'so', bb: true },
      { ...area, bb: true },
      labour,
      { k: 'thuoc', n: 'Thuốc (lít)', kieu: 'so2', luong: true, cong: true },
      count('cayBenh', 'Số cây bệnh'),
      count('cap1', 'Bệnh cấp 1', { nhom: 'Cây bệnh theo cấp' }),
      count('cap2', 'Bệnh cấp 2', { nhom: 'Cây bệnh theo cấp' }),
      count('cap3', 'Bệnh cấp 3', { nhom: 'Cây bệnh theo cấp' }),
      { k: 'ptNT', n: '% nghiệm thu', kieu: 'so2', max: 100 },
    ],
  },
  {
    k: 'ganmcm',
    n: 'Gắn máng chắn mưa',
    i: '☔',
    tp: 'thietbi',
    tieuDe: 'NGHIỆM THU GẮN MÁNG CHẮN MƯA',
    mot: true,
    f: [
      count('ngua', 'Ngửa 7 cm', { nhom: 'Máng chắn mưa (cái)' }),
      count('upT1', 'Úp tầng 1', { nhom: 'Máng chắn mưa (cái)' }),
      count('upT23', 'Úp tầng 2-3', { nhom: 'Máng chắn mưa (cái)' }),
      count('giaCo', 'Gia cố', { nhom: 'Máng chắn mưa (cái)' }),
      count('maiChe', 'Mái che chén PE'),
      count('mangPhu', 'Màng phủ chén'),
    ],
  },
  {
    k: 'mcm',
    n: 'Kiểm tra máng chắn mưa',
    i: '🔍',
    tp: 'thietbi',
    tieuDe: 'KIỂM TRA CHẤT LƯỢNG MÁNG CHẮN MƯA',
    f: [
      count('cayKT', 'Cây kiểm tra', { bb: true }),
      count('cayDat', 'Cây đạt', { bb: true, le: 'cayKT' }),
      { k: 'tyLe', n: '% đạt', kieu: 'so2', tinh: share('cayDat', 'cayKT') },
    ],
  },
  {
    k: 'kkmo',
    n: 'Kiểm kê mở bổ sung',
    i: '📏',
    tp: 'kythuatcao',
    tieuDe: 'KIỂM KÊ CÂY ĐỦ TIÊU CHUẨN MỞ CẠO BỔ SUNG',
    f: [
      count('cayVanh', 'Cây vanh ≥ 45 cm', { bb: true, le: 'tongCay' }),
      count('tongCay', 'Tổng số cây', { bb: true }),
      { k: 'tyLe', n: '% đủ vanh', kieu: 'so2', tinh: share('cayVanh', 'tongCay') },
    ],
  },
  {
    k: 'co',
    n: 'Làm cỏ',
    i: '🌿',
    tp: 'vesinh',
    tieuDe: 'NGHIỆM THU CÔNG TÁC LÀM CỎ',
    f: [
      {
        k: 'hinhThuc',
        n: 'Hình thức',
        kieu: 'chu',
        bb: true,
        goiY: ['Phát dọn cỏ giữa hàng', 'Làm cỏ hàng', 'Phun thuốc trừ cỏ', 'Vun gốc'],
      },
      { ...area, bb: true },
      labour,
    ],
  },
  {
    k: 'tia',
    n: 'Tỉa cây',
    i: '✂️',
    tp: 'vesinh',
    tieuDe: 'NGHIỆM THU CÔNG TÁC TỈA CHỒI, TẠO TÁN',
    mot: true,
    f: [
      {
        k: 'hinhThuc',
        n: 'Hình thức',
        kieu: 'chu',
        bb: true,
        goiY: ['Tỉa chồi', 'Tỉa cành tạo tán', 'Cắt dây leo'],
      },
      area,
      trees,
      labour,
    ],
  },
  {
    k: 'chay',
    n: 'Phòng chống cháy',
    i: '🔥',
    tp: 'antoan',
    tieuDe: 'NGHIỆM THU CÔNG TÁC PHÒNG CHỐNG CHÁY',
    mot: true,
    f: [
      {
        k: 'hangMuc',
        n: 'Hạng mục',
        kieu: 'chu',
        bb: true,
        goiY: ['Đường băng cản lửa', 'Quét lá giữa hàng', 'Cày chống cháy'],
      },
      { k: 'dai', n: 'Chiều dài (m)', kieu: 'so2', luong: true, cong: true },
      area,
    ],
  },
  {
    k: 'gaydo',
    n: 'Cây gãy đổ',
    i: '🌪️',
    tp: 'khac',
    tieuDe: 'KIỂM TRA CÂY GÃY ĐỔ',
    f: [{ ...trees, bb: true }],
  },
  {
    k: 'khac',
    n: 'Công việc khác',
    i: '📌',
    tp: 'khac',
    tieuDe: 'NGHIỆM THU CÔNG VIỆC KHÁC',
    f: [
      { k: 'tenViec', n: 'Tên công việc', kieu: 'chu', bb: true },
      { k: 'dvt', n: 'Đơn vị tính', kieu: 'chu', bb: true, goiY: ['Ha', 'Cây', 'm', 'Công', 'Cái'] },
      { k: 'kl', n: 'Khối lượng', kieu: 'so2', luong: true, bb: true }, // units differ: no sum
    ],
  },
]

/** Of any key, also one that nobody knows. */
export const kindOfWork = (key: string | undefined): KindOfWork =>
  WORK_KINDS.find(({ k }) => k === key) ?? WORK_KINDS[WORK_KINDS.length - 1]!

export type WorkEntries = Readonly<Record<string, unknown>>
export const isWholeAmount = ({ kieu, luong }: WorkField) => kieu === 'so' || !!luong
/** Stored values are numbers; typed ones are read as their field means them. */
export const numberIn =
  (values: WorkEntries, fields: readonly WorkField[] = []) =>
  (key: string) =>
    (fields.some((field) => field.k === key && isWholeAmount(field)) ? readAmount : readNumber)(values[key]) ?? 0

/** With the rates of the kind; '' where one cannot be formed. */
export const withRates = (key: string, values: WorkEntries): Record<string, unknown> => ({
  ...values,
  ...Object.fromEntries(
    kindOfWork(key).f.flatMap((field, _, all) =>
      field.tinh ? [[field.k, field.tinh(numberIn(values, all)) ?? '']] : [],
    ),
  ),
})

/** Sums, and rates reckoned from the sums. */
export const workTotals = (key: string, minutes: readonly Pick<WorkMinutes, 'so'>[]) =>
  withRates(
    key,
    Object.fromEntries(
      kindOfWork(key).f.flatMap(({ k, cong }) =>
        cong
          ? [
              [
                k,
                round(
                  minutes.reduce((sum, { so }) => sum + numberIn(so)(k), 0),
                  4,
                ),
              ],
            ]
          : [],
      ),
    ),
  )

export const shownAmount = ({ kieu }: Pick<WorkField, 'kieu'>, value: unknown) =>
  kieu === 'chu' ? String((value ?? '') as string) : showNumber(value, kieu === 'so' ? 0 : 2)
export const excelKind = ({ kieu }: Pick<WorkField, 'kieu'>): ColumnKind => kieu

/** The sentence that stands for the minutes among the visits to the lot. */
export function moTa(key: string, values: WorkValues) {
  const { n, f } = kindOfWork(key)
  const parts = f.flatMap((field) => {
    const text = field.tinh ? '' : shownAmount(field, values[field.k])
    return text ? [field.kieu === 'chu' ? text : `${field.n} ${text}`] : []
  })
  return `${n}: ${parts.join(', ')}`
}

/** Of a lot of one hectare, at most: trees planted there, man-days, litres of what is sprayed, metres of fire break. */
const PER_HECTARE: Readonly<Record<string, number>> = {
  soCay: 800,
  cayBenh: 800,
  tongCay: 800,
  cong: 40,
  thuoc: 100,
  dai: 1000,
}

const NUMBER = /^-?\d+(?:[.,]\d+)*$/

/** What keeps minutes from being stored, and what the person should confirm. */
export function checkWork(key: string, values: WorkEntries, lotArea: number) {
  const { f, mot } = kindOfWork(key)
  const number = numberIn(values, f)
  const text = (name: string) => String((values[name] ?? '') as string).trim()
  const problems: string[] = []
  const canh: string[] = []
  for (const { k, n, kieu, bb, le, max, tinh: reckoned } of f) {
    if (reckoned) continue
    if (!text(k)) {
      if (bb) problems.push(`Nhập "${n}".`)
      continue
    }
    if (kieu !== 'chu') {
      if (!NUMBER.test(text(k)) || readNumber(text(k)) === null) problems.push(`"${n}" phải là số.`)
      else if (number(k) < 0) problems.push(`"${n}" không được âm.`)
      else if (kieu === 'so' && !Number.isInteger(number(k))) problems.push(`"${n}" phải là số nguyên.`)
    }
    if (max && number(k) > max) problems.push(`"${n}" không quá ${max}.`)
    const limit = f.find((field) => field.k === le)
    if (limit && number(limit.k) > 0 && number(k) > number(limit.k))
      problems.push(`"${n}" (${showNumber(number(k))}) lớn hơn "${limit.n}" (${showNumber(number(limit.k))}).`)
  }
  if (mot && !f.some((field) => field.kieu !== 'chu' && number(field.k) > 0))
    problems.push('Nhập ít nhất một số lượng.')
  if (key === 'benh') {
    const graded = number('cap1') + number('cap2') + number('cap3')
    if (graded > 0 && number('cayBenh') > 0 && graded !== number('cayBenh'))
      canh.push(`Cộng cây bệnh theo cấp (${showNumber(graded)}) khác số cây bệnh (${showNumber(number('cayBenh'))}).`)
  }
  for (const { k, n } of f) {
    const most = (PER_HECTARE[k] ?? 0) * lotArea
    if (most && number(k) > most)
      canh.push(`"${n}" ${showNumber(number(k))}: nhiều cho một lô ${showNumber(lotArea, 2)} ha.`)
  }
  const beyond = beyondLotArea(number('dt'), lotArea)
  if (beyond) (beyond.impossible ? problems : canh).push(beyond.text)
  return { loi: problems, canh }
}

type Accepted = Pick<WorkMinutes, 'loaiNV' | 'ngay' | 'so'>
/** The same work on a lot: the same disease and round, the same form of weeding. */
const isSameWork = (one: Accepted, other: Accepted) =>
  one.loaiNV === other.loaiNV &&
  one.ngay.slice(0, 7) === other.ngay.slice(0, 7) &&
  ['benh', 'lan', 'hinhThuc', 'hangMuc'].every((name) => unaccented(one.so[name]) === unaccented(other.so[name]))

/** The month's sheet adds up what was accepted of a lot. `others`: the lot's other minutes; hectares. */
export function beyondLotInMonth(minutes: Accepted, others: readonly Accepted[], lotArea: number) {
  const same = others.filter((one) => isSameWork(one, minutes))
  const [before, own] = [sum(same.map(({ so }) => numberIn(so)('dt'))), numberIn(minutes.so)('dt')]
  const beyond = before && own ? beyondLotArea(before + own, lotArea) : undefined
  return (
    beyond && { ...beyond, text: `Tháng này lô đã nghiệm thu ${showNumber(before, 2)} ha việc này. ${beyond.text}` }
  )
}
