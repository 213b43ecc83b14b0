// Well-known laws for a new register: numbers, titles and dates. Their texts are taken from the legal library.
import type { LegalDocument } from '#records/legal-documents'

/**
 * Builds a full record so that each entry below names only what differs. The six leading arguments
 * are all strings, so the compiler won't notice if two are swapped: the date of issue comes before
 * the effective date, both as year-month-day. `more` is spread last and therefore overrides the
 * defaults, such as 'active' or the empty keywords. The empty `relatedDocs` is created anew in
 * each call, so records do not share one array.
 */
const law = (
  type: string,
  number: string,
  title: string,
  issuedBy: string,
  issuedDate: string,
  effectiveDate: string,
  more: LegalDocument = {},
): LegalDocument => ({
  type,
  number,
  title,
  issuedBy,
  issuedDate,
  effectiveDate,
  status: 'active',
  summary: '',
  keywords: '',
  fullTextUrl: '',
  fullText: '',
  relatedDocs: [],
  ...more,
})
/**
 * Stored as the issuer's name in the records, so a change here changes the data and not just a
 * label.
 */
const NA = 'Quốc hội'
const GOV = 'Chính phủ'

/**
 * The laws refer to each other by number, and each number named in `amendedBy`, `replacedBy` or
 * `relatedDocs` has its own entry here; keep that when adding or removing one. A replaced law
 * needs three fields together: status, successor and end date. The end is the day the successor
 * takes effect: 43/2013/QH13 ends on 2024-01-01, when 22/2023/QH15 begins. `readonly` protects the
 * array, not the objects in it.
 */
export const SAMPLE_LAWS: readonly LegalDocument[] = [
  law('boluat', '91/2015/QH13', 'Bộ luật Dân sự', NA, '2015-11-24', '2017-01-01', {
    keywords: 'dân sự, hợp đồng, nghĩa vụ',
  }),
  law('boluat', '45/2019/QH14', 'Bộ luật Lao động', NA, '2019-11-20', '2021-01-01', {
    keywords: 'lao động, hợp đồng, thời giờ làm việc',
  }),
  law(
    'nghidinh',
    '145/2020/NĐ-CP',
    'Nghị định quy định chi tiết và hướng dẫn thi hành một số điều của Bộ luật Lao động về điều kiện lao động và quan hệ lao động',
    GOV,
    '2020-12-14',
    '2021-02-01',
    {
      keywords: 'lao động',
      relatedDocs: [{ relation: 'huongdan', number: '45/2019/QH14', title: 'Bộ luật Lao động' }],
    },
  ),
  law('luat', '84/2015/QH13', 'Luật An toàn, vệ sinh lao động', NA, '2015-06-25', '2016-07-01', {
    keywords: 'an toàn, vệ sinh lao động',
  }),
  law('luat', '59/2020/QH14', 'Luật Doanh nghiệp', NA, '2020-06-17', '2021-01-01', {
    keywords: 'doanh nghiệp',
    amendedBy: '76/2025/QH15',
  }),
  law(
    'luat',
    '76/2025/QH15',
    'Luật sửa đổi, bổ sung một số điều của Luật Doanh nghiệp',
    NA,
    '2025-06-17',
    '2025-07-01',
    {
      keywords: 'doanh nghiệp',
    },
  ),
  law('luat', '43/2013/QH13', 'Luật Đấu thầu (2013)', NA, '2013-11-26', '2014-07-01', {
    keywords: 'đấu thầu, mua sắm',
    status: 'replaced',
    replacedBy: '22/2023/QH15',
    expiredDate: '2024-01-01',
  }),
  law('luat', '22/2023/QH15', 'Luật Đấu thầu', NA, '2023-06-23', '2024-01-01', { keywords: 'đấu thầu, mua sắm' }),
  law('luat', '45/2013/QH13', 'Luật Đất đai (2013)', NA, '2013-11-29', '2014-07-01', {
    keywords: 'đất đai',
    status: 'replaced',
    replacedBy: '31/2024/QH15',
    expiredDate: '2024-08-01',
  }),
  law('luat', '31/2024/QH15', 'Luật Đất đai', NA, '2024-01-18', '2024-08-01', { keywords: 'đất đai' }),
  law('luat', '16/2017/QH14', 'Luật Lâm nghiệp', NA, '2017-11-15', '2019-01-01', { keywords: 'rừng, lâm nghiệp' }),
  law('luat', '72/2020/QH14', 'Luật Bảo vệ môi trường', NA, '2020-11-17', '2022-01-01', {
    keywords: 'môi trường, chất thải',
  }),
  law(
    'nghidinh',
    '08/2022/NĐ-CP',
    'Nghị định quy định chi tiết một số điều của Luật Bảo vệ môi trường',
    GOV,
    '2022-01-10',
    '2022-01-10',
    {
      keywords: 'môi trường',
      amendedBy: '05/2025/NĐ-CP',
      relatedDocs: [{ relation: 'huongdan', number: '72/2020/QH14', title: 'Luật Bảo vệ môi trường' }],
    },
  ),
  law(
    'nghidinh',
    '05/2025/NĐ-CP',
    'Nghị định sửa đổi, bổ sung một số điều của Nghị định số 08/2022/NĐ-CP',
    GOV,
    '2025-01-06',
    '2025-01-06',
    {
      keywords: 'môi trường',
    },
  ),
  law('nghidinh', '30/2020/NĐ-CP', 'Nghị định về công tác văn thư', GOV, '2020-03-05', '2020-03-05', {
    keywords: 'văn thư, thể thức văn bản',
  }),
]
