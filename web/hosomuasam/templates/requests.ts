// Papers that open a package and ask firms for their prices.
import {
  signatureBox,
  contractSums,
  facts,
  goodsTable,
  heading,
  letterhead,
  nationalHead,
  signatures,
  signedBy,
  title,
  addressees,
} from './parts.ts'
import { each, paragraph, bodyText, unless } from './word.ts'

/**
 * The finished text of one paper: each helper gives a piece of Word XML and the tags in it stay to
 * be filled later. Both signature rows are in the template, one between `#co_pb` and `/co_pb`, the
 * other between `^co_pb` and `/co_pb`, so filling leaves three boxes or two. A change to the
 * `[[tgd]]` or `[[pb_tp]]` box has to be made in both. The sentence before them ends with "./.",
 * by which `paragraph` keeps it with what follows.
 */
export const request = [
  letterhead('dn', { phong: true }),
  title('GIẤY ĐỀ NGHỊ', 'Về việc [[ten_goi]]'),
  addressees('Ban Tổng Giám đốc [[cty_ten]]'),
  bodyText('[[dn_lydo]]'),
  goodsTable(['stt', 'ten', 'dvt', 'sl', 'ghi_chu']),
  facts(
    ['Địa điểm thực hiện', '[[dia_diem]]'],
    ['Thời gian thực hiện', '[[thoi_gian_th]]'],
    ['Nguồn vốn', '[[nguon_von]]'],
  ),
  bodyText('Kính đề nghị Ban Tổng Giám đốc xem xét, phê duyệt để Phòng [[pb_ten]] triển khai thực hiện./.', {
    before: 4,
  }),
  each(
    'co_pb',
    signatures(
      signatureBox('[[tgd_ky]]', '[[tgd]]', '(Duyệt)'),
      signatureBox('[[khvt_cot]]', '[[khvt_cot_tp]]'),
      signatureBox('[[pb_cv_hoa]]', '[[pb_tp]]'),
    ),
  ),
  unless(
    'co_pb',
    signatures(signatureBox('[[tgd_ky]]', '[[tgd]]', '(Duyệt)'), signatureBox('[[pb_cv_hoa]]', '[[pb_tp]]')),
  ),
].join('')

/**
 * Left as an array, for `invitation` and `askForOffer` to spread among their own pieces; a change
 * here reaches the invitation and both requests. Without the spread, the outer `join('')` would
 * turn the inner array into text with a comma between its two paragraphs, and that comma would
 * stand in the XML outside of any paragraph.
 */
const quoteTerms = [
  bodyText(
    '- Đơn giá chào bằng đồng Việt Nam, ghi rõ thuế suất thuế GTGT; đã gồm chi phí vận chuyển, lắp đặt, bàn giao.',
  ),
  bodyText('- Nơi giao hàng, thực hiện: [[dia_diem]].'),
]

/**
 * Goes to firms not yet known, so it holds no `ncc_` tag, and its goods table asks with `yc` and
 * has no price columns. The numbers of the headings are plain text: a section put in between means
 * renumbering by hand. `[[tm_hieuluc]]` comes back in `offer`, so the validity asked for here and
 * the one offered there are the same number of days.
 */
