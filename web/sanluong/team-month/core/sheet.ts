// The rows of the monthly sheet, as screen, paper and Excel show them; what is wrong with entries; suggested remarks.
import { merge } from '#utils/together/merge'
import type { ExtraRow, Score, TeamEntries, TeamFigures } from '#records/team-months'
import { showNumber } from '#utils/numbers'
import { APPENDICES, TAPPER_GRADES, FURTHER_ITEMS } from '#sanluong/team-month/constants'
import { sameFigures } from './figures'

export interface ReportRow {
  /** '' : without a number. */
  stt: number | ''
  nd: string
  dvt: string
  kl: number | null
  gc: string
  look: 'nhom' | 'tong' | 'dam' | ''
  /** What lies behind it: "sl", "tn", "cv0" … */
  ct?: string
  /** The entry that it shows: "doMu", "tsc", "iii.duong", "slRieng.ID", "cvRieng.ID". */
  o?: string
}

const row = (nd: string, dvt: string, kl: number | null, more: Partial<ReportRow> = {}): ReportRow => ({
  stt: '',
  nd,
  dvt,
  kl,
  gc: '',
  look: '',
  ...more,
})
const worst = TAPPER_GRADES[TAPPER_GRADES.length - 1]
const two = (value: number) => showNumber(value, 2)
/** Counts without decimals; '' for no amount. */
export const amountText = (value: number | null) => showNumber(value, Number.isInteger(value) ? 0 : 2)

export function reportRows({ sl, quiTra, cv, tn }: TeamFigures, entries: TeamEntries, month: string): ReportRow[] {
  let number = 0
  const numbered = (...args: Parameters<typeof row>) => ({ ...row(...args), stt: ++number })
  const total = sl.tong + quiTra
  const plan = entries.kh.thang
  const reached = plan ? `KH ${showNumber(plan, 3)} tấn · đạt ${two((total / 1000 / plan) * 100)}%` : ''
  const ct = 'sl'
  return [
    row('I. Vườn cây khai thác', '', null, { look: 'nhom' }),
    row('* Tổng sản lượng mủ quy khô', 'Kg', total, { look: 'tong', ct }),
    numbered('- Mủ nước', 'Kg', sl.nuoc, { ct }),
    row('- Mủ chén', 'Kg', sl.chen, { ct }),
    row('- Mủ dây', 'Kg', sl.day, { ct }),
    row('- Mủ đông', 'Kg', sl.dong, { ct }),
    numbered('Sản lượng ngày thường', 'Kg', sl.thuong, { ct }),
    numbered('Sản lượng Chủ nhật', 'Kg', sl.cn, { ct }),
    ...(quiTra ? [row('Qui trả bổ sung / chuyển', 'Kg', quiTra)] : []),
    ...entries.slRieng.map(({ id, nd, dvt, kl, gc }) => numbered(nd, dvt, kl, { gc, o: `slRieng.${id}` })),
    numbered(`Sản lượng hoàn thành kế hoạch giao tháng ${Number(month.slice(5, 7))}`, 'Kg', total, { gc: reached }),
    numbered('Sản lượng bắn dây', 'Kg', sl.day),
    numbered('Công đổ mủ lên xe', 'Công', entries.cong.doMu, { o: 'doMu' }),
    numbered('Công việc khác', '', null, { look: 'dam' }),
    ...cv.map(({ nd, dvt, kl, gc }, at) => row(`- ${nd}`, dvt, kl, { gc, ct: `cv${at}` })),
    row('- Xác định TSC tại các điểm sản xuất', 'Mẫu', entries.cong.tsc, { o: 'tsc' }),
    ...entries.cvRieng.map(({ id, nd, dvt, kl, gc }) => row(`- ${nd}`, dvt, kl, { gc, o: `cvRieng.${id}` })),
    row('II. Công việc khác', '', null, { look: 'nhom' }),
    ...FURTHER_ITEMS.map(({ k, n, dvt }, at) =>
      row(n, dvt, entries.iii[k] ?? null, { stt: at + 1, gc: entries.iiiGc[k] ?? '', o: `iii.${k}` }),
    ),
    row('Tay nghề - Kỹ thuật', '', null, { look: 'dam' }),
    row('Tổng CN:', 'CN', tn.tong, { stt: 5, ct: 'tn' }),
    ...TAPPER_GRADES.filter((grade) => grade !== worst || tn.loai[grade]).map((grade) =>
      row(`Loại ${grade}:`, 'CN', tn.loai[grade] ?? 0, { ct: 'tn' }),
    ),
  ]
}

const WORDS = { canCu: 'Căn cứ', danhGia: 'Đánh giá', tonTai: 'Tồn tại', kienNghi: 'Kiến nghị' } as const

