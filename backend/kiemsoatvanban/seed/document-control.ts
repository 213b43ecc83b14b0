// A few laws and rules of the sample company, and one of its documents that was checked against them.
import { type Analysis, ASSESSMENT_CASES, DOCUMENT_ANALYSES, type Round, ROUNDS } from '#records/assessments'
import { DOCUMENT_REVISIONS, type DocumentRevision, REVISION_CONTENT } from '#records/document-revisions'
import { INTERNAL_DOCUMENTS, type InternalDocument } from '#records/internal-documents'
import { LEGAL_DOCUMENTS, type LegalDocument } from '#records/legal-documents'
import { addDays, instantOf, today } from '#utils/dates'
import { accounts, type SampleRecords } from '#backend/seed/index'

/**
 * Builds the sample records as one map from store path to content, which sample() puts together
 * from the constants. One analysis is the source for the rest: its score, summary and finding flow
 * into the round, the case and the revision, and two texts show the same sentence before and after
 * the edit. Laws refer to each other by number, not by key, so a changed number has to be changed
 * wherever it is quoted. The laws' dates counted from today are fixed when the module loads, the
 * common time stamp when sample() runs.
 */
const laws: Record<string, LegalDocument> = {
  'luat-dau-thau': {
    type: 'luat',
    number: '22/2023/QH15',
    title: 'Luật Đấu thầu',
    issuedBy: 'Quốc hội',
    issuedDate: '2023-06-23',
    effectiveDate: '2024-01-01',
    summary: 'Quản lý nhà nước về đấu thầu; lựa chọn nhà thầu, nhà đầu tư.',
    keywords: 'đấu thầu, mua sắm, nhà thầu',
  },
  'nd-214': {
    type: 'nghidinh',
    number: '214/2025/NĐ-CP',
    title: 'Nghị định quy định chi tiết Luật Đấu thầu về lựa chọn nhà thầu',
    issuedBy: 'Chính phủ',
    issuedDate: '2025-08-04',
    effectiveDate: '2025-08-04',
    summary: 'Quy định chi tiết một số điều và biện pháp thi hành Luật Đấu thầu về lựa chọn nhà thầu.',
    keywords: 'đấu thầu, mua sắm, nhà thầu',
    relatedDocs: [{ relation: 'huongdan', number: '22/2023/QH15', title: 'Luật Đấu thầu' }],
    fullText: 'Điều 1. Nghị định này quy định chi tiết Luật Đấu thầu số 22/2023/QH15 về lựa chọn nhà thầu.',
  },
  'nd-24': {
    type: 'nghidinh',
    number: '24/2024/NĐ-CP',
    title: 'Nghị định quy định chi tiết Luật Đấu thầu về lựa chọn nhà thầu (cũ)',
    issuedBy: 'Chính phủ',
    issuedDate: '2024-02-27',
    effectiveDate: '2024-02-27',
    status: 'replaced',
    replacedBy: '214/2025/NĐ-CP',
    expiredDate: '2025-08-04',
    summary: 'Được thay thế bởi Nghị định 214/2025/NĐ-CP.',
    keywords: 'đấu thầu',
  },
  'bo-luat-lao-dong': {
    type: 'boluat',
    number: '45/2019/QH14',
    title: 'Bộ luật Lao động',
    issuedBy: 'Quốc hội',
    issuedDate: '2019-11-20',
    effectiveDate: '2021-01-01',
    summary: 'Tiêu chuẩn lao động; quyền, nghĩa vụ của người lao động và người sử dụng lao động.',
    keywords: 'lao động, hợp đồng, thời giờ làm việc',
  },
  // Made up: what the checks and the list's filters are tried on.
  'tt-901': {
    type: 'thongtu',
    number: '901/2023/TT-BCS',
    title: 'Thông tư quy định chất lượng mủ cao su nguyên liệu (mẫu)',
    issuedBy: 'Bộ Cao su',
    issuedDate: '2023-05-10',
    effectiveDate: '2023-07-01',
    expiredDate: addDays(today(), 40),
    replacedBy: '902/2026/TT-BCS',
    summary: 'Yêu cầu đối với mủ nước và mủ tạp khi giao nhận.',
    keywords: 'cao su, mủ, chất lượng',
    fullText:
      'Điều 1. Mủ nước giao tại trạm phải được lọc và ghi hàm lượng cao su khô.\n' +
      'Điều 2. Việc chọn nhà thầu vận chuyển theo Luật Đấu thầu số 22/2023/QH15 và Nghị định số 214/2025/NĐ-CP.',
  },
  'tt-902': {
    type: 'thongtu',
    number: '902/2026/TT-BCS',
    title: 'Thông tư thay thế Thông tư số 901/2023/TT-BCS (mẫu)',
    issuedBy: 'Bộ Cao su',
    issuedDate: addDays(today(), -20),
    effectiveDate: addDays(today(), 40),
    keywords: 'cao su, mủ, chất lượng',
  },
  'qd-903': {
    type: 'quyetdinh',
    number: '903/2022/QĐ-BCS',
    title: 'Quyết định về hồ sơ vườn cây (mẫu)',
    issuedBy: 'Bộ Cao su',
    issuedDate: '2022-03-01',
    effectiveDate: '2022-04-01',
    status: 'amended',
    amendedBy: '904/2024/QĐ-BCS',
    keywords: 'cao su, vườn cây, hồ sơ',
  },
}

