// Solutions that the laboratory prepares itself.
import { CHEMICALS, type Chemical } from '#records/laboratory-registers'
import { expiryOf } from '#chatluong/laboratory-expiry'
import { complete, done, missing } from '#chatluong/next-steps/core/next-steps-rules'
import { registerSteps, type Registration } from '#chatluong/next-steps/next-steps-registry'
import { joinedByDots } from '#chatluong/next-steps/next-steps-shared'
import { showDay, today } from '#utils/dates'

/**
 * Describes what is to be done for a solution prepared in the laboratory, from its preparation
 * record to its disposal, and registers this under 'dungdich', the key that `stepsOf` in
 * chemicals.ts returns for such a record. Most steps carry a `kiem` that reads the record and
 * answers done or missing; the label step is marked `tay` instead. The chemicals module is
 * imported only when the button is used.
 */
const ARL = 'ARL 05 v5.25 mục 6.4'
const maker = 'Người pha'

export const solutionSteps: Registration<Chemical> = {
  thuTuc: ARL,
  bang: CHEMICALS,
  tieuDe: ({ ten }) => ten,
  phu: ({ ma, nongDo, daHuy }) => joinedByDots(ma, nongDo, daHuy && 'đã hủy'),
  theoDoi: ({ loai, daHuy }) => loai === 'dungdich' && !daHuy,
  // Fields taken out by name are absent from `row`. The last step therefore puts `hanTuPha` back
  // before it calls `expiryOf`; another field taken out here would be lost to that calculation
  // too.
  buoc: ({ ten, nongDo, ngayPha, nguoiPha, hanTuPha, noiBaoQuan, dieuKienBaoQuan, daHuy, ngayHuy, ...row }) => [
    {
      ma: 'hoso',
      ten: 'Hồ sơ pha: tên dung dịch, nồng độ, ngày pha, người pha',
      ai: maker,
      canCu: `${ARL}(5)`,
      kiem: () =>
        complete(
          'sua',
          [
            [ten, 'tên'],
            [nongDo, 'nồng độ'],
            [ngayPha, 'ngày pha'],
            [nguoiPha, 'người pha'],
          ],
          `${nongDo} · pha ${showDay(ngayPha)} · ${nguoiPha}`,
        ),
    },
    {
      ma: 'han',
      ten: 'Xác định hạn sử dụng của dung dịch',
      ai: maker,
      canCu: `${ARL}(5)`,
      kiem: () =>
        hanTuPha ? done(`Hạn ${showDay(hanTuPha)}`) : missing('sua', 'Chưa khai hạn sử dụng của dung dịch tự pha.'),
    },
    {
      ma: 'nhan',
      ten: 'Dán nhãn trên chai đủ: tên, nồng độ, ngày pha, người pha, hạn sử dụng, cảnh báo (nếu cần) — in từ nút In nhãn của mục',
      ai: maker,
      canCu: `${ARL}(5)`,
      tay: true,
    },
    {
      ma: 'baoquan',
      ten: 'Bảo quản theo quy định của phương pháp / nhà sản xuất',
      ai: maker,
      canCu: `${ARL}(4)`,
      // Either the place or the conditions will do here, whereas the matching step for reference
      // standards lists both.
      kiem: () =>
        noiBaoQuan || dieuKienBaoQuan
          ? done([noiBaoQuan, dieuKienBaoQuan].filter(Boolean).join(' · '))
          : missing('sua', 'Chưa khai nơi / điều kiện bảo quản.'),
    },
    {
      ma: 'conhan',
      ten: 'Còn hạn — hết hạn thì ngừng dùng, chuyển "Đã hủy"',
      ai: 'Người dùng',
      canCu: `${ARL}(3)`,
      // Disposal settles the step before any date is looked at. The comparison is strict, so the
      // last day still counts: if the solution ends on 30 June but the opened bottle on 10 May,
      // the step is done on 10 May and missing on 11 May.
      kiem() {
        if (daHuy) return done(`Đã hủy${ngayHuy ? ` ngày ${showDay(ngayHuy)}` : ''}.`)
        if (!hanTuPha) return missing('sua', 'Chưa có hạn để kiểm.')
        // An opened bottle may end before the solution itself: the list and the label say that day.
        const end = expiryOf({ ...row, hanTuPha })?.day ?? hanTuPha
        return end < today()
          ? missing('sua', `Đã hết hạn từ ${showDay(end)} — ngừng dùng, chuyển "Đã hủy".`)
          : done(`Còn hạn đến ${showDay(end)}`)
      },
    },
  ],
  hanhDong: { sua: async ({ id }) => (await import('./chemicals')).QlclHoaChat.mo(id) },
  nhanNut: { sua: '✏️ Mở dung dịch' },
}
registerSteps('dungdich', solutionSteps)
