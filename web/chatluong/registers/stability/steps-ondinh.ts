// Control sheets: checks of a device between two calibrations.
import { html } from 'lit-html'
import { CONTROL_SHEETS, type ControlSample, type ControlSheet } from '#records/laboratory-registers'
import { congThang } from '#chatluong/frame/core/month-rule'
import { done, missing, type Step, type StepResult } from '#chatluong/next-steps/core/next-steps-rules'
import {
  begunAt,
  controlEnded,
  controlFollowed,
  type JudgedControl,
  judgedControls,
  showValue,
} from '#chatluong/registers/stability/core/stability-rules'
import { deviceById } from '#chatluong/equipment/equipment'
import { registerSteps, type Registration } from '#chatluong/next-steps/next-steps-registry'
import { joinedByDots, endedMark, judgedOnce, sharedDuty, deviceLabel } from '#chatluong/next-steps/next-steps-shared'
import { showDay, today } from '#utils/dates'
import { controlSamples, controlSheetBook as book, standardOutOfUse } from './stability-store'
import { typedNumber } from '#components/fields/number-field'
import { unaccented } from '#utils/text'

const THU_TUC = 'HD-QLCL-14/07'
/**
 * Both the answer of `nhanh` for a sheet and the mark on the steps of that branch. The two must be
 * the same text, or the steps would not be matched to the sheet.
 */
const BROKEN = 'có lần vi phạm'
const NVBT_KNV = 'NVBT / KNV'

/** The section of the instruction for each kind of sheet. */
const sections = {
  mooney: 'II.1a',
  po: 'II.1b',
  can: 'II.1c/d',
  tusay: 'II.1e/f',
  chungcat: 'II.1g',
  ph: 'II.1h',
  mauvl: 'II.1a/b',
  khac: 'II.1',
} as const
type Kind = keyof typeof sections
/**
 * Kinds checked with a prepared material. They get the steps on Mean, shelf life and bias; all
 * others get the single step on the certificate of the standard.
 */
const material: readonly Kind[] = ['mooney', 'po', 'mauvl']

/**
 * Sorts a sheet by the words of its indicator, helped by the kind of its standard. The first match
 * wins, so the order counts: a standard of kind 'khoiluong' whose indicator is pH gives 'ph',
 * since that is tested before the kind. 'Độ dẻo Po' gives 'po'. Without a known word, a physical
 * sample is 'mauvl' and the rest 'khac'.
 */
export function controlKind(indicator: string | undefined, kind?: string): Kind {
  const name = unaccented(indicator)
  // Short names count only as whole words, or 'ph' would be found in 'pham'. Digits and signs end
  // a word, so 'ph7' matches.
  const word = (text: string) => new RegExp(`(^|[^a-z])${text}(?![a-z])`).test(name)
  if (name.includes('thu hoi') || name.includes('chung cat')) return 'chungcat'
  if (word('ph')) return 'ph'
  if (kind === 'khoiluong' || name.includes('khoi luong') || word('can')) return 'can'
  if (kind === 'nhietdo' || name.includes('nhiet do') || name.includes('tu say')) return 'tusay'
  if (name.includes('mooney') || word('ml')) return 'mooney'
  if (word('po') || name.includes('do deo')) return 'po'
  return kind === 'mau' ? 'mauvl' : 'khac'
}

/**
 * Imported when a button is pressed, so that listing the steps does not pull in the whole screen.
 */
const register = async () => (await import('./stability')).QlclOnDinh

/**
 * Undefined once the sample is deleted; the callers have to allow for that.
 */
const sampleOf = ({ ts }: ControlSheet) => controlSamples.rows.find(({ id }) => id === ts.mauId)
/**
 * The indicator noted on the sheet goes before that of the sample, which may have been renamed
 * since. The kind is known only from the sample.
 */
function kindOf(sheet: ControlSheet) {
  const sample = sampleOf(sheet)
  return controlKind(sheet.ts.chiTieuTen || sample?.chiTieuTen, sample?.loai)
}

/**
 * The same sheet must give the same judged objects each time: `steps` looks up an entry of
 * `violations` in `readings` with `indexOf`, which compares by identity.
 */
const graded = judgedOnce(judgedControls)
/**
 * A failed verdict, or at least one broken series rule of level 'do'. Rules of other levels do not
 * make a reading a violation.
 */
const isViolation = ({ kl, vp }: JudgedControl) => kl.ma === 'khongdat' || vp.some(({ muc }) => muc === 'do')
const violations = (sheet: ControlSheet) => graded(sheet).filter(isViolation)
/**
 * Over by its own terms, or followed by another sheet. Several checks below excuse such a sheet,
 * because the state of the standard today says nothing against readings already finished.
 */