export const invitation = [
  letterhead('tm', { about: 'mời báo giá' }),
  title('THƯ MỜI BÁO GIÁ'),
  addressees('Quý đơn vị cung cấp hàng hóa, dịch vụ'),
  bodyText(
    '[[cty_ten]] có nhu cầu [[ten_goi]] (giấy đề nghị ngày [[dn_ngay]]). Công ty trân trọng kính mời Quý đơn vị quan tâm, có đủ năng lực gửi báo giá theo các nội dung sau:',
  ),
  heading('1. Danh mục hàng hóa, dịch vụ'),
  goodsTable(['stt', 'ten', 'yc', 'dvt', 'sl']),
  heading('2. Yêu cầu đối với báo giá'),
  ...quoteTerms,
  bodyText('- Báo giá có hiệu lực tối thiểu [[tm_hieuluc]] ngày, có chữ ký của người đại diện và đóng dấu của đơn vị.'),
  heading('3. Thời hạn và nơi nhận báo giá'),
  bodyText('- Thời hạn nhận báo giá: trước [[tm_han_gio]] ngày [[tm_han]].'),
  bodyText('- Nơi nhận: [[cty_ten]], địa chỉ: [[cty_dc]]; điện thoại: [[tm_dt]]; email: [[tm_email]].'),
  bodyText('Rất mong nhận được sự quan tâm, hợp tác của Quý đơn vị./.'),
  signedBy('[[tgd_ky]]', '[[tgd]]', 'Như trên;'),
].join('')

/** To the firm that was chosen from the quotations. */
const askForOffer = (what: string) => [
  goodsTable(['stt', 'ten', 'yc', 'dvt', 'sl']),
  heading('Yêu cầu chung'),
  ...quoteTerms,
  bodyText(
    '- Thời gian thực hiện hợp đồng: [[hd_tg]] ngày; loại hợp đồng: [[hd_hinhthuc]]; bảo hành: [[hd_bh_thang]] tháng.',
  ),
  bodyText(
    `- Đề nghị Quý Công ty gửi ${what} về [[cty_ten]], địa chỉ: [[cty_dc]], email: [[tm_email]], trước ngày [[yc_han]].`,
  ),
  bodyText('Trân trọng./.'),
]

/**
 * The words given to `askForOffer` name the paper wanted back, and `priceOffer` carries them as
 * its title; that one in turn cites the `about` of this letter. Whoever rewords one of the two has
 * to reword the other.
 */
export const purchaseRequest = [
  letterhead('yc', { about: 'yêu cầu mua sắm hàng hóa' }),
  title('YÊU CẦU MUA SẮM HÀNG HÓA'),
  addressees('[[ncc_ten_thuong]]'),
  bodyText(
    'Căn cứ Quyết định số [[qddt_so_in]]/QĐ-CSDV ngày [[qddt_ngay]] về việc phê duyệt dự toán mua sắm, [[cty_ten]] đề nghị Quý Công ty chào giá gói thầu “[[ten_goi]]” với các yêu cầu sau:',
  ),
  ...askForOffer('đơn chào giá'),
  signedBy('[[tgd_ky]]', '[[tgd]]', 'Như trên;'),
].join('')

/**
 * Shares the kind `yc` with `purchaseRequest` but hands `letterhead` a number of its own, with
 * `[[pb_ma]]` in it. There is no `title` here, so `about` is what names the subject at the top.
 * The terms are those of `purchaseRequest`, except for the name of the paper to be sent.
 */
export const bidRequest = [
  letterhead('yc', { so: '[[yc_so_in]]/CSDV-[[pb_ma]]', about: 'yêu cầu báo giá dự thầu' }),
  addressees('[[ncc_ten_thuong]]'),
  bodyText(
    'Căn cứ Quyết định số [[qddt_so_in]]/QĐ-CSDV ngày [[qddt_ngay]] về việc phê duyệt dự toán và kế hoạch lựa chọn nhà thầu, [[cty_ten]] mời Quý Công ty báo giá dự thầu gói thầu “[[ten_goi]]” theo hình thức [[kl_ht]], với các yêu cầu sau:',
  ),
  ...askForOffer('báo giá dự thầu'),
  signedBy('[[tgd_ky]]', '[[tgd]]', 'Như trên;'),
].join('')

