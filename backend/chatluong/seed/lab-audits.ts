// Audits of the laboratory in two years, and the corrective actions that came from them, from an evaluation and from a
// complaint. One sheet still lies in the older register.
import type { CorrectiveAction } from '#records/corrective-actions'
import { AUDIT_ROUNDS, type AuditRound, EVALUATIONS, type Finding } from '#records/laboratory-assurance'
import { PERSONNEL, type Personnel, nameOfPerson } from '#records/personnel'
import { ISO_NCRS, OLDER_CORRECTIONS } from '#records/shared-register'
import { sharedCorrection, storedCorrection } from '#chatluong/assurance/core/corrections-rules'
import type { Backend } from '#backend/services'
import { addDays, daysBetween, showDay, today } from '#utils/dates'
import type { SampleRecords } from '#backend/seed/index'

/**
 * These names are looked up in the personnel records by exact match and also written as plain
 * text, so a changed spelling leaves the ids empty.
 */
const head = 'Võ Thị Nghiệm'
const analyst = 'Mai Xuân Lộc'
const unit = 'Phòng Quản lý chất lượng'

/**
 * Without a carId the key is left out altogether, not stored as undefined.
 */
const finding = (id: string, ma: string, mucDo: string, dieuKhoan: string, moTa: string, carId?: string): Finding => ({
  id,
  ma,
  mucDo,
  dieuKhoan,
  boPhan: unit,
  moTa,
  ...(carId && { carId }),
})

