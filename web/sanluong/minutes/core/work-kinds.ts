// The kinds of farm work that the supervision party accepts, and what it enters of each. For the company to confirm:
// names, suggestions and rates. The keys stand in stored minutes; calendar and monthly sheet read them.
import type { WorkKind, WorkMinutes, WorkValues } from '#records/field-minutes'
import { beyondLotArea } from '#sanluong/lots/core/worked-area'
import type { ColumnKind } from '#utils/papers/excel-report'
import { readAmount, readNumber, round, showNumber, sum } from '#utils/numbers'
import { unaccented } from '#utils/text'

export interface WorkField {
  key: string
  label: string
  /** Whole number, decimal number, text. */
  type: 'so' | 'so2' | 'chu'
  /** Metres, litres: "1.500" is 1500, as in all whole numbers. */
  isAmount?: true
  /** Must be entered. */
  required?: true
  /** Reckoned from the others, never stored. */
  computed?: (number: (key: string) => number) => number | null
  max?: number
  /** The field that it may not exceed. */
  atMost?: string
  /** Added up below the list. */
  summed?: true
  /** Heading over neighbours in the export. */
  group?: string
  /** What people usually write; the calendar asks for these very words. */
  suggestions?: readonly string[]
}

export interface KindOfWork {
  key: WorkKind
  name: string
  icon: string
  /** Topic among the visits to the lot. */
  topic: string
  title: string
  /** At least one amount. */
  needsAmount?: true
  fields: readonly WorkField[]
}

const share = (part: string, whole: string) => (number: (key: string) => number) =>
  number(whole) > 0 ? round((number(part) / number(whole)) * 100, 2) : null

const area: WorkField = { key: 'dt', label: 'DT (ha)', type: 'so2', summed: true }
const labour: WorkField = { key: 'cong', label: 'Công', type: 'so2', summed: true }
const trees: WorkField = { key: 'soCay', label: 'Số cây', type: 'so', summed: true }
const count = (key: string, label: string, more: Partial<WorkField> = {}): WorkField => ({
  key,
  label,
  type: 'so',
  summed: true,
  ...more,
})

