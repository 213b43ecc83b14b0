// What the calibration procedure asks for after a certificate has come, a device was checked or maintained.
import { html } from 'lit-html'
import type { Conformity, DeviceRecord, DeviceRecordKind, LabDevice } from '#records/laboratory-devices'
import { INTERVALS_SOURCE, comparedIntervals } from '#chatluong/equipment/core/control-intervals'
import { deviceConformity, declaredFigure, getEquipStatusText, hasBasis } from '#chatluong/equipment/core/devices'
import { done, type Evaluation, evaluateSteps, missing, type Step } from '#chatluong/next-steps/core/next-steps-rules'
import { showDay } from '#utils/dates'

export const DEVICE_PROCEDURE = 'TT-QLCL-03/11'
export const DEVICE_PROCEDURE_NAME = 'Thủ tục hiệu chuẩn, kiểm định, kiểm tra, bảo trì và liên kết chuẩn đo lường'

type DeviceStep = Step<DeviceRecord, [LabDevice]>
const NVBT = 'NVBT'
const LEADER = 'Lãnh đạo phòng'
const clause = (number: string) => `${DEVICE_PROCEDURE} ${number}`

const isFigure = (value: unknown) => value !== '' && value != null && Number.isFinite(Number(value))
const withUnit = (value: unknown, { unit = '' }: LabDevice) => `${declaredFigure(value)} ${unit}`.trim()
const isOwnJudgement = ({ conclusion }: LabDevice) => conclusion === 'PH' || conclusion === 'KPH'

// ---- steps that several lists have

const register = (canCu: string): DeviceStep => ({
  ma: 'danhmuc',
  ten: 'Cập nhật kết quả vào Danh mục thiết bị (Phụ lục 2): độ không đảm bảo đo U, số hiệu chính',
  ai: NVBT,
  canCu,
  kiem: (_, device) =>
    isFigure(device.uValue)
      ? done(
          `U = ${withUnit(device.uValue, device)} · ${device.shc ? `SHC: ${device.shc}` : 'không khai số hiệu chính'}`,
        )
      : missing('thietbi', 'Thiết bị chưa khai U (độ không đảm bảo đo) lấy từ giấy / phiếu.'),
})

const intervals: DeviceStep = {
  ma: 'arl05',
  ten: 'Chu kỳ hiệu chuẩn / kiểm tra khai trên thiết bị không dài hơn chu kỳ tối đa của ARL 05',
  ai: NVBT,
  canCu: INTERVALS_SOURCE,
  kiem(_, device) {
    const compared = comparedIntervals(device)
    if (!compared)
      return done(
        'ARL 05 không nêu chu kỳ cho loại thiết bị này — theo nhà sản xuất / phương pháp thử (tên thiết bị không khớp dòng nào trong bảng).',
      )
    const { interval, problems } = compared
    const row = html`Loại theo ARL 05:
      <b>${interval.equipment}</b>${interval.calibration ? ` · hiệu chuẩn tối đa ${interval.calibration} tháng` : ''}${
        interval.check ? ` · kiểm tra tối đa ${interval.check} tháng` : ''
      }${interval.note ? ` (${interval.note})` : ''}`
    if (!problems.length) return done(row)
    return missing(
      'thietbi',
      html`${row}<br /><span class="text-danger">${problems.join('; ')}.</span> Sửa ở mục KIỂM SOÁT của thiết bị.`,
    )
  },
}

const conclusion = (canCu: string): DeviceStep => ({
  ma: 'ketluan',
  ten: 'Đánh giá sự phù hợp của kết quả so với yêu cầu sử dụng (so ĐKĐBĐ và số hiệu chính)',
  ai: NVBT,
  canCu,
  kiem(_, device) {
    const fit = deviceConformity(device)
    if (!fit)
      return missing(
        'thietbi',
        'Chưa kết luận được — khai U, đơn vị và yêu cầu sử dụng trên thiết bị (hoặc chọn PH/KPH tự đánh giá).',
      )
    if (!hasBasis(device))
      return missing(
        'thietbi',
        `Đang ghi ${fit} "tự đánh giá" nhưng thiết bị chưa khai U / yêu cầu sử dụng — kết luận chưa có căn cứ.`,
      )
    const { uValue, reqValue } = device
    return done(
      html`Kết luận: <b class=${fit === 'PH' ? 'text-success' : 'text-danger'}>${fit}</b> (U =
        ${withUnit(uValue, device)}, yêu cầu ${declaredFigure(reqValue)})`,
    )
  },
})

