// Monitoring sheets of temperature and humidity.
import { html } from 'lit-html'
import { ENV_SHEETS, type EnvSheet } from '#records/laboratory-registers'
import {
  begunAt,
  isFollowed,
  isLimited,
  judgedReadings,
  quantities,
  shortDays,
  showSpan,
  firstDayOf,
} from '#chatluong/registers/environment/core/environment-rules'
import { done, missing, type Step } from '#chatluong/next-steps/core/next-steps-rules'
import { registerSteps, type Registration } from '#chatluong/next-steps/next-steps-registry'
import { joinedByDots, endedMark, judgedOnce, sharedDuty, deviceLabel } from '#chatluong/next-steps/next-steps-shared'
import { showDay, today } from '#utils/dates'
import { areas, outOfUse, environmentSheets as book } from './environment-store'

const THU_TUC = 'TT-QLCL-06/08'
const OUTSIDE = 'có lần vượt ngưỡng'
const NVBT_KNV = 'NVBT / KNV'

/**
 * Imported when an action is run, so that working out the steps does not load the screens of the
 * register.
 */
const register = async () => (await import('./environment')).QlclMoiTruong

const graded = judgedOnce(judgedReadings)
/**
 * An empty vp means that the reading kept its limits; what remains here decides the branch and the
 * steps about exceedances.
 */
const exceeded = (sheet: EnvSheet) => graded(sheet).filter(({ vp }) => vp.length)
/**
 * A sheet ends when its calibration date has passed or when another sheet follows it. The date
 * itself still counts as running, and a sheet without one can end just by being followed. ISO
 * dates compare correctly as text.
 */
const hasEnded = (sheet: EnvSheet) => (!!sheet.ts.hanHC && sheet.ts.hanHC < today()) || isFollowed(sheet, book.rows)

export interface Quarter {
  ma: string
  chu: string
}
/** The quarters that are over and in which the sheet ran; each asks for one check of the whole laboratory. */
export function quyDaQua(sheet: EnvSheet, now = today()): Quarter[] {
  const start = firstDayOf(sheet)
  if (!start) return []
  // The earlier of the calibration date and now, since ISO dates sort as text. Without a
  // calibration date both entries are now.
  const end = [sheet.ts.hanHC || now, now].sort()[0]!
  const found: Quarter[] = []
  // A start of 2025-11-20 gives month 11, and 11 / 3 rounded up is quarter 4 of 2025.
  let [year, quarter] = [+start.slice(0, 4), Math.ceil(+start.slice(5, 7) / 3)]
  // Forty quarters are ten years, a bound that keeps a start date far in the past from producing
  // an endless list.
  for (let count = 0; count < 40; count++) {
    // Month of the quarter counted from 0: for quarter 2 the first is 2 * 3 - 2 = 4, written 04,
    // and nth 2 gives 06.
    const month = (nth: number) => String(quarter * 3 - 2 + nth).padStart(2, '0')
    if (`${year}-${month(0)}-01` > end) break
    // Quarters 1 and 4 end in March and December with 31 days, the other two in June and September
    // with 30.
    const last = `${year}-${month(2)}-${quarter === 1 || quarter === 4 ? 31 : 30}`
    // A quarter counts from the day after its last. Begun on 2025-11-20 without a calibration date
    // and seen on 2026-05-14, a sheet yields kt3t_2025Q4 and kt3t_2026Q1; the second quarter of
    // 2026 is still running.
    if (last < now) found.push({ ma: `kt3t_${year}Q${quarter}`, chu: `quý ${quarter}/${year}` })
    quarter++
    if (quarter > 4) [year, quarter] = [year + 1, 1]
  }
  return found
}

/**
 * Builds the list afresh from the sheet and the rows loaded by now. Steps with kiem work out their
 * own answer, and the first argument of missing is a key of hanhDong below, which leads to the
 * place to act. Steps marked OUTSIDE belong to the branch that nhanh of the registration returns,
 * so both must use the same text.
 */