export const WORK_KINDS: readonly KindOfWork[] = [
  {
    key: 'benh',
    name: 'Phòng trị bệnh',
    icon: '🦠',
    topic: 'sauben',
    title: 'NGHIỆM THU CÔNG TÁC PHÒNG TRỊ BỆNH',
    fields: [
      {
        key: 'benh',
        label: 'Tên bệnh',
        type: 'chu',
        required: true,
        suggestions: ['Phấn trắng', 'Héo đen đầu lá', 'Corynespora', 'Nấm hồng', 'Loét sọc mặt cạo', 'Rễ nâu'],
      },
      { key: 'lan', label: 'Lần phun', type: 'so', required: true },
      { ...area, required: true },
      labour,
      { key: 'thuoc', label: 'Thuốc (lít)', type: 'so2', isAmount: true, summed: true },
      count('cayBenh', 'Số cây bệnh'),
      count('cap1', 'Bệnh cấp 1', { group: 'Cây bệnh theo cấp' }),
      count('cap2', 'Bệnh cấp 2', { group: 'Cây bệnh theo cấp' }),
      count('cap3', 'Bệnh cấp 3', { group: 'Cây bệnh theo cấp' }),
      { key: 'ptNT', label: '% nghiệm thu', type: 'so2', max: 100 },
    ],
  },
  {
    key: 'ganmcm',
    name: 'Gắn máng chắn mưa',
    icon: '☔',
    topic: 'thietbi',
    title: 'NGHIỆM THU GẮN MÁNG CHẮN MƯA',
    needsAmount: true,
    fields: [
      count('ngua', 'Ngửa 7 cm', { group: 'Máng chắn mưa (cái)' }),
      count('upT1', 'Úp tầng 1', { group: 'Máng chắn mưa (cái)' }),
      count('upT23', 'Úp tầng 2-3', { group: 'Máng chắn mưa (cái)' }),
      count('giaCo', 'Gia cố', { group: 'Máng chắn mưa (cái)' }),
      count('maiChe', 'Mái che chén PE'),
      count('mangPhu', 'Màng phủ chén'),
    ],
  },
  {
    key: 'mcm',
    name: 'Kiểm tra máng chắn mưa',
    icon: '🔍',
    topic: 'thietbi',
    title: 'KIỂM TRA CHẤT LƯỢNG MÁNG CHẮN MƯA',
    fields: [
      count('cayKT', 'Cây kiểm tra', { required: true }),
      count('cayDat', 'Cây đạt', { required: true, atMost: 'cayKT' }),
      { key: 'tyLe', label: '% đạt', type: 'so2', computed: share('cayDat', 'cayKT') },
    ],
  },
  {
    key: 'kkmo',
    name: 'Kiểm kê mở bổ sung',
    icon: '📏',
    topic: 'kythuatcao',
    title: 'KIỂM KÊ CÂY ĐỦ TIÊU CHUẨN MỞ CẠO BỔ SUNG',
    fields: [
      count('cayVanh', 'Cây vanh ≥ 45 cm', { required: true, atMost: 'tongCay' }),
      count('tongCay', 'Tổng số cây', { required: true }),
      { key: 'tyLe', label: '% đủ vanh', type: 'so2', computed: share('cayVanh', 'tongCay') },
    ],
  },
  {
    key: 'co',
    name: 'Làm cỏ',
    icon: '🌿',
    topic: 'vesinh',
    title: 'NGHIỆM THU CÔNG TÁC LÀM CỎ',
    fields: [
      {
        key: 'hinhThuc',
        label: 'Hình thức',
        type: 'chu',
        required: true,
        suggestions: ['Phát dọn cỏ giữa hàng', 'Làm cỏ hàng', 'Phun thuốc trừ cỏ', 'Vun gốc'],
      },
      { ...area, required: true },
      labour,
    ],
  },
  {
    key: 'tia',
    name: 'Tỉa cây',
    icon: '✂️',
    topic: 'vesinh',
    title: 'NGHIỆM THU CÔNG TÁC TỈA CHỒI, TẠO TÁN',
    needsAmount: true,
    fields: [
      {
        key: 'hinhThuc',
        label: 'Hình thức',
        type: 'chu',
        required: true,
        suggestions: ['Tỉa chồi', 'Tỉa cành tạo tán', 'Cắt dây leo'],
      },
      area,
      trees,
      labour,
    ],
  },
  {
    key: 'chay',
    name: 'Phòng chống cháy',
    icon: '🔥',
    topic: 'antoan',
    title: 'NGHIỆM THU CÔNG TÁC PHÒNG CHỐNG CHÁY',
    needsAmount: true,
    fields: [
      {
        key: 'hangMuc',
        label: 'Hạng mục',
        type: 'chu',
        required: true,
        suggestions: ['Đường băng cản lửa', 'Quét lá giữa hàng', 'Cày chống cháy'],
      },
      { key: 'dai', label: 'Chiều dài (m)', type: 'so2', isAmount: true, summed: true },
      area,
    ],
  },
  {
    key: 'gaydo',
    name: 'Cây gãy đổ',
    icon: '🌪️',
    topic: 'khac',
    title: 'KIỂM TRA CÂY GÃY ĐỔ',
    fields: [{ ...trees, required: true }],
  },
  {
    key: 'khac',
    name: 'Công việc khác',
    icon: '📌',
    topic: 'khac',
    title: 'NGHIỆM THU CÔNG VIỆC KHÁC',
    fields: [
      { key: 'tenViec', label: 'Tên công việc', type: 'chu', required: true },
      { key: 'dvt', label: 'Đơn vị tính', type: 'chu', required: true, suggestions: ['Ha', 'Cây', 'm', 'Công', 'Cái'] },
      { key: 'kl', label: 'Khối lượng', type: 'so2', isAmount: true, required: true }, // units differ: no sum
    ],
  },
]

