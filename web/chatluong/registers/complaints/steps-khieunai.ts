// Complaints.
import { html } from 'lit-html'
import { type Complaint, COMPLAINTS } from '#records/laboratory-registers'
import { notIndependent } from '#chatluong/registers/complaints/core/complaints-rules'
import { complete, done, missing } from '#chatluong/next-steps/core/next-steps-rules'
import { kiemHDKP, luuHoSo, openIn, shortened } from './complaint-steps'
import { registerSteps, type Registration } from '#chatluong/next-steps/next-steps-registry'
import { joinedByDots } from '#chatluong/next-steps/next-steps-shared'
import { showDay } from '#utils/dates'

/**
 * What nhanh returns and the tag on the steps dieutra, hdkp and duyet have to be the same text, so
 * both take it from here.
 */
const OURS = 'thuộc trách nhiệm của phòng'
const CLAUSE = 'ISO/IEC 17025 §7.9'
const LEADER = 'LĐP'

/**
 * The checks written out below judge from the row alone and keep nothing between calls. The key
 * 'phieu' that they hand to complete or missing is also the key in hanhDong and nhanNut, so a
 * rename has to reach all of them.
 */
export const complaintSteps: Registration<Complaint> = {
  thuTuc: 'TT-QLCL-14/06',
  bang: COMPLAINTS,
  tieuDe: ({ so }) => `phiếu khiếu nại ${so}`,
  phu: ({ nguoiKhieuNai, ngayNhan, noiDung }) =>
    html`${joinedByDots(html`<b>${nguoiKhieuNai || 'Chưa ghi người khiếu nại'}</b>`, ngayNhan && `nhận ${showDay(ngayNhan)}`)}
      <div>${shortened(noiDung)}</div>`,
  // Three outcomes: true and false each name a branch, and '' stands while nobody has decided.
  nhanh: ({ thuocTrachNhiem }) =>
    thuocTrachNhiem === true ? OURS : thuocTrachNhiem === false ? 'không thuộc trách nhiệm của phòng' : '',
  choNhanh: 'Nếu thuộc trách nhiệm của phòng: điều tra, lập hành động khắc phục, người không liên quan duyệt kết quả',
  theoDoi: (row) => !(row as { deleted?: boolean }).deleted,
  buoc: () => [
    {
      ma: 'tiepnhan',
      ten: 'Tiếp nhận, ghi phiếu khiếu nại',
      ai: 'NVBT / KNV',
      // The closing text is built before complete is called, so showDay also gets a ngayNhan that
      // is still empty.
      kiem: ({ ngayNhan, nguoiKhieuNai, noiDung }) =>
        complete(
          'phieu',
          [
            [ngayNhan, 'ngày tiếp nhận'],
            [nguoiKhieuNai, 'người khiếu nại'],
            [noiDung, 'nội dung'],
          ],
          `Nhận ngày ${showDay(ngayNhan)}`,
        ),
    },
    { ma: 'baonhan', ten: 'Báo cho người khiếu nại là đã tiếp nhận', ai: LEADER, canCu: CLAUSE, tay: true },
    {
      ma: 'trachnhiem',
      ten: 'Xác định khiếu nại có thuộc trách nhiệm của phòng hay không',
      ai: LEADER,
      canCu: CLAUSE,
      // false is a conclusion too, so the type is tested before the value: undefined or null is
      // still open, true is enough by itself, and false also needs lyDoKhongThuoc.
      kiem: ({ thuocTrachNhiem, lyDoKhongThuoc }) =>
        typeof thuocTrachNhiem !== 'boolean'
          ? missing('phieu', 'Chưa kết luận có thuộc trách nhiệm của phòng hay không.')
          : thuocTrachNhiem
            ? done('Thuộc trách nhiệm của phòng.')
            : complete('phieu', [[lyDoKhongThuoc, 'lý do không thuộc trách nhiệm']], `Không thuộc: ${lyDoKhongThuoc}`),
    },
    {
      ma: 'dieutra',
      ten: 'Điều tra nguyên nhân, do người không tham gia công việc bị khiếu nại thực hiện',
      ai: LEADER,
      canCu: CLAUSE,
      nhanh: OURS,
      kiem(row) {
        const { nguoiDieuTra, ketQuaDieuTra, nguyenNhan } = row
        // '' comes back for no investigator at all as well; the list below then asks for the name.
        // Entering the same person as nguoiPheDuyet later turns this step back to missing, even
        // where the names differ only in capitals or outer spaces.
        const problem = notIndependent(row)
        return problem
          ? missing('phieu', `${problem}.`)
          : complete(
              'phieu',
              [
                [nguoiDieuTra, 'người điều tra'],
                [ketQuaDieuTra, 'kết quả điều tra'],
                [nguyenNhan, 'nguyên nhân'],
              ],
              `${nguoiDieuTra} · ${ketQuaDieuTra}`,
            )
      },
    },
    {
      ma: 'hdkp',
      ten: 'Lập phiếu hành động khắc phục (HĐKP), ghi số phiếu',
      ai: LEADER,
      nhanh: OURS,
      kiem: (row) => kiemHDKP(row),
    },
    {
      ma: 'duyet',
      ten: 'Người không liên quan xem xét, phê duyệt kết quả giải quyết',
      ai: LEADER,
      canCu: CLAUSE,
      nhanh: OURS,
      // Asks only for a name. When it is the investigator's, the step dieutra reports the clash.
      kiem: ({ nguoiPheDuyet }) => complete('phieu', [[nguoiPheDuyet, 'người phê duyệt']], nguoiPheDuyet),
    },
    {
      ma: 'thongbao',
      ten: 'Thông báo chính thức kết quả cho người khiếu nại',
      ai: LEADER,
      canCu: CLAUSE,
      // Stricter than complaintLacks, which never asks for hinhThucThongBao.
      kiem: ({ ngayThongBao, hinhThucThongBao }) =>
        complete(
          'phieu',
          [
            [ngayThongBao, 'ngày thông báo'],
            [hinhThucThongBao, 'hình thức thông báo (số công văn, email…)'],
          ],
          `Ngày ${showDay(ngayThongBao)} — ${hinhThucThongBao}`,
        ),
    },
    luuHoSo(),
  ],
  hanhDong: { phieu: openIn('kn') },
  nhanNut: { phieu: '✏️ Mở phiếu khiếu nại' },
}
// Runs when the module is loaded, so something has to import it for these steps to be registered.
registerSteps('khieunai', complaintSteps)
