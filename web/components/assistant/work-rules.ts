// What each kind of work item means, what its lines tell, and who does what: explained on the page, without the model.
// The scans of the server write the lines that are read here (`backend/assistant/scans`).
import { COAGULUM_FACTORY } from '#records/factories'
import { workKindOf, type WorkItem } from '#utils/assistant/protocol'
import { daysBetween, thisMonth } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { showNumber } from '#utils/numbers'

/** Where the data is corrected: the application, the query that opens its tab, and how the place is called. */
export const PLACES = {
  sanluongQK: { app: 'sanluong', query: '?tab=qkdk', name: 'Sản lượng › QK dự kiến CN' },
  phancao: { app: 'sanluong', query: '?tab=phancao', name: 'Sản lượng › Danh mục phần cạo' },
  giaoxe: { app: 'sanluong', query: '?tab=giaoxe', name: 'Sản lượng › Giao xe' },
  vcxe: { app: 'sanluong', query: '?tab=vcxe', name: 'Sản lượng › Vận chuyển mủ theo xe' },
  kho: { app: 'sanxuat', query: '?tab=5', name: 'Sản xuất › Đóng gói & Kho' },
  candoi: {
    app: 'sanxuat',
    query: `?tab=8&nm=${COAGULUM_FACTORY}`,
    name: `Sản xuất › Cân đối NL-TP (${COAGULUM_FACTORY})`,
  },
} as const
export type Target = keyof typeof PLACES

/**
 * In the order `countBy` gives, highest count first; readers take `[0]` as the most frequent.
 */
type Counted = [key: string, count: number][]

/**
 * One kind of work item: fixed texts for the card, and a function that reads the item's lines.
 * `target` picks the place in `PLACES` that the card's button opens.
 */
export interface WorkKind {
  /** Markup, as the steps and the findings are; what comes from the data is escaped. */
  meaning: string
  whose: string
  target: Target
  /** Of a factory: its "Tổ" is no reception point. */
  isOfFactory?: boolean
  steps: string[]
  /** What the lines tell, as they are shown. */
  findingsIn: (lines: readonly string[], item: Pick<WorkItem, 'so'>) => string[]
}

// ---- reading the lines

const decimal = (text: string) => Number(text.replace(',', '.')) || 0
/**
 * Rounds to whole units before formatting, as a sum of decimal weights may carry a long fraction.
 */
const whole = (value: number) => showNumber(Math.round(value), 0)
/**
 * Parts count from 0 and are parted by " · ": in "02/12 · V · cân 900 kg" part 1 is "V". A line
 * with too few parts gives an empty text, which `countBy` leaves out.
 */
const field = (line: string, at: number) => line.split(' · ')[at]?.trim() ?? ''
const pointOf = (line: string) => field(line, 1)

/** The lines that have the form, each as its parts. */
const read = (lines: readonly string[], form: RegExp) =>
  lines.flatMap((line) => [form.exec(line)?.slice(1) ?? []]).filter((parts) => parts.length)

/**
 * Counts lines by key, skipping empty keys, and sorts by falling count. Equal counts keep the
 * order in which their keys first appeared: B, A, C, C gives C 2, B 1, A 1.
 */
function countBy<Line>(lines: readonly Line[], keyOf: (line: Line) => string): Counted {
  const counts = new Map<string, number>()
  for (const line of lines) {
    const key = keyOf(line)
    if (key) counts.set(key, (counts.get(key) ?? 0) + 1)
  }
  return [...counts].sort(([, a], [, b]) => b - a)
}

/**
 * Expects its input sorted as `countBy` leaves it. With `many` 2, the counts A 3, B 2, C 1 become
 * "A (3 …), B (2 …)…", the last mark telling that more follow. The keys come from the data and the
 * result is shown as markup, so they are escaped here.
 */
export const mostFrequent = (counted: Counted, many: number, unit: string) =>
  counted
    .slice(0, many)
    .map(([key, count]) => `<b>${escapeHtml(key)}</b> (${count} ${unit})`)
    .join(', ') + (counted.length > many ? '…' : '')

