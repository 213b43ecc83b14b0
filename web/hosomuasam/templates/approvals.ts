// Submissions to the general director, and his decisions.
import {
  legalBases,
  legalBasis,
  contractSums,
  estimateSums,
  experts,
  facts,
  goodsTable,
  heading,
  letterhead,
  quotations,
  signedBy,
  submitted,
  title,
  addressees,
} from './parts.ts'
import { center, each, table, bodyText, type Cell } from './word.ts'

/**
 * Lower case because it continues “Về việc” or “về việc”. The plan's submission and decision take
 * it as their subject, and the result papers of the direct route quote it when they cite that
 * decision, so one edit keeps them in step. directNegotiationMinutes in contracts.ts spells the
 * same words out and has to be changed along with it.
 */
const direct = 'phê duyệt dự toán và kế hoạch lựa chọn nhà thầu'
const about = '\ngói thầu: [[ten_goi]]'

// ---- the estimate

const request = 'Căn cứ Giấy đề nghị ngày [[dn_ngay]] của Phòng [[pb_ten]]'
/**
 * Extends the request's wording instead of restating it, so both name the same [[dn_ngay]] and
 * [[pb_ten]]. It has no closing mark, because planBasis adds the semicolon.
 */
const approved = `${request} đã được Ban Tổng Giám đốc Công ty chấp thuận`
/** In the annual plan, or arisen outside it. */
const planBasis = [
  each(
    'kh_trong',
    legalBasis(
      'Căn cứ Quyết định số [[kh_ms_so]]/QĐ-CSDV ngày [[kh_ms_ngay]] của Hội đồng quản trị Công ty về việc phê duyệt kế hoạch mua sắm năm [[kh_ms_nam]];',
    ),
  ),
  each('kh_ps', legalBasis(`${approved};`)),
]

/**
 * Built once as a string and shared by estimateSubmission, planSubmission and estimateDecision.
 * [[Ten_goi]] opens a value, while [[ten_goi]] is used inside a sentence, so the data needs both
 * forms.
 */
const subject = facts(
  ['Tên gói thầu', '[[Ten_goi]]'],
  ['Thuộc dự án', '[[du_an]]'],
  ['Mục đích đầu tư', '[[muc_dich]]'],
  ['Nguồn vốn', '[[nguon_von]]'],
  ['Địa điểm thực hiện', '[[dia_diem]]'],
  ['Thời gian thực hiện', '[[thoi_gian_th]]'],
)
/**
 * An array, because both submissions spread it between their own headings. Nine columns put
 * goodsTable into its wide layout, with the three quotations beside the average taken from them.
 * The price in the last paragraph is the same [[dt_tc]] as the table's bottom row, so the two
 * figures agree.
 */
const estimate = [
  bodyText(
    'Phòng [[pb_ten]] đã gửi thư mời báo giá ngày [[tm_ngay]] và nhận được [[so_bg]] báo giá của: [[bg_ds]]. Đơn giá dự toán là trung bình cộng của các báo giá (đồng, chưa gồm thuế GTGT):',
  ),
  goodsTable(['stt', 'ten', 'dvt', 'sl', 'g1', 'g2', 'g3', 'gtb', 'ttdt'], estimateSums),
  bodyText('Giá dự toán: **[[dt_tc]] đồng** ~~(bằng chữ: [[Dt_chu]])~~.', { before: 4 }),
]

/**
 * The order of the pieces is the order on paper, and the headings carry their numbers as typed
 * text, so a section put in between means renumbering those after it. The code ttdt gives the day
 * as [[ttdt_dd]], [[ttdt_mm]] and [[ttdt_yyyy]], while estimateDecision cites it as [[ttdt_ngay]];
 * the data must keep both forms on the same day.
 */
export const estimateSubmission = [
  letterhead('ttdt', { so: '[[ttdt_so_in]]/TTr-[[pb_ma]]', phong: true }),
  title('TỜ TRÌNH', `Về việc phê duyệt dự toán mua sắm nhỏ lẻ,${about}`),
  addressees('Tổng Giám đốc [[cty_ten]]'),
  legalBases('can_cu_chung'),
  legalBasis(`${request};`),
  bodyText('Các phòng chuyên môn kính trình Tổng Giám đốc xem xét, phê duyệt dự toán với các nội dung sau:'),
  heading('1. Nội dung mua sắm'),
  subject,
  heading('2. Dự toán'),
  ...estimate,
  heading('3. Kiến nghị'),
  bodyText(
    'Kính đề nghị Tổng Giám đốc phê duyệt dự toán nêu trên để triển khai các bước tiếp theo theo quy chế mua sắm./.',
  ),
  experts(),
].join('')