/** Prepared for the contractor, who puts his prices in and signs. */
const offer = (name: string, letter: string) =>
  [
    nationalHead('………, ngày [[cg_dd]] tháng [[cg_mm]] năm [[cg_yyyy]]'),
    paragraph('**[[ncc_ten]]**', { align: 'left', after: 0 }),
    paragraph('Địa chỉ: [[ncc_dc]]', { align: 'left', after: 0 }),
    paragraph('Mã số thuế: [[ncc_mst]]\tĐiện thoại: [[ncc_dt]]', { align: 'left' }),
    title(name, 'Gói thầu: [[ten_goi]]'),
    addressees('[[cty_ten]]'),
    bodyText(
      `Sau khi nghiên cứu ${letter} ngày [[yc_ngay]] của Quý Công ty, chúng tôi xin chào giá gói thầu nêu trên như sau:`,
    ),
    goodsTable(['stt', 'ten', 'dvt', 'sl', 'dg', 'tt'], contractSums),
    bodyText('Bằng chữ: ~~[[Hd_chu]].~~', { before: 4 }),
    bodyText('- Giá trên đã gồm thuế GTGT và mọi chi phí vận chuyển, lắp đặt, bàn giao tại [[dia_diem]].'),
    bodyText('- Thời gian thực hiện: [[hd_tg]] ngày kể từ ngày hợp đồng có hiệu lực. Bảo hành: [[hd_bh_thang]] tháng.'),
    bodyText('- Hiệu lực của chào giá: [[tm_hieuluc]] ngày kể từ ngày ký.'),
    bodyText(
      'Chúng tôi cam kết hàng hóa, dịch vụ đúng yêu cầu của Quý Công ty và chịu trách nhiệm về các nội dung đã chào./.',
    ),
    signatures(signatureBox('', ''), signatureBox('ĐẠI DIỆN NHÀ THẦU\n[[ncc_cv_hoa]]', '[[ncc_dd]]')),
  ].join('')

/**
 * The second argument lands in the sentence "Sau khi nghiên cứu … ngày [[yc_ngay]]" and so repeats
 * the `about` of `purchaseRequest`. The tab between tax number and telephone makes `paragraph` set
 * a stop at 82 mm, which is 4649 twips. In the line for the sum in words only the part between
 * `~~` turns italic.
 */
export const priceOffer = offer('ĐƠN CHÀO GIÁ', 'yêu cầu mua sắm hàng hóa')
/**
 * Differs from `priceOffer` in its title and in the letter it cites; tags, table and terms are the
 * same, so a change in `offer` alters both papers.
 */
export const bidOffer = offer('BÁO GIÁ DỰ THẦU', 'yêu cầu báo giá dự thầu')

/**
 * Belongs to the way through `bidRequest` and `bidOffer`: it rests on the "báo giá dự thầu" of
 * `[[cg_ngay]]`, a name that `purchaseRequest` does not use. "Trân trọng./." stands in the same
 * paragraph as the request for proof of authority, so the whole paragraph is kept with what
 * `signedBy` writes.
 */
export const negotiationLetter = [
  letterhead('tmtt', { so: '[[tmtt_so_in]]/CSDV-[[pb_ma]]', about: 'mời thương thảo hợp đồng' }),
  addressees('[[ncc_ten_thuong]]'),
  bodyText(
    'Căn cứ báo giá dự thầu ngày [[cg_ngay]] của Quý Công ty cho gói thầu “[[ten_goi]]”, [[cty_ten]] trân trọng mời đại diện có thẩm quyền của Quý Công ty đến thương thảo, hoàn thiện hợp đồng:',
  ),
  bodyText('- Thời gian: [[bbtt_gio]], ngày [[bbtt_ngay]].'),
  bodyText('- Địa điểm: [[cty_ten]], [[cty_dc]].'),
  bodyText(
    '- Nội dung: phạm vi cung cấp, giá hợp đồng, thời gian thực hiện, thanh toán, bảo hành và các điều khoản của dự thảo hợp đồng.',
  ),
  bodyText('Đề nghị Quý Công ty mang theo giấy tờ chứng minh thẩm quyền của người ký hợp đồng. Trân trọng./.'),
  signedBy('[[tgd_ky]]', '[[tgd]]', 'Như trên;'),
].join('')