const due = (canCu: string): DeviceStep => ({
  ma: 'han',
  ten: 'Hạn kế tiếp đã lên lịch hiệu chuẩn / kiểm tra (Phụ lục 3)',
  ai: NVBT,
  canCu,
  nhanh: 'PH',
  kiem: ({ hanKeTiep }, { nextCalibDate }) =>
    hanKeTiep
      ? done(`Hạn kế tiếp ${showDay(hanKeTiep)}${nextCalibDate ? ` · lịch thiết bị: ${showDay(nextCalibDate)}` : ''}`)
      : missing('banghi', 'Bản ghi chưa có hạn kế tiếp.'),
})

const byHand = (ma: string, ten: string, canCu: string, more: Partial<DeviceStep> = {}): DeviceStep => ({
  ma,
  ten,
  ai: NVBT,
  canCu,
  tay: true,
  ...more,
})
const fit = { nhanh: 'PH' } as const
const unfit = { nhanh: 'KPH' } as const

/** Out of use. */
const unfitSteps = (basis: string): DeviceStep[] => [
  {
    ma: 'kph_trangthai',
    ten: `Ngừng sử dụng: chuyển trạng thái thiết bị sang "${getEquipStatusText('broken')}"`,
    ai: NVBT,
    canCu: basis,
    ...unfit,
    kiem: (_, { status }) =>
      status === 'broken'
        ? done()
        : missing('thietbi', `Thiết bị vẫn đang ở trạng thái "${getEquipStatusText(status)}".`),
  },
  byHand('kph_nhan', 'Dán nhãn "Thiết bị không sử dụng" lên thiết bị', basis, unfit),
  byHand('kph_baocao', 'Báo cáo lãnh đạo phòng QLCL, thông báo các bộ phận liên quan', basis, unfit),
  byHand('kph_khacphuc', 'Khắc phục, sửa chữa theo TT-CN-01', basis, unfit),
  byHand(
    'kph_anhhuong',
    'Xem xét ảnh hưởng tới các kết quả thử nghiệm đã báo cáo kể từ lần kiểm soát đạt trước; kết quả bị ảnh hưởng thì xử lý như công việc không phù hợp',
    'ISO/IEC 17025 §6.4.9, §7.10 (TT-QLCL-03 chưa quy định)',
    { ...unfit, ai: LEADER },
  ),
]

const TELL_USERS = 'Thông báo nhân viên kiểm nghiệm, bộ phận liên quan tiếp tục sử dụng'

/** After a certificate from outside. `body`: what is said of the provider. */
function certificateSteps(work: 'hiệu chuẩn' | 'kiểm định', body: (record: DeviceRecord) => unknown): DeviceStep[] {
  const verified = work === 'kiểm định'
  return [
    {
      ma: 'giay',
      ten: `Nhận giấy chứng nhận ${work}: có số giấy, bản scan, hạn kế tiếp`,
      ai: NVBT,
      canCu: clause('A.III.3'),
      kiem({ soGiay, fileUrl, hanKeTiep }) {
        const lacks = [!soGiay && 'số giấy', !fileUrl && 'bản scan', !hanKeTiep && 'hạn kế tiếp'].filter(Boolean)
        return lacks.length ? missing('banghi', `Bản ghi còn thiếu: ${lacks.join(', ')}.`) : done(`Số ${soGiay}`)
      },
    },
    byHand(
      'doichieu',
      `Kiểm tra thông tin trên giấy khớp với thiết bị (tên, model, số serial, mã, phạm vi đo); sai lệch thì đề nghị đơn vị ${work} điều chỉnh`,
      clause('A.III.3'),
      {
        goiY: (_, { name, model, serial, range }) =>
          html`Trên app:
          ${name}${model ? ` · model ${model}` : ''}${
            serial ? ` · serial ${serial}` : html` · <span class="text-warning-emphasis">chưa khai serial</span>`
          }${range ? ` · phạm vi ${range}` : ''}`,
      },
    ),
    byHand(
      'nangluc',
      verified
        ? 'Tổ chức kiểm định được chỉ định theo quy định pháp luật về đo lường'
        : 'Liên kết chuẩn: đơn vị hiệu chuẩn được BoA công nhận (hoặc tổ chức ký ILAC/APAC MRA), phép hiệu chuẩn nằm trong phạm vi công nhận, ĐKĐBĐ phù hợp yêu cầu sử dụng',
      clause(verified ? 'A.I.2' : 'B.I.1'),
      { goiY: body },
    ),
    register(clause('A.III.3')),
    intervals,
    conclusion(clause('A.III.4')),
    byHand('ph_tem', `Kiểm tra tem ${work} đã dán trên thiết bị`, clause('A.III.2'), fit),
    byHand('ph_thongbao', TELL_USERS, clause('A.III.4'), fit),
    due(clause('A.I.2')),
    byHand(
      'ph_shc',
      'Có số hiệu chính: phổ biến cho nhân viên kiểm nghiệm và áp dụng vào phép đo',
      'ISO/IEC 17025 §6.4.11 (TT-QLCL-03 chưa quy định)',
      { ...fit, chiKhi: (_, { shc }) => shc },
    ),
    ...unfitSteps(clause('A.III.4')),
  ]
}

