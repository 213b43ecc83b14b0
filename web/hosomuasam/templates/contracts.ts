// Papers between the company and its contractor.
import {
  legalBases,
  legalBasis,
  signatureBox,
  contractSums,
  facts,
  goodsTable,
  heading,
  nationalHead,
  partyA,
  partyB,
  signatureRows,
  signatures,
  title,
  addressees,
} from './parts.ts'
import { center, each, paragraph, bodyText } from './word.ts'

// ---- negotiation

const negotiation = (paper: string, decided: string) =>
  [
    nationalHead(),
    title('BIÊN BẢN THƯƠNG THẢO, HOÀN THIỆN HỢP ĐỒNG', 'Gói thầu: [[ten_goi]]'),
    legalBasis(`Căn cứ Quyết định số [[qddt_so_in]]/QĐ-CSDV ngày [[qddt_ngay]] về việc ${decided};`),
    legalBasis(`Căn cứ ${paper} ngày [[cg_ngay]] của [[ncc_ten_thuong]].`),
    bodyText(
      'Hôm nay, vào lúc [[bbtt_gio]] ngày [[bbtt_dd]] tháng [[bbtt_mm]] năm [[bbtt_yyyy]], tại [[cty_ten]], chúng tôi gồm:',
    ),
    heading('BÊN A (BÊN MUA): [[cty_hoa]]'),
    each('tham_gia', bodyText('- [[ten]]\tChức vụ: [[cv]]', { after: 3 })),
    heading('BÊN B (BÊN BÁN): [[ncc_ten]]'),
    bodyText('- [[ncc_dai_dien]]\tChức vụ: [[ncc_cv]]', { after: 3 }),
    bodyText('Hai bên đã thương thảo và thống nhất các nội dung sau:', { before: 4 }),
    heading('1. Phạm vi cung cấp và giá hợp đồng'),
    goodsTable(['stt', 'ten', 'dvt', 'sl', 'dg', 'tt'], contractSums),
    bodyText('Bằng chữ: ~~[[Hd_chu]].~~', { before: 4 }),
    heading('2. Các điều khoản khác'),
    bodyText('- Loại hợp đồng: [[hd_hinhthuc]]. Thời gian thực hiện: [[hd_tg]] ngày kể từ ngày hợp đồng có hiệu lực.'),
    bodyText('- Địa điểm giao hàng, thực hiện: [[dia_diem]]. Bảo hành: [[hd_bh_thang]] tháng.'),
    bodyText('- Thanh toán: [[tien_do]]'),
    each('dot', bodyText('+ [[cau]]')),
    bodyText('- Các nội dung còn lại theo dự thảo hợp đồng hai bên đã xem xét.'),
    bodyText('Biên bản được lập xong lúc [[bbtt_gio_kt]] cùng ngày, các bên đọc lại, thống nhất và cùng ký tên./.'),
    signatureRows('ky_tt'),
  ].join('')

/**
 * The first argument fits into “Căn cứ … ngày [[cg_ngay]]”, so it is a lower-case noun; the second
 * follows “về việc” and repeats the subject of estimateDecision in approvals.ts, which is the
 * decision cited under [[qddt_so_in]]. If that title changes, this phrase must change too, or the
 * minutes will quote a decision under a wrong name. The call runs while the module loads, so
 * negotiation has to stand above it.
 */
export const negotiationMinutes = negotiation('đơn chào giá', 'phê duyệt dự toán mua sắm nhỏ lẻ')
/**
 * Same minutes for the direct route: the paper is a bid and the decision is planDecision. Both
 * versions read the same placeholders, [[cg_ngay]] for the firm's paper and [[qddt_so_in]] for the
 * decision, so the data needs no separate fields for this route. The second argument equals the
 * constant direct in approvals.ts but is typed again here, so the two have to be edited together.
 */
export const directNegotiationMinutes = negotiation(
  'báo giá dự thầu',
  'phê duyệt dự toán và kế hoạch lựa chọn nhà thầu',
)

// ---- the contract

const bothSign = signatures(
  signatureBox('ĐẠI DIỆN BÊN A\n[[tgd_ky]]', '[[tgd]]'),
  signatureBox('ĐẠI DIỆN BÊN B\n[[ncc_cv_hoa]]', '[[ncc_dd]]'),
)

