// What each kind of work item means, what its lines tell, and who does what: explained on the page, without the model.
// The scans of the server write the lines that are read here (`backend/assistant/scans`).
import { COAGULUM_FACTORY } from '#records/factories'
import { workKindOf, type WorkItem } from '#utils/assistant/protocol'
import { daysBetween, thisMonth } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { showNumber } from '#utils/numbers'

/** Where the data is corrected: the application, the query that opens its tab, and how the place is called. */
export const DICH = {
  sanluongQK: { app: 'sanluong', q: '?tab=qkdk', ten: 'Sản lượng › QK dự kiến CN' },
  phancao: { app: 'sanluong', q: '?tab=phancao', ten: 'Sản lượng › Danh mục phần cạo' },
  giaoxe: { app: 'sanluong', q: '?tab=giaoxe', ten: 'Sản lượng › Giao xe' },
  vcxe: { app: 'sanluong', q: '?tab=vcxe', ten: 'Sản lượng › Vận chuyển mủ theo xe' },
  kho: { app: 'sanxuat', q: '?tab=5', ten: 'Sản xuất › Đóng gói & Kho' },
  candoi: { app: 'sanxuat', q: `?tab=8&nm=${COAGULUM_FACTORY}`, ten: `Sản xuất › Cân đối NL-TP (${COAGULUM_FACTORY})` },
} as const
export type Target = keyof typeof DICH

type Counted = [key: string, count: number][]

export interface WorkKind {
  /** Markup, as the steps and the findings are; what comes from the data is escaped. */
  nghia: string
  ai: string
  dich: Target
  /** Of a factory: its "Tổ" is no reception point. */
  nhaMay?: boolean
  buoc: string[]
  /** What the lines tell, as they are shown. */
  xet: (lines: readonly string[], item: Pick<WorkItem, 'so'>) => string[]
}

// ---- reading the lines

const soTp = (text: string) => Number(text.replace(',', '.')) || 0
const fmt = (value: number) => showNumber(Math.round(value), 0)
const field = (line: string, at: number) => line.split(' · ')[at]?.trim() ?? ''
const pointOf = (line: string) => field(line, 1)

/** The lines that have the form, each as its parts. */
const read = (lines: readonly string[], form: RegExp) =>
  lines.flatMap((line) => [form.exec(line)?.slice(1) ?? []]).filter((parts) => parts.length)

function demTheo<Line>(lines: readonly Line[], keyOf: (line: Line) => string): Counted {
  const counts = new Map<string, number>()
  for (const line of lines) {
    const key = keyOf(line)
    if (key) counts.set(key, (counts.get(key) ?? 0) + 1)
  }
  return [...counts].sort(([, a], [, b]) => b - a)
}

export const mostFrequent = (counted: Counted, many: number, unit: string) =>
  counted
    .slice(0, many)
    .map(([key, count]) => `<b>${escapeHtml(key)}</b> (${count} ${unit})`)
    .join(', ') + (counted.length > many ? '…' : '')

/** Days from `b` to `a`, both DD/MM: those on both sides of the new year lie close. */
export function ngayCach(a: string, b: string) {
  const year = thisMonth().slice(0, 4)
  const day = (text: string) => `${year}-${text.slice(3, 5)}-${text.slice(0, 2)}`
  const apart = daysBetween(day(b), day(a))
  return apart > 180 ? apart - 365 : apart < -180 ? apart + 365 : apart
}

/** `YYYY-MM-DD…` as DD/MM. */
export const dayAndMonth = (text = '') => (text ? `${text.slice(8, 10)}/${text.slice(5, 7)}` : '')

// ---- the kinds

const LOW = 10
const HIGH = 55
const isFit = (tsc: number) => tsc >= LOW && tsc <= HIGH
const DONE = 'Xong ⇒ bấm <b>Đã xử lý</b>. Máy kiểm lại 05:20 sáng hôm sau.'

