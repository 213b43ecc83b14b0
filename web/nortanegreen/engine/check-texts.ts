// What each check examines, who mends what it finds, and how.
import { SCREENS } from '#nortanegreen/screen-titles'
import { LIMITS } from './constants'

/** Share of the emission that must have evidence. */
export const WITH_EVIDENCE = 0.95
/** Data scored lower want improving. */
export const GOOD_ENOUGH = 3

/**
 * The fixed half of a check, the same for every period. `chayKiemTra` spreads these fields into
 * each result beside the measured value, the state and the advice for the period at hand.
 * `chan_doan` therefore explains the usual cause and the general steps, while the names of the
 * lines or products at fault belong in `khac_phuc`, which the measure writes. `man_hinh` may be
 * left out of a text, so a reader of this type has to cope without it.
 */
export interface CheckText {
  /**
   * A short name of what is examined, without a verdict: the same words stand beside a passed
   * check and a failed one.
   */
  noi_dung: string
  /**
   * The condition in words only; the test itself is the function under the same code in
   * `MEASURES`, and nothing ties the two together except the constants they share. Texts that
   * insert `LIMITS`, `WITH_EVIDENCE` or `GOOD_ENOUGH` follow a change of those values. Conditions
   * written out in full, such as the 0 % of QA-12 or the 100 % of QA-02, have to be edited by hand
   * when their measure changes. The inserted values are read once, when the module loads.
   */
  dieu_kien: string
  /**
   * Who has to act. The type is a plain string, so the compiler accepts any spelling; the entries
   * take it from the three constants below, which keeps the wording equal wherever results are
   * grouped or compared by it.
   */
  phu_trach: string
  /** `man_hinh` is the menu title of the screen where it is mended. */
  chan_doan: { nguyen_nhan: string; cach_lam: string[]; man_hinh?: string }
}

/**
 * For findings that are settled with figures or documents from whoever supplied the data: waiting
 * factors, orphan totals, empty quantities, lines to be reviewed, missing evidence and double
 * entries (QA-07, 09, 10, 12, 17 and 20).
 */
const DATA_OWNER = 'Chủ dữ liệu'
/**
 * For findings in the model rather than in the source figures: products, allocation, factors and
 * units, cut-offs, uncertainty, hotspots, boundary and land use. It is the owner of all checks
 * that aren't given to one of the other two.
 */
const STUDY = 'Nhóm tính CFP'
/**
 * For QA-14 and QA-15 alone, the two checks that hold quality scores against `GOOD_ENOUGH`.
 */
const QUALITY = 'Phòng Quản lý chất lượng'

/**
 * Whole percents for the condition texts: 0.95 becomes "95 %". Rounding also hides the residue of
 * binary fractions, since 0.07 * 100 gives slightly more than 7. A limit finer than one percent
 * would be misquoted, as 0.004 would read "0 %" and 0.015 would read "2 %". Measured values go
 * through the function of the same name in `checks.ts`, which keeps two decimals by default, so a
 * value of 5.3 % can stand beside a condition of 5 %.
 */
const percent = (share: number) => `${Math.round(share * 100)} %`

/**
 * The codes are the keys that bind text and measure. `satisfies` checks each entry yet keeps the
 * literal keys, so `MEASURES` fails to compile when a code is added here without a function there;
 * an annotation as `Record<string, CheckText>` would widen the keys to any string and lose that.
 * The order of the entries is the order of the result list, because `chayKiemTra` walks
 * `Object.keys`. Texts may cite another check by its code, as QA-02 sends the reader to QA-01, so
 * renaming a code means searching the prose too.
 */