function steps(sheet: EnvSheet): Step<EnvSheet>[] {
  const { ts, id } = sheet
  const readings = graded(sheet)
  const outside = exceeded(sheet)
  // Relies on the order of the readings, the last exceedance being the one that counts. For
  // 2026-03-05 the code becomes vuot_khacphuc_20260305; without an exceedance the suffix is empty.
  const lastOutside = outside.at(-1)?.d.ngay ?? ''
  /** A later exceedance asks anew. */
  const event = lastOutside && `_${lastOutside.replaceAll('-', '')}`
  const sheets = book.rows
  return [
    {
      ma: 'nguong',
      ten: 'Khu vực có quy định điều kiện môi trường (ngưỡng nhiệt độ / độ ẩm) — phòng cân, Brookfield, pH: 27 ± 2 °C; 65 ± 10 %',
      ai: 'LĐP',
      canCu: `${THU_TUC} bước 1`,
      // Looks at the limits held by the sheet, not at those of the area today, so a change to the
      // area shows up with the next sheet. One limited quantity is enough.
      kiem: () =>
        quantities.some((one) => isLimited(ts, one))
          ? done(`Nhiệt độ ${showSpan(ts.tMin, ts.tMax)} °C · độ ẩm ${showSpan(ts.hMin, ts.hMax)} %`)
          : missing(
              'khuvuc',
              'Phiếu không mang ngưỡng nào — app không chấm được Đạt / Không đạt. Đặt ngưỡng cho khu vực rồi lập phiếu mới.',
            ),
    },
    {
      ma: 'thietbi',
      ten: 'Ghi thiết bị theo dõi (nhiệt ẩm kế) và hiệu lực hiệu chuẩn của nó trên phiếu',
      ai: NVBT_KNV,
      canCu: `${THU_TUC} bước 2 · Phụ lục 1 (mục "Thiết bị theo dõi", sửa đổi 07/1)`,
      kiem() {
        if (!ts.thietBiId)
          return missing('khuvuc', 'Phiếu chưa có thiết bị theo dõi — chọn nhiệt ẩm kế cho khu vực rồi lập phiếu mới.')
        // A sheet that has ended is not asked to change its device, as no more readings are due on
        // it. The order matters: no device, then one out of use, then a missing calibration date.
        const stopped = !hasEnded(sheet) && outOfUse(sheet)
        if (stopped) return missing('khuvuc', stopped)
        const device = deviceLabel(ts.thietBiId) || 'Nhiệt ẩm kế'
        return ts.hanHC
          ? done(`${device} · hiệu lực đến ${showDay(ts.hanHC)}`)
          : missing('khuvuc', `${device} chưa khai hạn hiệu chuẩn — phiếu không biết chạy đến ngày nào.`)
      },
    },
    {
      ma: 'ghinhan',
      ten: 'Ghi nhận nhiệt độ, độ ẩm hằng ngày vào phiếu (đủ số lần/ngày đã quy định)',
      ai: NVBT_KNV,
      canCu: `${THU_TUC} bước 2`,
      kiem() {
        if (!readings.length) return missing('ghi', 'Phiếu chưa có lần ghi nào — chưa có bằng chứng theo dõi.')
        // Today's readings may still come.
        const short = shortDays(sheet).filter(({ ngay }) => ngay < today())
        // Names at most five days, with readings taken over readings wanted, such as (1/2); the
        // number in front of the message counts them all.
        const days = short.slice(0, 5).map(({ ngay, co, can }) => `${showDay(ngay)} (${co}/${can})`)
        return short.length
          ? missing(
              'ghi',
              `${short.length} ngày ghi hụt so với ${ts.soLanNgay} lần/ngày: ${days.join(', ')}${short.length > 5 ? '…' : ''}.`,
            )
          : done(`${readings.length} lần ghi · lần cuối ${showDay(readings.at(-1)!.d.ngay)}`)
      },
    },
    {
      ma: 'vuot_xuly',
      ten: 'Mỗi lần ngoài ngưỡng: ghi rõ đã xử lý thế nào (báo ngay nhân viên bảo trì, bật điều hòa / quạt hút…)',
      ai: NVBT_KNV,
      canCu: `${THU_TUC} bước 2 · hướng dẫn trên Phụ lục 1`,
      nhanh: OUTSIDE,
      kiem() {
        // Blanks alone do not count as a note on what was done.
        const left = outside.filter(({ d }) => !d.xuLy?.trim())
        const days = left.slice(0, 5).map(({ d }) => showDay(d.ngay))
        return left.length
          ? missing(
              'ghi',
              `${left.length}/${outside.length} lần vượt chưa ghi xử lý: ${days.join(', ')} — xóa dòng, ghi lại kèm ô "Xử lý".`,
            )
          : done(`${outside.length} lần vượt đều đã ghi xử lý.`)
      },
    },
    {
      ma: `vuot_khacphuc${event}`,
      ten: `Lãnh đạo phòng đề nghị biện pháp khắc phục cho khu vực (các lần vượt đến ${showDay(lastOutside)})`,
      ai: 'LĐP',
      canCu: `${THU_TUC} bước 4`,
      nhanh: OUTSIDE,
      tay: true,
      goiY: () =>
        `Các lần vượt: ${outside
          .slice(-5)
          .map(({ d, vp }) => `${showDay(d.ngay)} — ${vp.join(', ')}`)
          .join(' · ')}`,
    },
    {
      ma: `vuot_anhhuong${event}`,
      ten: 'Xem xét ảnh hưởng tới kết quả thử nghiệm làm trong khu vực lúc môi trường vượt ngưỡng; bị ảnh hưởng thì xử lý như công việc không phù hợp',
      ai: 'LĐP',
      canCu: 'ISO/IEC 17025 §6.3.3, §7.10 (TT-QLCL-06 chưa quy định)',
      nhanh: OUTSIDE,
      tay: true,
    },
    ...quyDaQua(sheet).map(({ ma, chu }) => ({
      ma,
      ten: `Kiểm tra toàn bộ quy định về môi trường ${chu}, ghi Sổ kiểm tra môi trường (Phụ lục 2)`,
      ai: 'LĐP',
      canCu: `${THU_TUC} bước 3`,
      ...sharedDuty(ma, sheet, sheets),
    })),
    {
      ma: 'ky_luu',
      ten: 'In phiếu, người theo dõi và phụ trách phòng ký; lưu tại Phòng QLCL 5 năm',
      ai: 'KNV · LĐP',
      canCu: `${THU_TUC} mục Hồ sơ lưu (Phụ lục 1)`,
      chiKhi: hasEnded,
      tay: true,
    },
    {
      ma: 'phieumoi',
      ten: 'Lập phiếu mới cho khu vực (nhiệt ẩm kế đã hiệu chuẩn lại) để tiếp tục ghi hằng ngày',
      ai: NVBT_KNV,
      canCu: `${THU_TUC} bước 2`,
      chiKhi: hasEnded,
      kiem() {
        // The area may be gone from the list; the step then goes on to look for a newer sheet.
        const area = areas.rows.find((one) => one.id === ts.khuVucId)
        if (area?.ngungTheoDoi) return done('Khu vực đã ngừng theo dõi.')
        // Must have begun later than this one: an older sheet of the same area does not continue
        // it.
        const next = sheets.find(
          (one) => one.id !== id && one.ts.khuVucId === ts.khuVucId && begunAt(one) > begunAt(sheet),
        )
        return next
          ? done(`Đã có phiếu ${next.maPhieu} từ ${showDay(firstDayOf(next))}`)
          : missing('taophieu', `Phiếu hết hiệu lực từ ${showDay(ts.hanHC)} nhưng khu vực chưa có phiếu mới.`)
      },
    },
  ]
}