const hasEnded = (sheet: ControlSheet) => controlEnded(sheet, today()) || controlFollowed(sheet, book.rows)

/** "15/03/2026 (62,5: NGỪNG SỬ DỤNG, báo nhân viên bảo trì)" */
function told({ d, kl, vp }: JudgedControl, { ts }: ControlSheet) {
  // The text of the verdict appears only when it is a failure; a reading within limits may be
  // listed for a broken series alone.
  const reasons = [kl.ma === 'khongdat' && kl.chu, ...vp.filter(({ muc }) => muc === 'do').map(({ chu }) => chu)]
  return `${showDay(d.ngay)} (${showValue(d.giaTri, ts)}: ${reasons.filter(Boolean).join('; ')})`
}

// ---- the standard

const GONE = 'Không tìm thấy chuẩn kiểm soát của phiếu (đã bị xóa?).'

function defined(sample: ControlSample | undefined): StepResult {
  if (!sample) return missing('mau', GONE)
  const { maMau, mean, S, tepBienBan } = sample
  // SD must be above 0, while a Mean of 0 is valid; only a missing or non-finite Mean is turned
  // down.
  if (!((S ?? 0) > 0) || !Number.isFinite(mean ?? Number.NaN))
    return missing('mau', `Chuẩn ${maMau} chưa có Mean / SD.`)
  if (!tepBienBan?.length)
    return missing('mau', `Chuẩn ${maMau} chưa đính kèm biên bản tạo mẫu — Mean và SD không có gì chứng minh.`)
  return done(`${maMau} · Mean ${typedNumber(mean)} · SD ${typedNumber(S)} · ${tepBienBan.length} tệp biên bản`)
}

function shelfLife(sample: ControlSample | undefined): StepResult {
  if (!sample) return missing('mau', 'Không tìm thấy chuẩn kiểm soát của phiếu.')
  const { ngayTao, hanDung } = sample
  if (!ngayTao || !hanDung) return missing('mau', `Chuẩn chưa khai ${ngayTao ? 'hạn dùng' : 'ngày tạo mẫu'}.`)
  // Checks the dates declared, not whether the sample has expired by now. Made on 2026-01-10, it
  // may run to 2026-04-10 inclusive; 2026-04-11 is reported.
  const limit = congThang(ngayTao, 3)
  return hanDung > limit
    ? missing(
        'mau',
        `Hạn dùng ${showDay(hanDung)} vượt 3 tháng từ ngày tạo ${showDay(ngayTao)} (tối đa ${showDay(limit)}).`,
      )
    : done(`Tạo ${showDay(ngayTao)} · hạn ${showDay(hanDung)}`)
}

/**
 * The check for standards that are not a prepared material. It stops at the first obstacle: sample
 * gone, device out of use, device not named, no certificate, calibration run out.
 */
function reference(sheet: ControlSheet, sample: ControlSample | undefined, kind: Kind): StepResult {
  if (!sample) return missing('mau', GONE)
  const stopped = !hasEnded(sheet) && standardOutOfUse(sheet)
  if (stopped) return missing('mau', stopped)
  // Named on the sample later on, it counts for the sheets that are there.
  const deviceId = sheet.ts.tbTheoDoiId || sample.tbTheoDoiId
  // Only balances and ovens cannot do without a named device; the other kinds pass without one.
  if (!deviceId && (kind === 'can' || kind === 'tusay'))
    return missing('mau', `Phiếu chưa ghi ${kind === 'can' ? 'quả cân chuẩn' : 'nhiệt kế chuẩn'} dùng để kiểm.`)
  if (!sample.tepBienBan?.length)
    return missing('mau', `Chuẩn ${sample.maMau} chưa đính kèm giấy chứng nhận / hồ sơ gốc.`)
  const device = deviceById(deviceId)
  const due = device?.nextCalibDate
  const name = deviceLabel(deviceId)
  // The due day itself is still valid. A sheet that has ended is not blamed for a calibration that
  // ran out.
  if (due && due < today() && !hasEnded(sheet))
    return missing('mau', `${name} hết hiệu lực hiệu chuẩn từ ${showDay(due)} — số đo không dùng để kết luận được.`)
  return done([sample.maMau, name && `${name}${due ? ` (hiệu lực ${showDay(due)})` : ''}`].filter(Boolean).join(' · '))
}

// ---- the list

