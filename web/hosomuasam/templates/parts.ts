// What many documents have in common: heads, bases, lists of goods, parties, signatures.
import { center, each, gap, paragraph, table, bodyText, type Cell, unless } from './word.ts'

/**
 * The const assertion keeps align as the literal 'center'; widened to string, it would no longer
 * fit the options it is spread into.
 */
const small = { align: 'center', after: 0 } as const
const rule = (sides: number) => paragraph('', { sides, rule: true, size: 2, after: 4 })
const motto =
  center('CỘNG HÒA XÃ HỘI CHỦ NGHĨA VIỆT NAM', { bold: true, size: 12, after: 0 }) +
  center('Độc lập - Tự do - Hạnh phúc', { bold: true, size: 13, after: 0 })

/** `so`: number with its suffix; `date`: code of the document's day; `phong`: the main department writes it. */
export function letterhead(date: string, { so, phong, about }: { so?: string; phong?: boolean; about?: string } = {}) {
  // For a department's paper [[cty_dau]] stands above and the department below in bold. Otherwise
  // [[cty_dau]] moves down to the bold line and [[tap_doan_hoa]] takes the upper one.
  const upper = phong ? '[[cty_dau]]' : '[[tap_doan_hoa]]'
  const lower = phong ? 'PHÒNG [[pb_hoa]]' : '[[cty_dau]]'
  const left =
    center(upper, { size: 12, after: 0 }) +
    center(lower, { bold: true, size: 12, after: 0 }) +
    rule(20) +
    (so ? center(`Số: ${so}`, { ...small }) : '') +
    (about ? center(`V/v ${about}`, { size: 12, after: 0 }) : '')
  // The code is a prefix: ttkq gives [[ttkq_dd]], [[ttkq_mm]] and [[ttkq_yyyy]], so the data needs
  // these three for any code passed in.
  const day = `[[noi_lap]], ngày [[${date}_dd]] tháng [[${date}_mm]] năm [[${date}_yyyy]]`
  const right = motto + rule(22) + center(day, { ...small, italic: true })
  return table([42, 58], [[{ of: left }, { of: right }]]) + gap(12)
}

/** Of papers that both parties write, or the contractor. */
export const nationalHead = (day?: string) =>
  motto + rule(57) + (day ? paragraph(day, { align: 'right', italic: true, before: 4 }) : gap(6))

/**
 * With a second line the space below moves to it: 0 under the name and 10 under the subject,
 * against 8 under a name alone.
 */
export const title = (name: string, about?: string) =>
  center(name, { bold: true, size: 15, before: 6, after: about ? 0 : 8, keep: true }) +
  (about ? center(about, { bold: true, after: 10, keep: true }) : '')

export const heading = (words: string) => paragraph(words, { bold: true, before: 6, after: 4, keep: true })
/**
 * A single addressee stands centred beside the words; with more, they become an indented list
 * below them.
 */
export const addressees = (...whom: string[]) =>
  whom.length === 1
    ? center(`Kính gửi: ${whom[0]}`, { after: 10 })
    : paragraph('Kính gửi:', { left: 30, after: 0 }) +
      whom.map((one) => paragraph(`- ${one}`, { left: 40, after: 2 })).join('') +
      gap(8)

/**
 * The opening words and the semicolon are added here, so the [[cau]] of an item must carry
 * neither.
 */
export const legalBases = (list: string) => each(list, bodyText('Căn cứ [[cau]];', { italic: true, after: 3 }))
/**
 * Prints the words as given, so the caller brings “Căn cứ” and the closing mark.
 */
export const legalBasis = (words: string) => bodyText(words, { italic: true, after: 3 })
export const facts = (...rows: [label: string, value: string][]) =>
  rows.map(([label, value]) => bodyText(`- ${label}: ${value}`, { after: 3 })).join('')

// ---- goods

type Column = [head: string, share: number, field: string, align?: Cell['align']]
/**
 * The satisfies clause checks each entry but keeps the exact keys, which is what lets goodsTable
 * reject an unknown column name at compile time.
 */
const columns = {
  stt: ['STT', 6, 'stt', 'center'],
  ten: ['Tên hàng hóa, dịch vụ', 34, 'ten'],
  yc: ['Yêu cầu kỹ thuật', 36, 'yc'],
  dvt: ['ĐVT', 8, 'dvt', 'center'],
  sl: ['Số lượng', 9, 'sl', 'center'],
  g1: ['Báo giá 1', 14, 'g1', 'right'],
  g2: ['Báo giá 2', 14, 'g2', 'right'],
  g3: ['Báo giá 3', 14, 'g3', 'right'],
  gtb: ['Đơn giá dự toán', 15, 'gtb', 'right'],
  ttdt: ['Thành tiền (đồng)', 17, 'ttdt', 'right'],
  dg: ['Đơn giá (đồng)', 16, 'dg', 'right'],
  tt: ['Thành tiền (đồng)', 18, 'tt', 'right'],
  trong_dg: ['Đơn giá (đồng)', 16, '', 'right'],
  trong_tt: ['Thành tiền (đồng)', 18, '', 'right'],
  ghi_chu: ['Ghi chú', 14, ''],
} satisfies Record<string, Column>

