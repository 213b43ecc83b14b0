// The management system of the sample company: documents at every stage, their annexes, and records made under them.
import type { Backend } from '#backend/services'
import { EXTERNAL_STANDARDS, type ExternalStandard, STANDARD_FILES } from '#records/external-standards'
import {
  ISO_DOCUMENTS,
  ISO_READ_ACKS,
  ISO_STEPS,
  ISO_VERSIONS,
  type Annex,
  type IsoDocument,
} from '#records/iso-documents'
import { ISO_RECORD_TEMPLATES, ISO_RECORDS } from '#records/iso-records'
import { addDays, today } from '#utils/dates'
import { addSheet, newWorkbook, workbookBytes } from '#utils/papers/excel'
import type { SampleRecords } from '#backend/seed/index'
import { scannedPage } from '#backend/seed/papers'

/**
 * The sixth member is spread last over the defaults in `sample`, so a row names only what differs:
 * without a `status` there, a document is active.
 */
type Row = [id: string, code: string, title: string, type: string, department: string, more?: Partial<IsoDocument>]

/**
 * One array shared by the documents, the old version and the records, so code that takes these
 * samples must not change it in place.
 */
const everything = ['9001', '14001', '50001', '17025', 'PEFC']
/**
 * The order counts: the position of a row sets how long ago its document took effect, so a new row
 * in the middle makes all later ones 90 days older. The ids are repeated by hand in `annexes`, in
 * `relatedDocs`, and in the version, the acknowledgement and the records further down; rename them
 * together.
 */
const rows: Row[] = [
  [
    'iso-stcl',
    'STCL-HC-01',
    'Sổ tay chất lượng',
    'manual',
    'hanh-chinh',
    { isoClauses: ['4.3', '4.4'], distributionMode: 'all' },
  ],
  [
    'iso-cs',
    'CS-HC-01',
    'Chính sách chất lượng, môi trường và năng lượng',
    'policy',
    'hanh-chinh',
    { isoClauses: ['5.2'], distributionMode: 'all' },
  ],
  [
    'iso-tt-tl',
    'TT-HC-01',
    'Kiểm soát thông tin dạng văn bản',
    'mr_procedure',
    'hanh-chinh',
    {
      isoClauses: ['7.5', '7.5.3'],
      distributionMode: 'departments',
      distributionDepts: ['hanh-chinh', 'chat-luong', 'ky-thuat'],
    },
  ],
  [
    'iso-tt-kph',
    'TT-QLCL-01',
    'Kiểm soát sự không phù hợp và hành động khắc phục',
    'dept_procedure',
    'chat-luong',
    {
      isoClauses: ['8.7', '10.2'],
      distributionMode: 'departments',
      distributionDepts: ['chat-luong', 'nha-may'],
      relatedDocs: ['iso-tt-tl'],
    },
  ],
  [
    'iso-tt-cl',
    'TT-QLCL-02',
    'Lấy mẫu và kiểm tra mủ nguyên liệu',
    'dept_procedure',
    'chat-luong',
    { isoClauses: ['8.4', '8.6'] },
  ],
  [
    'iso-hd-mooney',
    'HD-QLCL-01',
    'Vận hành máy đo độ nhớt Mooney',
    'workinstruction',
    'chat-luong',
    { standards: ['17025'], labIndicators: ['ML'], isoClauses: ['7.2'] },
  ],
  [
    'iso-hd-cao',
    'HD-KT-01',
    'Kỹ thuật cạo mủ',
    'workinstruction',
    'ky-thuat',
    { standards: ['PEFC'], isoClauses: ['8.5'] },
  ],
  [
    'iso-nhap',
    'HD-QLCL-02',
    'Xác định hàm lượng tro',
    'workinstruction',
    'chat-luong',
    { status: 'draft', standards: ['17025'] },
  ],
  [
    'iso-cho-xem',
    'TT-KT-01',
    'Kiểm tra vườn cây định kỳ',
    'dept_procedure',
    'ky-thuat',
    { status: 'review', reviewerUid: 'kiemnghiem', pendingFor: 'kiemnghiem' },
  ],
  [
    'iso-cho-duyet',
    'TT-NM-01',
    'Kiểm soát quá trình sơ chế',
    'dept_procedure',
    'nha-may',
    { status: 'approved', reviewerUid: 'kiemnghiem', approverUid: 'admin', pendingFor: 'admin', createdBy: 'sanxuat' },
  ],
  ['iso-cu', 'HD-KT-02', 'Bôi thuốc kích thích (bản cũ)', 'workinstruction', 'ky-thuat', { status: 'expired' }],
]