function steps(sheet: ControlSheet): Step<ControlSheet>[] {
  const { id, thietBiId, ts } = sheet
  const sample = sampleOf(sheet)
  const kind = kindOf(sheet)
  const section = `${THU_TUC} ${sections[kind]}`
  const readings = graded(sheet)
  const broken = violations(sheet)
  const last = broken.at(-1)
  // Ties the manual steps to the day of the last violation: 2026-03-15 gives
  // `vp_hieuchinh_20260315`. A violation on a later day gives other step codes, while a second one
  // on the same day shares them.
  const event = last ? `_${last.d.ngay.replaceAll('-', '')}` : ''
  const sheets = book.rows
  // Sheets of the same device with the same sample, this one included.
  const sameCheck = sheets.filter((one) => one.thietBiId === thietBiId && one.ts.mauId === ts.mauId)
  const bias = { mooney: ' I.2a', po: ' I.2b' }[kind as string] ?? ' I.2'
  const standard: Step<ControlSheet>[] = material.includes(kind)
    ? [
        {
          ma: 'chuan',
          ten: 'Mẫu kiểm soát có Mean, SD và biên bản tạo mẫu',
          ai: 'NVBT',
          canCu: `${THU_TUC}${bias}`,
          kiem: () => defined(sample),
        },
        {
          ma: 'hanmau',
          ten: 'Mẫu kiểm soát dùng không quá 3 tháng từ ngày tạo',
          ai: 'NVBT',
          canCu: `${THU_TUC}${bias}`,
          kiem: () => shelfLife(sample),
        },
        {
          ma: 'dochech',
          ten: 'Dùng mẫu tham chiếu còn hạn của Viện Nghiên cứu Cao su xác nhận độ chệch của máy theo HD-QLCL-22',
          ai: 'NVBT',
          canCu: `${THU_TUC}${bias} bước 3`,
          ...sharedDuty('dochech', sheet, sameCheck),
        },
      ]
    : [
        {
          ma: 'chuan',
          ten: 'Chuẩn dùng để kiểm có giấy chứng nhận và còn hiệu lực hiệu chuẩn',
          ai: 'NVBT',
          canCu: section,
          kiem: () => reference(sheet, sample, kind),
        },
      ]
  return [
    ...standard,
    {
      ma: 'nhapdo',
      ten: 'Kiểm tra thiết bị bằng chuẩn kiểm soát theo đúng tần suất, nhập số liệu vào phiếu',
      ai: NVBT_KNV,
      canCu: section,
      // Any reading will do for most kinds. An unfinished 'chungcat' sheet also needs a recent
      // one: last checked on 2026-01-10, it is overdue from 2026-07-11.
      kiem() {
        const latest = readings.at(-1)?.d.ngay
        if (!latest) return missing('nhap', 'Phiếu chưa có lần đo nào — chưa có bằng chứng theo dõi.')
        return kind === 'chungcat' && !hasEnded(sheet) && congThang(latest, 6) < today()
          ? missing('nhap', `Lần kiểm gần nhất ${showDay(latest)} — đã quá chu kỳ 6 tháng.`)
          : done(`${readings.length} lần đo · lần cuối ${showDay(latest)}`)
      },
    },
    {
      ma: 'vp_xuly',
      ten: 'Mỗi lần ngoài giới hạn hoặc vi phạm chuỗi: ghi rõ đã xử lý thế nào',
      ai: NVBT_KNV,
      canCu: section,
      nhanh: BROKEN,
      kiem() {
        // Blanks alone do not count as a note. The message spells out four readings at most, but
        // its count covers them all.
        const left = broken.filter(({ d }) => !d.xuLy?.trim())
        const some = left.slice(0, 4).map((one) => told(one, sheet))
        return left.length
          ? missing(
              'nhap',
              `${left.length}/${broken.length} lần chưa ghi xử lý: ${some.join(' · ')} — xóa dòng, nhập lại kèm ô "Xử lý".`,
            )
          : done(`${broken.length} lần vi phạm đều đã ghi xử lý.`)
      },
    },
    {
      ma: `vp_hieuchinh${event}`,
      ten: 'Hiệu chuẩn / hiệu chỉnh lại thiết bị, hoặc báo lãnh đạo phòng',
      ai: 'NVBT',
      canCu: section,
      nhanh: BROKEN,
      tay: true,
      goiY: () => last && `Lần vi phạm cuối: ${told(last, sheet)}`,
    },
    {
      ma: `vp_anhhuong${event}`,
      ten: 'Ngừng dùng thiết bị, xem xét các kết quả đã thử từ lần kiểm tra đạt trước; bị ảnh hưởng thì xử lý như công việc không phù hợp',
      ai: 'LĐP',
      canCu: 'ISO/IEC 17025 §6.4.9, §7.10',
      nhanh: BROKEN,
      tay: true,
    },
    {
      ma: 'vp_datlai',
      ten: 'Đo lại đạt trước khi dùng lại thiết bị',
      ai: NVBT_KNV,
      canCu: section,
      nhanh: BROKEN,
      kiem() {
        // Looks only behind the last violation, so an earlier pass does not clear the device. The
        // verdict must be 'dat'; an undecided one is not enough.
        const again = readings
          .slice(readings.indexOf(last!) + 1)
          .find((one) => one.kl.ma === 'dat' && !isViolation(one))
        return again
          ? done(`Đạt lại ngày ${showDay(again.d.ngay)} (${showValue(again.d.giaTri, ts)}).`)
          : missing(
              'nhap',
              `Chưa có lần đo đạt nào sau vi phạm ngày ${showDay(last?.d.ngay)} — máy chưa được xác nhận dùng lại.`,
            )
      },
    },
    {
      ma: 'ky_luu',
      ten: 'In phiếu và biểu đồ kiểm soát, phụ trách phòng ký, lưu hồ sơ',
      ai: 'KNV · LĐP',
      chiKhi: hasEnded,
      tay: true,
    },
    {
      ma: 'phieumoi',
      ten: 'Lập phiếu mới với chuẩn kiểm soát còn hạn để tiếp tục theo dõi thiết bị',
      ai: NVBT_KNV,
      canCu: section,
      chiKhi: hasEnded,
      // A device that is broken or disposed of needs no successor sheet.
      kiem() {
        if (['broken', 'disposed'].includes(deviceById(thietBiId)?.status ?? ''))
          return done('Thiết bị không còn sử dụng.')
        // Matched by kind and not by sample, since the next sheet may well use a new sample. It
        // must have begun strictly later than this one.
        const next = sheets.find(
          (one) =>
            one.id !== id && one.thietBiId === thietBiId && begunAt(one) > begunAt(sheet) && kindOf(one) === kind,
        )
        return next
          ? done(`Đã có phiếu ${next.maPhieu} từ ${showDay(next.ngayBatDau)}`)
          : missing('taophieu', `Chuẩn hết hạn từ ${showDay(ts.hanDung)} nhưng máy chưa có phiếu mới.`)
      },
    },
  ]
}