interface Read {
  rows: readonly ReportRow[]
  cd: TeamEntries['cd']
}
const linesOf = ({ rows, cd }: Read) =>
  new Map<string, Pick<ReportRow, 'nd' | 'kl' | 'gc'>>([
    ...rows.map((line) => [line.o || line.nd, line] as const),
    ...(['p3', 'p4'] as const).flatMap((key) =>
      APPENDICES[key].muc.map(({ n }, at) => {
        const { diem: kl = null, nx: gc = '' } = cd[key][at] ?? {}
        return [`${key} ${at}`, { nd: `Điểm ${n}`, kl, gc }] as const
      }),
    ),
    ...Object.entries(WORDS).map(([key, nd]) => [key, { nd, kl: null, gc: cd[key as keyof typeof WORDS] }] as const),
  ])

/** What the sheet says otherwise than the person has read it: "Mủ nước: 1.200 → 1.250". */
export function newsIn(read: Read, now: Read): string[] {
  const [before, after] = [linesOf(read), linesOf(now)]
  const none = { nd: '', kl: null, gc: '' }
  return [...new Set([...before.keys(), ...after.keys()])].flatMap((key) => {
    const [was, is] = [before.get(key) ?? none, after.get(key) ?? none]
    const name = (is.nd || was.nd).replace(/^[-*] |:$/g, '')
    const [old, fresh] = [was, is].map(({ kl }) => amountText(kl) || 'trống')
    if (old !== fresh) return `${name}: ${old} → ${fresh}`
    return was.gc === is.gc ? [] : `${name}: ${is.gc ? `“${is.gc}”` : 'bỏ ghi chú'}`
  })
}

/**
 * What the records say by now otherwise than the locked figures: minutes may have waited on a phone while the month was
 * locked. Remarks name the same lots in any order.
 */
export function newsSince(locked: TeamFigures, now: TeamFigures, entries: TeamEntries, month: string): string[] {
  if (sameFigures(locked, now)) return []
  const amounts = (figures: TeamFigures) => ({
    rows: reportRows(figures, entries, month).map((row) => ({ ...row, gc: '' })),
    cd: entries.cd,
  })
  return newsIn(amounts(locked), amounts(now))
}

// ---- what is wrong; NaN is what was typed and is no number

/** Beyond these an amount is a slip: tonnes of a team's month, man-days and samples, a year in kg or tonnes, any other. */
const MOST = { month: 5000, count: 20_000, year: 20_000_000, other: 10_000_000 }

function refused(name: string, value: number | null | undefined, most = MOST.other): string[] {
  if (value === null || value === undefined) return []
  if (typeof value !== 'number' || Number.isNaN(value)) return [`"${name}" phải là số.`]
  if (value > most) return [`"${name}" không quá ${showNumber(most)}.`]
  return value < 0 ? [`"${name}" không được âm.`] : []
}

export function entryFaults({ kh, cong, cd, iii, slRieng, cvRieng }: TeamEntries): string[] {
  const score = (key: 'p3' | 'p4') =>
    APPENDICES[key].muc.flatMap(({ max }, at) => {
      const { diem = null } = cd[key][at] ?? {}
      if (diem === null || (diem >= 0 && diem <= max)) return []
      return [`Điểm ${key === 'p3' ? 'PL3' : 'PL4'} mục ${at + 1} phải từ 0 đến ${max}.`]
    })
  return [
    ...refused('Kế hoạch tháng', kh.thang, MOST.month),
    ...refused('Công đổ mủ', cong.doMu, MOST.count),
    ...refused('Mẫu TSC', cong.tsc, MOST.count),
    ...refused('Kế hoạch năm', cd.khNam, MOST.year),
    ...FURTHER_ITEMS.flatMap(({ k, n }) => refused(n, iii[k])),
    ...[...slRieng, ...cvRieng].flatMap(({ nd, kl }) => [
      ...refused(nd || 'dòng thêm', kl),
      ...(kl !== null && !nd ? ['Dòng thêm có khối lượng nhưng thiếu nội dung.'] : []),
    ]),
    ...score('p3'),
    ...score('p4'),
  ]
}

// ---- suggestions

const like = (pattern: RegExp, { cv }: TeamFigures) => cv.filter(({ nd }) => pattern.test(nd))
const WEEDING = /cỏ|phát dọn|vun gốc/iu
const PRUNING = /tỉa|tạo tán|dây leo/iu