/** The plan for one package, a line for each of its points. */
const plan = () => {
  // The order here gives the printed numbers, so moving a row renumbers its neighbours. The price
  // is the estimate's total with VAT, the same [[dt_tc]] that closes the goods table.
  const rows: [label: string, value: string][] = [
    ['Tên gói thầu', '[[Ten_goi]]'],
    ['Tóm tắt công việc chính của gói thầu', '[[kl_tom_tat]]'],
    ['Giá gói thầu (đồng)', '[[dt_tc]]'],
    ['Nguồn vốn', '[[nguon_von]]'],
    ['Hình thức lựa chọn nhà thầu', '[[kl_ht]]'],
    ['Phương thức lựa chọn nhà thầu', '[[kl_pt]]'],
    ['Thời gian tổ chức lựa chọn nhà thầu', '[[kl_tg_tc]]'],
    ['Thời gian bắt đầu tổ chức lựa chọn nhà thầu', '[[kl_bat_dau]]'],
    ['Loại hợp đồng', '[[hd_hinhthuc]]'],
    ['Thời gian thực hiện gói thầu', '[[kl_tg_goi]]'],
    ['Tùy chọn mua thêm', '[[kl_tuy_chon]]'],
  ]
  const head = ['STT', 'Nội dung', 'Kế hoạch'].map((of): Cell => ({ of, bold: true, align: 'center' }))
  // Positions count from 0, so the first row prints 1 and the eleventh 11. Each row has three
  // cells, to match the shares 8, 42 and 50 below.
  const lines = rows.map(([label, value], at) => [{ of: String(at + 1), align: 'center' } as Cell, label, value])
  return table([8, 42, 50], [head, ...lines], { grid: true, heads: 1 })
}

/**
 * kh_trong and kh_ps are two separate sections in planBasis, so the data has to set one of them:
 * with neither, the paper cites no ground for the purchase inside or outside the plan, and with
 * both it cites two. The same kh_ps brings in the paragraph on why the need arose, here and in
 * planDecision.
 */
export const planSubmission = [
  letterhead('ttdt', { so: '[[ttdt_so_in]]/TTr-[[pb_ma]]', phong: true }),
  title('TỜ TRÌNH', `Về việc ${direct},${about}`),
  addressees('Tổng Giám đốc [[cty_ten]]'),
  legalBases('can_cu_dau_thau'),
  legalBases('can_cu_chung'),
  ...planBasis,
  bodyText(
    'Các phòng chuyên môn kính trình Tổng Giám đốc xem xét, phê duyệt dự toán và kế hoạch lựa chọn nhà thầu với các nội dung sau:',
  ),
  heading('1. Nội dung mua sắm'),
  subject,
  each('kh_ps', bodyText('- Sự cần thiết, nguyên nhân phát sinh ngoài kế hoạch: [[ps_lydo]]', { after: 3 })),
  heading('2. Dự toán'),
  ...estimate,
  heading('3. Kế hoạch lựa chọn nhà thầu'),
  plan(),
  bodyText('Giải trình hình thức lựa chọn nhà thầu: [[ht_giai_trinh]]', { before: 4 }),
  heading('4. Kiến nghị'),
  bodyText('Kính đề nghị Tổng Giám đốc phê duyệt dự toán và kế hoạch lựa chọn nhà thầu nêu trên./.'),
  experts(),
].join('')

// ---- decisions: two articles of their own, and who carries them out

function decision(code: string, about_: string, grounds: string[], articles: string[]) {
  // Điều 3 is fixed here, so the articles passed in have to be Điều 1 and Điều 2. The code serves
  // twice: qddt yields the number [[qddt_so_in]] and, through letterhead, the parts of the day
  // such as [[qddt_dd]]. The underscore in about_ keeps the parameter from hiding the module's
  // about, which adds the package name to the same title.
  return [
    letterhead(code, { so: `[[${code}_so_in]]/QĐ-CSDV` }),
    title('QUYẾT ĐỊNH', `Về việc ${about_},${about}`),
    center('TỔNG GIÁM ĐỐC [[cty_hoa]]', { bold: true, after: 8 }),
    legalBasis(
      'Căn cứ Điều lệ tổ chức và hoạt động của Công ty được Đại hội đồng cổ đông thông qua ngày [[dieule_ngay]];',
    ),
    ...grounds,
    center('QUYẾT ĐỊNH:', { bold: true, before: 6, keep: true }),
    ...articles,
    bodyText(
      `**Điều 3.** Phòng [[pb_ten]], các phòng chuyên môn và các đơn vị có liên quan chịu trách nhiệm thi hành Quyết định này. Quyết định có hiệu lực kể từ ngày ký./.`,
    ),
    signedBy('[[tgd_ky]]', '[[tgd]]', 'Như Điều 3;', 'Ban Tổng Giám đốc;'),
  ].join('')
}
/**
 * Takes the code of the submission, not of the decision: ttkq gives [[ttkq_so_in]] and
 * [[ttkq_ngay]]. It ends in a full stop where the bases before it end in a semicolon, so it has to
 * come last among the grounds.
 */