/** Days from `b` to `a`, both DD/MM: those on both sides of the new year lie close. */
export function ngayCach(a: string, b: string) {
  // The texts carry no year, so both days are first placed in the current one.
  const year = +thisMonth().slice(0, 4)
  const day = (text: string) => `${year}-${text.slice(3, 5)}-${text.slice(0, 2)}`
  const apart = daysBetween(day(b), day(a))
  const daysInYear = daysBetween(`${year}-01-01`, `${year + 1}-01-01`)
  // Positive when `a` is the later day. For `a` 01/01 and `b` 31/12 in a year of 365 days, `apart`
  // is -364 and the result 1. More than 180 days is taken to mean that the new year lies between
  // them, so two days truly that far apart can't be told. As a sort order it holds for days within
  // about half a year.
  return apart > 180 ? apart - daysInYear : apart < -180 ? apart + daysInYear : apart
}

/** `YYYY-MM-DD…` as DD/MM. */
export const dayAndMonth = (text = '') => (text ? `${text.slice(8, 10)}/${text.slice(5, 7)}` : '')

// ---- the kinds

const LOWEST_TSC = 10
const HIGHEST_TSC = 55
/**
 * Both limits are included, in step with the strict comparisons in `tsc_sai`: 10 and 55 are
 * neither too low nor too high.
 */
const isFit = (tsc: number) => tsc >= LOWEST_TSC && tsc <= HIGHEST_TSC
/**
 * The closing step of the kinds that are checked again at 05:20; `gn_chua_giao` words its own
 * because it names two times.
 */
const DONE = 'Xong ⇒ bấm <b>Đã xử lý</b>. Máy kiểm lại 05:20 sáng hôm sau.'

/**
 * The keys must equal what `workKindOf` takes from an item's id. The patterns below depend on the
 * exact wording and separators of the lines: if a line's form changes, `read` skips it and its
 * findings vanish without an error.
 */