/** Of any key, also one that nobody knows. */
export const kindOfWork = (key: string | undefined): KindOfWork =>
  WORK_KINDS.find((kind) => kind.key === key) ?? WORK_KINDS[WORK_KINDS.length - 1]!

export type WorkEntries = Readonly<Record<string, unknown>>
export const isWholeAmount = ({ type, isAmount }: WorkField) => type === 'so' || !!isAmount
/** Stored values are numbers; typed ones are read as their field means them. */
export const numberIn =
  (values: WorkEntries, fields: readonly WorkField[] = []) =>
  (key: string) =>
    (fields.some((field) => field.key === key && isWholeAmount(field)) ? readAmount : readNumber)(values[key]) ?? 0

/** With the rates of the kind; '' where one cannot be formed. */
export const withRates = (key: string, values: WorkEntries): Record<string, unknown> => ({
  ...values,
  ...Object.fromEntries(
    kindOfWork(key).fields.flatMap((field, _, all) =>
      field.computed ? [[field.key, field.computed(numberIn(values, all)) ?? '']] : [],
    ),
  ),
})

/** Sums, and rates reckoned from the sums. */
export const workTotals = (key: string, minutes: readonly Pick<WorkMinutes, 'so'>[]) =>
  withRates(
    key,
    Object.fromEntries(
      kindOfWork(key).fields.flatMap(({ key: k, summed }) =>
        summed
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

export const shownAmount = ({ type }: Pick<WorkField, 'type'>, value: unknown) =>
  type === 'chu' ? String((value ?? '') as string) : showNumber(value, type === 'so' ? 0 : 2)
export const excelKind = ({ type }: Pick<WorkField, 'type'>): ColumnKind => type

/** The sentence that stands for the minutes among the visits to the lot. */
export function moTa(key: string, values: WorkValues) {
  const { name, fields } = kindOfWork(key)
  const parts = fields.flatMap((field) => {
    const text = field.computed ? '' : shownAmount(field, values[field.key])
    return text ? [field.type === 'chu' ? text : `${field.label} ${text}`] : []
  })
  return `${name}: ${parts.join(', ')}`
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
  const { fields, needsAmount } = kindOfWork(key)
  const number = numberIn(values, fields)
  const text = (name: string) => String((values[name] ?? '') as string).trim()
  const problems: string[] = []
  const canh: string[] = []
  for (const { key: k, label, type, required, atMost, max, computed } of fields) {
    if (computed) continue
    if (!text(k)) {
      if (required) problems.push(`Nhập "${label}".`)
      continue
    }
    if (type !== 'chu') {
      if (!NUMBER.test(text(k)) || readNumber(text(k)) === null) problems.push(`"${label}" phải là số.`)
      else if (number(k) < 0) problems.push(`"${label}" không được âm.`)
      else if (type === 'so' && !Number.isInteger(number(k))) problems.push(`"${label}" phải là số nguyên.`)
    }
    if (max && number(k) > max) problems.push(`"${label}" không quá ${max}.`)
    const limit = fields.find((field) => field.key === atMost)
    if (limit && number(limit.key) > 0 && number(k) > number(limit.key))
      problems.push(
        `"${label}" (${showNumber(number(k))}) lớn hơn "${limit.label}" (${showNumber(number(limit.key))}).`,
      )
  }
  if (needsAmount && !fields.some((field) => field.type !== 'chu' && number(field.key) > 0))
    problems.push('Nhập ít nhất một số lượng.')
  if (key === 'benh') {
    const graded = number('cap1') + number('cap2') + number('cap3')
    if (graded > 0 && number('cayBenh') > 0 && graded !== number('cayBenh'))
      canh.push(`Cộng cây bệnh theo cấp (${showNumber(graded)}) khác số cây bệnh (${showNumber(number('cayBenh'))}).`)
  }
  for (const { key: k, label } of fields) {
    const most = (PER_HECTARE[k] ?? 0) * lotArea
    if (most && number(k) > most)
      canh.push(`"${label}" ${showNumber(number(k))}: nhiều cho một lô ${showNumber(lotArea, 2)} ha.`)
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