const proposed = (code: string) =>
  legalBasis(`Xét Tờ trình số [[${code}_so_in]]/TTr-[[pb_ma]] ngày [[${code}_ngay]] của Phòng [[pb_ten]].`)

/**
 * Leaves out the three quotations that the submission shows, so six columns remain and the table
 * keeps its normal layout. The totals are the same placeholders as in the submission.
 */
export const estimateDecision = decision(
  'qddt',
  'phê duyệt dự toán mua sắm nhỏ lẻ',
  [legalBases('can_cu_chung'), proposed('ttdt')],
  [
    bodyText('**Điều 1.** Phê duyệt dự toán mua sắm với các nội dung sau:', { keep: true }),
    subject,
    goodsTable(['stt', 'ten', 'dvt', 'sl', 'gtb', 'ttdt'], estimateSums),
    bodyText('Giá dự toán: **[[dt_tc]] đồng** ~~(bằng chữ: [[Dt_chu]])~~.', { before: 4 }),
    bodyText(
      '**Điều 2.** Hình thức thực hiện: mua sắm nhỏ lẻ theo quy chế mua sắm hiện hành. Giao Phòng [[pb_ten]] tổ chức lựa chọn nhà cung cấp, trình Tổng Giám đốc phê duyệt kết quả.',
    ),
  ],
)

/**
 * Shares the code qddt with estimateDecision, so later papers cite [[qddt_so_in]] and
 * [[qddt_ngay]] on either route and differ just in the subject they quote.
 */
export const planDecision = decision(
  'qddt',
  direct,
  [legalBases('can_cu_dau_thau'), legalBases('can_cu_chung'), ...planBasis, proposed('ttdt')],
  [
    bodyText('**Điều 1.** Phê duyệt dự toán gói thầu “[[ten_goi]]”:', { keep: true }),
    goodsTable(['stt', 'ten', 'dvt', 'sl', 'gtb', 'ttdt'], estimateSums),
    bodyText('Giá dự toán: **[[dt_tc]] đồng** ~~(bằng chữ: [[Dt_chu]])~~.', { before: 4 }),
    each('kh_ps', bodyText('Lý do thực hiện ngoài kế hoạch: [[ps_lydo]]')),
    bodyText('**Điều 2.** Phê duyệt kế hoạch lựa chọn nhà thầu với các nội dung sau:', { keep: true }),
    plan(),
    bodyText('[[ht_giai_trinh]]', { before: 4 }),
  ],
)

// ---- the result

const result = (what: string) => [
  facts(
    ['Tên gói thầu', '[[Ten_goi]]'],
    [`${what} được đề nghị`, '**[[ncc_ten_thuong]]**'],
    ['Địa chỉ', '[[ncc_dc]]'],
    ['Mã số thuế', '[[ncc_mst]]'],
    ['Giá đề nghị (đã gồm thuế GTGT)', '**[[hd_gia]] đồng** ~~(bằng chữ: [[Hd_chu]])~~'],
    ['Loại hợp đồng', '[[hd_hinhthuc]]'],
    ['Thời gian thực hiện hợp đồng', '[[hd_tg]] ngày'],
  ),
  goodsTable(['stt', 'ten', 'dvt', 'sl', 'dg', 'tt'], contractSums),
]

/**
 * Cites the estimate's decision, the offer and the negotiation, so the data must already hold
 * their days. The word given to result becomes the label “Nhà cung cấp được đề nghị”.
 */
export const resultSubmission = [
  letterhead('ttkq', { so: '[[ttkq_so_in]]/TTr-[[pb_ma]]', phong: true }),
  title('TỜ TRÌNH', `Về việc phê duyệt kết quả mua sắm nhỏ lẻ,${about}`),
  addressees('Tổng Giám đốc [[cty_ten]]'),
  legalBases('can_cu_chung'),
  legalBasis(
    'Căn cứ Quyết định số [[qddt_so_in]]/QĐ-CSDV ngày [[qddt_ngay]] về việc phê duyệt dự toán mua sắm nhỏ lẻ;',
  ),
  legalBasis('Căn cứ đơn chào giá ngày [[cg_ngay]] và biên bản thương thảo, hoàn thiện hợp đồng ngày [[bbtt_ngay]].'),
  heading('1. Các báo giá đã nhận'),
  quotations(),
  heading('2. Kết quả lựa chọn'),
  ...result('Nhà cung cấp'),
  heading('3. Kiến nghị'),
  bodyText('Phòng [[pb_ten]] kính đề nghị Tổng Giám đốc phê duyệt kết quả nêu trên để ký kết hợp đồng./.'),
  submitted(),
].join('')