/**
 * The entry in referencedLaws repeats number and title of 'luat-dau-thau'; nothing links the two,
 * so they have to change together.
 */
const rule: InternalDocument = {
  type: 'quydinh',
  number: 'QĐ-MS-01',
  title: 'Quy định mua sắm hàng hóa, dịch vụ',
  department: 'Phòng Hành chính',
  scope: 'company',
  issuedBy: 'Tổng giám đốc',
  issuedDate: '2025-09-01',
  effectiveDate: '2025-09-15',
  version: '2',
  status: 'active',
  summary: 'Trình tự đề nghị, duyệt và lựa chọn nhà thầu trong công ty.',
  fullText: 'Điều 1. Mọi gói mua sắm phải có đề nghị được trưởng đơn vị duyệt trước khi chọn nhà thầu.',
  referencedLaws: [{ number: '22/2023/QH15', title: 'Luật Đấu thầu' }],
}

/**
 * The quote is the opening of originalText word for word. The counts in the round and the revision
 * are written by hand for this single failed item, so a second item here means changing them, too.
 */
const analysis: Analysis = {
  overallScore: 70,
  externalScore: 70,
  internalScore: null,
  summary: 'Tờ trình còn viện dẫn một nghị định đã bị thay thế.',
  items: [
    {
      status: 'fail',
      source: 'csdl',
      regulation: 'Nghị định 214/2025/NĐ-CP',
      detail: 'Tờ trình căn cứ Nghị định 24/2024/NĐ-CP, đã bị thay thế từ ngày 2025-08-04.',
      suggestion: 'Thay bằng Nghị định 214/2025/NĐ-CP.',
      quote: 'Căn cứ Nghị định 24/2024/NĐ-CP ngày 27/02/2024',
    },
  ],
  inconsistencies: [],
}
/**
 * Holds both the quote of the analysis and the `find` of the edit literally; reworded here alone,
 * neither would match any more.
 */
const originalText = 'Căn cứ Nghị định 24/2024/NĐ-CP ngày 27/02/2024, phòng Hành chính trình mua 20 máy in.'
/**
 * Written out, not computed: originalText with `find` exchanged for `replace`. 214/2025 has one
 * character more than 24/2024 and the dates are equally long, so doDaiSauSua comes out one above
 * doDaiGoc.
 */
const revisedText = 'Căn cứ Nghị định 214/2025/NĐ-CP ngày 04/08/2025, phòng Hành chính trình mua 20 máy in.'