/**
 * Shared by draftContract and contract, so what the parties see in the draft is word for word what
 * they sign, and an edit here changes both. It ends with the signatures, which is why both papers
 * spread it last; anything placed after it would land below them. The price in Điều 1 is the
 * [[hd_gia]] of the table's bottom row. Units are typed after the placeholders, so [[hd_tg]],
 * [[hd_tt_han]] and [[hd_bh_thang]] have to be bare numbers. The count of copies is fixed text
 * too: 04 in all, 02 for each side.
 */
const terms = [
  heading('Điều 1. Hàng hóa, dịch vụ và giá hợp đồng'),
  bodyText('Bên B cung cấp cho Bên A hàng hóa, dịch vụ của gói thầu “[[ten_goi]]” theo bảng sau:'),
  goodsTable(['stt', 'ten', 'dvt', 'sl', 'dg', 'tt'], contractSums),
  bodyText(
    'Giá hợp đồng: **[[hd_gia]] đồng** ~~(bằng chữ: [[Hd_chu]])~~, đã gồm thuế GTGT và các chi phí vận chuyển, lắp đặt, bàn giao. Loại hợp đồng: [[hd_hinhthuc]].',
    { before: 4 },
  ),
  heading('Điều 2. Chất lượng hàng hóa'),
  bodyText(
    'Hàng hóa mới 100%, đúng chủng loại, quy cách và yêu cầu kỹ thuật hai bên đã thống nhất, có chứng từ chứng minh nguồn gốc, xuất xứ.',
  ),
  heading('Điều 3. Thời gian, địa điểm thực hiện'),
  bodyText('- Thời gian thực hiện: [[hd_tg]] ngày kể từ ngày hợp đồng có hiệu lực.'),
  bodyText('- Địa điểm giao hàng, lắp đặt: [[dia_diem]].'),
  heading('Điều 4. Thanh toán'),
  bodyText('[[tien_do]]'),
  each('dot', bodyText('- [[cau]]')),
  bodyText(
    'Thời hạn thanh toán: trong vòng [[hd_tt_han]] ngày kể từ ngày hai bên ký biên bản nghiệm thu và Bên B giao đủ hóa đơn, chứng từ hợp lệ. Hình thức: chuyển khoản vào tài khoản của Bên B.',
  ),
  heading('Điều 5. Nghiệm thu và bảo hành'),
  bodyText(
    '- Hai bên cùng đơn vị sử dụng nghiệm thu và lập biên bản khi Bên B giao đủ hàng hóa, hoàn thành công việc.',
  ),
  bodyText(
    '- Thời hạn bảo hành: [[hd_bh_thang]] tháng kể từ ngày ký biên bản nghiệm thu. Bên B khắc phục hư hỏng do lỗi của nhà sản xuất hoặc do lắp đặt bằng chi phí của mình.',
  ),
  heading('Điều 6. Trách nhiệm của hai bên'),
  bodyText('- Bên A bố trí mặt bằng, cử người phối hợp, nghiệm thu và thanh toán đúng hạn.'),
  bodyText(
    '- Bên B giao hàng, thực hiện công việc đúng số lượng, chất lượng, thời hạn; bảo đảm an toàn lao động, phòng cháy chữa cháy, vệ sinh môi trường trong khi thực hiện.',
  ),
  heading('Điều 7. Phạt vi phạm và giải quyết tranh chấp'),
  bodyText(
    '- Bên nào vi phạm hợp đồng thì chịu phạt tối đa 8% giá trị phần nghĩa vụ bị vi phạm và bồi thường thiệt hại theo quy định của pháp luật.',
  ),
  bodyText(
    '- Tranh chấp được giải quyết trước hết bằng thương lượng; không thương lượng được thì đưa ra Tòa án có thẩm quyền tại nơi Bên A đặt trụ sở.',
  ),
  heading('Điều 8. Điều khoản chung'),
  bodyText(
    'Hợp đồng có hiệu lực kể từ ngày ký, được lập thành 04 bản có giá trị pháp lý như nhau, mỗi bên giữ 02 bản./.',
  ),
  bothSign,
]