export const environmentSteps: Registration<EnvSheet> = {
  thuTuc: THU_TUC,
  tenThuTuc: 'Thủ tục tiện nghi và môi trường',
  bang: ENV_SHEETS,
  tieuDe: ({ maPhieu, ts }) => `phiếu ${maPhieu} · ${ts.tenKhuVuc}`,
  phu: (sheet) =>
    joinedByDots(
      html`<b>${sheet.ts.tenKhuVuc}</b>`,
      `từ ${showDay(firstDayOf(sheet))}${sheet.ts.hanHC ? ` đến ${showDay(sheet.ts.hanHC)}` : ''}`,
      hasEnded(sheet) && endedMark,
    ),
  // Without readings there is no branch yet. Otherwise one exceedance is enough for OUTSIDE,
  // however many readings kept their limits.
  nhanh: (sheet) => (graded(sheet).length ? (exceeded(sheet).length ? OUTSIDE : 'trong ngưỡng') : ''),
  choNhanh: 'Nếu có lần ghi ngoài ngưỡng: ghi xử lý, LĐP đề nghị khắc phục, xem xét ảnh hưởng tới kết quả thử nghiệm',
  // The flag is not part of the type EnvSheet, hence the cast.
  theoDoi: (sheet) => !(sheet as { deleted?: boolean }).deleted,
  buoc: steps,
  hanhDong: {
    ghi: async ({ id }) => (await register()).moPhieu(id!),
    khuvuc: async ({ ts }) => (await register()).moKv(ts.khuVucId),
    taophieu: async ({ ts }) => (await register()).taoPhieu(ts.khuVucId),
  },
  nhanNut: { ghi: '📝 Mở phiếu ghi nhận', khuvuc: '✏️ Mở khu vực', taophieu: '+ Tạo phiếu mới' },
}
// Runs on import: the steps are known to the registry once this module has been loaded.
registerSteps('moitruong', environmentSteps)