export function sample({ documents }: Backend): SampleRecords {
  // An unknown name gives an empty id instead of an error.
  const idOf = (name: string) =>
    documents.list<Personnel>(PERSONNEL).find(({ data }) => nameOfPerson(data) === name)?.id ?? ''
  const day = (ago: number) => addDays(today(), -ago)
  const records: SampleRecords = {}

  // Stores one audit round, with the given fields laid over the defaults of an internal, periodic
  // one, and returns its year for the numbers of the sheets that follow from it. The round ends
  // the day after it starts.
  const round = (id: string, ago: number, fields: Partial<AuditRound> & Pick<AuditRound, 'phatHien'>) => {
    const time = `${day(ago)}T02:00:00.000Z`
    // The year comes from the round's own day, not from today: on 10 January 2025, a round 40 days
    // ago belongs to 2024.
    const nam = +day(ago).slice(0, 4)
    records[`${AUDIT_ROUNDS}/${id}`] = {
      nam,
      dot: 1,
      loai: 'noibo',
      tenDot: '',
      hinhThuc: 'dinhky',
      tuNgay: day(ago),
      denNgay: day(ago - 1),
      toChuc: '',
      truongDoan: idOf(head),
      thanhVien: analyst,
      phamVi: 'Toàn bộ hoạt động thử nghiệm SVR và latex',
      ghiChu: '',
      createdAt: time,
      updatedAt: time,
      createdBy: head,
      updatedBy: head,
      ...fields,
    } satisfies AuditRound
    return nam
  }
  // Stores one sheet in the shared register. The stored form comes first, the shared fields go
  // over it, and the register's own marks come last, so neither conversion can change them.
  const sheet = (id: string, ago: number, fields: CorrectiveAction) => {
    // The caller's fields come last, so a sheet is open and dated by its age unless it says
    // otherwise.
    const whole: CorrectiveAction = { createdDate: day(ago), boPhan: unit, status: 'open', tepDaKy: [], ...fields }
    records[`${ISO_NCRS}/${id}`] = {
      ...storedCorrection(whole),
      ...sharedCorrection(whole, idOf),
      domain: 'lab17025',
      labKind: 'car',
      standard: '17025',
      createdBy: idOf(head),
      createdAt: new Date(day(ago)),
      updatedAt: new Date(day(ago)),
    }
  }

  // Each text is kept once because the finding and its sheet must carry the same words.
  const balance = 'Cân phân tích 01 không có phiếu kiểm tra giữa kỳ của quý gần nhất.'
  const store = 'Nên ghi ngày mở chai trên nhãn hóa chất bằng mực không phai.'
  const backup = 'Nên sao lưu sổ nhận mẫu mỗi tuần ra một nơi khác.'
  // The links run both ways: a finding names its sheet by id, and that sheet names the round and
  // the finding. Change both ends together. The third finding has no sheet.
  const now = round('danhgia-nay', 40, {
    phatHien: [
      finding('f1', 'NC2-01', 'nc2', '§6.4.10', balance, 'hdkp-can'),
      finding('f2', 'KN-01', 'kn', '§6.4.13', store, 'sc-nhan'),
      finding('f3', 'KN-02', 'kn', '§7.11.3', backup),
    ],
  })
  const training = 'Hồ sơ đào tạo của hai kiểm nghiệm viên mới chưa có phần đánh giá hiệu lực.'
  // This finding points to the sheet in the older register, written near the end.
  const before = round('danhgia-truoc', 400, {
    phatHien: [finding('f1', 'NC2-01', 'nc2', '§6.2.5', training, 'hdkp-daotao')],
  })
  const light = 'Xem xét bổ sung đèn chuẩn cho phép đo màu Lovibond.'
  // An outside body leads this round, so the default leader is blanked.
  const outside = round('danhgia-ngoai', 150, {
    loai: 'benngoai',
    tenDot: 'Giám sát lần 1',
    hinhThuc: 'giamsat',
    toChuc: 'Văn phòng Công nhận Miền Nam (mẫu)',
    truongDoan: '',
    phatHien: [finding('f1', 'KN-01', 'kn', '§6.3.1', light, 'sc-den')],
  })

  // The dates follow the course of the work: raised 38 days ago, after the round ended, analysed
  // at 35, approved at 34 and due in five days, which fits a sheet still in progress.
  sheet('hdkp-can', 38, {
    loaiPhieu: 'yhk',
    carCode: `HĐKP-${now}-001/QLCL`,
    lanMoPhieu: '1',
    source: 'audit_int',
    sourceId: 'danhgia-nay',
    auditRoundId: 'danhgia-nay',
    findingId: 'f1',
    findingCode: 'NC2-01',
    clause: '§6.4.10',
    issueDescription: balance,
    ngayNeu: day(38),
    truongBoPhan: head,
    truongNhomCGDG: head,
    rootCauseAnalysis: 'Kế hoạch kiểm tra giữa kỳ chỉ nhắc theo năm, người phụ trách nghỉ phép khi đến hạn.',
    nguoiPhanTich: analyst,
    ngayPhanTich: day(35),
    bienPhap: 'Kiểm tra cân ngay bằng quả cân chuẩn; đặt nhắc việc theo quý cho từng thiết bị.',
    phanCong: 'Mai Xuân Lộc kiểm tra cân, Võ Thị Nghiệm soát lại kế hoạch năm.',
    nguoiThucHien: analyst,
    thoiGianHoanThanh: addDays(today(), 5),
    daiDienLanhDao: head,
    ngayPheDuyet: day(34),
    status: 'in_progress',
  })
  // Sheets of this type are numbered in their own SC series, so 001 does not clash with the HĐKP
  // sheet above.
  sheet('sc-nhan', 38, {
    loaiPhieu: 'suachua',
    carCode: `SC-${now}-001/QLCL`,
    source: 'audit_int',
    sourceId: 'danhgia-nay',
    auditRoundId: 'danhgia-nay',
    findingId: 'f2',
    findingCode: 'KN-01',
    issueDescription: store,
    bienPhap: 'Mua bút ghi nhãn chịu dung môi, ghi lại nhãn của các chai đang mở.',
    ketQuaThucHien: 'Đã ghi lại 14 nhãn.',
    nguoiThucHien: analyst,
    ngayHoanThanh: day(20),
    xacNhanTruongDonVi: head,
    status: 'closed',
  })
  // The outside round may fall in an earlier year than the latest one. On 1 May 2025 they are 2024
  // and 2025, so this sheet is 001 of 2024; within one year it becomes 002, as 001 is taken above.
  sheet('sc-den', 148, {
    loaiPhieu: 'suachua',
    carCode: `SC-${outside}-${outside === now ? '002' : '001'}/QLCL`,
    source: 'audit_ext',
    sourceId: 'danhgia-ngoai',
    auditRoundId: 'danhgia-ngoai',
    findingId: 'f1',
    findingCode: 'KN-01',
    issueDescription: light,
    bienPhap: 'Lập đề nghị mua đèn chuẩn D65.',
    nguoiThucHien: head,
    status: 'submitted',
  })

  // The repeated Mooney measurements of the last evaluation were too far apart.
  const evaluation = 'danhgia-ML-1'
  // Reads the evaluation that the assurance samples made, so those must be stored first. Otherwise
  // the day falls back to 35 days ago.
  const evalDay = documents.get<{ evalDate: string }>(`${EVALUATIONS}/${evaluation}`)?.evalDate ?? day(35)
  // One day less than the evaluation's age dates the sheet to the day after it: 35 gives 34.
  const raised = daysBetween(evalDay, today()) - 1
  sheet('hdkp-mooney', raised, {
    loaiPhieu: 'yhk',
    carCode: `HĐKP-${day(raised).slice(0, 4)}-002/QLCL`,
    lanMoPhieu: '1',
    source: 'PL4',
    sourceId: evaluation,
    indicator: 'ML',
    issueDescription: `Phiên đánh giá tay nghề không đạt (ngày ${showDay(evalDay)})`,
    ngayNeu: day(raised),
  })
  // Only the link back to the sheet is given here, so this entry has to be merged into the stored
  // evaluation; replacing it would lose the results.
  records[`${EVALUATIONS}/${evaluation}`] = { correctiveActionId: 'hdkp-mooney' }

  const old = day(398)
  // Written directly rather than through the helper, because it goes to the older register with
  // that register's plain fields. It was raised two days after the round and closed 28 days later.
  records[`${OLDER_CORRECTIONS}/hdkp-daotao`] = {
    carCode: `HĐKP-${before}-001/QLCL`,
    createdDate: old,
    source: 'audit_int',
    auditRoundId: 'danhgia-truoc',
    findingCode: 'NC2-01',
    clause: '§6.2.5',
    issueDescription: training,
    rootCauseAnalysis: 'Biểu mẫu đào tạo cũ không có phần này.',
    actionsText: 'Bổ sung biểu mẫu, đánh giá lại hai kiểm nghiệm viên.',
    boaReportDate: day(370),
    status: 'closed',
    createdAt: new Date(old),
    updatedAt: new Date(day(370)),
  }
  return records
}