/** Remarks for the three items of both appendices; '' : nothing to say. */
export function remarksFor(figures: TeamFigures): Record<'p3' | 'p4', string[]> {
  const { tn, cv } = figures
  const share = (count: number) => `${showNumber(tn.tong ? (count / tn.tong) * 100 : 0, tn.tong ? 1 : 0)}%`
  const diseases = like(/^Phòng trị bệnh/u, figures)
  const fallen = cv.find(({ nd }) => nd === 'Gãy đổ')
  const amounts = (pattern: RegExp) => {
    const parts = like(pattern, figures).map(({ nd, kl, dvt }) => `${nd} ${two(kl)} ${dvt.toLowerCase()}`)
    return parts.length ? `${parts.join('; ')}.` : ''
  }
  const graded = TAPPER_GRADES.flatMap((grade) =>
    tn.loai[grade] ? [`${grade.toLowerCase()}: ${tn.loai[grade]} chiếm ${share(tn.loai[grade])}`] : [],
  )
  const weeding = like(WEEDING, figures).map(({ nd }) => nd)
  return {
    p3: [
      tn.tong
        ? `Phúc tra tay nghề công nhân: ${tn.tong} CN; ${graded.join('; ')}.`
        : 'Chưa có phiếu chấm tay nghề trong tháng.',
      (diseases.length
        ? `Đã thực hiện ${diseases.map(({ nd, kl }) => `${nd.toLowerCase()} ${two(kl)} ha`).join(', ')}.`
        : 'Chưa có biên bản phòng trị bệnh trong tháng.') +
        (fallen ? ` Cây gãy đổ ${showNumber(fallen.kl)} cây có theo dõi cập nhật số liệu.` : ''),
      amounts(WEEDING),
    ],
    p4: [
      amounts(PRUNING),
      diseases.length
        ? `Có kiểm soát theo dõi điều trị ${diseases.map(({ nd }) => nd.replace(/^Phòng trị /u, '')).join(', ')}.`
        : '',
      weeding.length ? `${weeding.join(', ')}, vườn cây thông thoáng.` : '',
    ],
  }
}

/** Remarks that nobody has written himself, and that the figures no longer bear out, or not yet: what would stand there. */
export function suggestionsFor({ cd }: TeamEntries, figures: TeamFigures) {
  const suggested = remarksFor(figures)
  return (['p3', 'p4'] as const).flatMap((key) =>
    cd[key].flatMap(({ nx, goiY }, at) => {
      const text = suggested[key][at] ?? ''
      const isOwn = !!nx.trim() && nx !== goiY
      return isOwn || text === nx.trim() ? [] : [{ key, at, text, isOld: !!nx.trim() }]
    }),
  )
}

/** Above it a plan is in kg, below in tonnes. */
const LEAST_KG = 100_000
const planTonnes = (plan: number) => (plan > LEAST_KG ? plan / 1000 : plan)
export const planBasis = (plan: number | null) =>
  plan
    ? `KH năm ${showNumber(planTonnes(plan), 3)} tấn (app Sản lượng)`
    : 'Theo thông báo giao kế hoạch tháng của Công ty'

/** The month that is looked at by itself: until the 10th the one before. */
export const proposedMonth = (today: string, before: (month: string) => string) =>
  Number(today.slice(8, 10)) <= 10 ? before(today.slice(0, 7)) : today.slice(0, 7)

// ---- entries

const scores = (stored: readonly Partial<Score>[] | undefined): Score[] =>
  [0, 1, 2].map((at) => {
    const { diem = null, nx = '', goiY } = stored?.[at] ?? {}
    return { diem, nx, ...(goiY && { goiY }) }
  })
const extra = (stored: readonly Partial<ExtraRow>[] | undefined): ExtraRow[] =>
  (stored ?? []).map(({ id, nd = '', dvt = '', kl = null, gc = '' }, at) => ({ id: id || `d${at}`, nd, dvt, kl, gc }))

/** A stored sheet with all its fields, or an empty one. */
export function completeEntries(stored: Partial<TeamEntries> = {}): TeamEntries {
  const { kh, cong, iii, iiiGc, slRieng, cvRieng, cd, kyCd = '', kyTen = '' } = stored
  const text = (key: 'ngay' | 'tgs' | 'daiDien' | 'canCu' | 'danhGia' | 'tonTai' | 'kienNghi') => cd?.[key] ?? ''
  return {
    kh: { thang: kh?.thang ?? null },
    cong: { doMu: cong?.doMu ?? null, tsc: cong?.tsc ?? null },
    iii: Object.fromEntries(FURTHER_ITEMS.map(({ k }) => [k, iii?.[k] ?? null])),
    iiiGc: Object.fromEntries(FURTHER_ITEMS.map(({ k }) => [k, iiiGc?.[k] ?? ''])),
    slRieng: extra(slRieng),
    cvRieng: extra(cvRieng),
    cd: {
      p3: scores(cd?.p3),
      p4: scores(cd?.p4),
      khNam: cd?.khNam ?? null,
      ngay: text('ngay'),
      tgs: text('tgs'),
      daiDien: text('daiDien'),
      canCu: text('canCu'),
      danhGia: text('danhGia'),
      tonTai: text('tonTai'),
      kienNghi: text('kienNghi'),
    },
    kyCd,
    kyTen,
  }
}

/** What one person changed since `before`, on top of what is stored now: member by member, rows by their ids. */
export const mergedEntries = <Value>(shown: Value, mine: Value, stored: Value): Value =>
  merge({ shown, mine, stored }, { key: ({ id }: { id?: string }, at) => id ?? at }) // scores have their places