/**
 * Keyed by the document ids in `rows`; a key that no row has is never looked up. Only what
 * describes the annex stands here, while path, address, size and upload traces are added in
 * `sample`. Formulas name fields by `name`, not by label: in the table of BM-01, `kg` is a column
 * of the same table and `gia` the unit price field of the form around it.
 */
const annexes: Record<string, Annex[]> = {
  'iso-tt-cl': [
    {
      id: 'bm05',
      code: 'BM-05',
      name: 'Sổ theo dõi nhiệt độ phòng mẫu',
      type: 'form',
      recordCycle: 'monthly',
      recordGraceDays: 5,
      formSchema: [
        { name: 'ngay', label: 'Ngày đo', type: 'date', required: true },
        { name: 'nhiet_do', label: 'Nhiệt độ', type: 'number', unit: '°C', required: true },
        { name: 'ket_qua', label: 'Kết quả', type: 'text', computed: true, formula: 'nhiet_do <= 27' },
      ],
    },
    { id: 'bm06', code: 'BM-06', name: 'Phiếu lấy mẫu mủ nguyên liệu', type: 'form', fileType: 'xlsx' },
    { id: 'pl2', code: 'Phụ lục 2', name: 'Lưu đồ lấy mẫu', type: 'diagram' },
  ],
  'iso-tt-kph': [
    {
      id: 'bm01',
      code: 'BM-01',
      name: 'Phiếu báo không phù hợp',
      type: 'form',
      formSchema: [
        { name: 'ngay', label: 'Ngày phát hiện', type: 'date', required: true },
        { name: 'gio', label: 'Giờ', type: 'time' },
        {
          name: 'noi',
          label: 'Nơi phát hiện',
          type: 'select',
          options: ['Vườn cây', 'Nhà máy', 'Kho'],
          required: true,
        },
        { name: 'gia', label: 'Đơn giá', type: 'number', unit: 'đ/kg', hint: 'Giá tại ngày phát hiện' },
        { name: 'mo_ta', label: 'Mô tả', type: 'textarea' },
        {
          name: 'lo',
          label: 'Các lô bị ảnh hưởng',
          type: 'table',
          columns: [
            { name: 'ma', label: 'Mã lô', required: true },
            { name: 'kg', label: 'Khối lượng', type: 'number', unit: 'kg' },
            { name: 'tien', label: 'Thiệt hại', type: 'text', unit: 'đ', computed: true, formula: 'ROUND(kg * gia)' },
            { name: 'tach', label: 'Đã tách riêng', type: 'checkbox' },
          ],
        },
        { name: 'ky', label: 'Người lập phiếu', type: 'signature', required: true },
      ],
    },
  ],
}

const XLSX = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'
/**
 * Gives a sheet of four rows: title, sampling date, heads, and one line of figures. The formula
 * below addresses its cells by position, so a row added above the figures must move `D4`, `B4` and
 * `C4` too.
 */
async function workbook({ code, name }: Annex) {
  const book = await newWorkbook()
  const heads = ['Số xe', 'Khối lượng (kg)', 'DRC (%)', 'Quy khô (kg)']
  const rows = [[`${code} - ${name.toUpperCase()}`], ['Ngày lấy mẫu:'], heads, ['61K-17657', 1250, 31.5, 393.8]]
  addSheet(book, { name: 'Phiếu', rows, widths: [18, 16, 12, 14] })
  // Replaces the plain number in the last column by a formula, with its result beside it for
  // readers that do not calculate. For the sample line, 1250 * 31.5 / 100 = 393.75, kept as 393.8;
  // change the figures and both copies of the result must follow.
  book.worksheets[0]!.getCell('D4').value = { formula: 'B4*C4/100', result: 393.8 }
  return workbookBytes(book)
}

/**
 * Writes the files to storage at once, but only returns the records, keyed by `collection/id`, for
 * the caller to store. Each file is put before the record that names it is made, since the record
 * needs its address and size.
 */