/**
 * Number and day are dotted blanks to be filled in by hand, and the bases name neither the
 * result's decision nor the minutes, so the draft can be printed before those exist; in index.ts
 * its key is 08, ahead of the minutes at 09 and the decision at 11. The terms do use the price,
 * the duration, the payment stages and the warranty, so the data must hold these by the time the
 * draft is made.
 */
export const draftContract = [
  paragraph('**DỰ THẢO**', { align: 'right', after: 4 }),
  nationalHead(),
  title('HỢP ĐỒNG MUA BÁN'),
  center('Số: ……/HĐ-CSDV'),
  center('Gói thầu: [[ten_goi]]', { bold: true }),
  legalBases('can_cu_hop_dong'),
  legalBasis('Căn cứ nhu cầu và khả năng của hai bên.'),
  bodyText('Hôm nay, ngày …… tháng …… năm ………, tại [[cty_ten]], chúng tôi gồm:'),
  partyA(),
  partyB(),
  bodyText('Hai bên thống nhất ký kết hợp đồng với các điều khoản sau:', { before: 4 }),
  ...terms,
].join('')

/**
 * Unlike the draft, it cites the decision on the result and the minutes, so [[qdkq_so_in]],
 * [[qdkq_ngay]] and [[bbtt_ngay]] have to be filled first. The bases end in semicolons and the
 * last one in a full stop, so a new basis belongs above the line on the minutes. The day is
 * printed here from [[hd_dd]], [[hd_mm]] and [[hd_yyyy]], while extension and advance cite it as
 * [[hd_ngay]]; both forms must give the same day.
 */
export const contract = [
  nationalHead(),
  title('HỢP ĐỒNG MUA BÁN'),
  center('Số: [[hd_so_in]]/HĐ-CSDV'),
  center('Gói thầu: [[ten_goi]]', { bold: true }),
  legalBases('can_cu_hop_dong'),
  legalBasis(
    'Căn cứ Quyết định số [[qdkq_so_in]]/QĐ-CSDV ngày [[qdkq_ngay]] của Tổng Giám đốc [[cty_ten]] về việc phê duyệt kết quả lựa chọn nhà thầu gói thầu “[[ten_goi]]”;',
  ),
  legalBasis('Căn cứ biên bản thương thảo, hoàn thiện hợp đồng ngày [[bbtt_ngay]].'),
  bodyText('Hôm nay, ngày [[hd_dd]] tháng [[hd_mm]] năm [[hd_yyyy]], tại [[cty_ten]], chúng tôi gồm:'),
  partyA(),
  partyB(),
  bodyText('Hai bên thống nhất ký kết hợp đồng với các điều khoản sau:', { before: 4 }),
  ...terms,
].join('')

/**
 * [[pl_tg]] is the new total, not the days added, since both figures count from the day the
 * contract takes effect: 30 days prolonged by 15 needs 45 here. [[hd_tg]] must still hold the
 * original duration when this is printed; overwriting it with the new one would make the paper
 * change 45 days into 45. The terms are not repeated, because Điều 2 leaves the others unchanged.
 * The contract is identified by [[hd_so_in]] and [[hd_ngay]], so both must match the signed paper.
 */
export const extension = [
  nationalHead(),
  title('PHỤ LỤC HỢP ĐỒNG', 'Về việc kéo dài thời gian thực hiện hợp đồng'),
  center('Số: [[pl_so_in]]/PLHĐ-CSDV'),
  legalBasis(
    'Căn cứ Hợp đồng số [[hd_so_in]]/HĐ-CSDV ngày [[hd_ngay]] giữa [[cty_ten]] và [[ncc_ten_thuong]] về gói thầu “[[ten_goi]]”;',
  ),
  legalBasis('Căn cứ tình hình thực hiện hợp đồng và thỏa thuận của hai bên.'),
  bodyText('Hôm nay, ngày [[pl_dd]] tháng [[pl_mm]] năm [[pl_yyyy]], tại [[cty_ten]], chúng tôi gồm:'),
  partyA(),
  partyB(),
  bodyText('Hai bên thống nhất ký phụ lục hợp đồng với các nội dung sau:', { before: 4 }),
  bodyText(
    '**Điều 1.** Điều chỉnh thời gian thực hiện hợp đồng từ [[hd_tg]] ngày thành **[[pl_tg]] ngày** kể từ ngày hợp đồng có hiệu lực.',
  ),
  bodyText('Lý do: [[pl_lydo]]'),
  bodyText('**Điều 2.** Các điều khoản khác của hợp đồng không thay đổi.'),
  bodyText(
    '**Điều 3.** Phụ lục này là bộ phận không tách rời của hợp đồng, có hiệu lực kể từ ngày ký, được lập thành 04 bản có giá trị pháp lý như nhau, mỗi bên giữ 02 bản./.',
  ),
  bothSign,
].join('')