/** Sums below the lines: `[label, value]`; `taxes` is the list of VAT lines between the first and the last. */
interface Sums {
  net: string
  taxes: string
  gross: string
}

export function goodsTable(names: (keyof typeof columns)[], sums?: Sums) {
  // The estimate's nine columns pass this limit, the six of a decision or contract do not.
  // Narrower shares for ten, gtb and ttdt bring the nine from 131 down to 116; shares are weights
  // against each other and need not add up to 100.
  const wide = names.length > 7
  const shares: Partial<Record<string, number>> = wide ? { stt: 6, ten: 21, gtb: 14, ttdt: 16 } : {}
  // The cast makes the optional fourth element readable, since the entries without an alignment
  // are inferred as tuples of three.
  const shown = names.map((name) => columns[name] as Column)
  const size = wide ? 10 : 12
  const head = shown.map(([words]): Cell => ({ of: words, bold: true, align: 'center', size }))
  // Serves also as the span of a sum's label: with six columns it is 5, which leaves the sixth for
  // the amount.
  const last = shown.length - 1
  const rowOf = (list: string, keep = false) =>
    shown.map(([, , field, align = 'left'], at): Cell => {
      // A column without a field gets no placeholder, but its cell still carries the section tag
      // when it is first or last.
      const value = field && `[[${field}]]`
      // The section opens in the first cell and closes in the last, so it takes in the whole row:
      // for a contract, [[#items_dau]][[stt]] at the left and [[tt]][[/items_dau]] at the right.
      return { of: `${at ? '' : `[[#${list}]]`}${value}${at === last ? `[[/${list}]]` : ''}`, align, size, keep }
    })
  // With sums the goods come from two lists printed one after the other, so together they must
  // hold all the lines, without overlap. The second has keep set, so its row stays with the sums.
  // Without sums there is one list, items.
  const lines = sums ? [rowOf('items_dau'), rowOf('items_cuoi', true)] : [rowOf('items')]
  const sum = (label: string, value: string, bold: boolean, keep = true): Cell[] => [
    { of: label, span: last, bold, size, keep },
    { of: value, align: 'right', bold, size, keep },
  ]
  // The chain of keep runs from items_cuoi through the net sum and the taxes and stops at the
  // total. The tax row is a section of its own, repeated with the [[nhan]] and [[tien]] of each
  // rate.
  const below = sums
    ? [
        sum('Cộng (chưa gồm thuế GTGT)', `[[${sums.net}]]`, true),
        sum(`[[#${sums.taxes}]][[nhan]]`, `[[tien]][[/${sums.taxes}]]`, false),
        sum('Tổng cộng (đã gồm thuế GTGT)', `[[${sums.gross}]]`, true, false),
      ]
    : []
  return (
    table(
      shown.map(([, share], at) => shares[names[at]!] ?? share),
      [head, ...lines, ...below],
      { grid: true, heads: 1, ...(wide && { margin: 40 }) },
    ) + gap(6)
  )
}
/**
 * Bare names: goodsTable puts the brackets and section marks around them.
 */
export const estimateSums: Sums = { net: 'dt_tong', taxes: 'dt_vats', gross: 'dt_tc' }
export const contractSums: Sums = { net: 'hd_tien_hang', taxes: 'hd_vats', gross: 'hd_gia' }

/** The quotations that came in, by firm. */
export const quotations = () =>
  table(
    [7, 50, 25, 18],
    [
      ['STT', 'Đơn vị báo giá', 'Giá trị gồm thuế GTGT (đồng)', 'Ghi chú'].map((of): Cell => ({
        of,
        bold: true,
        align: 'center',
      })),
      [
        { of: '[[#bao_gia]][[stt]]', align: 'center' },
        '[[ten]]',
        { of: '[[gia]]', align: 'right' },
        '[[ghi_chu]][[/bao_gia]]',
      ],
    ],
    { grid: true, heads: 1 },
  )

// ---- parties

export const partyA = (name = 'BÊN A (BÊN MUA)') =>
  heading(`${name}: [[cty_hoa]]`) +
  facts(
    ['Địa chỉ', '[[cty_dc]]'],
    ['Điện thoại', '[[cty_dt]]'],
    ['Mã số thuế', '[[cty_mst]]'],
    ['Tài khoản', '[[cty_tk]] tại [[cty_nh]]'],
    ['Đại diện', '[[tgd_xh]] **[[tgd]]**\tChức vụ: [[tgd_cv]]'],
  )
export const partyB = (name = 'BÊN B (BÊN BÁN)') =>
  heading(`${name}: [[ncc_ten]]`) +
  facts(
    ['Địa chỉ', '[[ncc_dc]]'],
    ['Điện thoại', '[[ncc_dt]]'],
    ['Mã số thuế', '[[ncc_mst]]'],
    ['Tài khoản', '[[ncc_tk]] tại [[ncc_nh]]'],
    ['Đại diện', '**[[ncc_dai_dien]]**\tChức vụ: [[ncc_cv]]'],
  )

// ---- signatures

interface Box {
  head: string
  name: string
  note: string
}
export const signatureBox = (head: string, name: string, note = ''): Box => ({ head, name, note })

/** Names stand on one line, however long the heads are. */
const boxRows = (boxes: Box[], span = 1): Cell[][] => [
  boxes.map(({ head, note }) => ({
    span,
    of:
      center(head, { bold: true, after: 0, keep: true, size: 12 }) +
      (note ? center(note, { italic: true, after: 0, keep: true, size: 12 }) : ''),
  })),
  boxes.map(({ name }) => ({ span, of: center(`\n\n\n\n${name}`, { bold: true, after: 0, keep: true }) })),
]
/**
 * A share of 1 for each box makes the columns equal, whatever their number.
 */
export const signatures = (...boxes: Box[]) =>
  gap(10, true) +
  table(
    boxes.map(() => 1),
    boxRows(boxes),
  )

/** Where the paper goes, and the one signature of a decision or a letter. */
export const signedBy = (head: string, name: string, ...copies: string[]) => {
  // The archive line is added last and ends in a full stop, so the copies passed in should end in
  // semicolons.
  const list =
    paragraph('Nơi nhận:', { bold: true, italic: true, size: 12, after: 0 }) +
    [...copies, 'Lưu: VT, P.[[pb_ma]].']
      .map((one) => paragraph(`- ${one}`, { align: 'left', size: 11, after: 0 }))
      .join('')
  // Four line breaks leave room to sign. With one signer there are no names to align, so head and
  // name share a cell, unlike in boxRows.
  const sign = center(head, { bold: true, after: 0, size: 12 }) + center(`\n\n\n\n${name}`, { bold: true, after: 0 })
  return gap(10, true) + table([45, 55], [[{ of: list }, { of: sign }]])
}

/**
 * Counts from 1: a row under ky2 reads c1 and c2. Each row of the list sets the ky flag that
 * equals its number of people, from 1 to 4.
 */
const inRow = (at: number) => signatureBox(`[[c${at}_dv]]`, `[[c${at}_ten]]`, '[[c'+at+'_cv]]') // prettier-ignore
/** Rows of boxes, as many as there are people, on one page. */
export const signatureRows = (list: string) =>
  each(
    list,
    ...[1, 2, 3, 4].map((count) =>
      each(`ky${count}`, signatures(...Array.from({ length: count }, (_, at) => inRow(at + 1))), gap(8, true)),
    ),
  )

const approves = signatureBox('PHÊ DUYỆT\n[[tgd_ky]]', '[[tgd]]')

/** The professional departments answer for an estimate together; the general director approves below. */
export function experts() {
  const signed = (count: number) => {
    const columns = Array.from({ length: count }, (_, at) =>
      signatureBox(`[[hdkt${at + 1}_dv]]`, `[[hdkt${at + 1}_ten]]`),
    )
    // Five rows: the departments' heads, their names, a spacer, then the director's head and name.
    // The last three span all columns, which centres him below the departments.
    const rows = [...boxRows(columns), [{ of: gap(10, true), span: count }], ...boxRows([approves], count)]
    return (
      gap(10, true) +
      table(
        columns.map(() => 1),
        rows,
      )
    )
  }
  // Both blocks hang on one flag, so one of them prints. The data must fill hdkt1 to hdkt3, and
  // hdkt4 as well when the flag is set.
  return each('hdkt_bon', signed(4)) + unless('hdkt_bon', signed(3))
}

/** The main department submits; the planning department signs beside it when that is another one. */
export const submitted = () =>
  each(
    'co_pb',
    signatures(approves, signatureBox('[[khvt_cot]]', '[[khvt_cot_tp]]'), signatureBox('[[pb_cot]]', '[[pb_cot_tp]]')),
  ) + unless('co_pb', signatures(approves, signatureBox('[[pb_cv_hoa]]', '[[pb_tp]]')))