export function sample(): SampleRecords {
  // Must be a key of accounts: the `!` below checks nothing at run time, and reading hoTen of a
  // missing entry throws.
  const uid = 'vanphong'
  const person = accounts[uid]!.hoTen!
  // 09:20 six days back, counted from the day of the call, so the sample stays recent whenever it
  // is made.
  const at = instantOf(`${addDays(today(), -6)} 09:20`)!
  // Spread last into the laws, the rule and the case, so these values win over fields of the same
  // name before them.
  const stamps = { createdAt: at, updatedAt: at, createdBy: uid }
  const fileName = 'to-trinh-mua-may-in.docx'
  const analysed = { analyzedBy: uid, analyzedByName: person, analyzedAt: at }
  // The later `finding!` relies on the list of items not being empty; otherwise building the round
  // throws.
  const [finding] = analysis.items
  // roundNumber has to agree with the last part of the round's path and with the case's
  // totalRounds, as writesRound asks of a real one: id '1', number 1, total 1. The fingerprint's
  // key comes out as 'Nghị định 214/2025/NĐ-CP|', with nothing after the bar.
  const round: Round = {
    roundNumber: 1,
    score: analysis.overallScore,
    externalScore: analysis.externalScore,
    internalScore: null,
    itemCount: 1,
    failCount: 1,
    warningCount: 0,
    passCount: 0,
    summary: analysis.summary,
    fileName,
    extractedText: originalText,
    aiAnalysis: analysis,
    fingerprints: [{ key: `${finding!.regulation}|`, status: 'fail', detail: finding!.detail! }],
    diff: null,
    ...analysed,
  }
  // `find` has to stand in originalText letter for letter. The 1 in items is the key under which
  // diemRef holds the finding.
  const edit = {
    items: [1],
    kind: 'replace',
    find: '24/2024/NĐ-CP ngày 27/02/2024',
    replace: '214/2025/NĐ-CP ngày 04/08/2025',
    reason: 'Nghị định cũ đã bị thay thế.',
  }
  // With luuXong true, writesRevision and isOpenRevision no longer let its maker change it or add
  // content; an administrator may still delete it. caseId has to equal the last part of `filed`.
  const revision: DocumentRevision = {
    fileName,
    fileType: 'docx',
    kieuGoc: 'chu',
    createdBy: uid,
    createdByName: person,
    createdAt: at,
    analysisScore: analysis.overallScore,
    caseId: 'to-trinh-may-in',
    soDiem: 1,
    edits: [edit],
    chon: [true],
    notDone: [],
    diemRef: { 1: { status: 'fail', regulation: finding!.regulation!, article: '' } },
    daAp: [0],
    soChoSua: 1,
    soLoi: 0,
    doDaiGoc: originalText.length,
    doDaiSauSua: revisedText.length,
    trichSauSua: revisedText,
    originalPath: '',
    textPath: '',
    luuXong: true,
  }
  // Both the case's own path and the beginning of its round's path, which keeps the round below
  // the case that counts it.
  const filed = `${ASSESSMENT_CASES}/to-trinh-may-in`
  // The order of the spreads decides: defaults, then the law, then the stamps. 'nd-24' thus keeps
  // 'replaced' and 'qd-903' keeps 'amended', while 'luat-dau-thau', which names no status, becomes
  // 'active'. The case is 'in_progress' because writesCase demands that of a new one whatever its
  // score; only a later round can bring 'pending_approval'.
  return {
    ...Object.fromEntries(
      Object.entries(laws).map(([id, law]) => [
        `${LEGAL_DOCUMENTS}/${id}`,
        { status: 'active', fullText: '', fullTextUrl: '', relatedDocs: [], ...law, ...stamps },
      ]),
    ),
    [`${INTERNAL_DOCUMENTS}/quy-dinh-mua-sam`]: { ...rule, relatedInternalDocs: [], ...stamps },
    [`${DOCUMENT_ANALYSES}/to-trinh-may-in`]: {
      fileName,
      fileType: 'docx',
      extractedText: originalText,
      aiAnalysis: analysis,
      status: 'completed',
      ...analysed,
    },
    [filed]: {
      caseName: 'Tờ trình mua máy in',
      fileName,
      status: 'in_progress',
      latestScore: round.score,
      totalRounds: 1,
      createdByName: person,
      ...stamps,
    },
    [`${filed}/${ROUNDS}/1`]: round,
    [`${DOCUMENT_REVISIONS}/to-trinh-may-in`]: revision,
    [`${DOCUMENT_REVISIONS}/to-trinh-may-in/${REVISION_CONTENT}/toan_van`]: { originalText, revisedText },
  }
}