// ---- acceptance and advance

export const acceptance = [
  nationalHead(),
  title('BIÊN BẢN NGHIỆM THU', 'Gói thầu: [[ten_goi]]'),
  each('nt_can_cu', legalBasis('Căn cứ [[cau]]')),
  bodyText(
    'Hôm nay, vào lúc [[nt_gio_bd]] ngày [[nt_dd]] tháng [[nt_mm]] năm [[nt_yyyy]], tại [[dia_diem]], chúng tôi gồm:',
  ),
  heading('BÊN A (BÊN MUA): [[cty_hoa]]'),
  each('tham_gia', bodyText('- [[ten]]\tChức vụ: [[cv]]', { after: 3 })),
  each('su_dung', bodyText('- [[ten]]\tChức vụ: [[cv]] (đơn vị sử dụng: [[dv]])', { after: 3 })),
  heading('BÊN B (BÊN BÁN): [[ncc_ten]]'),
  bodyText('- [[ncc_dai_dien]]\tChức vụ: [[ncc_cv]]', { after: 3 }),
  heading('1. Nội dung nghiệm thu'),
  bodyText('[[nt_noidung]]'),
  goodsTable(['stt', 'ten', 'dvt', 'sl', 'ghi_chu']),
  heading('2. Chất lượng'),
  bodyText('[[nt_chatluong]]'),
  heading('3. Ý kiến của đơn vị sử dụng'),
  bodyText('[[nt_ykien]]'),
  heading('4. Kết luận'),
  bodyText('[[nt_ketluan]]'),
  bodyText('Biên bản được lập xong lúc [[nt_gio_kt]] cùng ngày, các bên đọc lại, thống nhất và cùng ký tên./.'),
  signatureRows('ky_hang'),
].join('')

/** Prepared for the contractor. */
export const advance = [
  nationalHead('………, ngày [[tu_dd]] tháng [[tu_mm]] năm [[tu_yyyy]]'),
  title('GIẤY ĐỀ NGHỊ TẠM ỨNG', 'Gói thầu: [[ten_goi]]'),
  addressees('[[cty_ten]]'),
  bodyText(
    'Căn cứ Hợp đồng số [[hd_so_in]]/HĐ-CSDV ngày [[hd_ngay]] giữa [[cty_ten]] và [[ncc_ten_thuong]] về gói thầu “[[ten_goi]]”, chúng tôi đề nghị Quý Công ty tạm ứng đợt [[tu_dot]] như sau:',
  ),
  facts(
    ['Giá hợp đồng', '[[hd_gia]] đồng'],
    ['Tỷ lệ tạm ứng', '[[tu_pct]]% giá trị hợp đồng'],
    ['Số tiền đề nghị tạm ứng', '**[[tu_tien]] đồng** ~~(bằng chữ: [[Tu_chu]])~~'],
    ['Đơn vị thụ hưởng', '[[ncc_ten_thuong]]'],
    ['Số tài khoản', '[[ncc_tk]] tại [[ncc_nh]]'],
  ),
  bodyText(
    'Kính đề nghị Quý Công ty xem xét, chuyển tiền để chúng tôi thực hiện hợp đồng đúng tiến độ. Trân trọng cảm ơn./.',
    { before: 4 },
  ),
  signatures(signatureBox('', ''), signatureBox('ĐẠI DIỆN BÊN B\n[[ncc_cv_hoa]]', '[[ncc_dd]]')),
].join('')