/**
 * The direct route deals with one contractor, so a paragraph on the request and the bid stands
 * where resultSubmission has its table of quotations. In result the word “ngày” is typed after
 * [[hd_tg]], so that value has to be a bare number.
 */
export const directResultSubmission = [
  letterhead('ttkq', { so: '[[ttkq_so_in]]/TTr-[[pb_ma]]', phong: true }),
  title('TỜ TRÌNH', `Về việc phê duyệt kết quả lựa chọn nhà thầu,${about}`),
  addressees('Tổng Giám đốc [[cty_ten]]'),
  legalBases('can_cu_dau_thau'),
  legalBases('can_cu_chung'),
  legalBasis(`Căn cứ Quyết định số [[qddt_so_in]]/QĐ-CSDV ngày [[qddt_ngay]] về việc ${direct};`),
  legalBasis(
    'Căn cứ báo giá dự thầu ngày [[cg_ngay]] và biên bản thương thảo, hoàn thiện hợp đồng ngày [[bbtt_ngay]].',
  ),
  heading('1. Quá trình tổ chức lựa chọn nhà thầu'),
  bodyText(
    'Bên mời thầu đã gửi yêu cầu báo giá dự thầu số [[yc_so_in]]/CSDV-[[pb_ma]] ngày [[yc_ngay]] đến [[ncc_ten_thuong]] theo hình thức [[kl_ht]]; nhà thầu đã nộp báo giá đúng hạn và hai bên đã thương thảo, hoàn thiện hợp đồng.',
  ),
  heading('2. Kết quả lựa chọn nhà thầu'),
  ...result('Nhà thầu'),
  heading('3. Kiến nghị'),
  bodyText(
    'Bên mời thầu kính đề nghị Tổng Giám đốc phê duyệt kết quả lựa chọn nhà thầu nêu trên để ký kết hợp đồng./.',
  ),
  submitted(),
].join('')

/**
 * Returns the two articles that decision expects before its own third. The first argument
 * completes the sentence of Điều 1 and the second labels the chosen firm, which lets both routes
 * share one text.
 */
const resultArticles = (what: string, name: string) => [
  bodyText(`**Điều 1.** Phê duyệt kết quả ${what} gói thầu “[[ten_goi]]” với các nội dung sau:`, { keep: true }),
  facts(
    [name, '**[[ncc_ten_thuong]]**'],
    ['Địa chỉ', '[[ncc_dc]]'],
    ['Giá hợp đồng (đã gồm thuế GTGT)', '**[[hd_gia]] đồng** ~~(bằng chữ: [[Hd_chu]])~~'],
    ['Loại hợp đồng', '[[hd_hinhthuc]]'],
    ['Thời gian thực hiện hợp đồng', '[[hd_tg]] ngày'],
    ['Nguồn vốn', '[[nguon_von]]'],
  ),
  bodyText(
    '**Điều 2.** Giao Phòng [[pb_ten]] thông báo kết quả, hoàn thiện hợp đồng để trình ký và theo dõi việc thực hiện theo đúng quy định.',
  ),
]

/**
 * Cites the estimate's decision in the words of that decision's own title, so the two texts have
 * to change together.
 */
export const resultDecision = decision(
  'qdkq',
  'phê duyệt kết quả mua sắm nhỏ lẻ',
  [
    legalBases('can_cu_chung'),
    legalBasis(
      'Căn cứ Quyết định số [[qddt_so_in]]/QĐ-CSDV ngày [[qddt_ngay]] về việc phê duyệt dự toán mua sắm nhỏ lẻ;',
    ),
    proposed('ttkq'),
  ],
  resultArticles('mua sắm nhỏ lẻ', 'Nhà cung cấp'),
)

/**
 * Uses the code qdkq like resultDecision, so contract can cite [[qdkq_so_in]] whichever route was
 * taken.
 */
export const directResultDecision = decision(
  'qdkq',
  'phê duyệt kết quả lựa chọn nhà thầu',
  [
    legalBases('can_cu_dau_thau'),
    legalBases('can_cu_chung'),
    legalBasis(`Căn cứ Quyết định số [[qddt_so_in]]/QĐ-CSDV ngày [[qddt_ngay]] về việc ${direct};`),
    proposed('ttkq'),
  ],
  resultArticles('lựa chọn nhà thầu', 'Nhà thầu trúng thầu'),
)