export const CHECKS = {
  'QA-01': {
    noi_dung: 'Danh mục sản phẩm',
    dieu_kien: 'Mọi sản phẩm có mã riêng và sản lượng lớn hơn 0',
    phu_trach: STUDY,
    chan_doan: {
      nguyen_nhan:
        'Sản phẩm chưa nhập sản lượng không nhận phân bổ và có CFP bằng 0; hai sản phẩm trùng mã bị cộng lẫn vào nhau.',
      cach_lam: [
        'Mở danh mục sản phẩm của kỳ.',
        'Nhập sản lượng thành phẩm và hệ số quy đổi ra kg.',
        'Đổi mã của sản phẩm bị trùng, hoặc xóa bản thừa.',
      ],
      man_hinh: SCREENS.sanPham,
    },
  },
  'QA-02': {
    noi_dung: 'Tổng tỷ lệ phân bổ',
    dieu_kien: 'Bằng 100 %',
    phu_trach: STUDY,
    chan_doan: {
      nguyen_nhan: 'Tỷ lệ tính theo khối lượng thành phẩm; tổng lệch khi thiếu sản lượng hoặc trùng mã sản phẩm.',
      cach_lam: ['Sửa danh mục sản phẩm theo mục QA-01.', 'Bấm Tính lại.'],
      man_hinh: SCREENS.sanPham,
    },
  },
  'QA-03': {
    noi_dung: 'Số lượng nguồn được phân bổ hết',
    dieu_kien: `Lệch không quá ${percent(LIMITS.SAI_LECH_TUONG_DOI)} ở mỗi dòng`,
    phu_trach: STUDY,
    chan_doan: {
      nguyen_nhan:
        'Dòng phân bổ theo địa điểm mà các sản phẩm tại đó đều chưa có sản lượng: phát thải của dòng bị mất khỏi CFP.',
      cach_lam: [
        'Nhập sản lượng cho sản phẩm tại địa điểm nhận phân bổ.',
        'Hoặc sửa địa điểm nhận phân bổ của dòng.',
        'Bấm Tính lại.',
      ],
      man_hinh: SCREENS.duLieuLCI,
    },
  },
  'QA-04': {
    noi_dung: 'Phát thải đều thuộc sản phẩm của kỳ',
    dieu_kien: 'Không có phát thải ngoài danh mục sản phẩm',
    phu_trach: STUDY,
    chan_doan: {
      nguyen_nhan: 'Dòng gắn trực tiếp một mã sản phẩm không còn trong danh mục của kỳ nên không vào CFP nào.',
      cach_lam: ['Gắn dòng với sản phẩm đang có.', 'Hoặc thêm lại sản phẩm bị thiếu.', 'Bấm Tính lại.'],
      man_hinh: SCREENS.duLieuLCI,
    },
  },
  'QA-05': {
    noi_dung: 'Dòng phát thải có hệ số',
    dieu_kien: 'Không có dòng thiếu mã EF hoặc EF chưa có giá trị',
    phu_trach: STUDY,
    chan_doan: {
      nguyen_nhan: 'Dòng không có hệ số bị loại khỏi CFP, kết quả thấp hơn thực tế.',
      cach_lam: [
        'Chọn mã hệ số cho dòng, hoặc thêm hệ số vào thư viện với nguồn công bố.',
        'Nếu đang chờ SDS của nhà cung cấp, ghi trạng thái "CHỜ EF".',
        'Nếu dòng chỉ để đối chiếu, đổi loại dòng thành tham chiếu.',
      ],
      man_hinh: SCREENS.heSo,
    },
  },
  'QA-06': {
    noi_dung: 'Đơn vị và mã hệ số khớp',
    dieu_kien: 'Không có dòng lệch đơn vị hoặc trùng mã hệ số',
    phu_trach: STUDY,
    chan_doan: {
      nguyen_nhan:
        'Đơn vị của dòng khác đơn vị mẫu số của hệ số, hoặc thư viện có nhiều giá trị cho cùng mã và đơn vị.',
      cach_lam: [
        'Quy đổi số lượng của dòng về đơn vị của hệ số.',
        'Xóa hệ số trùng, chỉ giữ giá trị đang áp dụng.',
        'Bấm Tính lại.',
      ],
      man_hinh: SCREENS.duLieuLCI,
    },
  },
  'QA-07': {
    noi_dung: 'Dòng chờ hệ số hoặc SDS',
    dieu_kien: 'Không còn dòng chờ',
    phu_trach: DATA_OWNER,
    chan_doan: {
      nguyen_nhan: 'Chưa có hệ số phát thải hoặc phiếu an toàn hóa chất của vật tư.',
      cach_lam: ['Yêu cầu nhà cung cấp gửi SDS.', 'Thêm hệ số vào thư viện.', 'Xóa trạng thái chờ của dòng.'],
      man_hinh: SCREENS.heSo,
    },
  },
  'QA-08': {
    noi_dung: 'Dòng có sản phẩm nhận phân bổ',
    dieu_kien: 'Không có dòng thiếu sản phẩm',
    phu_trach: STUDY,
    chan_doan: {
      nguyen_nhan: 'Dòng theo quy tắc trực tiếp nhưng chưa chọn sản phẩm nên không được cộng.',
      cach_lam: ['Chọn sản phẩm tiêu thụ của dòng.', 'Hoặc đổi quy tắc phân bổ sang khối lượng.'],
      man_hinh: SCREENS.duLieuLCI,
    },
  },
  'QA-09': {
    noi_dung: 'Dòng tổng chưa gắn sản phẩm',
    dieu_kien: 'Không có tổng mồ côi',
    phu_trach: DATA_OWNER,
    chan_doan: {
      nguyen_nhan:
        'Vật tư được ghi chi tiết theo sản phẩm ở nơi khác, còn tại địa điểm này chỉ có dòng tổng nên bị đưa sang đối chiếu.',
      cach_lam: [
        'Xem diễn giải của từng dòng.',
        'Gắn dòng với sản phẩm tiêu thụ.',
        'Nếu đây là lượng dùng riêng, đặt vai trò của dòng là dữ liệu.',
      ],
      man_hinh: SCREENS.chongTrung,
    },
  },
  'QA-10': {
    noi_dung: 'Số lượng đã nhập',
    dieu_kien: 'Dòng được tính nào cũng có số lượng',
    phu_trach: DATA_OWNER,
    chan_doan: {
      nguyen_nhan: 'Ô số lượng để trống được tính là 0, kết quả thấp hơn thực tế.',
      cach_lam: ['Nhập số lượng theo biểu mẫu của bộ phận.', 'Nếu kỳ này không dùng, nhập 0.'],
      man_hinh: SCREENS.bieuMau,
    },
  },
  'QA-11': {
    noi_dung: 'Phát thải ước tính của phần cắt bỏ',
    dieu_kien: `Không quá ${percent(LIMITS.LOAI_TRU_TOI_DA)} tổng phát thải`,
    phu_trach: STUDY,
    chan_doan: {
      nguyen_nhan: 'Các dòng bị loại sau đánh giá, cộng lại, vẫn đáng kể so với tổng phát thải.',
      cach_lam: [
        'Lọc các dòng bị loại trong vết kiểm toán.',
        'Bổ sung hệ số và tính lại những dòng lớn nhất.',
        'Ghi căn cứ cắt bỏ cho các dòng còn lại.',
      ],
      man_hinh: SCREENS.vetKiemToan,
    },
  },
  'QA-12': {
    noi_dung: 'Phát thải ước tính của phần cần rà soát',
    dieu_kien: 'Bằng 0 %',
    phu_trach: DATA_OWNER,
    chan_doan: {
      nguyen_nhan: 'Dòng nghi sai đơn vị hoặc chưa kiểm tra xong bị loại khỏi CFP.',
      cach_lam: ['Đối chiếu đơn vị với chứng từ.', 'Sửa dòng và trạng thái của dòng.', 'Bấm Tính lại.'],
      man_hinh: SCREENS.duLieuLCI,
    },
  },
  'QA-13': {
    noi_dung: 'Độ không đảm bảo của CFP',
    dieu_kien: 'Không vượt ngưỡng của kỳ báo cáo',
    phu_trach: STUDY,
    chan_doan: {
      nguyen_nhan: 'Các nguồn phát thải lớn dùng hệ số có độ không đảm bảo cao hoặc chưa khai báo.',
      cach_lam: [
        'Xem đóng góp bất định theo nguồn.',
        'Khai báo độ không đảm bảo của các hệ số đứng đầu.',
        'Thay bằng hệ số cùng quốc gia, cùng công nghệ khi có.',
      ],
      man_hinh: SCREENS.batDinh,
    },
  },
  'QA-14': {
    noi_dung: 'Điểm chất lượng dữ liệu',
    dieu_kien: `Từ ${GOOD_ENOUGH}/5 trở lên`,
    phu_trach: QUALITY,
    chan_doan: {
      nguyen_nhan: 'Các bộ dữ liệu phát thải nhiều có nguồn hệ số cấp thấp hoặc chưa được chấm.',
      cach_lam: ['Chấm điểm các bộ dữ liệu có tỷ trọng cao.', 'Thay nguồn hệ số bằng nguồn cấp A hoặc B.'],
      man_hinh: SCREENS.chamChatLuong,
    },
  },
  'QA-15': {
    noi_dung: 'Dữ liệu của tác nhân nhạy',
    dieu_kien: `Tác nhân ảnh hưởng cao có điểm chất lượng từ ${GOOD_ENOUGH}/5`,
    phu_trach: QUALITY,
    chan_doan: {
      nguyen_nhan: 'Sai số nhỏ ở những nhóm này làm CFP thay đổi rõ, mà dữ liệu của chúng còn yếu.',
      cach_lam: ['Đo hoặc đối chiếu lại số lượng của nhóm.', 'Chấm lại chất lượng bộ dữ liệu.'],
      man_hinh: SCREENS.doNhay,
    },
  },
  'QA-16': {
    noi_dung: 'Điểm nóng bất thường đã được kết luận',
    dieu_kien: 'Điểm nóng mức ĐỎ nào cũng có trong sổ rà soát',
    phu_trach: STUDY,
    chan_doan: {
      nguyen_nhan: 'Sản phẩm dùng vật tư này nhiều hơn hẳn mặt bằng nội bộ mà chưa có người xác minh.',
      cach_lam: ['Đối chiếu số lượng với chứng từ gốc.', 'Ghi kết luận vào sổ rà soát.'],
      man_hinh: SCREENS.soRaSoat,
    },
  },
  'QA-17': {
    noi_dung: 'Phát thải có bằng chứng',
    dieu_kien: `Từ ${percent(WITH_EVIDENCE)} tổng phát thải`,
    phu_trach: DATA_OWNER,
    chan_doan: {
      nguyen_nhan: 'Dòng chưa ghi mã bằng chứng, hoặc bằng chứng của kỳ chưa có chứng từ hay tệp nào.',
      cach_lam: ['Thêm chứng từ vào hồ sơ bằng chứng.', 'Ghi mã bằng chứng vào các dòng phát thải lớn.'],
      man_hinh: SCREENS.bangChung,
    },
  },
  'QA-18': {
    noi_dung: 'Ranh giới hệ thống',
    dieu_kien: 'Kỳ có mô tả ranh giới; mô-đun loại trừ có lý do',
    phu_trach: STUDY,
    chan_doan: {
      nguyen_nhan: 'Tổ chức thẩm tra cần biết phần nào của vòng đời nằm trong kết quả và vì sao phần khác bị loại.',
      cach_lam: ['Ghi ranh giới của kỳ báo cáo.', 'Ghi lý do vào mô tả của từng mô-đun bị loại trừ.'],
      man_hinh: SCREENS.mucTieu,
    },
  },
  'QA-19': {
    noi_dung: 'Thay đổi sử dụng đất trực tiếp',
    dieu_kien: 'Đã đánh giá và có lượng phát thải',
    phu_trach: STUDY,
    chan_doan: {
      nguyen_nhan: 'ISO 14067 yêu cầu báo cáo riêng phát thải do thay đổi sử dụng đất trực tiếp.',
      cach_lam: [
        'Đối chiếu lịch sử sử dụng đất của vườn cây.',
        'Ghi kết quả vào kỳ báo cáo; không phát sinh thì ghi 0.',
      ],
      man_hinh: SCREENS.mucTieu,
    },
  },
  'QA-20': {
    noi_dung: 'Số liệu không nhập hai lần',
    dieu_kien: 'Không có hai dòng cùng địa điểm, cùng hệ số, cùng lượng phát thải',
    phu_trach: DATA_OWNER,
    chan_doan: {
      nguyen_nhan: 'Hai bộ phận cùng nhập một hóa đơn, hoặc một biểu mẫu được nhập lại: phát thải bị tính hai lần.',
      cach_lam: [
        'Đối chiếu chứng từ của hai dòng.',
        'Xóa bản thừa, hoặc đặt vai trò của nó là chỉ để đối chiếu.',
        'Nếu đúng là hai lần dùng khác nhau, đặt vai trò của dòng là "Luôn là dữ liệu".',
      ],
      man_hinh: SCREENS.duLieuLCI,
    },
  },
} satisfies Record<string, CheckText>
