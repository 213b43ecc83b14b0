// Nonconforming work.
import { html } from 'lit-html'
import type { NonconformingWork } from '#records/laboratory-registers'
import { ISO_NCRS } from '#records/shared-register'
import { complete, done, missing } from '#chatluong/next-steps/core/next-steps-rules'
import { kiemHDKP, luuHoSo, openIn, shortened } from './complaint-steps'
import { registerSteps, type Registration } from '#chatluong/next-steps/next-steps-registry'
import { showDay } from '#utils/dates'

const THU_TUC = 'TT-QLCL-16/05'
/**
 * Both the result of nhanh and the tag on the step hdkp; they must stay the same text.
 */
const NEEDED = 'cần hành động khắc phục'
const CLAUSE = 'ISO/IEC 17025 §7.10'
const LEADER = 'LĐP'
/**
 * An answer of false counts as decided; null and undefined do not.
 */
const isDecided = (value: unknown) => typeof value === 'boolean'

export const nonconformitySteps: Registration<NonconformingWork> = {
  thuTuc: THU_TUC,
  bang: ISO_NCRS,
  tieuDe: ({ so }) => `phiếu ${so}`,
  // Without a name the label and its dash drop out too, and a mucDo other than 'nang' or 'nhe'
  // adds nothing.
  phu: ({ nguoiPhatHien, moTa, mucDo }) =>
    html`${nguoiPhatHien ? html`Phát hiện: <b>${nguoiPhatHien}</b> — ` : ''}${shortened(moTa)}${mucDo === 'nang' ? html` · <b class="text-danger">mức NẶNG</b>` : mucDo === 'nhe' ? ' · mức nhẹ' : ''}`,
  nhanh: ({ canHDKP }) => (canHDKP === true ? NEEDED : canHDKP === false ? 'không cần hành động khắc phục' : ''),
  choNhanh: 'Nếu có khả năng tái diễn: lập phiếu hành động khắc phục (HĐKP)',
  theoDoi: (row) => !(row as { deleted?: boolean }).deleted,
  buoc: () => [
    {
      ma: 'ghinhan',
      ten: 'Ghi nhận công việc không phù hợp, báo lãnh đạo phòng',
      ai: 'NVBT / KNV',
      // Asks for nguoiPhatHien too, which workLacks does not.
      kiem: ({ ngayPhatHien, nguoiPhatHien, moTa }) =>
        complete(
          'phieu',
          [
            [ngayPhatHien, 'ngày phát hiện'],
            [nguoiPhatHien, 'người phát hiện'],
            [moTa, 'mô tả'],
          ],
          `Phát hiện ngày ${showDay(ngayPhatHien)}`,
        ),
    },
    {
      ma: 'mucdo',
      ten: 'Đánh giá mức độ nghiêm trọng (nhẹ / nặng) và ảnh hưởng tới kết quả',
      ai: LEADER,
      canCu: `${THU_TUC} bước 2`,
      // Both the grade and its written assessment are needed here, while workLacks asks for
      // danhGiaMucDo alone.
      kiem: ({ mucDo, danhGiaMucDo }) =>
        complete(
          'phieu',
          [
            [mucDo, 'mức độ'],
            [danhGiaMucDo, 'đánh giá mức độ nghiêm trọng'],
          ],
          danhGiaMucDo,
        ),
    },
    {
      ma: 'tucthoi',
      ten: 'Hành động tức thời: ngừng việc, giữ lại kết quả chưa phát hành',
      ai: LEADER,
      canCu: CLAUSE,
      // Wanted from the start, whereas workLacks asks for it only once the record is closed.
      kiem: ({ hanhDongTucThoi }) => complete('phieu', [[hanhDongTucThoi, 'hành động tức thời']], hanhDongTucThoi),
    },
    {
      ma: 'thuhoi',
      ten: 'Kết quả đã phát hành: quyết định thu hồi, thông báo khách hàng',
      ai: LEADER,
      canCu: CLAUSE,
      kiem({ daPhatHanh, thuHoi, thongBaoKhachHang }) {
        // Has to come before the next test: an unanswered daPhatHanh is falsy as well and would
        // pass there as "not issued".
        if (!isDecided(daPhatHanh)) return missing('phieu', 'Chưa ghi kết quả đã phát hành cho khách hàng hay chưa.')
        // A thuHoi left over from an earlier answer no longer matters here; decisionsOf likewise
        // shows a dash for the recall.
        if (!daPhatHanh) return done('Kết quả chưa phát hành.')
        // The list gets whether each question was answered, not the answer, so that a "no" is not
        // taken for a gap. With thuHoi false and thongBaoKhachHang true the text reads "Không thu
        // hồi · đã thông báo khách hàng".
        return complete(
          'phieu',
          [
            [isDecided(thuHoi), 'quyết định thu hồi'],
            [isDecided(thongBaoKhachHang), 'quyết định thông báo khách hàng'],
          ],
          `${thuHoi ? 'Đã thu hồi' : 'Không thu hồi'} · ${thongBaoKhachHang ? 'đã thông báo' : 'không thông báo'} khách hàng`,
        )
      },
    },
    {
      ma: 'canhdkp',
      ten: 'Kết luận có cần hành động khắc phục hay không',
      ai: LEADER,
      canCu: CLAUSE,
      // false completes this step as well; only an open answer is missing.
      kiem: ({ canHDKP }) =>
        isDecided(canHDKP)
          ? done(canHDKP ? 'Cần lập HĐKP.' : 'Không cần HĐKP.')
          : missing('phieu', 'Chưa kết luận có cần mở HĐKP hay không.'),
    },
    {
      ma: 'hdkp',
      ten: 'Lập phiếu hành động khắc phục (HĐKP), ghi số phiếu',
      ai: LEADER,
      nhanh: NEEDED,
      kiem: (row) => kiemHDKP(row),
    },
    {
      ma: 'tieptuc',
      ten: 'Người có thẩm quyền cho phép tiếp tục công việc',
      ai: LEADER,
      canCu: CLAUSE,
      // Only the name is required. The filter drops an empty part, so that no dot is left hanging
      // beside the name.
      kiem: ({ nguoiChoPhep, ngayChoPhep }) =>
        complete(
          'phieu',
          [[nguoiChoPhep, 'người cho phép tiếp tục']],
          [nguoiChoPhep, showDay(ngayChoPhep)].filter(Boolean).join(' · '),
        ),
    },
    luuHoSo(),
  ],
  hanhDong: { phieu: openIn('kp') },
  nhanNut: { phieu: '✏️ Mở phiếu' },
}
// Takes effect on loading the module, under the key 'kph'.
registerSteps('kph', nonconformitySteps)