const CHECK_STEPS: DeviceStep[] = [
  {
    ma: 'phieu',
    ten: 'Ghi kết quả kiểm tra vào Phiếu kiểm tra nội bộ (Phụ lục 4) theo HD-QLCL-22',
    ai: NVBT,
    canCu: clause('A.II.1'),
    kiem: ({ fileUrl, ketQua }) =>
      fileUrl || ketQua ? done() : missing('banghi', 'Bản ghi chưa có kết quả và chưa đính kèm phiếu.'),
  },
  register(clause('A.II.1')),
  intervals,
  conclusion(clause('A.II.1')),
  byHand('ld_ky', 'Lãnh đạo phòng QLCL xem xét, ký xác nhận phiếu kiểm tra nội bộ', clause('A.II.2'), { ai: LEADER }),
  byHand('ph_nhan', 'Dán nhãn kiểm tra nội bộ (Phụ lục 5) lên thiết bị', clause('A.II.3'), fit),
  byHand('ph_thongbao', TELL_USERS, clause('A.II.3'), fit),
  due(clause('A.I.2')),
  ...unfitSteps(clause('A.II.3')),
]

const MAINTENANCE_STEPS: DeviceStep[] = [
  {
    ma: 'phieu',
    ten: 'Bảo trì theo HD-QLCL-13, ghi số liệu quan trắc vào Phiếu bảo trì (Phụ lục 6)',
    ai: NVBT,
    canCu: clause('A.IV.1'),
    kiem: ({ fileUrl }) => (fileUrl ? done() : missing('banghi', 'Chưa đính kèm phiếu bảo trì.')),
  },
  byHand('danhgia', 'Đánh giá sự phù hợp của kết quả bảo trì so với yêu cầu sử dụng', clause('A.IV.1')),
  byHand(
    'ld_ky',
    'Lãnh đạo phòng kiểm tra công việc đúng HD-QLCL-13, ký ô người kiểm tra trên phiếu',
    clause('A.IV.2'),
    { ai: LEADER },
  ),
  byHand('luu', 'Nhận phiếu bảo trì đã ký, lưu hồ sơ (5 năm)', clause('A.IV.3')),
]

export type Steps = Partial<Record<DeviceRecordKind, DeviceStep[]>>

/** The lists by the kind of record; kinds without one have no steps. */
export const deviceSteps = (body: (record: DeviceRecord) => unknown): Steps => ({
  hieuchuan: certificateSteps('hiệu chuẩn', body),
  kiemdinh: certificateSteps('kiểm định', body),
  kiemtra: CHECK_STEPS,
  baotri: MAINTENANCE_STEPS,
})

const cho = {
  ten: 'Các bước sau kết luận: PH → dán tem, thông báo tiếp tục sử dụng, lên lịch hạn kế tiếp · KPH → ngừng sử dụng, dán nhãn, báo cáo, khắc phục, xem xét ảnh hưởng kết quả đã báo cáo',
  ai: NVBT,
  canCu: clause('A.II.3 / A.III.4'),
  ghi: 'Chờ kết luận PH / KPH ở bước đánh giá sự phù hợp.',
}

/** A conclusion decides the branch only when U and the requirement bear it out. */
const branch = (device: LabDevice): Conformity | '' => (hasBasis(device) ? deviceConformity(device) : '')

/** Judged by a person, with nothing that bears it out. */
export const isUnfounded = (device: LabDevice) => isOwnJudgement(device) && !hasBasis(device)

export function evaluateRecord(steps: Steps, record: DeviceRecord, device: LabDevice): Evaluation | undefined {
  const list = steps[record.loai]
  return list && evaluateSteps(() => list, { nhanh: () => branch(device), cho }, record, device)
}

/** Later records of the same kind take its place. */
export const isNewest = (record: DeviceRecord, records: readonly DeviceRecord[]) =>
  !records.some(({ equipId, loai, ngay }) => equipId === record.equipId && loai === record.loai && ngay > record.ngay)