export const workKinds: Record<string, WorkKind> = {
  tsc_sai: {
    nghia:
      'Số <b>TSC</b> (hàm lượng chất khô) của mủ nước nằm ngoài khoảng <b>10 – 55 %</b>. Quy khô tính bằng kg × TSC, nên một số gõ sai làm <b>sản lượng và lương</b> của công nhân sai theo.',
    ai: 'Phụ trách điểm tiếp nhận / đội trưởng',
    dich: 'sanluongQK',
    buoc: [
      'Mở danh sách, chọn đúng ngày và <b>công nhân</b> trong các dòng dưới đây.',
      'So với <b>phiếu đo TSC</b> của điểm tiếp nhận ngày đó.',
      'Sửa số TSC <b>trên máy cân</b> của điểm tiếp nhận rồi lưu lại.',
      DONE,
    ],
    xet(lines) {
      const found = read(lines, /^(\d\d\/\d\d) · (.+) · TSC ([\d.,-]+)/).map(([day, worker, tsc]) => ({
        day: day!,
        worker: worker!,
        tsc: soTp(tsc!),
      }))
      if (!found.length) return []
      const low = found.filter(({ tsc }) => tsc < LOW)
      const high = found.filter(({ tsc }) => tsc > HIGH)
      const rescued = [...low.filter(({ tsc }) => isFit(tsc * 10)), ...high.filter(({ tsc }) => isFit(tsc / 10))].length
      const days = demTheo(found, ({ day }) => day)
      const workers = demTheo(found, ({ worker }) => worker).filter(([, count]) => count >= 2)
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
    nghia:
      'Mủ nước <b>đã cân</b> nhưng chưa có <b>TSC</b>, nên chưa quy ra mủ khô: sản lượng dự kiến của công nhân và của đội đang <b>thiếu phần này</b>.',
    ai: 'Phụ trách điểm tiếp nhận / đội trưởng',
    dich: 'sanluongQK',
    buoc: [
      'Mở danh sách, chọn ngày còn thiếu, <b>ngày cũ làm trước</b>.',
      'Lấy số từ <b>phiếu đo TSC</b> của ngày đó và nhập <b>trên máy cân</b> của điểm tiếp nhận.',
      'Không còn phiếu đo ⇒ hỏi đội trưởng để thống nhất số TSC trước khi nhập.',
      DONE,
    ],
    xet(lines) {
      const found = read(lines, /^(\d\d\/\d\d): (\d+) lượt, ([\d.,]+) kg/).map(([day, times, kg]) => ({
        day: day!,
        times: Number(times),
        kg: soTp(kg!),
      }))
      if (!found.length) return []
      const total = found.reduce((sum, { kg }) => sum + kg, 0)
      const most = found.reduce((one, other) => (other.times > one.times ? other : one))
      return [
        `<b>${fmt(total)} kg mủ nước</b> trong ${found.length} ngày chưa quy khô được (TSC 30 % ≈ ${fmt(total * 0.3)} kg khô).`,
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
    nghia:
      'Phần cạo <b>chính</b> đang <b>không có công nhân</b>: hoặc vườn không ai cạo, hoặc có người cạo mà mủ cân về không ghi được cho phần nào.',
    ai: 'Đội trưởng',
    dich: 'phancao',
    buoc: [
      'Mở danh mục, lọc theo <b>điểm tiếp nhận</b> có nhiều phần cạo trống.',
      'Có người đang cạo ⇒ <b>gán công nhân</b> cho phần cạo, đúng ngày hiệu lực.',
      'Phần cạo không còn cạo ⇒ <b>kết thúc</b> phần cạo và ghi lý do.',
      DONE,
    ],
    xet(lines, { so }) {
      const points = demTheo(lines, pointOf)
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
    nghia:
      'Công nhân còn làm việc nhưng <b>phần cạo đã hết hiệu lực</b> và chưa được giao phần mới: mủ người này cân về <b>không ghi được cho lô nào</b>.',
    ai: 'Đội trưởng',
    dich: 'phancao',
    buoc: [
      'Mở danh mục, tìm <b>công nhân</b> trong danh sách dưới đây.',
      'Vẫn cạo phần cũ ⇒ <b>gia hạn</b>: sửa hoặc bỏ ngày hết hiệu lực.',
      'Đã đổi phần ⇒ <b>gán phần cạo mới</b>. Đã nghỉ việc ⇒ ghi ngày nghỉ ở hồ sơ công nhân.',
      DONE,
    ],
    xet(lines) {
      const points = demTheo(lines, pointOf)
      const days = demTheo(lines, (line) => /hết hiệu lực (\d\d\/\d\d)/.exec(line)?.[1] ?? '')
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
    nghia:
      'Phòng Kiểm nghiệm <b>đã nhận mẫu</b> của lô nhưng trong app Sản xuất <b>chưa có lô này</b>: tồn kho thiếu, và lô không truy được nguồn gốc khi xuất hàng.',
    ai: 'Thống kê nhà máy / trưởng ca đóng gói',
    dich: 'kho',
    nhaMay: true,
    buoc: [
      'Mở <b>Đóng gói & Kho</b>, chọn đúng nhà máy và ngày sản xuất.',
      'Chưa có lô ⇒ <b>nhập lô</b> theo sổ đóng gói của ca.',
      'Đã có nhưng khác số lô hoặc hạng ⇒ <b>sửa cho khớp</b> phiếu gửi mẫu.',
      DONE,
    ],
    xet(lines) {
      const found = read(lines, /^Lô (.+?) · (.+?) · (\d\d\/\d\d)/)
      if (!found.length) return []
      const days = found.map(([, , day]) => day!).sort(ngayCach)
      const [first, last] = [days[0]!, days.at(-1)!]
      return [
        `Theo hạng: ${mostFrequent(
          demTheo(found, ([, grade]) => grade!),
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
    nghia:
      '<b>Ngày sản xuất</b> của lô trên phiếu gửi mẫu cho Phòng Kiểm nghiệm <b>khác</b> ngày trong app Sản xuất. Phiếu kiểm nghiệm và hồ sơ xuất hàng sẽ ghi <b>hai ngày khác nhau</b> cho một lô.',
    ai: 'Thống kê nhà máy',
    dich: 'kho',
    nhaMay: true,
    buoc: [
      'Mở <b>Đóng gói & Kho</b>, tìm lô theo số lô.',
      'So với <b>sổ đóng gói</b> của ca để biết ngày nào đúng.',
      'App sai ⇒ sửa ngày sản xuất của lô. Phiếu gửi mẫu sai ⇒ báo <b>Phòng Kiểm nghiệm</b> sửa.',
      DONE,
    ],
    xet(lines) {
      const apart = read(lines, /QLCL (\d\d\/\d\d) ≠ app (\d\d\/\d\d)/).map(([lab, app]) => ngayCach(app!, lab!))
      if (!apart.length) return []
      const kinds = demTheo(apart, (days) => (days > 0 ? `app SAU QLCL ${days} ngày` : `app TRƯỚC QLCL ${-days} ngày`))
      const byOne = apart.filter((days) => Math.abs(days) === 1).length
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
    nghia: `Ngăn mủ tạp của nhà máy <b>${COAGULUM_FACTORY}</b> đã đóng, nhưng <b>quy khô ra lô</b> lệch quá định mức so với <b>quy khô nhập ngăn</b>, hoặc ra nhiều hơn nhập.`,
    ai: `Quản đốc / thống kê nhà máy ${COAGULUM_FACTORY}`,
    dich: 'candoi',
    nhaMay: true,
    buoc: [
      'Mở <b>Cân đối NL-TP</b> và tìm ngăn trong danh sách dưới đây.',
      'Kiểm <b>DRC</b> và số cân lúc nhập ngăn.',
      'Kiểm các <b>lô gán cho ngăn</b>: thiếu lô, thừa lô, hoặc gán nhầm ngăn.',
      DONE,
    ],
    xet(lines) {
      const losses = read(lines, /hao hụt (-?[\d.,]+) %/).map(([loss]) => soTp(loss!))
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
    nghia:
      'Điểm tiếp nhận <b>đã cân mủ của công nhân</b> nhưng tổng <b>phiếu giao xe trên hệ thống</b> ít hơn (hoặc nhiều hơn). Phiếu giao thiếu thì tài xế không có gì để ký nhận, mủ đi chung xe bị <b>chia qui trả sai</b> cho điểm khác, và báo cáo giao nhận thiếu. Thường gặp: <b>phiếu giao đã lập trên máy cân nhưng chưa lên hệ thống</b> (máy mất mạng lúc lưu — Zid Oze từ bản 1.0.120 tự đẩy lại), hoặc quên lập phiếu.',
    ai: 'Phụ trách điểm tiếp nhận / đội trưởng',
    dich: 'giaoxe',
    buoc: [
      'Mở <b>Zid Oze</b> trên máy cân của điểm tiếp nhận trong danh sách, vào <b>Giao xe</b>, chọn đúng ngày.',
      '<b>Có phiếu trên máy</b> ⇒ bấm nút cam <b>"Đẩy Firebase"</b> (hoặc mở lại Zid Oze để cập nhật 1.0.120, máy tự đẩy).',
      '<b>Không có phiếu</b> ⇒ hỏi tài xế mủ đã đi xe nào, chuyến nào rồi <b>lập phiếu giao</b> đúng xe, chuyến.',
      'Giao nhiều hơn cân ⇒ kiểm phiếu giao bị nhập trùng / sai số.',
      'Xong ⇒ bấm <b>Đã xử lý</b>. Máy kiểm lại 19:30 và 05:20.',
    ],
    xet(lines) {
      const none = lines.filter((line) => line.includes('KHÔNG có phiếu giao nào')).length
      const points = demTheo(lines, pointOf).filter(([, count]) => count >= 2)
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

export const workKind = (id: string) =>
  Object.hasOwn(workKinds, workKindOf(id)) ? workKinds[workKindOf(id)] : undefined

/** Lines of another form tell nothing, and stop nothing. */
export function findingsOf(item: Pick<WorkItem, 'id' | 'so'>, lines: readonly string[]): string[] {
  try {
    return workKind(item.id)?.xet(lines, item) ?? []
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