export const workKinds: Record<string, WorkKind> = {
  tsc_sai: {
    meaning:
      'Số <b>TSC</b> (hàm lượng chất khô) của mủ nước nằm ngoài khoảng <b>10 – 55 %</b>. Quy khô tính bằng kg × TSC, nên một số gõ sai làm <b>sản lượng và lương</b> của công nhân sai theo.',
    whose: 'Phụ trách điểm tiếp nhận / đội trưởng',
    target: 'sanluongQK',
    steps: [
      'Mở danh sách, chọn đúng ngày và <b>công nhân</b> trong các dòng dưới đây.',
      'So với <b>phiếu đo TSC</b> của điểm tiếp nhận ngày đó.',
      'Sửa số TSC <b>trên máy cân</b> của điểm tiếp nhận rồi lưu lại.',
      DONE,
    ],
    findingsIn(lines) {
      // The worker part is greedy, so a name that itself holds " · " stays whole up to the last "
      // · TSC ".
      const found = read(lines, /^(\d\d\/\d\d) · (.+) · TSC ([\d.,-]+)/).map(([day, worker, tsc]) => ({
        day: day!,
        worker: worker!,
        tsc: decimal(tsc!),
      }))
      // Also protects `days[0]!` below, which needs at least one line that was read.
      if (!found.length) return []
      const low = found.filter(({ tsc }) => tsc < LOWEST_TSC)
      const high = found.filter(({ tsc }) => tsc > HIGHEST_TSC)
      // Counts values that become plausible when the comma moves by one digit: 3,5 becomes 35 and
      // 345 becomes 34,5. 0,5 would give 5 and 600 would give 60, so these are not counted.
      const rescued = [...low.filter(({ tsc }) => isFit(tsc * 10)), ...high.filter(({ tsc }) => isFit(tsc / 10))].length
      const days = countBy(found, ({ day }) => day)
      // A worker is named from the second line on; a single wrong value says nothing about a
      // habit.
      const workers = countBy(found, ({ worker }) => worker).filter(([, count]) => count >= 2)
      // A condition that fails leaves 0 or `false` in the list, and the filter at the end keeps
      // just the texts.
      return [
        `${low.length} dòng TSC <b>dưới 10</b>, ${high.length} dòng <b>trên 55</b>.`,
        rescued &&
          `<b>${rescued}/${found.length}</b> dòng nếu dời dấu phẩy một chữ số (vd 3,5 → 35 hoặc 345 → 34,5) là thành TSC hợp lý ⇒ nhiều khả năng <b>gõ thiếu / thừa một chữ số</b>.`,
        days[0]![1] >= 3 && `Dồn nhiều nhất vào ngày ${mostFrequent(days, 3, 'dòng')} — kiểm người nhập ca đó.`,
        workers.length && `Lặp lại ở công nhân ${mostFrequent(workers, 3, 'lần')}.`,
      ].filter((text) => typeof text === 'string')
    },
  },

  tsc_thieu: {
    meaning:
      'Mủ nước <b>đã cân</b> nhưng chưa có <b>TSC</b>, nên chưa quy ra mủ khô: sản lượng dự kiến của công nhân và của đội đang <b>thiếu phần này</b>.',
    whose: 'Phụ trách điểm tiếp nhận / đội trưởng',
    target: 'sanluongQK',
    steps: [
      'Mở danh sách, chọn ngày còn thiếu, <b>ngày cũ làm trước</b>.',
      'Lấy số từ <b>phiếu đo TSC</b> của ngày đó và nhập <b>trên máy cân</b> của điểm tiếp nhận.',
      'Không còn phiếu đo ⇒ hỏi đội trưởng để thống nhất số TSC trước khi nhập.',
      DONE,
    ],
    findingsIn(lines) {
      // A line stands for one day, which is why the number of lines read is shown as the number of
      // days.
      const found = read(lines, /^(\d\d\/\d\d): (\d+) lượt, ([\d.,]+) kg/).map(([day, times, kg]) => ({
        day: day!,
        times: Number(times),
        kg: decimal(kg!),
      }))
      if (!found.length) return []
      const total = found.reduce((sum, { kg }) => sum + kg, 0)
      // On a tie the line that comes first in the list stays.
      const most = found.reduce((one, other) => (other.times > one.times ? other : one))
      // The last line is taken as the oldest day, so the lines must come newest first. The dry
      // weight is an estimate at 30 %: 3000 kg of latex give about 900 kg. A day with 10 or more
      // weighings is also named as a possible lapse of the whole station.
      return [
        `<b>${whole(total)} kg mủ nước</b> trong ${found.length} ngày chưa quy khô được (TSC 30 % ≈ ${whole(total * 0.3)} kg khô).`,
        `Ngày cũ nhất còn thiếu: <b>${found.at(-1)!.day}</b> — làm từ ngày cũ trước.`,
        ...(most.times >= 10
          ? [
              `Ngày ${most.day} thiếu cả <b>${most.times} lượt</b> ⇒ có thể cả trạm quên nhập TSC hôm đó, không phải lẻ tẻ.`,
            ]
          : []),
      ]
    },
  },

  phan_cao_trong: {
    meaning:
      'Phần cạo <b>chính</b> đang <b>không có công nhân</b>: hoặc vườn không ai cạo, hoặc có người cạo mà mủ cân về không ghi được cho phần nào.',
    whose: 'Đội trưởng',
    target: 'phancao',
    steps: [
      'Mở danh mục, lọc theo <b>điểm tiếp nhận</b> có nhiều phần cạo trống.',
      'Có người đang cạo ⇒ <b>gán công nhân</b> cho phần cạo, đúng ngày hiệu lực.',
      'Phần cạo không còn cạo ⇒ <b>kết thúc</b> phần cạo và ghi lý do.',
      DONE,
    ],
    findingsIn(lines, { so }) {
      // Counts the lines that were sent, not all panels: `so` may be larger, and the last finding
      // then says so, as in 25/40.
      const points = countBy(lines, pointOf)
      return [
        ...(points.length ? [`Tập trung ở ${mostFrequent(points, 4, 'phần')}.`] : []),
        ...((points[0]?.[1] ?? 0) >= 5
          ? [
              'Một điểm tiếp nhận trống nhiều phần cạo cùng lúc ⇒ thường do <b>công nhân nghỉ / chuyển điểm tiếp nhận</b> mà chưa giao lại người.',
            ]
          : []),
        ...(so > lines.length ? [`Danh sách dưới chỉ hiện ${lines.length}/${so} phần cạo — xem đủ trong app.`] : []),
      ]
    },
  },

  phan_cao_het_han: {
    meaning:
      'Công nhân còn làm việc nhưng <b>phần cạo đã hết hiệu lực</b> và chưa được giao phần mới: mủ người này cân về <b>không ghi được cho lô nào</b>.',
    whose: 'Đội trưởng',
    target: 'phancao',
    steps: [
      'Mở danh mục, tìm <b>công nhân</b> trong danh sách dưới đây.',
      'Vẫn cạo phần cũ ⇒ <b>gia hạn</b>: sửa hoặc bỏ ngày hết hiệu lực.',
      'Đã đổi phần ⇒ <b>gán phần cạo mới</b>. Đã nghỉ việc ⇒ ghi ngày nghỉ ở hồ sơ công nhân.',
      DONE,
    ],
    findingsIn(lines) {
      const points = countBy(lines, pointOf)
      // A line without an expiry day gives an empty key and is left out, while its point is still
      // counted above.
      const days = countBy(lines, (line) => /hết hiệu lực (\d\d\/\d\d)/.exec(line)?.[1] ?? '')
      return [
        ...(points.length ? [`Tập trung ở ${mostFrequent(points, 4, 'người')}.`] : []),
        ...((days[0]?.[1] ?? 0) >= 2
          ? [
              `Nhiều người cùng hết hiệu lực ngày ${mostFrequent(days, 3, 'người')} ⇒ có thể đội <b>phân lại phần cạo đầu kỳ</b> mà sót người, hoặc điền nhầm ô Ngày hết hiệu lực cả loạt.`,
            ]
          : []),
      ]
    },
  },

  lo_chua_nhap: {
    meaning:
      'Phòng Kiểm nghiệm <b>đã nhận mẫu</b> của lô nhưng trong app Sản xuất <b>chưa có lô này</b>: tồn kho thiếu, và lô không truy được nguồn gốc khi xuất hàng.',
    whose: 'Thống kê nhà máy / trưởng ca đóng gói',
    target: 'kho',
    isOfFactory: true,
    steps: [
      'Mở <b>Đóng gói & Kho</b>, chọn đúng nhà máy và ngày sản xuất.',
      'Chưa có lô ⇒ <b>nhập lô</b> theo sổ đóng gói của ca.',
      'Đã có nhưng khác số lô hoặc hạng ⇒ <b>sửa cho khớp</b> phiếu gửi mẫu.',
      DONE,
    ],
    findingsIn(lines) {
      const found = read(lines, /^Lô (.+?) · (.+?) · (\d\d\/\d\d)/)
      if (!found.length) return []
      // Sorted by `ngayCach` and not as text, because "02/01" would come before "30/12" although
      // it follows it over the new year.
      const days = found.map(([, , day]) => day!).sort(ngayCach)
      const [first, last] = [days[0]!, days.at(-1)!]
      // Three lots or more on one day suggest that a whole shift was not entered; two on the same
      // day only get the range.
      return [
        `Theo hạng: ${mostFrequent(
          countBy(found, ([, grade]) => grade!),
          4,
          'lô',
        )}.`,
        `Ngày SX từ <b>${first}</b> đến <b>${last}</b>${
          found.length >= 3 && first === last
            ? ' — cả loạt cùng một ngày ⇒ nhiều khả năng <b>quên nhập cả ca</b>.'
            : '.'
        }`,
      ]
    },
  },

  ngay_sx_lech: {
    meaning:
      '<b>Ngày sản xuất</b> của lô trên phiếu gửi mẫu cho Phòng Kiểm nghiệm <b>khác</b> ngày trong app Sản xuất. Phiếu kiểm nghiệm và hồ sơ xuất hàng sẽ ghi <b>hai ngày khác nhau</b> cho một lô.',
    whose: 'Thống kê nhà máy',
    target: 'kho',
    isOfFactory: true,
    steps: [
      'Mở <b>Đóng gói & Kho</b>, tìm lô theo số lô.',
      'So với <b>sổ đóng gói</b> của ca để biết ngày nào đúng.',
      'App sai ⇒ sửa ngày sản xuất của lô. Phiếu gửi mẫu sai ⇒ báo <b>Phòng Kiểm nghiệm</b> sửa.',
      DONE,
    ],
    findingsIn(lines) {
      // The line names the laboratory's day first, but the app's day is passed first, so a
      // positive number means that the app is later. "QLCL 31/12 ≠ app 01/01" gives 1.
      const apart = read(lines, /QLCL (\d\d\/\d\d) ≠ app (\d\d\/\d\d)/).map(([lab, app]) => ngayCach(app!, lab!))
      if (!apart.length) return []
      const kinds = countBy(apart, (days) => (days > 0 ? `app SAU QLCL ${days} ngày` : `app TRƯỚC QLCL ${-days} ngày`))
      const byOne = apart.filter((days) => Math.abs(days) === 1).length
      // The test for 60 % stays in whole numbers: 3 of 5 lots gives 30 >= 30 and passes. Shifts of
      // 3 days or more are mentioned only when the one-day shifts fall short of that share, so the
      // two explanations never appear together.
      return [
        `Kiểu lệch: ${mostFrequent(kinds, 3, 'lô')}.`,
        ...(byOne * 10 >= apart.length * 6
          ? [
              `<b>${byOne}/${apart.length}</b> lô chỉ lệch đúng <b>1 ngày</b> ⇒ nhiều lô cùng một kiểu, nhà máy nên kiểm lại cách ghi ngày đầy lô.`,
            ]
          : apart.some((days) => Math.abs(days) >= 3)
            ? ['Có lô lệch từ 3 ngày trở lên ⇒ khả năng <b>gõ nhầm ngày / nhầm số lô</b>, không phải do ca đêm.']
            : []),
      ]
    },
  },

  ngan_hao_hut: {
    meaning: `Ngăn mủ tạp của nhà máy <b>${COAGULUM_FACTORY}</b> đã đóng, nhưng <b>quy khô ra lô</b> lệch quá định mức so với <b>quy khô nhập ngăn</b>, hoặc ra nhiều hơn nhập.`,
    whose: `Quản đốc / thống kê nhà máy ${COAGULUM_FACTORY}`,
    target: 'candoi',
    isOfFactory: true,
    steps: [
      'Mở <b>Cân đối NL-TP</b> và tìm ngăn trong danh sách dưới đây.',
      'Kiểm <b>DRC</b> và số cân lúc nhập ngăn.',
      'Kiểm các <b>lô gán cho ngăn</b>: thiếu lô, thừa lô, hoặc gán nhầm ngăn.',
      DONE,
    ],
    findingsIn(lines) {
      const losses = read(lines, /hao hụt (-?[\d.,]+) %/).map(([loss]) => decimal(loss!))
      // A negative loss means that more came out than went in: -3,5 % counts here, and 9 % counts
      // as a loss above the norm. The norm itself is not checked, since the lines are taken to be
      // past it.
      const below = losses.filter((loss) => loss < 0).length
      const above = losses.length - below
      return [
        ...(below
          ? [
              `<b>${below}</b> ngăn ra lô <b>nhiều hơn</b> quy khô nhập ⇒ thường do <b>DRC ngăn ghi thấp</b> hoặc gán nhầm lô của ngăn khác vào.`,
            ]
          : []),
        ...(above
          ? [`<b>${above}</b> ngăn hụt quá định mức ⇒ kiểm cân nhập ngăn, mủ còn tồn chưa ra lô, hoặc thất thoát.`]
          : []),
      ]
    },
  },

  gn_chua_giao: {
    meaning:
      'Điểm tiếp nhận <b>đã cân mủ của công nhân</b> nhưng tổng <b>phiếu giao xe trên hệ thống</b> ít hơn (hoặc nhiều hơn). Phiếu giao thiếu thì tài xế không có gì để ký nhận, mủ đi chung xe bị <b>chia qui trả sai</b> cho điểm khác, và báo cáo giao nhận thiếu. Thường gặp: <b>phiếu giao đã lập trên máy cân nhưng chưa lên hệ thống</b> (máy mất mạng lúc lưu — Zid Oze từ bản 1.0.120 tự đẩy lại), hoặc quên lập phiếu.',
    whose: 'Phụ trách điểm tiếp nhận / đội trưởng',
    target: 'giaoxe',
    steps: [
      'Mở <b>Zid Oze</b> trên máy cân của điểm tiếp nhận trong danh sách, vào <b>Giao xe</b>, chọn đúng ngày.',
      '<b>Có phiếu trên máy</b> ⇒ bấm nút cam <b>"Đẩy Firebase"</b> (hoặc mở lại Zid Oze để cập nhật 1.0.120, máy tự đẩy).',
      '<b>Không có phiếu</b> ⇒ hỏi tài xế mủ đã đi xe nào, chuyến nào rồi <b>lập phiếu giao</b> đúng xe, chuyến.',
      'Giao nhiều hơn cân ⇒ kiểm phiếu giao bị nhập trùng / sai số.',
      'Xong ⇒ bấm <b>Đã xử lý</b>. Máy kiểm lại 19:30 và 05:20.',
    ],
    findingsIn(lines) {
      const none = lines.filter((line) => line.includes('KHÔNG có phiếu giao nào')).length
      // The count is shown as days, which holds as long as a point has one line per day.
      const points = countBy(lines, pointOf).filter(([, count]) => count >= 2)
      // Lines that name both sorts are left out, because the advice on weighing the cups again
      // fits a difference in the scrap alone.
      const scrap = lines.filter((line) => line.includes('mủ tạp') && !line.includes('mủ nước')).length
      return [
        ...(none
          ? [
              `<b>${none}</b> lượt điểm tiếp nhận <b>không có phiếu giao nào</b> cả ngày ⇒ gần như chắc chắn phiếu kẹt trên máy cân hoặc quên lập.`,
            ]
          : []),
        ...(points.length
          ? [`Lặp lại ở ${mostFrequent(points, 3, 'ngày')} ⇒ kiểm máy cân / cách làm của điểm này.`]
          : []),
        ...(scrap >= 3
          ? [
              `${scrap} dòng chỉ lệch <b>mủ tạp</b>, giao ít hơn cân ⇒ hỏi điểm có cân lại chén khi giao (chén ráo nước) hay sót phiếu.`,
            ]
          : []),
      ]
    },
  },
}

/**
 * An own key is required, so an id whose kind reads "constructor" gives undefined and not a member
 * inherited from `Object`.
 */
export const workKind = (id: string) =>
  Object.hasOwn(workKinds, workKindOf(id)) ? workKinds[workKindOf(id)] : undefined

/** Lines of another form tell nothing, and stop nothing. */
export function findingsOf(item: Pick<WorkItem, 'id' | 'so'>, lines: readonly string[]): string[] {
  // This runs while the card is drawn. A parser that throws costs the item its findings, but the
  // meaning, the steps and the other cards still appear.
  try {
    return workKind(item.id)?.findingsIn(lines, item) ?? []
  } catch (error) {
    console.warn('[Trợ lý AI]', error)
    return []
  }
}

/** What the assistant is asked about an item, in the server's own words. */
export const cauAI = ({ tieuDe, donVi, so, moTu, chiTiet }: WorkItem) =>
  `Phân tích giúp việc cần xử lý: "${tieuDe}" — ${donVi} (${so}, phát hiện ${dayAndMonth(moTu)}). Một số dòng: ${chiTiet
    .slice(0, 8)
    .join('; ')}. Tra số liệu liên quan, cho biết nguyên nhân có thể và cách xử lý từng bước, ai làm.`