export const controlSteps: Registration<ControlSheet> = {
  thuTuc: THU_TUC,
  tenThuTuc: 'Hướng dẫn theo dõi độ ổn định, chính xác của thiết bị',
  bang: CONTROL_SHEETS,
  tieuDe: ({ maPhieu, thietBiId }) => `phiếu ${maPhieu} · ${deviceLabel(thietBiId)}`,
  phu: (sheet) =>
    joinedByDots(
      html`<b>${deviceLabel(sheet.thietBiId)}</b>`,
      `chuẩn ${sheet.ts.maMau}${sheet.ts.chiTieuTen ? ` (${sheet.ts.chiTieuTen})` : ''}`,
      `mục ${sections[kindOf(sheet)]}`,
      hasEnded(sheet) && endedMark,
    ),
  // Three outcomes: no branch while nothing has been measured, then broken or stable.
  nhanh: (sheet) => (graded(sheet).length ? (violations(sheet).length ? BROKEN : 'ổn định') : ''),
  choNhanh:
    'Nếu có lần ngoài giới hạn / vi phạm chuỗi: ghi xử lý, hiệu chuẩn / hiệu chỉnh lại (hoặc báo lãnh đạo phòng), ngừng dùng và xem xét kết quả đã thử, đo lại đạt',
  theoDoi: ({ deleted }) => !deleted,
  buoc: steps,
  hanhDong: {
    nhap: async ({ id }) => (await register()).moPhieu(id!),
    // With the sample deleted there is no record to open, so the list of standards is shown
    // instead.
    async mau(sheet) {
      if (sampleOf(sheet)) (await register()).moMau(sheet.ts.mauId)
      else (await register()).doiMan('mau')
    },
    taophieu: async ({ thietBiId }) => (await register()).taoPhieu(thietBiId),
  },
  nhanNut: { nhap: '📝 Mở phiếu nhập số liệu', mau: '✏️ Mở chuẩn kiểm soát', taophieu: '+ Tạo phiếu mới' },
}
// Takes effect on import; the module has to be loaded for its steps to be known.
registerSteps('ondinh', controlSteps)