export async function sample({ files }: Backend): Promise<SampleRecords> {
  const records: SampleRecords = {}
  // Taken once, so that nearly all dates below keep their distance from each other and from the
  // day of seeding.
  const day = today()
  // Draws the lines as a page, stores it as PDF and hands back what a record needs to point to it.
  // The size is that of the bytes stored.
  const store = async (path: string, ...lines: string[]) => {
    const content = await scannedPage(lines)
    await files.put(path, content, 'application/pdf', { by: 'vanphong' })
    return { url: files.url(path)!, size: content.length }
  }
  for (const [at, [id, docCode, title, type, department, more = {}]] of rows.entries()) {
    // The first row took effect 40 days ago, the second 130, the last (position 10) 940. The
    // active documents are the first seven, so the oldest of them is 6 * 90 + 40 = 580 days old,
    // still within its review cycle of 24 months.
    const effectiveDate = addDays(day, -at * 90 - 40)
    const createdAt = new Date(`${addDays(effectiveDate, -20)}T02:00:00Z`)
    const pdfPath = `iso/${id}/${docCode}.pdf`
    const { url } = await store(pdfPath, docCode, title, `Lan soat xet 00 - hieu luc tu ${effectiveDate}`)
    const attachments: Annex[] = []
    // Most documents have no annexes and end with an empty list, not a missing one.
    for (const annex of annexes[id] ?? []) {
      // An annex without a `fileType` becomes a PDF. The kind then decides the extension, the
      // content and the stored type together, so these three must stay in step.
      const kind = annex.fileType ?? 'pdf'
      const filePath = `iso/${id}/attachments/${annex.id}/${annex.id}.${kind}`
      const content = kind === 'xlsx' ? await workbook(annex) : await scannedPage([annex.code, annex.name])
      await files.put(filePath, content, kind === 'xlsx' ? XLSX : 'application/pdf', { by: 'vanphong' })
      // A new object for each annex: the constants above stay as they are, and a second call
      // starts from the same data.
      attachments.push({
        ...annex,
        filePath,
        fileUrl: files.url(filePath)!,
        fileName: `${annex.code}.${kind}`,
        fileSize: content.length,
        fileType: kind,
        uploadedAt: createdAt.toISOString(),
        uploadedBy: 'vanphong',
      })
    }
    // Defaults first, `more` last, so a row can replace any of them. The row `iso-cho-duyet` thus
    // ends as `approved`, made by `sanxuat` and waiting for `admin`, though its department alone
    // would give `active` and `vanphong`. The id is left out because it stands in the key of the
    // record.
    const doc: Omit<IsoDocument, 'id'> = {
      docCode,
      title,
      type,
      department,
      owner: department === 'chat-luong' ? 'kiemnghiem' : 'vanphong',
      standards: everything,
      standard: '9001',
      status: 'active',
      currentVersion: '00',
      effectiveDate,
      reviewCycleMonths: 24,
      requireSign: false,
      distributionMode: 'none',
      attachments,
      pdfPath,
      pdfUrl: url,
      pdfFileName: `${docCode}.pdf`,
      createdAt,
      createdBy: department === 'chat-luong' ? 'kiemnghiem' : 'vanphong',
      updatedAt: createdAt,
      ...more,
    }
    records[`${ISO_DOCUMENTS}/${id}`] = doc
    // Read from the finished `doc`, not from the defaults, so that the step names the same person
    // as the document when a row sets its own `createdBy`.
    const step = { documentId: id, fromUid: doc.createdBy, comment: '', timestamp: createdAt }
    // One step for each document, its first. Whatever is not active now, the expired one included,
    // is shown as begun from a draft.
    records[`${ISO_STEPS}/${id}-1`] = { ...step, step: doc.status === 'active' ? 'create_active' : 'create_draft' }
  }
  // An earlier edition that hangs on its present document by `parentDocId`. Its dates are fixed,
  // unlike the others: it ended on 28 February 2019 and was filed the day after.
  records[`${ISO_VERSIONS}/iso-tt-tl-cu`] = {
    parentDocId: 'iso-tt-tl',
    docCode: 'TT-HC-01',
    title: 'Kiểm soát tài liệu',
    version: '0.9',
    standards: everything,
    standard: '9001',
    attachments: [],
    changeNote: 'Theo phiên bản 2008',
    status: 'expired',
    effectiveFrom: '2016-03-01',
    effectiveTo: '2019-02-28',
    isSignatureBackup: false,
    signRole: null,
    createdAt: new Date('2019-03-01T02:00:00Z'),
    createdBy: 'vanphong',
  }
  // The key joins document, user and version, and the fields repeat all three, so they must agree.
  // Version `00` is the `currentVersion` given to the documents above.
  records[`${ISO_READ_ACKS}/iso-stcl_vanphong_v00`] = {
    documentId: 'iso-stcl',
    docCode: 'STCL-HC-01',
    version: '00',
    userId: 'vanphong',
    userName: 'Đỗ Thị Văn',
    department: 'hanh-chinh',
    readAt: new Date(),
  }
  // `n` is both the serial number and the age in days: `record(2, …)` ends in `_002` and was
  // filled in two days ago. The zeros are written out, so three digits come out only for 1 to 9.
  const record = (n: number, title: string, isConfidential: boolean) => ({
    documentId: 'iso-tt-kph',
    recordCode: `BM-01_${day.slice(0, 4)}_00${n}`,
    title,
    type: 'form',
    mode: 'upload',
    standards: everything,
    standard: '9001',
    retentionPeriod: '5 năm',
    expiryDate: addDays(day, 1500),
    filledBy: 'kiemnghiem',
    createdBy: 'kiemnghiem',
    department: 'chat-luong',
    status: 'active',
    isConfidential,
    attachmentId: 'bm01',
    attachmentCode: 'BM-01',
    attachmentName: 'Phiếu báo không phù hợp',
    filledAt: new Date(`${addDays(day, -n)}T03:00:00Z`),
    createdAt: new Date(`${addDays(day, -n)}T03:00:00Z`),
  })
  records[`${ISO_RECORDS}/iso-kph-1`] = record(1, 'Lô mủ SVR 3L lẫn tạp chất', false)
  records[`${ISO_RECORDS}/iso-kph-2`] = record(2, 'Khiếu nại của khách hàng về độ nhớt', true)
  // `fields` may replace the default `org` and `description`, but not the traces, which are spread
  // after it.
  const standard = (id: string, fields: Partial<ExternalStandard>) => {
    const made = new Date(`${addDays(day, -60)}T02:00:00Z`)
    const traces = { createdAt: made, createdBy: 'admin', updatedAt: made, updatedBy: 'admin' }
    records[`${EXTERNAL_STANDARDS}/${id}`] = { org: 'Bộ KHCN', description: '', ...fields, ...traces }
  }
  const [copy, copyName] = [`${STANDARD_FILES}/tcvn-3769/TCVN-3769.pdf`, 'TCVN-3769.pdf']
  const { url: pdfUrl, size: pdfSize } = await store(
    copy,
    'TCVN 3769:2016',
    'Cao su thien nhien SVR - Quy dinh ky thuat',
  )
  standard('tcvn-3769', {
    code: 'TCVN 3769:2016',
    title: 'Cao su thiên nhiên SVR — Quy định kỹ thuật',
    year: '2016',
    pdfUrl,
    pdfPath: copy,
    pdfFileName: copyName,
    pdfSize,
  })
  // Has no file, so the PDF fields stay absent; it also replaces the default `org`.
  standard('iso-2000', {
    code: 'ISO 2000:2020',
    title: 'Rubber, raw natural — Guidelines for the specification of technically specified rubber (TSR)',
    year: '2020',
    org: 'ISO',
  })
  // Kept in a variable because the record below copies its name and fields, and so carries the
  // form it was filled in with.
  const template = {
    name: 'Biên bản họp xem xét',
    documentId: 'iso-tt-kph',
    description: 'Dùng cho các cuộc họp trước năm 2024',
    fields: [
      { name: 'ngay_hop', label: 'Ngày họp', type: 'date', required: true },
      { name: 'ket_luan', label: 'Kết luận', type: 'textarea', required: false },
    ],
  }
  records[`${ISO_RECORD_TEMPLATES}/iso-mau-hop`] = { ...template, createdAt: new Date(), createdBy: 'admin' }
  // The spread must come first: `mode` then replaces the `upload` set by `record`. The keys of
  // `formData` are the field names of the template, and the meeting date, three days back, is the
  // day on which `record(3, …)` was filled in.
  records[`${ISO_RECORDS}/iso-hop`] = {
    ...record(3, 'Họp xem xét khiếu nại', false),
    mode: 'online',
    formTemplateId: 'iso-mau-hop',
    formTemplateName: template.name,
    formSchema: template.fields,
    formData: { ngay_hop: addDays(day, -3), ket_luan: 'Đổi lô hàng.\nTheo dõi độ nhớt hằng tuần.' },
  }
  return records
}
